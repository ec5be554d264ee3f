/**
 * The one way in which a prompt reaches the agent. It may be refused, answered here or queued behind the active
 * run; else a run begins, and the agent is asked as soon as it is known what to show it.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { account } from '../../account/page/account.ts';
import { changesAreDone } from '../../changes/page/apply.ts';
import { activeChat, addTurn, chatOf, chats, promptsIn } from '../../chat/page/chats.ts';
import { beginChat } from '../../chat/page/keeping.ts';
import { worksElsewhere } from '../../chat/page/kept-transcript.ts';
import { isAsking } from '../../chat/page/question.tsx';
import { demoRunning, isInPlaceOf, mode, promptText, rememberGone } from '../../composer/page/composer.ts';
import { clearAiAttachedImages, collectAiAttachedImagesForContext } from '../../composer/page/images.ts';
import { inFront } from '../../context/page/asked.ts';
import type { AiContextPayload } from '../../context/page/context.ts';
import { matchExplicitMcpToolRequest } from '../../mcp/explicit-call.ts';
import { asksForDemoTool } from '../../prompt/mentions.ts';
import { modeOf, titleOf } from '../../prompt/subject.ts';
import { onlyGoesOn } from '../../prompt/wish.ts';
import { showStatus } from '../../status/page/status.ts';
import { hold, letGo, retryHeld, startStream } from './attempts.ts';
import { endWork } from './control.ts';
import { earlierTurnsAreDone } from './finish.ts';
import { answerHere, answerWithSignIn } from './local-answers.ts';
import { type AsWritten, enqueueAiPrompt, queuedPrompts, takeQueuedPrompt } from './queue.ts';
import { buildRequest } from './request.ts';
import { beginErrand, currentRun, Run } from './run.ts';
import { runExplicitMcpToolRequest } from './tool-call.ts';

/** By default all is as it stands now. */
export interface SendOptions extends Partial<AsWritten> {
  /** It stands in the composer, which makes room for the next one, and takes along what is attached there. */
  readonly isWritten?: boolean;
}

const DEFAULT_IMAGE_PROMPT = 'Describe the attached image(s) and explain what they show.';

/** Resolves once the agent was asked, or the prompt has found its end otherwise. */
export async function send(prompt: string, options: SendOptions = {}): Promise<void> {
  if (demoRunning.peek()) {
    return showStatus('A guided demo is running — Send is locked until it finishes.');
  }
  const text = prompt.trim();
  const { isWritten, subject } = options;
  const images = isWritten ? collectAiAttachedImagesForContext() : (options.images ?? []);
  if (!text && !images.length) return sendNothing();
  const emptyComposer = () => {
    if (!isWritten) return;
    // after a sign-in another prompt may stand there
    if (promptText.peek().trim() === text) promptText.value = '';
    clearAiAttachedImages();
  };
  // Who words a held prompt anew wants that one no more.
  if (isWritten && isInPlaceOf(hold.peek()?.prompt ?? '')) letGo();
  const held = hold.peek();
  // In another chat "yes" answers what the agent has asked there.
  if (held?.canRetry && onlyGoesOn(text) && chatOf(held.turn) === activeChat.peek()) {
    emptyComposer();
    return retryHeld({ byPerson: true });
  }
  const isNext = text !== (hold.peek()?.prompt ?? text);
  if (currentRun.peek() || isNext) {
    if (queueBehindRun(text || DEFAULT_IMAGE_PROMPT, { ...options, images })) emptyComposer();
    // Who sends another prompt believes that the platform is there again.
    return retryHeld({ byPerson: true });
  }
  // A real device may name the virtual one.
  const isForAgent = subject !== undefined || !asksAboutVirtualDevice(text);
  if (isForAgent && !account.peek().authenticated) {
    // What they open until they are signed in they have not asked about.
    const asked = { inView: inFront(), ...options };
    return answerWithSignIn(subject ? titleOf(subject) : text, () => send(prompt, asked));
  }

  let chat = options.chat && chats.peek().includes(options.chat) ? options.chat : activeChat.peek();
  if (worksElsewhere(chat)) {
    emptyComposer();
    beginChat();
    chat = activeChat.peek();
  }
  const whole = text || DEFAULT_IMAGE_PROMPT;
  const run = new Run({
    prompt: whole,
    images,
    mode: modeOf(subject) ?? options.mode ?? mode.peek(),
    isReadOnly: modeOf(subject) === 'ask',
    subject,
    errand: beginErrand(whole, promptsIn(chat.bubbles.peek()), options),
  });
  run.begin();
  addTurn(run.title, run.turn, { images, chat });
  emptyComposer();
  if (!subject) rememberGone(text);

  return isForAgent ? askAgent(run) : explainVirtualDevice(run);
}

async function askAgent(run: Run): Promise<void> {
  await earlierTurnsAreDone();
  await changesAreDone();
  const request = run.isActive && (await buildRequest(run));
  if (!request || !run.isActive) return;
  const { mcp_tools: named }: Partial<AiContextPayload> = request.context;
  const { tools = [] } = named ? await desktopIDE.mcpLook() : {};
  if (!run.isActive) return;
  const call = matchExplicitMcpToolRequest(run.order, tools);
  if (call) return runExplicitMcpToolRequest(run, call);
  if (asksForDemoTool(run.order) && !named) return sayToolsAreMissing(run);
  run.request = request;
  startStream(run);
}

/** Sends the prompt that waits longest. A held request is to be decided on first: the next would replace it. */
export function sendNext(): void {
  if (currentRun.peek() || hold.peek() || demoRunning.peek()) return;
  const next = takeQueuedPrompt();
  if (!next) return;
  void send(next.text, next);
}

/** Who sends an empty prompt means what waits. */
function sendNothing(): void {
  if (isAsking.peek()) showStatus('The agent waits for your answer above (Shift+Tab)');
  else if (queuedPrompts.peek().length && !currentRun.peek()) sendNext();
  else showStatus('AI prompt or an image is required');
}

// ---- while another run is active

/** So many wait only where nothing goes on any more. */
const MANY = 3;

/** False when the prompt stays in its field, to be sent again. */
function queueBehindRun(text: string, options: SendOptions): boolean {
  if (queuedPrompts.peek().length >= MANY && currentRun.peek()?.isStuck) {
    endWork();
    showStatus('Recovered a stuck AI run — send your message again.');
    return false;
  }
  enqueueAiPrompt(text, options);
  return true;
}

// ---- what never reaches the agent

/** It brings the device's log, as "Analyze with QAV" puts it. */
const asksAboutVirtualDevice = (text: string): boolean =>
  /virtual-iot-device/i.test(text) && /debug this hardware|serial port:|recent serial output/i.test(text);

async function explainVirtualDevice(run: Run): Promise<void> {
  const { analyzeVirtualDevice } = await import('../../serial/page/virtual-device.ts');
  const analysis = await analyzeVirtualDevice(run.prompt);
  if (!run.isActive) return;
  answerHere(run, analysis);
  showStatus('Analyzed QAV Virtual Device locally (no cloud budget used).');
}

const NO_TOOLS = `MCP tools are not loaded for this folder yet.

Open **Settings → MCP → Enable QAV demo server**, wait until \`qav_demo_echo\` is listed, then send again:
\`Call qav_demo_echo with text hello\``;

function sayToolsAreMissing(run: Run): void {
  run.note('No MCP tools — enable demo in Settings → MCP', 'error', { tool: 'call_mcp_tool' });
  answerHere(run, NO_TOOLS);
}
