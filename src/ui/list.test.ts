/*
 * Drives a list from `createList` without a view, through `go`, `goTo`, `goFirst` and `press`, and
 * reads its signals back. `letters` makes one row per character, the character being its own key,
 * so replacing `rows.value` adds, removes or shifts rows. The current place is derived from those
 * rows on reading, so no call is needed after a change.
 */
import { signal } from '@preact/signals';
import { expect, test } from 'vitest';
import { createList } from './list.ts';

const key = (name: string) => ({ key: name, ctrlKey: false, metaKey: false, altKey: false }) as KeyboardEvent;
const letters = (text: string, wraps = false) => {
  const rows = signal([...text]);
  const list = createList({ rows: () => rows.value, keyOf: (letter) => letter, rowHeight: 10, wraps });
  // Three rows of 10 px show, so a page is 3 - 1 = 2 rows: PageDown leads from 0 to 2. At height 0
  // scrolling would be put off.
  list.measure(30);
  return { rows, list };
};

test.each([
  ['ArrowDown', -1, 'a'],
  ['ArrowDown', 0, 'b'],
  ['ArrowDown', 3, 'd'],
  ['ArrowUp', 0, 'a'],
  ['PageDown', 0, 'c'],
  ['PageUp', 3, 'b'],
  ['End', 1, 'd'],
  ['Home', 2, 'a'],
])('%s leads from place %d to %s', (name, from, to) => {
  const { list } = letters('abcd');
  list.go(from);
  expect(list.press(key(name))).toBe(true);
  expect(list.current.value).toBe(to);
});

test('where it is wanted the ends of the list meet', () => {
  const { list } = letters('abcd', true);
  list.go(3);
  expect(['ArrowDown', 'ArrowUp'].map((name) => list.press(key(name)) && list.current.value)).toEqual([
    'a',
    'd',
  ]);
});

test('the current row stays the same one while others come and go, and leaves its place to the next', () => {
  const { rows, list } = letters('abcd');
  list.go(2);
  rows.value = [...'xxabc'];
  expect([list.at.value, list.current.value]).toEqual([4, 'c']);
  // `c` was found at 4, but the place stored by `go` is still 2, where `d` now stands.
  rows.value = [...'abde'];
  expect(list.current.value).toBe('d');
  list.goTo('b');
  rows.value = [...'ade'];
  expect(list.current.value).toBe('d');
  rows.value = ['a'];
  expect(list.current.value).toBe('a');
  rows.value = [];
  expect([list.at.value, list.current.value]).toEqual([-1, undefined]);
});

test('the first row is the current one, whichever that is, until somebody goes to another', () => {
  const { rows, list } = letters('');
  // `goFirst` stores place 0 without a key, so later rows may take it; `go(1)` stores the key `b`.
  list.goFirst();
  rows.value = [...'bc'];
  rows.value = [...'abc'];
  expect(list.current.value).toBe('a');
  list.go(1);
  rows.value = [...'xabc'];
  expect(list.current.value).toBe('b');
});

test('a row that is asked for before it is there becomes the current one when it comes', () => {
  const { rows, list } = letters('ab');
  list.goTo('z');
  expect(list.at.value).toBe(-1);
  rows.value = [...'abz'];
  expect(list.current.value).toBe('z');
});

test('the list scrolls no further than needed to show the current row', () => {
  const { list } = letters('abcdefghij');
  // Row 4 ends at 50 px, so the top moves to 50 - 30 = 20; rows 3 and 2 already show there.
  const scrolled = [4, 3, 2, 1, 9].map((to) => {
    list.go(to);
    return list.scrollTop.value;
  });
  expect(scrolled).toEqual([20, 20, 20, 10, 70]);
});
