/** Tells what a change of a path would really touch, whatever the path itself is called. */
import { readdirSync, realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, relative, resolve } from 'node:path';
import { readAny } from '../../git/host/git.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf, entryAt, requireWorkspacePath } from '../../workspace/host/guard.ts';
import { isRepositoryData } from '../../workspace/host/repository-data.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { ChangeTarget } from '../channels.ts';
import { filesUnder } from './replaced-files.ts';

export async function targetsOf(paths: readonly string[]): Promise<ChangeTarget[]> {
  const known = new Map<string, Promise<string[]>>();
  const startedIn = (repository: string) => {
    const places = known.get(repository) ?? startedByGit(repository);
    known.set(repository, places);
    return places;
  };
  return Promise.all(
    paths.map(async (path) => {
      requireWorkspacePath(path);
      const files = filesOf(path);
      const repository = repositoryAbove(path);
      const started = repository ? await startedIn(repository) : [];
      return {
        files: files.map(asOpened),
        isGits: [resolve(path), ...files].some(isRepositoryData),
        isHook: files.some((file) => HOOK.test(file) || started.some((place) => isWithin(place, file))),
      };
    }),
  );
}

/** The open folder may itself be reached through a link. */
function asOpened(file: string): string {
  const [opened, real] = [activeWorkspace(), destinationOf(activeWorkspace())];
  return isWithin(real, file) ? join(opened, relative(real, file)) : file;
}

/** Where a link leads, or all that a folder holds. One that holds too much cannot be changed anyway. */
function filesOf(path: string): string[] {
  try {
    return filesUnder(destinationOf(path));
  } catch {
    return [destinationOf(path)];
  }
}

const HOOK = /[\\/]\.husky(?:[\\/]|$)/i;

function repositoryAbove(path: string): string | undefined {
  const folder = dirname(path);
  if (entryAt(join(folder, '.git'))) return folder;
  return folder === path ? undefined : repositoryAbove(folder);
}

/** The places outside git's own data where it finds hooks and further settings. */
async function startedByGit(repository: string): Promise<string[]> {
  const parts = (
    await readAny(['-C', repository, 'config', '--list', '--show-scope', '--show-origin', '-z'])
  ).split('\0');
  const hooks = join(repository, '.git', 'hooks');
  const places = [hooks, ...namesIn(hooks).map((name) => join(hooks, name))];
  for (let at = 0; at + 2 < parts.length; at += 3) {
    const [scope, origin, setting] = parts.slice(at, at + 3) as [string, string, string];
    const [key = '', value = ''] = setting.split(/\n(.*)/s);
    // what the workbench itself tells git for a moment
    if (scope === 'command' || !/^(?:core\.hookspath|include(?:if\..*)?\.path)$/s.test(key)) continue;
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
