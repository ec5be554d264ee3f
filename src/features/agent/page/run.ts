/**
 * An attempt of the agent at one turn: how it is asked, what it may do, what it waits for. All that comes of it
 * is written into its `turn`, whichever chat that is shown in. At most one run is active, and only that one hears
 * the agent.
 */
import { type ReadonlySignal, signal } from '@preact/signals';
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { openNews } from '../../../news.ts';
import { type FileActionRecord, isAiFileMutationAction } from '../../changes/actions.ts';
import { GivenTexts } from '../../changes/page/given.ts';
import { addNotes, changedPathsOf, startAgain, startTurn, type Turn } from '../../chat/page/turn.ts';
import type { StatusLogEntry } from '../../chat/status-log.ts';
import type { AttachedImage } from '../../composer/images.ts';
import { mode, running } from '../../composer/page/composer.ts';
import { foreignIn } from '../../composer/page/pasted.ts';
import { askedNow } from '../../context/page/asked.ts';
import { freeFromNow } from '../../editor/page/hands.ts';
import type { LintDiagnostic } from '../../problems/diagnostic.ts';
import { type ComposerMode, canApplyAiFileMutations, type FileGate } from '../../prompt/modes.ts';
import { orderOf, type Subject, titleOf } from '../../prompt/subject.ts';
import { readWish } from '../../prompt/wish.ts';
import { folder } from '../../workspace/page/folder.ts';
import type { AgentPause, AgentRequest, AgentStatusEvent, AgentTool, OfRun } from '../protocol.ts';
import {
  addEventRow,
  addRow,
  finalizeAiStatusLogs,
  isHearsay,
  type LogOutcome,
  rowOfEvent,
} from '../status.ts';
import type { SendOptions } from './send.ts';
import { holds, waitingBefore } from './waiting.ts';

export interface RunStart {
  readonly prompt: string;
  readonly images?: readonly AttachedImage[];
  readonly mode: ComposerMode;
  /** Changes no file, whatever the mode. */
  readonly isReadOnly?: boolean;
  readonly subject?: Subject | undefined;
  readonly errand: Errand;
  /** Why it has begun by itself: to mend what the agent has broken, or to run the check that the person wants. */
  readonly followUp?: 'fix' | 'check' | undefined;
}

/** What a prompt of the person's sets off: all attempts at it, and the runs that follow it by themselves, share this. */
export type Errand = ReturnType<typeof beginErrand>;

/** `earlier` are the prompts before it in its chat, the newest first. By default it begins as things stand now. */
export function beginErrand(
  prompt: string,
  earlier: readonly string[] = [],
  { subject, isFree = freeFromNow(), inView, more }: SendOptions = {},
) {
  const order = subject ? orderOf(subject) : prompt;
  return {
    /** The prompt as far as the person has said it, or what their click stands for. */
    order,
    /** Whether the prompt leaves a doubt, and what it rules out. */
    wish: readWish(order, subject ? [] : earlier),
    /** Whether a file that changes may come to the front: as long as the person leaves the editors alone. */
    isFree,
    /** What the agent is to see, and what not. */
    asked: askedNow(inView),
    /** What a click has added as they asked again: "Read @members.csv", or nothing. Undefined the first time. */
    more,
    /** Files that the agent has made on the way, as seen from its folder. */
    made: new Set<string>(),
    /** Files, likewise, that the person has declined with a command, or undone. */
    declined: new Set<string | null>(),
    /** What was wrong with files before the agent changed them, by path. */
    faultsBefore: new Map<string, readonly LintDiagnostic[]>(),
    /** How often the agent has begun by itself to mend what it had broken. */
    fixes: 0,
    isChecked: false,
  };
}

const active = signal<Run | null>(null);
/** The run that is at work; null between runs. */
export const currentRun: ReadonlySignal<Run | null> = active;
export const isRunning: ReadonlySignal<boolean> = running;

let lastStream = 0;

/** A run that is silent for longer, in ms, may be given up for the next prompt. */
const LONGEST_SILENCE = 60_000;

