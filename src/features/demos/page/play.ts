/**
 * Plays a demo: the host writes its project into a new folder, then each step types its prompt, works and answers as
 * the agent would. Escape, another folder and any failure end it, and whatever ends it gives the composer back.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { onFreeEscape } from '../../../ui/escape.ts';
import { pause } from '../../../ui/pause.ts';
import { addTurn, type Chat, chats, newChat, showTabs } from '../../chat/page/chats.ts';
import { isLoadingChats } from '../../chat/page/keeping.ts';
import { toldTurn } from '../../chat/page/turn.ts';
import { demoRunning, setMode } from '../../composer/page/composer.ts';
import { openFileByPath } from '../../editor/page/documents.ts';
import { CANCELLED, showFailure, showStatus } from '../../status/page/status.ts';
import { setAssistantPanelOpen } from '../../workbench/page/layout.ts';
import { showPanel } from '../../workbench/page/panel.ts';
import { adoptFolder } from '../../workspace/page/folder.ts';
import type { Demo } from '../demos.ts';
import { INSTALL, reasonOf, SEED } from '../setup.ts';
import type { DemoStep } from '../steps/step.ts';
import { offerPreview } from './offer.ts';

/** In ms: before a prompt is sent and after its answer, and how long the agent seems to think. */
const PAUSE_MS = 900;
const THINK_MS = 1_600;
/** Between two files that open. */
const LOOK_MS = 90;
const READING_MS = 15_000;

interface Stage {
  readonly demo: Demo;
  readonly folder: string;
  readonly chat: Chat;
  /** Relative paths of the project's files. */
  readonly files: readonly string[];
  /** Fires when the demo ends early. */
  readonly signal: AbortSignal;
  /** Goes on while the first steps play. */
  readonly installed: ReturnType<typeof run>;
}

/** Set while one plays. */
let ending: AbortController | undefined;
let ownFolder = '';

class Stopped extends Error {}

/** The page is about to show another folder. */
export function leaveFor(folder: string): void {
  if (ownFolder && folder !== ownFolder)
    ending?.abort(new Stopped('Demo stopped: another folder was opened.'));
}

export async function playDemo(demo: Demo): Promise<void> {
  if (demoRunning.peek()) return showStatus('A guided demo is already running.');
  demoRunning.value = true;
  showStatus('Guided demo running — Send is locked until the demo finishes.', 0);
  ending = new AbortController();
  const { signal } = ending;
  const endEscape = onFreeEscape(() => ending?.abort(new Stopped('Demo stopped.')));
  try {
    const { steps } = await demo.steps!();
    const stage = await setStage(demo, signal);
    for (const [at, step] of steps.entries()) {
      const where = `Demo step ${at + 1} of ${steps.length}… Esc stops it`;
      await play(step, stage, where);
    }
    await openFileByPath(`${stage.folder}/public/${demo.page}`);
    showStatus(demo.complete, READING_MS);
  } catch (error) {
    if (error instanceof Stopped) showStatus(error.message, READING_MS);
    else showFailure(error, 'Guided demo failed.');
  } finally {
    endEscape();
    ending = undefined;
    ownFolder = '';
    demoRunning.value = false;
  }
}

/** Everything that could be lost stays as it is until the new folder stands. */
async function setStage(demo: Demo, signal: AbortSignal): Promise<Stage> {
  const project = await desktopIDE.prepareGuidedDemoWorkspace({ slug: demo.slug });
  if (!project.ok) {
    throw project.message === CANCELLED ? new Stopped('Demo not started.') : new Error(project.message);
  }
  const { folderPath: folder, written: files } = project;
  ownFolder = folder;
  await adoptFolder(folder);
  await chatsAreThere();
  signal.throwIfAborted();
  const installed = run(INSTALL, folder, signal);
  // Whoever waits for it hears of a failure.
  installed.catch(() => {});
  const chat = newChat([], { title: demo.title });
  showTabs([...chats.peek().filter(hasWords), chat], chat);
  setMode('agent');
  setAssistantPanelOpen(true);
  return { demo, folder, chat, files, signal, installed };
}

