/** Tips: the text of `data-tip` shows beside an element that the pointer rests on or the keyboard reaches. */
import { placeElement } from './place.ts';

const REST_MS = 450;
let shown: HTMLElement | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;

const tip = document.createElement('div');
tip.className = 'tip';
tip.popover = 'manual';
tip.setAttribute('role', 'tooltip');

/** A tip that changes while it shows, like a path that Alt makes whole. */
const changes = new MutationObserver(() => {
  if (shown && tip.isConnected) show(shown);
});

function show(owner: HTMLElement): void {
  const text = owner.dataset.tip;
  if (!text || !owner.isConnected) return;
  // Inside a modal dialog everything outside it is inert and behind it.
  (owner.closest('dialog') ?? document.body).append(tip);
  tip.textContent = text;
  tip.showPopover();
  const rule = owner.dataset.tipPlace === 'beside' ? 'beside' : 'below';
  placeElement(tip, owner.getBoundingClientRect(), rule, 6);
}

function hide(): void {
  clearTimeout(timer);
  changes.disconnect();
  shown = undefined;
  if (tip.isConnected) tip.remove();
}

function follow(target: EventTarget | null, wait: number): void {
  // The tip of a list that is open would lie over its choices.
  const isTipped = target instanceof Element && !target.closest('option');
  const owner = isTipped ? target.closest<HTMLElement>('[data-tip]') : null;
  if (owner === shown) return;
  const isNextToOne = tip.isConnected;
  hide();
  if (!owner) return;
  shown = owner;
  timer = setTimeout(() => show(owner), isNextToOne ? 0 : wait);
  changes.observe(owner, { attributeFilter: ['data-tip'] });
}

/** Where the pointer was last seen: what comes to lie under one that rests was not pointed at. */
let seenAt: string | undefined;
function hasMoved({ screenX, screenY }: PointerEvent): boolean {
  const before = seenAt;
  seenAt = `${screenX} ${screenY}`;
  return before !== undefined && seenAt !== before;
}

export function installTips(): void {
  document.addEventListener('pointerover', (event) => {
    if (hasMoved(event)) follow(event.target, REST_MS);
    else hide();
  });
  document.addEventListener('pointermove', hasMoved, { passive: true });
  document.documentElement.addEventListener('pointerleave', hide);
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof Element && target.matches(':focus-visible')) follow(target, REST_MS);
  });
  const end = (event: Event) => {
    if (!(event instanceof KeyboardEvent && event.key === 'Alt')) hide();
  };
  for (const name of ['focusout', 'pointerdown', 'keydown', 'wheel'] as const) {
    document.addEventListener(name, end, { capture: true, passive: true });
  }
}
