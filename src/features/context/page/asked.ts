/**
 * Which texts somebody wants the agent to see, and which not: they have them in front of them as they ask, name them, or say that they
 * are to stay here. What that means for a text, `fateOf` (`sendable.ts`) says.
 */
import { withoutPasted } from '../../composer/page/pasted.ts';
import { isLeftOver, shownDocuments, shownIn } from '../../editor/page/documents.ts';
import { onMoved } from '../../editor/page/events.ts';
import { type Part, readWish } from '../../prompt/wish.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { type Asked, isInFolderOf, isRuledOut } from '../../workspace/asked.ts';
import { keepAlike, keepHere, keptHere } from '../../workspace/page/kept-here.ts';
import { basename } from '../../workspace/paths.ts';
import { filesMentioned, foldersNamed, namedIn } from './targets.ts';

/**
 * What programs say and hold may be in front, too. Each has a name for the note above the prompt, and tells how it stands: empty while
 * it does not show, or would not go along.
 */
const programs = new Map<string, () => string>();
export const showInFront = (name: string, stateOf: () => string): void => void programs.set(name, stateOf);

const SAID = ':\n';
export const isSaid = (shown: string): boolean => shown.includes(SAID);
export const saidInFront = (): string[] =>
  [...programs].flatMap(([name, stateOf]) => (stateOf() ? name : []));

/** How it stood when somebody asked with it in front of them; undefined where they did not, or keep it here. */
export const shownAs = (name: string, { shown, ruledOut }: Asked): string | undefined =>
  ruledOut.has(name)
    ? undefined
    : [...shown].find((one) => one.startsWith(name + SAID))?.slice(name.length + SAID.length);

/** What a difference is about that stands before the texts; undefined where these are to be seen, empty for one of many files. */
export const fileOver = (): string | undefined => openOne(documentViews.peek())?.file?.peek();

/** What the person has in front of them now: files by path, the rest by name and as it stands. */
export function inFront(): Set<string> {
  const over = fileOver();
  const shown = over === undefined ? shownDocuments.peek() : [shownIn.secondary.peek()];
  const paths = shown.flatMap((document) => (document && !isLeftOver(document) ? document.path : []));
  const said = saidInFront().map((name) => name + SAID + programs.get(name)!());
  return new Set([over ?? '', ...paths, ...said].filter(Boolean));
}

/** Where no prompt says more. */
export function askedNow(inView: Iterable<string> = inFront()): Asked {
  const ruledOut = new Set(keptHere());
  return { shown: new Set(outside(ruledOut, inView)), ruledOut };
}

const outside = (folders: ReadonlySet<string>, paths: Iterable<string>): string[] =>
  [...paths].filter((path) => !isInFolderOf(folders, path));

onMoved(({ from, to }) => keepAlike(from, to));

interface Heard extends Asked {
  /** Those that no later prompt is to show either. */
  readonly lasting: ReadonlySet<string>;
}

/**
 * What prompts add to it, the newest first. "And the other way round?" speaks of what the last one that names any has named. The last
 * word on a text counts.
 */
export function hear(prompts: readonly string[], inView: Iterable<string> = inFront()): Heard {
  const ruledOut = new Set(keptHere());
  const lasting = new Set(ruledOut);
  const [latest = ''] = prompts;
  // Many write their prompts elsewhere: what is pasted shows nothing, but it keeps texts here.
  for (const [place, part] of [...foldersIn(latest), ...filesIn(latest)]) {
    if (part?.isPrivate) for (const kept of [ruledOut, lasting]) kept.add(place);
  }
  for (const [place, part] of foldersIn(withoutPasted(latest))) {
    if (part.isPrivate) for (const kept of [ruledOut, lasting]) kept.add(place);
    else if (!part.isHidden) for (const kept of [ruledOut, lasting]) kept.delete(place);
  }
  const shown = new Set(outside(ruledOut, inView));
  for (const [at, prompt] of prompts.entries()) {
    const named = filesIn(withoutPasted(prompt));
    const mentioned = filesMentioned(prompt);
    for (const [path, part] of named) {
      if (part?.isHidden) ruledOut.add(path);
      // What is kept here since, an earlier prompt does not show again.
      else if (at === 0) for (const kept of [ruledOut, lasting]) kept.delete(path);
      if (at === 0 && part?.isPrivate) lasting.add(path);
    }
    const wanted = [...named.keys(), ...mentioned];
    for (const path of at === 0 ? wanted : outside(ruledOut, wanted)) shown.add(path);
    if (named.size || mentioned.length) break;
  }
  for (const name of keptOfSaid(prompts[0] ?? '', { shown, ruledOut })) ruledOut.add(name);
  return { shown, ruledOut, lasting };
}

/** What programs say stays here where the note above the prompt was told so, and where it is about such a text: "cat members.csv". */
function keptOfSaid(prompt: string, asked: Asked): string[] {
  const lines = withoutPasted(prompt).split('\n');
  return [...asked.shown].filter(isSaid).flatMap((one) => {
    const [name = '', about = ''] = one.split('\n', 2).map((line) => line.replace(/:$/, ''));
    const isAboutKept = [...namedIn(about)].some((path) => isSecretFile(path) || isRuledOut(path, asked));
    const isKept =
      lines.includes(`Do not read ${name}.`) || (isAboutKept && !lines.includes(`Read ${name}.`));
    return isKept ? name : [];
  });
}

/** The files that somebody names, each with what they say of it last. */
function filesIn(said: string): ReadonlyMap<string, Part | undefined> {
  const named = [...namedIn(said)];
  // "Invoice - March (2).csv" holds what else parts sentences.
  const inOneWord = (words: string) =>
    named
      .map(basename)
      .reduce((text, name) => text.replaceAll(name, name.replace(/[^\p{L}\d.]+/gu, '_')), words);
  const parts = named.length ? readWish(inOneWord(said)).parts.toReversed() : [];
  const places = named.map(inOneWord);
  const speaksOf = (path: string) => (part: Part) => namedIn(part.text, places).has(inOneWord(path));
  return new Map(named.map((path) => [path, parts.find(speaksOf(path))]));
}

/** The same for folders. */
const foldersIn = (said: string): (readonly [string, Part])[] =>
  said.includes('/')
    ? readWish(said).parts.flatMap((part) => foldersNamed(part.text).map((place) => [place, part] as const))
    : [];

/** The same for a prompt that is sent. */
export function heed(prompts: readonly string[], inView: Iterable<string>): Asked {
  const heard = hear(prompts, inView);
  keepHere(heard.lasting);
  return heard;
}
