import { expect, it } from 'vitest';
import { inStepsOf } from './indentation.ts';

it.each([
  ['\t', 'if a:\n    if b:\n        c()', 'if a:\n\tif b:\n\t\tc()'],
  ['\t', '{\n  a: {\n    b,\n  },\n}', '{\n\ta: {\n\t\tb,\n\t},\n}'],
  ['\t', '    /**\n     * Adds.\n     */', '\t/**\n\t * Adds.\n\t */'],
  ['    ', 'if a:\n\tb("\t")', 'if a:\n    b("\t")'],
])('where a file is indented by %j, so is an answer', (step, answer, expected) =>
  expect(inStepsOf(step, answer)).toBe(expected),
);
