/** Runs one command line for the agent, to its end or for as long as the agent waits, and keeps as much as is sent to it. */
import { existsSync } from 'node:fs';
import { hearServers } from '../../preview/host/own-servers.ts';
import { serversIn } from '../../preview/servers.ts';
import type { Program } from '../../processes/host/life.ts';
import type { Stream } from '../../processes/host/pace.ts';
import { startProgram } from '../../processes/host/program.ts';
import { stripAnsiSequences } from '../../processes/output.ts';
import { ENDED } from '../../prompt/status-row.ts';
import { notRun, type ShellResult } from '../protocol.ts';

const LIMIT_MS = 5 * 60_000;
const TOO_LONG = 'It still ran after 5 minutes, and Quorvia has ended it.';
/** Nobody sits before it: a text that git wants to have edited stays as it is, and no folder names an editor or pager. */
const NOBODY_THERE = {
  CI: 'true',
  npm_config_yes: 'true',
  GIT_EDITOR: ':',
  GIT_SEQUENCE_EDITOR: ':',
  GIT_PAGER: 'cat',
  // Else Python keeps for itself what it says, and nobody learns that a server is there.
  PYTHONUNBUFFERED: '1',
};
/** Models write for this shell. Another one makes a single folder of `mkdir {pages,parts}`, and says that all went well. */
const SHELL = existsSync('/bin/bash') ? '/bin/bash' : 'sh';
/**
 * Runs a line with pipes for what it prints. Node.js gives a program sockets, and Linux opens none of these as `/dev/stderr`:
 * scripts that write there would fail here and in no terminal.
 */
const PIPED = `{ code=$( {
  { { ${SHELL} -c "$1" 3>&- 4>&- 5>&- 6>&-; echo $? >&3; } 2>&1 >&6 | cat >&5; } 6>&1 | cat >&4
} 3>&1 ); } 4>&1 5>&2
exit "$code"`;
/** Characters kept of each kind of output. */
const MOST_OUTPUT = 200_000;

/** A program that has named a server and has nothing more to say for so long, in ms, is that server. */
const STILL_MS = 3_000;

/**
 * Gives a server a place where the person sees it and can stop it, and back what takes the rest of its output. One that `calculates`
 * has a place there, too.
 */
export type TakeServer = (program: Program, said: string, calculates: boolean) => (output: string) => unknown;

interface CommandOptions {
  readonly folder: string;
  /** Beyond the person's own environment. */
  readonly env?: Readonly<Record<string, string>>;
  /** Ends the command with all that it has started. */
  readonly stopped?: AbortSignal;
  /** Hears every piece as it comes, also what is too much to be kept. */
  onOutput?(kind: Stream, chunk: string): void;
  /** Tests often start a server, too, and say nothing for long: how they end is what counts. */
  readonly isTest?: boolean;
  /** Without it a server ends like everything else. */
  readonly takeServer?: TakeServer;
  /** Hears how to let it run on like a server. */
  onBegun?(leave: () => void): void;
}

/** Never fails: the result says what went wrong. */
export async function runCommand(
  command: string,
  { folder, env, stopped, onOutput, isTest, takeServer, onBegun }: CommandOptions,
): Promise<ShellResult> {
  const output = { stdout: '', stderr: '' };
  let isServer = false;
  let still: NodeJS.Timeout | undefined;
  let takeRest: ReturnType<TakeServer> | undefined;
  let leave = (_calculates?: boolean) => {};
  const isLeft = new Promise<undefined>((resolve) => {
    leave = (calculates = false) => {
      takeRest ??= takeServer?.(program, output.stdout + output.stderr, calculates);
      if (!takeRest) return;
      program.letRun();
      resolve(undefined);
    };
  });
  const program = startProgram(process.platform === 'linux' ? ['sh', '-c', PIPED, 'sh', command] : command, {
    folder,
    env: { ...NOBODY_THERE, ...env },
    input: '',
    ...(stopped && { owner: stopped }),
    limitMs: LIMIT_MS + 1_000,
    onOutput: hearServers((chunk, kind: Stream) => {
      if (takeRest) return takeRest(chunk);
      output[kind] = withinLimit(output[kind], chunk);
      isServer ||= !isTest && serversIn(stripAnsiSequences(chunk)).length > 0;
      clearTimeout(still);
      if (isServer) still = setTimeout(leave, STILL_MS);
      return onOutput?.(kind, chunk);
    }),
  });
  onBegun?.(leave);
  // What somebody has let the agent calculate for so long is not lost, where there is a place for it.
  const late = setTimeout(leave, LIMIT_MS, true);
  const end = await Promise.race([program.ended, isLeft]);
  clearTimeout(late);
  clearTimeout(still);
  if (!end) return { ok: true, exit_code: null, ...output, error: '' };
  const { code, failure, hasTimedOut } = end;
  if (failure) {
    return { ok: false, exit_code: null, ...output, error: failure.message || 'Failed to start process' };
  }
  // It may have printed what nobody else is to see.
  if (stopped?.aborted) return notRun('The user stopped the command.');
  if (hasTimedOut) onOutput?.('stderr', `${TOO_LONG}\n`);
  return { ok: code === 0, exit_code: code ?? ENDED, ...output, error: hasTimedOut ? TOO_LONG : '' };
}

const withinLimit = (kept: string, chunk: string): string => {
  if (kept.length > MOST_OUTPUT) return kept;
  const start = kept.lastIndexOf('\n') + 1;
  // In settings that a program of Windows has written, no password would be seen.
  const plain = /(?:[^\0]\0){8}/.test(chunk) ? chunk.replaceAll('\0', '') : chunk;
  const lines = (kept.slice(start) + plain).split('\n').map(lastState);
  const text = kept.slice(0, start) + lines.join('\n');
  return text.length > MOST_OUTPUT ? `${text.slice(0, MOST_OUTPUT)}\n… (truncated)` : text;
};

/** Of a progress bar that is enough: all of them would leave no room for the result. */
const lastState = (line: string): string =>
  line.slice(line.lastIndexOf('\r', line.search(/(?<!\r)\r*$/) - 1) + 1);
