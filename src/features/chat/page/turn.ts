/**
 * One exchange with the agent, from the prompt to what became of its changes. The agent's run writes into this
 * record and into no other; what the chat shows of it is computed from it.
 */
import { batch, computed, effect, type ReadonlySignal, type Signal, signal } from '@preact/signals';
import { asName } from '../../../text.ts';
import { type AiApplyResult, type ChangedFile, EMPTY, type FileActionRecord } from '../../changes/actions.ts';
import type { DoneToFile, UndoResult } from '../../changes/channels.ts';
import type { ChangesOfTurn } from '../../changes/page/apply.ts';
import { fullPathOf, underNewName } from '../../changes/page/given.ts';
import type { Foreign } from '../../composer/foreign.ts';
import type { ComposerMode } from '../../prompt/modes.ts';
import type { Subject } from '../../prompt/subject.ts';
import { basename, isWithin } from '../../workspace/paths.ts';
import { collectLiveTalkLines, type RunLine } from '../activity.ts';
import { commandsIn, type Deeds, type Facts, factsOf } from '../facts.ts';
import { shapeReply } from '../reply.ts';
import type { StatusLogEntry } from '../status-log.ts';

export interface Turn extends Asked {
  /** The reply as the agent sent it, and what the page says until there is one. */
  readonly raw: Signal<string>;
  readonly announced: Signal<string>;
  /** What the agent and the page did for it, oldest first. */
  readonly log: Signal<readonly StatusLogEntry[]>;
  /** What was written in its name and stands, oldest first. */
  readonly batches: Signal<readonly WrittenBatch[]>;
  /** All other changes that it has made: of each state one at most. */
  readonly proposals: Signal<readonly Proposal[]>;
  /** What its tools have answered with beside words. */
  readonly pictures: Signal<readonly TurnPicture[]>;
  /** What else became of its changes: what was left alone, and why. */
  readonly notes: Signal<readonly Note[]>;
  /** Buttons under the reply. */
  readonly offers: Signal<readonly Offer[]>;
  /**
   * Lets the person choose what is written of its changes, and asks the agent first for those that its reply only talks of.
   * Null where there is nobody to ask.
   */
  readonly review: Signal<((proposal?: Proposal) => Promise<unknown>) | null>;
  /** Why it ended without an answer; empty when it did not. */
  readonly failure: Signal<string>;
  /** The agent is at work on it, or its changes are on their way to the disk or to the review. */
  readonly isLive: Signal<boolean>;

  /** The reply as it is shown, copied and kept; free of secrets. */
  readonly reply: ReadonlySignal<string>;
  /** What the agent did, a plain line each. */
  readonly lines: ReadonlySignal<readonly RunLine[]>;
  /** What was really done; null while that is open, and where nobody knows. */
  readonly facts: ReadonlySignal<Facts | null>;
}

/** What is settled before the agent hears of the prompt. */
export interface Asked {
  /** What is written for it bears this id. */
  readonly id?: string | undefined;
  /** Empty for an answer of the page's own. */
  readonly prompt: string;
  /** Where the prompt has what the person has not written. */
  readonly foreign?: Foreign | undefined;
  readonly mode?: ComposerMode;
  /** It may change files; in other modes nobody expects it. */
  readonly mayChangeFiles: boolean;
  /** What it is about, where a button has asked. */
  readonly subject?: Subject | undefined;
  /** Only what was said is known of it, not what was done. */
  readonly isHearsay?: boolean | undefined;
}

export type Note = string | LeftOut;

/** A change that could not be made. What was written of its file decides how that is told. */
export interface LeftOut {
  /** Absolute. */
  readonly path: string;
  readonly name: string;
  readonly why: string;
  /** In ms since the epoch. */
  readonly at: number;
}

export interface TurnPicture {
  /** A data URL. */
  readonly address: string;
  /** Empty when it has none. */
  readonly name: string;
}

