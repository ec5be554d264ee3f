/*
 * Runs registerLinks in a temporary home, with a fake xdg-mime that writes the choice into the
 * very list that registerLinks reads back.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { registerLinks } from './links.ts';

afterEach(() => vi.unstubAllEnvs());

test.runIf(process.platform === 'linux')('links lead to the copy that was started last', async () => {
  const home = mkdtempSync(join(tmpdir(), 'links-'));
  const chosen = join(home, 'config', 'mimeapps.list');
  mkdirSync(join(home, 'config'));
  // The third argument becomes the key and the second its value, as in
  // x-scheme-handler/kuv-ide=quorvia.desktop. Each call replaces the list and adds one line to the
  // file that counts the calls.
  writeFileSync(
    join(home, 'xdg-mime'),
    `#!/bin/sh\necho "$3=$2" > '${chosen}'; echo asked >> '${home}/asked'\n`,
  );
  chmodSync(join(home, 'xdg-mime'), 0o755);
  vi.stubEnv('PATH', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, 'config'));
  vi.stubEnv('XDG_DATA_HOME', join(home, 'data'));

  const installed = () => registerLinks(['node', '/opt/quorvia/quorvia'], '/opt/quorvia/quorvia.svg');
  await installed();
  await registerLinks(['node', '/src/host.js']);
  expect(readFileSync(chosen, 'utf8')).toContain('kuv-ide=quorvia-links.desktop');
  await installed();
  await installed();
  expect(readFileSync(chosen, 'utf8')).toContain('kuv-ide=quorvia.desktop');
  // Four calls, three questions: the last one finds itself chosen and its entry unchanged, and
  // returns early.
  expect(readFileSync(join(home, 'asked'), 'utf8')).toBe('asked\n'.repeat(3));
  rmSync(home, { recursive: true });
});
