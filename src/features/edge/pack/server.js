/**
 * The inspection gateway of one plant. It serves the dashboard, watches the cameras, tells the plant's own systems what was
 * found, and keeps the latest result. It runs on Node.js 18 or later alone, and only this machine can reach it.
 */
const { createReadStream } = require('node:fs');
const { realpath, stat } = require('node:fs/promises');
const { createServer } = require('node:http');
const { extname, isAbsolute, join, relative, resolve, sep } = require('node:path');
const { pipeline } = require('node:stream');
const { EdgeCameraWatch, idOf } = require('./lib/edge-camera-watch.js');
const { periodOf, readConfig } = require('./lib/edge-config.js');
const { getDeployStatus, restoreRelease, snapshotRelease } = require('./lib/edge-deploy.js');
const { readJson, writeJson } = require('./lib/edge-files.js');
const { EdgeFleetRegistry } = require('./lib/edge-fleet.js');
const { buildKpiSnapshot } = require('./lib/edge-kpi.js');
const { hideAddresses, post, postWithPatience } = require('./lib/edge-requests.js');
const { intentOf } = require('./lib/edge-vla.js');

// A silent name server holds up one thread for each camera; files need some, too.
process.env.UV_THREADPOOL_SIZE ??= '32';

const PLANT = '{{plant}}';
const PLAYBOOK = '{{playbook}}';

const ROOT = __dirname;
const RESULT_FILE = join(ROOT, 'data', 'result.json');
const PLAN_FILE = join(ROOT, 'data', 'task_plan.json');
/**
 * Read once, so it names the version this process was started with, even when `package.json`
 * changes later.
 */
const deployVersion = readJson(join(ROOT, 'package.json'))?.version || '0.1.0';
/**
 * Holds for the whole run: the port, the VLA webhook, the periods and whether cameras are watched.
 * The plant's webhook, the gateway's id and the KPI addresses are asked of `readConfig` again at
 * each use.
 */
const atStart = readConfig(ROOT);
const address = `http://127.0.0.1:${atStart.port}`;

/**
 * Both survive a restart through their files. Without a file the result is an empty object and the
 * plan null, and `sendData` hands them to the dashboard like that.
 */
let latest = readJson(RESULT_FILE) ?? {};
let plan = readJson(PLAN_FILE) ?? null;

const now = () => new Date().toISOString();
const uptime = () => Math.round(process.uptime());
/**
 * The Swedish form reads `2025-01-31 14:05:09`, in the time zone of this machine.
 */
const atPlant = (time) => new Date(time).toLocaleString('sv-SE');

// ---- what happened since the start

const telemetry = {
  inspectCount: 0,
  forwardOk: 0,
  forwardFail: 0,
  lastForwardAt: null,
  lastForwardOk: null,
  lastInspectAt: null,
  planCount: 0,
  cameraTicks: 0,
  cameraForwardOk: 0,
  cameraForwardFail: 0,
  kpiExports: 0,
  lastKpiExportAt: null,
  /** The newest first. */
  events: [],
};
const MOST_EVENTS = 40;

function note(kind, detail) {
  telemetry.events.unshift({ ts: now(), kind, detail: String(detail).slice(0, 240) });
  // Setting the length to 40 straight away would fill a short list with holes, so the smaller
  // number is taken: 3 events stay 3, and 41 become 40.
  telemetry.events.length = Math.min(telemetry.events.length, MOST_EVENTS);
}

/**
 * Makes a handler for `catch`: given what could not be written, it notes the error's code, or its
 * message where there is no code.
 */
const noteUnwritten =
  (what) =>
  ({ code, message }) =>
    note('write_fail', `${what}: ${code ?? message}`);

// ---- the latest result

function takeResult(result) {
  // Changes memory alone. Who calls it has dealt with the file before: an inspection whose write
  // fails does not get here, while a camera's result does.
  latest = result;
  telemetry.inspectCount++;
  telemetry.lastInspectAt = now();
}