/** Changes that were written together and can be taken back together. */
export interface WrittenBatch extends ChangesOfTurn {
  /** As the agent has proposed them, where this page has written them itself. */
  readonly actions?: readonly FileActionRecord[];
  /** Absolute paths that somebody wanted to take back, and that have changed since. */
  readonly stays?: readonly string[];
}

/** Changes that stand in no file, and can be reviewed. */
export interface Proposal {
  /** They wait for the person, or are `left` from a review in which others were taken; or were dismissed, or written and taken back. */
  readonly state: 'open' | 'left' | 'dismissed' | 'undone';
  /** With what the person should know before applying them. */
  readonly files: readonly ChangedFile[];
  /** None where only an earlier version knew them. */
  readonly actions: readonly FileActionRecord[];
  /** When they had been written, in ms since the epoch. */
  readonly at?: number;
}

/** Something that the reply offers to do, as a button below it. */
export interface Offer {
  /** An offer takes the place of an earlier one with the same label. */
  readonly label: string;
  readonly hint?: string;
  /** Most people will not need it. */
  readonly isAside?: boolean;
  /** It sends the prompt again, and takes back what the reply has changed. */
  readonly isAgain?: boolean;
  readonly run: () => unknown;
}

export function startTurn(asked: Asked): Turn {
  const turn = { id: crypto.randomUUID(), ...asked, ...emptyRecord(), isLive: signal(true) };
  const reply = computed(() => shapeReply(turn.raw.value || turn.announced.value));
  const lines = linesOf({ ...turn, reply });
  const facts = computed(() => (turn.isLive.value ? null : factsIn(turn)));
  return { ...turn, reply, lines, facts };
}

/** A turn whose words are all said, so that they need no shaping: an answer of the page's own, or one that was kept. */
export function toldTurn(reply: string, asked: Asked = NOT_ASKED): Turn {
  const turn = { ...asked, ...emptyRecord(), raw: signal(reply), isLive: signal(false) };
  const facts = computed(() => (asked.prompt && !asked.isHearsay ? factsIn(turn) : null));
  return { ...turn, reply: turn.raw, lines: linesOf({ ...turn, reply: turn.raw }), facts };
}

const linesOf = ({ log, isLive, reply }: Pick<Turn, 'log' | 'isLive' | 'reply'>) =>
  computed(() => collectLiveTalkLines(log.value, isLive.value, reply.value));

const NOT_ASKED: Asked = { prompt: '', mayChangeFiles: false };

type Done = Pick<Turn, 'log' | 'batches' | 'proposals' | 'notes'>;

const factsIn = (turn: Done): Facts => factsOf(deedsOf(turn), notesOf(turn));

/** What it has really done so far. */
function deedsOf({ log, batches, proposals }: Omit<Done, 'notes'>): Deeds {
  const countIn = (isMeant: (proposal: Proposal) => boolean) =>
    new Set(proposals.value.filter(isMeant).flatMap(({ files }) => pathsOf(files))).size;
  return {
    commands: commandsIn(log.value),
    writes: [
      ...batches.value.map(({ files, at }) => ({ files: pathsOf(files), at, isUndone: false })),
      ...proposals.value.flatMap(({ state, files, at = 0 }) =>
        state === 'undone' ? { files: pathsOf(files), at, isUndone: true } : [],
      ),
    ],
    offered: countIn(isOffered),
    dismissed: countIn(({ state }) => state === 'dismissed'),
  };
}

const pathsOf = (files: readonly ChangedFile[]): string[] => files.map(({ path }) => path);

/** What else there is to tell, each thing once. */
function notesOf(turn: Done): string[] {
  const { batches, notes } = turn;
  const told = notes.value.flatMap((note) => (typeof note === 'string' ? note : toldOfLeftOut(note, turn)));
  const last = new Map(batches.value.flatMap(({ files }) => files.map((file) => [file.path, file] as const)));
  const empty = [...last.values()].filter(({ note }) => note === EMPTY);
  const stays = batches.value.flatMap((batch) =>
    batch.files.filter(({ path }) => batch.stays?.includes(path)),
  );
  return [
    ...new Set([
      ...empty.map(({ name }) => `${asName(name)} is empty`),
      ...stays.map(({ name }) => `${asName(name)} not taken back: first undo what has changed there since`),
      ...told,
    ]),
  ];
}

