/**
 * One exchange with the agent, from the prompt to what became of its changes. The agent's run writes into this
 * record and into no other; what the chat shows of it is computed from it.
 */
import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import type { AiApplyResult, ChangedFile, FileActionRecord } from '../../changes/actions.ts';
import type { UndoResult } from '../../changes/channels.ts';
import { isBegun } from '../../changes/decide.ts';
import type { ComposerMode } from '../../prompt/modes.ts';
import { readWish } from '../../prompt/wish.ts';
import { isWithin } from '../../workspace/paths.ts';
import { commandsIn, type Deeds, type Facts, factsOf } from '../facts.ts';
import { collectLiveTalkLines } from '../progress.ts';
import { shapeReply } from '../reply.ts';
import type { StatusLogEntry } from '../status-log.ts';
import { afterQuiet } from './after-quiet.ts';

export interface Turn extends Asked {
  /** The reply as the agent sent it, and what the page says until there is one. */
  readonly raw: Signal<string>;
  readonly announced: Signal<string>;
  /** What the agent and the page did for it, oldest first. */
  readonly log: Signal<readonly StatusLogEntry[]>;
  /** The file changes that the agent proposes. */
  readonly actions: Signal<readonly FileActionRecord[]>;
  /** What was written in its name, oldest first. */
  readonly batches: Signal<readonly WrittenBatch[]>;
  /** What waits for the person's review, or did. */
  readonly proposal: Signal<Proposal | null>;
  /** What its tools have answered with beside words. */
  readonly pictures: Signal<readonly TurnPicture[]>;
  /** What else became of its changes: what was left alone, and why. */
  readonly notes: Signal<readonly string[]>;
  /** Buttons under the reply. */
  readonly offers: Signal<readonly Offer[]>;
  /** Asks the agent for changes that its reply only talks of, and shows them; null while that makes no sense. */
  readonly findChanges: Signal<(() => Promise<unknown>) | null>;
  /** What the agent could do next, in a line; empty for nothing. */
  readonly next: Signal<string>;
  /** Why it ended without an answer; empty when it did not. */
  readonly failure: Signal<string>;
  /** The agent is at work on it. */
  readonly isLive: Signal<boolean>;
  /** Its changes are on their way to the disk or to the review. */
  readonly isLanding: Signal<boolean>;

  /** The reply as it is shown, copied and kept; free of secrets. */
  readonly reply: ReadonlySignal<string>;
  /** What the agent did, a plain line each. */
  readonly lines: ReadonlySignal<readonly string[]>;
  /** What was really done; null while that is open, and where nothing was to be done. */
  readonly facts: ReadonlySignal<Facts | null>;
}

/** What is settled before the agent hears of the prompt. */
export interface Asked {
  /** Empty for an answer of the page's own. */
  readonly prompt: string;
  readonly mode?: ComposerMode;
  /** It may change files; in other modes nobody expects it. */
  readonly mayChangeFiles: boolean;
}

export interface TurnPicture {
  /** A data URL. */
  readonly address: string;
  /** Empty when it has none. */
  readonly name: string;
}

/** Changes that were written together and can be taken back together. */
export interface WrittenBatch {
  readonly id: string;
  /** As they were written; none once they were kept with their chat. */
  readonly actions: readonly FileActionRecord[];
  /** Empty files alone, which count as no change. */
  readonly isBegun: boolean;
  readonly files: readonly ChangedFile[];
  /** In ms since the epoch. */
  readonly at: number;
  readonly isUndone: boolean;
}

export interface Proposal {
  readonly state: 'open' | 'applied' | 'dismissed';
  readonly files: readonly ProposedFile[];
  readonly actions: readonly FileActionRecord[];
  /** Lets the person choose what is written; ends when the review has ended. */
  readonly review: () => Promise<unknown>;
}

export interface ProposedFile extends ChangedFile {
  /** What the person should know before applying it; empty for nothing. */
  readonly note: string;
}

/** Something that the reply offers to do, as a button below it. */
export interface Offer {
  /** An offer takes the place of an earlier one with the same label. */
  readonly label: string;
  readonly hint?: string;
  /** Most people will not need it. */
  readonly isAside?: boolean;
  readonly run: () => unknown;
}

export function startTurn(asked: Asked): Turn {
  const turn = { ...asked, ...emptyRecord(), isLive: signal(true) };
  const { isSmallTalk } = readWish(asked.prompt);
  const deeds = computed(() => deedsOf(turn));
  const reply = computed(() => shapeReply(turn.raw.value || turn.announced.value));
  const lines = computed(() =>
    isSmallTalk ? [] : collectLiveTalkLines(turn.log.value, turn.isLive.value, reply.value),
  );
  const isTold = asked.mayChangeFiles && !isSmallTalk;
  const facts = computed(() =>
    isTold && !turn.isLive.value && !turn.isLanding.value ? factsOf(deeds.value, notesOf(turn)) : null,
  );
  return { ...turn, reply, lines, facts };
}

