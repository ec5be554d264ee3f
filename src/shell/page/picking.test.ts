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

test('no key chooses from a folder that somebody has typed past', () => {
  const view = signal(listed('/home/', 'april.csv'));
  const wish = vi.fn();
  const picking = createPicking(view, wish);
  const down = { key: 'ArrowDown' } as KeyboardEvent;

  picking.type('/export/');
  picking.walk(down);
  picking.type('/export/a');
  picking.complete();
  expect(picking.text.value).toBe('/export/a');

  view.value = listed('/export/', 'april.csv');
  picking.follow();
  picking.walk(down);
  expect(picking.text.value).toBe('/export/april.csv');
  expect(wish).toHaveBeenCalledTimes(1);
});