/** Nothing once the file was written after all, or what was written of it is taken back. */
function toldOfLeftOut({ path, name, why, at }: LeftOut, { batches, proposals }: Done): string[] {
  const isAbout = ({ files }: Pick<Proposal, 'files'>) => files.some((file) => file.path === path);
  const written = batches.value.filter(isAbout);
  const isUndone = proposals.value.some((one) => one.state === 'undone' && isAbout(one));
  if (isUndone || written.some((batch) => batch.at > at)) return [];
  return [`${written.length ? 'a part of ' : ''}${name} not changed: ${why}`];
}

const emptyRecord = () => ({
  raw: signal(''),
  announced: signal(''),
  log: signal<readonly StatusLogEntry[]>([]),
  batches: signal<readonly WrittenBatch[]>([]),
  proposals: signal<readonly Proposal[]>([]),
  offers: signal<readonly Offer[]>([]),
  notes: signal<readonly Note[]>([]),
  pictures: signal<readonly TurnPicture[]>([]),
  review: signal<((proposal?: Proposal) => Promise<unknown>) | null>(null),
  failure: signal(''),
});

/** What was really sent, run and changed: another attempt goes on from there, and the rest is told anew. */
export const withoutTalk = (log: readonly StatusLogEntry[]): readonly StatusLogEntry[] =>
  log.filter(
    ({ kind, status, isTold, _inlineShell }) =>
      status !== 'loading' && (!isTold || _inlineShell || (kind === 'edit' && status === 'success')),
  );

/** Another attempt at the same prompt begins: only what was really done stays. */
export function startAgain(turn: Turn): void {
  batch(() => {
    turn.raw.value = turn.announced.value = turn.failure.value = '';
    turn.log.value = withoutTalk(turn.log.peek());
    turn.notes.value = [];
    turn.pictures.value = [];
    turn.offers.value = [];
    turn.isLive.value = true;
  });
}

/** Says what else became of its changes. */
export const addNotes = ({ notes }: Pick<Turn, 'notes'>, ...more: readonly Note[]): void =>
  void (notes.value = [...notes.peek(), ...more]);

export const addOffer = ({ offers }: Turn, offer: Offer): void =>
  void (offers.value = [...offers.peek().filter(({ label }) => label !== offer.label), offer]);

/** Enters what was written for it. */
export function noteWritten(
  turn: Turn,
  actions: readonly FileActionRecord[],
  { batch: id, applied, changedFiles: files }: AiApplyResult,
): void {
  if (!applied) return;
  const batch = { id, actions, files, at: Date.now() };
  turn.batches.value = [...turn.batches.peek(), batch];
}

/** Enters what it could not note itself: what a command has done, or what was written before a kill. */
export function noteMissing({ batches }: Turn, earlier: readonly ChangesOfTurn[]): void {
  const known = new Set(batches.peek().map(({ id }) => id));
  const missing = earlier.filter(({ id }) => !known.has(id));
  if (!missing.length) return;
  batches.value = [...batches.peek(), ...missing].sort((a, b) => a.at - b.at);
}

/** What was done to a file, to be done again. */
function asAction({ path, before, after: content }: DoneToFile): FileActionRecord {
  const meta = { base: before };
  if (content === undefined) return { type: 'delete_file', path, meta };
  if (before === undefined) return { type: 'create_file', path, content };
  // A long file may be written whole only by an edit.
  return { type: 'apply_edit', path, content, full_file: true, meta };
}

