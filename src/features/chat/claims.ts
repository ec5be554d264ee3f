/**
 * Takes out of a reply the sentences that plainly claim a passed check or a finished fix which the turn's record
 * refutes. Only whole sentences of that one meaning go; whatever says more, doubts, quotes or lists stays, for the
 * facts stand below the reply anyway. Nothing is added.
 */
import { type Deeds, kindOfCommand, latestRuns } from './facts.ts';

const LEAD = '(?:[^\\p{L}\\d]*)(?:(?:done|great|perfect|(?:good|great) news|finally|now|and|yes)[,:!—–-]* )?';
const WHICH = '(?:(?:all|the|your|our|these|both|of|unit|integration|existing|new|other|\\d+) )*';
const PASS =
  '(?:(?:have|has|are|is|now|all|also|still) )*(?:pass(?:ed|es|ing)?|succeed(?:ed|s)?|green|successful)';
const END = '(?: (?:now|again|too|successfully|without (?:any )?errors?))*[.!\\s]*$';

const sentence = (text: string) => new RegExp(`^${LEAD}${text}${END}`, 'iu');

const TESTS_PASS = [
  sentence(`(?:${WHICH}tests?|everything) ${PASS}`),
  sentence(
    `(?:i|we)(?:'ve| have)? (?:ran|run) ${WHICH}tests?(?: suite)?,? and (?:(?:they|all|everything) ${PASS}|there were no (?:failures|errors))`,
  ),
];
const CHECK_PASSED = [
  sentence(`${WHICH}(?:checks?|build|linter|lint|type ?check|verification|syntax check) ${PASS}`),
  sentence('(?:the )?(?:code|project|app) (?:now )?(?:compiles|builds)'),
  sentence("(?:i|we)(?:'ve| have)? (?:verified|tested) (?:the |my |this )?(?:fix|change|changes|code|it)"),
];
const IS_FIXED = [
  sentence('(?:i|we)(?:\'ve| have)? (?:now |also |successfully )?(?:fixed|resolved|solved) [^,;:"“]+'),
  sentence(
    '(?:the|this|that|your) (?:[\\w-]+ ){0,2}(?:bug|issue|problem|error|crash) (?:is|has been|was) (?:now )?(?:fixed|resolved|solved|gone)',
  ),
];

const IS_WRITTEN = sentence(
  '(?:(?:i|we)(?:\'ve| have)? (?:now |also |just |successfully )?)?(?:created|added|wrote|written|updated|changed|modified|edited|deleted|removed|renamed|generated|saved) [^:"“]*[\\w-]\\.[a-z]\\w{0,7}\\b[^:"“]*',
);

/** Whether the record says otherwise. A reply that admits a failure may still speak of what it has fixed. */
function refuted(claim: string, { commands, writes, proposed }: Deeds, isAdmitted: boolean): boolean {
  const isOne = (forms: readonly RegExp[]) => forms.some((form) => form.test(claim));
  const runs = latestRuns(commands).filter(({ command }) => kindOfCommand(command) !== 'setup');
  const tries = runs.filter(({ command }) => kindOfCommand(command) !== 'check');
  if (isOne(TESTS_PASS)) return !tries.some(({ exitCode }) => exitCode === 0);
  if (isOne(CHECK_PASSED)) return !runs.some(({ exitCode }) => exitCode === 0);
  if (!isOne(IS_FIXED) && !IS_WRITTEN.test(claim)) return false;
  const lastWrite = writes.at(-1)?.at ?? 0;
  const hasFailed = !isAdmitted && runs.some(({ exitCode, at }) => !!exitCode && at > lastWrite);
  return hasFailed || (!writes.length && !proposed && !commands.some(({ exitCode }) => exitCode === 0));
}

const FENCED = /(```[\s\S]*?(?:```|$))/;
/** What quotes, lists or draws up a table, and what a line with a colon at its end introduces. */
const NOT_OWN = /^\s*(?:[>|#]|[-*•+]\s|\d+[.)]\s)/;
/** With the blanks behind it; a period within a name or a number ends none. */
const SENTENCE = /[^.!?]+(?:[.!?](?=[\p{L}\d])[^.!?]*)*[.!?]*[^\S\n]*|[.!?]+\s*/gu;

/** Nothing may be left. */
export function cutFalseClaims(reply: string, deeds: Deeds): string {
  const isAdmitted = /\bfail/i.test(reply);
  let isIntroduced = false;
  const gated = (line: string): string => {
    const isOwn = !NOT_OWN.test(line) && !isIntroduced;
    isIntroduced = line.trimEnd().endsWith(':') || (isIntroduced && (!line.trim() || NOT_OWN.test(line)));
    const sentences = isOwn ? (line.match(SENTENCE) ?? []) : [];
    const left = sentences.filter((sentence) => !refuted(sentence.trim(), deeds, isAdmitted));
    return left.length < sentences.length ? left.join('') : line;
  };
  const linesOf = (text: string) =>
    text.split('\n').flatMap((line) => {
      const left = gated(line);
      return left.trim() || !line.trim() ? left : [];
    });
  const parts = reply.split(FENCED).map((part, at) => (at % 2 ? part : linesOf(part).join('\n')));
  const left = parts.join('').trim();
  return /[\p{L}\d]/u.test(left) ? left : '';
}
