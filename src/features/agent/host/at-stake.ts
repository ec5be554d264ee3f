/** What a command of the agent's may take away or replace: "draft*" and "git checkout ." name no file of it. */
import { join } from 'node:path';
import { targetAt } from '../../../real-path.ts';
import { pathsIn } from '../../git/host/consent.ts';
import { repository } from '../../git/host/repository.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { openFiles } from '../../workspace/host/open-files.ts';

const MOST_FILES = 2000;
const MOST_BYTES = 50_000_000;

/** While git talks to a server it throws nothing away, and running programs write their data. */
const MAY_LOSE = /^\s*(rm|mv|cp|sed|find|git(?!\s+(?:clone|fetch|pull|push)\b))\s/;

/** By path, to be looked at before and after: all that it names, and what else can be kept. */
export async function filesAtStake(command: string): Promise<readonly string[]> {
  const named = pathsIn(command);
  const [, program] = MAY_LOSE.exec(command) ?? [];
  if (!program) return named;
  const { paths: all } = await openFiles().files(activeWorkspace(), () => true);
  const paths = program === 'git' ? await notCommitted(all) : all;
  if (paths.length > MOST_FILES) return named;
  const bytes = paths.reduce((sum, path) => sum + (targetAt(path)?.size ?? 0), 0);
  return bytes > MOST_BYTES ? named : [...named, ...paths];
}

/** What is committed as it stands, git itself brings back. */
async function notCommitted(paths: readonly string[]): Promise<readonly string[]> {
  const { root, files } = await repository().catch(() => ({ root: '', files: [] }));
  const open = new Set(files.map(({ filePath }) => join(root, filePath)));
  const folders = [...open].filter((path) => /[\\/]$/.test(path));
  return paths.filter((path) => open.has(path) || folders.some((folder) => path.startsWith(folder)));
}
