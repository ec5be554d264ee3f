/*
 * Connects the window's channels to what runs, checks and packages files. Two slots hold the
 * processes, one for a chosen file and one for a task line, and each sends its output, end and
 * outdated notice over its own channels. Handlers read the fields of a request defensively, then
 * refuse by throwing a `Refusal`. The function that turns a line into a launch is shared with the
 * agent's servers, so tasks and servers start with the same folder and environment.
 */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isFile, targetAt } from '../../../real-path.ts';
import type { Shell } from '../../../shell/shell.ts';
import type { AgentServers } from '../../agent/host/services.ts';
import { requireYes } from '../../consent/host/consent.ts';
import { pathsIn, requireConsentForShell } from '../../git/host/consent.ts';
import { giveWayTo } from '../../processes/host/local-server.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { argumentsOf } from '../arguments.ts';
import { runChannels } from '../channels.ts';
import { findRuntime, runtimeOf } from '../runtimes.ts';
import { activated, broughtAlong } from './environment.ts';
import { canRun, howToInstall, packageFiles, resolveRunInvocation, targetOf } from './launch.ts';
import { packageProject } from './packager.ts';
import { isPartOf } from './parts.ts';
import { keepServers } from './servers.ts';
import { type Launch, openSlot } from './slot.ts';

interface RunHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'showOpenDialog' | 'showInFolder'>;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

