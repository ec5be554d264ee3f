/**
 * What the editor marks in the open files: what its own language services find while one types, tags that do not fit
 * together, and what checks of the files on disk have found.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import type * as Monaco from 'monaco-editor/editor.js';
import { activeDocument, documents, type OpenDocument, splitDocument } from '../../editor/page/documents.ts';
import { whenEditorsExist } from '../../editor/page/editors.ts';
import { documentOf, modelOf } from '../../editor/page/models.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import type { LintDiagnostic } from '../diagnostic.ts';
import { lintHtmlTextLocally } from '../html.ts';

/** Whose marks they are; each owner replaces its own alone. */
const LOCAL_SYNTAX_MARKER_OWNER = 'qav-local-syntax';
const DISK_LINT_MARKER_OWNER = 'qav-disk-lint';

const LOCAL_LINT_AFTER_MS = 280;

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

const shownDocuments = computed(() =>
  [...new Set([activeDocument.value, splitDocument.value])].filter((document) => document !== undefined),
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
      const pages = shownDocuments.value.filter(isPage);
      for (const { edits } of pages) void edits.value;
      const timer = setTimeout(() => {
        for (const page of pages) markTags(monaco, page);
      }, LOCAL_LINT_AFTER_MS);
      return () => clearTimeout(timer);
    });
  });
}

/** Components of frameworks pass for HTML in the editor, but have a syntax of their own. */
const isPage = ({ language, name }: OpenDocument): boolean =>
  language === 'html' && !/\.(vue|svelte|astro)$/i.test(name);

function markTags(monaco: typeof Monaco, document: OpenDocument): void {
  if (!documents.peek().includes(document)) return;
  const model = modelOf(monaco, document);
  const { Error: error, Warning: warning } = monaco.MarkerSeverity;
  const markers = lintHtmlTextLocally(model.getValue()).map(({ start, end, severity, message }) => {
    const from = model.getPositionAt(start);
    const to = model.getPositionAt(end);
    return {
      severity: severity === 'error' ? error : warning,
      message,
      source: 'html',
      startLineNumber: from.lineNumber,
      startColumn: from.column,
      endLineNumber: to.lineNumber,
      endColumn: to.column,
    };
  });
  monaco.editor.setModelMarkers(model, LOCAL_SYNTAX_MARKER_OWNER, markers);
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
