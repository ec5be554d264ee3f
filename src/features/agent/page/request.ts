/** Makes the request that a run sends to the agent: its words, what the agent is shown, what was said before. */
import { counted } from '../../../text.ts';
import { bubblesBefore, promptsIn, turnsIn } from '../../chat/page/chats.ts';
import { addOffer, type Turn } from '../../chat/page/turn.ts';
import { filesStep, type StatusLogEntry } from '../../chat/status-log.ts';
import { type AttachedImage, dataUrlToParts } from '../../composer/images.ts';
import { model, webSearch } from '../../composer/page/composer.ts';
import { offerAllTexts } from '../../context/page/all-texts.ts';
import { hear, heed } from '../../context/page/asked.ts';
import { type AiContextPayload, buildContext, type ContextRun } from '../../context/page/context.ts';
import { startDraft } from '../../context/page/draft.ts';
import { mentionsLeft } from '../../context/page/mentions.ts';
import { rulesIn } from '../../context/page/rules.ts';
import { isOffered } from '../../context/page/sendable.ts';
import { namedIn } from '../../context/page/targets.ts';
import {
  createAudit,
  type KeptBack,
  type RedactionAudit,
  sanitizeContext,
  sayHidden,
  sayKeptBack,
} from '../../context/redact.ts';
import { DONE } from '../../context/system-prompt.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { promptWantsWebSearch } from '../../prompt/mentions.ts';
import { isAboutOutput, type OutputSubject } from '../../prompt/subject.ts';
import { scrubText } from '../../secrets/texts.ts';
import { runCommand } from '../../workbench/page/commands.ts';
import { type Asked, isRuledOut } from '../../workspace/asked.ts';
import { isCode } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keptHere } from '../../workspace/page/kept-here.ts';
import { isPersonal, refreshTree, workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, isWithin } from '../../workspace/paths.ts';
import { messageFor } from '../message.ts';
import type { AgentRequest, ChatHistoryTurn } from '../protocol.ts';
import { addRow } from '../status.ts';
import { queuedPrompts } from './queue.ts';
import type { Run } from './run.ts';
import { textsBefore } from './waiting.ts';

export async function buildRequest(run: Run): Promise<AgentRequest> {
  const { prompt, errand, followUp, subject } = run;
  const { goal } = errand.wish;
  // A prompt about some output has all its rules itself, and nothing to do with what was said before.
  const isWhole = isAboutOutput(subject);
  const said = goal && !followUp ? `${goal}\n\nUser follow-up: ${prompt}` : prompt;
  const message = isWhole ? prompt : messageFor(said, errand.wish, run.gate);
  const context = await contextFor(run).catch(() => {
    run.note('Your files could not be looked at: the prompt goes without them.');
    return minimalContext(run);
  });
  const history = isWhole ? [] : priorTurns(run.turn, errand.asked);
  return { message, context, history, agent: model.peek() };
}

/** How many exchanges go with a request. */
export const MOST_SENT = 10;

/**
 * The last exchanges before a turn in its own chat, oldest first. "Try again" may be about a prompt that got no answer: it goes
 * along too, unless it was itself sent again.
 */
const priorTurns = (turn: Turn, asked: Asked): ChatHistoryTurn[] =>
  turnsIn(bubblesBefore(turn))
    .filter(({ prompt }) => prompt)
    .filter(({ raw, prompt }, at, all) => raw.peek() || (all[at + 1] ?? turn).prompt !== prompt)
    .slice(-MOST_SENT)
    .flatMap((earlier): ChatHistoryTurn[] => [
      { role: 'user', text: earlier.prompt },
      { role: 'model', text: toldOf(earlier, asked) },
    ]);

/** "The corners like in the mock-up": the last pictures of the chat are a part of what was said, as long as that goes along. */
function earlierPictures(turn: Turn): AttachedImage[] {
  const said = bubblesBefore(turn).slice(-2 * MOST_SENT);
  const pictures = said.flatMap((bubble) => (bubble.kind === 'user' && bubble.images.length ? bubble : []));
  return (pictures.at(-1)?.images ?? []).flatMap(({ address, name }) => dataUrlToParts(address, name) ?? []);
}

const SENT = 'Sent with your prompt';
const KEPT = '(This reply may quote a text that is to stay with the user by now.)';

/**
 * What somebody keeps here for good went along with that prompt, or a command has read it out. "Leave notes.md as it is and go on with
 * your plan" takes no plan away.
 */
