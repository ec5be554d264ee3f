/**
 * The one way by which the text of a file gets into what leaves the machine. The host judges it by where it really lies,
 * also where the person has opened it: through a link they see its text, and have shown it to nobody.
 */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { fileText } from '../../editor/file-text.ts';
import {
  documentAt,
  isLeftOver,
  type OpenDocument,
  shownDocuments,
  shownIn,
  unsavedElsewhere,
} from '../../editor/page/documents.ts';
import { scrubText } from '../../secrets/texts.ts';
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { keptHere } from '../../workspace/page/kept-here.ts';
import { isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import { createAudit, type KeptBack, noteKeptBack, type RedactionAudit, whyBlocked } from '../redact.ts';

const nameOf = (path: string): string => relativePath(folder.peek(), path);
/** An untitled text may have been typed into a file, and still goes by its name. */
const nameFor = ({ isUntitled, name, path }: OpenDocument) => (isUntitled ? name : nameOf(path));

/** What else than files may be in front: what a program says, under a name of its own, which is empty while it does not show. */
const others: (() => string)[] = [];
export const showInFront = (nameOf: () => string): void => void others.push(nameOf);

/** What a difference is about that stands before the texts; undefined where these are to be seen, empty for one of many files. */
export const fileOver = (): string | undefined => openOne(documentViews.peek())?.file?.peek();

/** What the person has in front of them now: files by path, the rest by name. */
export function inFront(): Set<string> {
  const over = fileOver();
  const shown = over === undefined ? shownDocuments.peek() : [shownIn.secondary.peek()];
  const paths = shown.flatMap((document) => (document && !isLeftOver(document) ? document.path : []));
  return new Set([over ?? '', ...paths, ...others.map((nameOf) => nameOf())].filter(Boolean));
}

/** What the person shows and what they keep back; without it they have asked for this very text. */
type Asked = Pick<RedactionAudit, 'shown' | 'ruledOut'>;

/**
 * The text of a file as the person sees it, unsaved edits included, cut after `limit` characters. Undefined for what
 * cannot be read or has to stay here; the audit notes why. What goes unasked is little more than programs.
 */
export async function textToSend(
  path: string,
  limit: number,
  audit: RedactionAudit,
  isAskedFor = false,
): Promise<string | undefined> {
  const from = audit.moved.get(path);
  if (from !== undefined && (await textToSend(from, limit, audit, isAskedFor)) === undefined)
    return undefined;
  const open = documentAt(path);
  const asked = isAskedFor ? { ...audit, shown: new Set([open?.path ?? path]) } : audit;
  const { why, text: written } = open
    ? { why: await whyNotSent(open, asked), text: open.read() }
    : await readClosed(path, limit, asked);
  const text = audit.proposed.get(open?.path ?? path) ?? written;
  const name = open ? nameFor(open) : nameOf(path);
  if (why && (open || isWithin(folder.peek(), path))) noteKeptBack(audit, name, why);
  if (why || text === undefined) return undefined;
  // One that the prompt names after all.
  audit.keptBack.delete(name);
  // Nobody takes a part for the whole: neither who reads it nor who writes it anew.
  if (text.length > limit) noteKeptBack(audit, name, 'long');
  else audit.sent.set(open?.path ?? path, text);
  return text.slice(0, limit);
}

/** A secret that ends beyond the limit is recognised only as a whole. */
const MARGIN = 1_000;

/** The beginning of a file, for a prompt that the workbench writes. Empty for one that cannot be read, holds nothing or stays here. */
export async function sectionOf(path: string, most: number): Promise<string> {
  const audit = { ...createAudit(inFront()), ruledOut: new Set(keptHere()) };
  const text = await textToSend(path, most + MARGIN, audit);
  return text?.trim() ? `### ${path}\n${scrubText(text).slice(0, most)}` : '';
}

async function readClosed(path: string, limit: number, asked: Asked) {
  if (asked.ruledOut.has(path)) return { why: 'unasked' as const, text: undefined };
  const draft = await unsavedElsewhere(path);
  const most = draft ? 0 : limit + 1;
  const file = await desktopIDE.readForAgent({ path, most, isUnasked: isUnasked(path, asked) });
  return {
    why: whyBlocked(nameOf(path)) ?? (file.ok ? undefined : file.keptBack),
    text: file.ok ? (draft?.value ?? fileText(file.content).text) : undefined,
  };
}

const isUnasked = (path: string, asked?: Asked): boolean => asked?.shown.has(path) === false;

/** Those of the documents whose text may be sent. */
export async function sendable(documents: readonly OpenDocument[], asked?: Asked): Promise<OpenDocument[]> {
  const reasons = await Promise.all(documents.map((document) => whyNotSent(document, asked)));
  return documents.filter((_, at) => !reasons[at]);
}

export async function whyNotSent(document: OpenDocument, asked?: Asked): Promise<KeptBack | undefined> {
  const { isUntitled, path, realPath } = document;
  const byName = whyBlocked(nameFor(document));
  if (byName) return byName;
  if (asked?.ruledOut.has(path)) return 'unasked';
  const isLink = realPath !== '' && !isSamePath(path, realPath);
  // The person has written it themselves, or saved it elsewhere.
  if (isUntitled || (!isWithin(folder.peek(), path) && !isLink))
    return isUnasked(path, asked) ? 'unasked' : undefined;
  // The text on show may come from where a link has led before.
  const answers = await Promise.all(
    [path, ...(isLink ? [realPath] : [])].map((each) =>
      desktopIDE.readForAgent({ path: each, isUnasked: isUnasked(path, asked) }),
    ),
  );
  return answers.flatMap((answer) => (answer.ok ? [] : (answer.keptBack ?? 'outside')))[0];
}
