import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { documentsFolder, personalFolder, userDataFolder } from './folders.ts';

afterEach(() => vi.unstubAllEnvs());

test.runIf(process.platform === 'linux')(
  'the folders follow the desktop, and the environment before it',
  () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    vi.stubEnv('HOME', home);
    vi.stubEnv('XDG_CONFIG_HOME', 'not/absolute');
    vi.stubEnv('XDG_DOCUMENTS_DIR', '');
    expect(userDataFolder()).toBe(join(home, '.config', 'Quorvia'));
    expect(documentsFolder()).toBe(join(home, 'Documents'));

    vi.stubEnv('XDG_CONFIG_HOME', home);
    writeFileSync(
      join(home, 'user-dirs.dirs'),
      '# comment\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\nXDG_DESKTOP_DIR="$HOME/Schreibtisch"\n',
    );
    expect(userDataFolder()).toBe(join(home, 'Quorvia'));
    expect(documentsFolder()).toBe(join(home, 'Dokumente'));
    expect([personalFolder('Desktop'), personalFolder('Downloads')]).toEqual([
      join(home, 'Schreibtisch'),
      join(home, 'Downloads'),
    ]);
    vi.stubEnv('XDG_DOCUMENTS_DIR', '/papers');
    expect(documentsFolder()).toBe('/papers');
    rmSync(home, { recursive: true });
  },
);
