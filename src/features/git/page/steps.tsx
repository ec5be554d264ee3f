/** Buttons that belong together, and beside them why the last step from there failed. */
import { X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';
import { onFreeEscape } from '../../../ui/escape.ts';
import { problem } from './actions.ts';

type Side = 'above' | 'below';

interface StepsProps {
  readonly name: string;
  /** Where a problem stands while there is room. It lies over what is there, so that no button moves. */
  readonly side?: Side;
  readonly children: ComponentChildren;
}

export function Steps({ name, side = 'below', children }: StepsProps) {
  const { text, at } = problem.value ?? {};
  return (
    <div class="git-steps" data-steps={name}>
      {children}
      {text && at === name && <Problem key={text} text={text} side={side} />}
    </div>
  );
}

function Problem({ text, side }: { readonly text: string; readonly side: Side }) {
  const element = useRef<HTMLDivElement>(null);
  const [at, setAt] = useState(side);
  useLayoutEffect(() => {
    const { parentElement: steps, offsetHeight: height } = element.current!;
    const git = steps!.closest('.git')!;
    const view = git.getBoundingClientRect();
    const { top, bottom } = steps!.getBoundingClientRect();
    // At the foot of the changed files it covers no button that one may need next.
    const files = git.querySelector('.git-changes')?.getBoundingClientRect();
    const hasRoom = files && files.bottom - Math.max(files.top, view.top) >= height;
    if (hasRoom && top >= files.bottom) {
      element.current!.style.inset = `${files.bottom - height - top}px 0 auto`;
      return;
    }
    const room = { above: top - view.top, below: view.bottom - bottom };
    const other = side === 'above' ? 'below' : 'above';
    if (room[side] < height && room[other] > room[side]) setAt(other);
  }, []);
  const dismiss = () => void (problem.value = undefined);
  useEffect(() => onFreeEscape(dismiss), []);
  // It lies over files that one may need next.
  useEffect(() => {
    const press = ({ target }: Event) => element.current!.contains(target as Node) || dismiss();
    addEventListener('pointerdown', press);
    return () => removeEventListener('pointerdown', press);
  }, []);
  return (
    <div ref={element} class="git-problem" data-side={at} role="alert">
      <p>{text}</p>
      <IconButton icon={X} label="Dismiss" size={14} onClick={dismiss} />
    </div>
  );
}