/** Some of a batch was taken back, or `only` one file: those that were not still stand. */
export function noteUndone(turn: Turn, id: string, result: UndoResult, only?: string): void {
  const { kept, refused, undone: done = [] } = result;
  const standing = [...kept, ...refused.map(({ path }) => path)];
  const stands = ({ path }: ChangedFile) =>
    (only !== undefined && path !== only) || standing.some((each) => isWithin(path, each));
  const batch = turn.batches.peek().find((one) => one.id === id);
  if (!batch) return;
  const files = batch.files.filter(stands);
  const gone = batch.files.filter((file) => !stands(file));
  const paths = new Set(pathsOf(files));
  const { actions: all = [] } = batch;
  const actions = all.filter((action) => paths.has(fullPathOf(underNewName(action))));
  const left = files.length ? [{ ...batch, files, actions, stays: kept }] : [];
  turn.batches.value = turn.batches.peek().flatMap((one) => (one === batch ? left : one));
  // Of all others the host alone knows what they were.
  const undone = all.length
    ? all.filter((action) => !actions.includes(action))
    : done.filter((each) => gone.some(({ path }) => isWithin(path, each.path))).map(asAction);
  if (gone.length) putProposal(turn, { state: 'undone', files: gone, actions: undone, at: batch.at });
}

/** Its changes go on under the names that the person has given their files, or the folders around them. */
export function followNames(
  { batches, proposals }: Turn,
  placeOf: (path: string, at: number) => string,
): void {
  const followed = <T extends Pick<Proposal, 'files' | 'at'>>(changes: T): T => ({
    ...changes,
    files: changes.files.map((file) => {
      const path = placeOf(file.path, changes.at ?? Number.POSITIVE_INFINITY);
      return path === file.path ? file : { ...file, path, name: basename(path) };
    }),
  });
  if (proposals.peek().length) proposals.value = proposals.peek().map(followed);
  if (!batches.peek().length) return;
  batches.value = batches.peek().map(({ stays, ...batch }) => ({
    ...followed(batch),
    ...(stays && { stays: stays.map((path) => placeOf(path, batch.at)) }),
  }));
}

/** Adds changes to those of their state, where an open proposal takes the place of the one before. `old` is over. */
export function putProposal({ proposals }: Turn, next: Proposal | undefined, old?: Proposal): void {
  const others = proposals.peek().filter((one) => one !== old);
  const same = others.find(({ state }) => state === next?.state);
  const { files = [], actions = [] } = next?.state === 'open' ? {} : (same ?? {});
  proposals.value = [
    ...others.filter((one) => one !== same),
    // The last one that was written is the first to be taken back.
    ...(next ? [{ ...next, files: [...next.files, ...files], actions: [...next.actions, ...actions] }] : []),
  ];
}

/** What waits for the person, as far as they have not looked at it. */
export const openIn = ({ proposals }: Turn): Proposal | undefined =>
  proposals.value.find(({ state }) => state === 'open');

export const isOffered = ({ state }: Proposal): boolean => state === 'open' || state === 'left';

/** The person does not want what waits; they can still look at it. */
export function dismiss(turn: Turn): void {
  for (const old of turn.proposals.peek().filter(isOffered))
    putProposal(turn, { ...old, state: 'dismissed' }, old);
}

/** What was written for it and still stands, by absolute path. */
export const changedPathsOf = (turn: Turn): string[] => [
  ...new Set(turn.batches.peek().flatMap(({ files }) => pathsOf(files))),
];

/** So long a turn at work may read otherwise before it is drawn, in ms. */
const SOON = 150;

/** Calls back when a turn reads otherwise: a moment later and once for all that came, while the agent is at work. */
export function followTurn(turn: Turn, changed: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const draw = () => {
    clearTimeout(timer);
    timer = undefined;
    changed();
  };
  let isKnown = true;
  const stop = effect(() => {
    for (const part of [turn.raw, turn.announced, turn.log, turn.batches, turn.proposals]) part.value;
    const isLive = turn.isLive.value;
    if (isKnown) isKnown = false;
    else if (isLive) timer ??= setTimeout(draw, SOON);
    else draw();
  });
  return () => {
    stop();
    clearTimeout(timer);
  };
}
