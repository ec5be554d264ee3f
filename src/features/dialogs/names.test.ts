/** Names that others have chosen, in what the workbench says. */
import { h, render } from 'preact';
import { expect, test } from 'vitest';
import { openHost } from '../../../test/in-process.ts';

test('a name turns nothing of what is said around it, and pushes none of it away', async () => {
  const host = await openHost();
  const page = await host.openWindow(async () => ({
    ...(await import('./page/dialogs.tsx')),
    ...(await import('../status/page/status.ts')),
  }));
  // U+202E turns the direction of what follows, and fifty line breaks would push it out of sight.
  const name = `a\u202Etxt.sh${'\n'.repeat(50)}`;
  page.showStatus(`Deleted ${name.trim()} for good`);
  expect(page.statusText.value).toBe('Deleted a[U+202E]txt.sh for good');

  render(h(page.Dialogs, null), document.body);
  const answer = page.confirm({ title: `Delete ${name}`, message: `${name} goes for good.` });
  // Polled, as a dialog opens only once nobody is typing.
  await expect.poll(() => document.querySelector('dialog')?.textContent).toContain('Delete aU+202Etxt.sh');
  // The first of the fifty breaks ends the name's own line, which leaves 49 empty ones.
  expect(document.querySelector('.dialog-message')!.textContent).toBe(
    'aU+202Etxt.sh\n49 empty lines\n goes for good.',
  );
  // The first button is Cancel, hence the false.
  (document.querySelector('dialog button') as HTMLElement).click();
  expect(await answer).toBe(false);
  await page.close();
});
