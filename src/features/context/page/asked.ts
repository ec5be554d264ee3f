/**
 * Which texts somebody wants the agent to see, and which not: they have them in front of them as they ask, name them, or say that they
 * are to stay here. What that means for a text, `fateOf` (`sendable.ts`) says.
 */
import { withoutPasted } from '../../composer/page/pasted.ts';
import { isLeftOver, shownDocuments, shownIn } from '../../editor/page/documents.ts';
import { onMoved, onSavedAs } from '../../editor/page/events.ts';
import { type Part, readWish } from '../../prompt/wish.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { type Asked, type InView, isInFolderOf, isRuledOut } from '../../workspace/asked.ts';
import { isCode } from '../../workspace/language.ts';
import { keepAlike, keepHere, keptHere } from '../../workspace/page/kept-here.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { basename } from '../../workspace/paths.ts';
import { filesMentioned, foldersNamed, namedIn } from './targets.ts';

/** What programs say and hold may be in front, too. Each tells how it stands: empty while it does not show, or would not go along. */
const programs = new Map<string, () => string>();
export const showInFront = (name: string, stateOf: () => string): void => void programs.set(name, stateOf);

/** What a difference is about that stands before the texts; undefined where these are to be seen, empty for one of many files. */
export const fileOver = (): string | undefined => openOne(documentViews.peek())?.file?.peek();

export function inFront(): InView {
  const over = fileOver();
  const shown = over === undefined ? shownDocuments.peek() : [shownIn.secondary.peek()];
  const paths = shown.flatMap((document) => (document && !isLeftOver(document) ? document.path : []));
  const said = Array.from(programs, ([name, stateOf]) => [name, stateOf()] as const);
  return {
    shown: new Set([over ?? '', ...paths].filter(Boolean)),
    said: new Map(said.filter(([, state]) => state)),
  };
}

/** Where no prompt says more. */
export function askedNow({ shown, said }: InView = inFront()): Asked {
  const ruledOut = new Set(keptHere());
  return { shown: new Set(outside(ruledOut, shown)), said, ruledOut };
}

const outside = (folders: ReadonlySet<string>, paths: Iterable<string>): string[] =>
  [...paths].filter((path) => !isInFolderOf(folders, path));

/** Where some texts go that nobody has named, as the rules for the agent do; of a folder that is kept here none. */
export const alsoShown = <A extends Asked>(asked: A, paths: readonly string[]): A => ({
  ...asked,
  shown: new Set([...asked.shown, ...outside(asked.ruledOut, paths)]),
});

onMoved(({ from, to }) => keepAlike(from, to));
onSavedAs(({ path }, from) => from && keepAlike(from, path));

interface Heard extends Asked {
  /** Those that no later prompt is to show either. */
  readonly lasting: ReadonlySet<string>;
}

/**
 * What prompts add to it, the newest first. "And the other way round?" speaks of what the last one that names any has named. The last
 * word on a text counts: where somebody only asks again, that is what they say besides `now`, and the prompt itself takes back nothing
 * that was said since.
 */
export function hear(prompts: readonly string[], inView: InView = inFront(), now = prompts[0] ?? ''): Heard {
  const own = withoutPasted(now);
  const named = placesIn(own);
  const lasting = new Set(keptHere());
  // Many write their prompts elsewhere: what is pasted shows nothing, but it keeps texts here.
  for (const [place, part] of own === now ? [] : placesIn(now))
    if (staysHere(place, part)) lasting.add(place);
  for (const [place, part] of named) {
    if (staysHere(place, part)) lasting.add(place);
    else if (!part?.isHidden) lasting.delete(place);
  }
  // "Exclude images/ from the sitemap" counts for this prompt alone.
  const hidden = [...named].flatMap(([place, part]) => (part?.isHidden && !isOfCode(place) ? place : []));
  const ruledOut = new Set([...lasting, ...hidden]);
  const shown = new Set(outside(ruledOut, inView.shown));
  for (const prompt of prompts) {
    const places = prompt === now ? named : placesIn(withoutPasted(prompt));
    const files = [...places].filter(([place]) => !/[\\/]$/.test(place));
    for (const [path, part] of files) if (part?.isHidden) ruledOut.add(path);
    const wanted = [...files.map(([path]) => path), ...filesMentioned(prompt)];
    // What is kept here since, an earlier prompt does not show again.
    for (const path of prompt === now ? wanted : outside(lasting, wanted)) shown.add(path);
    if (wanted.length) break;
  }
  return {
    shown,
    ruledOut,
    lasting,
    said: saidWith(withoutPasted(prompts[0] ?? ''), { ...inView, shown, ruledOut }),
  };
}

/** "Keep src/ private" may mean many things; of a folder with letters it means that nobody is to read them. */
const staysHere = (place: string, part: Part | undefined): boolean =>
  part?.isPrivate === true && (part.isUnseen || !isOfCode(place));

const isOfCode = (place: string): boolean =>
  /[\\/]$/.test(place) &&
  workspaceFiles.peek().some(({ fullPath, name }) => fullPath.startsWith(place) && isCode(name));

/** What programs say stays here where the note above the prompt was told so, and where it is about such a text: "cat members.csv". */
function saidWith(prompt: string, { said, shown, ruledOut }: Asked): Asked['said'] {
  const lines = prompt.split('\n');
  const isKept = (name: string, state: string) => {
    const [about = ''] = state.split('\n', 1);
    const isAboutKept = [...namedIn(about)].some(
      (path) => isSecretFile(path) || isRuledOut(path, ruledOut, shown),
    );
    return lines.includes(`Do not read ${name}.`) || (isAboutKept && !lines.includes(`Read ${name}.`));
  };
  return new Map(Array.from(said, ([name, state]) => [name, isKept(name, state) ? '' : state]));
}

/** "Invoice - March (2).csv" holds what else parts sentences. */
const PARTS_WORDS = /[^\p{L}\d.]+/gu;

/** "The patients folder", "the folder patients": most people write no slash. */
const FOLDER =
  /(?<![\p{L}\d_-])([\p{L}\d_-]+)["'”]?(?= (?:folder|directory)\b)|\b(?:folder|directory|ordner|verzeichnis|dossier|carpeta|cartella|pasta) ["'“„]?([\p{L}\d_-]+)["'”“]?/giu;
const withSlashes = (typed: string): string =>
  typed.replace(FOLDER, (all, before: string, after: string) => {
    const name = `${before ?? after}/`;
    return foldersNamed(name).length ? name : all;
  });

/** The files and folders that somebody speaks of, each with what they say of it last. */
function placesIn(typed: string): ReadonlyMap<string, Part | undefined> {
  const said = withSlashes(typed);
  const files = [...namedIn(said)];
  const odd = new Set(files.map(basename).filter((name) => name.search(PARTS_WORDS) >= 0));
  const inOneWord = (words: string) =>
    [...odd].reduce((text, name) => text.replaceAll(name, name.replace(PARTS_WORDS, '_')), words);
  const pathOf = new Map(files.map((path) => [inOneWord(path), path]));
  const places = new Map<string, Part | undefined>(files.map((path) => [path, undefined]));
  for (const part of files.length || said.includes('/') ? readWish(inOneWord(said)).parts : []) {
    for (const word of namedIn(part.text, [...pathOf.keys()])) places.set(pathOf.get(word)!, part);
    for (const folder of foldersNamed(part.text)) places.set(folder, part);
  }
  return places;
}

/** The same for a prompt that is sent. */
export function heed(prompts: readonly string[], inView: InView, now?: string): Asked {
  const heard = hear(prompts, inView, now);
  keepHere(heard.lasting);
  return heard;
}
