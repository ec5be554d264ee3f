import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import { type AddressInfo, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { packDemos } from '../../../scripts/pack-demos.js';
import { freePort } from '../../../test/demo-project.ts';
import { resultFingerprint, safetyRank } from '../inspection/analysis.ts';
import { buildScaffoldFiles } from '../inspection-projects/host/files.ts';

const run = promisify(execFile);
const pack = createRequire(join(import.meta.dirname, 'pack/lib/'));

const ends: (() => void)[] = [];
beforeAll(() => void packDemos());
afterEach(() => {
  for (const end of ends.splice(0)) end();
});

function writePack(files: Readonly<Record<string, unknown>> = {}, plantName = 'Насосная № 2'): string {
  const root = mkdtempSync(join(tmpdir(), 'edge-'));
  ends.push(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'pack');
  const result = { summary: 'First', safety: { status: 'watch', hazards: [] } };
  const made = buildScaffoldFiles({ template: 'edge', plantName, result });
  const own = Object.entries(files).map(([path, value]) => ({ path, content: JSON.stringify(value) }));
  for (const { path, content } of [...made, ...own]) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
  return folder;
}

async function startGateway(folder: string, env: Readonly<Record<string, string>> = {}) {
  const port = await freePort();
  const url = `http://127.0.0.1:${port}`;
  const options = { cwd: folder, env: { ...process.env, PORT: String(port), ...env } };
  let child: ChildProcess;
  const start = async () => {
    child = spawn(process.execPath, ['server.js'], options);
    await once(child.stdout!, 'data');
  };
  const stop = async () => {
    child.kill('SIGKILL');
    await once(child, 'exit');
  };
  ends.unshift(() => void child.kill('SIGKILL'));
  await start();
  const ask = async (path: string, init?: RequestInit) => {
    const response = await fetch(url + path, init);
    return { status: response.status, ...(await response.json()) };
  };
  return {
    port,
    url,
    start,
    stop,
    get: ask,
    post: (path: string, body?: unknown) =>
      ask(path, { method: 'POST', ...(body !== undefined && { body: JSON.stringify(body) }) }),
  };
}

type Answer = (request: IncomingMessage, response: ServerResponse, body: string) => void;

/** Cameras, models and webhooks, by their path. */
async function startWorld(answers: Readonly<Record<string, Answer>>) {
  const heard: { path: string; headers: IncomingMessage['headers']; body: string }[] = [];
  const server = createServer(async (asked, response) => {
    const body = Buffer.concat(await asked.toArray()).toString();
    const path = asked.url!;
    heard.push({ path, headers: asked.headers, body });
    answers[path]!(asked, response, body);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  ends.push(() => {
    server.closeAllConnections();
    server.close();
  });
  const at = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { at, url: `http://${at}`, heard: (path: string) => heard.filter((one) => one.path === path) };
}

const PICTURE = Buffer.alloc(4_000, 'picture ');
const sendPicture: Answer = (_, response) => response.setHeader('Content-Type', 'image/jpeg').end(PICTURE);
const sendJson =
  (value: unknown, status = 200): Answer =>
  (_, response) =>
    response.writeHead(status).end(JSON.stringify(value));

test.each([
  [null, 'watch::', 1],
  [{ safety: { hazards: ['spill', 'no guard'] } }, 'watch::spill|no guard', 1],
  [{ safety: { status: 'Hazard', hazards: 'spill' } }, 'Hazard::spill', 2],
  [
    { safety: { status: 'hazard', hazards: [{ what: 'spill', at: [1, 2], risk: 'high' }, null] } },
    'hazard::spill · high',
    2,
  ],
  [{ safety: 'hazard' }, 'hazard::', 2],
  [{ safety: 'fine' }, 'watch::', 1],
  [{ safety: { status: 'critical' } }, 'critical::', 1],
  [{ safety: { status: 'compliant', hazards: [] } }, 'compliant::', 0],
] as const)('the gateway and the workbench agree on how safe %j is', (result, fingerprint, rank) => {
  const own = pack('./edge-camera-watch.js');
  expect([own.resultFingerprint(result), resultFingerprint(result as never)]).toEqual([
    fingerprint,
    fingerprint,
  ]);
  const status = fingerprint.split('::')[0]!;
  expect([own.safetyRank(status), safetyRank(status)]).toEqual([rank, rank]);
});

const says = (status: unknown, hazards: unknown = []) => ({ safety: { status, hazards } });
const look = { result: says('compliant'), ageSec: 10, everySec: 15, error: null };

test.each([
  ['fine', {}, 'compliant', null],
  ['in capitals', { result: says(' Compliant ') }, 'compliant', null],
  ['between fine and bad', { result: says('watch') }, 'watch', null],
  ['fine, yet with a hazard', { result: says('compliant', ['spill']) }, 'watch', null],
  ['without a status', { result: {} }, 'watch', null],
  ['with a word that nobody knows', { result: says('safe') }, 'unknown', 'The verdict cannot be read: safe'],
  ['with no word at all', { result: says({}) }, 'unknown', 'The verdict cannot be read: [object Object]'],
  ['new', { result: null, ageSec: null }, 'unknown', 'Not seen yet'],
  ['slow to answer', { ageSec: 45 }, 'compliant', null],
  ['too slow', { ageSec: 46 }, 'unknown', 'No new picture since then'],
  ['looked at each hour', { ageSec: 3_600, everySec: 3_600 }, 'compliant', null],
  ['broken', { error: 'timeout' }, 'unknown', 'timeout'],
  ['broken after it was to be watched', { result: says('watch'), error: 'timeout' }, 'unknown', 'timeout'],
  ['broken after a hazard', { result: says('hazard'), error: 'timeout' }, 'hazard', 'timeout'],
  ['not watched', { result: null, ageSec: null, everySec: 0 }, 'unknown', expect.stringContaining('Restart')],
])('a camera that is %s', (_, change, safety, problem) => {
  expect(pack('./edge-safety.js').judgeCamera({ ...look, ...change })).toEqual({ safety, problem });
});

test.each([
  [[], 'unknown'],
  [['compliant'], 'compliant'],
  [['compliant', 'watch'], 'watch'],
  [['unknown', 'watch', 'compliant'], 'unknown'],
  [['compliant', 'hazard', 'unknown'], 'hazard'],
])('a plant whose cameras are %j is %s', (cameras, state) => {
  const rows = cameras.map((safety) => ({ safety }));
  expect(pack('./edge-safety.js').judgePlant(rows)).toBe(state);
});

test.each([
  [{ x: 0.9, w: 0.5 }, `crop=iw*${1 - 0.9}:ih*1:iw*0.9:ih*0`],
  [{ x: 100, y: 50.4, width: 640, height: 480 }, 'crop=640:480:100:50'],
  [{ w: 0 }, ''],
  [{ x: 'left' }, ''],
  [undefined, ''],
])('the region %j is cut out with %j', (roi, filter) => {
  expect(pack('./edge-roi.js').ffmpegCropFilter(roi)).toBe(filter);
});

test('a setting comes from the environment, else from the first file that says something', () => {
  const folder = writePack({
    'edge/config.json': { plantWebhookUrl: '  ', fleetPollSec: 0, port: 4000, kpiExportIntervalSec: 'often' },
    'edge/config.example.json': {
      plantWebhookUrl: ' http://a/ ',
      fleetPollSec: 90,
      cameraWatchEnabled: false,
    },
  });
  const { readConfig, periodOf } = pack('./edge-config.js');
  expect(readConfig(folder)).toMatchObject({
    plantWebhookUrl: 'http://a/',
    fleetPollSec: 90,
    port: 4000,
    kpiExportIntervalSec: 300,
    cameraWatchEnabled: false,
    gatewayId: 'gateway-local',
  });
  writeFileSync(join(folder, 'edge/config.json'), '\uFEFF{"port": 4001}');
  expect(readConfig(folder).port).toBe(4001);
  // A timer takes more for no time at all.
  expect([periodOf(1e12, 300, 60), periodOf(2, 15, 5), periodOf('x', 15, 5)]).toEqual([
    2 ** 31 - 1,
    5_000,
    15_000,
  ]);
});

test('only this machine reaches it, only its own page may change something, and no secret is among its files', async () => {
  const folder = writePack({
    'edge/config.json': {},
    'edge/cameras.json': {},
    '.env': {},
    '../pack2/a.json': {},
  });
  const { port, url, get } = await startGateway(folder);
  const ask = (line: string, headers = {}) =>
    new Promise<string>((resolve) => {
      const [method, path] = line.split(' ');
      request({ port, host: '127.0.0.1', method, path, headers }, async (response) => {
        const text = Buffer.concat(await response.toArray()).toString();
        const { 'content-type': type = '', 'access-control-allow-origin': origin = '' } = response.headers;
        resolve(
          [response.statusCode, type.split(';')[0], origin, type ? '' : text].filter(Boolean).join(' '),
        );
      }).end();
    });
  const answers = {
    'GET /': '200 text/html',
    'GET /edge/cameras.example.json?x': '200 application/json',
    'GET /edge/cameras.json': '404 Not found',
    'GET /.env': '404 Not found',
    'GET /edge/../edge/config.json': '404 Not found',
    'GET /%2e%2e/pack2/a.json': '403 Forbidden',
    'GET /lib': '404 Not found',
    'GET /%': '404 Not found',
    'GET /api/other': '404 Not found',
    'HEAD /': '405',
    'POST /api/health': '405 Method not allowed',
    'POST /api/cameras/%/tick': '404 application/json',
  };
  for (const [line, answer] of Object.entries(answers))
    expect(`${line}: ${await ask(line)}`).toBe(`${line}: ${answer}`);
  expect(await ask('GET /api/result', { Host: `plant.example:${port}` })).toBe('403 Forbidden');
  for (const Origin of ['null', 'http://plant.example', 'http://127.0.0.1:1']) {
    expect(await ask('POST /api/inspect', { Origin })).toBe('403 Forbidden');
    expect(await ask('GET /api/result', { Origin })).toBe('200 application/json');
  }
  expect(await ask('POST /api/inspect', { Origin: url })).toBe(`200 application/json ${url}`);
  expect((await get('/api/telemetry')).inspectCount).toBe(1);
});

test('a spoilt or broken-off request changes nothing and ends nothing', async () => {
  const folder = writePack();
  const { port, get, post, stop, start } = await startGateway(folder);
  await post('/api/inspect', { summary: 'Newest' });
  await post('/api/deploy/snapshot');
  const starts = ['POST /api/inspect', 'POST /api/deploy/rollback', 'GET /index.html', 'nonsense'];
  for (const line of starts) {
    const socket = connect(port, '127.0.0.1');
    socket.on('error', () => {});
    socket.write(`${line} HTTP/1.1\r\nHost: localhost\r\nContent-Length: 50\r\n\r\n{"summary":`);
    await new Promise((resolve) => setTimeout(resolve, 30));
    socket.resetAndDestroy();
  }
  expect(await post('/api/plan', 'x'.repeat(2_000_001))).toMatchObject({
    status: 413,
    message: 'Body too large',
  });
  const half = await fetch(`http://127.0.0.1:${port}/api/plan`, { method: 'POST', body: '{"a"' });
  expect([half.status, (await half.json()).ok]).toEqual([400, false]);
  expect(await get('/api/deploy')).toMatchObject({ rolled_back_at: null });
  await stop();
  await start();
  expect(await get('/api/result')).toMatchObject({ plant: 'Насосная № 2', result: { summary: 'Newest' } });
  const page = await (await fetch(`http://127.0.0.1:${port}/data.js`)).text();
  expect(page).toContain('"summary":"Newest"');
});

test('looks at a camera with a login, tells the plant of what got worse, and keeps every address to itself', async () => {
  const statuses = ['watch', 'hazard', 'hazard'];
  const world = await startWorld({
    '/shot': sendPicture,
    '/analyze': (...given) =>
      sendJson({ ok: true, model: 'm', result: { safety: { status: statuses.shift(), hazards: [] } } })(
        ...given,
      ),
    '/plant': (_, response) => response.writeHead(world.heard('/plant').length === 1 ? 503 : 200).end(),
    '/kpi': (_, response) => response.destroy(),
  });
  const folder = writePack({
    'edge/cameras.json': {
      cameras: [
        { id: '../Line 1', source: `http://admin:s3cret%40@${world.at}/shot`, forwardOnHazard: false },
        { id: 'off', source: 'rtsp://admin:s3cret@127.0.0.1:1/', sourceType: 'rtsp' },
        { id: 'gone', source: `http://admin:s3cret@127.0.0.1:${await freePort()}/shot` },
      ],
    },
    'edge/config.json': {
      qavAnalyzeUrl: `${world.url}/analyze`,
      plantWebhookUrl: `${world.url}/plant`,
      qavKpiUrl: `${world.url}/kpi`,
    },
  });
  // In place of ffmpeg: says what it was given, as the real one does.
  const tools = join(folder, '..', 'tools');
  mkdirSync(tools);
  writeFileSync(join(tools, 'ffmpeg'), '#!/bin/sh\necho "$7: Connection refused" >&2\nexit 1\n');
  chmodSync(join(tools, 'ffmpeg'), 0o755);
  const gateway = await startGateway(folder, { PATH: `${tools}:${process.env.PATH}` });
  const tick = () => gateway.post(`/api/cameras/${encodeURIComponent('../Line 1')}/tick`);

  await expect.poll(() => world.heard('/analyze').length).toBe(1);
  await tick();
  expect(world.heard('/shot')[0]!.headers.authorization).toBe(
    `Basic ${Buffer.from('admin:s3cret@').toString('base64')}`,
  );
  const [first, second] = world.heard('/plant');
  expect(first!.body).toBe(second!.body);
  expect(JSON.parse(second!.body)).toMatchObject({
    plant: 'Насосная № 2',
    result: { safety: { status: 'hazard' }, camera_id: '../Line 1' },
  });
  expect(decodeURIComponent(second!.headers['x-qav-plant'] as string)).toBe('Насосная № 2');
  // It is as bad as before.
  await tick();
  expect(world.heard('/plant')).toHaveLength(2);
  expect(existsSync(join(folder, 'data/cameras/.._Line_1.json'))).toBe(true);

  expect((await gateway.post('/api/kpi/export')).forwards).toEqual([
    { url: 'qavKpiUrl', ok: false, error: 'connection closed' },
  ]);
  const paths = ['health', 'telemetry', 'kpi', 'cameras', 'fleet', 'result'];
  const told = JSON.stringify(await Promise.all(paths.map((path) => gateway.get(`/api/${path}`))));
  expect(told).toContain('source: Connection refused');
  expect(told).toContain('gone: connection refused');
  expect(told).not.toMatch(/s3cret|\/plant\b|\/analyze|\/kpi\b(?!\.json)/);
});

test("asks a model with the plant's own key, and the next model when the first refuses", async () => {
  const key = 'AIza-0123456789';
  const said = 'Here it is: {"summary": "6 bar", "safety": "fine", "playbook": "own"} Bye.';
  const answer = (text: string) => sendJson({ candidates: [{ content: { parts: [{ text }] } }] });
  const answers = [answer(said), answer('I see {nothing'), sendJson({ error: `Bad key ${key}` }, 400)];
  const world = await startWorld({
    '/shot': sendPicture,
    '/models/gemini-dadazere-zi-2-preview:generateContent': sendJson({}, 404),
    '/models/gemini-2.5-flash:generateContent': (...given) => answers.shift()!(...given),
  });
  const camera = { id: 'a', source: `${world.url}/shot`, playbook: 'gauges', prompt: ' Left dial ' };
  const folder = writePack({
    'edge/cameras.json': { cameras: [camera] },
    'edge/config.json': { geminiApiKeyEnv: 'PLANT_KEY' },
  });
  const { get, post } = await startGateway(folder, { PLANT_KEY: key, GEMINI_API_URL: world.url });
  const found = async () => (await get('/api/result')).result;
  await expect.poll(found).toMatchObject({ summary: '6 bar' });
  expect(await found()).toMatchObject({
    safety: { status: 'watch', hazards: [] },
    playbook: 'own',
    plant_name: 'Насосная № 2',
    model: 'gemini-2.5-flash',
    edge_camera: true,
  });
  const [asked] = world.heard('/models/gemini-2.5-flash:generateContent');
  expect(asked!.headers['x-goog-api-key']).toBe(key);
  const [picture, words] = JSON.parse(asked!.body).contents[0].parts;
  expect(Buffer.from(picture.inline_data.data, 'base64')).toEqual(PICTURE);
  expect(words.text.split('\n')).toEqual([
    'Playbook: gauges. Read gauge values; flag out-of-band readings.',
    'Plant/site: Насосная № 2.',
    'Operator note: Left dial',
    'Analyze this camera frame.',
  ]);
  await post('/api/cameras/a/tick');
  expect(await found()).toMatchObject({ summary: 'I see {nothing', playbook: 'gauges' });
  await post('/api/cameras/a/tick');
  expect((await get('/api/cameras')).cameras[0].lastError).toBe(
    'gemini-2.5-flash: HTTP 400 {"error":"Bad key …"}',
  );
});

test('a webhook that refuses is asked again where that may help', async () => {
  const refusals = [404, 500];
  const world = await startWorld({
    '/plant': sendJson({}, 404),
    '/busy': sendJson({}, 429),
    '/robots': (_, response) => response.writeHead(refusals.shift() ?? 200).end(),
  });
  const folder = writePack({
    'edge/config.json': { plantWebhookUrl: `${world.url}/plant`, vlaWebhookUrl: `${world.url}/robots` },
  });
  const { get, post } = await startGateway(folder);
  expect(await post('/api/forward')).toMatchObject({ ok: false, message: 'HTTP 404', attempts: 1 });
  // It counts from the next time on.
  writeFileSync(join(folder, 'edge/config.json'), JSON.stringify({ plantWebhookUrl: `${world.url}/busy` }));
  expect(await post('/api/forward')).toMatchObject({ ok: false, message: 'HTTP 429', attempts: 3 });

  expect(await post('/api/vla-handoff/forward')).toMatchObject({ status: 404, ok: false });
  await post('/api/plan', {
    goal: 'Move',
    steps: [{ id: 1, requires_robot: true }, { requires_robot: 'yes' }],
  });
  expect(await post('/api/vla-handoff/forward')).toMatchObject({ ok: true, attempts: 3 });
  const { intent } = await get('/api/vla-handoff');
  expect(intent).toMatchObject({ goal: 'Move', plant_name: 'Насосная № 2', robot_step_count: 1 });
  expect(JSON.parse(world.heard('/robots')[2]!.body)).toMatchObject({ intent });
});

test('one camera is never looked at twice at once, and who asks meanwhile gets a look of their own', async () => {
  let [now, most] = [0, 0];
  const world = await startWorld({
    '/shot': sendPicture,
    '/analyze': (_, response) => {
      most = Math.max(most, ++now);
      setTimeout(() => {
        now--;
        response.end('{"ok":true,"result":{}}');
      }, 100);
    },
  });
  const folder = writePack({
    'edge/cameras.json': { cameras: [{ id: 'a', source: `${world.url}/shot` }] },
    'edge/config.json': { qavAnalyzeUrl: `${world.url}/analyze` },
  });
  const { get, post } = await startGateway(folder);
  const tick = () => post('/api/cameras/a/tick');
  await Promise.all([tick(), post('/api/cameras/reload'), tick(), tick()]);
  expect(most).toBe(1);
  const [row] = (await get('/api/cameras')).cameras;
  expect(row).toMatchObject({ running: false, lastError: null });
  // The first may have been over before anybody asked.
  expect([2, 3]).toContain(row.tickCount);
});

test('the plant is as bad as its worst camera, and fine only with a fresh look from each', async () => {
  const verdicts: Record<string, string> = { a: 'compliant', b: 'hazard', c: 'compliant' };
  let isDown = false;
  let isLocked = false;
  const sendLogin: Answer = (_, response) =>
    response.end('\n<!doctype html><title>Login</title><form></form>');
  const world = await startWorld({
    '/a': sendPicture,
    '/b': (...given) => (isLocked ? sendLogin : isDown ? sendJson({}, 503) : sendPicture)(...given),
    '/analyze': (_, response, body) => {
      const status = verdicts[JSON.parse(body).prompt];
      sendJson({ ok: true, result: { safety: { status, hazards: [] } } })(_, response, body);
    },
  });
  const camera = (id: string, path = id) => ({
    id,
    prompt: id,
    source: `${world.url}/${path}`,
    intervalSec: 3600,
  });
  const folder = writePack({
    'edge/cameras.json': { cameras: [camera('a'), camera('b')] },
    'edge/config.json': { qavAnalyzeUrl: `${world.url}/analyze` },
  });
  const list = (...cameras: object[]) =>
    writeFileSync(join(folder, 'edge/cameras.json'), JSON.stringify({ cameras }));
  const { get, post } = await startGateway(folder);
  const plant = async () => {
    const { safety, cameras } = await get('/api/cameras');
    return [safety, ...cameras.map((row: Record<string, string>) => `${row.id}: ${row.safety}`)].join(', ');
  };
  const lookAt = async (id: string) => {
    await post(`/api/cameras/${id}/tick`);
    return plant();
  };
  await expect.poll(plant).toBe('hazard, a: compliant, b: hazard');
  isDown = true;
  expect(await lookAt('b')).toBe('hazard, a: compliant, b: hazard');
  isDown = false;
  verdicts.b = 'compliant';
  expect(await lookAt('b')).toBe('compliant, a: compliant, b: compliant');
  isDown = true;
  expect(await lookAt('b')).toBe('unknown, a: compliant, b: unknown');
  const rowOfB = async () => (await get('/api/cameras')).cameras[1];
  expect(await rowOfB()).toMatchObject({ problem: 'HTTP 503', ageSec: expect.any(Number), everySec: 3600 });
  isLocked = true;
  expect(await lookAt('b')).toBe('unknown, a: compliant, b: unknown');
  expect((await rowOfB()).problem).toMatch('A page came in place of a picture.');
  // One that is down counts as none of the figures either.
  expect((await get('/api/kpi')).kpi.metrics).toMatchObject({ safety_compliant: 1, safety_hazard: 0 });

  list(camera('a'));
  expect(await plant()).toBe('compliant, a: compliant');
  list(camera('a'), camera('c', 'a'));
  expect(await plant()).toBe('unknown, a: compliant, c: unknown');
  await post('/api/cameras/reload');
  await expect.poll(plant).toBe('compliant, a: compliant, c: compliant');
  // Of two with one name only one is looked at.
  list(camera('a'), camera('a', 'b'));
  expect(await plant()).toBe('unknown, a: compliant, a: unknown');
  // The example as it was copied.
  list({ ...camera('a'), enabled: false });
  expect((await get('/api/cameras')).problem).toMatch('none in edge/cameras.json has "enabled": true');
  writeFileSync(join(folder, 'edge/cameras.json'), JSON.stringify([camera('a')]));
  expect(await plant()).toBe('compliant, a: compliant');
  writeFileSync(join(folder, 'edge/cameras.json'), '{ "cameras": [');
  expect(await get('/api/cameras')).toMatchObject({
    safety: 'unknown',
    problem: expect.stringContaining('no valid JSON'),
  });
});

test('a camera that has failed is tried again each minute, however rarely it is looked at', async () => {
  const cameras = [{ id: 'a', source: 'data/gone.jpg', intervalSec: 3600 }];
  const { EdgeCameraWatch } = pack('./edge-camera-watch.js');
  const watch = new EdgeCameraWatch({ rootDir: writePack({ 'edge/cameras.json': { cameras } }) });
  const looks = () => watch.getStatus().cameras[0].tickCount;
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  ends.push(() => vi.useRealTimers());
  watch.start();
  for (const count of [1, 2, 3]) {
    await expect.poll(() => [looks(), vi.getTimerCount()]).toEqual([count, 2]);
    vi.advanceTimersByTime(60_000);
  }
  watch.stop();
  await expect.poll(() => watch.getStatus().cameras[0].running).toBe(false);
  vi.advanceTimersByTime(3_600_000);
  expect(looks()).toBe(4);
});

test('a file that nothing renews is no fresh look, however often it is read', async () => {
  const world = await startWorld({ '/analyze': sendJson({ ok: true, result: says('compliant') }) });
  const camera = { id: 'a', source: 'data/shot.jpg', intervalSec: 15 };
  const rootDir = writePack({ 'edge/cameras.json': { cameras: [camera] } });
  const shoot = (text: string) => writeFileSync(join(rootDir, 'data/shot.jpg'), text.repeat(20));
  const { EdgeCameraWatch } = pack('./edge-camera-watch.js');
  const watch = new EdgeCameraWatch({
    rootDir,
    getConfig: () => ({ qavAnalyzeUrl: `${world.url}/analyze` }),
  });
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1_000_000);
  ends.push(() => clock.mockRestore());
  ends.push(() => watch.stop());
  shoot('one');
  watch.start();
  const lookAfter = async (seconds: number) => {
    clock.mockReturnValue(performance.now() + seconds * 1_000);
    await watch.tickCamera(camera);
    const { safety, cameras } = watch.getStatus();
    return [safety, cameras[0].ageSec];
  };
  expect(await lookAfter(0)).toEqual(['compliant', 0]);
  expect(await lookAfter(60)).toEqual(['unknown', 60]);
  shoot('two');
  expect(await lookAfter(60)).toEqual(['compliant', 0]);
});

test('what has moved is looked at until a model has answered', async () => {
  let [picture, status] = [PICTURE, 200];
  const world = await startWorld({
    '/shot': (_, response) => response.end(picture),
    '/analyze': (...given) => sendJson({ ok: true, result: says('compliant') }, status)(...given),
  });
  const camera = { id: 'a', source: `${world.url}/shot`, triggerMode: 'motion', motionPollSec: 1e6 };
  const folder = writePack({
    'edge/cameras.json': { cameras: [camera] },
    'edge/config.json': { qavAnalyzeUrl: `${world.url}/analyze` },
  });
  const { get, post } = await startGateway(folder);
  const safety = async () => (await get('/api/cameras')).safety;
  await expect.poll(safety).toBe('compliant');
  picture = Buffer.alloc(4_000, 'another ');
  status = 500;
  await post('/api/cameras/a/tick');
  await post('/api/cameras/a/tick');
  expect([await safety(), world.heard('/analyze').length]).toEqual(['unknown', 3]);
  status = 200;
  await post('/api/cameras/a/tick');
  await post('/api/cameras/a/tick');
  expect([await safety(), world.heard('/analyze').length]).toEqual(['compliant', 4]);
});

test('a camera that follows motion lets a still scene pass', async () => {
  let picture = PICTURE;
  const world = await startWorld({
    '/shot': (_, response) => response.end(picture),
    '/analyze': sendJson({ ok: true, result: {} }),
  });
  const camera = { name: 'gate', source: `${world.url}/shot`, triggerMode: 'Motion', motionPollSec: 1e9 };
  const folder = writePack({
    'edge/cameras.json': { cameras: [camera] },
    'edge/config.json': { qavAnalyzeUrl: `${world.url}/analyze` },
  });
  const { get, post } = await startGateway(folder);
  const row = async () => (await get('/api/cameras')).cameras[0];
  await expect.poll(row).toMatchObject({ lastMotionScore: 1, lastSafety: 'watch', running: false });
  await post('/api/cameras/gate/tick');
  expect(await row()).toMatchObject({ tickCount: 2, motionSkips: 1, lastMotionScore: 0 });
  picture = Buffer.concat([Buffer.alloc(100), PICTURE.subarray(100)]);
  await post('/api/cameras/gate/tick');
  expect(await row()).toMatchObject({ tickCount: 3, motionSkips: 1, lastMotionScore: 0.025 });
  expect(world.heard('/analyze')).toHaveLength(2);
});

test('a full disk, a missing ffmpeg and a silent webhook keep nobody from hearing of a hazard', async () => {
  const world = await startWorld({
    '/analyze': sendJson({ ok: true, result: { safety: { status: 'hazard' } } }),
    '/silent': () => {},
    '/plant': (_, response) => void response.writeHead(200).write('never ends'),
  });
  const camera = { source: 'data/frame.jpg', prompt: 'x' };
  const folder = writePack({
    'edge/cameras.json': {
      cameras: [
        { ...camera, id: 'a' },
        { ...camera, id: 'roi', roi: { w: 0.5 } },
      ],
    },
    'edge/config.json': {
      qavAnalyzeUrl: `${world.url}/analyze`,
      plantWebhookUrl: `${world.url}/plant`,
      opvWebhookUrl: `${world.url}/silent`,
    },
    // In place of a folder that can be written to.
    'data/cameras': 'full',
  });
  writeFileSync(join(folder, 'data/frame.jpg'), PICTURE);
  const { get, post } = await startGateway(folder, { PATH: '/nowhere' });
  void post('/api/kpi/export').catch(() => {});
  await expect.poll(() => world.heard('/plant').length).toBe(1);
  await expect.poll(async () => (await get('/api/telemetry')).cameraForwardOk).toBe(1);
  const { cameras } = await get('/api/cameras');
  expect(cameras.map((row: { lastError: string }) => row.lastError)).toEqual([
    null,
    'ffmpeg required for ROI crop',
  ]);
  const kinds = (await get('/api/telemetry')).events.map(({ kind }: { kind: string }) => kind);
  expect(kinds).toContain('write_fail');
});

test('a rollback leads to the newest release that differs from what runs', async () => {
  const folder = writePack();
  const { getDeployStatus, restoreRelease, snapshotRelease } = pack('./edge-deploy.js');
  const lib = join(folder, 'lib/edge-kpi.js');
  const release = async (version: string, text: string) => {
    // Its name tells seconds apart only.
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ version }));
    writeFileSync(lib, text);
    return (await snapshotRelease(folder)).id;
  };
  expect(await restoreRelease(folder)).toMatchObject({ message: 'No release to rollback to.' });
  const oldest = await release('1', 'old');
  for (const id of ['../pack', 'manifest.json', 'gone']) {
    expect(await restoreRelease(folder, id)).toEqual({ ok: false, message: `Release not found: ${id}` });
  }
  const old = await release('2', 'new');
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version: '2' }));
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1_000 });
  onTestFinished(() => void vi.useRealTimers());
  const copy = (await snapshotRelease(folder, 'gateway boot')).id;
  expect(copy).not.toBe(old);
  expect(await getDeployStatus(folder)).toMatchObject({ previous_release_id: oldest, release_count: 3 });
  expect(await restoreRelease(folder, '')).toMatchObject({ ok: true, release_id: oldest });
  expect(readFileSync(lib, 'utf8')).toBe('old');
  // It did not help: the next one leads back.
  vi.setSystemTime(Date.now() + 1_000);
  await snapshotRelease(folder, 'gateway boot');
  expect(await getDeployStatus(folder)).toMatchObject({ previous_release_id: copy });
  // What somebody has changed since the last start can be brought back.
  writeFileSync(lib, 'changed since');
  await restoreRelease(folder, old);
  expect(readFileSync(lib, 'utf8')).toBe('new');
  await restoreRelease(folder, (await getDeployStatus(folder)).releases[0].id);
  expect(readFileSync(lib, 'utf8')).toBe('changed since');
});

