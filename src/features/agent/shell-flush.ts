/**
 * Before the agent's shell command runs, the edits that the run still holds back must be on disk, or a check
 * would judge stale files. Here is told what to write first, and decided whether the command may run after.
 */

import { type FileActionRecord, isAiFileMutationAction, normalizeActions } from '../changes/actions.ts';
import { mutationActionPath } from '../changes/allowed-actions.ts';

/** What became of writing the pending edits. */
export interface ShellFlushOutcome {
  ok: boolean;
  /** Whether there was anything to write. */
  required: boolean;
  /** How many changes were written. */
  applied: number;
  error?: string;
  threw?: boolean;
}

export interface ShellFlushDecision {
  executeShell: boolean;
  reason:
    | 'no_pending_mutations'
    | 'flush_missing'
    | 'flush_threw'
    | 'flush_failed'
    | 'flush_applied_zero'
    | 'flush_ok';
  /** Empty when the command may run. */
  error: string;
  requiredPending: number;
}

const NOT_APPLIED = 'Pending file edits could not be applied before the shell command.';

/** The actions that must be on disk before a command runs, in the form in which they are applied. */
export const pendingFileMutationsFromActions = (actions: readonly FileActionRecord[]): FileActionRecord[] =>
  normalizeActions(actions).filter(
    (action) =>
      isAiFileMutationAction(action) &&
      mutationActionPath(action) !== '' &&
      (!!action.content || (action.type !== 'create_file' && action.type !== 'write_full_file')),
  );

/** The command runs only when nothing had to be written, or when something was. */
export function decideShellAfterFlush(
  pending: readonly FileActionRecord[],
  outcome?: ShellFlushOutcome | null,
): ShellFlushDecision {
  const requiredPending = pendingFileMutationsFromActions(pending).length;
  const run = (reason: ShellFlushDecision['reason']) => ({
    executeShell: true,
    reason,
    error: '',
    requiredPending,
  });
  const skip = (reason: ShellFlushDecision['reason'], error: string) => ({
    executeShell: false,
    reason,
    error,
    requiredPending,
  });

  if (!requiredPending) return run('no_pending_mutations');
  if (!outcome) {
    return skip(
      'flush_missing',
      'Pending file edits were required before the shell command but were not applied.',
    );
  }
  if (outcome.threw) return skip('flush_threw', outcome.error || NOT_APPLIED);
  if (!outcome.ok) return skip('flush_failed', outcome.error || NOT_APPLIED);
  if (!(outcome.applied > 0)) {
    return skip(
      'flush_applied_zero',
      'Pending file edits were required before the shell command but zero changes were applied.',
    );
  }
  return run('flush_ok');
}

/** What the agent is told in place of the command's output. Without an exit code it proves nothing. */
export const buildFlushFailureClientResult = (decision?: ShellFlushDecision) => ({
  ok: false,
  user_denied: false,
  exit_code: null,
  stdout: '',
  stderr: '',
  error: decision?.error || NOT_APPLIED,
  flush_failed: true,
  flush_reason: decision?.reason ?? 'flush_failed',
});
