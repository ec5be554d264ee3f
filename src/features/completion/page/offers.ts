/** Offers starters and common words while one types. Neither needs the network. */
import { languages, Range } from 'monaco-editor/editor.js';
import { textKindAt } from '../../editor-component/page/scripts.ts';
import { KEYWORD_PACKS, PACKS } from './packs.ts';

type Item = Omit<languages.CompletionItem, 'range'>;

const MOST_SNIPPETS = 40;
const MOST_KEYWORDS = 30;

/** Languages in which a tag is begun with "<". */
const WITH_TAGS = ['html', 'xml'];
/** Languages in which one mostly writes sentences: a word in one of them is no call for a starter. */
const OF_SENTENCES = ['html', 'markdown'];
/** Here one names a value, and a starter is a statement of its own. */
const BEFORE_VALUE = /(?:[=(,?&|+[]|\breturn)\s*$/;
/** Of what stands before the cursor: to look through a line of megabytes would keep the page for good. */
const MOST_BEFORE = 200;

/** What begins something in JavaScript does so in TypeScript, too. */
function startersOf(id: string) {
  const own = PACKS.get(id)!;
  const others = id === 'typescript' ? PACKS.get('javascript')! : [];
  return [...own, ...others.filter((other) => !own.some(({ prefix }) => prefix === other.prefix))];
}

/** Each takes the place of what its pattern finds at the end of the line up to the cursor. */
const OFFERS: readonly (readonly [RegExp, (typed: string, before: string, id: string) => Item[]])[] = [
  [/[a-z_#.<][\w.<!-]*$/i, starters],
  [/[a-z_.-][\w.-]*$/i, keywords],
];

export function registerOffers(): void {
  for (const id of PACKS.keys()) {
    languages.registerCompletionItemProvider(id, {
      // Letters would be the wrong choice here: at those, only the providers that name them are asked.
      triggerCharacters: WITH_TAGS.includes(id) ? ['<'] : [],
      async provideCompletionItems(model, position) {
        const { lineNumber, column } = position;
        if ((await textKindAt(model, position)) !== 'code' && id !== 'html') return { suggestions: [] };
        const start = Math.max(1, column - MOST_BEFORE);
        const line = model.getValueInRange(new Range(lineNumber, start, lineNumber, column));
        const suggestions = OFFERS.flatMap(([typed, itemsFor]) => {
          const word = typed.exec(line)?.[0] ?? '';
          // "Spaß" ends in no such word, and "Größe" in a part of one.
          if (model.getWordUntilPosition(position).word.length > word.length) return [];
          const range = new Range(lineNumber, column - word.length, lineNumber, column);
          const before = line.slice(0, line.length - word.length);
          return itemsFor(word, before, id).map((item) => ({ ...item, range }));
        });
        return { suggestions };
      },
    });
  }
}

function starters(typed: string, before: string, id: string): Item[] {
  const isTag = typed.startsWith('<');
  if (isTag ? !WITH_TAGS.includes(id) : OF_SENTENCES.includes(id) && typed && before.trim()) return [];
  if (/^(java|type)script$/.test(id) && BEFORE_VALUE.test(before)) return [];
  const wanted = typed.slice(isTag ? 1 : 0).toLowerCase();
  return startersOf(id)
    .filter(({ prefix }) => prefix.toLowerCase().startsWith(wanted))
    .slice(0, MOST_SNIPPETS)
    .map(({ prefix, label, detail, body }) => ({
      label: { label: prefix, description: label },
      kind: languages.CompletionItemKind.Snippet,
      detail,
      documentation: detail,
      insertText: body,
      insertTextRules: languages.CompletionItemInsertTextRule.InsertAsSnippet,
      filterText: isTag ? `<${prefix}` : prefix,
      sortText: `0_${prefix}`,
    }));
}

function keywords(typed: string, _: string, id: string): Item[] {
  return (KEYWORD_PACKS.get(id) ?? [])
    .filter((word) => word.toLowerCase().includes(typed.toLowerCase()))
    .slice(0, MOST_KEYWORDS)
    .map((word) => ({
      label: word,
      kind: languages.CompletionItemKind.Property,
      detail: 'QAV keyword',
      insertText: word,
      sortText: `1_${word}`,
    }));
}
