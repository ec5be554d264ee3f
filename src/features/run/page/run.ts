/** Running a file of the open folder: the form with its saved configurations, what runs, and how it went. */
import { computed, signal, untracked } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { tailOf } from '../../agent/output-prompt.ts';
import { askQavAboutOutput } from '../../agent/page/ask-about-output.ts';
import { activeChat, turnsIn } from '../../chat/page/chats.ts';
import { openIn } from '../../chat/page/turn.ts';
import { mayStart } from '../../consent/page/ask.tsx';
import { showInFront } from '../../context/page/asked.ts';
import { addContextSource } from '../../context/page/sources.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { onEdited } from '../../editor/page/events.ts';
import { saveDocument, saveForProgram } from '../../editor/page/saving.ts';
import { showStatus } from '../../status/page/status.ts';
import { addCommands } from '../../workbench/page/commands.ts';
import { bottomPanel } from '../../workbench/page/panel.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, dirname, isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import { detectRuntimeFromPath, runtimeOf } from '../runtimes.ts';
import { createConsole } from './console.ts';
import { hintsAfter } from './hints.ts';
import { openProgramForm, type Program } from './program-form.ts';
import { hasChanged, noteProgram, programBegun, programOf } from './program-of.ts';
import {
  addSession,
  answerFromNow,
  answerWhenAsked,
  type Badge,
  endForNext,
  offerRestart,
  type Session,
  shownSession,
  showOutput,
} from './sessions.ts';
import { wayToShow } from './shown-files.ts';

/** What the output is about. */
let lastRun: Omit<Program, 'name'> | undefined;

// ---- the form

export const config = openProgramForm({
  prefix: 'kuv_ide_run_configs_',
  kind: 'run config',
  noTarget: 'Target path is required',
  takesPages: true,
});

interface Hint {
  readonly text: string;
  readonly isGood?: boolean;
}
/** Nothing was chosen yet, so nothing is wrong. */
const NO_TARGET: Hint = { text: 'Select runtime and target to validate.' };
/** Whether what stands in the form can be run. */
export const hint = signal(NO_TARGET);

const ask = newest((signal) => desktopIDE.runValidate(config.now.peek(), signal));

async function validateRunConfigInline(): Promise<void> {
  const answer = await ask();
  if (answer) showHint(answer);
}

function showHint({ valid: isGood = false, message }: { valid?: boolean; message?: string }): void {
  const text = message || (isGood ? 'Ready to run' : 'Validation failed');
  hint.value = config.now.peek().targetPath.trim() ? { text, isGood } : NO_TARGET;
}

const target = computed(() => [config.now.value.runtime, config.now.value.targetPath].join('\n'));
target.subscribe(() => untracked(() => void validateRunConfigInline()));

export const chooseTarget = (targetPath: string): void =>
  config.edit({ targetPath, runtime: detectRuntimeFromPath(targetPath) });

export async function browse(): Promise<void> {
  const answer = await desktopIDE.pickRunTarget();
  if (answer.ok) chooseTarget(answer.targetPath);
  else showStatus(answer.message || 'Pick cancelled');
}

export const takeCurrentFile = (): void =>
  showStatus(config.takeCurrent() ? 'Using current file' : 'No active file');

// ---- running

export const badge = signal<Badge>({ tone: 'muted', label: 'Idle' });
export const isActive = signal(false);

/** What was typed for a program before it runs; undefined once it does. */
let early: string | undefined;

export const output = createConsole({
  onInput(text) {
    if (!isActive.peek()) return;
    if (early === undefined) desktopIDE.runInput({ text });
    else early += text;
  },
  onSize: desktopIDE.runResize,
  program: () => lastRun?.targetPath,
});

const program = {
  isActive,
  stop: stopRun,
  title: () => relativePath(folder.peek(), lastRun?.targetPath ?? ''),
  isReading: async () => {
    const answer = await desktopIDE.runIsReading();
    return answer.ok ? answer.isReading : undefined;
  },
};
const changed = signal('');
desktopIDE.onRunOutdated((path) => void (changed.value = path));
const run = addSession({
  name: 'Run',
  output,
  badge,
  program,
  offer: offerRestart(program, changed, () => start(lastRun!)),
  ask: askAboutRun,
});
/** What the sidebar tells of. */
export const latest = signal<Session>(run);
addCommands({ id: 'stop-run', label: 'Stop Running', enabled: () => isActive.value, run: stopRun });

/** Undefined before the first run and while one runs. */
export const lastRunExitCode = signal<number | undefined>(undefined);

function showRun(): void {
  latest.value = run;
  showOutput(run);
}

