/**
 * What a stranger's pull request has changed: the files of commits that stand on the current branch, but on none that the
 * project's own server has, and that were not made here.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { together } from '../../../in-turn.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { openFolder, readAny } from './git.ts';

/** Where some keep others' pull requests. */
const OF_OTHERS = ['pr', 'pull', 'merge-requests'].map((name) => `--exclude=*/${name}/*`);

/** As git writes down what it has done: a commit, or one of the person's own that stands on others now. */
const MADE_HERE = /^(\w+) (?:commit\b|revert\b|[\w -]+\((?:pick|reword|squash|fixup|continue)\))/gm;

/** Real paths, of files in the open folder. */
export const changedByOthers = together(async (): Promise<string[]> => {
  const all = await Promise.all(repositoriesIn(openFolder()).map(look));
  return all.flat();
});

/** That of the open folder, and those that lie in it. */
const repositoriesIn = (folder: string): string[] => [
  folder,
  ...readdirSync(folder)
    .map((name) => join(folder, name))
    .filter((path) => existsSync(join(path, '.git'))),
];

/** There are none where the project has no server. */
async function look(folder: string): Promise<string[]> {
  const ask = (args: readonly string[]) => readAny(args, { folder });
  if (!(await ask(['for-each-ref', '--count=1', 'refs/remotes']))) return [];
  const [made, log] = await Promise.all([
    ask(['log', '--walk-reflogs', '--format=%H %gs']),
    ask([
      ...['log', '-z', '-c', '--name-only', '--relative', '--format=%x01%H'],
      ...['HEAD', '--not', ...OF_OTHERS, '--remotes=origin', ...OF_OTHERS, '--remotes=upstream'],
    ]),
  ]);
  const own = new Set(Array.from(made.matchAll(MADE_HERE), ([, commit]) => commit));
  const commits = log
    .split('\x01')
    .slice(1)
    .map((text) => text.split(/\0\n?/));
  const names = commits.flatMap(([commit, ...files]) => (own.has(commit) ? [] : files));
  return [...new Set(names.filter(Boolean))].map((name) => join(destinationOf(folder), name));
}
