/*
 * Checks which rows `visibleRows` keeps from one sample menu, with a submenu in it, as the set of
 * known commands changes. Each result is flattened to a string of ids, with "-" for a separator,
 * and compared.
 */
import { expect, test } from 'vitest';
import { type MenuRow, visibleRows } from './menus.ts';

const names = (rows: readonly MenuRow[]) => rows.map((row) => (row === 'separator' ? '-' : row.id)).join(' ');

test('rows without a command, and what they leave empty, do not show', () => {
  const rows: MenuRow[] = [
    { id: 'a' },
    'separator',
    { id: 'b' },
    'separator',
    { id: 'more', label: 'More', rows: [{ id: 'c' }, 'separator'] },
    'separator',
    { id: 'd' },
  ];
  const shown = (...has: string[]) => names(visibleRows(rows, (id) => has.includes(id)));
  expect(shown('a', 'b', 'c', 'd')).toBe('a - b - more - d');
  expect(shown('a', 'd')).toBe('a - d');
  expect(shown('d')).toBe('d');
  expect(shown('b', 'c')).toBe('b - more');
  expect(shown('a')).toBe('a');
  expect(shown()).toBe('');
});
