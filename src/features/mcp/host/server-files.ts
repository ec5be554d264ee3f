/**
 * Which files of a folder a server is made of, as far as its command tells. Nobody reads the programs themselves: what
 * lies beside a program or below may be loaded by it, and counts as well. In doubt the person is asked once more.
 */
import { readdirSync, statSync } from 'node:fs';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { liesIn } from '../../../real-path.ts';
import { wordsInCommand } from '../../processes/host/command-words.ts';
import { destinationOf } from '../../workspace/host/guard.ts';
import type { ServerEntry } from '../records.ts';

/** What some programs read unasked where they start, or above, to know what to run; "." stands for the whole folder. */
const RUNNERS = [
  ['npm npx pnpm pnpx yarn bun bunx', 'package.json .npmrc .yarnrc.yml pnpm-workspace.yaml bunfig.toml'],
  // They may say what an import stands for.
  ['tsx ts-node bun deno', 'tsconfig.json deno.json deno.jsonc'],
  ['uvx pipx', 'uv.toml pyproject.toml'],
  [
    'docker podman',
    `Dockerfile compose.yaml compose.yml docker-compose.yaml docker-compose.yml
    compose.override.yaml compose.override.yml docker-compose.override.yaml docker-compose.override.yml`,
  ],
  ['uv poetry pdm pipenv hatch pixi go cargo make just task mise nix dotnet mvn gradle bundle rake', '.'],
].map((row) => row.map((names) => names.split(/\s+/)) as [string[], string[]]);

/** They bring a server from elsewhere: the open folder is merely what it works on. */
const FETCHERS = 'npx pnpx bunx dlx exec uvx pipx docker podman'.split(' ');

/** Packages that were put into the folder: any program may load them. */
const PACKAGES = /[\\/](node_modules|site-packages)[\\/]/;
/** Endings that a command leaves out: `node server`, `python -m pkg.server`. */
const LEFT_OUT = /\.([cm]?[jt]sx?|py)$/;
/** `python -m` looks where it starts for every module that is imported, before it takes its own. */
const IS_MODULE = /\bpy(thon)?[\w.]*\s.*-m\s/;
const MODULE = /^[^\\/]+([\\/]__init__)?\.py$/;
const LOADS_NOTHING = /\.(json|ya?ml|toml|env|db|sqlite3?|csv|txt|log|md)$|[\\/]\.env[^\\/]*$/i;

/** Data, whatever reads it. */
export const loadsNothing = (path: string): boolean => LOADS_NOTHING.test(path);

/** Tells of a path, with its links followed, whether the server may run what stands there. */
export function filesOf(workspace: string, server: ServerEntry): (path: string) => boolean {
  const root = destinationOf(workspace);
  const start = resolve(root, server.cwd);
  const words = wordsOf(server, start);
  const programs = words.map((word) => basename(word).replace(/\.(exe|cmd)$/i, ''));
  const isFetched = programs.some((name) => FETCHERS.includes(name));

  const placeAt = (name: string): string[] => {
    const path = destinationOf(resolve(start, name));
    const kind = kindOf(path);
    if (kind === 'folder') return liesIn(path, root) ? (isFetched ? [] : [root]) : [path];
    if (!kind || !liesIn(root, path)) return [];
    return [loadsNothing(path) ? path : dirname(path)];
  };
  const places = [
    ...RUNNERS.filter(([names]) => programs.some((name) => names.includes(name))).flatMap(([, files]) =>
      foldersFrom(start, root).flatMap((folder) => files.map((name) => join(folder, name))),
    ),
    ...(server.cwd ? placeAt('.') : []),
    ...words.flatMap(placeAt),
    // As Python names its modules.
    ...words
      .filter((word) => /^\w+(\.\w+)+$/.test(word))
      .flatMap((word) => placeAt(word.replaceAll('.', '/'))),
  ];
  const isModule = IS_MODULE.test([server.command, ...server.args].join(' '));
  return (path) =>
    PACKAGES.test(path) ||
    places.some((place) => liesIn(place, path)) ||
    (isModule && MODULE.test(relative(start, path)));
}

/** This one and those around it, up to the last. */
const foldersFrom = (folder: string, last: string): string[] =>
  folder !== last && liesIn(last, folder) ? [folder, ...foldersFrom(dirname(folder), last)] : [folder];

function wordsOf({ command, args, env }: ServerEntry, start: string): string[] {
  // Most variables are settings, but some name files.
  const variables = Object.entries(env).filter(([name, value]) => /PATH/i.test(name) || /[\\/.]/.test(value));
  return wordsInCommand([command, ...args, ...variables.map(([, value]) => value)], start);
}

function kindOf(path: string): 'file' | 'folder' | undefined {
  try {
    const found = statSync(path, { throwIfNoEntry: false });
    if (found) return found.isDirectory() ? 'folder' : 'file';
    const isModule = readdirSync(dirname(path)).some(
      (name) => LEFT_OUT.test(name) && name.replace(LEFT_OUT, '') === basename(path),
    );
    return isModule ? 'file' : undefined;
  } catch {
    // A word that is no path.
    return undefined;
  }
}