const hasWords = ({ bubbles, draft, images }: Chat): boolean =>
  bubbles.peek().length + draft.peek().length + images.peek().length > 0;

async function play(step: DemoStep, stage: Stage, where: string): Promise<void> {
  const { chat, folder, signal } = stage;
  showStatus(where, 0);
  try {
    await type(step.prompt, chat, signal);
    await pause(PAUSE_MS, signal);
  } finally {
    chat.draft.value = '';
  }
  const turn = toldTurn('');
  turn.isLive.value = true;
  addTurn(step.prompt, turn, { chat });
  const say = (message: string) => {
    const row = { message, status: 'done', kind: 'tool', ts: Date.now() } as const;
    turn.log.value = [...turn.log.peek(), row];
  };
  try {
    const made = stage.files.filter((file) => step.files?.some((path) => file.startsWith(path)));
    for (const file of made) {
      say(`Created ${file}`);
      await pause(THINK_MS / made.length, signal);
    }
    for (const path of step.opens ?? []) {
      await openFileByPath(`${folder}/${path}`);
      showStatus(where, 0);
      await pause(LOOK_MS, signal);
    }
    for (const task of step.runs ?? []) {
      await TASKS[task](stage, (line) => {
        say(line);
        showStatus(`${line} Esc stops the demo`, 0);
      });
    }
    turn.raw.value = step.reply;
  } catch (error) {
    turn.raw.value =
      error instanceof Stopped
        ? error.message
        : `Could not finish this demo step: ${(error as Error).message}\n\nThe project is complete in this folder: **Live Preview** tries again to bring it up.`;
    throw error;
  } finally {
    turn.isLive.value = false;
  }
  offerPreview(turn);
  await pause(PAUSE_MS, signal);
}

// ---- what a step may do besides

type Task = (stage: Stage, say: (line: string) => void) => Promise<void>;

const TASKS: Record<NonNullable<DemoStep['runs']>[number], Task> = {
  async setup({ demo, folder, signal, installed }, say) {
    say('Installing npm packages…');
    const early = await installed.catch(() => undefined);
    // What was missing then, like a connection, may be there by now.
    if (!early?.ok) await need(INSTALL, folder, signal);
    say('Seeding database…');
    await need(SEED, folder, signal);
    say(`Starting ${demo.server}…`);
    const answer = await desktopIDE.startGuidedDemoServer({ cwd: folder, port: demo.port }, signal);
    if (!answer.ok) throw new Error(answer.message);
  },
  async device(_, say) {
    say('Connecting QAV Virtual IoT device…');
    showPanel('iot');
    const { connectIotVirtualDevice } = await import('../../serial/page/monitor.ts');
    if (!(await connectIotVirtualDevice())) throw new Error('The QAV Virtual Device could not be connected.');
  },
};

type Command = typeof INSTALL | typeof SEED;

const run = (command: Command, cwd: string, signal: AbortSignal) =>
  desktopIDE.runGuidedDemoShell({ command, cwd }, signal);

async function need(command: Command, folder: string, signal: AbortSignal): Promise<void> {
  const answer = await run(command, folder, signal);
  if (!answer.ok) throw new Error(answer.message || reasonOf(command, answer));
}

// ---- time

/** In ms for each character: a person's hands rest after a word, and longer after a thought. */
const strokeOf = (character: string): number =>
  /[.,:;]/.test(character) ? 130 : character === ' ' ? 34 : 13;

/** By the clock: a window that is out of sight is woken only once a second. */
async function type(text: string, { draft }: Chat, signal: AbortSignal): Promise<void> {
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  const begun = performance.now();
  let due = 0;
  for (const [at, character] of [...text].entries()) {
    if (isStill) break;
    due += strokeOf(character);
    if (performance.now() - begun >= due) continue;
    draft.value = [...text].slice(0, at + 1).join('');
    await pause(strokeOf(character), signal);
  }
  draft.value = text;
}

/** The folder's own chats have taken their places. */
const chatsAreThere = (): Promise<void> =>
  new Promise((resolve) => {
    const stop = isLoadingChats.subscribe((isLoading) => {
      if (isLoading) return;
      resolve();
      queueMicrotask(() => stop());
    });
  });