test('gateways that ask each other keep their answers short', async () => {
  const folders = [writePack(), writePack()];
  const gateways = await Promise.all(folders.map((folder) => startGateway(folder)));
  const nobody = await freePort();
  for (const [index, folder] of folders.entries()) {
    const peers = [
      { url: `${gateways[1 - index]!.url}/` },
      { id: 'gone', url: `http://127.0.0.1:${nobody}` },
    ];
    writeFileSync(join(folder, 'edge/fleet.json'), JSON.stringify({ peers }));
  }
  const sizes = [];
  for (let round = 0; round < 4; round++) {
    for (const { post } of gateways) sizes.push(JSON.stringify(await post('/api/fleet/refresh')).length);
  }
  expect(sizes.at(-1)! - sizes[2]!).toBeLessThan(500);
  expect(await gateways[0]!.get('/api/fleet')).toMatchObject({
    peer_count: 2,
    peers_online: 1,
    peers: [
      { ok: true, deploy_version: '0.3.0' },
      { id: 'gone', error: 'connection refused', telemetry: null },
    ],
  });
});

test('is packed and committed without what is secret, and says so when something lacks', async () => {
  const folder = writePack({
    'edge/config.json': {},
    'edge/cameras.json': {},
    'edge/.cameras.json.swp': {},
    'edge/cameras-old.json': {},
    '.env': {},
    'node_modules/a/index.json': {},
    'data/kpi.json': {},
    'data/kpi.json.7.new': {},
    'offer.json': {},
    '.qav/memories.json': {},
  });
  const deploy = () => run('bash', [join(folder, 'scripts/deploy-edge.sh')], { cwd: tmpdir() });
  await deploy();
  rmSync(join(folder, 'data/result.json'));
  const { stdout } = await deploy();
  const archive = `${folder}-edge-pack.zip`;
  expect(stdout).toContain('(warn) data/result.json missing');
  expect(stdout).toContain(`Wrote ${archive}`);
  const listed = await run('python3', ['-m', 'zipfile', '-l', archive]);
  const names = listed.stdout.match(/^pack\/\S+/gm)!;
  expect(names).toEqual(
    expect.arrayContaining(['pack/server.js', 'pack/edge/cameras.example.json', 'pack/data/kpi.json']),
  );
  expect(names.join()).not.toMatch(
    /edge\/(?!\w+\.example\.json|,)|\.env|node_modules|result\.json|new|offer|\.qav/,
  );
  await run('git', ['init', '--quiet', folder]);
  await run('git', ['add', '--all'], { cwd: folder });
  const { stdout: staged } = await run('git', ['ls-files', 'edge', '.env', 'node_modules'], { cwd: folder });
  expect(staged).toBe('edge/cameras.example.json\nedge/config.example.json\nedge/fleet.example.json\n');
  const { releases } = JSON.parse(readFileSync(join(folder, 'releases/manifest.json'), 'utf8'));
  expect(releases).toMatchObject([{ note: 'package zip' }, { note: 'package zip' }]);
  rmSync(join(folder, 'index.html'));
  await expect(deploy()).rejects.toMatchObject({ code: 1 });
});

