/** What runs on this machine. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { readdir, readFile, readlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename } from 'node:path';
import { liesIn } from '../../../real-path.ts';
import type { Program } from './life.ts';
import { runProgram } from './program.ts';

export interface Process {
  readonly pid: number;
  readonly parent: number;
  readonly group: number;
  /** With its arguments; on Windows the name alone. */
  readonly command: string;
}

/** Empty when the system does not say. */
export async function listProcesses(): Promise<readonly Process[]> {
  if (process.platform === 'linux') return listFromFiles();
  const { stdout } = await runProgram(
    process.platform === 'win32'
      ? ['powershell', '-NoProfile', '-Command', WINDOWS_LIST]
      : ['ps', '-A', '-ww', '-o', 'pid=', '-o', 'ppid=', '-o', 'pgid=', '-o', 'args='],
    { folder: tmpdir(), limitMs: 5_000 },
  );
  return stdout.split('\n').flatMap((line): Process[] => {
    const [, id, parent, group, command = ''] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(.+?)\s*$/.exec(line) ?? [];
    if (!command || command.endsWith('<defunct>')) return [];
    return [{ pid: Number(id), parent: Number(parent), group: Number(group), command }];
  });
}

/** It knows no groups. */
const WINDOWS_LIST =
  'Get-CimInstance Win32_Process | ForEach-Object { "$($_.ProcessId) $($_.ParentProcessId) 0 $($_.Name)" }';

/** A small Linux has no `ps`. At once: hundreds of files that are read side by side take ten times as long. */
function listFromFiles(): readonly Process[] {
  return readdirSync('/proc').flatMap((id): Process[] => {
    if (!/^\d+$/.test(id)) return [];
    try {
      const [about = '', line = ''] = ['stat', 'cmdline'].map((name) =>
        readFileSync(`/proc/${id}/${name}`, 'utf8'),
      );
      const command = line.replaceAll('\0', ' ').trim();
      // A name in brackets stands first, and may hold anything.
      const [, parent, group] = about
        .slice(about.lastIndexOf(')') + 2)
        .split(' ')
        .map(Number);
      return command ? [{ pid: Number(id), parent: parent!, group: group!, command }] : [];
    } catch {
      // It has just ended.
      return [];
    }
  });
}

/** What a process has started, and what that has started. */
export async function listBelow(pid: number): Promise<Process[]> {
  const all = await listProcesses();
  const below = (parent: number): Process[] =>
    all.filter((each) => each.parent === parent).flatMap((each) => [each, ...below(each.pid)]);
  return below(pid);
}

/**
 * Whether a program, or one that it has started, waits for what one types: 'at work' where another part of it calculates meanwhile.
 * Only Linux tells; of an event loop, not even that: undefined.
 */
export async function isReading(program: Program): Promise<boolean | 'at work' | undefined> {
  const first = process.platform === 'linux' && (await program.pid());
  if (!first) return undefined;
  const all = [first, ...(await listBelow(first)).map(({ pid }) => pid)];
  const inputs = await Promise.all(all.map((pid) => readlink(`/proc/${pid}/fd/0`).catch(() => '')));
  // What stands behind a "|" reads, too.
  const isTyped = (input = '') => input === inputs[0] || !input.startsWith('pipe:');
  const lists = await Promise.all(all.map(callsOf));
  const calls = lists.flat();
  const isAtWork = calls.includes('running');
  const reads = lists.some(
    (list, at) => isTyped(inputs[at]) && list.some((call) => call.startsWith(`${READ} 0x0 `)),
  );
  if (reads) return isAtWork ? 'at work' : true;
  const mayRead = !calls.length || calls.some((call) => WAITS.has(Number.parseInt(call, 10)));
  return mayRead && !isAtWork ? undefined : false;
}

/** The numbers of these calls with this processor; behind that of the first follows what it reads from. */
const [READ, ...OTHERS] = process.arch === 'x64' ? [0, 7, 23, 232, 270, 271, 281] : [63, 22, 72, 73];
/** Whoever waits for several things at once may wait for a key. */
const WAITS: ReadonlySet<number> = new Set(OTHERS);

/** What each of its threads waits for: a program in Java does not run in the first. */
async function callsOf(pid: number): Promise<string[]> {
  const threads = await readdir(`/proc/${pid}/task`).catch(() => []);
  const calls = threads.map((id) => readFile(`/proc/${pid}/task/${id}/syscall`, 'utf8').catch(() => ''));
  return (await Promise.all(calls)).flatMap((call) => call.trim() || []);
}

const MOST_STEPS = 100;

/** Tells those that this host has started, itself or through others. */
export async function ourProcesses(): Promise<(pid: number) => boolean> {
  const parents = new Map((await listProcesses()).map(({ pid, parent }) => [pid, parent]));
  return (listener) => {
    let pid = listener;
    // Numbers are used again, so that some systems show rings.
    for (let steps = 0; pid && pid !== process.pid && steps < MOST_STEPS; steps++)
      pid = parents.get(pid) ?? 0;
    return pid === process.pid;
  };
}

/** What follows the files of a project, like its server and its tests, mostly runs in one of these, or is started by it. */
const INTERPRETER =
  /^(?:node|deno|bun|python|ruby|php|java|dotnet|beam\.smp|air|cargo-watch|watchexec)[\d.]*(?![\w-])/i;

/**
 * Whether somebody has a program at work in a folder, or further up in its project, that this host has not started. Windows does not
 * tell where programs work.
 */
export async function isWorkedIn(folder: string, project: string): Promise<boolean> {
  const isNear = (place: string) =>
    liesIn(folder, place) || (liesIn(project, place) && liesIn(place, folder));
  const all = (await (process.platform === 'linux' ? atWork() : atWorkByList())).filter(
    ({ place, program }) => INTERPRETER.test(program) && isNear(place),
  );
  const isOurs = all.length ? await ourProcesses() : undefined;
  return all.some(({ pid }) => !isOurs!(pid));
}

interface Work {
  readonly pid: number;
  readonly place: string;
  readonly program: string;
}

const atWork = (): Work[] =>
  readdirSync('/proc').flatMap((id) => {
    try {
      const [place = '', program = ''] = ['cwd', 'exe'].map((name) => readlinkSync(`/proc/${id}/${name}`));
      return { pid: Number(id), place, program: basename(program) };
    } catch {
      // Another user's, or no process.
      return [];
    }
  });

async function atWorkByList(): Promise<Work[]> {
  if (process.platform === 'win32') return [];
  const list = ['lsof', '-aw', '-u', String(process.getuid!()), '-d', 'cwd', '-F', 'cn'] as const;
  const { stdout } = await runProgram(list, { folder: tmpdir(), limitMs: 5_000 });
  return [...stdout.matchAll(/^p(\d+)\nc(.*)\n(?:f.*\n)?n(.*)$/gm)].map(([, pid, program, place]) => ({
    pid: Number(pid),
    place: place!,
    program: program!,
  }));
}

/** Whether that is a server of websites, by what the system tells of it: some start files in PHP as soon as somebody looks at a page. */
export const isWebServer = (command: string): boolean =>
  /^\S*(?:apache2|httpd|nginx|caddy|lighttpd|frankenphp|php-(?:fpm|cgi))\b|^\S*php[\d.]* .*-S\b/i.test(
    command,
  );
