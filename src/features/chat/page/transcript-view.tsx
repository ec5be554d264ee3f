/** The chat itself: a list of bubbles that keeps its end in view while the person is there. */
import './transcript.css';
import { signal } from '@preact/signals';
import { ArrowDown } from 'lucide-preact';
import type { VNode } from 'preact';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { isMarked } from '../../../ui/marked.ts';
import { ImageThumb } from '../../composer/page/image-preview.tsx';
import { splitAtMentions } from '../../composer/page/mentions.ts';
import { activeChat, type Bubble, type Chat, followsEnd, lookedUp, type UserBubble } from './chats.ts';
import { isLoadingChats } from './keeping.ts';
import { Reply } from './reply.tsx';

export function Transcript() {
  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => followEnd(scroller.current!, content.current!), []);
  const bubbles = activeChat.value.bubbles.value;
  const left = useLeftOut(activeChat.value);
  return (
    <>
      <div class="transcript" ref={scroller}>
        <div id="aiChatThread" role="log" aria-label="Chat" ref={content}>
          {bubbles.slice(left).map(viewOf)}
        </div>
        {!bubbles.length && !isLoadingChats.value && <Introduction />}
      </div>
      <ToEnd />
    </>
  );
}

const ToEnd = () =>
  followsEnd.value ? null : (
    <IconButton
      icon={ArrowDown}
      class="transcript-end"
      label="To the end"
      onClick={() => (followsEnd.value = true)}
    />
  );

/** So many bubbles are drawn at first, the end of the chat; so many more each time that there is time. */
const AT_FIRST = 40;
const MORE = 200;

/** How many of a chat's first bubbles are not drawn yet. */
function useLeftOut(chat: Chat): number {
  const left = useMemo(() => signal(Math.max(0, chat.bubbles.peek().length - AT_FIRST)), [chat]);
  useEffect(() => {
    if (!left.value) return undefined;
    const next = requestIdleCallback(() => (left.value = Math.max(0, left.peek() - MORE)));
    return () => cancelIdleCallback(next);
  }, [left.value]);
  return left.value;
}

const views = new WeakMap<Bubble, VNode>();

/** One and the same element for a bubble each time: those that did not change are then passed over. */
function viewOf(bubble: Bubble): VNode {
  const view = views.get(bubble) ?? <BubbleView key={bubble.id} bubble={bubble} />;
  views.set(bubble, view);
  return view;
}

const LABELS = { user: 'You', agent: 'Agent', step: 'By itself' };

function BubbleView({ bubble }: { bubble: Bubble }) {
  const element = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    if (lookedUp.peek() !== bubble) return;
    lookedUp.value = undefined;
    followsEnd.value = false;
    // Turns far away have no height of their own.
    const turns = element.current!.parentElement!.children as HTMLCollectionOf<HTMLElement>;
    for (const { style } of turns) style.contentVisibility = 'visible';
    element.current!.scrollIntoView();
  }, []);
  return (
    <article class={`bubble bubble-${bubble.kind}`} ref={element}>
      <h3 class="bubble-label">{LABELS[bubble.kind]}</h3>
      {bubble.kind === 'agent' && <Reply turn={bubble.turn} />}
      {bubble.kind === 'user' && <Prompt bubble={bubble} />}
      {bubble.kind === 'step' && <p class="aside">{bubble.text}</p>}
    </article>
  );
}

function Prompt({ bubble: { text, images } }: { bubble: UserBubble }) {
  const count = counted(images.length, 'attached image');
  return (
    <div class="prompt">
      {images.length > 0 && (
        <div class="prompt-images" role="group" aria-label={count}>
          {images.map(({ address, name }, at) => (
            <ImageThumb key={at} address={address} name={name || `Image ${at + 1}`} />
          ))}
        </div>
      )}
      {text && (
        <p>{splitAtMentions(text).map((part, at) => (at % 2 ? <mark key={at}>{part}</mark> : part))}</p>
      )}
    </div>
  );
}

const Introduction = () => (
  <div class="chat-introduction">
    <strong>QAV</strong>
    <p>Hey there — I'm QAV (Quorvia), your AI coding agent.</p>
    <p>{hasDesktop ? 'Plan, search, and build in your project.' : 'Ask about code, or have some written.'}</p>
  </div>
);

/** So near the end, in px, a person still counts as being there. */
const NEAR_END = 96;

/** So long, in ms, the pointer may rest there before it presses a button, or marks words. */
const AIMING_MS = 1500;

function followEnd(scroller: HTMLElement, content: HTMLElement): () => void {
  let top = 0;
  let height = 0;
  let movedAt = Number.NEGATIVE_INFINITY;
  let later: ReturnType<typeof setTimeout> | undefined;
  const toEnd = () => {
    clearTimeout(later);
    if (!followsEnd.peek()) return;
    const left = isMarked(scroller) ? AIMING_MS : movedAt + AIMING_MS - performance.now();
    // What one is about to press stays under the pointer.
    if (left > 0) {
      later = setTimeout(toEnd, left);
      return;
    }
    scroller.scrollTop = scroller.scrollHeight;
    ({ scrollTop: top, clientHeight: height } = scroller);
  };
  const onScroll = () => {
    const left = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
    // Text that has just arrived leaves the end further away too, and more room moves what stands in it: only going up is
    // leaving it.
    if (left <= NEAR_END) followsEnd.value = true;
    else if (scroller.scrollTop < top && scroller.clientHeight === height) followsEnd.value = false;
    ({ scrollTop: top, clientHeight: height } = scroller);
  };
  const sizes = new ResizeObserver(toEnd);
  sizes.observe(scroller);
  sizes.observe(content);
  const listening = new AbortController();
  const options = { passive: true, signal: listening.signal };
  scroller.addEventListener('scroll', onScroll, options);
  scroller.addEventListener('mousemove', () => (movedAt = performance.now()), options);
  scroller.addEventListener('click', () => (movedAt = Number.NEGATIVE_INFINITY), options);
  const unfollow = followsEnd.subscribe(toEnd);
  return () => {
    clearTimeout(later);
    sizes.disconnect();
    listening.abort();
    unfollow();
  };
}
