/** Finds where the links of a page lead: beside the page, not at the root of the disk. */
import 'monaco-editor/languages/features/html/html.worker.js';
import { HTMLWorker } from 'monaco-editor/languages/features/html/htmlWorker.js';

/** Where its server has the address "/shop.css" from, or "{{ url }}" in a template, nobody knows here: that is no link. */
const resolveReference = (reference: string, base: string): string =>
  !/^\/|[{<]/.test(reference) && URL.canParse(reference, base) ? new URL(reference, base).href : '';

HTMLWorker.prototype.findDocumentLinks = async function (address: string): Promise<unknown[]> {
  const document = this._getTextDocument(address);
  return document ? this._languageService.findDocumentLinks(document, { resolveReference }) : [];
};
