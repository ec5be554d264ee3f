/**
 * Who has started a program with a key types on in their text until it asks. An answer that comes before the question lands there, and
 * reads like any other text: only a click can say that it was one.
 */
import { currentDocument, documentsUnder } from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';

export interface TypedSince {
  /** In one piece; else empty, as after anything longer than an answer. */
  text(): string;
  /** The file that it stands in. */
  name(): string;
  takeOut(): void;
}

const MOST_TYPED = 100;

/** What comes into the text in front from now on, or has since the files of the folder were saved. */
export function typedSince(areSaved: boolean): TypedSince {
  const document = currentDocument.peek();
  const isSaved = areSaved && documentsUnder(folder.peek()).some((one) => one === document);
  const before = (isSaved ? document?.savedText : document?.read()) ?? '';
  return {
    text() {
      void document?.edits.value;
      const length = (document?.length ?? 0) - before.length;
      if (!document || length <= 0 || length > MOST_TYPED) return '';
      const now = document.read();
      let start = 0;
      while (start < before.length && now[start] === before[start]) start++;
      if (now.slice(start + length) !== before.slice(start)) return '';
      // The editor begins the next line like the last one.
      return now.slice(start, start + length).replace(/\n[ \t]+$/, '\n');
    },
    name: () => document?.name ?? '',
    takeOut: () => document?.replace(before),
  };
}
