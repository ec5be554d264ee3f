/** Tells what git runs by itself beside its own data: hooks among a project's files, and settings that name more. */
import { readdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { destinationOf } from '../../workspace/host/guard.ts';
import { placeNamed, waysIn } from './looking.ts';

/** Real paths of files and folders. */
export async function startedByGit(repository: string): Promise<string[]> {
  const { settings } = await waysIn(repository).catch(() => ({ settings: [] }));
  const hooks = join(repository, '.git', 'hooks');
  const places = [
    hooks,
    ...namesIn(hooks).map((name) => join(hooks, name)),
    ...settings.flatMap((setting) => placeNamed(setting, repository)),
  ];
  return places.map(destinationOf);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(realpathSync(folder));
  } catch {
    return [];
  }
}
