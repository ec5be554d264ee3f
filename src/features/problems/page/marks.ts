/**
 * What the editor marks in the open files: what its own language services find while one types, tags that do not fit
 * together, and what checks of the files on disk have found.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { counted } from '../../../text.ts';
import { followerOf } from '../../editor/follow-lines.ts';
import { documents, type OpenDocument, shownDocuments } from '../../editor/page/documents.ts';
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { documentOf, modelOf } from '../../editor/page/models.ts';
import { showStatus } from '../../status/page/status.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import type { LintDiagnostic } from '../diagnostic.ts';
import { lintHtmlTextLocally } from '../html.ts';

/** Whose marks they are; each owner replaces its own alone. */
const LOCAL_SYNTAX_MARKER_OWNER = 'qav-local-syntax';
const DISK_LINT_MARKER_OWNER = 'qav-disk-lint';

const LOCAL_LINT_AFTER_MS = 280;
const DISK_LINT_AFTER_MS = 450;

export interface Mark extends Omit<LintDiagnostic, 'path'> {
  readonly document: OpenDocument;
}

const found = signal<readonly Mark[]>([]);
/** The errors and warnings, file by file in the order of the tabs, and from top to bottom. */
export const marks: ReadonlySignal<readonly Mark[]> = computed(() =>
  documents.value.flatMap((document) =>
    found.value
      .filter((mark) => mark.document === document)
      .sort((a, b) => a.line - b.line || a.column - b.column),
  ),
);

export function installMarks(): void {
  whenEditorsExist(({ monaco }) => {
    const { editor, MarkerSeverity } = monaco;
    editor.onDidChangeMarkers(() => {
      found.value = editor.getModelMarkers({}).flatMap((marker) => {
        const document = documentOf(editor.getModel(marker.resource));
        const isError = marker.severity === MarkerSeverity.Error;
        if (!document || (!isError && marker.severity !== MarkerSeverity.Warning)) return [];
        return {
          document,
          line: marker.startLineNumber,
          column: marker.startColumn,
          end_line: marker.endLineNumber,
          severity: isError ? 'error' : 'warning',
          message: marker.message,
          source: marker.source || marker.owner,
        };
      });
    });
    const clear = (model: Monaco.editor.ITextModel) => {
      for (const owner of [LOCAL_SYNTAX_MARKER_OWNER, DISK_LINT_MARKER_OWNER]) {
        editor.setModelMarkers(model, owner, []);
      }
    };
    editor.onWillDisposeModel(clear);
    editor.onDidChangeModelLanguage(({ model }) => clear(model));
    effect(() => {
      for (const document of documents.value) {
        void document.edits.value;
        if (isMarkedFromDisk(document.path) && checked.get(document)?.problems.length)
          markLines(monaco, document);
      }
    });

    const follow = (isMeant: (document: OpenDocument) => boolean, afterMs: number, check: Check) =>
      effect(() => {
        // One leaves a file as soon as it is mended and saved.
        const isMarked = (document: OpenDocument) => found.peek().some((mark) => mark.document === document);
        const shown = shownDocuments.value;
        const wanted = documents.value.filter(
          (document) => (shown.includes(document) || isMarked(document)) && isMeant(document),
        );
        for (const { edits } of wanted) void edits.value;
        const timer = setTimeout(() => wanted.length > 0 && void check(monaco, wanted), afterMs);
        return () => clearTimeout(timer);
      });
    follow(isPage, LOCAL_LINT_AFTER_MS, markTags);
    follow(isForDiskCheck, DISK_LINT_AFTER_MS, markFromDisk);
  });
}

type Check = (monaco: typeof Monaco, wanted: readonly OpenDocument[]) => unknown;

/** Components of frameworks pass for HTML in the editor, but have a syntax of their own. */
const isPage = ({ language, name }: OpenDocument): boolean =>
  language === 'html' && !/\.(vue|svelte|astro)$/i.test(name);

