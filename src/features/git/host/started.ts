/** Tells which of a project's files git runs by itself: hooks among them, and what links in its own folder of hooks lead to. */
import { readdirSync } from 'node:fs';
import { join, relative, resolve } from 'node:path';
import { isFolder, liesIn } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { type Ways, waysIn } from './looking.ts';
import { changedByOthers } from './others.ts';
import { STEPS } from './programs.ts';

/** Real paths of files and folders. */
export const startedByGit = (repository: string): Promise<string[]> =>
  waysIn(repository).then(
    ({ settings }) => hookPlaces(repository, settings),
    () => hookPlaces(repository, []),
  );

function hookPlaces(repository: string, settings: Ways['settings']): string[] {
  const named = settings.flatMap(({ key, value }) =>
    key === 'core.hookspath' ? resolve(repository, value) : [],
  );
  const hooks = join(repository, '.git', 'hooks');
  const links = isFolder(hooks) ? readdirSync(hooks).map((name) => join(hooks, name)) : [];
  return [hooks, ...links, ...named].map(destinationOf);
}

/** Those of them that others have changed in a commit. Each text of one has a name of its own. */
export async function hooksOfOthers({ top, settings }: Ways, commit?: string): Promise<Program[]> {
  const places = hookPlaces(top, settings)
    // Husky has its own in a folder within that of the project's.
    .map((path) => path.replace(/[\\/]_$/, ''))
    .filter((path) => liesIn(top, path) && !liesIn(join(top, '.git'), path))
    .map((path) => relative(top, path).replaceAll('\\', '/') || '.');
  const found = places.length ? await changedByOthers(top, { places, commit }) : [];
  return [...found].map(([path, text]) => ({
    purpose: STEPS,
    what: `${path}, as others have changed it (git show ${text.slice(0, 12)})`,
  }));
}
