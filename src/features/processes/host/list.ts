/** What runs on this machine. */
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { liesIn } from '../../../real-path.ts';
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

/** What follows the files of a project, like its server and its tests, mostly runs in one of these. */
const INTERPRETER = /\/(?:node|deno|bun|python|ruby|php|java)[\d.]*$/;

/** Whether somebody has a program at work in a folder that this host has not started. Linux alone tells where they work. */
export async function isWorkedIn(folder: string): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const all = readdirSync('/proc').filter((id) => {
    try {
      const [place, program] = ['cwd', 'exe'].map((name) => readlinkSync(`/proc/${id}/${name}`));
      return liesIn(folder, place!) && INTERPRETER.test(program!);
    } catch {
      // Another user's, or no process.
      return false;
    }
  });
  const isOurs = all.length ? await ourProcesses() : undefined;
  return all.some((id) => !isOurs!(Number(id)));
}
