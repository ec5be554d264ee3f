/*
 * Checks when the live preview may start a demo's project, and when it has to ask first. One side
 * is a folder that merely bears a demo's package name, the other a project that the app has
 * prepared itself, and a copy of it. The programs in the stranger's folder and the npm script note
 * their start in one file, so a test can tell that nothing ran. The host is called directly as
 * well, since the rule must hold without the page's question.
 */
import { chmodSync, cpSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { packDemos } from '../../../../scripts/pack-demos.js';
import { freePort } from '../../../../test/demo-project.ts';
import { openWorkbench, type Workbench } from '../../../../test/workbench.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

/** Each program that starts leaves its name in the home folder. */
const mark = (name: string) =>
  `require('node:fs').appendFileSync(process.env.HOME + '/started', '${name} ');`;
/**
 * Installs nothing real: it notes its call and leaves the lock file that npm would write into
 * `node_modules`.
 */
const NPM =
  '#!/bin/sh\nprintf "npm " >> "$HOME/started"\nmkdir -p node_modules\necho {} > node_modules/.package-lock.json\n';
const ANSWER = `require('node:http').createServer((_, response) => response.end('up')).listen(process.env.PORT, '127.0.0.1');`;

/**
 * The package name is the one of the launch demo, which is all that ties this folder to it. The
 * seed would also write a data file, so a start that was not allowed shows in the folder's listing
 * too.
 */
const THEIRS = {
  'theirs/package.json': '{ "name": "launch-countdown-demo", "scripts": { "preinstall": "touch /tmp/x" } }',
  'theirs/database/seed.js': `${mark('seed')} require('node:fs').mkdirSync('data'); require('node:fs').writeFileSync('data/a.json', '{}')`,
  'theirs/server.js': mark('server') + ANSWER,
  'theirs/index.html': '<h1>Theirs</h1>',
};

let workbench: Workbench;
// `void` keeps a result from being returned, as Vitest would take a returned function for a
// cleanup.
beforeAll(() => void packDemos());
beforeEach(async () => {
  const server = await startPageServer('', '');
  workbench = await openWorkbench({ files: { 'bin/npm': NPM, ...THEIRS }, server });
  // Others may run a demo on this machine.
  const { demoNamed } = await import('../demos.ts');
  // Changes the shared demo object, from which the page takes both the port to start on and the
  // address to show.
  Object.assign(demoNamed('launch')!, { port: await freePort() });
  const bin = join(workbench.home.folder, 'bin');
  chmodSync(join(bin, 'npm'), 0o755);
  vi.stubEnv('PATH', `${bin}:${process.env.PATH}`);
  vi.stubEnv('TERM', 'dumb');
  // Vitest calls this after each test. The demo's server is stopped first, while the page server
  // is still up.
  return async () => {
    await workbench.desktopIDE.stopGuidedDemoServer();
    server.close();
  };
});
afterAll(() => void vi.unstubAllEnvs());

const at = (path: string) => join(workbench.home.folder, path);
/**
 * No file means that no program has started, which reads as an empty string.
 */
const started = () => (existsSync(at('started')) ? readFileSync(at('started'), 'utf8').trim() : '');
const press = (name: string) => workbench.page.getByRole('button', { name, exact: true }).click();
const preview = () => workbench.page.getByRole('button', { name: 'Toggle Live Preview' }).click();
const address = () => workbench.page.getByLabel('Address').inputValue();
const questions = () => workbench.page.getByText('Allow what this folder brings along?').count();
async function open(name: string): Promise<void> {
  const { folder } = await import('../../workspace/page/folder.ts');
  await workbench.desktopIDE.openWorkspace({ folderPath: at(name) });
  // The host answers before the page has necessarily caught up, and the preview looks at the
  // page's folder.
  await expect.poll(() => folder.value).toBe(at(name));
}

test('a folder with a name of a demo but no server shows its page without a question', async () => {
  // Without this file there is nothing to start, so the package name alone must not raise the
  // question.
  rmSync(at('theirs/server.js'));
  await open('theirs');
  await preview();
  await expect.poll(address).toMatch(/theirs\/index\.html$/);
  expect(started()).toBe('');
});

test("a stranger's folder with a demo's name starts nothing and gets nothing written, unless the person says so", async () => {
  const before = readdirSync(at('theirs'), { recursive: true });
  await open('theirs');
  await preview();
  for (const command of ['npm install', 'node database/seed.js', 'node server.js']) {
    await workbench.page.getByText(command).waitFor();
  }
  // These calls go past the page, so the refusal has to come from the host.
  for (const asked of [
    await workbench.desktopIDE.startGuidedDemoServer({}),
    await workbench.desktopIDE.runGuidedDemoShell({ command: 'npm install' }),
  ]) {
    expect(asked).toMatchObject({ ok: false, message: expect.stringContaining('you have not allowed') });
  }
  await press('Not now');
  // From here on it is a folder like any other.
  await expect.poll(address).toMatch(/theirs\/index\.html$/);
  // Closes the preview and opens it again. The refusal is remembered for this folder, so no second
  // question appears.
  await preview();
  await preview();
  await expect.poll(address).toMatch(/theirs\/index\.html$/);
  expect(await questions()).toBe(0);
  expect(started()).toBe('');
  expect(readdirSync(at('theirs'), { recursive: true })).toEqual(before);
});

test('a demo opens its preview with one click, and its copy with one question in its life', async () => {
  // Its packages come from here.
  vi.stubEnv('NODE_PATH', join(import.meta.dirname, '../../../../node_modules'));
  const demo = await workbench.desktopIDE.prepareGuidedDemoWorkspace({ slug: 'launch' });
  if (!demo.ok) throw new Error(demo.message);
  await preview();
  await expect.poll(address).toMatch(/^http:.*\/dashboard\.html$/);
  expect(await questions()).toBe(0);

  // The copy has the same content at another path, which is enough to need the person's consent.
  cpSync(demo.folderPath, at('copy'), { recursive: true });
  rmSync(at('copy/README.md'));
  await open('copy');
  await preview();
  await press('Allow');
  await expect.poll(address).toMatch(/^http:.*\/dashboard\.html$/);
  // Starting the copy must not put back a file that the person has removed.
  expect(existsSync(at('copy/README.md'))).toBe(false);

  // Going away and coming back shows that the consent is kept for the folder and not just for the
  // current visit.
  await open('theirs');
  await open('copy');
  await preview();
  await expect.poll(address).toMatch(/^http:.*\/dashboard\.html$/);
  expect(await questions()).toBe(0);
});

test('what an earlier version has put into such a folder does not make it ours', async () => {
  await open('theirs');
  await workbench.desktopIDE.syncGuidedDemoTemplate({ slug: 'launch' });
  // The mark is still in the file, so the sync has not replaced the stranger's server.
  expect(readFileSync(at('theirs/server.js'), 'utf8')).toContain("'server '");
  await preview();
  await workbench.page.getByText('Allow what this folder brings along?').waitFor();
});
