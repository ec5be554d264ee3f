/*
 * Opens the workbench once for this file and checks that the foot of the settings dialog shows the
 * settings' own messages, even while other features write to the status line.
 */
import { afterAll, expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';

const app = await openWorkbench();
afterAll(() => app.close());

test('the foot of the settings tells of the settings, whatever else goes on', async () => {
  const { showStatus } = await import('../../status/page/status.ts');
  const { openSettings } = await import('./dialog.tsx');
  const foot = () => document.querySelector('.settings-message')?.textContent;
  void openSettings('keyboard');
  const reset = app.page.getByRole('button', { name: 'Reset shortcuts' });
  await reset.waitFor();
  showStatus('Thinking…', 0);
  await reset.click();
  await expect.poll(foot).toBe('Shortcuts reset');
  // Once the reset message goes, the foot must be empty rather than show this text.
  showStatus('Still thinking…', 0);
  await expect.poll(foot).toBe('');
});