/** What runs has these texts of files in which somebody has typed since. What comes from disk the program may have written itself. */
const edited = new Map<string, string>();
onEdited(({ path, savedText, isFromDisk }) => {
  if (!isFromDisk && !edited.has(path)) edited.set(path, savedText);
});

/**
 * Whether a program may begin. Who has changed something of it means the same one anew, and who looks at another one that; else they
 * mean the one that runs.
 */
export async function makeRoom(path: string): Promise<boolean> {
  if (!isActive.peek()) return true;
  const isSame = isSamePath(path, lastRun?.targetPath ?? '');
  const isBegun = early === undefined;
  if (!isBegun || (isSame && !run.offer.peek() && !(await hasChanged(path, edited)))) {
    showStatus('A run is already active — Stop it first', 5_000);
    answerWhenAsked(run);
    return false;
  }
  if (!isSame) return endForNext(run);
  await stopRun();
  return true;
}

/** Node.js stands for all files that name no language: of those, pages are there to be looked at. */
async function isShown(path: string, saving: Promise<boolean>): Promise<boolean> {
  const show = wayToShow(path);
  if (!show) return false;
  if (await saving) await show();
  return true;
}

/** Runs what stands in the form. */
export async function runForm(): Promise<void> {
  const program = config.toStart();
  if (!program) return;
  const saving = saveForProgram(folder.peek());
  if (program.runtime === 'node' && (await isShown(program.targetPath, saving))) return;
  if (!(await makeRoom(program.targetPath))) return;
  showRun();
  await start(program, saving, `Running ${program.runtime}`);
}

/**
 * Runs the file in the editor with the arguments that stand in the form; shows it where it is a page. While a program
 * asks for something, it takes the keyboard to the line that answers it, and back.
 */
export async function runCurrentFileNow(
  document = currentDocument.peek(),
  saving = saveForProgram(folder.peek()),
  isAlone = false,
): Promise<void> {
  if (!document) return showStatus('No active file to run');
  // It has no file yet: the person says where it goes.
  if (document.isUntitled && !(await saveDocument(document))) return;
  const { path } = document;
  if (await isShown(path, saving)) return;
  const own = runtimeOf(path, document.read());
  const begun = isAlone || isActive.peek() ? undefined : programBegun();
  const meant = own ? await programOf({ runtime: own, targetPath: path }, isAlone) : begun;
  if (!meant) {
    const why = `${basename(path)} is not known as a program — to run it, choose its runtime under Run`;
    return showStatus(why, 5_000);
  }
  const { runtime, targetPath } = meant;
  if (!(await makeRoom(targetPath))) return;
  showRun();
  const program = { runtime, targetPath, args: config.argsFor(targetPath).trim() };
  const isPart = own && !isSamePath(path, targetPath);
  const why = isPart ? ` — ${basename(path)} is a part of it` : '';
  const problem = await start(program, saving, `Running ${runtime}: ${basename(targetPath)}${why}`);
  if (problem) {
    beginOutput(program);
    output.end(`[error] ${problem}`, 'bad');
  }
}

let lastStart = 0;
/** By the person. */
let wasStopped = false;

function beginOutput(program: Omit<Program, 'name'>): void {
  const { runtime, targetPath, args } = program;
  lastRun = program;
  noteProgram({ runtime, targetPath, hasTold: hasFailedIn });
  lastRunExitCode.value = undefined;
  wasStopped = false;
  const line = ['[run]', runtime, targetPath, args].filter(Boolean).join(' ');
  output.begin(isToChange(targetPath) ? `${line}\n[without the change that waits for your review]` : line);
}

/** Who has asked the agent for a change and runs the program at once takes what comes for that of the new one. */
const isToChange = (path: string): boolean =>
  turnsIn(activeChat.peek().bubbles.peek()).some((turn) =>
    openIn(turn)?.files.some((file) => isSamePath(file.path, path)),
  );

