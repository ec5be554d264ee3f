/** Checks JSON: strictly, but for the files in which their readers allow comments. It fetches no schemas. */
import 'monaco-editor/languages/features/json/json.worker.js';
import { JSONWorker } from 'monaco-editor/languages/features/json/jsonWorker.js';
import { allowsComments } from '../json-comments.ts';
import { outermost } from '../outermost.ts';

const { doValidation, findDocumentSymbols, format } = JSONWorker.prototype;
JSONWorker.prototype.doValidation = function (address: string): Promise<unknown[]> {
  const level = allowsComments(decodeURIComponent(address)) ? 'ignore' : 'error';
  const settings = { schemaRequest: 'ignore', comments: level, trailingCommas: level };
  return doValidation.call(Object.assign(Object.create(this), { _languageSettings: settings }), address);
};

JSONWorker.prototype.findDocumentSymbols = async function (address: string): Promise<unknown[]> {
  return outermost(await findDocumentSymbols.call(this, address), 'children');
};

interface Step {
  readonly range: { readonly start: object; readonly end: object };
  readonly newText: string;
}

/** So many of them would keep the page for a minute: it gets them in one. */
const MANY_STEPS = 10_000;

JSONWorker.prototype.format = async function (
  address: string,
  range: unknown,
  options: object,
): Promise<readonly Step[]> {
  // As npm ends its files.
  const how = { ...options, insertFinalNewline: !range };
  const steps: readonly Step[] = await format.call(this, address, range, how);
  if (steps.length < MANY_STEPS) return steps;
  const document = this._getTextDocument(address);
  const text: string = document.getText();
  let done = 0;
  const parts = steps.map(({ range, newText }) => {
    const kept = text.slice(done, document.offsetAt(range.start));
    done = document.offsetAt(range.end);
    return kept + newText;
  });
  const whole = { start: document.positionAt(0), end: document.positionAt(text.length) };
  return [{ range: whole, newText: parts.join('') + text.slice(done) }];
};
