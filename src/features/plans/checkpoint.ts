/**
 * What is kept of a plan until all of it stands on disk. What is done of it, the files themselves tell: each step
 * notes beforehand what its file will then hold.
 */
import { parseJson, recordOf, wordsOf } from '../../json.ts';
import type { FileActionRecord } from '../changes/actions.ts';

export interface Checkpoint {
  /** What the person asked for. */
  readonly message: string;
  /** `{ "summary": … }`, free of secrets. */
  readonly summaryJson: string;
  readonly composerCacheId: string | null;
  /** The hash of the bundle that the platform has under that id. */
  readonly bundleHash?: string;
  readonly actions: readonly FileActionRecord[];
  /** For each hunk of the actions the hash of its file after it, empty where that is deleted; null where it does not fit. */
  readonly steps?: readonly (string | null)[];
}

export interface ComposerCheckpoint extends Checkpoint {
  readonly version: 1;
  /** In ms since the epoch. */
  readonly savedAt: number;
  readonly status: 'unfinished';
}

/** The hunks that still have to be written. `hashOf` tells what a file holds now; undefined when nobody knows. */
export function leftOf(
  hunks: readonly FileActionRecord[],
  steps: readonly (string | null)[],
  hashOf: (target: string) => string | undefined,
): FileActionRecord[] {
  const targets = hunks.map((hunk) => hunk.path);
  // What its file reads like now was the last step that was taken there.
  const isReached = (at: number) =>
    steps.some(
      (step, later) => later >= at && targets[later] === targets[at] && step === hashOf(targets[at]!),
    );
  return hunks.filter((_, at) => typeof steps[at] !== 'string' || !isReached(at));
}

/** Also that of a file in which the summary stands by itself. */
export function summaryIn(doc: Partial<Checkpoint> & { readonly summary?: unknown }): string {
  const { summary = doc.summary } = recordOf(parseJson(doc.summaryJson ?? ''));
  return wordsOf(summary);
}

const MOST_SHOWN = 560;

/** What the person is asked when their folder opens again. */
export function resumeQuestion(message: string): string {
  const question =
    'I noticed a task was interrupted. Resume the Composer multi-file plan, or discard the checkpoint?';
  const shown = message.trim().slice(0, MOST_SHOWN);
  if (!shown) return question;
  return `${question}\n\nInstruction:\n${shown}${shown.length === MOST_SHOWN ? '…' : ''}`;
}
