/** The subject of a commit as the AI drafts it: what it is asked, and what of its reply is taken. */
import type { GitCommitContext } from './channels.ts';

/** The service takes 4,000 characters. */
const MOST = 3_900;

export function buildGitCommitMessagePrompt(context: GitCommitContext): string {
  const { branch, status, diffStat, diff, usedUnstaged, recentMessages } = context;
  const subjects = recentMessages.slice(0, 8).map((subject) => `- ${subject.slice(0, 80)}`);
  const prompt = [
    'Write one git commit subject line for the changes below.',
    'Rules: imperative mood; focus on why; ~72 chars; no markdown/quotes; no product names; no trailing slash.',
    'Match recent commit tone when sensible.',
    '',
    `Branch: ${branch || '(unknown)'}`,
    usedUnstaged
      ? 'Working tree changes (nothing staged yet — summarize these unstaged changes).'
      : 'Staged changes ready to commit.',
    '',
    'Recent commit subjects:',
    ...(subjects.length ? subjects : ['- (none)']),
    '',
    'Status (porcelain):',
    (status || '(empty)').slice(0, 900),
    '',
    'Diffstat:',
    (diffStat || '(none)').slice(0, 500),
    '',
    'Diff:',
    (diff || '(no diff)').slice(0, 1_800),
  ].join('\n');
  return prompt.length > MOST ? `${prompt.slice(0, MOST)}\n…(truncated)` : prompt;
}

const NO_SUBJECT = [
  /^(?:quorvia|velmora|qav[\s-]*ide)\b/i,
  /[/\\]$/,
  /^[{[<]/,
  // A file's name alone says nothing of the change.
  /^(?=.{1,23}$).*\b(?:server\.js|package\.json|index\.html)\b/i,
];

/** Without what models put around a subject, in any order: its name, a heading's mark, quotes. */
function unwrap(line: string): string {
  const inner = line
    .replace(/^(?:[#\s]|(?:commit message|message|subject)\s*:)+|\s+$/gi, '')
    .replace(/^(["'`]+)(.*)\1$/, '$2');
  return inner === line ? line : unwrap(inner);
}

/** One line fit for a commit; empty when the reply holds none. */
export function cleanAiCommitMessage(reply: string): string {
  const lines = reply.replace(/^\s*```[\w-]*|```\s*$/gm, '').split('\n');
  // "Here is a subject:" leads up to one.
  const subject = lines.map(unwrap).find((line) => line && !line.endsWith(':')) ?? '';
  return NO_SUBJECT.some((sign) => sign.test(subject)) ? '' : subject.slice(0, 200);
}
