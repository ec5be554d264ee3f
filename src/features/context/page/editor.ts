/** What the agent is shown of the editor: open files and the selection. */

import { escapePattern } from '../../../text.ts';
import {
  currentDocument,
  documentAt,
  documents,
  type OpenDocument,
  shownDocuments,
} from '../../editor/page/documents.ts';
import { resolveFocusedMonacoEditor } from '../../editor/page/editors.ts';
import { documentOf } from '../../editor/page/models.ts';
import type { CodeEditor } from '../../editor-component/page/parts.ts';
import { scrubPart } from '../../secrets/texts.ts';
import { detectLanguage } from '../../workspace/language.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';
import type { RedactionAudit } from '../redact.ts';
import { fileOver } from './asked.ts';
import type { Draft } from './draft.ts';
import { fateOf, textToSend } from './sendable.ts';

const MOST_OPEN_FILES = 8;
const MOST_OF_OPEN_FILE = 50_000;
const MOST_OF_ACTIVE_FILE = 100_000;
const MOST_OF_SELECTION = 20_000;
/** What is hidden in it makes it shorter. */
const MOST_JUDGED = 5 * MOST_OF_SELECTION;
const MOST_RANGES = 6;
/** So much of a long file goes along before and behind a place, in characters. */
const AROUND = 10_000;
const MOST_PARTS = 3;
/** A word of the prompt that may be one of a file, without the sentence around it. */
const NAME = /[#.]?[\p{L}\p{N}_$][\p{L}\p{N}_$.-]{2,}(?<![.-])/gu;

const nameOf = ({ path }: OpenDocument): string => relativePath(folder.peek(), path);

/** What the person has opened since they asked, while the agent was at work, they have not shown it. */
export async function addEditor({ order, context, run: { audit } }: Draft): Promise<void> {
  const open = documents.peek().slice(0, MOST_OPEN_FILES);
  const texts = await Promise.all(open.map(({ path }) => textToSend(path, MOST_OF_OPEN_FILE, audit)));
  for (const [at, document] of open.entries()) {
    const content = texts[at];
    if (content !== undefined) context.files.push({ path: nameOf(document), content });
  }
  // "Proofread this" beside a difference means that.
  const active = fileOver() || (currentDocument.peek()?.path ?? '');
  const content = active ? await textToSend(active, MOST_OF_ACTIVE_FILE, audit) : undefined;
  const language = documentAt(active)?.language ?? detectLanguage(basename(active), content);
  context.active_file =
    content === undefined ? null : { path: relativePath(folder.peek(), active), content, language };
  const editor = resolveFocusedMonacoEditor();
  context.current_selection = editor ? await selectionIn(editor, audit) : null;
  const ranges = editor?.getVisibleRanges().slice(0, MOST_RANGES) ?? [];
  context.visible_ranges = ranges.length
    ? ranges.map((range) => ({
        start_line: range.startLineNumber,
        end_line: range.endLineNumber,
        start_col: range.startColumn,
        end_col: range.endColumn,
      }))
    : null;
  if (!content || !editor) return;
  const parts = await partsBehind(editor, order, audit);
  if (parts.length) context.rag_chunks = parts;
}

/**
 * Of a long file that one has scrolled on in, also what stands around the lines in view: "here" means those. And where the prompt has
 * a word that stands only behind what goes along by itself, the lines around it: ".box-700" means a rule far down.
 */
async function partsBehind(editor: CodeEditor, order: string, audit: RedactionAudit): Promise<object[]> {
  const model = editor.getModel();
  const document = documentOf(model);
  const inView = editor.getVisibleRanges().at(-1);
  if (!model || !document || !inView || (await fateOf(document.path, audit)).why) return [];
  const text = model.getValue();
  const places = [{ kind: 'lines in view', at: model.getOffsetAt(inView.getEndPosition()) }];
  for (const word of new Set(order.match(NAME))) {
    const at = text.search(new RegExp(`${escapePattern(word)}(?![\\w-])`));
    places.push({ kind: `lines around "${word}"`, at });
  }
  const behind = places.filter(({ at }) => at > MOST_OF_ACTIVE_FILE).slice(0, MOST_PARTS);
  return behind.map(({ kind, at }) => {
    const [from, to] = [at - AROUND, Math.min(at + AROUND, text.length)];
    return {
      path: nameOf(document),
      kind,
      start_line: model.getPositionAt(from).lineNumber,
      end_line: model.getPositionAt(to).lineNumber,
      content: scrubPart(text, from, to, audit),
    };
  });
}

/** Null without a file, and in a file whose text never leaves the machine. */
async function selectionIn(editor: CodeEditor, audit: RedactionAudit) {
  const model = editor.getModel();
  const selection = editor.getSelection();
  const document = documentOf(model);
  if (!model || !selection || !document || (await fateOf(document.path, audit)).why) return null;
  const [from, to] = [selection.getStartPosition(), selection.getEndPosition()].map((place) =>
    model.getOffsetAt(place),
  ) as [number, number];
  return {
    start_line: selection.startLineNumber,
    start_col: selection.startColumn,
    end_line: selection.endLineNumber,
    end_col: selection.endColumn,
    // A double click may have chosen a password alone.
    text: scrubPart(model.getValue(), from, Math.min(to, from + MOST_JUDGED)).slice(0, MOST_OF_SELECTION),
  };
}

/** The selection that the prompt speaks of: where the person works, also in the split editor. */
export async function addMentionedSelection({ context, run }: Draft): Promise<void> {
  const editor = resolveFocusedMonacoEditor();
  const selection = editor && (await selectionIn(editor, run.audit));
  if (selection?.text.trim()) context.current_selection = { ...selection, mentioned: true };
  else context.selection_mention_note = 'User mentioned @selection but no text is selected in the editor.';
}

/** The documents in view first, then the other tabs. */
export const documentsInView = (): OpenDocument[] => {
  const all = [currentDocument.peek(), ...shownDocuments.peek(), ...documents.peek()];
  return [...new Set(all)].filter((document) => document !== undefined);
};
