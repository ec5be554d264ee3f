/**
 * Keeps a reply from claiming more than the run has shown. Until a check command has really ended with exit
 * code 0, sentences that only claim success ("All tests passed.", "I fixed the crash.") are dropped, and
 * such claims inside longer sentences are put more modestly. Nothing is ever added, and code blocks and
 * file-action tokens pass untouched: files may be read out of them.
 */
import type { VerificationStatus } from './evidence.ts';

/** What the gate reads of a run's verification evidence. */
export interface ClaimEvidence {
  status: VerificationStatus;
  exit_code: number | null;
}

export interface VerificationClaimPolicy {
  allowVerificationSuccessClaims: boolean;
  /** A fix may be said to work on the same evidence. */
  allowSuccessfulOutcomeClaims: boolean;
  status: VerificationStatus;
  exit_code: number | null;
  reason:
    | 'verification_evidence_passed'
    | 'verification_passed_without_exit_zero'
    | 'verification_failed'
    | 'verification_still_running'
    | 'verification_not_run';
}

export interface ClaimGateResult {
  text: string;
  changed: boolean;
  /** The evidence allowed no claims and the text held at least one. */
  blocked: boolean;
  policy: VerificationClaimPolicy;
}

export function getVerificationClaimPolicy(evidence?: ClaimEvidence | null): VerificationClaimPolicy {
  const { status, exit_code } = evidence ?? { status: 'verification_not_run', exit_code: null };
  const allowed = status === 'verification_passed' && exit_code === 0;
  return {
    allowVerificationSuccessClaims: allowed,
    allowSuccessfulOutcomeClaims: allowed,
    status,
    exit_code,
    reason: allowed ? 'verification_evidence_passed' : REASON_FOR_REFUSAL[status],
  };
}

const REASON_FOR_REFUSAL = {
  verification_passed: 'verification_passed_without_exit_zero',
  verification_failed: 'verification_failed',
  verification_running: 'verification_still_running',
  verification_not_run: 'verification_not_run',
} as const;

/** One pattern for whole-word phrases in any letter case, in which a blank stands for any white space. */
const anyOf = (phrases: readonly string[]) =>
  new RegExp(`\\b(?:${phrases.join('|').replaceAll(' ', '\\s+')})\\b`, 'i');

/** "Not all tests passed" is the truth being told, not a claim. */
const NOT_DENIED = '(?<!\\b(?:not|not all(?: of)?(?: the)?|no|none of the)(?: unit)? )';

const VERIFICATION_CLAIM = anyOf([
  'verification passed',
  `${NOT_DENIED}(?:all )?tests? passed`,
  `${NOT_DENIED}(?:unit )?tests? (?:all )?(?:succeeded|succeed|successful)`,
  'validated successfully',
  'successfully validated',
  'confirmed (?:working|correct|ok|okay|valid)',
  'syntax (?:is )?confirmed \\w+',
  'verified and ensured',
  "(?:I|we)(?: have|'ve)? verified",
  '(?:fix|change|patch|update) (?:(?:has been|was|is) )?verified',
  '(?:syntax|code|file) (?:(?:has been|was|is) )?verified',
  'verified (?:the )?(?:fix|change|syntax|code|file|it)',
  'ensured (?:that )?(?:it|the|everything|this).{0,48}\\b(?:works|working|correct|valid)',
  '(?:working|works) (?:as )?(?:verified|confirmed)',
  'check(?:ed)? (?:passed|succeed|succeeded|successful)',
  '(?:lint|linter|typecheck) (?:check )?(?:passed|succeed|succeeded)',
]);

const OUTCOME_CLAIM = anyOf([
  "(?:I|we)(?: have|'ve)? fixed",
  'successfully fixed',
  'fixed (?:the )?(?:syntax|error|bug|issue|problem|it)',
  '(?:syntax|error|bug|issue|problem) (?:(?:has been|was|is) )?(?:fixed|resolved|solved)',
  '(?:file|code|syntax) is now valid',
  '(?:file|code) is valid now',
  'now (?:valid|correct|error-free|error free)',
  'there are no (?:more )?(?:syntax )?errors?',
  'no (?:more )?(?:syntax )?errors? (?:remain|left|now|anymore)',
  '(?:bug|problem) (?:(?:is|has been) )?gone',
  'syntax error is gone',
  'everything works correctly now',
  'code compiles successfully',
]);

const hasClaim = (text: string) => VERIFICATION_CLAIM.test(text) || OUTCOME_CLAIM.test(text);

/** Beginnings that make a sentence nothing but a claim. */
const CLAIM_ONLY_START = new RegExp(
  `^(?:${[
    "(?:[-*•]\\s*)?(?:done\\.?\\s*)?(?:(?:I )?have |I?'ve |I )?(?:verified|fixed)",
    '(?:verification passed|tests? passed|validated successfully|confirmed working)',
    '(?:the )?(?:syntax|fix|change|code) (?:(?:is|was|has been) )?(?:verified|confirmed)',
    '(?:the )?(?:file|code|syntax) is now valid',
    '(?:the )?(?:issue|problem|bug|error|syntax(?: error)?) (?:(?:has been|was|is) )?(?:fixed|resolved|solved)',
    '(?:there are )?no (?:more )?(?:syntax )?errors?',
    '(?:the )?syntax error is gone',
    'everything works correctly now',
    '(?:the )?code compiles successfully',
  ]
    .join('|')
    .replaceAll(' ', '\\s+')})\\b`,
  'i',
);

