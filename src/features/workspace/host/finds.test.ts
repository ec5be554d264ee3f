/*
 * Runs `keepFinds` on two real files with a counting reader: first until a round reads neither,
 * then through rapid rewrites of one, whose new text must be found each time while the other stays
 * unread.
 */
import { renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { makeHome } from '../../../../test/home.ts';
import { readText } from '../../../real-path.ts';
import { keepFinds } from './finds.ts';

test('a file is looked into once, and again after each change, however soon that comes and however it looks', async () => {
  const home = makeHome({ 'a.json': 'aa', 'b.json': 'b' });
  const [a, b] = ['a.json', 'b.json'].map((name) => join(home.folder, name)) as [string, string];
  const look = vi.fn(readText);
  const looks = keepFinds(look);
  const find = async () => Object.fromEntries(await looks([a, b]));
  // What was written just now may be written again.
  await expect
    .poll(async () => {
      look.mockClear();
      await find();
      return look.mock.calls;
    })
    .toEqual([]);

  const { atime, mtime } = statSync(a);
  const changes: readonly ((text: string) => void)[] = [
    (text) => writeFileSync(a, text),
    (text) => {
      writeFileSync(a, text);
      utimesSync(a, atime, mtime);
    },
    (text) => {
      writeFileSync(`${a}.new`, text);
      renameSync(`${a}.new`, a);
    },
  ];
  // Each text is two bytes long, like the first 'aa', so size never gives a change away; 10 % 3 is
  // 1, so the first rewrite also puts the old times back.
  for (let at = 10; at < 99; at++) {
    changes[at % changes.length]!(`${at}`);
    expect(await find()).toEqual({ [a]: `${at}`, [b]: 'b' });
  }
  // Calls were last cleared in the poll's final round, so this covers every rewrite.
  expect(look.mock.calls.filter(([path]) => path === b)).toEqual([]);
  rmSync(a);
  expect(await find()).toEqual({ [a]: '', [b]: 'b' });
  home.remove();
});
