/** Runs a web server of the person's own on this machine, at a port that is fixed beforehand. */
import { get } from 'node:http';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { isTaken } from '../../../ports.ts';
import { realPath } from '../../../real-path.ts';
import type { Owner } from './life.ts';
import { listProcesses } from './list.ts';
import { type Command, runProgram, startProgram } from './program.ts';

interface ServerOptions {
  readonly folder: string;
  readonly port: number;
  readonly owner: Owner;
}

export interface LocalServer {
  end(): void;
  readonly ended: Promise<unknown>;
  /** Whether it answers; false as soon as it has ended, or when it takes too long. */
  readonly isUp: Promise<boolean>;
  /** What it has written first. */
  said(): string;
  /** Undefined while it runs; null when it ended without a code. */
  code(): number | null | undefined;
}

const READY_MS = process.platform === 'win32' ? 25_000 : 10_000;
const PAUSE_MS = 100;
const MOST_SAID = 4_000;

/** Those that end with the open folder, by the file that they run. */
const besides = new Map<string, LocalServer>();

/** Who starts that very file wants it to run there, with its output: the one out of sight gives up its port. */
export async function giveWayTo(file: string): Promise<void> {
  const server = besides.get(realPath(file));
  server?.end();
  await server?.ended;
}

/** Runs the folder's `server.js`; it finds its port in `PORT`. */
export async function startServer({ folder, port, owner }: ServerOptions): Promise<LocalServer> {
  let said = '';
  let code: number | null | undefined;
  const program = startProgram([await findNode(folder), 'server.js'], {
    folder,
    owner,
    env: { PORT: String(port) },
    input: '',
    onOutput(text) {
      said = (said + text).slice(0, MOST_SAID);
    },
  });
  const ended = program.ended.then((end) => {
    code = end.code;
    if (end.failure) said = end.failure.message;
  });
  const server = {
    end: program.end,
    ended,
    isUp: untilReady(port, () => code !== undefined),
    said: () => said.trim(),
    code: () => code,
  };
  if (owner === 'folder') besides.set(realPath(join(folder, 'server.js')), server);
  return server;
}

/** The person's own, so that packages built for it run; else the one that runs this host. */
async function findNode(folder: string): Promise<string> {
  const asked = await runProgram(['node', '-p', '"ok"'], { folder, limitMs: 8_000 });
  return asked.code === 0 && asked.stdout.includes('ok') ? 'node' : process.execPath;
}

async function untilReady(port: number, hasEnded: () => boolean): Promise<boolean> {
  for (const end = Date.now() + READY_MS; Date.now() < end; await sleep(PAUSE_MS)) {
    if (hasEnded()) return false;
    if (await answers(port)) return true;
  }
  return false;
}

/** A server that answers with an error of its own is not up yet. */
export function answers(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const asked = get({ host: '127.0.0.1', port, timeout: 1_500 }, (response) => {
      response.resume();
      resolve((response.statusCode ?? 500) < 500);
    });
    asked.on('timeout', () => asked.destroy());
    asked.on('error', () => resolve(false));
  });
}

/** Ends the server of ours that listens at a port, also one from an earlier start; fails while another program has it. */
export async function emptyPort(port: number, folder: string): Promise<void> {
  if (!(await isTaken(port))) return;
  const listeners = await listenersAt(port, folder);
  const servers = (await listProcesses()).filter(
    ({ pid, command }) => listeners.includes(pid) && isServer(command),
  );
  for (const { pid } of servers) {
    try {
      process.kill(pid, 'SIGKILL');
    } catch {
      // It has gone, or belongs to another user.
    }
  }
  for (let tries = 0; tries < 20; tries++) {
    if (!(await isTaken(port))) return;
    await sleep(50);
  }
  throw new Refusal(`Port ${port} is in use by another program. Close it, then try again.`);
}

/** As `startServer` starts them. Windows tells the program alone. */
const isServer = (command: string): boolean =>
  process.platform === 'win32'
    ? ['node.exe', basename(process.execPath)].includes(command)
    : /[\s/]server\.js$/.test(command);

/** The processes that listen there, as far as the system tells. */
export async function listenersAt(port: number, folder: string): Promise<number[]> {
  const ask = async (command: Command) => (await runProgram(command, { folder, limitMs: 8_000 })).stdout;
  if (process.platform === 'win32') {
    const lines = (await ask(['netstat', '-ano'])).split('\n').map((line) => line.trim().split(/\s+/));
    const listens = lines.filter(
      ([, local, , state]) => /^listening$/i.test(state ?? '') && local?.endsWith(`:${port}`),
    );
    return listens.map((columns) => Number(columns.at(-1)));
  }
  // Small systems have one or the other.
  const found =
    (await ask(['lsof', '-ti', `tcp:${port}`, '-sTCP:LISTEN'])) ||
    (await ask(['ss', '-ltnpH', `sport = :${port}`])).replace(/.*?pid=(\d+)/gs, '$1\n');
  return (found.match(/^\d+$/gm) ?? []).map(Number);
}
