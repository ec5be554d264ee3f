/*
 * Cuts or alters short texts and checks whether the loss of their end is noticed. Each has fewer
 * than 20 lines, so the rule about losing most lines cannot answer first.
 */
import { expect, test } from 'vitest';
import { lossIn } from './losses.ts';
import { linesOf } from './new-text.ts';

const PAGE = `<html>
  <body>
    <h1>Shop</h1>
    <p>Open</p>
  </body>
</html>
`;
const CODE = `const a = 1;

export function sum(list) {
  return list.reduce((one, other) => {
    return one + other;
  }, 0);
}

export default sum;
`;
const PART = '<template>\n  <p>Shop</p>\n</template>\n\n<style>\np { color: red; }\n</style>\n';
/**
 * Closes three brackets and opens none: the balance goes from -3 to -2, which counts as cut off
 * unless the old balance is raised to 0.
 */
const NOTES = 'To do:\na) call Ann\nb) pay\nc) sleep\n';

test.each([
  [PART, PART.slice(0, PART.indexOf('<style>')), false],
  [PART, PART.slice(0, PART.indexOf('</style>')), true],
  ['<div>\n  <p>Shop</p>\n</div>\n', '<section>\n  <p>Shop</p>\n</section>\n', false],
  [NOTES, 'To do:\na) call Ann\nb) pay\n', false],
  [PAGE, PAGE.slice(0, 50), true],
  [PAGE, PAGE.replace('Open', 'Closed <br> today'), false],
  [CODE, CODE.slice(0, 90), true],
  [CODE, CODE.slice(0, CODE.indexOf('  }, 0')), true],
  [CODE, CODE.slice(0, CODE.indexOf('export default')), false],
  [CODE, CODE.slice(0, CODE.indexOf('export function')), false],
  [CODE, CODE.replace('default sum;', 'default { sum };'), false],
])(
  'the end of a file is missing where only the beginning of its text has come: %#',
  (before, after, isSo) => {
    // Other messages count as false here, since only the one about the end is compared.
    const texts = { before: linesOf(before), after: linesOf(after) };
    expect(lossIn(texts, new Set()) === 'its end would be missing').toBe(isSo);
  },
);
