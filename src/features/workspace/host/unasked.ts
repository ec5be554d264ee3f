/**
 * What goes from the open folder to the platform along with a prompt, though nobody shows or names it: programs alone, until the
 * person lets all texts go. Letters, lists and settings may say anything about anybody.
 */
import { existsSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { fileChannels } from '../channels.ts';
import { isCode, isManifest } from '../language.ts';
import { basename, isWithin } from '../paths.ts';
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

const sendsAllTexts = (): boolean =>
  activeWorkspace() !== '' && trustIn(activeWorkspace()).readJson(SENDS_ALL, false);

/** Beside a program's manifest it is written for strangers: what the program does, and how it is built. */
const README = /^readme(?:\.(?:md|markdown|rst|txt|adoc))?$/i;

/** Queries, models and what defines tables are code, and whoever writes the next one has to see them; a dump holds people's data. */
const SQL = /\.(?:sql|psql|mysql)$/i;
/** Rows that stand in the text, and not those that come from another table. */
const ROWS =
  /\bvalues\s*\(|\b(?:insert|replace)\s+(?:\w+\s+)*?into\b(?![^;]*\bfrom\b)|\bcopy\s[^;]*\sfrom\b|\bload\s+data\b|\bupdate\s+\S+\s+(?:(?:as\s+)?\w+\s+)?set\b/i;

/** Servers also give their reports such names. */
const PAGE = /\.(?:html?|aspx?|jsp)$/i;
/** Blanks that a program fills in; libraries that a report brings along have such marks, too. */
const TO_FILL = /\{[{%]|="[$@]\{| \/-->|<(?:%|\?(?:php|=))/i;
const SCRIPTS = /<script\b.*?(?:<\/script>|$)/gis;
/** Scripts, style sheets and other pages. */
const NAMED = /\s(?:href|src)=["']?([^"'\s>?#:]+\.(?:css|[cm]?[jt]sx?|html?|php))\b/gi;
const FIRST = ['index.html', 'index.htm', 'index.php'];
/** A script beside a page, or what lies at the top of its site. Exported letters and chats have style sheets, too. */
const FROM_SITE = /^\/|^(?:\.\/)?[^/]+\.[cm]?[jt]sx?$/i;
/** "Bank_files/", "Konto-Dateien/": pages that browsers and office programs save come with such a folder, and name it. */
const OF_SAVED =
  /[-_.](?:files?|filer|dateien|fichiers|archivos|arquivos|ficheiros|bestanden|pliki|soubory)[\\/]/i;
const SAVED_WITH = new RegExp(`^(.+)${OF_SAVED.source}`, 'i');
const JAVASCRIPT = /\.[cm]?js$/i;
/** `const members = [{ "name": …`: a page that is opened from the disk can load a list in no other form, so programs write such. */
const LIST = /^[^"'`[\]{}]{0,300}(?:\{\s*"[^"\n]*"\s*:\s*)?\[\s*(?=\{\s*"|\[)/;
const STRINGS = /"(?:[^"\\\n]|\\.)*"?/g;
const WORD = /\b(?!(?:true|false|null)\b)[\p{L}_$]/u;

/** Whether a script is nothing but a list with a name: that holds as much of people as it would in JSON. */
function isList(text: string): boolean {
  const [start] = LIST.exec(text) ?? [];
  return start !== undefined && !WORD.test(text.slice(start.length).replace(STRINGS, ''));
}

/** How it reads its beginning tells, in bytes. The host stands still meanwhile: of very many pages some are not looked into. */
const BEGINNING = 32_768;
const MOST_PAGES = 500;
const MOST_NAMES = 10;

/**
 * Tells for any file whether it is part of a program. Bank statements, invoices, chats and reports are HTML, too, and may lie in the
 * folder of a site. Its own pages hang together: they name the first one or share a file with it. Others of a program have blanks to
 * fill in, or scripts of their own beside them.
 */
export function programsIn(folder = activeWorkspace()): (path: string) => boolean {
  let looked = 0;
  let scripts = 0;
  const namesIn = (text: string) => Array.from(text.matchAll(NAMED), ([, name]) => name!);
  /** All pages ask for the same, and on a network drive each look takes its time. */
  const seen = new Map<string, boolean>();
  const isThere = (path: string): boolean => {
    if (!seen.has(path)) seen.set(path, existsSync(path));
    return seen.get(path)!;
  };
  /** In a folder or one above it; a page may name any place of the machine. */
  const find = (name: string, place: string): string | undefined => {
    const path = join(place, name);
    if (isWithin(folder, path) && isThere(path)) return path;
    return place !== folder && isWithin(folder, place) ? find(name, dirname(place)) : undefined;
  };
  /** What the first pages name. */
  const sites = new Map<string, ReadonlySet<string | undefined>>();
  const siteAround = (place: string): ReadonlySet<string | undefined> | undefined => {
    const first = FIRST.map((name) => find(name, place)).find((path) => path !== undefined);
    if (first && !sites.has(first)) {
      const names = namesIn(beginningOf(first, BEGINNING) ?? '');
      sites.set(first, new Set([first, ...names.map((name) => find(name, dirname(first)))]));
    }
    return first === undefined ? undefined : sites.get(first);
  };
  const isPage = (path: string) => {
    const text = ++looked > MOST_PAGES ? undefined : beginningOf(path, BEGINNING);
    if (text === undefined || OF_SAVED.test(text)) return false;
    if (FIRST.includes(basename(path)) || TO_FILL.test(text.replace(SCRIPTS, ''))) return true;
    const site = siteAround(dirname(path));
    const hangsTogether = (name: string) => {
      const file = find(name, dirname(path));
      return file !== undefined && (site?.has(file) || FROM_SITE.test(name));
    };
    return namesIn(text).slice(0, MOST_NAMES).some(hangsTogether);
  };
  const holdsNoRows = (path: string) => {
    const text = ++looked > MOST_PAGES ? undefined : beginningOf(path, BEGINNING);
    return text !== undefined && text.length < BEGINNING && !ROWS.test(text);
  };
  return (path) => {
    if (SQL.test(path)) return holdsNoRows(path);
    if (README.test(basename(path))) return liesBesideManifest(path);
    if (!isCode(path)) return false;
    const [, page] = SAVED_WITH.exec(path) ?? [];
    if (page && (existsSync(`${page}.html`) || existsSync(`${page}.htm`))) return false;
    if (JAVASCRIPT.test(path)) return ++scripts > MOST_PAGES || !isList(beginningOf(path, BEGINNING) ?? '');
    return !PAGE.test(path) || isPage(path);
  };
}

function liesBesideManifest(path: string): boolean {
  try {
    return readdirSync(dirname(path)).some(isManifest);
  } catch {
    return false;
  }
}

/** Those of the files that go unasked. */
export const goingAlong = (paths: readonly string[]): readonly string[] =>
  sendsAllTexts() ? paths : paths.filter(programsIn());

/** Whether no program lies in the open folder, but a person's own files: their names say a lot, too. */
export const isPersonal = (paths: readonly string[]): boolean =>
  !sendsAllTexts() && (isForEverything(activeWorkspace()) || (paths.length > 0 && !paths.some(programsIn())));