/** Words that show that a short sentence also says something else. */
const SAYS_MORE = anyOf([
  ...[
    'please',
    'create',
    'update',
    'file',
    'command',
    'later',
    'manually',
    'can be run',
    'attempted',
    'tried',
  ],
  ...['next step', "I'll", 'I will'],
]);

const isClaimOnly = (sentence: string) =>
  CLAIM_ONLY_START.test(sentence) || (sentence.length < 120 && !SAYS_MORE.test(sentence));

const FAULT = '(?:syntax(?: error)?|error|bug|issue|problem)';

/** Applied in this order, each to what the one before has left. */
const SOFTER: readonly (readonly [phrase: string, instead: string])[] = [
  ["(?:I've|I have) verified(?: the fix| the change| that)?", 'I applied the change'],
  ['I verified(?: the fix| the change| that)?', 'I applied the change'],
  ["(?:We've|We have) verified", 'We updated'],
  ['Verified and ensured', 'Updated'],
  ['verification passed', 'verification was requested'],
  [
    `${NOT_DENIED.replaceAll(' ', '\\s+')}(?:all\\s+)?tests? passed`,
    'tests were not confirmed by a verification command',
  ],
  ['validated successfully', 'updated'],
  ['successfully validated', 'updated'],
  ['confirmed working', 'updated'],
  ['the syntax is confirmed correct', 'the syntax was updated'],
  ['syntax is confirmed correct', 'syntax was updated'],
  ['confirmed correct', 'updated'],
  ['(?:the\\s+)?(?:fix|change)\\s+(?:has been|was|is)\\s+verified', 'the change was applied'],
  ['(?:the\\s+)?(?:syntax|code|file)\\s+(?:has been|was|is)\\s+verified', 'the file was updated'],
  ["(?:I've|I have) fixed", 'I updated'],
  ['I fixed', 'I updated'],
  ["(?:We've|We have) fixed", 'We updated'],
  ['We fixed', 'We updated'],
  ['successfully fixed', 'updated'],
  [`fixed the ${FAULT}`, 'updated the file'],
  [`the ${FAULT} (?:has been |was |is )?fixed`, 'the file was updated'],
  [`the ${FAULT} (?:has been |was |is )?(?:resolved|solved)`, 'the file was updated'],
  ['the (?:file|code|syntax) is now valid', 'the file was updated'],
  ['the (?:file|code) is valid now', 'the file was updated'],
  ['now (?:valid|correct|error-free|error free)', 'updated'],
  ['there are no (?:more )?(?:syntax )?errors?', 'errors were not confirmed cleared'],
  ['no (?:more )?(?:syntax )?errors? (?:remain|left|now)', 'errors were not confirmed cleared'],
  ['the syntax error is gone', 'the syntax error was targeted'],
  ['everything works correctly now', 'the file was updated'],
  ['the code compiles successfully', 'the code was updated'],
  ['code compiles successfully', 'code was updated'],
];

const SOFTENING = SOFTER.map(([phrase, instead]) => [new RegExp(`\\b${phrase}\\b`, 'gi'), instead] as const);

const soften = (sentence: string) =>
  SOFTENING.reduce((text, [phrase, instead]) => text.replace(phrase, instead), sentence);

/** A fenced block, to its closing fence or to the end of the text, or a file-action token. */
const NOT_PROSE =
  /(?<!`)(`{3,})(?!`)[^`\n]*\n(?:[\s\S]*?^[ \t>]*\1`*[ \t]*$|[\s\S]*)|\[\[FILE_ACTION:(?:(?!\[\[FILE_ACTION:).)*?\]\]/gim;

/**
 * Sentences with the marks and line breaks that end them; joined they give the text again. A mark with a letter
 * or digit right behind it ends none: it stands in a file's name, a number or an address.
 */
const SENTENCE_PARTS = /(?:[^.!?\r\n]|[.!?](?=\w))+(?:[.!?]+[\r\n]*|[\r\n]+|$)|[.!?\r\n]+/g;

const tidyBlanks = (prose: string) =>
  prose.replace(/(?<![ \t])[ \t]+(?=\r?\n)/g, '').replace(/(\r?\n){3,}/g, '$1$1');

export function gateVerificationSuccessClaims(
  text: string,
  evidence?: ClaimEvidence | null,
): ClaimGateResult {
  const policy = getVerificationClaimPolicy(evidence);
  const unchanged = { text, changed: false, blocked: false, policy };
  if (policy.allowVerificationSuccessClaims || !hasClaim(text)) return unchanged;

  let blocked = false;
  let atLineStart = true;
  const gateSentence = (part: string) => {
    const claims = hasClaim(part);
    blocked ||= claims;
    let left = claims ? withoutClaim(part) : part;
    // A dropped sentence in mid-line leaves its line break, or the next line would be drawn up to this one.
    if (!left && !atLineStart) left = part.slice(part.trimEnd().length);
    if (left) atLineStart = left.endsWith('\n');
    return left;
  };
  const gateProse = (prose: string) =>
    tidyBlanks((prose.match(SENTENCE_PARTS) ?? []).map(gateSentence).join(''));

  const gated: string[] = [];
  let end = 0;
  for (const { 0: untouched, index } of text.matchAll(NOT_PROSE)) {
    gated.push(gateProse(text.slice(end, index)), untouched);
    atLineStart = false;
    end = index + untouched.length;
  }
  gated.push(gateProse(text.slice(end)));
  return blocked ? { text: gated.join('').trim(), changed: true, blocked, policy } : unchanged;
}

function withoutClaim(sentence: string): string {
  if (isClaimOnly(sentence.trim())) return '';
  const softened = soften(sentence);
  return hasClaim(softened) ? '' : softened;
}