/** Gives back why it cannot be run, where that is known beforehand. */
async function start(
  { runtime, targetPath, args }: Omit<Program, 'name'>,
  saving = Promise.resolve(true),
  running = `Running ${runtime}: ${basename(targetPath)}`,
): Promise<string | undefined> {
  const own = ++lastStart;
  edited.clear();
  isActive.value = true;
  early = '';
  answerFromNow(run);
  const answer = (await saving) ? await desktopIDE.runValidate({ runtime, targetPath }) : undefined;
  // F5 runs others than what the form holds.
  if (answer && isSamePath(targetPath, config.now.peek().targetPath)) showHint(answer);
  if (!answer?.valid) {
    isActive.value = false;
    if (!answer) return undefined;
    const problem = answer.message || 'Validation failed';
    badge.value = { tone: 'danger', label: 'Not ready' };
    showStatus(problem);
    return problem;
  }
  if (!(await mayStart(() => desktopIDE.runMayStart({ runtime, targetPath })))) {
    isActive.value = false;
    showStatus('Not started');
    return undefined;
  }
  beginOutput({ runtime, targetPath, args });
  badge.value = { tone: 'info', label: `Running (${runtime})` };
  answerWhenAsked(run, { areSaved: true });
  const begun = await desktopIDE.runStart({ runtime, targetPath, args });
  // It was stopped while it was compiled.
  if (!isActive.peek() || own !== lastStart) return undefined;
  const text = early;
  early = undefined;
  if (begun.ok) {
    showStatus(running);
    if (text) desktopIDE.runInput({ text });
  } else {
    isActive.value = false;
    output.end(`[error] ${begun.message}`, 'bad');
    badge.value = { tone: 'danger', label: 'Failed' };
    showStatus(begun.message);
  }
  return undefined;
}

export async function stopRun(): Promise<void> {
  const answer = await desktopIDE.runStop();
  if (answer.ok) showStopped();
  else showStatus(answer.message || 'No active run');
}

function showStopped(): void {
  showStatus('Run stopped');
  // It was another window's.
  if (!isActive.peek()) return;
  isActive.value = false;
  wasStopped = true;
  badge.value = { tone: 'muted', label: 'Stopped' };
  output.end('\n[run stopped by user]');
}

/** Characters; the agent gets the last of them. */
const MOST_ASKED = 50_000;

export function askAboutRun(): Promise<void> {
  const { runtime = '', targetPath = '' } = lastRun ?? {};
  return askQavAboutOutput({
    kind: 'run',
    state: isActive.peek() ? 'running' : wasStopped ? 'stopped' : 'ended',
    output: output.text(MOST_ASKED),
    runtime,
    targetPath,
    exitCode: lastRunExitCode.peek(),
  });
}

const SAID = 'what the failed program has said';
const hasFailedHere = () =>
  badge.peek().tone === 'danger' && isWithin(folder.peek(), lastRun?.targetPath ?? '');
const stateNow = () => `${lastStart} ${lastRun?.targetPath}`;
showInFront(SAID, () => {
  const isInView = bottomPanel.peek() === 'output' && shownSession.peek() === run;
  return isInView && hasFailedHere() ? stateNow() : '';
});

/** "There is an error again": whoever writes so has it in front. Later, what a program has said may be anybody's data. */
addContextSource('failed run', async ({ prompt, run: { audit, noteStep } }) => {
  const { targetPath = '' } = lastRun ?? {};
  const output_tail = tailOf(output.text(MOST_ASKED));
  if (audit.said.get(SAID) !== stateNow() || !hasFailedHere()) return undefined;
  if (prompt.includes(output_tail)) return undefined;
  noteStep(`Sent with your prompt: what ${basename(targetPath)} said`);
  const target_path = relativePath(folder.peek(), targetPath);
  return { fields: { failed_run: { target_path, exit_code: lastRunExitCode.peek(), output_tail } } };
});

/**
 * Whether the failed program has named that file: in full, or from its own folder on. Projects that lie side by side, as the
 * exercises of a class do, have files of the same names.
 */
function hasFailedIn(path: string): boolean {
  if (!lastRun || badge.peek().tone !== 'danger') return false;
  const slashed = (text: string) => text.replaceAll('\\', '/');
  const name = slashed(relativePath(dirname(lastRun.targetPath), path));
  const before = slashed(output.text(MOST_ASKED)).split(name).slice(0, -1);
  return before.some((text) => !/[\p{L}\p{N}_-]$/u.test(text));
}

/** The exit code of a program that the person has ended with it. */
const AFTER_CTRL_C = 130;

desktopIDE.onRunData((text) => {
  if (!isActive.peek()) return undefined;
  badge.value = { tone: 'info', label: 'Running…' };
  return output.write(text);
});
desktopIDE.onRunExit(({ code, stopped }) => {
  if (!isActive.peek()) return;
  if (stopped || code === AFTER_CTRL_C) return showStopped();
  isActive.value = false;
  lastRunExitCode.value = code;
  for (const hint of hintsAfter(lastRun!, code, output.lastLines.peek())) output.end(`\n[${hint}]`);
  output.end(`\n[process exited: ${code}]`, code === 0 ? 'good' : 'bad');
  badge.value = { tone: code === 0 ? 'ok' : 'danger', label: `Exited ${code}` };
  showStatus(code === 0 ? 'Run finished successfully' : `Run failed (exit ${code}) — use Ask QAV to fix`);
});
