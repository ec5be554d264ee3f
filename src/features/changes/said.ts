/** What a prompt says of the places that the agent wants to change. */
import { type Part, plain, type Wish, wordsIn } from '../prompt/wish.ts';
import { NO_TEXT } from '../workspace/language.ts';
import { basename } from '../workspace/paths.ts';
import type { ChangeTarget } from './channels.ts';

/** What stands in the open folder. Places are paths as seen from there, with "/" between their parts. */
export interface Project {
  /** Null for what lies outside. */
  readonly placeOf: (path: string) => string | null;
  readonly exists: (place: string) => boolean;
  /** Whether a file of this name stands anywhere. */
  readonly hasFile: (name: string) => boolean;
  /** What a change of the place touches, with places as its files. */
  readonly targetOf: (place: string) => Omit<ChangeTarget, 'isThere'>;
}

/** A prompt, and the folder that it speaks of. */
export interface Said {
  readonly wish: Wish;
  readonly project: Project;
}

const plainPath = (path: string) =>
  path
    .replaceAll('\\', '/')
    .replace(/^(?:\.?\/)+|\/+$/g, '')
    .toLowerCase();

/** Whether a path, as typed, means the place: itself, a folder above it, or its end where nothing else fits. */
function means(typed: string, place: string, { exists }: Project): boolean {
  const [wanted, at] = [plainPath(typed), plainPath(place)];
  if (at === wanted || at.startsWith(`${wanted}/`)) return true;
  return `/${at}/`.includes(`/${wanted}/`) && !exists(typed);
}

export const names = ({ files }: Part, place: string, project: Project): boolean =>
  files.some((file) => means(file, place, project));

/** What people call a file: "the header" is "header.css", "OrderService" and "the orders" are "OrderService.java". */
const wordsFor = (place: string): string[] =>
  wordsIn(
    plain(`${place} ${place.replace(/(?<=[a-z\d])(?=[A-Z])/g, ' ')}`.replace(/\bindex\.\w+$/, 'homepage')),
  );

export const speaksOf = (part: Part, place: string, project: Project): boolean =>
  names(part, place, project) || wordsFor(place).some((word) => part.words.has(word));

/** The words that rule places out, by place. The newest prompt that names one decides on it. */
export function ruledOutBy(wish: Wish, places: readonly string[], project: Project): Map<string, string> {
  const { parts, before } = wish;
  const found = before ? ruledOutBy(before, places, project) : new Map<string, string>();

  // "Only work on a.py" rules out what it does not speak of, as long as it speaks of something here.
  const limits = parts.filter(({ rulesOut }) => rulesOut === 'else');
  const isNamed = limits.some((part) => places.some((place) => names(part, place, project)));
  const allowing = isNamed ? limits : parts;
  const allowed = places.filter((place) => allowing.some((part) => speaksOf(part, place, project)));

  for (const place of places) {
    const ban = parts.find(
      (part) => part.rulesOut === 'this' && (part.files.length ? names : speaksOf)(part, place, project),
    );
    const limit = allowed.length && !allowed.includes(place) ? limits[0] : undefined;
    const { text } = ban ?? limit ?? {};
    if (text) found.set(place, `you wrote “${text.replace(/(?<=^.{80}).+/s, '…')}”`);
    else if (parts.some((part) => names(part, place, project))) found.delete(place);
  }
  return found;
}

const isKnown =
  ({ project }: Said) =>
  (file: string): boolean =>
    project.exists(file) || project.hasFile(file);

/** Whether the prompt names files that are there, beside those that it rules out. Who names a picture wants it used. */
export const isAboutFiles = (said: Said): boolean =>
  said.wish.parts.some(
    ({ files, rulesOut }) => !rulesOut && files.some((file) => !NO_TEXT.test(file) && isKnown(said)(file)),
  );

/** Whether the prompt holds the agent back from changing these places. */
export const mayRuleOut = (places: readonly string[], said: Said): boolean =>
  said.wish.parts.some((part) => part.isBan && !isKept(part, places, said));

/** "Don't touch cart.js" says all that it means, and no change does: it leaves no doubt. */
const isKept = (part: Part, places: readonly string[], said: Said): boolean =>
  part.rulesOut === 'this' &&
  part.files.length > 0 &&
  part.files.every(isKnown(said)) &&
  part.words.size < 4 &&
  !places.some((place) => names(part, place, said.project));

/**
 * Who speaks of one file here and of another there may rule out one of them in words that nobody foresaw: one part has to
 * speak of them all. What nobody speaks of comes with the work.
 */
export function isClearFor(places: readonly string[], { wish: { parts }, project }: Said): boolean {
  const speaks = (part: Part) => (place: string) => speaksOf(part, place, project);
  const spokenOf = places.filter((place) => parts.some((part) => speaks(part)(place)));
  return !spokenOf.length || parts.some((part) => spokenOf.every(speaks(part)));
}

/** Whether the prompt names the only file that changes, and no other: else it may only be what to read. */
export function isNamedAlone(places: readonly string[], { wish, project }: Said): boolean {
  const [named = '', ...others] = wish.parts.flatMap((part) => part.files);
  const touched = places.flatMap((place) => [place, ...project.targetOf(place).files]);
  const isAlone = !wish.isQuestion && !wish.isMixed && !others.length && new Set(places).size === 1;
  return isAlone && touched.every((file) => basename(named) === basename(file));
}
