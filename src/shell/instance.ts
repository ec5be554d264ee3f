/**
 * One running application for each user-data folder. The first holds a socket in that folder; a later launch
 * hands its command line over to it, passes on what it answers, and ends. What a crash leaves behind keeps nobody
 * out.
 */
import { createHash, randomUUID } from 'node:crypto';
import { chmodSync, mkdirSync, openSync, renameSync, rmSync, statSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { invite } from './launch.ts';

export interface Instance {
  /**
   * Takes the command lines of later launches, also of those that came before this was called. What `take` gives
   * back is for whoever launched; it may be empty.
   */
  onLaunch(take: (args: readonly string[]) => string): void;
  /** Lets the next launch start an application of its own. */
  release(): void;
}

/** A running application that answers needs a moment, not more. */
const PATIENCE = 5_000;

/** Nothing when another application holds the folder: it has taken `args` by then. */
export async function claimInstance(folder: string, args: readonly string[]): Promise<Instance | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return claim(socketPath(folder), args).catch((error: NodeJS.ErrnoException) => {
    // A home on a network drive may take no sockets.
    const { XDG_RUNTIME_DIR: own } = process.env;
    if (!own || !error.code) throw error;
    return claim(join(own, `${nameFor(folder)}.sock`), args);
  });
}

async function claim(path: string, args: readonly string[]): Promise<Instance | undefined> {
  for (;;) {
    const instance = await hold(path);
    if (instance) return instance;
    const standing = identity(path);
    // A socket stands for a moment before anyone listens on it.
    for (const pause of [0, 50]) {
      await sleep(pause);
      const answer = await handOver(path, args);
      if (answer) await invite(answer);
      if (answer !== undefined) return undefined;
    }
    removeDead(path, standing);
  }
}

const nameFor = (folder: string): string =>
  `quorvia-${createHash('sha256').update(folder).digest('hex').slice(0, 24)}`;

/** On Windows a name in the system's own list of pipes, which forgets it when the process ends. */
function socketPath(folder: string): string {
  if (process.platform === 'win32') {
    return `\\\\.\\pipe\\${nameFor(folder.toLowerCase())}`;
  }
  const path = join(folder, 'instance.sock');
  // Systems take no more than about a hundred bytes here; the open folder gives Linux a short way to it.
  const isTooLong = process.platform === 'linux' && Buffer.byteLength(path) > 100;
  return isTooLong ? `/proc/self/fd/${openSync(folder, 'r')}/instance.sock` : path;
}

/** Nothing when the socket is there already. */
async function hold(path: string): Promise<Instance | undefined> {
  const early: string[][] = [];
  let take = (args: string[]): string => {
    early.push(args);
    return '';
  };
  const server = createServer((connection) => {
    let text = '';
    connection.setEncoding('utf8');
    connection.on('error', () => {});
    connection.on('data', (data) => {
      text += data;
      if (!text.endsWith('\n')) return;
      connection.end(`${take(JSON.parse(text) as string[])}\n`);
    });
  });
  if (!(await listen(server, path))) return undefined;
  if (process.platform !== 'win32') chmodSync(path, 0o600);
  server.unref();
  return {
    onLaunch(next) {
      take = next;
      for (const args of early.splice(0)) next(args);
    },
    release: () => void server.close(),
  };
}

function listen(server: Server, path: string): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(false);
      else reject(error);
    });
    server.listen(path, () => resolve(true));
  });
}

/** Gives the answer, or nothing when nobody listens. */
function handOver(path: string, args: readonly string[]): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    let answer = '';
    const connection = createConnection(path, () => connection.write(`${JSON.stringify(args)}\n`));
    connection.setTimeout(PATIENCE, () => {
      connection.destroy();
      reject(new Error('Quorvia is already running but does not answer.'));
    });
    connection.setEncoding('utf8');
    connection.on('data', (data) => {
      answer += data;
    });
    connection.on('error', () => resolve(undefined));
    connection.on('end', () => resolve(answer.endsWith('\n') ? answer.trim() : undefined));
  });
}

/** Which socket stands there: another launch may have put a living one in the place of the dead. */
function identity(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.ino} ${found.mtimeMs}` : '';
}

function removeDead(path: string, standing: string): void {
  if (process.platform === 'win32') return;
  const aside = `${path}.${randomUUID().slice(0, 8)}`;
  try {
    renameSync(path, aside);
    if (identity(aside) === standing) rmSync(aside);
    else renameSync(aside, path);
  } catch {
    // Another launch was faster.
  }
}
