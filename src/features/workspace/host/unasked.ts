/**
 * What goes from the open folder to the platform along with a prompt, though nobody shows or names it: programs alone, until the
 * person lets all texts go. Letters, lists and settings may say anything about anybody.
 */
import { existsSync, readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { fileChannels } from '../channels.ts';
import { isCode } from '../language.ts';
import { filesNamedIn } from '../named.ts';
import { basename, isWithin, relativePath } from '../paths.ts';
import { activeWorkspace } from './active.ts';
import { isForEverything } from './projects.ts';
import { beginningOf } from './reading.ts';

const SENDS_ALL = 'sends-all.json';
let trustIn: UserData['trustIn'];

export function registerUnasked({ bridge, userData }: { bridge: Bridge; userData: UserData }): void {
  ({ trustIn } = userData);
  bridge.handle(fileChannels.sendAllTexts, ({ isOn }) => {
    if (isOn !== undefined && activeWorkspace()) trustIn(activeWorkspace()).writeJson(SENDS_ALL, isOn);
    return { isOn: sendsAllTexts() };
  });
}

export const sendsAllTexts = (): boolean =>
  activeWorkspace() !== '' && trustIn(activeWorkspace()).readJson(SENDS_ALL, false);

const PAGE = /\.html?$/i;
const ENTRY = /^(?:index|404)\.(?:html?|php)$/i;
const OF_PAGES = /\.(?:css|s[ac]ss|less|[cm]?[jt]sx?)$/i;
/** Where frameworks look for pages and their parts. */
const OF_FRAMEWORK = /(?:^|\/)_?(?:templates|layouts|includes|partials|views)\//;

/** What browsers and office programs save as a page comes with a folder of its name: "Bank_files", "Konto-Dateien". */
const OF_SAVED = '[-_.](?:files?|filer|dateien|fichiers|archivos|arquivos|ficheiros|bestanden|pliki|soubory)';
const BESIDE_PAGE = new RegExp(`^(.+)${OF_SAVED}[\\\\/]`, 'i');
const IS_BESIDE = new RegExp(`^${OF_SAVED}$`, 'i');

/** Letters, invoices and reports are whole pages that stand alone: those of a site have a script or form, or name something near. */
const WHOLE = /<(?:!doctype|html|body)\b/i;
const OF_SITE = new RegExp(
  `<(?:script|form)\\b|\\s(?:href|src)=["']?(?!\\w+:|//|#|[^"'>]*${OF_SAVED}/)[^"'\\s>]`,
  'i',
);
/** What a program is to fill in; libraries that a report brings along have such marks, too. */
const TO_FILL = /\{[{%]|<(?:%|\?(?:php|=))/i;
const SCRIPTS = /<script\b.*?(?:<\/script>|$)/gis;
/** How it reads its beginning tells, in bytes. The host stands still meanwhile: of very many pages some are not looked into. */
const BEGINNING = 32_768;
const MOST_PAGES = 500;

/**
 * Tells for any file whether it is part of a program. Bank statements, invoices and reports are HTML, too: pages of a program lie
 * where a framework wants them, are to be filled in, or read like a site's and lie beside a style sheet or script, or at any depth
 * where one finds an "index.html". Somebody may have said that all of the folder is a website.
 */
export function programsIn(
  folder = activeWorkspace(),
  { isWebsite = false } = {},
): (path: string) => boolean {
  const known = new Map<string, readonly string[]>();
  let looked = 0;
  const namesIn = (place: string): readonly string[] => {
    const names = known.get(place) ?? readNames(place);
    known.set(place, names);
    return names;
  };
  const isSite = (place: string): boolean =>
    namesIn(place).some((name) => ENTRY.test(name)) ||
    (place !== folder && isWithin(folder, place) && isSite(dirname(place)));
  const isOnSite = (path: string) =>
    isWebsite || namesIn(dirname(path)).some((name) => OF_PAGES.test(name)) || isSite(dirname(path));
  const isSaved = (path: string) => {
    const name = basename(path).replace(PAGE, '');
    return namesIn(dirname(path)).some(
      (other) => other.startsWith(name) && IS_BESIDE.test(other.slice(name.length)),
    );
  };
  const isPage = (path: string) => {
    if (ENTRY.test(basename(path)) || OF_FRAMEWORK.test(relativePath(folder, path))) return true;
    const text = ++looked > MOST_PAGES && !isWebsite ? undefined : beginningOf(path, BEGINNING);
    if (text === undefined) return false;
    if (TO_FILL.test(text.replace(SCRIPTS, ''))) return true;
    return isOnSite(path) && (!WHOLE.test(text) || OF_SITE.test(text));
  };
  return (path) => {
    if (!isCode(path)) return false;
    const [, page] = BESIDE_PAGE.exec(path) ?? [];
    if (page && [`${page}.html`, `${page}.htm`].some((each) => existsSync(each))) return false;
    return !PAGE.test(path) || (!isSaved(path) && isPage(path));
  };
}

/** Those that tell a site, of however many, and what was saved with a page. */
function readNames(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter(
      (name) => ENTRY.test(name) || OF_PAGES.test(name) || BESIDE_PAGE.test(`${name}/`),
    );
  } catch {
    return [];
  }
}

/** Those of the files that go unasked, or because `said` names them. */
export function goingAlong(paths: readonly string[], said = ''): readonly string[] {
  if (sendsAllTexts()) return paths;
  const named = filesNamedIn(said, activeWorkspace(), paths);
  const isOfProgram = programsIn();
  return paths.filter((path) => isOfProgram(path) || named.has(path));
}

/** Whether no program lies in the open folder, but a person's own files: their names say a lot, too. */
export const isPersonal = (paths: readonly string[]): boolean =>
  !sendsAllTexts() && (isForEverything(activeWorkspace()) || (paths.length > 0 && !paths.some(programsIn())));
