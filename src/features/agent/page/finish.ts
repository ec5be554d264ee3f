/**
 * The end of a turn that went well: its changes reach the disk or the review. The run is over as soon as the agent
 * has said its last word; all the rest belongs to its turn and is done beside the next run.
 */
import { hasDesktop } from '../../../bridge/page/bridge.ts';
import { openNews } from '../../../news.ts';
import { formatAiApplyError } from '../../changes/new-text.ts';
import { breaksOff } from '../../changes/reply-markup.ts';
import { pushAiHistory } from '../../chat/page/history.ts';
import { addNotes, type Turn } from '../../chat/page/turn.ts';
import { chatNameOf, isAboutOutput } from '../../prompt/subject.ts';
import { showStatus } from '../../status/page/status.ts';
import { changesOf, NO_WORDS, showsWork, wordsOf } from '../final-reply.ts';
import { appendAskModeGuidanceFooter, appendFileTexts } from '../guidance.ts';
import { type AgentFinalEvent, NO_LAST_WORD } from '../protocol.ts';
import { landChanges, offerToAsk } from './changes.ts';
import { offerKeptTexts } from './kept-texts.ts';
import { showLatencyNotice } from './latency.ts';
import { offerAgentMode } from './local-answers.ts';
import { askWithMissingFiles, type Finding, findChanges } from './recover.ts';
import type { Run } from './run.ts';

let finishing: Promise<unknown> = Promise.resolve();
/** Resolves once all turns that are over have said their last word: the next one reads what they wrote. */
export const earlierTurnsAreDone = (): Promise<unknown> => finishing;

/** Work on a turn whose run is over. */
export function finish(work: Promise<unknown>): void {
  finishing = Promise.allSettled([finishing, work]);
}

/** The run goes on while something of its changes is still looked for, so that it can be stopped. */
export async function finishTurn(run: Run, event: AgentFinalEvent): Promise<void> {
  const words = wordsOf(event, run.turn.raw.peek());
  run.stopListening();
  await run.take(changesOf(event));
  const finding = await findChanges(run, words).catch(
    (): Finding => ({ changes: run.openChanges, isUnfit: false, end: 'there' }),
  );
  run.announce('');
  if (finding.end !== 'there' && wantsWork(run) && (await askWithMissingFiles(run))) return;
  if (!run.isActive) return run.say(words);
  run.end('finished');
  finish(complete(run, words, event, finding));
}

/** The agent has stopped talking before it came to a last word. */
export const endWithoutWord = (run: Run): Promise<void> => finishTurn(run, NO_LAST_WORD);

const wantsWork = ({ followUp, errand, subject }: Run): boolean =>
  !followUp && !errand.wish.isQuestion && !isAboutOutput(subject);

async function complete(
  run: Run,
  words: string,
  event: AgentFinalEvent,
  { changes, isUnfit, end }: Finding,
): Promise<void> {
  const { turn, prompt, canChangeFiles, gate } = run;
  await landChanges(run, changes).catch((failure) => {
    addNotes(turn, formatAiApplyError(failure));
  });
  if (event.is_blocked) addNotes(turn, 'answered in one piece');
  if (breaksOff(event.response_text)) addNotes(turn, 'the reply broke off');
  run.closeLog('success');
  run.say(words);
  turn.isLive.value = false;

  // In a browser the texts of the files follow, and say enough.
  if (!run.reply && (hasDesktop || !run.changes.length)) run.say(NO_WORDS);
  const speaksOfWork = wantsWork(run) && showsWork(words);
  const needsTexts = !run.followUp && hasDesktop && (await offerKeptTexts(run, words));
  if (!canChangeFiles && !isAboutOutput(run.subject) && (run.changes.length > 0 || speaksOfWork)) {
    offerAgentMode(turn, prompt);
    const said = run.reply;
    run.say(hasDesktop ? appendAskModeGuidanceFooter(said, gate.mode) : appendFileTexts(said, run.changes));
  } else if (!needsTexts && (isUnfit || (end !== 'there' && speaksOfWork))) offerToAsk(run);
  keepInHistory(run);
  if (event.latency_notice) showLatencyNotice(event.latency_notice);
  else showStatus(inStatusLine(turn));
  turnDone.tell(run);
}

/** The same as below the reply, for whoever looks elsewhere. */
function inStatusLine({ facts }: Turn): string {
  const told = facts.peek();
  return !told || told.sign === 'nothing' ? 'AI response ready' : told.text;
}

/** Also what was stopped or has failed: once its chat is closed, its prompt stands nowhere else. */
export function keepInHistory({ followUp, title, reply, folder, subject }: Run): void {
  if (!followUp) pushAiHistory(title, reply, folder, subject && chatNameOf(subject));
}

const turnDone = openNews<[Run]>();
/** For what follows a turn that went well, once its changes are where they belong. */
export const onTurnDone = turnDone.on;
