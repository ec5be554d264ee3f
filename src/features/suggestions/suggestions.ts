/** Ready-made requests about the file on show. */

export type QuickPrompt = 'explain' | 'refactor' | 'tests';

/**
 * Fills the file's name into all three texts and picks one by mode, so a new mode needs an entry
 * here as well as in the type.
 */
export function buildQuickPrompt(mode: QuickPrompt, file: string): string {
  return {
    explain: `Explain the code in ${file}, key logic, edge cases, and possible risks.`,
    refactor: `Refactor ${file} for readability and maintainability while preserving behavior.`,
    tests: `Generate useful tests for ${file} covering happy path, edge cases, and failure scenarios.`,
  }[mode];
}

/**
 * The id holds no file name, unlike some titles and the prompts, so a favorite made on one file is
 * found again on another. Changing an id would orphan the favorites kept under it.
 */
export interface Suggestion {
  /** Favorites are kept by it. */
  readonly id: string;
  readonly title: string;
  readonly description: string;
  readonly prompt: string;
}

/**
 * Shared by JavaScript and TypeScript under a single id, so a favorite made in one language also
 * counts in the other.
 */
const scriptPass = (file: string): Suggestion => ({
  id: 'js-ts-types',
  title: 'Type and null-safety pass',
  description: 'Strengthen type guards, null checks, and async error flow.',
  prompt: `Review ${file} for type-safety/null-safety issues and propose robust async error handling improvements.`,
});

/**
 * Keyed by the language of the file on show. A language without an entry yields no extra
 * suggestion, and the list stays at five.
 */
const OF_LANGUAGE: Readonly<Record<string, (file: string) => Suggestion>> = {
  php: (file) => ({
    id: 'php-laravel-hardening',
    title: 'Laravel hardening',
    description: 'Validate requests, auth checks, and Eloquent query safety.',
    prompt: `Review ${file} for Laravel best practices: request validation, authorization, query safety, and predictable error handling.`,
  }),
  javascript: scriptPass,
  typescript: scriptPass,
  python: (file) => ({
    id: 'python-quality',
    title: 'Python quality pass',
    description: 'Improve readability, exceptions, and edge-case handling.',
    prompt: `Review ${file} for Pythonic readability, exception safety, and edge-case correctness.`,
  }),
};

interface Subject {
  readonly name: string;
  readonly language: string;
}

/** For the file on show, the favorites first. */
export function buildSuggestionItems(
  subject: Subject | undefined,
  favorites: readonly string[],
): readonly Suggestion[] {
  const file = subject?.name ?? 'current file';
  // Plain text counts as no language. The empty string then drops the brackets from the first
  // description: "typescript" ends it with "edge cases (typescript).", while "plaintext" ends it
  // with "edge cases."
  const language = subject && subject.language !== 'plaintext' ? subject.language : '';
  const items: Suggestion[] = [
    {
      id: 'explain',
      title: `Explain ${file}`,
      description: `Understand logic, flow, risks, and edge cases${language && ` (${language})`}.`,
      prompt: buildQuickPrompt('explain', file),
    },
    {
      id: 'refactor',
      title: `Refactor ${file}`,
      description: 'Improve readability and structure while preserving behavior.',
      prompt: buildQuickPrompt('refactor', file),
    },
    {
      id: 'tests',
      title: `Generate tests for ${file}`,
      description: 'Create happy-path, boundary, and failure-path coverage.',
      prompt: buildQuickPrompt('tests', file),
    },
    {
      id: 'bug-hunt',
      title: 'Find likely bugs',
      description: 'Scan for null checks, race cases, and risky assumptions.',
      prompt: `Review ${file} and list likely bugs, root causes, and minimal safe fixes.`,
    },
    {
      id: 'perf',
      title: 'Performance review',
      description: 'Identify hotspots and low-risk optimizations.',
      prompt: `Analyze ${file} for performance bottlenecks and suggest practical optimizations with tradeoffs.`,
    },
  ];
  const ofLanguage = OF_LANGUAGE[language]?.(file);
  if (ofLanguage) items.push(ofLanguage);
  const isFavorite = ({ id }: Suggestion) => favorites.includes(id);
  // Two passes keep the built order inside each group, so the order of the favorites themselves
  // has no effect. With favorites "perf" and "explain" the result is explain, perf, refactor,
  // tests, bug-hunt. Ids that match no item are ignored.
  return [...items.filter(isFavorite), ...items.filter((item) => !isFavorite(item))];
}
