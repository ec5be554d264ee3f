/**
 * A demo's project as it is written out for people, running on a port of its own:
 *
 *     const project = await startProject('launch', { random: [0.9] });
 *     await project.post('/api/resume');
 *     await project.pass(60);
 *     expect(await project.get('/api/launch')).toMatchObject({ countdown: { phase: 'LIFTOFF' } });
 *
 * Nothing happens in it by itself: its timers wait until the test lets time pass.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import { writeProject } from '../scripts/pack-demos.js';

interface ProjectOptions {
  /** The settings that the project's `.env.example` names. */
  readonly env?: Readonly<Record<string, string>>;
  /** What `Math.random` gives in the server, over and over. */
  readonly random?: readonly number[];
  /** Files to put into the folder before the server starts, in place of what the seed writes. */
  readonly files?: Readonly<Record<string, string>>;
}

/** In seconds: how often the simulations tell of all that has moved. */
const TICK = 2;

/** More than the servers of one file. */
const PORTS = 50;

const ends = new Set<() => void>();
afterAll(() => {
  for (const end of ends) end();
});

export async function startProject(slug: string, { env, random, files = {} }: ProjectOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), `demo-${slug}-`));
  const port = await freePort();
  const url = `http://127.0.0.1:${port}`;
  const options = {
    cwd: folder,
    // Packages come from here instead of an installation.
    env: {
      ...process.env,
      ...env,
      PORT: String(port),
      NODE_PATH: join(import.meta.dirname, '../node_modules'),
    },
  };
  writeProject(slug, folder);
  const seeded = execFileSync(process.execPath, ['database/seed.js'], { ...options, encoding: 'utf8' });
  for (const [path, text] of Object.entries(files)) writeFileSync(join(folder, path), text);
  const preload = join(folder, 'preload.js');
  writeFileSync(preload, `(${changeServer})(${JSON.stringify(random ?? null)})`);

  let server: ChildProcess;
  let said = '';
  const start = async () => {
    server = spawn(process.execPath, ['--require', preload, 'server.js'], {
      ...options,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    });
    for (const stream of [server.stdout!, server.stderr!]) stream.on('data', (text) => (said += text));
    while (!(await answers(url))) {
      if (server.exitCode !== null) throw new Error(`server.js has ended: ${said}`);
    }
  };
  const stop = async () => {
    const ended = new Promise((resolve) => server.once('exit', resolve));
    server.kill('SIGKILL');
    await ended;
  };
  ends.add(() => {
    server?.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  });
  await start();

  async function pass(seconds: number): Promise<void> {
    const passed = once(server, 'message');
    server.send(seconds * 1000);
    await passed;
  }

  return {
    folder,
    url,
    seeded,
    start,
    stop,
    pass,
    /** Lets time pass until it is so. */
    async until(isSo: () => Promise<boolean>) {
      while (!(await isSo())) await pass(TICK);
    },
    /** What the server has written to its console. */
    said: () => said,
    get: async (path: string) => (await fetch(url + path)).json(),
    async post(path: string, body: unknown = {}, headers: Record<string, string> = {}) {
      const response = await fetch(url + path, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...headers },
        body: JSON.stringify(body),
      });
      return { status: response.status, ...(await response.json()) };
    },
    readFile: (path: string) => readFileSync(join(folder, path), 'utf8'),
    /** The next messages of the event stream, from a new connection on; time passes until they have come. */
    async stream(count: number): Promise<{ event: string; data: Record<string, unknown> }[]> {
      const ending = new AbortController();
      const response = await fetch(`${url}/api/stream`, { signal: ending.signal });
      let text = '';
      for await (const piece of response.body!.pipeThrough(new TextDecoderStream())) {
        text += piece;
        if (text.split('\n\n').length > count) break;
        if (text.endsWith('\n\n')) await pass(TICK);
      }
      ending.abort();
      const messages = text.split('\n\n').slice(0, count);
      return messages.map((message) => ({
        event: /^event: (.*)$/m.exec(message)?.[1] ?? '',
        data: JSON.parse(/^data: (.*)$/m.exec(message)![1]!),
      }));
    },
  };
}

/** Runs inside the server, before anything else. */
function changeServer(random: readonly number[] | null): void {
  let draws = 0;
  if (random) Math.random = () => random[draws++ % random.length]!;
  const Clock = Date;
  let passed = 0;
  const now = () => Clock.now() + passed;
  class ServerDate extends Clock {
    constructor(...given: [number]) {
      super(...(given.length ? given : ([now()] as [number])));
    }
    static override now = now;
  }
  const timers = new Set<{ readonly run: () => void; due: number; readonly every: number }>();
  const wait = (isRepeated: boolean) => (run: () => void, ms: number) => {
    const timer = { run, due: passed + ms, every: isRepeated ? ms : 0 };
    timers.add(timer);
    return timer;
  };
  const clear = (timer: never) => timers.delete(timer);
  Object.assign(globalThis, {
    Date: ServerDate,
    setTimeout: wait(false),
    setInterval: wait(true),
    clearTimeout: clear,
    clearInterval: clear,
  });
  process.on('message', (ms: number) => {
    const end = passed + ms;
    for (;;) {
      const [next] = [...timers].filter(({ due }) => due <= end).sort((a, b) => a.due - b.due);
      if (!next) break;
      passed = next.due;
      next.due += next.every;
      if (!next.every) timers.delete(next);
      next.run();
    }
    passed = end;
    process.send!('');
  });
}

async function answers(url: string): Promise<boolean> {
  const isThere = await fetch(url).then(
    () => true,
    () => false,
  );
  if (!isThere) await new Promise((resolve) => setTimeout(resolve, 50));
  return isThere;
}

let picked = Math.floor(Math.random() * PORTS);

/** One of this process's own: what the system gives out may go to another program before the server has it. */
export async function freePort(): Promise<number> {
  const port = 11_000 + (process.pid % 400) * PORTS + (picked++ % PORTS);
  const server = createServer();
  const isFree = await new Promise<boolean>((resolve) => {
    server.once('error', () => resolve(false)).listen(port, '127.0.0.1', () => resolve(true));
  });
  if (!isFree) return freePort();
  await new Promise((resolve) => server.close(resolve));
  return port;
}
