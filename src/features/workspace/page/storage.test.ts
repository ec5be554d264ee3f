/*
 * Checks that folders whose readable keys coincide are still kept apart, and that a record under
 * the earlier key counts only until a newer one is written.
 */
import { expect, test, vi } from 'vitest';
import { readForFolder, workspaceStorageKey, writeForFolder } from './storage.ts';

// Three characters become "___", then "_" joins the hash; an empty path gets none.
test.each([
  ['', 'global'],
  ['/项目', '____7fd80185'],
])('%j is stored under %s', (path, key) => {
  expect(workspaceStorageKey(path)).toBe(key);
});

test.each([
  ['/clients/maier', '/clients_maier'],
  [`/${'a'.repeat(200)}/maier`, `/${'a'.repeat(200)}/schulz`],
  ['/项目', '/工程'],
])('%s and %s share nothing', (one, other) => {
  expect(workspaceStorageKey(one)).not.toBe(workspaceStorageKey(other));
});

test('what an earlier version kept for a folder is found until there is something newer', () => {
  const stored = new Map([['list__home_caf_', '["old"]']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  });
  expect(readForFolder('list_', '/home/café')).toEqual(['old']);
  writeForFolder('list_', [], '/home/café');
  // An empty list is not null, so the earlier record no longer shows through.
  expect(readForFolder('list_', '/home/café')).toEqual([]);
});
