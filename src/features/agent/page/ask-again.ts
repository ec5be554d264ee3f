/** Asks the platform once more for what a reply does not bring: changes of files alone, in one piece. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { type FileActionRecord, readActions } from '../../changes/actions.ts';
import { model } from '../../composer/page/composer.ts';
import { changesOf } from '../final-reply.ts';
import { showLatencyNotice } from './latency.ts';
import { contextFor } from './request.ts';
import type { Run } from './run.ts';

const ACTIONS_ONLY =
  'Return structured file actions only. Do not answer with plain chat text. Use create_file, apply_edit (exact snippet or valid line range), or write_full_file (≤500 lines) for concrete code changes.';

/** Else a model that has to answer in actions makes some up. */
const MAY_BE_NONE = 'If no file needs to change, return no actions.';

const MOST_NAMED = 8;

/** The first files by name, as a request and the log tell them. */
export const listed = (files: readonly string[]): string => files.slice(0, MOST_NAMED).join(', ');

export interface Asking {
  /** What has to come, whole; without any, whatever the prompt needs. */
  readonly files?: readonly string[];
  /** Calls it off; default: the end of the run. */
  readonly signal?: AbortSignal;
}

/** Fails with what the platform or the network says, or when it is called off. */
export async function askForActions(
  run: Run,
  { files = [], signal = run.ended }: Asking = {},
): Promise<FileActionRecord[]> {
  const parts = [
    run.request?.message ?? run.prompt,
    files.length > 0 &&
      `Emit create_file (or write_full_file) with FULL file bodies for exactly: ${listed(files)}. No plain chat.`,
    ACTIONS_ONLY,
    !files.length && MAY_BE_NONE,
  ];
  const context = { ...(await contextFor(run, signal)), composer_mode: 'agent' };
  const request = {
    message: parts.filter(Boolean).join('\n\n'),
    context,
    // The prompt may only say "once more".
    history: run.request?.history ?? [],
    agent: model.peek(),
  };
  const answer = await desktopIDE.aiChat(request, signal);
  if (!answer.ok) throw new Error(answer.message);
  if (answer.latency_notice) showLatencyNotice(answer.latency_notice);
  return run.rooted(changesOf({ actions: readActions(answer.actions), response_text: answer.text }));
}
