/** Runs one command line for the agent, to its end or to its time limit, and keeps as much as is sent to it. */
import { hearServers } from '../../preview/host/own-servers.ts';
import type { Stream } from '../../processes/host/pace.ts';
import { startProgram } from '../../processes/host/program.ts';
import type { AgentRunChunk, ShellResult } from '../protocol.ts';

const LIMIT_MS = 5 * 60_000;
/** Nobody sits before it: a text that git wants to have edited stays as it is, and no folder names an editor or pager. */
const NOBODY_THERE = {
  CI: 'true',
  npm_config_yes: 'true',
  GIT_EDITOR: ':',
  GIT_SEQUENCE_EDITOR: ':',
  GIT_PAGER: 'cat',
};
/** Characters kept of each kind of output. */
const MOST_OUTPUT = 200_000;

interface CommandOptions {
  readonly folder: string;
  /** Beyond the person's own environment. */
  readonly env?: Readonly<Record<string, string>>;
  /** Ends the command with all that it has started. */
  readonly stopped?: AbortSignal;
  /** Hears every piece as it comes, also what is too much to be kept. */
  onOutput?(kind: AgentRunChunk['kind'], chunk: string): void;
}

/** Never fails: the result says what went wrong. */
export async function runCommand(
  command: string,
  { folder, env, stopped, onOutput }: CommandOptions,
): Promise<ShellResult> {
  const output = { stdout: '', stderr: '' };
  const { code, failure } = await startProgram(command, {
    folder,
    env: { ...NOBODY_THERE, ...env },
    input: '',
    ...(stopped && { owner: stopped }),
    limitMs: LIMIT_MS,
    onOutput: hearServers((chunk, kind: Stream) => {
      output[kind] = withinLimit(output[kind], chunk);
      onOutput?.(kind, chunk);
    }),
  }).ended;
  if (failure) {
    return { ok: false, exit_code: null, ...output, error: failure.message || 'Failed to start process' };
  }
  if (stopped?.aborted)
    return { ok: false, exit_code: null, ...output, error: 'The user stopped the command.' };
  return { ok: code === 0, exit_code: code ?? -1, ...output, error: '' };
}

const withinLimit = (kept: string, chunk: string): string => {
  if (kept.length > MOST_OUTPUT) return kept;
  const text = kept + chunk;
  return text.length > MOST_OUTPUT ? `${text.slice(0, MOST_OUTPUT)}\n… (truncated)` : text;
};
