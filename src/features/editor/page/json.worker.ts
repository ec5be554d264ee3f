/** Checks JSON: strictly, but for the files in which their readers allow comments. It fetches no schemas. */
import 'monaco-editor/languages/features/json/json.worker.js';
// @ts-expect-error the component brings no types for its workers
import { JSONWorker } from 'monaco-editor/languages/features/json/jsonWorker.js';
import { allowsComments } from '../json-comments.ts';
import { outermost } from '../outermost.ts';

const { doValidation, findDocumentSymbols } = JSONWorker.prototype;
JSONWorker.prototype.doValidation = function (address: string): Promise<unknown[]> {
  const level = allowsComments(decodeURIComponent(address)) ? 'ignore' : 'error';
  const settings = { schemaRequest: 'ignore', comments: level, trailingCommas: level };
  return doValidation.call(Object.assign(Object.create(this), { _languageSettings: settings }), address);
};

JSONWorker.prototype.findDocumentSymbols = async function (address: string): Promise<unknown[]> {
  return outermost(await findDocumentSymbols.call(this, address), 'children');
};
