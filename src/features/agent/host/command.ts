/** Runs one command line to its end, or to its time limit, and collects what it says. */
import { type ChildProcess, spawn } from 'node:child_process';
import { enrichShellPathEnv } from '../../../shell/search-path.ts';
import type { AgentRunChunk, ShellResult } from '../protocol.ts';

const LIMIT_MS = 5 * 60_000;
/** Characters kept of each kind of output. */
const MOST_OUTPUT = 200_000;

export interface CommandOptions {
  readonly folder: string;
  /** Beyond the host's own environment. */
  readonly env?: Readonly<Record<string, string>>;
  /** Hears every piece as it comes, also what is too much to be kept. */
  onOutput?(kind: AgentRunChunk['kind'], chunk: string): void;
}

/** Never fails: the result says what went wrong. */
export function runCommand(command: string, { folder, env, onOutput }: CommandOptions): Promise<ShellResult> {
  const child = spawn(command, {
    shell: true,
    cwd: folder,
    env: { ...enrichShellPathEnv(), CI: 'true', npm_config_yes: 'true', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    // A group of its own, so that it can be ended with all that it has started.
    detached: process.platform !== 'win32',
  });

  const output = { stdout: '', stderr: '' };
  for (const kind of ['stdout', 'stderr'] as const) {
    child[kind].setEncoding('utf8').on('data', (chunk: string) => {
      output[kind] = withinLimit(output[kind], chunk);
      onOutput?.(kind, chunk);
    });
  }

  const end = () => endGroup(child);
  process.once('exit', end);
  const limit = setTimeout(() => {
    end();
    // What has left the group may still hold them open.
    child.stdout.destroy();
    child.stderr.destroy();
  }, LIMIT_MS);

  return new Promise<ShellResult>((resolve) => {
    child.on('error', ({ message }) =>
      resolve({ ok: false, exit_code: null, ...output, error: message || 'Failed to start process' }),
    );
    child.on('close', (code) => resolve({ ok: code === 0, exit_code: code ?? -1, ...output, error: '' }));
  }).finally(() => {
    clearTimeout(limit);
    process.off('exit', end);
  });
}

const withinLimit = (kept: string, chunk: string): string => {
  if (kept.length > MOST_OUTPUT) return kept;
  const text = kept + chunk;
  return text.length > MOST_OUTPUT ? `${text.slice(0, MOST_OUTPUT)}\n… (truncated)` : text;
};

function endGroup({ pid }: ChildProcess): void {
  if (!pid) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
    return;
  }
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // All of it has ended.
  }
}