test('its tools say how it went by how they end', async () => {
  const world = await startWorld({ '/plant': sendJson({}, 404) });
  const folder = writePack({ 'data/task_plan.json': { steps: [{ title: 'Lift', requires_robot: 'yes' }] } });
  const { url, post } = await startGateway(folder);
  const tool = (name: string, env = {}, ...args: string[]) =>
    run(process.execPath, [join(folder, 'tools', name), ...args], { env: { ...process.env, ...env } }).then(
      ({ stdout }) => ({ code: 0, said: stdout }),
      ({ code, stderr, stdout }) => ({ code, said: stdout + stderr }),
    );
  const edge = { QAV_EDGE_URL: `${url}/` };
  expect(await tool('kpi_export.js', edge)).toMatchObject({ code: 0 });
  expect(await tool('kpi_export.js', { QAV_EDGE_URL: 'http://127.0.0.1:1' })).toMatchObject({ code: 2 });
  expect(await tool('plant_api_client.js')).toMatchObject({ code: 1 });
  expect(await tool('plant_api_client.js', { PLANT_WEBHOOK_URL: `${world.url}/plant` })).toEqual({
    code: 2,
    said: 'HTTP 404 attempt 1\n',
  });
  const printed = await tool('vla_handoff_stub.js');
  expect(JSON.parse(printed.said)).toMatchObject({ kind: 'vla_handoff_intent', robot_step_count: 1 });
  // The gateway itself goes by the letter.
  expect(await tool('vla_handoff_stub.js', edge, '--forward')).toMatchObject({ code: 2 });
  await post('/api/plan', { steps: [{ action: 'Robot_Handoff' }] });
  expect(await post('/api/vla-handoff/forward')).toMatchObject({
    status: 400,
    message: 'vlaWebhookUrl not configured',
  });
});