/** A turn whose words are all said, so that they need no shaping: an answer of the page's own, or one that was kept. */
export function toldTurn(reply: string, lines: readonly string[] = [], asked: Asked = NOT_ASKED): Turn {
  const turn = { ...asked, ...emptyRecord(), raw: signal(reply), isLive: signal(false) };
  const isTold = computed(() => asked.mayChangeFiles && !readWish(asked.prompt).isSmallTalk);
  const facts = computed(() => (isTold.value ? factsOf(deedsOf(turn), notesOf(turn)) : null));
  return { ...turn, reply: turn.raw, lines: signal(lines), facts };
}

const NOT_ASKED: Asked = { prompt: '', mayChangeFiles: false };

type Done = Pick<Turn, 'log' | 'batches' | 'proposal' | 'actions' | 'isLanding' | 'notes'>;

/** What it has really done so far. */
export function deedsOf({ log, batches, proposal, actions, isLanding }: Done): Deeds {
  const changes = batches.value.filter((batch) => !batch.isBegun);
  const proposed = new Set(proposal.value?.files.map(({ path }) => path)).size;
  return {
    commands: commandsIn(log.value),
    writes: changes.map(({ files, at, isUndone }) => ({
      files: files.map(({ path }) => path),
      at,
      isUndone,
    })),
    proposed: proposed || (isLanding.value ? actions.value.length : 0),
    isOpen: proposal.value?.state === 'open',
  };
}

function notesOf({ batches, notes }: Done): string[] {
  const filesOf = (isBegun: boolean) =>
    batches.value.flatMap((batch) => (batch.isUndone || batch.isBegun !== isBegun ? [] : batch.files));
  const filled = new Set(filesOf(false).map(({ path }) => path));
  const empty = filesOf(true).filter(({ path }) => !filled.has(path));
  return [...empty.map(({ name }) => `${name} begun, empty`), ...notes.value];
}

const emptyRecord = () => ({
  raw: signal(''),
  announced: signal(''),
  log: signal<readonly StatusLogEntry[]>([]),
  actions: signal<readonly FileActionRecord[]>([]),
  batches: signal<readonly WrittenBatch[]>([]),
  proposal: signal<Proposal | null>(null),
  offers: signal<readonly Offer[]>([]),
  notes: signal<readonly string[]>([]),
  pictures: signal<readonly TurnPicture[]>([]),
  findChanges: signal<(() => Promise<unknown>) | null>(null),
  next: signal(''),
  failure: signal(''),
  isLanding: signal(false),
});

/** Another attempt at the same prompt begins: only what was really done stays. */
export function startAgain(turn: Turn): void {
  batch(() => {
    turn.raw.value = turn.announced.value = turn.failure.value = '';
    const isDone = ({ kind, status, _inlineShell }: StatusLogEntry) =>
      status !== 'loading' && (_inlineShell || (kind === 'edit' && status === 'success'));
    turn.log.value = turn.log.peek().filter(isDone);
    turn.notes.value = [];
    turn.pictures.value = [];
    turn.offers.value = [];
    turn.isLive.value = true;
  });
}

/** Says what else became of its changes. */
export const addNotes = ({ notes }: Pick<Turn, 'notes'>, ...more: readonly string[]): void =>
  void (notes.value = [...notes.peek(), ...more]);

/** Enters what was written for it. */
export function noteWritten(
  { batches }: Turn,
  actions: readonly FileActionRecord[],
  { batch: id, applied, changedFiles: files }: AiApplyResult,
): void {
  if (!applied) return;
  const batch = { id, actions, files, isBegun: actions.every(isBegun), at: Date.now(), isUndone: false };
  batches.value = [...batches.peek(), batch];
}

/** Some of a batch was taken back: the files that were not still stand. */
export function noteUndone(turn: Turn, id: string, { kept, refused }: UndoResult): void {
  const standing = [...kept, ...refused.map(({ path }) => path)];
  const stands = ({ path }: ChangedFile) => standing.some((each) => isWithin(path, each));
  turn.batches.value = turn.batches.peek().map((batch) => {
    if (batch.id !== id) return batch;
    const files = batch.files.filter(stands);
    return files.length ? { ...batch, files } : { ...batch, isUndone: true };
  });
}

/** What was written for it and still stands, by absolute path. */
export const changedPathsOf = (turn: Turn): string[] => [
  ...new Set(
    turn.batches.peek().flatMap(({ files, isUndone }) => (isUndone ? [] : files.map(({ path }) => path))),
  ),
];

/** How long the view lets a turn be quiet before it draws what is new, in ms. */
const QUIET = 110;

/** Calls back when a turn reads otherwise: a moment later and once for a whole burst while the agent is at work. */
export function followTurn(turn: Turn, changed: () => void): () => void {
  const draw = afterQuiet(QUIET, changed);
  const stop = effect(() => {
    for (const part of [turn.raw, turn.announced, turn.log, turn.batches, turn.proposal]) part.value;
    if (turn.isLive.value) draw.soon();
    else draw.now();
  });
  return () => {
    stop();
    draw.cancel();
  };
}
