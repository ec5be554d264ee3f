/**
 * Names of functions have a colour of their own where they are called and declared: what the component knows of languages leaves
 * them in that of the text.
 */
import { languages } from 'monaco-editor/editor.js';

interface Language {
  readonly tokenizer: Readonly<Record<string, readonly Rule[]>>;
}
/** What a word looks like, and what it is; others refer to further rules. */
type Rule =
  readonly [RegExp, ({ readonly cases?: Readonly<Record<string, unknown>> } | readonly string[])?] | object;

/** The component's own languages say how they are loaded. */
interface Known {
  loader?: () => Promise<{ readonly language: Language }>;
}

/** In all languages that are there by now, as they load. */
export function colourCalls(): void {
  for (const known of languages.getLanguages() as Known[]) {
    const load = known.loader;
    if (!load) continue;
    known.loader = async () => {
      const loaded = await load();
      return { ...loaded, language: withCalls(loaded.language) };
    };
  }
}

const withCalls = (language: Language): Language => ({
  ...language,
  tokenizer: Object.fromEntries(
    Object.entries(language.tokenizer).map(([state, rules]) => [state, rules.flatMap(withCall)]),
  ),
});

/** Of a call, with the types before them. */
const ARGUMENTS = /(?:<[\w\s.,|&<>[\]]+>)?\(/;
/** What makes a function of a name: "= (a, b): number =>". */
const ARROW = /\s*[=:]\s*(?:async\s*)?(?:function\b|(?:[\w$]+|\((?:[^()]|\([^()]*\))*\)(?::[^=]+)?)\s*=>)/;
const BEHIND = `(?=${ARGUMENTS.source}|${ARROW.source})`;

function withCall(rule: Rule): Rule[] {
  const [name, action] = Array.isArray(rule) ? rule : [];
  const kind = action?.cases?.['@default'];
  if (typeof kind !== 'string' || !kind.startsWith('identifier')) return [rule];
  return [
    // Behind a dot also what is a keyword elsewhere.
    [new RegExp(`(\\.)(${name.source})${BEHIND}`), ['delimiter', 'function']],
    [new RegExp(`(?:${name.source})${BEHIND}`), { cases: { ...action.cases, '@default': 'function' } }],
    rule,
  ];
}
