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

/**
 * As git writes down what it has done, behind the author and the time of a commit. Both stay when somebody puts it on others or words
 * it anew: who does that has not written it.
 */
const WRITTEN_HERE = /^(.*? \d+) (?:commit(?: \((?:initial|merge)\))?|revert):/gm;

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
    ask(['log', '--walk-reflogs', '--format=%ae %at %gs']),
    ask([
      ...['log', '-z', '-c', '--name-only', '--relative', '--format=%x01%ae %at'],
      ...['HEAD', '--not', ...OF_OTHERS, '--remotes=origin', ...OF_OTHERS, '--remotes=upstream'],
    ]),
  ]);
  const own = new Set(Array.from(made.matchAll(WRITTEN_HERE), ([, author]) => author));
  const commits = log
    .split('\x01')
    .slice(1)
    .map((text) => text.split(/\0\n?/));
  const names = commits.flatMap(([author, ...files]) => (own.has(author) ? [] : files));
  return [...new Set(names.filter(Boolean))].map((name) => join(destinationOf(folder), name));
}
