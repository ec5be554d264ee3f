/**
 * The one way by which the text of a file gets into what leaves the machine. The host judges it by where it really lies,
 * also where the person has opened it: through a link they see its text, and have shown it to nobody.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { fileText } from '../../editor/file-text.ts';
import { documentAt, type OpenDocument, unsavedElsewhere } from '../../editor/page/documents.ts';
import { scrubPart, scrubText } from '../../secrets/texts.ts';
import { type Asked, isRuledOut, nothingAsked } from '../../workspace/asked.ts';
import { folder } from '../../workspace/page/folder.ts';
import { endingOf, isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import { createAudit, type KeptBack, noteKeptBack, whyBlocked } from '../redact.ts';
import { askedNow } from './asked.ts';

/** What becomes of a text when something is asked. */
export type Fate = Readonly<Awaited<ReturnType<typeof fateOf>>>;

/** Whether a click sends it after all. */
export const isOffered = ({ why }: Pick<Fate, 'why'>): boolean => why === 'unasked' || why === 'ruled out';

const nameOf = (path: string): string => relativePath(folder.peek(), path);
/** An untitled text may have been typed into a file, and still goes by its name. */
const nameFor = (path: string, open?: OpenDocument) => (open?.isUntitled ? open.name : nameOf(path));

const ask = (path: string, most: number) => desktopIDE.readForAgent({ path, most });

/** Whether the text of a file goes along, and if not, why: all that leaves goes by this answer, and so does what the person is told. */
export async function fateOf(path: string, asked: Asked = askedNow(), { most = 0, askHost = ask } = {}) {
  const open = documentAt(path);
  const draft = open || !most ? undefined : await unsavedElsewhere(path);
  const places = open ? placesOf(open) : [path];
  const answers = await Promise.all(places.map((place) => askHost(place, open || draft ? 0 : most)));
  const refusal = answers.find(({ ok }) => !ok);
  // What the person has written themselves, or saved elsewhere, the host does not know.
  const isNote = !answers.length || answers.some((answer) => answer.ok && answer.isNote);
  const key = open?.path ?? path;
  const led = answers.flatMap((answer) => (answer.ok ? answer.place : []));
  // Who names a link means what stands behind it, as AGENTS.md behind CLAUDE.md, but no table behind README.md.
  const meant = open ? key : (led.find((place) => endingOf(place) !== endingOf(key)) ?? key);
  const isUnasked = isNote && !asked.shown.has(meant);
  // Nor does it go by another name.
  const names = [key, ...led];
  const why: KeptBack | undefined =
    whyBlocked(nameFor(path, open)) ??
    // One that is gone has no text, and no other fault.
    (refusal && (refusal.keptBack ?? (open && 'outside'))) ??
    (isUnasked
      ? 'unasked'
      : names.some((name) => isRuledOut(name, asked.ruledOut, asked.shown))
        ? 'ruled out'
        : undefined);
  const closed = refusal ? undefined : (draft?.value ?? fileText(answers[0]?.content ?? '').text);
  return {
    /** Why it stays here; undefined where it goes along. */
    why,
    /** The name by which it would go. */
    name: open ? nameFor(path, open) : nameOf(meant),
    /** It is no code, and goes only because somebody shows or names it. */
    isNote,
    /** As the person sees it, unsaved edits included; of a closed file as much as was asked for. */
    text: open ? open.read() : closed,
  };
}

/** Where the text on show may come from: also from where a link has led before. */
function placesOf({ isUntitled, path, realPath }: OpenDocument): string[] {
  const isLink = realPath !== '' && !isSamePath(path, realPath);
  if (isUntitled || (!isWithin(folder.peek(), path) && !isLink)) return [];
  return isLink ? [path, realPath] : [path];
}

const known = new Map<string, ReturnType<typeof ask>>();
export const forgetAnswers = (): void => known.clear();
desktopIDE.onFilesChanged(forgetAnswers);
folder.subscribe(forgetAnswers);

/** The same for whoever looks at each key: the host is asked once, and again when files have changed. */
export const fateWhileTyping = (path: string, asked?: Asked): Promise<Fate> =>
  fateOf(path, asked, {
    askHost(place, most) {
      const answer = known.get(place) ?? ask(place, most);
      known.set(place, answer);
      return answer;
    },
  });

/** For what is asked about this very text. */
export const whyNotAbout = async (path: string): Promise<KeptBack | undefined> =>
  (await fateWhileTyping(path, nothingAsked(path))).why;

/** A secret that ends beyond the limit is recognised only as a whole. */
const MARGIN = 1_000;

/**
 * The text of a file as the person sees it, unsaved edits included, cut after `limit` characters. Undefined for what
 * cannot be read or has to stay here; the audit notes why.
 */
export async function textToSend(
  path: string,
  limit: number,
  audit = createAudit(askedNow()),
): Promise<string | undefined> {
  const from = audit.moved.get(path);
  if (from !== undefined && (await textToSend(from, limit, audit)) === undefined) return undefined;
  const open = documentAt(path);
  const { why, name, text: written } = await fateOf(path, audit, { most: limit + MARGIN });
  const key = open?.path ?? path;
  // What somebody types meanwhile would give one prompt two texts of the same file, and no change fits both.
  const text = audit.proposed.get(key) ?? audit.sent.get(key) ?? written;
  if (why && (open || isWithin(folder.peek(), path))) noteKeptBack(audit, name, why);
  if (why || text === undefined) return undefined;
  // One that the prompt names after all.
  audit.keptBack.delete(name);
  if (text.length <= limit) {
    audit.sent.set(key, text);
    return text;
  }
  // Nobody takes a part for the whole: neither who reads it nor who writes it anew.
  noteKeptBack(audit, name, 'long');
  return scrubPart(text, 0, limit, audit);
}

/** The beginning of a file, for a prompt that the workbench writes. Empty for one that cannot be read, holds nothing or stays here. */
export async function sectionOf(path: string, most: number): Promise<string> {
  const text = await textToSend(path, most);
  return text?.trim() ? `### ${path}\n${scrubText(text)}` : '';
}

/** Those of the documents whose text may be sent. */
export async function sendable(documents: readonly OpenDocument[], asked: Asked): Promise<OpenDocument[]> {
  const fates = await Promise.all(documents.map(({ path }) => fateOf(path, asked)));
  return documents.filter((_, at) => !fates[at]!.why);
}
