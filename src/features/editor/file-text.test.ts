/** What a save does to the line ends of a file that mixes them. */
import { expect, test } from 'vitest';
import { fileText, withEndsOf } from './file-text.ts';

/**
 * Four rows end in \r\n and two cells hold a lone \n, so the editor gets \r\n throughout and a
 * save has to find the two again.
 */
const TABLE = 'id;note\r\n1;"a\nb"\r\n2;"c\nd"\r\n3;x\r\n';

test.each([
  ['a letter', TABLE, (text: string) => text.replace('2;', '22;'), TABLE.replace('2;', '22;')],
  [
    'two places',
    TABLE,
    (text: string) => text.replace('id', 'nr').replace('x', 'y'),
    TABLE.replace('id', 'nr').replace('x', 'y'),
  ],
  ['a new row', TABLE, (text: string) => text.replace('3;x', '3;x\r\n4;y'), `${TABLE}4;y\r\n`],
  [
    'a row that goes',
    TABLE,
    (text: string) => text.replace(/2;.*\r\nd"\r\n/, ''),
    TABLE.replace('2;"c\nd"\r\n', ''),
  ],
  ['all that goes', TABLE, () => '', ''],
  ['the old ends of a Mac', 'a\rb\rc', (text: string) => text.replace('b', 'bb\r\nbbb'), 'a\rbb\rbbb\rc'],
  ['other ends that are wished for', 'a\r\nb\r\n', () => 'a\nb\n', 'a\nb\n'],
])('%s changes no others', (_, file, change, after) => {
  // The change works on the text with one kind of line end, which is why the pattern for the row
  // that goes looks for \r\n within a cell.
  expect(withEndsOf(file, change(fileText(file).text))).toBe(after);
});
