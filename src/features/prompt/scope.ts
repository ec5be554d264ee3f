/**
 * Which files one turn of the agent may change, and what else a prompt says about the way of working: only run
 * something, leave the files alone, check the result. Taken from the user's own prompt only.
 */

import {
  extractExplicitFilePathsFromText,
  extractOnlyMutationTargetPaths,
  isAgentLintFixPromptText,
  possibleFilesIn,
  startsWith,
} from './named-files.ts';
import { normalizeActionFilePath } from './paths.ts';
import { NEGATION, oneOf, phrase, withinSentence } from './phrases.ts';

/** The limit on file changes of one turn. */
export interface MutationScope {
  /** False: no limit from here. True: only `paths` may change, and no file at all when there are none. */
  active: boolean;
  /** Normalised, each once, in the order of the prompt. */
  paths: string[];
  reason: MutationScopeReason;
}

export type MutationScopeReason =
  /** Before any prompt was sent. */
  | ''
  | 'empty'
  | 'synthetic_lint_fix'
  | 'synthetic_verification_follow_up'
  | 'shell_observation_zero_mutations'
  | 'unbounded_broad_task'
  | 'no_explicit_paths'
  | 'no_mutation_intent'
  | 'create_only_targets'
  | 'targeted_explicit_paths'
  /** Set by the turn that only checks an earlier fix. */
  | 'verification_follow_up_zero_mutations';

/** How the prompt begins that asks the agent to check its fix. */
export const VERIFICATION_PROMPT_HEAD = 'The user required verification of the fix.';

/** The scope that a prompt gives to its turn. */
export function getTargetedMutationScope(prompt: string): MutationScope {
  const unlimited = (reason: MutationScopeReason) => ({ active: false, paths: [], reason });
  const limited = (reason: MutationScopeReason, paths: string[]) => ({ active: true, paths, reason });

  if (!prompt.trim()) return unlimited('empty');
  if (isAgentLintFixPromptText(prompt)) return unlimited('synthetic_lint_fix');
  if (startsWith(prompt, VERIFICATION_PROMPT_HEAD)) return unlimited('synthetic_verification_follow_up');
  if (isShellObservationPromptText(prompt)) return limited('shell_observation_zero_mutations', []);

  const only = extractOnlyMutationTargetPaths(prompt);
  const paths = only ?? extractExplicitFilePathsFromText(prompt);
  if (!only && isUnboundedBroadAgentTask(prompt, paths)) return unlimited('unbounded_broad_task');
  if (!paths.length) return unlimited('no_explicit_paths');
  if (!hasExplicitFileMutationIntent(prompt)) return unlimited('no_mutation_intent');
  if (only) return limited('create_only_targets', only);
  // What only may be a file sets no limit, but must not fall to the one that the others set.
  return limited('targeted_explicit_paths', [...new Set([...paths, ...possibleFilesIn(prompt)])]);
}

const CONTINUED_BUILD = phrase(
  `(?:\\bphase\\s*\\d|${oneOf('continue building, implement phase, keep building, next phase')})`,
);
const BROAD_NOUN = phrase(
  oneOf(
    'website, web site, web app, webapp, full-stack, fullstack, ecommerce, e-commerce, saas, dashboard, clone, mirror, landing page',
  ),
);
const BROAD_VERB = phrase(oneOf('build, scaffold, generate, clone, mirror, implement, create'));
const PROJECT_VERB = phrase(oneOf('build, create, scaffold, generate'));
const PROJECT_NOUN = phrase(oneOf('project, app, system, platform'));

/** "Write some unit tests for a.py", but not "fix a.py and run the tests". */
const NEW_TESTS = phrase(
  oneOf('add, write, create, generate, implement, make'),
  '(?:\\s+(?!(?:and|then|so|run)\\b)[\\w-]+){0,4}\\s+',
  oneOf('test, tests, spec, specs'),
);
/** "Move it from a.py into a module of its own", but not "add a new class to a.py". */
const NEW_FILE = phrase(
  '(?:\\b(?:new|separate|own)\\s+',
  oneOf('file, files, module, modules, component, components, page, pages, class, classes, script, scripts'),
  '|',
  oneOf('file of its own, module of its own, files of their own, modules of their own'),
  `)(?!${withinSentence(24)}\\.[a-z])`,
);

/** Whether the prompt asks for more than the files that it names, so that they are no limit. */
export function isUnboundedBroadAgentTask(prompt: string, namedPaths: readonly string[]): boolean {
  if (CONTINUED_BUILD.test(prompt) || NEW_FILE.test(prompt)) return true;
  if (NEW_TESTS.test(prompt) && !namedPaths.some((path) => /test|spec/i.test(path))) return true;
  if (namedPaths.length < 2 && BROAD_NOUN.test(prompt) && BROAD_VERB.test(prompt)) return true;
  return namedPaths.length === 0 && PROJECT_VERB.test(prompt) && PROJECT_NOUN.test(prompt);
}

