/*
 * Checks how a typed line falls into arguments, with quotes, apostrophes inside words and an empty
 * line.
 */
import { expect, test } from 'vitest';
import { argumentsOf } from './arguments.ts';

test.each([
  ['  2003  x ', ['2003', 'x']],
  [`"Nürnberg, Stadt" 'Bad Tölz' --by=';' ""`, ['Nürnberg, Stadt', 'Bad Tölz', '--by=;', '']],
  [`L'Aquila d'Oro 5"`, ["L'Aquila", "d'Oro", '5"']],
  ['', []],
])('%s', (typed, args) => {
  expect(argumentsOf(typed)).toEqual(args);
});
