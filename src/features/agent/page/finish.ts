/**
 * The end of a turn that went well: its changes reach the disk or the review. The run is over as soon as the agent
 * has said its last word; all the rest belongs to its turn and is done beside the next run.
 */
import { isAiFileMutationAction } from '../../changes/actions.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { pushAiHistory } from '../../chat/page/history.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { showStatus } from '../../status/page/status.ts';
import { basename } from '../../workspace/paths.ts';
import { isAskQavRunPrompt } from '../ask-output.ts';
import { insteadOfWords, NO_REPLY, wordsOf } from '../final-reply.ts';
import { appendAskModeGuidanceFooter, followUpOffer } from '../guidance.ts';
import type { AgentFinalEvent } from '../protocol.ts';
import { landChanges, reviewWhatWasSaid } from './changes.ts';
import { showLatencyNotice } from './latency.ts';
import { offerAgentMode } from './local-answers.ts';
import type { Run } from './run.ts';

let finishing: Promise<unknown> = Promise.resolve();
/** Resolves once all turns that are over have said their last word: the next one reads what they wrote. */
export const earlierTurnsAreDone = (): Promise<unknown> => finishing;

/** Work on a turn whose run is over. */
export function finish(work: Promise<unknown>): void {
  finishing = Promise.allSettled([finishing, work]);
}

export function finishTurn(run: Run, event: AgentFinalEvent): void {
  const words = wordsOf(event, run.turn.raw.peek());
  run.actions = event.actions.filter(isAiFileMutationAction);
  run.turn.isLanding.value = true;
  run.end('finished');
  // A folder may have to be picked first, and the words tell for what. Else nothing is said of files before they are there.
  if (!run.folder) run.say(words);
  finish(complete(run, words, event));
}

/** The agent has stopped talking before it came to a last word. */
export function endWithoutWord(run: Run): void {
  run.closeLog('success');
  if (!run.reply) run.say(NO_REPLY);
  run.end('finished');
}

async function complete(run: Run, words: string, event: AgentFinalEvent): Promise<void> {
  const { turn, prompt } = run;
  await landChanges(run, words).catch((failure) => {
    turn.notes.value = [...turn.notes.peek(), formatAiApplyError(failure)];
  });
  run.closeLog('success');
  run.say(words);
  turn.isLanding.value = turn.isLive.value = false;
  turn.findChanges.value = () => reviewWhatWasSaid(run);

  const changed = run.changedPaths.map(basename);
  if (!words) {
    const proposed = (turn.proposal.peek()?.files ?? []).map(({ name }) => name);
    const isAskMode = run.gate.mode === 'ask';
    run.say(insteadOfWords({ changed, proposed, hadImages: run.hadImages, isAskMode }));
  }
  if (!run.canChangeFiles && !isAskQavRunPrompt(prompt) && (run.actions.length > 0 || run.wish.isWork)) {
    offerAgentMode(turn, prompt);
    run.say(appendAskModeGuidanceFooter(turn.raw.peek(), run.gate.mode));
  } else turn.next.value = nextOf(run);
  pushAiHistory(prompt, run.reply, run.folder);
  if (event.latency_notice) showLatencyNotice(event.latency_notice);
  else if (changed.length)
    showStatus(`Applied ${changed.length} file change${changed.length === 1 ? '' : 's'}`);
  else showStatus('AI response ready');
}

function nextOf(run: Run): string {
  const { prompt, wish, hadImages, request, turn } = run;
  const { project_rules }: { project_rules?: unknown } = request?.context ?? {};
  return followUpOffer(run.reply, {
    prompt,
    wish,
    hadImages,
    isOffered: turn.proposal.peek()?.state === 'open',
    hasProjectRules: !!project_rules,
    activeFile: currentDocument.peek()?.name ?? '',
  });
}