const CHANGE_INTENT = phrase(
  oneOf(
    'fix, change, modify, update, edit, refactor, rewrite, create, add, remove, delete, rename, implement, build, scaffold, generate',
  ),
);

/** Whether the prompt asks for a change of files, or for a check that may lead to one. */
export const hasExplicitFileMutationIntent = (prompt: string): boolean =>
  CHANGE_INTENT.test(prompt) || promptAsksForVerification(prompt);

// ── Ways of working ─────────────────────────────────────────────────────────────────────────────────────────

const NO_FILE_CHANGE = phrase(
  NEGATION,
  '\\s+',
  oneOf('modify, change, edit'),
  '\\s+(?:any\\s+)?',
  oneOf('file, files'),
);

/** Whether the prompt forbids changing files at all; a ban on changing existing ones is none. */
export const promptForbidsFileMutationText = (prompt: string): boolean => NO_FILE_CHANGE.test(prompt);

const REFUSED_TOOL = [
  oneOf("no, without, do not, don't, dont"),
  '\\s+',
  oneOf('web search, terminal, shell, command, commands'),
];
const NO_SHELL = phrase(...REFUSED_TOOL);
const NO_SHELL_PHRASES = [
  new RegExp(oneOf('no terminal command, no terminal commands'), 'gi'),
  new RegExp(REFUSED_TOOL.join(''), 'gi'),
];
const FILE_TASK = phrase(oneOf('create, build, scaffold, generate, implement, add'));
const SHELL_WORD = phrase(
  oneOf('run, execute, shell, terminal, npm, npx, yarn, pnpm, command, ls, pwd, dir'),
);
const NO_CHANGES = [
  phrase(NEGATION, '\\s+', oneOf('create, write, delete, touch')),
  phrase('\\bwithout\\s+', oneOf('modifying, changing, editing, creating')),
  phrase(oneOf('no file change, no file changes')),
];
const REPORT_ONLY = phrase(oneOf('tell me what you see, tell me what happens'));
const BUILD = oneOf('create, build, scaffold, implement, generate, fix, add');
const FILE_BUILD = phrase(BUILD);
const NO_FILE_BUILD = phrase(NEGATION, '\\s+', oneOf('create, build, fix, implement, generate'));
const CLAUSE_START = '(?:^|[.,;:!?]\\s|\\n|\\b(?:and|then|to|you|please)\\s)\\s{0,4}';
/** "Fix a.py, run it …", but neither "run the build" nor "run add.py". */
const FILE_BUILD_FIRST = phrase(CLAUSE_START, BUILD, '\\s');
/** "Guard a.py against bad input, then run the tests". */
const CHANGE_FIRST = phrase(
  CLAUSE_START,
  oneOf(
    'change, update, modify, edit, refactor, rewrite, rename, replace, remove, delete, move, write, make, guard, protect, harden, handle, support, improve, simplify, shorten, optimise, optimize, convert, migrate, extend, extract, correct, repair',
  ),
  '\\s+(?!(?:sure|certain|me|directory|dir|to)\\b)\\w',
);

/** Whether the prompt only asks to run or look at something, so that no file may change. */
export function isShellObservationPromptText(prompt: string): boolean {
  if (FILE_TASK.test(prompt) && NO_SHELL.test(prompt) && extractExplicitFilePathsFromText(prompt).length) {
    return false;
  }
  const wanted = NO_SHELL_PHRASES.reduce((text, refused) => text.replace(refused, ' '), prompt);
  if (!SHELL_WORD.test(wanted)) return false;
  if (promptForbidsFileMutationText(prompt) || NO_CHANGES.some((ban) => ban.test(prompt))) return true;
  const changesFirst = CHANGE_FIRST.test(prompt);
  if ((!FILE_BUILD.test(prompt) && !changesFirst) || NO_FILE_BUILD.test(prompt)) return true;
  return REPORT_ONLY.test(prompt) && !changesFirst && !FILE_BUILD_FIRST.test(prompt);
}

const VERIFY = phrase(oneOf('verify, verification'));
const VERIFICATION = [
  phrase(oneOf('verify, verification, recheck, re-check, confirm the fix, prove, validate')),
  phrase('(?:\\band|&)\\s+', oneOf('verify, test, check')),
  phrase(oneOf('test, check'), '\\s+(?:the\\s+)?', oneOf('fix, change, syntax, it')),
];

/** Whether the prompt asks the agent to verify, test or check its own work. */
export function promptAsksForVerification(prompt: string): boolean {
  if (isShellObservationPromptText(prompt) && !VERIFY.test(prompt)) return false;
  return VERIFICATION.some((request) => request.test(prompt));
}

// ── Named files that are there already ──────────────────────────────────────────────────────────────────────

const NEW_FILE_VERB = new RegExp(oneOf('create, add, scaffold, generate'), 'g');
const OLD_FILE_VERB = new RegExp(oneOf('change, modify, update, edit, fix, refactor, rewrite'), 'g');
/** What a file is told to do: "utils.py should …", "utils.py so that it returns …". */
const OUTCOME = /\b(?:so \w|to\s+return\b|returns?\b|should\b)/g;
const BARRIER = /[.\r\n]/;