/** A full disk keeps nobody from hearing of a hazard. */
const tryToKeep = (file, result) => writeJson(file, result).catch(noteUnwritten(relative(ROOT, file)));

/**
 * Keeps a camera's result on disk and in memory, then tells the plant if it has to know. It counts
 * on `result.safety.status` being text.
 */
async function takeCameraResult(result, { cameraId, escalated, forwardOnHazard }) {
  // Makes a file name of the id: `hall 2/gate` becomes `hall_2_gate`. With the slashes gone it
  // cannot lead into another folder.
  const name = cameraId.replace(/[^\p{L}\p{N}._-]/gu, '_').slice(0, 60);
  await tryToKeep(join(ROOT, 'data', 'cameras', `${name}.json`), result);
  await tryToKeep(RESULT_FILE, result);
  takeResult(result);
  telemetry.cameraTicks++;
  const { status } = result.safety;
  const isHazard = status.toLowerCase() === 'hazard';
  // An escalated result goes out whatever its status, a hazard when `forwardOnHazard` is set.
  // Without a webhook it ends here, so that nothing is counted as a failed forward.
  if (!readConfig(ROOT).plantWebhookUrl || !(escalated || (forwardOnHazard && isHazard))) return;
  const { ok } = await forwardToPlant(result);
  // `forwardToPlant` has already counted this one in its own totals; these count the cameras'
  // share of them.
  telemetry[ok ? 'cameraForwardOk' : 'cameraForwardFail']++;
  note(ok ? 'camera_forward_ok' : 'camera_forward_fail', `${cameraId} · ${status}`);
}

// ---- telling others

async function forwardToPlant(result) {
  const { plantWebhookUrl } = readConfig(ROOT);
  // A header carries no other letters than those of ASCII.
  const headers = { 'X-QAV-Plant': encodeURIComponent(PLANT) };
  // A delivery that fails gives an outcome and does not throw. Three tries of up to 12 s with
  // pauses of 0.4 s and 0.8 s can take 37.2 s, and the caller waits that long.
  const outcome = plantWebhookUrl
    ? await postWithPatience(plantWebhookUrl, { plant: PLANT, ts: now(), result }, { headers })
    : { ok: false, message: 'plantWebhookUrl not configured' };
  telemetry.lastForwardAt = now();
  telemetry.lastForwardOk = outcome.ok;
  // A missing webhook counts as a failure here too, since its outcome has `ok: false`.
  telemetry[outcome.ok ? 'forwardOk' : 'forwardFail']++;
  return outcome;
}

/**
 * Made from the current plan at each call. When the plan brings a `vla_handoff` object of its own,
 * `intentOf` returns that unchanged and the fields given here are not added.
 */
const vlaHandoffFromPlan = () =>
  intentOf(plan, { plant_name: plan?.plant_name || PLANT, edge_path: '/api/vla-handoff' });

async function forwardIntent() {
  const intent = vlaHandoffFromPlan();
  if (!intent) throw refusal(404, 'No VLA intent to forward');
  if (!atStart.vlaWebhookUrl) throw refusal(400, 'vlaWebhookUrl not configured');
  const body = { plant: PLANT, ts: now(), intent };
  const outcome = await postWithPatience(atStart.vlaWebhookUrl, body, {
    headers: { 'X-QAV-VLA-Handoff': '1' },
    // No status ends the tries early, so even a 404 is tried three times; `forwardToPlant` gives
    // up on a 404 at once.
    isFinal: () => false,
  });
  if (outcome.ok) note('vla_forward_ok', 'VLA intent forwarded');
  else note('vla_forward_fail', outcome.message);
  return { status: outcome.ok ? 200 : 502, answer: outcome };
}

// ---- the plant's figures

