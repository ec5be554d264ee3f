/**
 * A transcript as the text in which it is kept with its chat: an article for each bubble, with the bubble's own text
 * and as JSON what else it needs to be made anew. It is parsed into a document that shows and runs nothing, never
 * put into the page.
 */
import { computed, type ReadonlySignal } from '@preact/signals';
import { isJsonObject, parseJson } from '../../../json.ts';
import { readKeptActions } from '../../changes/actions.ts';
import { type AttachedImage, dataUrlToParts } from '../../composer/images.ts';
import { knowForeign } from '../../composer/page/pasted.ts';
import { ENDED } from '../../prompt/status-row.ts';
import { printedBy, type StatusLogEntry } from '../status-log.ts';
import { agentBubble, type Bubble, type Chat, shownImage, stepBubble, userBubble } from './chats.ts';
import {
  type Asked,
  type Note,
  type Proposal,
  putProposal,
  type Turn,
  type TurnPicture,
  toldTurn,
  type WrittenBatch,
} from './turn.ts';

/** What is kept of a turn beside its words. */
interface KeptTurn extends Omit<Asked, 'mode'> {
  readonly mode: Turn['mode'] | null;
  /** What was written stands in its files; here it is enough to name them, for Undo. */
  readonly batches: readonly WrittenBatch[];
  readonly proposals: readonly Proposal[];
  readonly log: readonly StatusLogEntry[];
  readonly notes: readonly Note[];
  readonly failure: string;
  /** The agent was at work on it. */
  readonly isOpen: boolean;
}

export const NOT_FINISHED = 'The agent had not finished when this was kept.';
/** The transcript comes anew once it is done there. */
export const ELSEWHERE = 'The agent works on this in another window.';

/** What is said here meanwhile needs a chat of its own: one of both would lack the other's answer. */
export const worksElsewhere = ({ bubbles }: Chat): boolean =>
  bubbles.peek().some((bubble) => bubble.kind === 'agent' && bubble.turn.failure.peek() === ELSEWHERE);

const written = new WeakMap<Bubble, ReadonlySignal<string>>();

/** Written anew only when the bubble reads otherwise. */
export function writeBubble(bubble: Bubble): string {
  const markup = written.get(bubble) ?? computed(() => markupOf(bubble));
  written.set(bubble, markup);
  return markup.value;
}

function markupOf(bubble: Bubble): string {
  const article = (...parts: readonly string[]) =>
    `<article data-kind="${bubble.kind}">${parts.join('')}</article>`;
  switch (bubble.kind) {
    case 'agent': {
      const { turn } = bubble;
      const record = JSON.stringify(keptTurn(turn));
      const reply = `<p>${asText(turn.reply.value)}</p><code>${asText(record)}</code>`;
      return article(reply, ...imagesOf(turn.pictures.value));
    }
    case 'user':
      return article(`<p>${asText(bubble.text)}</p>`, ...imagesOf(bubble.images));
    case 'step':
      return article(`<p>${asText(bubble.text)}</p>`);
  }
}

const imagesOf = (images: readonly TurnPicture[]): string[] =>
  images.map(({ address, name }) => `<img src="${asText(address)}" alt="${asText(name)}">`);

const SIGNS: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '"': '&quot;' };

