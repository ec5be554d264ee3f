/*
 * Checks both ends of drafting a subject: what is taken from a model's reply, and how long the
 * question may get.
 */
import { expect, test } from 'vitest';
import { buildGitCommitMessagePrompt, cleanAiCommitMessage } from './commit-subject.ts';

// A file name is refused only in a short line: "Update server.js" has 16 characters, below the
// limit of 23, while "Start server.js on any free port" has 32 and passes.
test.each([
  ['```text\nKeep cents whole\n```', 'Keep cents whole'],
  ['Here is a subject:\n\n```text\nKeep cents whole\n```\nIt says why.', 'Keep cents whole'],
  ['\n "Keep cents whole" \nand more', 'Keep cents whole'],
  ['Commit message : ## Keep cents whole', 'Keep cents whole'],
  ['Subject: "Keep cents whole"', 'Keep cents whole'],
  ['Rename "total" to `sum`', 'Rename "total" to `sum`'],
  ['Subject:\n\nKeep cents whole', 'Keep cents whole'],
  ['Message queue: keep the order', 'Message queue: keep the order'],
  ['Start server.js on any free port', 'Start server.js on any free port'],
  ['x'.repeat(250), 'x'.repeat(200)],
  ['Update server.js', ''],
  ['Quorvia changes', ''],
  ['QAV-IDE: new', ''],
  ['src/features/', ''],
  ['{"message": "x"}', ''],
  ['  ', ''],
])('%j gives the subject %j', (reply, subject) => {
  expect(cleanAiCommitMessage(reply)).toBe(subject);
});

test('the question stays within what the service takes', () => {
  const long = 'x'.repeat(20_000);
  const context = {
    branch: long,
    status: long,
    diffStat: long,
    diff: long,
    usedUnstaged: false,
    recentMessages: [long],
  };
  // The branch has no cut of its own, so the final one applies: 3,900 characters plus 13 for the
  // truncation mark.
  expect(buildGitCommitMessagePrompt(context).length).toBeLessThan(4_000);
});
