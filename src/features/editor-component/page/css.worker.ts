/**
 * Checks and completes style sheets. The component's own worker sees a missing semicolon only in the line that follows, and takes
 * what comes after for broken too; this one marks the line that lacks it, and reads on as though it stood there.
 */
import 'monaco-editor/languages/features/css/css.worker.js';
import { CSSWorker } from 'monaco-editor/languages/features/css/cssWorker.js';

interface Place {
  readonly line: number;
  readonly character: number;
}

interface Problem {
  readonly code: string;
  readonly message: string;
  readonly severity: number;
  readonly source: string;
  readonly range: { readonly start: Place; readonly end: Place };
}

/** What people write for a property whose name they know. */
const MISSPELLED: Readonly<Record<string, string>> = {
  colour: 'color',
  backgroundcolour: 'background-color',
  bordercolour: 'border-color',
  'font-colour': 'color',
};

/**
 * What sound style sheets do on purpose: a second definition for older browsers, a property that only one of them
 * knows, a rule to be filled in, or one like `@tailwind` for a tool that comes before the browser.
 */
const NO_FAULTS = [
  'duplicateProperties',
  'vendorPrefix',
  'emptyRules',
  'propertyIgnoredDueToDisplay',
  'unknownAtRules',
];

/** Names that browsers once had, or have with a prefix only, and that are in many sheets. */
const OLD_NAMES = /'(color-adjust|font-smoothing|tap-highlight-color|speak)'/;

/** So many missing semicolons are told apart; each takes another look at the whole sheet. */
const MOST_MISSING = 10;

CSSWorker.prototype.doValidation = async function (address: string): Promise<Omit<Problem, 'code'>[]> {
  const document = this._getTextDocument(address);
  if (!document) return [];
  const { _languageService: service } = this;
  const problems = findProblems(asTheServiceReads(document.getText()).split('\n'), (text) => {
    const sheet = new document.constructor(address, document.languageId, 0, text);
    return service.doValidation(sheet, service.parseStylesheet(sheet));
  });
  return problems
    .filter(({ code, message }) => !NO_FAULTS.includes(code) && !OLD_NAMES.test(message))
    .map(reword);
};

/** People write the semicolon of a property themselves: one that came with its name would stand in their next line. */
CSSWorker.prototype.doComplete = async function (address: string, place: Place): Promise<unknown> {
  const document = this._getTextDocument(address);
  const { _languageService: service } = this;
  const settings = { completePropertyWithSemicolon: false };
  return document && service.doComplete(document, place, service.parseStylesheet(document), settings);
};

/**
 * The service stumbles over names that Less puts together, and takes the star before a property, which hides that from all but old
 * browsers, for a rule. Others of the same length take their place.
 */
const asTheServiceReads = (text: string): string =>
  text
    .replace(/([;{]\s*(?:\/\*[^*]*\*\/\s*)?)\*(?=[a-z-]+\s*:[^;{}]*[;}])/gi, '$1 ')
    .replace(/(@\{[\w-]+\}-)\d/g, '$1x')
    .replace(/(@(?:-\w+-)?keyframes\s+)(~"[^"\n]*")/g, (_, rule, name) => rule + 'x'.repeat(name.length));

function findProblems(lines: string[], check: (text: string) => Problem[]): Problem[] {
  const missing: Problem[] = [];
  for (;;) {
    const problems = check(lines.join('\n'));
    const found = problems.find(({ code }) => code === 'css-semicolonexpected');
    const end = found && missing.length < MOST_MISSING && endBefore(lines, found.range.start);
    if (!end) return [...missing, ...problems];
    const { line, character } = end;
    const range = { start: { line, character: character - 1 }, end };
    missing.push({ ...found, message: 'Missing semicolon at end of declaration', range });
    lines[line] = `${lines[line]!.slice(0, character)};${lines[line]!.slice(character)}`;
  }
}

/** Where the declaration ends that stands before the one whose colon came as a surprise. */
function endBefore(lines: readonly string[], { line: at, character }: Place): Place | undefined {
  if (!/^\s*[\w-]+\s*$/.test(lines[at]!.slice(0, character))) return undefined;
  const line = lines.findLastIndex((text, index) => index < at && text.trim() !== '');
  const declaration = lines[line]?.replace(/\s+(\/\/.*|\/\*.*\*\/\s*)$/, '').trimEnd() ?? '';
  if (!/:\s*[^;{}]*[^;{}\s]$/.test(declaration)) return undefined;
  return { line, character: declaration.length };
}

/** In words for a person; the service's own name of the rule would stand behind them. */
function reword({ code, ...problem }: Problem): Omit<Problem, 'code'> {
  const name = code === 'unknownProperties' ? (/'(.*)'/.exec(problem.message)?.[1] ?? '') : '';
  const meant = MISSPELLED[name.toLowerCase()];
  return meant ? { ...problem, message: `Unknown property '${name}' (did you mean '${meant}'?)` } : problem;
}