function buildKpi() {
  // `cameras` and `fleet` are constants set further down. This works because nothing calls the
  // function before the whole script has run.
  const { gatewayId } = readConfig(ROOT);
  const cameraWatch = cameras.getStatus();
  const { inspectCount, cameraTicks, forwardOk, forwardFail } = telemetry;
  const health = {
    ok: true,
    plant: PLANT,
    deploy_version: deployVersion,
    gateway_id: gatewayId,
    uptime_sec: uptime(),
    cameraWatch,
  };
  return buildKpiSnapshot({
    plantName: PLANT,
    gatewayId,
    deployVersion,
    uptimeSec: uptime(),
    telemetry,
    cameraWatch,
    latest,
    fleetRollup: fleet.getRollup(health, { inspectCount, cameraTicks, forwardOk, forwardFail }),
  });
}

async function exportKpi() {
  const kpi = buildKpi();
  // Who gets the figures elsewhere does not depend on the disk here.
  const problem = await writeJson(join(ROOT, 'data', 'kpi.json'), kpi).catch((error) => error);
  if (!problem) {
    telemetry.kpiExports++;
    telemetry.lastKpiExportAt = now();
    note('kpi_export', 'data/kpi.json written');
  }
  const config = readConfig(ROOT);
  const forwards = [];
  // Its setting stands for an address: that may be a secret.
  for (const url of ['opvWebhookUrl', 'qavKpiUrl'].filter((name) => config[name])) {
    // Both outcomes become a record, so a first address that fails does not keep the second from
    // being tried. `post` tries once: the next export brings newer figures anyway.
    const forward = await post(config[url], kpi, { headers: { 'X-QAV-KPI': '1' } }).then(
      ({ ok, status }) => ({ url, ok, status }),
      ({ message }) => ({ url, ok: false, error: message }),
    );
    forwards.push(forward);
    const outcome = forward.error ?? `HTTP ${forward.status}`;
    note(forward.ok ? 'kpi_forward_ok' : 'kpi_forward_fail', `${url} ${outcome}`);
  }
  // Now the caller hears of the disk: the route answers with a failure, the timer notes it.
  if (problem) throw problem;
  return { ok: true, kpi, forwards };
}

const cameras = new EdgeCameraWatch({
  rootDir: ROOT,
  plantName: PLANT,
  getConfig: () => readConfig(ROOT),
  onResult: takeCameraResult,
  onEvent: note,
});

const fleet = new EdgeFleetRegistry({
  rootDir: ROOT,
  selfUrl: address,
  getDeployVersion: () => deployVersion,
  pollSec: atStart.fleetPollSec,
});

// ---- what the gateway answers

/** An answer that says no, in words for a person. */
const refusal = (status, message) => Object.assign(new Error(message), { status });

const MOST_POSTED = 2_000_000;
/**
 * Shared by many answers, and `POST /api/inspect` returns the object itself, so it must not be
 * changed.
 */
const about = { ok: true, plant: PLANT };

