/*
 * Holds the palette's filter to the rows it finds and to their order, since Enter runs the first.
 * In place of real labels, `nameOf` gives back the command's own id, or nothing where a command is
 * to count as one that cannot run.
 */
import { expect, test } from 'vitest';
import { filterPalette } from './palette.ts';

const labels = (query: string, canRun = (_: string) => true) =>
  filterPalette(query, (command) => (canRun(command) ? command : undefined)).map(({ label }) => label);

// Order counts: for "task", "Tasks" begins with it (distance 1), "Run Task" has it as a later word
// (2), and the dev server rows hold it in their group alone (3).
test.each([
  ['git', ['Refresh Git Status', 'Clone Repository']],
  [' TASK ', ['Tasks', 'Run Task', 'Open dev server in Live Preview', 'Open dev server in system browser']],
  ['new term', ['New Terminal']],
  ['sidebar', ['Toggle Primary Side Bar']],
  ['new file', ['New Text File', 'New Window', 'New Empty Window']],
  ['theme', ['Dark', 'Light', 'Open Appearance settings…']],
  ['file open', ['Open Quick Open', 'Open File...', 'Open Folder...', 'Open Workspace from File...']],
  ['Git: Clone', ['Clone Repository']],
])('%j finds %j', (query, found) => {
  expect(labels(query)).toEqual(found);
});

test('what else the editor can do with the text is found by its name', () => {
  const sort = { group: 'Text', label: 'Sort Lines Ascending', command: 'edit-text', argument: 'sort' };
  const rows = (query: string) => filterPalette(query, (command) => command, [sort]);
  expect(rows('sort')).toEqual([sort]);
  expect(rows('git')).not.toContain(sort);
  // From the end of one word to the start of the next.
  expect(rows('sas')).not.toContain(sort);
});

// The worse match stands first in `ofText`, so a sort that saw no difference would leave it there.
test('Enter runs what is named so, not another command that holds the words', () => {
  const ofText = [
    'Delete Duplicate Lines',
    'Remove Line Comment',
    'Delete Line',
    'Move Line Up',
    'Fold',
    'Duplicate Selection',
  ];
  const others = ofText.map((label) => ({ group: 'Text', label, command: 'edit-text', argument: label }));
  const first = (query: string) => filterPalette(query, (command) => command, others)[0]?.label;
  expect(['delete line', 'move line', 'fold', 'duplicate'].map(first)).toEqual([
    ...['Delete Line', 'Move Line Up', 'Fold', 'Duplicate Selection'],
  ]);
});

// An empty query returns before the rows of the menus are added.
test('what no feature can run yet does not show', () => {
  expect(labels('', (command) => command === 'open-settings')).toEqual(['Open Settings']);
});
