/*
 * Plays the page's part against a real temporary folder: the first view is answered with a path to
 * take, the second with nothing, which ends the picker's loop. What the last view showed is then
 * compared.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { pickPath } from './picker.ts';
import type { PickerView, PickerWish } from './questions.ts';

test('of a path that is not there the folder shows in which it would lie, however quickly it was typed', async () => {
  const home = mkdtempSync(join(tmpdir(), 'picker-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, 'shops', 'cafe-lindner'), { recursive: true });
  const wishes: PickerWish[] = [{ take: join(home, 'shops', 'cafe') }];
  const views: PickerView[] = [];
  const request = {
    pick: 'folder',
    title: '',
    confirmLabel: '',
    filters: [],
    folder: home,
    name: '',
  } as const;
  await pickPath(request, async (view) => {
    views.push(view);
    // The second call finds the list empty and gives undefined, which dismisses the dialog;
    // otherwise `pickPath` would go on asking.
    return wishes.shift();
  });
  expect(views.at(-1)).toMatchObject({
    folder: join(home, 'shops') + sep,
    entries: [{ name: 'cafe-lindner' }],
    problem: 'There is no "cafe" here.',
  });
});
