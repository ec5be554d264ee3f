/** The reply of the agent: what it did, what it says, what it changed and what it offers. Text stays text on its way here. */
import './reply.css';
import { useLayoutEffect, useMemo, useState } from 'preact/hooks';
import { Plain } from '../../../ui/whole-text.tsx';
import { running } from '../../composer/page/composer.ts';
import { ImageThumb } from '../../composer/page/image-preview.tsx';
import { runCommand } from '../../workbench/page/commands.ts';
import { parseReply, type ReplyTree } from '../markup.ts';
import { latestLiveNarrationText } from '../progress.ts';
import { ChangesCards, canUndoTurn } from './changes-card.tsx';
import { latestTurn } from './chats.ts';
import { CopyButton } from './copy-button.tsx';
import { ELSEWHERE } from './kept-transcript.ts';
import { isAsking } from './question.tsx';
import { FIXED, Narrative, RunLines } from './reply-steps.tsx';
import { ReplyText } from './reply-text.tsx';
import { followTurn, type Offer, type Turn } from './turn.ts';

/** A reply of more blocks than this is laid out only where it can be seen. */
const LONG = 60;

/** Draws again what shows of a turn, no more often than a person can follow. */
export function useTurn(turn: Turn): void {
  const [, draw] = useState(0);
  useLayoutEffect(() => followTurn(turn, () => draw((times) => times + 1)), [turn]);
}

export function Reply({ turn }: { turn: Turn }) {
  useTurn(turn);
  const isLive = turn.isLive.value;
  const reply = turn.reply.peek();
  const lines = turn.lines.peek();
  // Later the lines are folded away.
  const told = isLive ? lines.map(({ text }) => text).join('\n') : '';
  const tree = useMemo(() => parseReply(reply, told.split('\n')), [reply, told]);
  const { blocks, statuses, fixes } = tree;
  const log = turn.log.peek();
  const hasText = blocks.length + statuses.length + fixes.length > 0;
  const isWaiting = isLive && !hasText;
  // What is known of it here is how it stood when it was kept.
  if (turn.failure.value === ELSEWHERE) return <p class="reply-failure">{ELSEWHERE}</p>;
  return (
    <div class="reply" data-live={isLive || undefined}>
      {lines.length > 0 && (
        <RunLines lines={lines} isLive={isLive} isWaiting={isWaiting || log.at(-1)?.status === 'loading'} />
      )}
      {isWaiting && !lines.length && !isAsking.value && (
        <p class="reply-waiting" aria-live="polite">
          {latestLiveNarrationText(log, false)}
        </p>
      )}
      {hasText && (
        <div class="reply-text">
          <Narrative statuses={statuses} fixes={fixes} isLive={isLive} />
          <div class="reply-blocks" data-long={blocks.length > LONG || undefined}>
            <ReplyText turn={turn} blocks={blocks} />
          </div>
        </div>
      )}
      {turn.pictures.value.length > 0 && (
        <div class="reply-pictures">
          {turn.pictures.value.map(({ address, name }, at) => (
            <ImageThumb key={at} address={address} name={name || `Image ${at + 1}`} />
          ))}
        </div>
      )}
      {turn.failure.value && <p class="reply-failure">{turn.failure.value}</p>}
      <ChangesCards turn={turn} />
      <FactsLine turn={turn} />
      <Offers turn={turn} />
      {!isLive && (
        <footer class="reply-foot">
          <Regenerate turn={turn} />
          {/* The last one: Shift+Tab leads here from the prompt, and Enter may be meant for that. */}
          {hasText && <CopyButton text={() => wholeText(tree)} tip="Copy response" />}
        </footer>
      )}
    </div>
  );
}

/** As it shows, from its first line to its last. */
const wholeText = ({ statuses, fixes, text }: ReplyTree): string =>
  [
    ...statuses.flatMap(({ summary, details }) => [summary, ...details.map(asPoint)]),
    ...fixes.flatMap(({ title, bullets }) => [title || FIXED, ...bullets.map(asPoint)]),
    text.trim(),
  ].join('\n');

const asPoint = (line: string): string => `- ${line}`;

function Offers({ turn }: { turn: Turn }) {
  const offers = turn.offers.value;
  if (!offers.length) return null;
  const isMain = (at: number) =>
    !offers[at]!.isAside && at === offers.length - 1 && latestTurn.value === turn;
  const inFull = ({ label, isAgain }: Offer) =>
    isAgain && canUndoTurn(turn) ? `Undo and ${label[0]!.toLowerCase()}${label.slice(1)}` : label;
  return (
    <div class="reply-offers aside">
      {offers.map((offer, at) => (
        <button key={offer.label} type="button" class={isMain(at) ? 'primary' : ''} onClick={offer.run}>
          {inFull(offer)}
        </button>
      ))}
      {offers.map(({ hint }) => hint && <p key={hint}>{hint}</p>)}
    </div>
  );
}

/** Below the newest reply, whether it failed or does not please. */
function Regenerate({ turn }: { turn: Turn }) {
  if (!turn.prompt || latestTurn.value !== turn || running.value) return null;
  return (
    <button
      id="aiRegenerateBtn"
      type="button"
      class="reply-button regenerate-button"
      data-tip="Send the prompt again"
      onClick={() => runCommand('regenerate')}
    >
      {canUndoTurn(turn) ? 'Undo and Regenerate' : 'Regenerate'}
    </button>
  );
}

/** What was really done, beside what the agent says of it. */
function FactsLine({ turn }: { turn: Turn }) {
  const facts = turn.facts.value;
  if (!facts) return null;
  return (
    <p class="reply-facts aside" data-sign={facts.sign}>
      {facts.parts.map((part, at) =>
        typeof part === 'string' ? (
          <Plain key={at} text={part} />
        ) : (
          <code key={at}>
            <Plain text={part.code} />
          </code>
        ),
      )}
    </p>
  );
}
