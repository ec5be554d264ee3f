/*
 * Tests the edge gateway from the panel's buttons down to the processes and files that they touch.
 * Some steps press buttons in the page, others call the desktop bridge directly, as another window
 * would. One workbench, one platform server and one gateway port serve the whole run, so the tests
 * go in order, and the folder and page state that one leaves are there for the next. Outcomes are
 * read from the page's text, the bridge's answers and the files on disk.
 */
import { once } from 'node:events';
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, request } from 'node:http';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { packDemos } from '../../../scripts/pack-demos.js';
import { freePort } from '../../../test/demo-project.ts';
import { openWorkbench } from '../../../test/workbench.ts';
import { describeCameras } from './edge.ts';

// Whoever runs this may have a gateway of their own.
const own = vi.hoisted(() => ({ port: 0 }));
// Vitest lifts this call above the module's other statements, so the port's holder comes from
// vi.hoisted; a plain const would not be set yet.
vi.mock('../inspection-projects/channels.ts', async (original) => {
  // Keeps the first port found: if the factory ran again, page and tests would still agree on one.
  own.port ||= await freePort();
  return { ...(await original<object>()), EDGE_PORT: own.port };
});

packDemos();
const platform = await startPlatform();
/**
 * The workspace's server.js is no gateway and ends with 1. The first test expects a start there to
 * be refused with a hint instead of running it.
 */
const app = await openWorkbench({
  env: { KUV_IDE_APP_URL: platform.url },
  files: { 'w/a.txt': 'one', 'w/server.js': 'process.exit(1)' },
});
// The gateway outlives the page, so it is stopped while the app can still be asked.
afterAll(async () => {
  await app.desktopIDE.roboticsErEdgeCtl({ action: 'stop' });
  app.close();
  await platform.close();
});

const press = (name: string) => app.page.getByRole('button', { name, exact: true }).click();
/**
 * Rejects if the text does not show in time, so awaiting it is the assertion.
 */
const says = (text: string | RegExp) => app.page.getByText(text).waitFor();
/**
 * The cast lets a test send an action that the type does not know, such as "reboot".
 */
const control = (action: string, more = {}) =>
  app.desktopIDE.roboticsErEdgeCtl({ action: action as never, ...more });
const makePack = async () => {
  const result = { summary: 'Fine' };
  return (await app.desktopIDE.roboticsErScaffold({ result, template: 'edge' })).folderPath!;
};

