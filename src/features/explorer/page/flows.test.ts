import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { button, openWorkbench, says } from '../../../../test/workbench.ts';

test("one's own file behind a link that came with a project is deleted only by who knows where it lies", async () => {
  const app = await openWorkbench({ files: { 'Pictures/ada.txt': 'Ada' } });
  const project = await app.openProject('gift', { 'notes.txt': '' });
  const own = join(app.home.folder, 'Pictures/ada.txt');
  symlinkSync('../Pictures', join(project, 'photos'));
  const { deleteEntryFlow } = await import('./flows.tsx');
  const remove = (name: string) => deleteEntryFlow({ name, fullPath: join(project, name) });

  // Whoever wants to hear no more questions means their project.
  const first = remove('notes.txt');
  await says('Delete "notes.txt"? This cannot be undone.');
  await app.page.getByRole('checkbox', { name: 'Remember my choice' }).click();
  await button('OK').click();
  await first;
  const second = remove('photos/ada.txt');
  await says(`a link leads to ${own}.`);
  await button('Cancel').click();
  await second;
  expect(existsSync(own)).toBe(true);
  // The link itself is the project's.
  await remove('photos');
  expect([existsSync(join(project, 'photos')), existsSync(own)]).toEqual([false, true]);
  app.close();
});
