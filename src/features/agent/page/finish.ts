/**
 * The end of a turn that went well: its changes reach the disk or the review, and the reply says what came of
 * them. The run is over as soon as the agent has said its last word; all the rest belongs to it and is done
 * beside the next run.
 */
import { type FileActionRecord, isAiFileMutationAction, normalizeActions } from '../../changes/actions.ts';
import { formatAppliedFilesSummary } from '../../changes/mutation-talk.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { isImageAnalysisPrompt } from '../../context/task-type.ts';
import { activeDocument } from '../../editor/page/documents.ts';
import { isChatOnlyPrompt } from '../../prompt/kinds.ts';
import { isShellObservationPromptText } from '../../prompt/scope.ts';
import { showStatus } from '../../status/page/status.ts';
import { isAskQavRunPrompt } from '../ask-output.ts';
import {
  type AnsweredPrompt,
  baseReplyOf,
  type ChangeOutcome,
  finalReplyOf,
  interimReply,
  NO_CHANGES,
  NO_REPLY,
} from '../final-reply.ts';
import { appendAskModeGuidanceFooter, followUpOffer, isNonAgentFileActionRequest } from '../guidance.ts';
import type { AgentFinalEvent } from '../protocol.ts';
import { landChanges } from './changes.ts';
import { pushAiHistory } from './history.ts';
import { showLatencyNotice } from './latency.ts';
import { offerAgentMode } from './local-answers.ts';
import type { Run } from './run.ts';

let finishing: Promise<unknown> = Promise.resolve();
/** Resolves once all turns that are over have said their last word: the next one reads what they wrote. */
export const earlierTurnsAreDone = (): Promise<unknown> => finishing;

export function finishTurn(run: Run, event: AgentFinalEvent): void {
  const turn = describe(run);
  const proposed = normalizeActions(event.actions);
  run.agentMode = event.agent_mode;
  run.actions = turn.kind === 'work' ? proposed : proposed.filter(({ type }) => type === 'chat');
  const base = baseReplyOf(event, run.reply, turn);

  run.end('finished');
  run.say(interimReply(base, turn));
  finishing = Promise.allSettled([finishing, complete(run, base, turn, event)]);
}

/** The agent has stopped talking before it came to a last word. */
export function endWithoutWord(run: Run): void {
  run.closeLog('success');
  if (!run.reply) run.say(NO_REPLY);
  run.end('finished');
}

async function complete(run: Run, base: string, turn: AnsweredPrompt, event: AgentFinalEvent): Promise<void> {
  const outcome = await landChanges(run, base).catch(
    (failure): ChangeOutcome => ({
      ...NO_CHANGES,
      problems: [{ path: '', message: formatAiApplyError(failure) }],
    }),
  );

  if (outcome.problems.length) run.actions = run.actions.filter((action) => run.hasWritten(action));
  const count = run.changedPaths.length;
  const applied = formatAppliedFilesSummary(run.changedPaths);
  if (applied) run.note(applied, 'success', { kind: 'edit' });
  const reply = finalReplyOf(base, outcome, { ...turn, actions: run.actions, log: run.log });
  run.closeLog('success');
  const isPlain = turn.kind === 'image' || outcome.problems.length > 0;
  run.say(isPlain ? reply : withLastLines(run, reply, event.actions.some(changesFiles)));
  pushAiHistory(run.prompt, run.reply, run.folder);
  if (event.latency_notice) showLatencyNotice(event.latency_notice);
  else showStatus(count ? `Applied ${count} file change${count === 1 ? '' : 's'}` : 'AI response ready');
}

function describe(run: Run): AnsweredPrompt {
  const { prompt, chat } = run;
  const isImage = isImageAnalysisPrompt(prompt, run.hadImages);
  const wantsWords = run.isGuidance || isShellObservationPromptText(prompt);
  const kind = isImage ? 'image' : isChatOnlyPrompt(prompt, chat) ? 'chat' : wantsWords ? 'words' : 'work';
  return { prompt, chat, kind, isAskMode: run.gate.mode === 'ask' };
}

const changesFiles = (action: FileActionRecord): boolean =>
  isAiFileMutationAction(action) || action.type === 'show_diff';

/** What could come next, and in a mode that changes no files, why nothing was changed. */
function withLastLines(run: Run, reply: string, hadChanges: boolean): string {
  const { prompt, hadImages, isGuidance, chat, request } = run;
  const context: { project_rules?: unknown } = request?.context ?? {};
  const wantedChanges = hadChanges || isNonAgentFileActionRequest(prompt);
  if (!run.canChangeFiles && !isAskQavRunPrompt(prompt) && wantedChanges) {
    offerAgentMode(run.turn, prompt);
    return appendAskModeGuidanceFooter(reply, run.gate.mode);
  }
  run.turn.next.value = followUpOffer(reply, {
    prompt,
    hadImages,
    isGuidance,
    chat,
    hasProjectRules: !!context.project_rules,
    activeFile: activeDocument.peek()?.name ?? '',
  });
  return reply;
}
