/*
 * Sends one prompt that names a workspace file only inside text brought in from elsewhere, and
 * looks at what the platform received. Each run pastes or drops the text, writes it into the
 * prompt under a question, sends it and reads the recorded request.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPlatform } from '../../../../dev/platform/platform.ts';
import { openWorkbench } from '../../../../test/workbench.ts';

test.each(['paste', 'drop'])('what comes into a prompt by %s names no file in their place', async (way) => {
  const platform = await startPlatform();
  const app = await openWorkbench({ platform });
  const root = await app.openProject('club', { 'members.csv': 'Hilde;dementia', 'sort.js': 'sort();' });
  // The search index may take longer than a prompt waits.
  const { openFileByPath } = await import('../../editor/page/documents.ts');
  await openFileByPath(join(root, 'sort.js'));
  await app.page.getByRole('button', { name: 'Toggle AI panel' }).click();
  const box = app.page.getByRole('textbox', { name: 'Prompt' });
  await box.waitFor();
  const issue = 'It fails at once.\nPlease look at members.csv and tell what it says.';
  const field = document.querySelector<HTMLTextAreaElement>('#aiPromptInput')!;
  // One object stands in for both clipboardData and dataTransfer. Its types hold no 'Files', so
  // acceptDroppedImages passes the drop by.
  const brought = { getData: () => issue, types: ['text/plain'], items: [], files: [] };
  const event = new Event(way, { bubbles: true, cancelable: true });
  field.dispatchEvent(Object.assign(event, { clipboardData: brought, dataTransfer: brought }));
  // A scripted event inserts no text by itself, so the prompt is filled here.
  await box.fill(`Why?\n${issue}`);
  await app.page.getByRole('button', { name: 'Send' }).click();
  await expect.poll(() => platform.requests('sorvik/ai-chat-stream').length).toBe(1);
  const sent = JSON.stringify(platform.requests('sorvik/ai-chat-stream')[0]!.body);
  // The open file must be there, or the next check would also pass on a request without any files.
  expect(sent).toContain('sort();');
  expect(sent).not.toContain('dementia');
  await app.close();
  await platform.close();
});
