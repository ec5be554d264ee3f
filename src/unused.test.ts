import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';

test('nothing is there that nobody uses: no file, no export, no package', () => {
  const root = join(import.meta.dirname, '..');
  const knip = join(root, 'node_modules', 'knip', 'bin', 'knip.js');
  const { stdout, stderr } = spawnSync(process.execPath, [knip, '--no-progress'], {
    cwd: root,
    encoding: 'utf8',
  });
  // What waits for a feature to come is named in knip.jsonc.
  expect(stdout + stderr).toBe('');
});
