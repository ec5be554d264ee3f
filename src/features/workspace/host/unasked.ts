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
import { isWithin, relativePath } from '../paths.ts';
import { activeWorkspace } from './active.ts';
import { isForEverything } from './projects.ts';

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
const ENTRY = /^index\.(?:html?|php)$/i;
const OF_PAGES = /\.(?:css|m?js)$/i;
/** Of what a browser saves, and a report is made with, the scripts lie beside its page. */
const BESIDE_PAGE = /^(.+)_files[\\/]/;

/**
 * Tells for any file whether it is part of a program. Bank statements, invoices and reports are HTML, too: pages of a program lie
 * beside a style sheet or script, among its templates, or at any depth where one finds an "index.html".
 */
export function programsIn(folder = activeWorkspace()): (path: string) => boolean {
  const known = new Map<string, readonly string[]>();
  const namesIn = (place: string): readonly string[] => {
    const names = known.get(place) ?? readNames(place);
    known.set(place, names);
    return names;
  };
  const isSite = (place: string): boolean =>
    namesIn(place).some((name) => ENTRY.test(name)) ||
    (place !== folder && isWithin(folder, place) && isSite(dirname(place)));
  const isPageOfProgram = (path: string) =>
    /(?:^|\/)templates\//.test(relativePath(folder, path)) ||
    namesIn(dirname(path)).some((name) => OF_PAGES.test(name)) ||
    isSite(dirname(path));
  return (path) => {
    if (!isCode(path)) return false;
    const [, page] = BESIDE_PAGE.exec(path) ?? [];
    if (page && existsSync(`${page}.html`)) return false;
    return !PAGE.test(path) || isPageOfProgram(path);
  };
}

/** Those that tell a site, of however many. */
function readNames(folder: string): readonly string[] {
  try {
    return readdirSync(folder).filter((name) => ENTRY.test(name) || OF_PAGES.test(name));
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
