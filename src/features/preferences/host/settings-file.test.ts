/*
 * Runs the settings file against a real folder that each test gets anew. One test plays a page and
 * the host in turn on the same file, the other takes away the place to write to.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openUserData } from '../../userdata/host/userdata.ts';
import { openSettingsFile, sanitizeSettingsForRenderer } from './settings-file.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a page replaces its own fields as a whole and never touches the account or the device id', () => {
  const settings = openSettingsFile(openUserData(folder));
  const auth = { userUuid: 'u1', desktopTokenEnc: 'c2VjcmV0', desktopTokenSafeStorage: true };
  settings.savePageSettings({ livePreview: { open: true, width: 300 }, secureCredentials: { key: 'x' } });
  settings.write('auth', auth);
  settings.write('telemetry', { deviceId: 'd1' });

  const shown = sanitizeSettingsForRenderer(settings.read());
  expect(JSON.stringify(shown)).not.toMatch(/c2VjcmV0|secureCredentials/);
  // The page sends back what it was shown, with no token in `auth` and an empty `telemetry`. Both
  // fields are dropped, so the host's values stay. `livePreview` is replaced and not merged, so
  // its width of 300 goes.
  settings.savePageSettings({ ...shown, livePreview: { open: false }, telemetry: {}, updateChannel: 'beta' });
  settings.savePageSettings('nonsense');
  expect(settings.read()).toEqual({
    livePreview: { open: false },
    updateChannel: 'beta',
    auth,
    telemetry: { deviceId: 'd1' },
  });
});

test('settings that cannot be written are no success', () => {
  // A plain file stands where the folder should be, so nothing can be written below it.
  writeFileSync(join(folder, 'file'), '');
  const settings = openSettingsFile(openUserData(join(folder, 'file')));
  expect(() => settings.savePageSettings({ updateChannel: 'beta' })).toThrow();
});