/** Each gives the answer, or `status` with `answer`; what it throws becomes a failure with `failed` as its last word. */
const ROUTES = {
  'GET /api/result': () => ({ plant: PLANT, result: latest }),
  'GET /api/task-plan': () => ({
    plant: PLANT,
    plan,
    execution: 'not_included',
    vla_handoff: vlaHandoffFromPlan(),
  }),
  'GET /api/vla-handoff': () => {
    const intent = vlaHandoffFromPlan();
    // An answer without an `answer` field goes out with status 200; the pair of `status` and
    // `answer` below is how a route chooses another one.
    if (intent) return { ...about, intent, execution: 'partner_vla_required' };
    const message = 'No VLA handoff intent — task plan missing or has no requires_robot steps.';
    return { status: 404, answer: { ok: false, plant: PLANT, message } };
  },
  'GET /api/health': () => {
    const { plantWebhookUrl, gatewayId, port } = readConfig(ROOT);
    return {
      ...about,
      playbook: PLAYBOOK,
      webhook: plantWebhookUrl !== '',
      deploy_version: deployVersion,
      gateway_id: gatewayId,
      cameraWatch: cameras.getStatus(),
      fleet: fleet.getRollup(),
      port,
      uptime_sec: uptime(),
      schema_version: '1.2',
    };
  },
  'GET /api/telemetry': () => {
    // `planCount` is taken out and stays out of the answer; `events` is taken out to be put last.
    const { planCount, events, ...counts } = telemetry;
    return {
      ...about,
      deploy_version: deployVersion,
      uptime_sec: uptime(),
      ...counts,
      cameraWatch: cameras.getStatus(),
      fleet: fleet.getRollup(),
      events,
    };
  },
  'GET /api/kpi': () => ({ ...about, kpi: buildKpi() }),
  'POST /api/kpi/export': exportKpi,
  'GET /api/fleet': () => ({
    ...about,
    ...fleet.getRollup({ ok: true, uptime_sec: uptime(), deploy_version: deployVersion }, telemetry),
  }),
  'POST /api/fleet/refresh': async () => {
    // Waits for the whole round, so many silent gateways make this a slow request. They do not
    // make it fail: each shows up in its row with `ok: false`.
    await fleet.refreshAll();
    return { ...about, ...fleet.getRollup(null, telemetry) };
  },
  'GET /api/deploy': async () => ({ plant: PLANT, ...(await getDeployStatus(ROOT)) }),
  'POST /api/deploy/snapshot': async () => {
    const release = await snapshotRelease(ROOT, 'manual snapshot');
    note('deploy_snapshot', release.id);
    return { ...about, release };
  },
  'POST /api/deploy/rollback': async (request) => {
    // The body may be left out: an empty one is read as `{}`, and the release's id is then
    // undefined.
    const wanted = await readPosted(request, 8_192).catch((error) => {
      // Half a request is no wish for the release before.
      if (!request.complete) throw error;
    });
    const outcome = await restoreRelease(ROOT, wanted?.release_id || wanted?.releaseId);
    if (!outcome.ok) return { status: 400, answer: outcome };
    note('deploy_rollback', outcome.release_id);
    return { ...about, ...outcome };
  },
  'GET /api/cameras': () => ({
    ...about,
    ...cameras.getStatus(),
    // As the clocks at the plant say it, wherever the page is read.
    time: atPlant(now()),
    latestAt: telemetry.lastInspectAt && atPlant(telemetry.lastInspectAt),
  }),
  'POST /api/cameras/reload': () => ({ ...about, ...cameras.reload() }),
  'POST /api/plan': async (request) => {
    const posted = await readPosted(request, MOST_POSTED);
    // The file comes first. If it cannot be written, the error ends the request and the old plan
    // stays in use, so memory and disk agree.
    await writeJson(PLAN_FILE, posted);
    plan = posted;
    telemetry.planCount++;
    note('plan', 'task plan updated');
    return { ...about, execution: 'not_included' };
  },
  'POST /api/inspect': async (request) => {
    const posted = await readPosted(request, MOST_POSTED);
    // Same order as for a plan: a result that could not be kept is answered with a failure and
    // does not replace the latest one.
    await writeJson(RESULT_FILE, posted);
    takeResult(posted);
    note('inspect', 'result updated');
    return about;
  },
  'POST /api/vla-handoff/forward': forwardIntent,
  'POST /api/forward': async () => {
    const outcome = await forwardToPlant(latest);
    note(outcome.ok ? 'forward_ok' : 'forward_fail', outcome.message ?? `HTTP ${outcome.status ?? '?'}`);
    return { status: outcome.ok ? 200 : 502, answer: outcome };
  },
};

async function lookNow(segment) {
  // A segment with a broken escape such as `%zz` is compared as it stands.
  const id = decodePath(segment) ?? segment;
  // Takes the list from the configuration, not from the running watch, and compares by `idOf`, so
  // the id has to be the one that function gives.
  const camera = cameras.loadCamerasConfig().cameras.find((one) => idOf(one) === id);
  if (!camera) throw refusal(404, `Camera not found: ${id}`);
  await cameras.tickCamera(camera);
  return { ...about, cameraId: id };
}

