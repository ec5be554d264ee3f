/** New files that nobody means by "all": they may hold secrets, which would be published unseen, or come from programs. */
import { basename, join } from 'node:path';
import { readText } from '../../../real-path.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { holdsPrivateKey } from '../../secrets/forms.ts';
import { holdsSecret } from '../../secrets/texts.ts';
import { UNLISTED } from '../../workspace/host/folder-files.ts';
import { beginningOf } from '../../workspace/host/reading.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { isCode } from '../../workspace/language.ts';
import { treesIn } from './consent.ts';
import { exactly, git, openFolder, read } from './git.ts';

/** In bytes. */
const BEGINNING = 4_000;

/** What starts tools for the agent mostly has their keys in it; private ones come under any name, as "shop-4f2a1b.json". */
const holdsKeys = (path: string): boolean =>
  basename(path).toLowerCase() === 'mcp.json'
    ? holdsSecret(readText(path))
    : !isCode(path) && holdsPrivateKey(beginningOf(path, BEGINNING) ?? '');

/** What the agent keeps in mind may tell of customers, and nobody has written that for others. */
const MEMORIES = /(?:^|\/)\.qav\/memories\.json$/;

const listNew = async (folder: string, ...args: readonly string[]): Promise<string[]> => {
  const list = ['ls-files', '--others', '--exclude-standard', '--full-name', '-z'];
  return (await read([...list, ...args], { folder })).split('\0').filter(Boolean);
};

/** Where git does not leave them out, new files of secrets would be published with all the others. */
export async function newFilesIn(place: string, folder = openFolder(), except: readonly string[] = []) {
  const isMeant = (path: string) => !except.some((other) => path.startsWith(other));
  const paths = (await listNew(folder, '--', place)).filter(isMeant);
  const root = findWorkingTree(folder)?.root ?? folder;
  const secrets = paths.filter(
    (path) => isSecretFile(path) || MEMORIES.test(path) || holdsKeys(join(root, path)),
  );
  // Git lists what lies in a folder, unless that is a repository.
  const inner = paths.filter((path) => path.endsWith('/'));
  return { secrets, inner, others: paths.length - secrets.length - inner.length };
}

/** What stays out where all is staged. Whole folders that programs have filled, as with packages, can be made again. */
export async function notMeantIn(place: '.' | ':(top)', folder = openFolder()) {
  const below = place === '.' ? ':(glob)**/' : ':(top,glob)**/';
  const places = [...UNLISTED].map((name) => `${below}${name}/`);
  const packages = await listNew(folder, '--directory', '--', ...places);
  const settings = below + ENVIRONMENT;
  const environments = (await listNew(folder, '--', settings)).map((path) => path.replace(ENVIRONMENT, ''));
  // One may have been made right in the folder of somebody's own code, which git knows.
  const known = await read(['ls-files', '--full-name', '-z', '--', settings, ...environments.map(exactly)], {
    folder,
  });
  const isNew = (path: string) => path && !`\0${known}`.includes(`\0${path}`);
  packages.push(...environments.filter(isNew));
  const { secrets, inner } = await newFilesIn(place, folder, packages);
  return { left: [...packages, ...secrets], inner };
}
/** Python has it in each of its own. */
const ENVIRONMENT = 'pyvenv.cfg';

const leftIn = (folder: string): Promise<string[]> =>
  notMeantIn(':(top)', folder).then(
    ({ left }) => left,
    () => [],
  );

/**
 * For a command of the agent's: whoever lets it add "." sees no file's name. Runs it, takes such files that it has staged without
 * naming them out again, and gives these back.
 */
export async function withoutUnmeant<T>(command: string, run: () => Promise<T>): Promise<[T, string[]]> {
  const folders = /\bgit\b.*\s(?:add|stage)\b/.test(command) ? treesIn(command) : [];
  const before = await Promise.all(folders.map(leftIn));
  const result = await run();
  const takeOut = async (folder: string, at: number): Promise<string[]> => {
    const unnamed = before[at]!.filter((path) => !command.includes(basename(path)));
    const still = new Set(unnamed.length ? await leftIn(folder) : []);
    const staged = unnamed.filter((path) => !still.has(path));
    if (!staged.length) return [];
    return git(['reset', '--quiet', '--', ...staged.map(exactly)], { folder }).then(
      () => staged,
      () => [],
    );
  };
  return [result, (await Promise.all(folders.map(takeOut))).flat()];
}