function hasSeenKept({ log }: Turn, { shown }: Asked): boolean {
  const kept = new Set(keptHere());
  if (!kept.size) return false;
  return log.peek().some(({ message, details, command, _inlineShell }) => {
    const said = [message, details, command].join('\n');
    const isSent = _inlineShell || said.startsWith(SENT);
    return isSent && [...namedIn(said)].some((path) => isRuledOut(path, kept, shown));
  });
}

const NO_ANSWER = '(This prompt got no answer: it was stopped, or the request failed.)';

/**
 * Some replies are the page's own: what a tool has answered, for example. The agent would take its own words for what was
 * done, also where that still waits for the person, or was taken back.
 */
function toldOf(turn: Turn, asked: Asked): string {
  const answer = hasSeenKept(turn, asked) ? KEPT : turn.reply.peek();
  const said = turn.raw.peek() ? answer : NO_ANSWER;
  const done = turn.facts.peek()?.text;
  return scrubText(done ? `${said}\n\n(${DONE} ${done})` : said);
}

/** A button beside some output goes on with no earlier prompt, and takes back nothing that somebody has said of a text. */
function whatIsAsked({ subject, turn, order, errand }: Run): Asked {
  const { asked, more } = errand;
  if (isAboutOutput(subject)) asked.shown.add(subject.targetPath);
  const all = [order, ...promptsIn(bubblesBefore(turn)).slice(0, MOST_SENT)];
  const now = heed(subject ? [more ?? ''] : all, asked, more);
  // What waits behind it was said later.
  const later = queuedPrompts.peek().flatMap(({ text }) => [...hear([text]).ruledOut]);
  return { ...now, ruledOut: new Set([...now.ruledOut, ...later]) };
}

/** `signal` fires when nobody waits for it any more. */
export async function contextFor(run: Run, signal = run.ended): Promise<AiContextPayload> {
  // What the run has written itself counts too.
  await refreshTree();
  run.filesBefore ??= new Set(workspaceFiles.peek().map(({ fullPath }) => fullPath));
  const { prompt, order, subject, errand } = run;
  // What it asks by itself speaks of nothing else. A command may have copied what stays here.
  if (run.followUp) for (const path of keptHere()) errand.asked.ruledOut.add(path);
  else errand.asked = whatIsAsked(run);
  const about = await contextRunOf(run, signal);
  const context = await (isAboutOutput(subject)
    ? contextOfOutput(run, subject, about)
    : buildContext(prompt, about, order));
  const pictures = run.images.length || isAboutOutput(subject) ? [] : earlierPictures(run.turn);
  if (pictures.length) context.attached_images = pictures;
  if (webSearch.peek()) context.web_search_autoconfirm = true;
  offerMentions(run, about);
  tellSent(run, context);
  tellKeptBack(run, about.audit);
  run.given.show(about.audit.sent);
  return context;
}

/** Who writes their prompts elsewhere and pastes them gets what they mention with a click. */
function offerMentions({ order, turn }: Run, { offer }: ContextRun): void {
  const left = mentionsLeft(order).join(' ');
  if (!left) return;
  offer({
    label: `Ask again with ${left}`,
    hint: 'In what you paste, "@" adds nothing by itself.',
    isAside: true,
    isAgain: true,
    run: () => runCommand('regenerate', { turn, more: left }),
  });
}

const addStep = (run: Run, step: StatusLogEntry): void => void (run.log = addRow(run.log, step));

/** What else a person may not think of, by its field. */
const OTHERS = {
  debug_session: 'what the debugger shows',
  git_context: 'your latest changes',
  iot_serial_monitor: 'what your device has said',
};

/** The run's steps name what went along: nobody has to guess what has left the machine. */
function tellSent(run: Run, context: AiContextPayload): void {
  const { files, active_file, project_rules, rag_chunks = [] } = context;
  const sent = [active_file, ...files, ...(rag_chunks as { path?: string }[])].flatMap(
    (file) => file?.path ?? [],
  );
  const paths = [...new Set([...sent, ...rulesIn(project_rules)])];
  const others = Object.entries(OTHERS).flatMap(([field, name]) => (context[field] ? name : []));
  if (context.attached_images && !run.images.length) others.push('your last pictures');
  if (paths.length || others.length) addStep(run, filesStep(SENT, paths, others));
}

const MOST_NAMED = 6;

