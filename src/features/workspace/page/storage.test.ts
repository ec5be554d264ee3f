import { expect, test } from 'vitest';
import { workspaceStorageKey } from './storage.ts';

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