export class Run {
  readonly prompt: string;
  readonly images: readonly AttachedImage[];
  readonly mode: ComposerMode;
  readonly isReadOnly: boolean;
  readonly subject: Subject | undefined;
  readonly errand: Errand;
  readonly followUp: RunStart['followUp'];
  readonly turn: Turn;
  /** What it has seen of the files. */
  given = new GivenTexts();
  /** The changes that it has sent, without those that were written before a later one came. */
  changes: readonly FileActionRecord[] = [];
  /** The folder that it works in; what comes after another one was opened changes nothing there. */
  folder = folder.peek();
  /** What stood there as it was first asked, by path. */
  filesBefore: ReadonlySet<string> | undefined;

  /** As it was sent, for another attempt. */
  request: AgentRequest | null = null;
  /** How often the request was sent again by itself. */
  readonly retries = { busy: 0, network: 0, files: 0 };
  /** What the agent waits for. */
  pause: AgentPause | null = null;
  /** What it has waited for so far. */
  readonly toolsAsked = new Set<AgentTool>();
  /** Files that the agent would have liked to see, relative to the folder. */
  missingFiles = new Set<string>();

  /** When the agent said something last, in ms since the epoch. */
  heardAt = Date.now();

  #stream = 0;
  readonly #end = new AbortController();

  constructor(
    { prompt, images = [], mode, isReadOnly = false, subject, errand, followUp }: RunStart,
    turn?: Turn,
  ) {
    this.prompt = prompt;
    this.images = images;
    this.mode = mode;
    this.isReadOnly = isReadOnly;
    this.subject = subject;
    this.errand = errand;
    this.followUp = followUp;
    const mayChangeFiles = canApplyAiFileMutations(this.#gateIn(mode));
    this.turn = turn ?? startTurn({ prompt, foreign: foreignIn(prompt), mode, mayChangeFiles, subject });
  }

  /** What of its prompt the person has said. */
  get order(): string {
    return this.followUp ? '' : this.errand.order;
  }

  /** What the chat shows of its prompt. */
  get title(): string {
    return this.subject ? titleOf(this.subject) : this.prompt;
  }

  /** Fires when the run is over; late steps go on without it. */
  get ended(): AbortSignal {
    return this.#end.signal;
  }

  get isActive(): boolean {
    return active.peek() === this;
  }

  /** What decides at this moment whether the run may change files. */
  get gate(): FileGate {
    const own = this.#gateIn(this.mode);
    // What is chosen meanwhile is for the next prompt, and for what the person still takes from this answer.
    return this.turn.isLive.peek() || canApplyAiFileMutations(own) ? own : this.#gateIn(mode.peek());
  }

  #gateIn(mode: ComposerMode): FileGate {
    return { mode, readOnlyRun: this.isReadOnly, inBrowser: !hasDesktop };
  }

  get canChangeFiles(): boolean {
    return canApplyAiFileMutations(this.gate);
  }

  // ---- the stream

  /**
   * Begins to hear a new stream and gives its number for the request. Each has one of its own, so the end of an
   * earlier stream, which may come late, never ends a later one.
   */
  listen(): number {
    this.pause = null;
    this.#stream = ++lastStream;
    return this.#stream;
  }

  /** Lets the agent go on after a pause. A run that has ended meanwhile gives no answer. */
  resume<A>(start: (answer: A & OfRun) => void, answer: A): void {
    if (this.isActive) start({ ...answer, run: this.listen() });
  }

  /** The stream has said its last. */
  stopListening(): void {
    this.#stream = 0;
  }

  hears(stream: number | undefined): boolean {
    const isHeard = this.isActive && this.#stream !== 0 && stream === this.#stream;
    if (isHeard) this.heardAt = Date.now();
    return isHeard;
  }

  /** The agent has been silent for long, and neither the person nor a command keeps it waiting. */
  get isStuck(): boolean {
    const hasCommand = this.log.some((row) => row._inlineShell && row.status === 'loading');
    return !this.pause && !hasCommand && Date.now() - this.heardAt > LONGEST_SILENCE;
  }

  // ---- what it writes into its turn

  get log(): readonly StatusLogEntry[] {
    return this.turn.log.peek();
  }

  set log(log: readonly StatusLogEntry[]) {
    this.turn.log.value = log;
  }

