/** Offers the words of the open files of the folder while the user types. */

import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import { collectWords, typedPrefix } from '../words.ts';
import { documents } from './documents.ts';
import { whenEditorsExist } from './editors.ts';
import { textKindAt } from './scripts.ts';

const LANGUAGES = [
  'javascript typescript php python go java cpp c json html css scss less yaml sql markdown plaintext kotlin',
  'swift rust csharp ruby dart shell dockerfile graphql xml',
].flatMap((ids) => ids.split(' '));
const MOST_FILES = 150;
const MOST_WORDS = 500;
const MOST_OFFERED = 80;
/** Longer texts are left out: to read them at every key would hold up the typing. */
const LONG_TEXT = 200_000;

export function installWordCompletion(): void {
  whenEditorsExist(({ monaco }) => {
    monaco.languages.registerCompletionItemProvider(LANGUAGES, {
      async provideCompletionItems(model, position) {
        const { lineNumber, column } = position;
        if ((await textKindAt(model, position)) === 'sentence') return { suggestions: [] };
        const prefix = typedPrefix(model.getLineContent(lineNumber).slice(0, column - 1));
        // behind "12a" or "€" it would not take their place
        if (!prefix && model.getWordUntilPosition(position).word) return { suggestions: [] };
        const range = new monaco.Range(lineNumber, column - prefix.length, lineNumber, column);
        // offered itself, the word being typed would swallow the Enter behind it
        const typed = model.getWordAtPosition({ lineNumber, column })?.word;
        const words = collectWorkspaceWords().filter(
          (word) => word !== typed && word.toLowerCase().startsWith(prefix),
        );
        const { Text } = monaco.languages.CompletionItemKind;
        return {
          suggestions: words
            .slice(0, MOST_OFFERED)
            .map((word) => ({ label: word, insertText: word, kind: Text, range })),
        };
      },
    });
  });
}

/** In ms. Who types goes through many words while no new one is written. */
const FRESH = 1000;
let known: { readonly words: readonly string[]; readonly until: number } | undefined;

function collectWorkspaceWords(): readonly string[] {
  if (!known || performance.now() > known.until) {
    known = { words: readWords(), until: performance.now() + FRESH };
  }
  return known.words;
}

function readWords(): string[] {
  const texts = documents
    .peek()
    .filter(({ path, length }) => length <= LONG_TEXT && isWithin(folder.peek(), path))
    .slice(0, MOST_FILES)
    .map((document) => document.read());
  return collectWords(texts, MOST_WORDS);
}