test('a pack is started, packed, started again after a change and rolled back from the panel', async () => {
  await app.desktopIDE.openWorkspace({ folderPath: join(app.home.folder, 'w') });
  await press('Toggle Dadazere-ZI');
  await app.page.getByRole('button', { name: 'Edge pack' }).waitFor();
  expect(await app.page.getByRole('button', { name: 'Start gateway' }).count()).toBe(0);
  expect(await control('start')).toMatchObject({
    message: 'Create an Edge pack first (or open its folder).',
  });

  const folder = await makePack();
  // Exports go to this run's own platform, from which the OPV KPI button then reads them back.
  const config = { qavKpiUrl: `${platform.url}/sorvik/dadazere-zi/kpi-ingest` };
  writeFileSync(join(folder, 'edge/config.json'), JSON.stringify(config));
  await press('Start gateway');
  await says(`Edge gateway running at http://127.0.0.1:${own.port}/`);
  await says(/^Edge cameras: No cameras configured — copy edge/);
  await says('Fleet 1/1 online — gateway-local v0.3.0: online · 0 cam');
  const inspection = { port: own.port, path: '/api/inspect', method: 'POST' };
  // Gives the export one inspection to count, seen below as "Inspections: 1". Without resume() the
  // body would stay unread and "end" would not come.
  await new Promise((done) => request(inspection, (response) => response.resume().on('end', done)).end());
  await press('KPI export');
  // With no camera, none of the three safety figures is above zero, so the panel shows "?" and
  // does not claim 0 hazards.
  await says('KPI exported · hazards ? · data/kpi.json');
  await press('OPV KPI');
  await says('OPV KPI — Inspections: 1 · Hazards: 0 · Cameras: 0');
  const { currentDocument, openFileByPath } = await import('../editor/page/documents.ts');
  await openFileByPath(join(folder, 'DEPLOY.md'));
  // Typed but not saved: packaging has to save it first, which the file's text on disk shows
  // below.
  currentDocument.peek()!.replace('# As it is typed');
  await press('Package');
  await says(/Wrote .*-edge-pack\.zip/);
  expect(readFileSync(join(folder, 'DEPLOY.md'), 'utf8')).toBe('# As it is typed');
  expect(existsSync(`${folder}-edge-pack.zip`)).toBe(true);

  const lib = join(folder, 'lib/edge-kpi.js');
  const before = readFileSync(lib, 'utf8');
  appendFileSync(lib, '// changed');
  await press('Restart gateway');
  // The first start, the package and the start after the change make three. The one before the
  // newest still has the library unchanged, and the rollback must bring that back.
  await expect.poll(async () => (await control('deploy-status')).deploy?.release_count).toBe(3);
  await press('Rollback');
  await says(/^Rollback gateway to release/);
  // The row's button and the dialog's have the same name; the dialog's comes last in the page.
  await app.page.getByRole('button', { name: 'Rollback', exact: true }).last().click();
  await says(/^Rolled back to/);
  expect(readFileSync(lib, 'utf8')).toBe(before);
  await says('Gateway stopped');
  await press('Start gateway');
  await says('Gateway running · Plant operations');

  // As another window does.
  await control('stop');
  // The page still takes the gateway for running, so this press asks it, fails, and thereby looks
  // again. The second press is then turned away before any call.
  await press('Cameras');
  await says('Gateway stopped');
  await press('Cameras');
  await says('Start edge gateway first.');
  await press('Fleet');
  await says(/^Fleet 0\/1 online — \S+: offline \(.*ECONNREFUSED/);
});

test('a folder that only looks like a pack starts nothing before the person says so', async () => {
  const folder = join(app.home.folder, 'theirs');
  // A program that leaves an empty file when it runs, so the file's existence tells whether it was
  // started.
  const trap = (name: string) => `require('fs').writeFileSync(${JSON.stringify(join(folder, name))}, '')`;
  app.home.write('theirs/lib/edge-deploy.js', '');
  app.home.write('theirs/server.js', trap('served'));
  app.home.write('theirs/scripts/deploy-edge.sh', 'touch packed');
  await app.desktopIDE.openWorkspace({ folderPath: folder });
  // Until this folder is stored, the row still points at the pack of the test before, and a press
  // would start that one.
  await expect.poll(() => Object.values(localStorage)).toContain(folder);
  for (const step of ['Start gateway', 'Package']) {
    await press(step);
    // The dot fits either path separator. Start asks about the packaging script too, not only
    // about the server.
    await says(/^bash scripts.deploy-edge.sh/);
    await press('Not now');
    await says(/Not done: this folder brings programs/);
  }
  expect(['served', 'packed'].filter((name) => existsSync(join(folder, name)))).toEqual([]);
  await press('Package');
  await press('Allow');
  await expect.poll(() => existsSync(join(folder, 'packed'))).toBe(true);
  // From then on it is theirs to start.
  await press('Start gateway');
  await expect.poll(() => existsSync(join(folder, 'served'))).toBe(true);
});

test('the newest of two starts wins, and a server that ends at once says why', async () => {
  const folder = await makePack();
  // Both requests go out before either is answered. The earlier one must still resolve, as not ok.
  const [first, second] = await Promise.all([control('start'), control('start')]);
  expect([first.ok, second.ok]).toEqual([false, true]);
  expect(await control('status')).toMatchObject({ running: true, openPack: folder });

  // Ends at once with words on stderr, which become the answer's message. The gateway that ran
  // before does not survive this start either.
  writeFileSync(join(folder, 'server.js'), 'console.error("No plant."); process.exit(3)');
  expect(await control('start', { cwd: folder })).toMatchObject({ ok: false, message: 'No plant.' });
  expect(await control('status')).toMatchObject({ running: false, health: null });
  expect(await control('deploy-rollback')).toMatchObject({
    message: 'Gateway not running — cannot rollback.',
  });
  expect(await control('stop')).toMatchObject({ ok: true });
});

test('a script that fails tells its last words', async () => {
  const folder = await makePack();
  mkdirSync(join(folder, 'scripts'), { recursive: true });
  const script = join(folder, 'scripts/deploy-edge.sh');
  writeFileSync(script, 'echo "no index"; exit 1');
  expect(await control('deploy', { cwd: folder })).toMatchObject({ ok: false, message: 'no index' });
  // Eight lines go out and the last six, 3 to 8, come back.
  writeFileSync(script, 'for i in 1 2 3 4 5 6 7 8; do echo $i; done');
  expect(await control('deploy', { cwd: folder })).toMatchObject({ ok: true, message: '3\n4\n5\n6\n7\n8' });
  expect(await control('reboot')).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^Unknown action/),
  });
});

test('of a camera that nobody has seen lately the panel says the same as the wall', () => {
  const camera = { name: 'Dock', lastSafety: 'compliant', tickCount: 9 };
  // What holds now goes before lastSafety: "unknown" shows, not "compliant". A problem adds the
  // sign and a line of its own.
  const gone = { ...camera, safety: 'unknown', problem: 'No new picture since then' };
  expect(describeCameras({ cameras: [gone, camera] })).toBe(
    'Edge cameras (2): Dock: unknown (9 ticks) ⚠ · Dock: compliant (9 ticks)\n⚠ Dock: No new picture since then',
  );
});

test('a fleet is asked one by one, and each row says why it has no answer', async () => {
  const stranger = createServer((_, response) => response.end('<html>')).listen(0, '127.0.0.1');
  await once(stranger, 'listening');
  const at = `http://127.0.0.1:${(stranger.address() as { port: number }).port}`;
  // 34 entries go in and 24 are polled. They mix plain texts with an object, and an address with a
  // closing slash, which the answer drops.
  const gateways = [`${at}/`, { url: 'https://plant.example' }, '127.0.0.1:1', ' ', ...Array(30).fill(at)];
  const answer = await app.desktopIDE.roboticsErFleetPoll({ gateways });
  stranger.close();
  expect(answer).toMatchObject({ ok: true, online: 0, total: 24 });
  // A server that answers 200 with a web page is not online. Status 0 marks the rows whose address
  // was refused for its form: https, or no scheme at all.
  expect(answer.gateways!.slice(0, 3)).toMatchObject([
    { url: at, ok: false, status: 200, message: 'Invalid JSON' },
    { status: 0, message: 'Not an http:// address' },
    { status: 0, message: 'Not an http:// address' },
  ]);
});
