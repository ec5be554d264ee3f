/**
 * What lies in a folder and is harmless until a command comes to it, which then does something else than it says: `npm ci` and
 * `rm -r build/*` empty whatever folder a link of that name leads to, `cp .env.example .env` replaces the file to which ".env" does, and
 * `cargo clean` and `tsc` do that wherever the settings say. Of "*.txt" a program takes "-e1e sh a.txt" for an option, if it lies where
 * the command runs.
 */
import { readlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { entryAt, foldersAbove, isFile, liesIn, readText, realPath, targetAt } from '../../../real-path.ts';
import { bringing, keptIn, type Named } from '../../consent/host/consent.ts';
import { foldersIn } from '../../git/host/consent.ts';
import { ELSEWHERE } from '../../git/host/programs.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { keepFinds } from '../../workspace/host/finds.ts';
import { everythingThere } from '../../workspace/host/open-files.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';

/** `line`: what a shell runs; empty where somebody is to write there. */
export async function trapsForCommands(line: string): Promise<Named[]> {
  const all = await everythingThere();
  const folder = activeWorkspace();
  const own = realPath(findWorkingTree(folder)?.root ?? folder);
  const links = all
    .filter(({ isLink, fullPath }) => isLink && entryAt(fullPath)?.isSymbolicLink())
    .flatMap(({ fullPath }) => wayOf(fullPath));
  const settings = all.flatMap(({ name, fullPath, isDirectory }) =>
    !isDirectory && SETTINGS.test(name) ? fullPath : [],
  );
  const named = line ? await waysInSettings(settings, own) : [];
  const ways = [...links, ...named].filter(([, place]) => !liesIn(own, place));
  const places = /\b(?:cd|pushd)\s/.test(line) ? foldersIn(line) : new Set([folder]);
  // It begins a list of options, which stands in the file of that name.
  const isList = (path: string) => isFile(join(dirname(path), basename(path).slice(1)));
  const options = all.filter(
    ({ name, fullPath }) =>
      places.has(dirname(fullPath)) && (name.startsWith('-') || (name.startsWith('@') && isList(fullPath))),
  );
  return [
    // A yes counts for this place alone.
    ...ways.map(([path, place]) => ({
      purpose: ELSEWHERE,
      what: `${relative(folder, path)} → ${place}`,
      kept: keptIn(folder, dirname(path)),
    })),
    ...bringing(
      'Names that programs take for options',
      options.map(({ fullPath }) => fullPath),
    ),
  ];
}

/** What lies in the folder, and the place elsewhere to which it leads. */
type Way = readonly [path: string, place: string];

/** To a program that starts in the open folder this is another name of that. */
const HERE = /\/proc\/(?:thread-)?self\/cwd(?=\/)/g;

/** These have the same name for everybody: "/home" and "/Users". */
const aroundHome = (): readonly string[] => (around ??= foldersAbove(realPath(homedir())));
let around: readonly string[] | undefined;

/** No stranger knows what the person's own places are called in full. */
function wayOf(link: string): [Way] | [] {
  const named = readlinkSync(link);
  const near = named.replace(HERE, activeWorkspace());
  const place = realPath(near === named ? link : near);
  const isOwn = isAbsolute(named) && near === named && !aroundHome().includes(place);
  return isOwn ? [] : [[link, place]];
}

const SETTINGS = /^\.|\.(?:jsonc?|ya?ml|toml|xml|ini|cfg|properties)$/i;
/** In bytes: what is longer holds data. */
const LONG = 1_000_000;
/**
 * A path that leads up, as what a setting says, also after a comment: other words are those of a command, or of a text. Texts may write
 * a dot as a number.
 */
const UP =
  /(?:(?<!(?:https?|url\s*|pythonpath\s*))[=:>]|\*\/|(?:\/\/|#).{0,200}\n)[\s"'[]*((?:[^\s"'`=:<>()[\]]*[\\/])?\.\.(?![^\s"'`<\\/])[^\s"'`:,;<>)\]]*)/g;
const DOT = /\\(?:u|U0000|x)(?:00)?2e|&#(?:46|x2e);/gi;

/** "${project.basedir}/../..", "<rootDir>/../..": most stand for the folder itself. */
const VARIABLE = /^(?=[^\\/]*[${}%]|[\\/]+\.\.)[^\\/]*[\\/]+/;

const namesOut = keepFinds((path) => {
  const isLong = (targetAt(path)?.size ?? 0) > LONG;
  const text = isLong ? '' : readText(path).replace(DOT, '.').replace(HERE, '.');
  const up = Array.from(text.matchAll(UP), ([, name]) => name!);
  const around = aroundHome().filter((place) => dirname(place) !== place && standsIn(text, place));
  return [...new Set([...up, ...up.map((name) => name.replace(VARIABLE, '')), ...around])];
});

/** "/home" is also a page of many a website: as a place for files it has another name before it. */
const IS_FOR_FILES = /(?:dir(?:ectory)?|folder|outputpath)["']?\s*[:=>]\s*["']?$/i;

const standsIn = (text: string, place: string): boolean => {
  const parts = text.split(place);
  return parts.slice(1).some((after, at) => IS_FOR_FILES.test(parts[at]!) && !/^[\\/]*[\w.-]/.test(after));
};

async function waysInSettings(paths: readonly string[], own: string): Promise<Way[]> {
  const beside = dirname(own);
  /** Projects that lie side by side use each other. In the home all else does, too. */
  const isOfProjects = (place: string) =>
    place !== beside && liesIn(beside, place) && beside !== realPath(homedir());
  // A hidden file may start something as soon as it is there.
  const isMeant = (place: string) => entryAt(place) !== undefined || basename(place).startsWith('.');
  const all = await namesOut(paths);
  return all.flatMap(([path, names]) => {
    // Cargo reads its own from where their folder lies.
    const from = dirname(path).replace(/[\\/]\.cargo$/, '');
    return names
      .map((name) => realPath(resolve(from, name)))
      .filter((place) => isMeant(place) && !isOfProjects(place))
      .map((place): Way => [path, place]);
  });
}
