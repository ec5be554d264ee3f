/** The breakpoints of the open folder: set beside the lines, kept, and moved along with their lines. */
import { effect, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { isJsonObject } from '../../../json.ts';
import type { OpenDocument } from '../../editor/page/document.ts';
import { documents } from '../../editor/page/documents.ts';
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { onMoved } from '../../editor/page/events.ts';
import { documentOf, hasModel } from '../../editor/page/models.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { movedPath } from '../../workspace/paths.ts';
import type { Breakpoint } from '../channels.ts';
import { followEdit, followLines } from '../follow-lines.ts';

type Model = Monaco.editor.ITextModel;

/** Lines in ascending order, by the path of their file; never an empty list. */
type BreakpointMap = ReadonlyMap<string, readonly number[]>;

const PREFIX = 'kuv_ide_breakpoints_';
const MOST_IN_FILE = 200;
const MOST = 600;

const byFile = signal<BreakpointMap>(new Map());
export const linesIn = (path: string): readonly number[] => byFile.value.get(path) ?? [];

export const allBreakpoints = (): readonly Breakpoint[] =>
  [...byFile.value].flatMap(([filePath, lines]) => lines.map((line) => ({ filePath, line }))).slice(0, MOST);

export function followBreakpoints(): void {
  folder.subscribe((path) => {
    byFile.value = readBreakpoints(readForFolder(PREFIX, path));
  });
  onMoved(({ from, to }) =>
    keep([...byFile.peek()].map(([path, lines]) => [movedPath(path, from, to) ?? path, lines])),
  );

  whenEditorsExist(({ monaco }) => {
    monaco.editor.getModels().forEach(followTyping);
    monaco.editor.onDidCreateModel(followTyping);
  });
  followOthers();
}

/** Without a look at the whole text, which may be long. */
function followTyping(model: Model): void {
  model.onDidChangeContent(({ changes }) => {
    const path = documentOf(model)?.path ?? '';
    const lines = linesIn(path);
    if (!lines.length) return;
    let moved: readonly number[] = lines;
    for (const change of changes) {
      const { startLineNumber: line, startColumn: column } = change.range;
      // Below others its line may be another by now.
      const head = changes.length === 1 ? model.getLineContent(line).slice(0, column - 1) : '';
      moved = followEdit(moved, change, head);
    }
    if (String(moved) !== String(lines)) keepLines(path, moved);
  });
}

/** What changes in files that no editor has shown yet. */
function followOthers(): void {
  const texts = new WeakMap<OpenDocument, { readonly edits: number; readonly text: string }>();
  effect(() => {
    for (const document of documents.value) {
      const lines = linesIn(document.path);
      if (!lines.length || hasModel(document)) {
        texts.delete(document);
        continue;
      }
      const edits = document.edits.value;
      const known = texts.get(document);
      if (known?.edits === edits) continue;
      const text = document.read();
      texts.set(document, { edits, text });
      const moved = known ? followLines(lines, known.text, text) : lines;
      if (String(moved) !== String(lines)) keepLines(document.path, moved);
    }
  });
}

function readBreakpoints(stored: unknown): BreakpointMap {
  const isLine = (line: number) => Number.isInteger(line) && line > 0;
  const entries = Object.entries(isJsonObject(stored) ? stored : {}).flatMap(([path, lines]) => {
    const sound = Array.isArray(lines) ? lines.map(Number).filter(isLine).slice(0, MOST_IN_FILE) : [];
    return sound.length ? [[path, sound] as const] : [];
  });
  return new Map(entries);
}

function keep(entries: Iterable<readonly [path: string, lines: readonly number[]]>): void {
  byFile.value = new Map([...entries].filter(([, lines]) => lines.length));
  writeForFolder(PREFIX, Object.fromEntries(byFile.peek()));
}

const keepLines = (path: string, lines: readonly number[]) =>
  keep(new Map([...byFile.peek(), [path, lines.toSorted((a, b) => a - b).slice(0, MOST_IN_FILE)]]));

export function toggleBreakpoint({ path, isUntitled }: OpenDocument, line: number): void {
  if (isUntitled) return showStatus('Save the file first: a debugger needs one');
  // It would end a debugger's line.
  if (/[\r\n]/.test(path)) return showStatus('A file with a line break in its name takes no breakpoints');
  const lines = linesIn(path);
  const isSet = lines.includes(line);
  keepLines(path, isSet ? lines.filter((one) => one !== line) : [...lines, line]);
  showStatus(
    isSet
      ? `Breakpoint removed on line ${line}`
      : `Breakpoint set on line ${line} — open Debug panel → Start`,
  );
}
