/*
 * Checks the loading of the configuration against real files in a temporary folder that is made
 * before each test and removed after it. `load` writes the files, then hands over an explicit
 * environment, so the variables of the test process play no part. The cases cover which source
 * wins, how the platform's address is chosen, how numbers are limited and how credentials are
 * taken out.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DEFAULT_CONFIG } from '../../messages/messages.ts';
import { loadConfig, takeCredentials } from './config.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'config-'));
});
afterEach(() => rmSync(root, { recursive: true }));

/** Loads the configuration of an application in `app/`, started from `bin/`. */
function load(env: Record<string, string>, files: Record<string, string> = {}) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
  // Without a `commandFolder` this is a run from the sources, so `.env` in `root`, the parent of
  // `app/`, is read when no address is known yet.
  return loadConfig({ appFolder: join(root, 'app'), executableFolder: join(root, 'bin'), env });
}

test('the environment wins over the files, an earlier file over a later one', () => {
  // Files fill only variables that are undefined: an empty string counts as set and keeps
  // `from-file` out.
  const env = { KUV_IDE_USER_UUID: '' };
  // A key ends at the first `=`, so `?a=b` stays in the value. `export KUV_IDE_DOCS_URL` is taken
  // whole as a key, lacks the prefix and is dropped like `HOME`.
  const config = load(env, {
    'app/ide.env': `# the platform\r\nAPP_URL = "https://One.example/base//"\r\nKUV_IDE_USER_UUID=from-file\r\n`,
    'app/.env.ide': `APP_URL=https://two.example\nexport KUV_IDE_DOCS_URL=https://no.example\nHOME=/nowhere`,
    'bin/.env.ide': `KUV_IDE_AI_ENDPOINT='https://ai.example/?a=b'`,
  });
  expect(config.baseUrl).toBe('https://one.example/base');
  expect(config.endpoints.agentStream).toBe('https://one.example/base/sorvik/ai-chat-stream');
  expect(config.endpoints.generate).toBe('https://ai.example/?a=b');
  expect(config.endpoints.docs).toBe('https://one.example/base/docs');
  expect(config.userUuid).toBe('');
  expect(env).not.toHaveProperty('HOME');
});

test('what stands beside the start command of an installed copy holds over what came with a version', () => {
  const files = {
    'app/versions/1.0.0/ide.env': 'APP_URL=https://packed.example\nKUV_IDE_USER_UUID=packed',
    'app/ide.env': 'APP_URL=https://own.example',
  };
  // Called only for the files it writes; its result is not used.
  load({ APP_URL: 'https://any.example' }, files);
  const appFolder = join(root, 'app', 'versions', '1.0.0');
  // The command folder is read first and gives the address; the version's own folder then fills
  // only the missing user id.
  const config = loadConfig({ appFolder, commandFolder: join(root, 'app'), env: {} });
  expect(config).toMatchObject({ baseUrl: 'https://own.example', userUuid: 'packed', packaged: true });
});

test('an invalid first choice leads to the homepage, not to the second choice', () => {
  // The first variable that is not empty is chosen before its form is checked, so an invalid one
  // leaves only the homepage.
  const config = load(
    { KUV_IDE_APP_URL: 'not an address', APP_URL: 'https://second.example' },
    { 'app/package.json': '{"version":"2.1.0","homepage":"https://home.example/"}' },
  );
  expect(config).toMatchObject({ baseUrl: 'https://home.example', version: '2.1.0' });
});

test('a run from the sources takes the address of the platform project around it', () => {
  // Here a later line wins and an empty one is skipped, which leaves `b.example`. Keys other than
  // `APP_URL` are ignored.
  const files = {
    '.env': 'APP_URL=https://a.example\nAPP_URL=\nAPP_URL=https://b.example\nKUV_IDE_DOCS_URL=x',
  };
  expect(load({}, files).endpoints.docs).toBe('https://b.example/docs');
});

test('without a platform address there is no start', () => {
  expect(() => load({})).toThrow(DEFAULT_CONFIG);
  expect(() => load({ APP_URL: 'ftp://files.example' })).toThrow(DEFAULT_CONFIG);
});

// Some limits clamp and others fall back: an interval of 1000 is raised to 900,000, while a
// timeout of 7999, just below its range, gives the default of 30,000. A development server on the
// platform's own origin is replaced, whatever the case of its host.
test.each([
  ['KUV_IDE_AUTO_UPDATE_INTERVAL_MS', '1000', (c: Config) => c.updates.checkIntervalMs, 900_000],
  ['KUV_IDE_AUTO_UPDATE_INTERVAL_MS', 'often', (c: Config) => c.updates.checkIntervalMs, 21_600_000],
  ['KUV_IDE_MANIFEST_FETCH_TIMEOUT_MS', '7999', (c: Config) => c.updates.manifestTimeoutMs, 30_000],
  ['KUV_IDE_SSE_FIRST_RESPONSE_MS', '0', (c: Config) => c.streamFirstResponseMs, 90_000],
  ['KUV_IDE_SSE_FIRST_RESPONSE_MS', '9999999999', (c: Config) => c.streamFirstResponseMs, 2_147_483_647],
  ['KUV_IDE_COMPOSER_BUNDLE_MAX_CHARS', '5000000', (c: Config) => c.composerBundleMaxChars, 1_200_000],
  ['KUV_IDE_DEV_SERVER_URL', 'https://APP.example/x', (c: Config) => c.devServerUrl, 'http://localhost:5173'],
  [
    'KUV_IDE_DEV_SERVER_URL',
    'http://localhost:3000/',
    (c: Config) => c.devServerUrl,
    'http://localhost:3000',
  ],
])('%s=%s', (name, value, read, result) => {
  expect(read(load({ APP_URL: 'https://app.example', [name]: value }))).toBe(result);
});
type Config = ReturnType<typeof load>;

test('credentials leave the environment', () => {
  // Values are trimmed; one that is blank is neither taken nor deleted.
  const env = { GOOGLE_CREDENTIALS_JSON: ' {} ', KUV_IDE_VERTEX_MODEL: ' ', PATH: '/bin' };
  expect([...takeCredentials(env)]).toEqual([['gcp.vertex.credentials_json', '{}']]);
  expect(env).toEqual({ KUV_IDE_VERTEX_MODEL: ' ', PATH: '/bin' });
});