async function readPosted(request, most) {
  const pieces = [];
  let length = 0;
  // What is too much is read to its end, too: else nobody would hear the answer.
  for await (const piece of request) {
    length += piece.length;
    // What goes beyond the limit is counted but not kept, so memory stays bounded however much is
    // sent.
    if (length <= most) pieces.push(piece);
  }
  if (length > most) throw Object.assign(refusal(413, 'Body too large'), { code: 'BODY_TOO_LARGE' });
  const text = Buffer.concat(pieces).toString('utf8');
  try {
    // An empty body is no error but an empty object, which lets requests without a body through.
    return text ? JSON.parse(text) : {};
  } catch (error) {
    throw refusal(400, error.message || 'Invalid JSON');
  }
}

function decodePath(path) {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}

// ---- files

const TYPES = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.md': 'text/markdown; charset=utf-8',
};

async function sendFile(path, response) {
  const wanted = decodePath(path);
  // A NUL makes Node's file functions throw, and on Windows a colon names a drive or a hidden
  // stream of a file.
  if (wanted === undefined || /[\0:]/.test(wanted)) return say(response, 404, 'Not found');
  // `resolve` would take a path with a leading slash as absolute and forget `ROOT`, so the slashes
  // go first.
  const named = resolve(ROOT, wanted === '/' ? 'index.html' : wanted.replace(/^[\\/]+/, ''));
  if (!isInside(ROOT, named)) return say(response, 403, 'Forbidden');
  // Links are followed before the second check, or one inside the folder could point out of it.
  // `ROOT` is resolved as well, since it may itself be reached through a link.
  const [root, file] = await Promise.all([realpath(ROOT), realpath(named).catch(() => undefined)]);
  if (!file || !(await stat(file)).isFile()) return say(response, 404, 'Not found');
  if (!isInside(root, file)) return say(response, 403, 'Forbidden');
  // Beside the examples lie the cameras' passwords, and in files like ".env" others.
  const parts = relative(root, file).toLowerCase().split(sep);
  // `edge/cameras.example.json` may be read, `edge/cameras.json` may not. The parts are in lower
  // case because some file systems take `EDGE` for the same folder.
  const isOfCameras = parts[0] === 'edge' && !/\.example\.json$/.test(parts.at(-1));
  if (isOfCameras || parts.some((part) => part.startsWith('.'))) return say(response, 404, 'Not found');
  response.writeHead(200, {
    'Content-Type': TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
  });
  // The status is already sent, so a read that fails midway can just end the connection.
  // `pipeline` closes the file when the browser goes away.
  pipeline(createReadStream(file), response, () => {});
}

/**
 * Compares names alone and does not look at the disk; links have to be resolved before. The folder
 * itself counts as inside.
 */
