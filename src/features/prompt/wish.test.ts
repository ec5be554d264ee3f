/** Reads the prompts of `prompts.txt`. What is ruled out, `turns.txt` of the changes shows. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readWish } from './wish.ts';

/**
 * Sections count by their order, not by their titles: the text before the first "## " line is
 * dropped, and blank lines are no prompts.
 */
const [, orders = [], doubts = [], seen = [], hidden = []] = readFileSync(
  join(import.meta.dirname, 'prompts.txt'),
  'utf8',
)
  .split(/^## .*$/m)
  .map((part) => part.split('\n').filter(Boolean));

test('a plain order leaves no doubt, whoever gives it', () => {
  // Comparing the filtered list with an empty one makes a failure print the prompts that were
  // misread.
  expect(orders.filter((prompt) => readWish(prompt).isInDoubt)).toEqual([]);
});

test('whoever asks, wants to talk or wants no change leaves one', () => {
  expect(doubts.filter((prompt) => !readWish(prompt).isInDoubt)).toEqual([]);
});

test('"do not read it" hides a text from the agent, "do not change it" and "who has not paid" do not', () => {
  const isHidden = (prompt: string) => {
    const naming = readWish(prompt).parts.filter(({ text }) => /\S\.(?:csv|md|txt|yaml|html|js)/.test(text));
    // True also when no part names such a file, so a prompt in `seen` has to name one to pass.
    return naming.every((part) => part.isHidden);
  };
  expect(seen.filter(isHidden)).toEqual([]);
  expect(hidden.filter((prompt) => !isHidden(prompt))).toEqual([]);
});

test('a bare "continue" goes on with the work before, however long ago', () => {
  const goalOf = (prompt: string, ...earlier: string[]) => readWish(prompt, earlier).goal;
  expect(goalOf('yes please', 'fix the header')).toBe('fix the header');
  // "phase 2" goes on as well, so its own goal, "build a shop", is handed on instead of its text.
  expect(goalOf('weiter', 'phase 2', 'build a shop')).toBe('build a shop');
  // At 41 characters it is over the limit of 30, so its "yes" does not count.
  expect(goalOf('yes, and make the footer of the shop blue', 'fix the header')).toBe('');
  expect(goalOf('fix the footer', 'build a shop')).toBe('');
  // Put in front of it, the question would be answered once more.
  expect(goalOf('continue', 'which port does it use?', 'build a shop')).toBe('');
});
