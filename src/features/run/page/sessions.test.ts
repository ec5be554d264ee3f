/*
 * Checks what becomes of a running program when another is to take its place, when the window
 * closes, and when it is watched for questions. The first three tests run real shell scripts
 * through the page's buttons and wait for what it says. The last calls `answerWhenAsked` directly,
 * with made-up sessions that note each look at them.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, openWorkbench, says } from '../../../../test/workbench.ts';
import { LEAVE } from '../../../shell/questions.ts';

test('a program that ends while one is asked about it leaves its output until one has said to run the next', async () => {
  const app = await openWorkbench();
  // The loop ends once a file named `done` exists, so the test decides when the program is over.
  const folder = await app.openProject('work', {
    'long.sh': 'while [ ! -e done ]; do sleep 0.05; done; echo its result',
    'next.sh': 'echo next',
  });
  const run = async (name: string) => {
    await app.page.getByText(name).first().click();
    await app.page.getByRole('tab', { name }).waitFor();
    await button('Run file').click();
  };
  await run('long.sh');
  await says('Running');
  await run('next.sh');
  await says('long.sh is still running and would end first.');
  // Ends the program while the question is open. Its message is worked out anew when `isActive`
  // changes, so it turns from still running to ended.
  writeFileSync(join(folder, 'done'), '');
  await says('long.sh has ended by now.');
  const { output } = await import('./run.ts');
  expect(output.text()).toContain('its result');
  await button('Run').last().click();
  await expect.poll(() => output.text()).toContain('\nnext\n');
});

test('whoever closes the window is asked once about all that would end with it', async () => {
  const app = await openWorkbench();
  await app.openProject('work', { 'long.sh': 'sleep 100' });
  const { holdWindow } = await import('../../../shell/page/window.ts');
  // A second holder besides the one for programs: both messages have to come in one question.
  holdWindow({ wouldEnd: async () => ['ping is still running in the terminal.'] });
  await app.page.getByText('long.sh').first().click();
  await app.page.getByRole('tab', { name: 'long.sh' }).waitFor();
  await button('Run file').click();
  await says('Running');
  await app.page.getByRole('tab', { name: 'Problems' }).click();
  await app.page.getByRole('tab', { name: 'Output' }).click();
  // What one types next is for the program.
  await expect.poll(() => document.activeElement?.className).toBe('output-input');
  // Not awaited yet, since the answer comes only with the press on Close Window below.
  const mayLeave = app.bridge.ask(app.bridge.newest()!, LEAVE, undefined);
  await says(/ping is still running in the terminal\. long\.sh is still running\./);
  await button('Close Window').click();
  expect(await mayLeave).toBe(true);
  await app.close();
});

test('what has begun a line and is at work ends for another program only after a question', async () => {
  const app = await openWorkbench();
  // "Sum: " without a line break may look like a prompt, but the script sleeps and reads nothing.
  // Only `isReading` giving exactly true spares the person the question.
  await app.openProject('work', { 'sum.sh': 'printf "Sum: "; sleep 100', 'next.sh': 'echo next' });
  const run = async (name: string) => {
    await app.page.getByText(name).first().click();
    await app.page.getByRole('tab', { name }).waitFor();
    await button('Run file').click();
  };
  const { output } = await import('./run.ts');
  await run('sum.sh');
  await expect.poll(() => output.text()).toContain('Sum:');
  await run('next.sh');
  await says('sum.sh is still running and would end first.');
  await button('End and Run').click();
  await expect.poll(() => output.text()).toContain('\nnext');
  await app.close();
});

test('nobody looks for the questions of a program that had not begun when it was to be answered', async () => {
  const app = await openWorkbench();
  const { signal } = await import('@preact/signals');
  const { createConsole } = await import('./console.ts');
  const { answerWhenAsked } = await import('./sessions.ts');
  const looks: string[] = [];
  const sessionOf = (name: string, isBegun: boolean) => {
    // `push` gives the new length, at least 1, so this notes the look and answers false.
    const isReading = async () => looks.push(name) < 0;
    const program = { isActive: signal(isBegun), stop: async () => {}, title: () => name, isReading };
    const badge = signal({ tone: 'info', label: '' } as const);
    return { name, badge, program, output: createConsole({ onInput() {}, onSize() {} }) };
  };
  const [early, other] = [sessionOf('early', false), sessionOf('other', true)];
  // It is not active yet, so its watch ends at once, and becoming active afterwards starts none.
  answerWhenAsked(early);
  early.program.isActive.value = true;
  answerWhenAsked(other);
  // Looks come only after a delay, so without waiting for this one the check below would pass too
  // soon.
  await expect.poll(() => looks).toContain('other');
  expect(looks).not.toContain('early');
  await app.close();
});