/** The run's steps name what was not sent, and why. */
function tellKeptBack(run: Run, audit: RedactionAudit): void {
  const prompt = run.prompt.toLowerCase();
  const isNamed = (path: string) => prompt.includes(basename(path).toLowerCase());
  const keptAs = (reason: KeptBack) =>
    [...audit.keptBack].flatMap(([path, why]) => (why === reason ? path : []));
  const [texts, ruledOut] = [keptAs('unasked'), keptAs('ruled out')];
  // Nothing is wrong with these: they are offered below the reply where it needs them.
  if (texts.length) addStep(run, filesStep('Kept here, as you have not asked for that', texts));
  if (ruledOut.length) addStep(run, filesStep('Kept here, as you have said', ruledOut));
  const refused = [...audit.keptBack].filter(
    ([path, why]) => !isOffered({ why }) && (!['not own', 'no text'].includes(why) || isNamed(path)),
  );
  for (const [path, why] of refused.slice(0, MOST_NAMED)) {
    // Whoever has asked for it finds the steps open.
    run.note(sayKeptBack(path, why), 'done', { kind: 'tool', ...(isNamed(path) && { phase: 'stopped' }) });
  }
  if (refused.length > MOST_NAMED)
    run.note(`${counted(refused.length - MOST_NAMED, 'other file')} not sent`, 'done', { kind: 'tool' });
  // Where no code lies, the agent has seen nothing.
  if (isPersonal && texts.length) offerAllTexts(run.turn, () => runCommand('regenerate', { turn: run.turn }));
  if (audit.totalRedactions) run.note(sayHidden(audit), 'done');
}

/** Looking for names takes long in a large project: in so many replies. */
const MOST_READ = 3;

/** What the chat was about: all that it has changed or offered, the latest first, and what the last replies name. */
function recentFiles(turn: Turn): string[] {
  const turns = turnsIn(bubblesBefore(turn)).slice(-MOST_SENT).toReversed();
  const files = turns.flatMap(({ batches, proposals }) =>
    [...batches.peek(), ...proposals.peek()].flatMap((one) => one.files),
  );
  const said = turns.slice(0, MOST_READ).map(({ reply }) => reply.peek());
  return [...new Set([...files.map(({ path }) => path), ...namedIn(said.join('\n'))])];
}

/** A chat may have begun in another folder. What is not there yet, the agent has written itself. */
const isSentAlong = (path: string): boolean =>
  isWithin(folder.peek(), path) &&
  (isCode(path) || !workspaceFiles.peek().some(({ fullPath }) => fullPath === path));

async function contextRunOf(run: Run, signal: AbortSignal): Promise<ContextRun> {
  const { texts, moved } = await textsBefore(run.turn);
  return {
    mode: run.mode,
    images: run.images,
    audit: createAudit(run.errand.asked, texts, moved),
    signal,
    wanted: [...run.missingFiles],
    recent: [...texts.keys(), ...recentFiles(run.turn)].filter(isSentAlong),
    note: (message) => run.note(message, 'done'),
    noteStep: (message) => run.note(message, 'done', { kind: 'tool' }),
    noteSent: (what, paths) => addStep(run, filesStep(what, paths)),
    offer(offer) {
      const { offers } = run.turn;
      const once = async () => {
        await offer.run();
        offers.value = offers.peek().filter(({ label }) => label !== offer.label);
      };
      addOffer(run.turn, { ...offer, run: once });
    },
  };
}

const minimalContext = ({ prompt, mode, images }: Run): AiContextPayload => ({
  files: [],
  composer_mode: mode,
  task_type: mode === 'debug' ? 'edit' : 'general',
  ...(promptWantsWebSearch(prompt) && { web_search_requested: true }),
  ...(webSearch.peek() && { web_search_autoconfirm: true }),
  ...(images.length && { attached_images: [...images] }),
});

const MOST_OF_TARGET = 20_000;

/** A prompt about some output holds that output; all it needs besides is the program, and why it failed. */
async function contextOfOutput(
  run: Run,
  { state, hasFailed, targetPath }: OutputSubject,
  about: ContextRun,
): Promise<AiContextPayload> {
  const draft = startDraft(run.prompt, about, run.order);
  Object.assign(draft.context, minimalContext(run));
  const target = targetPath || currentDocument.peek()?.path;
  if (target) await draft.addFiles([target], { limit: MOST_OF_TARGET });
  await draft.addFiles([...namedIn(run.errand.more ?? '')]);
  if (hasFailed || state === 'paused') {
    await draft.ask('debug session');
    draft.context.task_type = 'edit';
  }
  return sanitizeContext(draft.context, about.audit);
}
