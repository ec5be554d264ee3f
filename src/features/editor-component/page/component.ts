/**
 * The editor component with the languages that the workbench knows. It is large: only `editors.ts` loads it,
 * after the first paint. Its language services bring all its features with them.
 */
/// <reference path="./untyped.d.ts" />
import EditorWorker from 'monaco-editor/editor/editor.worker.js?worker';
import * as monaco from 'monaco-editor/editor.js';
import 'monaco-editor/features/register.all.js';
import { conf as html } from 'monaco-editor/languages/definitions/html/html.js';
import { conf as markdown } from 'monaco-editor/languages/definitions/markdown/markdown.js';
import { conf as python } from 'monaco-editor/languages/definitions/python/python.js';
import { conf as ruby } from 'monaco-editor/languages/definitions/ruby/ruby.js';
import { conf as rust } from 'monaco-editor/languages/definitions/rust/rust.js';
import 'monaco-editor/languages/definitions/register.all.js';
import { cssDefaults, lessDefaults, scssDefaults } from 'monaco-editor/languages/features/css/register.js';
import { htmlDefaults } from 'monaco-editor/languages/features/html/register.js';
import 'monaco-editor/languages/features/json/register.js';
import { createTokenizationSupport } from 'monaco-editor/languages/features/json/tokenization.js';
import {
  JsxEmit,
  javascriptDefaults,
  ModuleKind,
  ModuleResolutionKind,
  ScriptTarget,
  typescriptDefaults,
} from 'monaco-editor/languages/features/typescript/register.js';
import { colourCalls } from './calls.ts';
import CssWorker from './css.worker.ts?worker';
import HtmlWorker from './html.worker.ts?worker';
import JsonWorker from './json.worker.ts?worker';
import TypeScriptWorker from './typescript.worker.ts?worker';

export { monaco };

const WORKERS: Readonly<Record<string, new (options?: { name?: string }) => Worker>> = {
  css: CssWorker,
  scss: CssWorker,
  less: CssWorker,
  html: HtmlWorker,
  json: JsonWorker,
  javascript: TypeScriptWorker,
  typescript: TypeScriptWorker,
};

self.MonacoEnvironment = {
  getWorker(_, label) {
    try {
      return new (WORKERS[label] ?? EditorWorker)({ name: label });
    } catch (error) {
      console.warn('Editor worker create failed; editor continues without workers:', error);
      throw error;
    }
  },
};

colourCalls();
// It has its colours also where no such file is open, as in a difference.
monaco.languages.setTokensProvider('json', createTokenizationSupport(true));

// The component does not know how one takes a line out of these, and of most not their colours either.
for (const id of ['cmake', 'dockerfile', 'makefile']) {
  monaco.languages.register({ id });
  monaco.languages.setLanguageConfiguration(id, { comments: { lineComment: '#' } });
}

// Enter leaves these signs of a comment out to see how far in its line stands, and the blank behind them stays.
html.brackets.shift();
// What stands within quotes ends no tag, as in `<a href="/">`.
const TAG = `(?:"[^"]*"|'[^']*'|[^"'/>])*>`;
for (const rule of html.onEnterRules) {
  rule.beforeText = new RegExp(rule.beforeText.source.replace(String.raw`[^/>]*(?!\/)>`, TAG), 'i');
}

// Who types a star over words there wants them bold.
markdown.surroundingPairs = ['()', '[]', '{}', '<>', '""', "''", '``', '**', '__', '~~'].map(
  ([open, close]) => ({ open, close }),
);

// These end their block: what one writes next stands outside. Behind an open bracket or text they go on.
python.onEnterRules.push({
  beforeText:
    /^\s*(?:(?:return|raise)\b(?!.*(?:[([{,\\]|"{3}|'{3})\s*$).*|(?:pass|break|continue)\s*(?:#.*)?)$/,
  afterText: /^\s*$/,
  action: { indentAction: monaco.languages.IndentAction.Outdent },
});

/** Of `def total = price * count`: a method in one line has no end that would lead back. */
const IN_ONE_LINE = String.raw`\s+[^\s(]+(?:\s*\((?:[^()]|\([^()]*\))*\)\s*|\s+)=\s`;
// The component's own rule knows no braces in such a line, as of `def total(options = {})`.
ruby.indentationRules.increaseIndentPattern = new RegExp(
  String.raw`^\s*(?:(?:(?:private|protected)\s+)?def\b(?!${IN_ONE_LINE})` +
    String.raw`|(?:begin|class|else|elsif|ensure|for|if|module|rescue|unless|until|when|while|case)\b` +
    String.raw`|(?:[^#]|#(?=[\w@{]))*\s(?:do|(?:=|\|\|=?)\s*(?:begin|case|if|unless))\b)` +
    String.raw`(?:[^#{;"']|\{[^{}]*\}|"[^"]*"|'[^']*')*(?:#.*)?$`,
);

// Behind a single quote, which closes none there as names of lifetimes have one: of '(' the second bracket would stay.
for (const sign of '([{"') rust.autoClosingPairs.push({ open: `'${sign}`, close: '' });

for (const service of [javascriptDefaults, typescriptDefaults]) {
  service.setEagerModelSync(true);
  service.setModeConfiguration({
    ...service.modeConfiguration,
    // Those are found by `imports.ts`.
    definitions: false,
    references: false,
    // It has none to show, but would look for them after each key.
    inlayHints: false,
  });
  service.setCompilerOptions({
    ...service.getCompilerOptions(),
    target: ScriptTarget.ESNext,
    module: ModuleKind.ESNext,
    moduleResolution: ModuleResolutionKind.NodeJs,
    // Either may import the other.
    allowJs: true,
    /** What a script without an ending is written in. */
    plain: service === javascriptDefaults ? 'js' : 'ts',
    jsx: JsxEmit.Preserve,
    experimentalDecorators: true,
    // Many a project runs its files as they are.
    allowImportingTsExtensions: true,
    noEmit: true,
  });
}

/** The files whose model has the address of an earlier place: by that, the one of their own in a list of one. */
export function placeFiles(places: Readonly<Record<string, [string]>>): void {
  for (const service of [javascriptDefaults, typescriptDefaults]) {
    service.setCompilerOptions({ ...service.getCompilerOptions(), places });
  }
}

/** The service's own list of properties is older than the engine, which knows them all. */
const properties = Object.keys(document.body.style)
  .map((name) => ({ name: name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`) }))
  .filter(({ name }) => CSS.supports(name, 'initial'));
for (const service of [cssDefaults, scssDefaults, lessDefaults]) {
  const data = {
    useDefaultDataProvider: true,
    dataProviders: { engine: { version: 1.1 as const, properties } },
  };
  // Git and npm end a file with a line end. The component's own formatters take it away.
  const format = { ...service.options.format, insertFinalNewline: true };
  service.setOptions({ ...service.options, data, format });
}

type HtmlFormat = NonNullable<typeof htmlDefaults.options.format>;
htmlDefaults.setOptions({
  ...htmlDefaults.options,
  format: {
    ...(htmlDefaults.options.format as HtmlFormat),
    wrapLineLength: 120,
    unformatted: 'wbr',
    endWithNewline: true,
  },
});