function isInside(folder, file) {
  const path = relative(folder, file);
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

/** The dashboard shows what this script holds: from here that is the latest result, not the first one. */
function sendData(response) {
  response.writeHead(200, { 'Content-Type': TYPES['.js'], 'Cache-Control': 'no-store' });
  response.end(
    `window.__ROBOTICS_ER_RESULT__ = ${JSON.stringify(latest)};\nwindow.__ROBOTICS_ER_TASK_PLAN__ = ${JSON.stringify(plan)};\n`,
  );
}

// ---- the server

const say = (response, status, text) => response.writeHead(status).end(text);

const OWN_HOST = /^(127\.0\.0\.1|localhost)(:\d+)?$/i;
const OWN_ORIGINS = [address, `http://localhost:${atStart.port}`];

/**
 * Checks come first: the host, then preflights, then the origin of a POST. After them come the
 * API's routes, and a GET that matches none is looked up as a file.
 */
async function answer(request, response) {
  const { method, headers } = request;
  const path = request.url.split('?')[0];
  const { host, origin } = headers;
  // Another name for this machine is how a page from elsewhere would read along.
  if (host && !OWN_HOST.test(host)) return say(response, 403, 'Forbidden');
  const isOwn = OWN_ORIGINS.includes(origin);
  const allowed = isOwn ? { 'Access-Control-Allow-Origin': origin } : {};
  if (method === 'OPTIONS') {
    const methods = { 'Access-Control-Allow-Methods': 'GET,POST,OPTIONS' };
    // A foreign origin gets this answer as well, but without `Access-Control-Allow-Origin`, so its
    // browser does not send the real request.
    response.writeHead(204, { ...allowed, ...methods, 'Access-Control-Allow-Headers': 'Content-Type' }).end();
    return;
  }
  // Programs other than browsers usually send no origin, and their requests go on.
  if (method === 'POST' && origin !== undefined && !isOwn) return say(response, 403, 'Forbidden');

  // Gives false, null or the match. The id in it is still encoded; `lookNow` decodes it.
  const camera = method === 'POST' && /^\/api\/cameras\/([^/]+)\/tick$/.exec(path);
  const name = `${method} ${path}`;
  const route = camera ? () => lookNow(camera[1]) : Object.hasOwn(ROUTES, name) && ROUTES[name];
  if (!route) {
    if (method !== 'GET') return say(response, 405, 'Method not allowed');
    return path === '/data.js' ? sendData(response) : sendFile(path, response);
  }
  // Starting from a promise brings a route that throws at once to the same `catch` as one that
  // rejects.
  const given = await Promise.resolve(request)
    .then(route)
    .catch(({ status = 500, message, code }) => ({
      status,
      answer: { ok: false, message: hideAddresses(message || code || 'It failed', 'address') },
    }));
  const [status, body] = given.answer ? [given.status, given.answer] : [200, given];
  response.writeHead(status, { 'Content-Type': TYPES['.json'], ...allowed }).end(JSON.stringify(body));
}

const server = createServer((request, response) => {
  // Any website may name a file of this machine as its own script or picture.
  response.setHeader('Cross-Origin-Resource-Policy', 'same-origin');
  answer(request, response).catch(() => {
    // A second `writeHead` would throw, so after the headers the answer can just be ended.
    if (!response.headersSent) response.writeHead(500);
    response.end();
  });
});

// What runs by itself starts in here, once the port is held. If the port is taken, the process
// ends with that error, because the handler that would swallow it is not set yet.
server.listen(atStart.port, '127.0.0.1', () => {
  // Nobody stands beside it to start it again.
  process.on('uncaughtException', (error) => note('error', hideAddresses(String(error?.message), 'address')));
  // Starts the polling if the fleet's configuration allows it, and does not wait for the first
  // round.
  fleet.reload();
  note('boot', 'gateway listening');
  console.log(`${PLANT} inspection gateway on ${address}/`);
  console.log(`Playbook: ${PLAYBOOK} · deploy ${deployVersion} · gateway ${atStart.gatewayId}`);
  if (atStart.cameraWatchEnabled) {
    const { cameraCount } = cameras.start();
    console.log(
      cameraCount
        ? `Camera watch: ${cameraCount} camera(s) — GET /api/cameras`
        : 'Camera watch: configure edge/cameras.json',
    );
  }
  const period = periodOf(atStart.kpiExportIntervalSec, 300, 60);
  // The first export comes one period after the start. `exportKpi` rejects when the file cannot be
  // written, and the handler turns that into an event.
  setInterval(() => exportKpi().catch(noteUnwritten('data/kpi.json')), period);
  console.log(`KPI export every ${period / 1000}s — GET /api/kpi`);
  // Runs beside the server: a snapshot that fails is noted, and the gateway works on without it.
  snapshotRelease(ROOT, 'gateway boot').catch(noteUnwritten('releases'));
});