  /** What it has changed, by absolute path. */
  get changedPaths(): string[] {
    return changedPathsOf(this.turn);
  }

  /** Whether this very change was made already, before one of its commands, and may have been taken back. */
  hasWritten(action: FileActionRecord): boolean {
    const { batches, proposals } = this.turn;
    const undone = proposals.peek().filter(({ state }) => state === 'undone');
    return [...batches.peek(), ...undone].some(({ actions = [] }) => holds(actions, action));
  }

  /** Its changes, each with the text that it was made from; `bundle` is what a plan was made from. */
  rooted(actions: readonly FileActionRecord[], bundle = ''): Promise<FileActionRecord[]> {
    const printed = [bundle, ...this.log.map(({ output }) => output ?? '')].join('\n');
    return this.given.root(actions, printed, waitingBefore(this.turn));
  }

  /** What it would still like to change. */
  get openChanges(): FileActionRecord[] {
    return this.changes.filter((action) => isAiFileMutationAction(action) && !this.hasWritten(action));
  }

  /** Takes what it sends, before a command or at its end. What a command ran without is still open, whether it is told again or not. */
  async take(sent: readonly FileActionRecord[]): Promise<void> {
    const open = this.openChanges;
    const add = (own: readonly FileActionRecord[]) => {
      this.changes = [...open.filter((action) => !holds(own, action)), ...own];
    };
    // It may end before it is known what they were made from.
    add(sent);
    add(await this.rooted(sent));
  }

  /** Takes into the log what the agent tells of a step. How a command ended it cannot know better: that is mere words. */
  addStep(told: AgentStatusEvent): void {
    const row = rowOfEvent(told);
    if (!isHearsay(this.log, row)) this.log = addEventRow(this.log, row);
    else if (told.message) this.note(told.message, 'done', { kind: 'narrate', isTold: true });
  }

  /** Notes something in the log that the page did or found out itself. */
  note(
    message: string,
    status: StatusLogEntry['status'] = 'loading',
    more: Partial<StatusLogEntry> = {},
  ): void {
    this.log = addRow(this.log, { message, status, kind: 'note', ts: Date.now(), ...more });
  }

  /** Nothing is open any more in the log. */
  closeLog(outcome: LogOutcome): void {
    this.log = finalizeAiStatusLogs(this.log, outcome);
  }

  /** The reply as the person reads it. */
  get reply(): string {
    return this.turn.reply.peek();
  }

  /** What the agent says. Nothing never takes the place of something. */
  say(text: string): void {
    if (text.trim()) this.turn.raw.value = text;
  }

  /** What the page itself has to say until the agent does. */
  announce(text: string): void {
    this.turn.announced.value = text;
  }

  // ---- its life

  /** Makes it the active run. */
  begin(): void {
    active.value = this;
    running.value = true;
  }

  /** Another run for the same turn, after this one has failed. */
  again(): Run {
    startAgain(this.turn);
    const run = new Run(this, this.turn);
    run.request = this.request;
    run.folder = this.folder;
    run.given = this.given;
    run.missingFiles = this.missingFiles;
    Object.assign(run.retries, this.retries);
    run.begin();
    return run;
  }

  /** Ends it for a reason that the person reads where the reply would have stood. */
  fail(why: string): void {
    this.closeLog('error');
    this.announce('');
    this.turn.failure.value = why;
    this.end('failed');
  }

  /** False when it was over already: every run ends once. */
  end(how: RunEnd): boolean {
    if (!this.isActive) return false;
    this.stopListening();
    this.pause = null;
    active.value = null;
    running.value = false;
    if (how === 'stopped') {
      this.announce('');
      addNotes(this.turn, 'stopped');
    }
    if (how !== 'finished') this.turn.isLive.value = false;
    this.#end.abort();
    runEnded.tell(this, how);
    return true;
  }
}

/**
 * `finished`: the agent has said its last word, and for the person the turn goes on until its changes are where they belong.
 * `stopped` by the person, or because its folder was left: then nothing follows by itself.
 */
export type RunEnd = 'finished' | 'failed' | 'stopped';

const runEnded = openNews<[run: Run, how: RunEnd]>();
/** For what follows a run: the next prompt in the queue, for example. */
export const onRunEnd = runEnded.on;
