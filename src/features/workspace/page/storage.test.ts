import { expect, test, vi } from 'vitest';
import { readForFolder, workspaceStorageKey, writeForFolder } from './storage.ts';

test.each([
  ['', 'global'],
  ['/home/dev/my-shop_2', '_home_dev_my-shop_2'],
  [`/${'a'.repeat(200)}`, `_${'a'.repeat(179)}`],
  // names in other scripts fold to the same underscores and are told apart by their hash
  ['/项目', '____7fd80185'],
  ['/工程', '____9aa81d33'],
])('%j is stored under %s', (path, key) => {
  expect(workspaceStorageKey(path)).toBe(key);
});

test('what an earlier version kept for a folder is found until there is something newer', () => {
  const stored = new Map([['list__home_caf_', '["old"]']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => stored.set(key, text),
  });
  expect(readForFolder('list_', '/home/café')).toEqual(['old']);
  writeForFolder('list_', [], '/home/café');
  expect(readForFolder('list_', '/home/café')).toEqual([]);
});
