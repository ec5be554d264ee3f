/**
 * Which files a prompt names, to which of them it limits changes, and whether it lets an environment file be
 * changed. Only the user's own words count: neither retrieved context nor what a model wrote.
 */

import { fileNameOf, isSensitiveEnvPath, stripDiagnosticLocationSuffix } from './paths.ts';
import { NEGATION, oneOf, phrase, withinSentence } from './phrases.ts';

/** How the prompt begins that asks the agent to mend what its last edit broke. */
export const LINT_FIX_PROMPT_HEAD = 'Fix these linter/compiler errors introduced by your last edit:';

export const isAgentLintFixPromptText = (prompt: string): boolean => startsWith(prompt, LINT_FIX_PROMPT_HEAD);

/** Whether the prompt begins with the given text, whatever the letter case and the white space before it. */
export const startsWith = (prompt: string, head: string): boolean =>
  prompt.trimStart().slice(0, head.length).toLowerCase() === head.toLowerCase();

// ── What looks like a file ──────────────────────────────────────────────────────────────────────────────────

const KNOWN_FILE_EXT_RE =
  /\.(?:jsx?|tsx?|mjsx?|mtsx?|cjs|vue|svelte|php|py|rb|go|rs|java|kt|cs|css|scss|less|sass|html?|json|md|txt|ya?ml|toml|xml|svg|ini|cfg|conf|sh|bash|zsh|sql|wasm|map)$/i;
const SPECIAL_BASENAME_RE = /^(?:Dockerfile|Makefile|Procfile|Gemfile|Rakefile|LICENSE|CHANGELOG)$/i;
const SPECIAL_DOTFILE_RE = /^\.env(?:\..*)?$/i;
const CONFIG_BASENAME_RE =
  /^(?:package|composer|tsconfig|jsconfig|(?:webpack|vite|tailwind|babel|eslint|prettier)\.config)\.[\w.-]+$/i;

const hasKnownSourceShape = (name: string): boolean =>
  [KNOWN_FILE_EXT_RE, SPECIAL_BASENAME_RE, SPECIAL_DOTFILE_RE, CONFIG_BASENAME_RE].some((shape) =>
    shape.test(name),
  );

const RUNTIME_NAME_RE =
  /^(?:python|php|ruby|perl|lua|java|npm|yarn|pnpm|webpack|vite|node|node\.js|nodejs)$/i;
const VERSION_RE = /^v?\d+(?:\.\d+){1,3}(?:[-+][a-z\d.]+)?$/i;

/** Whether the text is the name of a runtime or a bare version, as the banners of diagnostics print them. */
export function isRuntimeOrVersionPathToken(path: string): boolean {
  const name = fileNameOf(path);
  return !name || RUNTIME_NAME_RE.test(name) || VERSION_RE.test(name) || /\.\d+$/.test(name);
}

/** Whether the text may well be the path of a workspace file. */
export function isPlausibleExplicitFilePath(path: string): boolean {
  const bare = stripDiagnosticLocationSuffix(path);
  if (!bare || bare.includes('..') || /^(?:https?|www)\./i.test(bare)) return false;
  if (isRuntimeOrVersionPathToken(bare)) return false;
  const name = fileNameOf(bare);
  return hasKnownSourceShape(name) || (bare.includes('/') && /\.[a-z][\w.-]{0,15}$/i.test(name));
}

// ── The files that a prompt names ───────────────────────────────────────────────────────────────────────────

/**
 * Letters, digits and "_" of a file's name. Scripts that put no blanks between words are left out: there a name
 * cannot be told from the words around it.
 */
const LETTER = String.raw`\w\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{M}`;
const QUOTE = '["\'`]?';

/**
 * A path where a word may begin, perhaps behind a list number and an opening quote. What follows it is no part
 * of it: a closing quote, ":line:column", the mark that ends the sentence, the "'s" of "a.py's header".
 */
const NAMED_PATH = new RegExp(
  String.raw`(?<![^\s(,;])(?:\d+\.)?${QUOTE}((?:[${LETTER}.\-]+/)*(?:\.env(?:\.[\w\-]+)*|[${LETTER}.\-]+\.[a-z][\w\-]*))${QUOTE}(?=[\s,;)\].:!?]|['’]s\b|$)`,
  'giu',
);

/** The files that the prompt names, each once, in the order of their first mention. */
export function extractExplicitFilePathsFromText(prompt: string): string[] {
  if (isAgentLintFixPromptText(prompt)) return [];
  const named = Array.from(prompt.matchAll(NAMED_PATH), ([, path]) => path!);
  return withoutReadOnlyEnv(prompt, [...new Set(named)].filter(isPlausibleExplicitFilePath));
}

/** Runs of letters as they stand in paths, without the periods that end a sentence. */
const wordsIn = (text: string): string[] =>
  (text.match(PATH_WORD) ?? []).map((word) => word.replace(/(?<!\.)\.+$/, ''));
const PATH_WORD = new RegExp(String.raw`[${LETTER}./\-]+`, 'gu');

/** Whether a word may name a file, though it does not look like one of a kind that is known here. */
const mayBeFile = (word: string): boolean =>
  (/\.[a-z][\w-]*$/i.test(word) || SPECIAL_BASENAME_RE.test(fileNameOf(word))) &&
  !word.includes('..') &&
  !isSensitiveEnvPath(word) &&
  !isRuntimeOrVersionPathToken(word);

