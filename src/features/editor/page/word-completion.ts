/** Offers the words of the open files of the folder while the user types. */

import type { Tree } from '../../workspace/listing.ts';
import { latestTree } from '../../workspace/page/tree.ts';
import { dirname } from '../../workspace/paths.ts';
import { collectWords, typedPrefix } from '../words.ts';
import type { OpenDocument } from './document.ts';
import { documents } from './documents.ts';
import { whenEditorsExist } from './editors.ts';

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
      provideCompletionItems(model, { lineNumber, column }) {
        const prefix = typedPrefix(model.getLineContent(lineNumber).slice(0, column - 1));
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

function collectWorkspaceWords(limit = MOST_WORDS): string[] {
  const texts = openFilesOf(latestTree.peek() ?? [])
    .filter(({ length }) => length <= LONG_TEXT)
    .slice(0, MOST_FILES)
    .map((document) => document.read());
  return collectWords(texts, limit);
}

/** In the order of the tree, which can be large: only folders with an open file are looked into. */
function openFilesOf(tree: Tree): OpenDocument[] {
  const files = new Map(documents.peek().map((document) => [document.path, document]));
  const folders = new Set<string>();
  for (const path of files.keys()) {
    for (let above = dirname(path); !folders.has(above); above = dirname(above)) folders.add(above);
  }
  const walk = (nodes: Tree): OpenDocument[] =>
    nodes.flatMap(({ fullPath, isDirectory, children = [] }) => {
      if (isDirectory) return folders.has(fullPath) ? walk(children) : [];
      return files.get(fullPath) ?? [];
    });
  return walk(tree);
}
