/*
 * Plays the host for createPicking without drawing anything: a test puts a listing into the view
 * signal, calls follow as the path field does, and reads the wishes from a mock.
 */
import { signal } from '@preact/signals';
import { expect, test, vi } from 'vitest';
import type { PickerView } from '../questions.ts';
import { createPicking } from './picking.ts';

const listed = (folder: string, ...names: string[]): PickerView => ({
  pick: 'file',
  title: '',
  confirmLabel: 'Open',
  filters: [],
  places: [],
  folder,
  entries: names.map((name) => ({ name, isFolder: false })),
  isMissing: false,
  separator: '/',
  name: '',
});

test('keys that choose wait for the folder that somebody has typed', () => {
  const view = signal(listed('/home/', 'a.csv', 'b.csv'));
  const wish = vi.fn();
  const picking = createPicking(view, wish);
  const down = { key: 'ArrowDown' } as KeyboardEvent;

  picking.type('/export/');
  picking.walk(down);
  picking.walk(down);
  picking.take();
  // Only the folder has been asked for so far: both arrows and the take wait in a queue.
  expect(picking.text.value).toBe('/export/');
  expect(wish).toHaveBeenCalledTimes(1);

  view.value = listed('/export/', 'april.csv', 'may.csv');
  picking.follow();
  // The first arrow comes to april.csv, the second to may.csv, which the take then finds chosen.
  expect(wish).toHaveBeenLastCalledWith({ take: '/export/may.csv', replace: false }, false);

  picking.go('/home');
  picking.walk(down);
  view.value = listed('/home/', 'a.csv', 'b.csv');
  picking.follow();
  expect(picking.text.value).toBe('/home/a.csv');
});

test('a name that one types behind a folder is one in there', () => {
  const view = signal({
    ...listed('/home/'),
    pick: 'save' as const,
    entries: [{ name: 'notes', isFolder: true }],
  });
  const wish = vi.fn();
  const picking = createPicking(view, wish);
  picking.write(picking.list.rows.value[0]);
  picking.type(`${picking.text.value}a.txt`);
  // The path is cut behind its last separator: /home/notes/ is looked up, and a.txt is what
  // narrows the list.
  expect(wish).toHaveBeenLastCalledWith({ show: '/home/notes/' }, undefined);
  picking.take();
  expect(picking.text.value).toBe('/home/notes/a.txt');
});
