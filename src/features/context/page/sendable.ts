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
import { documentViews, openOne } from '../../workbench/page/places.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import { type KeptBack, noteKeptBack, type RedactionAudit, whyBlocked } from '../redact.ts';

const nameOf = (path: string): string => relativePath(folder.peek(), path);
/** An untitled text may have been typed into a file, and still goes by its name. */
const nameFor = ({ isUntitled, name, path }: OpenDocument) => (isUntitled ? name : nameOf(path));

/** What the person has in front of them now, by path. */
export function inFront(): Set<string> {
  const isCovered = openOne(documentViews.peek())?.file !== undefined;
  const shown = isCovered ? [shownIn.secondary.peek()] : shownDocuments.peek();
  return new Set(shown.flatMap((document) => (document && !isLeftOver(document) ? document.path : [])));
}

/** All but programs the person has to show or name first, and what git leaves out, too. */
async function staysUnasked(path: string): Promise<boolean> {
  const answer = await desktopIDE.goesUnasked({ path });
  return !answer.ok || !answer.isFree;
}

/**
 * The text of a file as the person sees it, unsaved edits included, cut after `limit` characters. Undefined for what
 * cannot be read or has to stay here; the audit notes why. What goes unasked is little more than programs.
 */
export async function textToSend(
  path: string,
  limit: number,
  audit?: RedactionAudit,
  isAskedFor = false,
): Promise<string | undefined> {
  const open = documentAt(path);
  const shown = isAskedFor ? undefined : (audit?.shown ?? inFront());
  if (open)
    return (await sendable([open], audit, shown)).length ? beginningOf(open, limit, audit) : undefined;
  const file = await desktopIDE.readForAgent({ path, most: limit });
  const keptBack = whyBlocked(nameOf(path)) ?? (file.ok ? undefined : file.keptBack);
  if (keptBack) {
    if (isWithin(folder.peek(), path)) noteKeptBack(audit, nameOf(path), keptBack);
    return undefined;
  }
  const draft = await unsavedElsewhere(path);
  const text = draft?.value ?? (file.ok ? fileText(file.content).text : undefined);
  if (text === undefined) return undefined;
  if (shown && !shown.has(path) && (await staysUnasked(path))) {
    noteKeptBack(audit, nameOf(path), 'unasked');
    return undefined;
  }
  if (text.length < limit) audit?.sent.set(path, text);
  else noteKeptBack(audit, nameOf(path), 'long');
  return text.slice(0, limit);
}

/** Of an open document that may be sent. Nobody takes a part for the whole: neither who reads it nor who writes it anew. */
export function beginningOf(document: OpenDocument, limit: number, audit?: RedactionAudit): string {
  const text = document.read();
  if (text.length > limit) {
    noteKeptBack(audit, nameFor(document), 'long');
    audit?.sent.delete(document.path);
  }
  return text.slice(0, limit);
}

/** Those of the documents whose text may be sent; all but code only if it is among what is `shown`. With an audit, it is read at once. */
export async function sendable(
  documents: readonly OpenDocument[],
  audit?: RedactionAudit,
  shown?: ReadonlySet<string>,
): Promise<OpenDocument[]> {
  const reasons = await Promise.all(documents.map((document) => whyNotSent(document, shown)));
  for (const [at, why] of reasons.entries()) {
    const name = nameFor(documents[at]!);
    if (why) noteKeptBack(audit, name, why);
    // A tab that the prompt names after all.
    else audit?.keptBack.delete(name);
  }
  const open = documents.filter((_, at) => !reasons[at]);
  if (audit) for (const document of open) audit.sent.set(document.path, document.read());
  return open;
}

/** Without `shown` the person has asked for this very text. */
export async function whyNotSent(
  document: OpenDocument,
  shown?: ReadonlySet<string>,
): Promise<KeptBack | undefined> {
  const { isUntitled, path, realPath } = document;
  const byName = whyBlocked(nameFor(document));
  if (byName) return byName;
  if (shown && !shown.has(path) && (await staysUnasked(path))) return 'unasked';
  if (isUntitled) return undefined;
  const isLink = realPath !== '' && !isSamePath(path, realPath);
  // The person has saved it elsewhere themselves.
  if (!isWithin(folder.peek(), path) && !isLink) return undefined;
  // The text on show may come from where a link has led before.
  const answers = await Promise.all(
    [path, ...(isLink ? [realPath] : [])].map((each) => desktopIDE.readForAgent({ path: each })),
  );
  return answers.flatMap((answer) => (answer.ok ? [] : (answer.keptBack ?? 'outside')))[0];
}