/** All that the prompt may name as a file: "main.c", "Dockerfile", "@notes.txt", the address of a page. */
export const possibleFilesIn = (prompt: string): string[] => [...new Set(wordsIn(prompt))].filter(mayBeFile);

const LIMITED_VERBS =
  'create, write, add, generate, scaffold, build, make, update, edit, modify, change, fix';
const LISTING_VERBS = 'create, write, add, generate, scaffold, build, make';

const FILE = String.raw`${QUOTE}[${LETTER}/\-]*\.[${LETTER}./\-]*${QUOTE}`;
const ONLY_FILES = new RegExp(
  String.raw`(${oneOf(LIMITED_VERBS)}\s+)?\bonly\s+(${FILE}(?:(?:\s*,\s*(?:and\s+)?|\s+(?:and|&)\s+)${FILE})*)(?![${LETTER}./\-])`,
  'giu',
);
const ONLY_A_LIST = phrase(oneOf(LISTING_VERBS), '\\s+only\\b');

/**
 * The files to which the prompt limits changes by the word "only" ("edit only a.py and b.py"); null when it
 * sets no such limit. Files right behind a verb and "only" come first.
 */
export function extractOnlyMutationTargetPaths(prompt: string): string[] | null {
  const behindVerb: string[] = [];
  const others: string[] = [];
  for (const match of prompt.matchAll(ONLY_FILES)) {
    const [whole, verb, list] = match as unknown as [string, string | undefined, string];
    const next = prompt[match.index + whole.length] ?? ' ';
    if (!verb && !/[\s!?]/.test(next)) continue;
    (verb ? behindVerb : others).push(...wordsIn(list).filter((word) => word.includes('.')));
  }
  const targets = [...new Set([...behindVerb, ...others].map(stripDiagnosticLocationSuffix))];
  const plausible = withoutReadOnlyEnv(prompt, targets.filter(isPlausibleExplicitFilePath));
  // Beside a file of a known kind, the others in the list are files too.
  if (plausible.length) return targets.filter((file) => plausible.includes(file) || mayBeFile(file));

  const listed = ONLY_A_LIST.test(prompt) ? extractExplicitFilePathsFromText(prompt) : [];
  return listed.length ? listed : null;
}

/** The files that the prompt asks to change: those it limits itself to, else all that it names. */
export const getExplicitMutationTargetsFromPrompt = (prompt: string): string[] =>
  extractOnlyMutationTargetPaths(prompt) ?? extractExplicitFilePathsFromText(prompt);

// ── Environment files ───────────────────────────────────────────────────────────────────────────────────────

const ENV = '\\.env(?!\\w)';

const ENV_IS_BANNED = phrase(
  NEGATION,
  '\\s+',
  oneOf('write, edit, modify, change, update, touch, overwrite, create, delete, remove'),
  `\\s+(?:(?:the|my|our|your|any|existing)\\s+)*["'\`]?[\\w/-]*${ENV}`,
);
const ENV_IS_READ_ONLY = phrase(oneOf('read-only, read only, readonly'), withinSentence(80), ENV);
const ENV_IS_LOADED = phrase(oneOf('load, read'), '\\s+', ENV);
const ENV_IS_WRITTEN = phrase(oneOf('write, edit, modify, update, set'), '\\s+', ENV);

const ENV_MUTATIONS = [
  phrase(oneOf('create, update, edit, modify, write, change, set, add, fill'), withinSentence(72), ENV),
  phrase(ENV, withinSentence(72), oneOf('create, update, edit, modify, write, change, set')),
  phrase(oneOf('update, set, change'), '\\s+["\'`]?\\.env'),
];
const ENV_VARIABLE = /\bFLASK_SECRET_KEY\b/i;
const VARIABLE_VERB = phrase(oneOf('set, update, add, change'));

/** Whether the prompt asks to write an environment file. */
export function promptExplicitlyMutatesEnv(prompt: string): boolean {
  if (ENV_IS_BANNED.test(prompt) || ENV_IS_READ_ONLY.test(prompt)) return false;
  if (ENV_IS_LOADED.test(prompt) && !ENV_IS_WRITTEN.test(prompt)) return false;
  return (
    ENV_MUTATIONS.some((mutation) => mutation.test(prompt)) ||
    (ENV_VARIABLE.test(prompt) && VARIABLE_VERB.test(prompt))
  );
}

const ENV_SOURCES = [
  ENV_IS_BANNED,
  ENV_IS_READ_ONLY,
  phrase(oneOf('from, using'), '\\s+', ENV),
  phrase(oneOf('read, load, get'), withinSentence(72), ENV),
];

const readsEnvOnly = (prompt: string): boolean =>
  !promptExplicitlyMutatesEnv(prompt) && ENV_SOURCES.some((source) => source.test(prompt));

function withoutReadOnlyEnv(prompt: string, paths: string[]): string[] {
  if (!paths.some(isSensitiveEnvPath) || !readsEnvOnly(prompt)) return paths;
  return paths.filter((path) => !isSensitiveEnvPath(path));
}
