/*
 * Checks the store of replaced files against a real temporary folder that is made anew for each
 * test. Files are written there, kept as batches and then looked for both through the store and on
 * disk. Opening a second store on the same folder plays the part of a restart, so what it finds
 * can only come from disk.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { entryThere } from './entries.ts';
import { openReplacedFiles } from './replaced-files.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'replaced-'));
});
afterEach(() => rmSync(home, { recursive: true }));

const MB = 1024 * 1024;
const store = () => openReplacedFiles(join(home, 'replaced'), { limit: MB });
/** Keeps a file of so many bytes, as a batch of its own. */
function keep(kept: ReturnType<typeof store>, name: string, size: number): string {
  writeFileSync(join(home, name), Buffer.alloc(size, name));
  // An empty id begins a new batch, and an empty `left` says that no file remains after the
  // change.
  return kept.keep('', [{ path: join(home, name), there: entryThere(join(home, name)), left: '' }]);
}

test('the oldest go first, and what would never fit is not changed at all', () => {
  const kept = store();
  // Three times 0.35 MB is 1.05 MB, just over the limit of 1 MB, so the third pushes out the first
  // and 0.7 MB stays.
  const [first, second, third] = ['a', 'b', 'c'].map((name) => keep(kept, name, MB * 0.35));
  expect(kept.batches().map(({ id }) => id)).toEqual([first, second, third].slice(1));
  expect(() => keep(kept, 'd', MB)).toThrow('too large to be brought back');
  // A refused batch must not have pushed out older ones first.
  expect(kept.batches()).toHaveLength(2);
});

test('only the person can read them', () => {
  const id = keep(store(), 'a', 10);
  const folder = join(home, 'replaced', id);
  expect(statSync(folder).mode & 0o777).toBe(0o700);
  for (const name of readdirSync(folder)) expect(statSync(join(folder, name)).mode & 0o777).toBe(0o600);
});

test('they outlast a restart; what was begun without a record goes', () => {
  const id = keep(store(), 'a', 10);
  mkdirSync(join(home, 'replaced', '00000009-dead'));
  const again = store();
  expect(again.batches().map((batch) => batch.id)).toEqual([id]);
  expect(again.read(id, again.batches()[0]!.files[0]!)).toMatchObject({ bytes: Buffer.alloc(10, 'a') });
  expect(readdirSync(join(home, 'replaced'))).toEqual([id]);
});

test('a record that a kill has cut off still names all that was changed', () => {
  const kept = store();
  const keepMore = (id: string, name: string) => {
    writeFileSync(join(home, name), name);
    return kept.keep(id, [{ path: join(home, name), there: entryThere(join(home, name)), left: 'new' }]);
  };
  // Each call hands its id to the next, so all three files land in one batch.
  const id = ['a', 'b', 'c'].reduce(keepMore, '');
  const place = join(home, 'replaced', id);
  const log = readdirSync(place).find((name) => name.endsWith('.log'))!;
  // Half an entry without a line end, as a write that was broken off leaves it.
  appendFileSync(join(place, log), '[[3,{"path":');
  const names = (of: ReturnType<typeof store>) => of.batches()[0]!.files.map(({ path }) => basename(path));
  const again = store();
  expect(names(again)).toEqual(['a', 'b', 'c']);
  again.keep(id, [{ path: join(home, 'd'), there: undefined, left: 'new' }]);
  again.move(join(home, 'a'), join(home, 'e'));
  // A third opening shows that entries written after the torn one can be read, and that a moved
  // file keeps its position.
  expect(names(store())).toEqual(['e', 'b', 'c', 'd']);
});
