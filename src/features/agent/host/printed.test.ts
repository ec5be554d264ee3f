/** Commands of the agent's that read many files, through the real host. */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { final, stream } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import { eventually } from '../../../../test/eventually.ts';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import type { DesktopIDE } from '../../../bridge/table.ts';
import type { ShellResult } from '../protocol.ts';

/**
 * Runs commands in a small git repository and checks which lines of their output reach the agent.
 * `told` starts a command as the page does after an approval, then reads the result from the
 * request that the host posts to the scripted platform. Hilde's name stands in every file but
 * pay.js and README.md, so its absence shows that those lines were held back.
 */
const RESUME = 'sorvik/ai-chat-terminal-resume';
let platform: Platform;
let desktopIDE: DesktopIDE;
let folderPath: string;

beforeAll(async () => {
  platform = await startPlatform();
  const host = await openHost({
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: 'ada' },
    files: {
      'team/pay.js': 'pay()\n',
      'team/payroll.csv': 'pay;Hilde;41000\n',
      'team/letters/pay-2-day.txt': 'pay Hilde on Fridays\n',
      'team/old.txt': 'pay Hilde twice\n',
      'team/README.md': 'pay\n',
      'team/.env': 'PAY=Hilde\n',
    },
  });
  ({ desktopIDE } = await host.openWindow(async () => ({})));
  folderPath = join(host.home.folder, 'team');
  const git = gitAt(folderPath);
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Pay');
  // Changed after the commit, so that `git diff` has lines to print: 'pay()' and 41000 are
  // committed, 'pay(1)' and 42000 only on disk.
  writeFileSync(join(folderPath, 'pay.js'), 'pay(1)\n');
  writeFileSync(join(folderPath, 'payroll.csv'), 'pay;Hilde;42000\n');
  // For this one a diff names '/dev/null' as the new file, so its text is held back by the '---'
  // line alone.
  rmSync(join(folderPath, 'old.txt'));
  await desktopIDE.openWorkspace({ folderPath });
});
afterAll(() => platform.close());

async function told(command: string, known: readonly string[] = []): Promise<ShellResult> {
  platform.reset();
  platform.script(RESUME, stream(final('There it is.')));
  // An id that does not begin with 'term_' ends in an error before anything is posted, and the
  // wait below would fail.
  const request = { terminal_id: 'term_1', command, user_denied: false, run: 1 };
  desktopIDE.startAiAgentTerminalResumeStream({
    ...request,
    known: known.map((name) => join(folderPath, name)),
  });
  await eventually(async () => platform.requests(RESUME).length === 1, 'what the agent is told');
  return (platform.requests(RESUME)[0]!.body as { result: ShellResult }).result;
}

// In "letters/pay-2-day.txt:pay Hilde" the name could end at each "-": "letters/pay" and
// "letters/pay-2" are tried first, and are no files.
test.each([
  ['grep -rin pay . --exclude-dir=.git', 'pay(1)'],
  ['grep -r -B1 pay .', 'pay(1)'],
  ['git grep pay', 'pay(1)'],
  ['git diff', '+pay(1)'],
  ['git -c color.ui=always diff', '+pay(1)'],
  ['git log -p', '+pay()'],
])('"%s" shows the agent lines of code alone', async (command, code) => {
  const { stdout, stderr } = await told(command);
  expect(stdout).toContain(code);
  expect(stdout).not.toContain('Hilde');
  expect(stderr).toContain('payroll.csv');
});

test.each([
  ['grep -n pay pay.js payroll.csv', '42000'],
  ['grep -rn pay letters', 'Fridays'],
  ['git diff payroll.csv', '42000'],
  ['cat payroll.csv', '42000'],
])('"%s" says what it reads', async (command, text) => {
  expect((await told(command)).stdout).toContain(text);
});

test('of what the agent has already nothing is left out', async () => {
  // The command names no file, so only `known` lets these lines through.
  expect((await told('git diff', ['payroll.csv'])).stdout).toContain('42000');
  expect((await told('grep -r pay .', ['README.md'])).stdout).toContain('README.md:pay');
});
