/**
 * Names of functions have a colour of their own where they are called and declared: what the component knows of languages leaves
 * them in that of the text. To be loaded before the languages.
 */
import { languages } from 'monaco-editor/editor.js';

interface Language {
  readonly tokenizer: Readonly<Record<string, readonly Rule[]>>;
}
/** What a word looks like, and what it is; others refer to further rules. */
type Rule =
  readonly [RegExp, ({ readonly cases?: Readonly<Record<string, unknown>> } | readonly string[])?] | object;

const { registerTokensProviderFactory: register } = languages;
Object.assign(languages, {
  registerTokensProviderFactory: (id: string, { create }: { create(): Promise<Language> }) =>
    register(id, { create: async () => withCalls(await create()) as languages.IMonarchLanguage }),
});

const withCalls = (language: Language): object => ({
  ...language,
  tokenizer: Object.fromEntries(
    Object.entries(language.tokenizer).map(([state, rules]) => [state, rules.flatMap(withCall)]),
  ),
});

function withCall(rule: Rule): Rule[] {
  const [name, action] = Array.isArray(rule) ? rule : [];
  const kind = action?.cases?.['@default'];
  if (typeof kind !== 'string' || !kind.startsWith('identifier')) return [rule];
  // Between the name and its arguments there may be types.
  const call = '(?=(?:<[\\w\\s.,|&<>[\\]]+>)?\\()';
  return [
    // Behind a dot also what is a keyword elsewhere.
    [new RegExp(`(\\.)(${name.source})${call}`), ['delimiter', 'function']],
    [new RegExp(`(?:${name.source})${call}`), { cases: { ...action.cases, '@default': 'function' } }],
    rule,
  ];
}