/** Gives back what the agent's commands need of it: their environment, and a place for servers. */
export function registerRun({ bridge, shell, telemetry }: RunHost): AgentServers {
  const { handle, listen, push, deliver } = bridge;
  const run = openSlot({
    tellData: (window, text) => deliver(window, runChannels.onRunData, text),
    tellExit: (window, end) => push(window, runChannels.onRunExit, end),
    tellOutdated: (window, path) => push(window, runChannels.onRunOutdated, path),
    taken: 'A run process is already active',
    empty: 'No active run process',
  });
  handle(runChannels.runStop, (_, by) => run.stop(by));
  handle(runChannels.runIsReading, run.isReading);
  listen(runChannels.runInput, ({ text }, from) => run.write(from, text));
  listen(runChannels.runResize, (size, from) => run.resize(from, size));

  handle(runChannels.runStart, (request, window) => {
    // Read before the slot starts, so the launch keeps to the folder that was open when it was
    // asked for.
    const folder = openFolder();
    return run.start(window, async (signal) => {
      const id = String(request?.runtime ?? '').toLowerCase();
      const path = targetOf(request);
      const args = argumentsOf(String(request?.args ?? ''));
      if (!path) throw new Refusal('Target path is required');
      // The path is held against the workspace before `targetAt` looks for it on the disk.
      requireWorkspacePath(path);
      if (!targetAt(path)) throw new Refusal('Target file not found');
      const runtime = findRuntime(id);
      if (!runtime) throw new Refusal('Unsupported runtime');
      const launch = await resolveRunInvocation({ runtime, path, args, folder }, signal);
      // Comes after the launch is worked out: if that fails, nothing has had to give way.
      await giveWayTo(path);
      // Not awaited, so the run does not wait for it. It tells the runtime and whether there are
      // arguments, but neither the path nor the arguments themselves.
      void telemetry.track('run.started', { runtime: id, has_args: args.length > 0 });
      return { ...launch, file: path };
    });
  });

  // A slot of its own, so a task and a run can be active side by side.
  const task = openSlot({
    tellData: (window, text) => deliver(window, runChannels.onTaskData, text),
    tellExit: (window, end) => push(window, runChannels.onTaskExit, end),
    tellOutdated: (window, path) => push(window, runChannels.onTaskOutdated, path),
    taken: 'Task already running',
    empty: 'No active task process',
  });
  handle(runChannels.taskStop, (_, by) => task.stop(by));
  listen(runChannels.taskInput, ({ text }, from) => task.write(from, text));
  listen(runChannels.taskResize, (size, from) => task.resize(from, size));
  // Looks up folder, file and environment anew for each line. `file` stays undefined where the
  // line names no existing file of a known runtime, as in "npm test".
  const launchOf = async (line: string): Promise<Launch> => {
    const folder = openFolder();
    return { command: line, folder, file: fileIn(line), env: await activated() };
  };
  handle(runChannels.taskStart, (request, window) => {
    // Called only to refuse early when no folder is open; `launchOf` fetches the folder itself.
    openFolder();
    return task.start(window, async () => {
      const line = String(request?.command ?? '').trim();
      if (!line) throw new Refusal('Task command is required');
      return launchOf(line);
    });
  });

  // Asks before the start, apart from `runStart`. An empty answer means that nothing was refused;
  // runtimes other than Python get it without a question.
  handle(runChannels.runMayStart, async (request) => {
    const [runtime, path] = [String(request?.runtime ?? '').toLowerCase(), targetOf(request)];
    if (runtime === 'python') await requireYes(async () => broughtAlong(path));
    return {};
  });
  handle(runChannels.shellMayStart, async ({ command }) => {
    await requireConsentForShell(command);
    return {};
  });

  // A file that cannot be run is an answer here and not a failure: a `Refusal`, such as that for a
  // path outside the workspace, becomes the message. Other errors are passed on.
  handle(runChannels.runValidate, async (request) => {
    if (!activeWorkspace()) return { ok: false, valid: false, message: 'Open a workspace first' };
    const problem = await problemWith(String(request?.runtime ?? ''), targetOf(request)).catch((error) => {
      if (error instanceof Refusal) return error.message;
      throw error;
    });
    return { valid: !problem, message: problem || 'Ready to run' };
  });

  // `isPartOf` is made anew for each request, so its texts are read again and a changed import
  // counts at once.
  handle(runChannels.runHasPart, async (request) => {
    const [program, path] = [String(request?.program ?? ''), String(request?.path ?? '')];
    for (const one of [program, path]) requireWorkspacePath(one);
    return { isPart: isPartOf(program, activeWorkspace())(path) };
  });

  handle(
    runChannels.packageProject,
    async (request) => {
      // One folder is used for the whole packaging, even if another is opened while it goes on.
      const workspace = openFolder();
      const targetPath = targetOf(request);
      if (!targetPath) throw new Refusal('Select a target file first (Python, C/C++, or HTML)');
      requireWorkspacePath(targetPath);
      if (!targetAt(targetPath)) throw new Refusal('Target file not found');
      const made = await packageProject({
        workspace,
        targetPath,
        runtime: String(request?.runtime ?? ''),
        also: request?.also ?? [],
      });
      const { kind, platform, zipPath, packageDir } = made;
      void telemetry.track('package.created', { kind, platform, has_zip: zipPath !== '' });
      // `zipPath` is empty when the archive could not be made, and then the folder is shown
      // instead. A failure to show either does not undo the finished package.
      void shell.showInFolder(zipPath || packageDir).catch(() => {});
      return made;
    },
    'Package failed',
  );

  handle(runChannels.pickRunTarget, async (_, window) => {
    const targetPath = await shell.showOpenDialog(window, {
      title: 'Choose a File to Run',
      pick: 'file',
      confirmLabel: 'Choose',
      startIn: openFolder(),
    });
    // Closing the dialog without a choice ends as a refusal, so an answer always has a path.
    if (!targetPath) throw new Refusal('Selection cancelled');
    // The dialog only starts in the open folder; one can walk out of it and choose a file
    // elsewhere.
    requireWorkspacePath(targetPath);
    return { targetPath };
  });

  return { environment: activated, ...keepServers({ bridge, launchOf, fileIn }) };
}

/** The file that a line like "node server.js" runs. */
const fileIn = (line: string): string | undefined =>
  pathsIn(line).find((path) => runtimeOf(path, '') && isFile(path));

const openFolder = (): string => requireFolder('Open a workspace first');

/** Why a file cannot be run; empty when it can. */
async function problemWith(id: string, path: string): Promise<string> {
  if (!path) return 'Select target script file';
  // Throws where the other checks return a text; the caller turns both into a message.
  requireWorkspacePath(path);
  const file = targetAt(path);
  if (!file) return 'Target file does not exist';
  // `targetAt` finds folders as well, so they are told apart here.
  if (file.isDirectory()) return 'Target must be a file';
  const runtime = findRuntime(id);
  if (!runtime) return 'Unsupported runtime selected';
  if (!(await canRun(runtime, path))) {
    return `Selected runtime tool is not available on this system (check PATH or install it).${howToInstall(runtime)}`;
  }
  // The files it gives back are not used. What matters is whether it throws: a `Refusal` then
  // reaches the user as the reason.
  if (runtime.id === 'go') await packageFiles(path);
  return '';
}
