/** Composer Agent: one plan for the whole folder, made by the platform from all of its files. */
import { signal } from '@preact/signals';
import type { Answer } from '../../../bridge/channel.ts';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { recordOf, textOf, wordsOf } from '../../../json.ts';
import { requireSignIn } from '../../account/page/account.ts';
import { runOf } from '../../agent/page/changes.ts';
import { readActions } from '../../changes/actions.ts';
import { ensureWorkspaceForAiApply } from '../../changes/page/ensure-folder.ts';
import { activeChat, promptsIn, removeTurn } from '../../chat/page/chats.ts';
import { addNotes, type Note, type Turn } from '../../chat/page/turn.ts';
import { filesStep } from '../../chat/status-log.ts';
import { openComposer, promptText, running } from '../../composer/page/composer.ts';
import { offerAllTexts } from '../../context/page/all-texts.ts';
import { heed, inFront } from '../../context/page/asked.ts';
import { createAudit, sayHidden } from '../../context/redact.ts';
import { saveForProgram } from '../../editor/page/saving.ts';
import { scrubText } from '../../secrets/texts.ts';
import { showFailure, showStatus } from '../../status/page/status.ts';
import type { InView } from '../../workspace/asked.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import type { PlanAnswer, PlanRequest } from '../channels.ts';
import { addPlanTurn, rememberBundle, sentBundle, takePlan, tellPlan } from './plan.ts';

/** What is being done for a plan, as its button says it; empty while nothing is. */
export const step = signal<'' | 'Bundling…' | 'Planning…'>('');

/** How long a message stays that tells what to do next, in ms. */
const READING = 8_000;

export async function runComposerAgent(message = promptText.peek().trim()): Promise<void> {
  if (running.peek()) return showStatus('Stop the current AI stream before Composer Agent.', READING);
  if (!(await ensureWorkspaceForAiApply())) return;
  const chat = activeChat.peek();
  const earlier = promptsIn(chat.bubbles.peek());
  const inView = inFront();
  if (!message) {
    openComposer();
    return showStatus('Enter a Composer instruction first.', READING);
  }
  callOffPlan();
  asked = new AbortController();
  const { signal } = asked;
  if (!(await requireSignIn('Sign in to use Composer Agent.'))) return;
  // Meanwhile another folder may have opened: all of its files would go.
  if (signal.aborted) return showStatus('Composer Agent stopped');
  if (!(await saveForProgram(folder.peek()))) return;

  const turn = addPlanTurn(message, chat);
  // What is typed from now on is for the next prompt.
  if (chat.draft.peek().trim() === message) chat.draft.value = '';
  try {
    await askForPlan(turn, earlier, inView, signal);
  } catch (failure) {
    removeTurn(turn);
    chat.draft.value = [message, chat.draft.peek()].filter(Boolean).join('\n\n');
    if (signal.aborted) showStatus('Composer Agent stopped');
    else showFailure(failure, 'Composer Agent failed');
  } finally {
    step.value = '';
  }
}

let asked = new AbortController();
/** A plan belongs to the folder and the account that it was asked for. */
export const callOffPlan = (): void => asked.abort();

async function askForPlan(
  turn: Turn,
  earlier: readonly string[],
  inView: InView,
  signal: AbortSignal,
): Promise<void> {
  const { prompt: message } = turn;
  const run = runOf(turn);
  step.value = 'Bundling…';
  showStatus('Building codebase bundle (local scan)…', 0);
  const audit = createAudit(heed([message, ...earlier], inView));
  const named = { shown: [...audit.shown], ruledOut: [...audit.ruledOut] };
  const bundle = await desktopIDE.buildComposerBundle(named, signal);
  if (!bundle.ok) throw new Error(bundle.message || 'The files of this folder could not be read');
  const text = scrubText(bundle.text, audit);

  step.value = 'Planning…';
  showStatus('Planning…', 0);
  const answer = await ask(message, text, signal);
  turn.log.value = [filesStep('Sent with your prompt', bundle.files)];
  // Where no code lies, it has seen nothing.
  if (!bundle.files?.length && workspaceFiles.peek().length)
    offerAllTexts(turn, () => runComposerAgent(message));
  if (!answer.ok) throw new Error(answer.message || 'The plan could not be made. Try again.');
  const reply = recordOf(answer.result);
  if (reply.success !== true) throw new Error(textOf(reply.error) || NO_ACTIONS);

  const summary = wordsOf(reply.summary);
  const actions = await run.rooted(readActions(reply.actions), bundle.text);
  signal.throwIfAborted();
  turn.raw.value = summary;
  // Whoever writes in a file by now goes on there.
  if (!(await takePlan(run, actions, { isWaiting: !run.errand.isFree() }))) {
    const reasons = [...turn.notes.peek().map(told), summary].filter(Boolean);
    throw new Error(reasons.length ? `The plan changes no file: ${reasons.join('. ')}` : NO_ACTIONS);
  }

  const warnings = Array.isArray(reply.warnings) ? reply.warnings.length : 0;
  if (warnings) {
    const count = `${warnings} plan warning(s)`;
    addNotes(turn, count);
    showStatus(`Composer: ${count} — review diff before apply.`);
  }
  const keptBack = sayHidden(audit);
  if (keptBack) addNotes(turn, keptBack.replace(/\.$/, ''));
  tellPlan(turn, summary);
  showStatus('Composer plan ready — review hunks, then Apply all (or open Review & Apply).', READING);
}

const told = (note: Note): string => (typeof note === 'string' ? note : `${note.name}: ${note.why}`);

const NO_ACTIONS = 'The plan changes no file. Say more about what you want.';

/**
 * The platform keeps the bundle, and hears its id alone until a file has changed. An id that it refuses, for whatever
 * reason, gives way to the bundle.
 */
async function ask(message: string, bundle: string, signal: AbortSignal): Promise<Answer<PlanAnswer>> {
  const hash = await hashOf(bundle);
  const sent = sentBundle();
  const send = async (more: Partial<PlanRequest>) => {
    const answer = await desktopIDE.composerAgentPlan({ message, ...more }, signal);
    const id = textOf(recordOf(answer.result).composer_cache_id).trim();
    if (isPlan(answer) && id) rememberBundle({ id, hash });
    return answer;
  };
  if (sent?.hash === hash) {
    const answer = await send({ composer_cache_id: sent.id });
    if (!isRefusal(answer)) return answer;
  }
  return send(bundle ? { codebase_bundle: bundle } : {});
}

async function hashOf(text: string): Promise<string> {
  const bytes = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return [...new Uint8Array(bytes)].map((byte) => byte.toString(16).padStart(2, '0')).join('');
}

const isPlan = ({ result }: Partial<PlanAnswer>): boolean => recordOf(result).success === true;

/** Who asks is unknown, has asked too often or must sign in: the bundle would change nothing of that. */
const NOT_FOR_ITS_WORDS = [401, 402, 403, 429];

function isRefusal(answer: Answer<PlanAnswer>): boolean {
  if (answer.ok) return !isPlan(answer);
  const { status = 0 } = answer;
  return status >= 400 && status < 500 && !NOT_FOR_ITS_WORDS.includes(status);
}
