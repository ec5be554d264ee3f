/** Asks the platform once more for what a reply does not bring: changes of files alone, in one piece. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { type FileActionRecord, isAiFileMutationAction, readActions } from '../../changes/actions.ts';
import { model } from '../../composer/page/composer.ts';
import { promptNeedsAgentBuildWebResearch } from '../../prompt/needs.ts';
import type { ChatHistoryTurn } from '../protocol.ts';
import { showLatencyNotice } from './latency.ts';
import { contextFor } from './request.ts';
import type { Run } from './run.ts';

const ACTIONS_ONLY =
  'Return structured file actions only. Do not answer with plain chat text. Use create_file, apply_edit (exact snippet or valid line range), or write_full_file (≤500 lines) for concrete code changes.';

const PRODUCT = `Return structured file actions ONLY (no plain chat). You are QAV Agent.

Use injected MULTI-WEB SEARCH RESULTS when present. Generate original code for this exact product/domain.

Required on this turn:
1) create_file docs/QAV-PLAN.md — full build plan with phased checkboxes
2) create_file for Phase 1 files that match the user's stack (Python/Flask/admin/login if they asked; HTML/CSS/JS only for explicit school static sites) with FULL unique bodies

Rules:
- Tailor UI/copy to the user's request (e.g. sports blog admin ≠ school Starter Website).
- Do NOT emit generic "Welcome to my project" boilerplate.
- NEVER write index.html titled "Starter Website" or a "Save locally" school form — not for school demos, not for any other prompt.
- Do NOT reuse unrelated canned demo sites (VazuZevo, RodAdad, Starter Website).
Use create_file / write_full_file / create_multiple_files.`;

const ONCE_MORE = 'Previous attempt returned no file actions — you MUST emit create_file actions now.';

/** Else a model that has to answer in actions makes some up. */
const MAY_BE_NONE = 'If no file needs to change, return no actions.';

const MOST_NAMED = 8;

/** The first files by name, as a request and the log tell them. */
export const listed = (files: readonly string[]): string => files.slice(0, MOST_NAMED).join(', ');

export interface Asking {
  /** What has to come, whole; without any, whatever the prompt needs. */
  readonly files?: readonly string[];
  /** The same was asked for just before, in vain. */
  readonly isAgain?: boolean;
  /** Default: what went with the run's own request. */
  readonly history?: readonly ChatHistoryTurn[];
  /** Calls it off; default: the end of the run. */
  readonly signal?: AbortSignal;
}

/** Fails with what the platform or the network says, or when it is called off. */
export async function askForActions(
  run: Run,
  { files = [], isAgain = false, history = run.request?.history ?? [], signal = run.ended }: Asking = {},
): Promise<FileActionRecord[]> {
  const isProduct = promptNeedsAgentBuildWebResearch(run.prompt);
  const parts = [
    run.request?.message ?? run.prompt,
    files.length > 0 &&
      `Emit create_file (or write_full_file) with FULL file bodies for exactly: ${listed(files)}. No plain chat.`,
    isProduct ? PRODUCT : ACTIONS_ONLY,
    isAgain && ONCE_MORE,
    !isProduct && !files.length && MAY_BE_NONE,
  ];
  const context = { ...(await contextFor(run, signal)), composer_mode: 'agent' };
  const request = { message: parts.filter(Boolean).join('\n\n'), context, history, agent: model.peek() };
  const answer = await desktopIDE.aiChat(request, signal);
  if (!answer.ok) throw new Error(answer.message);
  if (answer.latency_notice) showLatencyNotice(answer.latency_notice);
  return run.given.root(readActions(answer.actions).filter(isAiFileMutationAction));
}
