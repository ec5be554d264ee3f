/** Offers the words of the open files of the folder while the user types. */
import type * as Monaco from 'monaco-editor/editor.js';
import { WITH_SERVICES } from '../../editor-component/page/options.ts';
import { isSentenceInJson, textKindAt } from '../../editor-component/page/scripts.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin } from '../../workspace/paths.ts';
import { collectWords, typedPrefix } from '../words.ts';
import { documents } from './documents.ts';

const LANGUAGES = [
  'javascript typescript php python go java cpp c json html css scss less yaml sql markdown plaintext kotlin',
  'swift rust csharp ruby dart shell dockerfile graphql xml',
].flatMap((ids) => ids.split(' '));
const MOST_FILES = 150;
const MOST_WORDS = 500;
const MOST_OFFERED = 80;
/** Longer texts are left out: to read them at every key would hold up the typing. */
const LONG_TEXT = 200_000;

export function offerWords(monaco: typeof Monaco): void {
  monaco.languages.registerCompletionItemProvider(LANGUAGES, {
    async provideCompletionItems(model, position, _, token) {
      const { lineNumber, column } = position;
      if ((await textKindAt(model, position)) === 'sentence') return { suggestions: [] };
      const prefix = typedPrefix(model.getLineContent(lineNumber).slice(0, column - 1));
      // behind "12a" or "€" it would not take their place
      if (!prefix && model.getWordUntilPosition(position).word) return { suggestions: [] };
      const range = new monaco.Range(lineNumber, column - prefix.length, lineNumber, column);
      // offered itself, the word being typed would swallow the Enter behind it
      const typed = model.getWordAtPosition({ lineNumber, column })?.word.toLowerCase();
      // before the others answer: by then one has typed on, and more of that word would stand among these
      const all = collectWorkspaceWords();
      const named = await namesOfOthers(token);
      const words = all.filter((word) => {
        const small = word.toLowerCase();
        return small !== typed && !named.has(word) && small.startsWith(prefix);
      });
      const { Text } = monaco.languages.CompletionItemKind;
      return {
        // Asked again at each letter: a list that stayed when the word is whole would take the arrows.
        incomplete: !WITH_SERVICES.has(model.getLanguageId()),
        suggestions: words
          .slice(0, MOST_OFFERED)
          .map((word) => ({ label: word, insertText: word, kind: Text, range })),
      };
    },
  });
  hearOthers(monaco.languages);
}

/** What the others answer, by the token that all get who are asked at once. */
const answers = new WeakMap<
  Monaco.CancellationToken,
  Monaco.languages.ProviderResult<Monaco.languages.CompletionList>[]
>();

/** Whoever registers from now on is heard, as the language services do with the first file of theirs. */
function hearOthers(languages: typeof Monaco.languages): void {
  const register = languages.registerCompletionItemProvider;
  const registerCompletionItemProvider: typeof register = (selector, provider) => {
    const ask = askInTime(provider.provideCompletionItems.bind(provider));
    provider.provideCompletionItems = (model, position, context, token) => {
      const answer = isSentenceInJson(model, position) ? null : ask(model, position, context, token);
      answers.set(token, [...(answers.get(token) ?? []), answer]);
      return answer;
    };
    return register(selector, provider);
  };
  Object.assign(languages, { registerCompletionItemProvider });
}

type Ask = Monaco.languages.CompletionItemProvider['provideCompletionItems'];

/**
 * A service that begins late reads what was typed meanwhile, too, and takes that for text behind the cursor: the editor would take
 * away as much of what stands there.
 */
const askInTime =
  (ask: Ask): Ask =>
  async (model, position, ...rest) => {
    const version = model.getVersionId();
    const end = model.getWordAtPosition(position)?.endColumn ?? position.column;
    const list = await ask(model, position, ...rest);
    if (model.getVersionId() === version) return list;
    for (const item of list?.suggestions ?? []) {
      const { range } = item;
      if ('endColumn' in range) item.range = { ...range, endColumn: Math.min(range.endColumn, end) };
    }
    return list;
  };

/** Of those that the list shows: while one types on in a word, the others are not asked again. */
let named: ReadonlySet<string> = new Set();

/** Whoever knows what a name stands for lists it alone. */
async function namesOfOthers(token: Monaco.CancellationToken): Promise<ReadonlySet<string>> {
  const asked = answers.get(token);
  if (!asked) return named;
  const lists = await Promise.allSettled(asked);
  const items = lists.flatMap((list) => (list.status === 'fulfilled' && list.value?.suggestions) || []);
  named = new Set(items.map(({ label }) => (typeof label === 'string' ? label : label.label)));
  return named;
}

/** In ms. Who types goes through many words while no new one is written. */
const FRESH = 1000;
let known: { readonly words: readonly string[]; readonly of: unknown; readonly until: number } | undefined;

function collectWorkspaceWords(): readonly string[] {
  // Who opens a file types on in it at once.
  if (known?.of !== documents.peek() || performance.now() > known.until) {
    known = { words: readWords(), of: documents.peek(), until: performance.now() + FRESH };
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