/** Whether the prompt asks to change any of the files that it names, rather than to create them. */
export const promptModifiesNamedFiles = (prompt: string, paths: readonly string[]): boolean =>
  paths.some(modifiedBy(prompt));

/** Those of the files that the prompt asks to change rather than to create. */
export const namedFilesToModify = (prompt: string, paths: readonly string[]): string[] =>
  paths.filter(modifiedBy(prompt));

function modifiedBy(prompt: string): (path: string) => boolean {
  const text = prompt.toLowerCase();
  // Looked up once for all paths: a pasted log may name thousands.
  const afterNew = placesAfter(text, NEW_FILE_VERB, 96);
  const afterOld = placesAfter(text, OLD_FILE_VERB, 96);
  const beforeOutcome = placesBefore(text, OUTCOME, 64);

  return (path) => {
    const whole = normalizeActionFilePath(path).toLowerCase();
    const folders = whole.lastIndexOf('/') + 1;
    const name = whole.slice(folders);
    let modifies = false;
    for (let at = name ? text.indexOf(name) : -1; at >= 0; at = text.indexOf(name, at + 1)) {
      const start = text.startsWith(whole, at - folders) ? at - folders : at;
      if (afterNew[start] || afterNew[at]) return false;
      modifies ||= !!(afterOld[start] || afterOld[at] || beforeOutcome[at + name.length]);
    }
    return modifies;
  };
}

/** Whether the prompt asks to change that named file rather than to create it. */
export const promptImpliesExistingFileModification = (prompt: string, path: string): boolean =>
  promptModifiesNamedFiles(prompt, [path]);

/** Marks each position that has one of the words at most so many characters before it in its sentence. */
function placesAfter(text: string, words: RegExp, reach: number): Uint8Array {
  const places = new Uint8Array(text.length + 1);
  for (const match of text.matchAll(words)) {
    const from = match.index + match[0].length;
    const barrier = text.slice(from, from + reach).search(BARRIER);
    places.fill(1, from, from + (barrier < 0 ? reach : barrier) + 1);
  }
  return places;
}

/** Marks each position that has one of the words at most so many characters behind it in its sentence. */
function placesBefore(text: string, words: RegExp, reach: number): Uint8Array {
  const places = new Uint8Array(text.length + 1);
  for (const { index } of text.matchAll(words)) {
    const sentence = text
      .slice(Math.max(0, index - reach), index)
      .split(BARRIER)
      .at(-1)!;
    places.fill(1, index - sentence.length, index + 1);
  }
  return places;
}

// ── Checks ──────────────────────────────────────────────────────────────────────────────────────────────────

const CHECKS: readonly [files: RegExp, command: string][] = [
  [/\.[mc]?js$/i, 'node --check'],
  [/\.php$/i, 'php -l'],
  [/\.py$/i, 'python3 -m py_compile'],
];

/** At most three commands that check the syntax of the given files. */
export function preferredVerificationCommandsForPaths(paths: readonly string[]): string[] {
  const commands = new Set<string>();
  for (const path of paths.map(normalizeActionFilePath)) {
    const check = CHECKS.find(([files]) => files.test(path));
    const argument = shellArgument(path);
    if (check && argument) commands.add(`${check[1]} ${argument}`);
    if (commands.size === 3) break;
  }
  return [...commands];
}

/** The path as one argument of a command in any shell; null when it cannot be written safely. */
function shellArgument(path: string): string | null {
  if (/["$%&;|`\r\n]/.test(path)) return null;
  const argument = path.startsWith('-') ? `./${path}` : path;
  return /^[\w./-]*$/.test(argument) ? argument : `"${argument}"`;
}

const MESSAGE_NOISE = [
  /\b(?:node\.js|python|php|ruby|java|npm|webpack|vite)\s+v?\d+(?:\.\d+)*/gi,
  /\bat\s+\S+\s+\([^)]{0,500}\)/g,
  /\bnode:internal\/\S*/gi,
];
const ERROR_HEAD = /\b(?:SyntaxError|TypeError|ReferenceError|Error|ParseError|Fatal error)[:\s].+/i;

/** A diagnostic in two lines, place and message, as the prompt shows it that asks to mend it. */
export function formatLintDiagnosticPreviewLine(diagnostic: {
  path?: string;
  line?: number;
  column?: number;
  message?: string;
}): string {
  const { path = '', line, column, message = '' } = diagnostic;
  const told = MESSAGE_NOISE.reduce((text, noise) => text.replace(noise, ''), message)
    .replace(/\s+/g, ' ')
    .trim();
  const short = (ERROR_HEAD.exec(told)?.[0] ?? told).slice(0, 240);
  return `${path.trim() || '(unknown)'}:${line || 1}:${column || 1}\n${short || 'Compiler/linter error'}`;
}
