/** The breakpoints of the open folder: set beside the lines, kept, and moved along with their lines. */
import { effect, signal } from '@preact/signals';
import { isJsonObject } from '../../../json.ts';
import { followLines } from '../../editor/follow-lines.ts';
import type { OpenDocument } from '../../editor/page/document.ts';
import { documentAt, documents } from '../../editor/page/documents.ts';
import { onMoved } from '../../editor/page/events.ts';
import { runtimeOf } from '../../run/runtimes.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { openForFolder } from '../../workspace/page/storage.ts';
import { basename, movedPath } from '../../workspace/paths.ts';
import type { Breakpoint } from '../channels.ts';
import { DEBUGGERS, findDebugger } from '../debuggers.ts';

/** Lines in ascending order, by the path of their file; never an empty list. */
type Breakpoints = Readonly<Record<string, readonly number[]>>;

const PREFIX = 'kuv_ide_breakpoints_';
/** The session keeps them. */
export const PROFILES = 'kuv_ide_debug_profiles_';
const MOST_IN_FILE = 200;
const MOST = 600;
const MOST_TEXTS = 20;

const kept = openForFolder(PREFIX, readBreakpoints);
/** As they stand in the texts of this window: in another one, a file may read otherwise until it is saved. */
const byFile = signal<Breakpoints>({});
export const linesIn = (path: string): readonly number[] => byFile.value[path] ?? [];

/** Where the program stands in a file, and whether somebody has chosen it; known to the session alone. */
export const program = {
  lineIn: (_path: string): number | undefined => undefined,
  isPicked: (): boolean => false,
};

export const allBreakpoints = (): readonly Breakpoint[] =>
  Object.entries(byFile.value)
    .flatMap(([filePath, lines]) => lines.map((line) => ({ filePath, line })))
    .slice(0, MOST);

export function followBreakpoints(): void {
  folder.subscribe(() => void (byFile.value = kept.now.peek()));
  followWindows();
  onMoved(({ from, to }) => {
    const moved = (all: Breakpoints) =>
      Object.fromEntries(Object.entries(all).map(([path, lines]) => [movedPath(path, from, to), lines]));
    byFile.value = moved(byFile.peek());
    kept.change(moved);
  });
  followTexts();
}

/** In a file that is open here too, lines move with its text: then only what is set or removed counts. */
function followWindows(): void {
  let before = kept.now.peek();
  kept.now.subscribe((now) => {
    const own = { ...byFile.peek() };
    for (const path of new Set([...Object.keys(before), ...Object.keys(now)])) {
      const [earlier, later] = [before[path] ?? [], now[path] ?? []];
      const isOpen = documentAt(path) !== undefined;
      const differing = [...earlier, ...later].filter(
        (line) => earlier.includes(line) !== later.includes(line),
      );
      if (!isOpen) own[path] = later;
      else if (differing.length === 1)
        own[path] = withLine(own[path] ?? [], differing[0]!, later.includes(differing[0]!));
    }
    before = now;
    byFile.value = withoutEmpty(own);
  });
}

const withLine = (lines: readonly number[], line: number, isSet: boolean): readonly number[] =>
  [...lines.filter((one) => one !== line), ...(isSet ? [line] : [])].sort((a, b) => a - b);

const withoutEmpty = (all: Breakpoints): Breakpoints =>
  Object.fromEntries(Object.entries(all).filter(([, lines]) => lines.length));

/** Where they stood in the texts that have lost some of their lines since. */
const stood = new WeakMap<OpenDocument, Map<string, readonly number[]>>();

/** Who undoes that, or comes back from another branch, finds them where they were. */
function followText(document: OpenDocument, before: string, after: string): readonly number[] {
  const lines = linesIn(document.path);
  const known = stood.get(document) ?? new Map<string, readonly number[]>();
  const moved = known.get(after) ?? followLines(lines, before, after);
  if (String(followLines(moved, after, before)) !== String(lines))
    stood.set(document, new Map([...known, [before, lines] as const].slice(-MOST_TEXTS)));
  return moved;
}

function followTexts(): void {
  const texts = new WeakMap<OpenDocument, { readonly edits: number; readonly text: string }>();
  effect(() => {
    for (const document of documents.value) {
      const lines = linesIn(document.path);
      const edits = document.edits.value;
      if (!lines.length && !stood.has(document)) {
        texts.delete(document);
        continue;
      }
      const known = texts.get(document);
      if (known?.edits === edits) continue;
      const text = document.read();
      texts.set(document, { edits, text });
      const moved = known ? followText(document, known.text, text) : lines;
      if (String(moved) !== String(lines)) keepLines(document.path, moved);
    }
  });
}

function readBreakpoints(stored: unknown): Breakpoints {
  const isLine = (line: number) => Number.isInteger(line) && line > 0;
  const entries = Object.entries(isJsonObject(stored) ? stored : {}).flatMap(([path, lines]) => {
    const sound = Array.isArray(lines) ? lines.map(Number).filter(isLine).slice(0, MOST_IN_FILE) : [];
    return sound.length ? [[path, sound] as const] : [];
  });
  return Object.fromEntries(entries);
}

function keepLines(path: string, lines: readonly number[]): void {
  const sorted = lines.toSorted((a, b) => a - b).slice(0, MOST_IN_FILE);
  const changed = (all: Breakpoints) => withoutEmpty({ ...all, [path]: sorted });
  byFile.value = changed(byFile.peek());
  kept.change(changed);
}

/** Whether a debugger can stop in it. */
export const hasDebugger = (document: OpenDocument): boolean =>
  findDebugger(runtimeOf(document.path, document.read()) ?? '') !== undefined;

export function toggleBreakpoint(document: OpenDocument, line: number): void {
  const { path, isUntitled } = document;
  if (isUntitled) return showStatus('Save the file first: a debugger needs one');
  const isSet = linesIn(path).includes(line);
  if (!isSet && !hasDebugger(document)) {
    const kinds = DEBUGGERS.map(({ label }) => label.replace(/ \(.*/, ''));
    const known = new Intl.ListFormat('en').format(kinds);
    return showStatus(`No debugger stops in ${basename(path)}: there are some for ${known}`, 5_000);
  }
  stood.delete(document);
  keepLines(path, withLine(linesIn(path), line, !isSet));
  showStatus(
    isSet
      ? `Breakpoint removed on line ${line}`
      : `Breakpoint set on line ${line} — open Debug panel → Start`,
  );
}
