/** What is kept of a plan until somebody has decided on it. What was written of it by then, the files themselves tell. */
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
}

export interface ComposerCheckpoint extends Checkpoint {
  readonly version: 1;
  /** In ms since the epoch. */
  readonly savedAt: number;
  readonly status: 'unfinished';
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
