/** Tells what a change of a path would really touch, whatever the path itself is called. */
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { entryAt, foldersAbove, readText } from '../../../real-path.ts';
import { isPack } from '../../inspection-projects/host/allowed.ts';
import { activePlace, activeWorkspace } from '../../workspace/host/active.ts';
import { destinationOf, ownerOf, requireWorkspacePath } from '../../workspace/host/guard.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { ChangeTarget } from '../channels.ts';
import { filesUnder } from './entries.ts';

/** Which places among a repository's files git runs or takes settings from. */
export type StartedByGit = (repository: string) => Promise<readonly string[]>;

export async function targetsOf(
  paths: readonly string[],
  startedByGit: StartedByGit,
): Promise<ChangeTarget[]> {
  const known = new Map<string, Promise<readonly string[]>>();
  const startedIn = (repository: string) => {
    const places = known.get(repository) ?? startedByGit(repository);
    known.set(repository, places);
    return places;
  };
  return Promise.all(
    paths.map(async (path) => {
      requireWorkspacePath(path);
      const files = filesOf(path);
      const repository = findWorkingTree(dirname(files[0] ?? path))?.root;
      const started = repository ? await startedIn(repository) : [];
      const actors: [string, (file: string) => boolean][] = [
        ['git', (file) => started.some((place) => isWithin(place, file))],
        ['your system', isOfSystem],
        ['the edge gateway', isOfGateway],
        ['your shell', isOfShell],
      ];
      return {
        isThere: entryAt(destinationOf(path)) !== undefined,
        files: files.map(asOpened),
        owner: [resolve(path), ...files].map(ownerOf).find(Boolean) ?? '',
        actor: actors.find(([, takes]) => files.some(takes))?.[0] ?? '',
      };
    }),
  );
}

/** The open folder may itself be reached through a link. */
function asOpened(file: string): string {
  const [opened, real] = [activeWorkspace(), activePlace()];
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

/**
 * Where the home folder itself is open: what shells, desktops and other programs start there, or take their settings from.
 * Who has opened one of these folders works on just that.
 */
function isOfSystem(file: string): boolean {
  const home = destinationOf(homedir());
  const isOpen = isWithin(activePlace(), home);
  return isOpen && isWithin(home, file) && /^(?:\.|(?:bin|Library|AppData)[\\/])/i.test(relative(home, file));
}

/** It takes up its settings while it runs: where the cameras' pictures go, and which key goes along. */
const isOfGateway = (file: string): boolean =>
  basename(dirname(file)).toLowerCase() === 'edge' && isPack(dirname(dirname(file)));

/** Tools like direnv have each shell take on all that stands there, with its next prompt. */
const isOfShell = (file: string): boolean =>
  /^\.env(?:\.|$)/i.test(basename(file)) &&
  foldersAbove(file).some((folder) =>
    ['.envrc', 'mise.toml', '.mise.toml'].some((name) => /dotenv|\.env\b/.test(readText(join(folder, name)))),
  );