function markTags(monaco: typeof Monaco, pages: readonly OpenDocument[]): void {
  for (const page of pages) {
    const model = modelOf(monaco, page);
    const markers = lintHtmlTextLocally(model.getValue()).map(({ start, end, severity, message }) => ({
      ...monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
      severity: severity === 'error' ? monaco.MarkerSeverity.Error : monaco.MarkerSeverity.Warning,
      message,
      source: 'html',
    }));
    monaco.editor.setModelMarkers(model, LOCAL_SYNTAX_MARKER_OWNER, markers);
  }
}

/** What the last check has found, and the text in which it did. */
interface Checked {
  readonly edits: number;
  readonly text: string;
  readonly problems: readonly LintDiagnostic[];
}
const checked = new WeakMap<OpenDocument, Checked>();

/** No language service of the editor knows these: all that is marked there comes from a check of the file on disk. */
export const isMarkedFromDisk = (path: string): boolean => /\.(py|php)$/i.test(path);

/** Once saved, and once a text. */
const isForDiskCheck = (document: OpenDocument): boolean =>
  isMarkedFromDisk(document.path) &&
  !document.isDirty &&
  isWithin(folder.value, document.path) &&
  checked.get(document)?.edits !== document.edits.value;

const lint = newest((signal, paths: readonly string[]) => desktopIDE.lintFiles({ paths }, signal));

async function markFromDisk(monaco: typeof Monaco, wanted: readonly OpenDocument[]): Promise<void> {
  const asked = wanted.map((document) => ({
    document,
    path: relativePath(folder.peek(), document.path),
    edits: document.edits.peek(),
    text: document.read(),
  }));
  const answer = await lint(asked.map(({ path }) => path));
  if (!answer) return;
  const { ok, diagnostics = [] } = answer;
  for (const { document, path, edits, text } of asked) {
    const problems = diagnostics.filter((each) => each.path === path);
    checked.set(document, { edits: ok ? edits : -1, text, problems });
    if (documents.peek().includes(document)) markLines(monaco, document);
  }
  // Of a file that one has left meanwhile there is nothing to see.
  const shown = asked.filter(({ document }) => shownDocuments.peek().includes(document));
  const { length } = diagnostics.filter((each) => shown.some(({ path }) => path === each.path));
  if (length) showStatus(`Syntax check: ${counted(length, 'issue')} (see editor squiggles)`);
}

function wholeLine(model: Monaco.editor.ITextModel, line: number): Monaco.IRange {
  const lineNumber = Math.min(line, model.getLineCount());
  return {
    startLineNumber: lineNumber,
    startColumn: model.getLineFirstNonWhitespaceColumn(lineNumber) || 1,
    endLineNumber: lineNumber,
    endColumn: model.getLineMaxColumn(lineNumber),
  };
}

/** Until the file is saved and checked again, its marks stay on their lines while one types above them. */
function markLines(monaco: typeof Monaco, document: OpenDocument): void {
  const { text, problems } = checked.get(document)!;
  const model = modelOf(monaco, document);
  const follow = followerOf(text, document.read());
  const markers = problems.map(({ line, message, source }) => ({
    ...wholeLine(model, follow(line) ?? line),
    severity: monaco.MarkerSeverity.Error,
    message,
    source,
  }));
  monaco.editor.setModelMarkers(model, DISK_LINT_MARKER_OWNER, markers);
}

const MOST_PROBLEMS = 80;

/** What is marked in these documents, as the agent is told it. */
export function collectWorkspaceLintDiagnostics(among: readonly OpenDocument[]): LintDiagnostic[] {
  const rows = new Map<string, LintDiagnostic>();
  for (const { document, ...mark } of marks.peek()) {
    if (!among.includes(document)) continue;
    const path = relativePath(folder.peek(), document.path);
    const row = { path, ...mark, message: mark.message.slice(0, 400) };
    const key = `${path}:${row.line}:${row.message}`;
    if (!rows.has(key)) rows.set(key, row);
  }
  return [...rows.values()].slice(0, MOST_PROBLEMS);
}
