/** Tells which of a project's files git runs by itself: hooks among them, and what links in its own folder of hooks lead to. */
import { readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isFolder } from '../../../real-path.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import { waysIn } from './looking.ts';

/** Real paths of files and folders. */
export async function startedByGit(repository: string): Promise<string[]> {
  const { settings } = await waysIn(repository).catch(() => ({ settings: [] }));
  const named = settings.flatMap(({ key, value }) =>
    key === 'core.hookspath' ? resolve(repository, value) : [],
  );
  const hooks = join(repository, '.git', 'hooks');
  const links = isFolder(hooks) ? readdirSync(hooks).map((name) => join(hooks, name)) : [];
  return [hooks, ...links, ...named].map(destinationOf);
}
