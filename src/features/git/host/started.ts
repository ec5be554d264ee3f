/** Tells what git runs by itself beside its own data: hooks among a project's files, and settings that name more. */
import { readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { destinationOf } from '../../workspace/host/guard.ts';
import { waysIn } from './looking.ts';

/** Real paths of files and folders. */
export async function startedByGit(repository: string): Promise<string[]> {
  const { settings } = await waysIn(repository).catch(() => ({ settings: [] }));
  const hooks = join(repository, '.git', 'hooks');
  const places = [hooks, ...namesIn(hooks).map((name) => join(hooks, name))];
  for (const { origin, key, value } of settings) {
    if (!/^(?:core\.hookspath|include(?:if\..*)?\.path)$/s.test(key)) continue;
    const isHooks = key === 'core.hookspath';
    const from = isHooks ? repository : dirname(resolve(repository, origin.replace(/^file:/, '')));
    places.push(resolve(from, value.replace(/^~(?=\/)/, homedir())));
  }
  return places.map(destinationOf);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(realpathSync(folder));
  } catch {
    return [];
  }
}