/** Means the text itself; lines end as the parser ends them, so that what is read is written the same again. */
const asText = (text: string): string =>
  text
    .replace(/\r\n?/g, '\n')
    .replaceAll('\0', '')
    .replace(/[&<"]/g, (sign) => SIGNS[sign]!);

/** What runs by now ends with the program. */
function ifKilled(row: StatusLogEntry): StatusLogEntry {
  if (row.status !== 'loading') return row;
  return row._inlineShell ? { ...row, status: 'error', exitCode: ENDED } : { ...row, status: 'done' };
}

function keptTurn(turn: Turn): KeptTurn {
  const { id, prompt, mode = null, mayChangeFiles, subject, log, batches, proposals, notes, failure } = turn;
  const isOpen = turn.isLive.value || [NOT_FINISHED, ELSEWHERE].includes(failure.value);
  return {
    id,
    prompt,
    foreign: turn.foreign,
    mode,
    mayChangeFiles,
    subject,
    isHearsay: turn.isHearsay,
    batches: batches.value.map(({ actions: _, ...batch }) => batch),
    proposals: proposals.value,
    log: log.value.map(ifKilled).map((row) => ({ ...row, output: printedBy(row) })),
    notes: notes.value,
    failure: isOpen ? '' : failure.value,
    isOpen,
  };
}

const NEXT = '<article data-kind="next">';
const writtenNext = new WeakMap<readonly AttachedImage[], string>();

/** What is attached to the unsent prompt stands behind the bubbles, if there is anything. */
export function writeNext(images: readonly AttachedImage[]): string[] {
  if (!images.length) return [];
  const markup =
    writtenNext.get(images) ?? `${NEXT}${imagesOf(images.flatMap(shownImage)).join('')}</article>`;
  writtenNext.set(images, markup);
  return [markup];
}

export const isNext = (piece: string): boolean => piece.startsWith(NEXT);

export function readNext(piece: string): AttachedImage[] {
  const { body } = new DOMParser().parseFromString(piece, 'text/html');
  return readImages(body).flatMap(({ address, name }) => dataUrlToParts(address, name) ?? []);
}

/** A kept transcript, cut between its bubbles. */
export const piecesOf = (markup: string): string[] => markup.split(/(?=<article)/).filter(Boolean);

/** These bring turns back to life: what their buttons do is for others to know. */
const revivers: ((turn: Turn) => void)[] = [];
export const onTurnRead = (revive: (turn: Turn) => void): void => void revivers.push(revive);

/** The bubbles of a kept transcript; none when the text is no such thing. `isElsewhere`: the agent works on it in another window. */
export function readTranscript(markup: string, isElsewhere = false): Bubble[] {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  const articles = [...body.querySelectorAll<HTMLElement>(':scope > article')];
  const newest = articles.findLast(({ dataset }) => dataset.kind === 'agent');
  return articles.flatMap((article): Bubble[] => {
    const text = article.querySelector('p')?.textContent ?? '';
    switch (article.dataset.kind) {
      case 'agent': {
        const turn = readTurn(article, text, isElsewhere && article === newest);
        for (const revive of revivers) revive(turn);
        return [agentBubble(turn)];
      }
      case 'user':
        return [userBubble(text, readImages(article))];
      // Earlier versions told of failures so.
      case 'notice':
      case 'step':
        return [stepBubble(text)];
      default:
        return [];
    }
  });
}

/**
 * What earlier versions kept: the markup of their page, where each bubble begins with who speaks. Its words are taken, not
 * its looks; the last reply they also kept as it came.
 */
export function readEarlierTranscript(markup: string, lastReply: string): Bubble[] {
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  const said = [...body.children].map((bubble) => {
    const label = [...bubble.querySelectorAll('*')].find((one) => !one.children.length && one.textContent);
    const speaker = label?.textContent.trim();
    label?.remove();
    return { speaker, text: wordsOf(bubble), images: readImages(bubble) };
  });
  const last = said.findLast(({ speaker }) => speaker === 'Agent');
  return said.flatMap((bubble): Bubble[] => {
    const { speaker, text, images } = bubble;
    if (speaker === 'You') return [userBubble(text, images)];
    if (speaker === 'Notice') return [stepBubble(text)];
    return speaker === 'Agent' ? [agentBubble(toldTurn((bubble === last && lastReply) || text))] : [];
  });
}

/** With its paragraphs, and code between fences. */
function wordsOf(bubble: Element): string {
  for (const button of bubble.querySelectorAll('button'))
    if (/^Cop/.test(button.textContent)) button.remove();
  for (const line of bubble.querySelectorAll('br')) line.replaceWith('\n');
  for (const item of bubble.querySelectorAll('li')) item.prepend('- ');
  for (const block of bubble.querySelectorAll('p, div, h1, h2, h3, h4, ul, ol')) block.append('\n\n');
  for (const row of bubble.querySelectorAll('li, tr')) row.append('\n');
  for (const code of bubble.querySelectorAll('pre')) {
    code.replaceWith(`\n\`\`\`\n${code.textContent.trim()}\n\`\`\`\n`);
  }
  return bubble.textContent.replace(/\n{3,}/g, '\n\n').trim();
}

const readImages = (article: Element): TurnPicture[] =>
  [...article.querySelectorAll('img')].flatMap((image) =>
    shownImage({ dataUrl: image.getAttribute('src') ?? '', name: image.alt }),
  );

function readTurn(article: HTMLElement, reply: string, isElsewhere: boolean): Turn {
  const kept = readKept(article.querySelector('code')?.textContent ?? '');
  if (!kept) return toldTurn(reply);
  const { prompt, mode, mayChangeFiles, subject, batches, proposals, log, notes, failure, isOpen } = kept;
  const { id, foreign, isHearsay } = kept;
  knowForeign(prompt, foreign);
  const asked = { id, prompt, foreign, mayChangeFiles, subject, isHearsay, ...(mode && { mode }) };
  const turn = toldTurn(reply, asked);
  turn.pictures.value = readImages(article);
  turn.batches.value = batches;
  turn.log.value = log;
  turn.notes.value = notes;
  turn.failure.value = isOpen ? (isElsewhere ? ELSEWHERE : NOT_FINISHED) : failure;
  for (const one of proposals) putProposal(turn, { ...one, actions: readKeptActions(one.actions) });
  return turn;
}

function readKept(json: string): KeptTurn | undefined {
  const kept = parseJson(json);
  if (!isJsonObject(kept)) return undefined;
  // Earlier versions kept of the log the commands alone.
  const turn = { log: kept.commands, ...kept };
  const isWhole = [kept.batches, kept.proposals, turn.log, kept.notes].every((list) => Array.isArray(list));
  return isWhole ? (turn as unknown as KeptTurn) : undefined;
}
