/** "Ask QAV" about a run, as a person goes through it. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { stream, TURN } from '../../../../dev/platform/answers.ts';
import { button, openWithPlatform } from '../../../../test/workbench.ts';

/**
 * Runs three small shell scripts in one shared workbench and asks the assistant about each. Every
 * case scripts the platform's answer first, clicks its way from the file to the question, then
 * checks the request that was sent and the script on disk.
 */
const { app, platform } = await openWithPlatform({
  files: {
    'w/good.sh': 'echo "12 passed, 0 failed"; echo "password=hunter22"',
    'w/bad.sh': 'echo "no such book"; exit 3',
    'w/wait.sh': 'echo on its way; sleep 100',
  },
});
// No case expects "Plan" in its request, so a run that merely took over the composer's choice
// would fail.
beforeAll(async () => {
  await app.desktopIDE.openWorkspace({ folderPath: join(app.home.folder, 'w') });
  await button('Toggle AI panel').click();
  await composerMode().click();
  await app.page.getByRole('option', { name: 'Plan' }).click();
});

const composerMode = () => app.page.getByRole('button', { name: 'Composer mode' });

test.each([
  ['good.sh', 'Exited 0', 'Ask QAV to summarize this successful run · good.sh (bash)', 'ask', false],
  ['bad.sh', 'Exited 3', 'Ask QAV about this failed run · bad.sh (exit 3)', 'agent', true],
  ['wait.sh', 'Running…', 'Ask QAV about this running program · wait.sh', 'ask', false],
])('%s', async (name, end, label, mode, mayChange) => {
  platform.reset();
  const content = 'echo changed';
  // The answer offers to overwrite the script in all three cases, so a file left alone is not for
  // want of an action.
  platform.script(
    TURN,
    stream({
      type: 'final',
      actions: [{ type: 'create_file', path: name, content }],
      response_text: `About ${name}.`,
    }),
  );
  await app.page.getByText(name).first().click();
  await app.page.getByRole('tab', { name }).waitFor();
  await button('Run file').click();
  await app.page.getByText(end).first().waitFor();
  await button('Ask QAV about this output').click();
  await app.page.getByText(label).last().waitFor();
  await app.page.getByText(`About ${name}.`).last().waitFor();

  // The run has its own mode.
  expect(await composerMode().evaluate(({ textContent }) => textContent)).toBe('Plan');

  const { message, history, context } = platform.requests(TURN)[0]!.body as Record<string, never>;
  expect(history).toEqual([]);
  expect(context).toMatchObject({ composer_mode: mode, files: [{ path: name }] });
  expect(message).toContain(`File: ${name}`);
  // good.sh has this password in its text and prints it too: neither way may it reach the request.
  expect(JSON.stringify([message, context])).not.toContain('hunter22');
  const now = () => readFileSync(join(app.home.folder, 'w', name), 'utf8');
  if (mayChange) {
    await button('Review & Apply').click();
    await button('Apply').click();
    // The click may return before the file is written, hence the polling.
    await expect.poll(now).toBe(content);
  } else expect(now()).not.toBe(content);
});
