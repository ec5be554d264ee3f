/** Looks at each camera in its own time, and hands over what was found. One camera is never looked at twice at once. */
const { createHash } = require('node:crypto');
const { existsSync } = require('node:fs');
const { join } = require('node:path');
const { analyzeFrame, DEFAULT_MODEL } = require('./edge-analyze.js');
const { periodOf } = require('./edge-config.js');
const { readJson } = require('./edge-files.js');
const { captureFrame } = require('./edge-frame-capture.js');
const { beginningOf, detectMotion } = require('./edge-motion.js');
const { judgeCamera, judgePlant, readSafety } = require('./edge-safety.js');

const idOf = (camera) => String(camera.id || camera.name || 'camera');
const modeOf = (camera) => String(camera.triggerMode || 'interval').toLowerCase();
const followsMotion = (camera) => ['motion', 'motion_or_interval'].includes(modeOf(camera));

/** Two results with the same fingerprint tell an operator the same about safety. */
function resultFingerprint(result) {
  const { status, hazards } = readSafety(result?.safety);
  return `${status}::${hazards.join('|')}`;
}

/** The higher, the worse. What a model calls in words of its own is not fine. */
function safetyRank(status) {
  const word = String(status).toLowerCase();
  if (word === 'hazard') return 2;
  return word === 'compliant' ? 0 : 1;
}

const RETRY_MS = 60_000;

class EdgeCameraWatch {
  /** By the camera's id; they outlast a reload. */
  states = new Map();
  /** By the camera's id: what is looked at, how often, and its timer. */
  timers = new Map();
  isRunning = false;

  constructor({
    rootDir = process.cwd(),
    plantName = '',
    getConfig = () => ({}),
    onResult = () => {},
    onEvent = () => {},
  }) {
    Object.assign(this, { rootDir, plantName, getConfig, onResult, onEvent });
  }

  loadCamerasConfig() {
    const own = join(this.rootDir, 'edge', 'cameras.json');
    const file = existsSync(own) ? own : join(this.rootDir, 'edge', 'cameras.example.json');
    const written = readJson(file) ?? {};
    const fileCfg = Array.isArray(written) ? { cameras: written } : written;
    const isOn = this.getConfig().cameraWatchEnabled !== false && fileCfg.enabled !== false;
    const enabled = isOn && Array.isArray(fileCfg.cameras);
    const cameras = enabled
      ? fileCfg.cameras.filter((camera) => camera?.enabled !== false && String(camera?.source ?? '').trim())
      : [];
    return { enabled, cameras, fileCfg };
  }

  /** Why there is no camera to look at. */
  whyNone() {
    const own = join(this.rootDir, 'edge', 'cameras.json');
    const what = !existsSync(own)
      ? 'copy edge/cameras.example.json → edge/cameras.json'
      : readJson(own)
        ? 'none in edge/cameras.json has "enabled": true and a source'
        : 'edge/cameras.json is no valid JSON';
    return `No cameras configured — ${what}`;
  }

  getStatus() {
    const { enabled, cameras, fileCfg } = this.loadCamerasConfig();
    const isOff = this.getConfig().cameraWatchEnabled === false || fileCfg.enabled === false;
    const rows = cameras.map((camera) => this.describe(camera));
    return {
      enabled: enabled && this.isRunning,
      workerRunning: this.isRunning,
      cameraCount: cameras.length,
      safety: judgePlant(rows),
      problem: rows.length ? null : isOff ? 'The cameras are switched off' : this.whyNone(),
      cameras: rows,
    };
  }

  describe(camera) {
    const state = this.states.get(idOf(camera)) ?? newState();
    const watched = this.timers.get(idOf(camera));
    // Its settings may have changed since the start, or another camera has the same id.
    const isWatched = watched?.source === camera.source;
    const result = isWatched && state.source === camera.source ? state.result : null;
    const everySec = isWatched ? watched.period / 1000 : 0;
    const ageSec = result ? Math.round((performance.now() - state.seenAt) / 1000) : null;
    return {
      id: idOf(camera),
      name: camera.name || idOf(camera),
      sourceType: camera.sourceType || 'auto',
      triggerMode: camera.triggerMode || 'interval',
      roi: camera.roi ?? null,
      intervalSec: camera.intervalSec || 15,
      motionPollSec: camera.motionPollSec || 3,
      playbook: camera.playbook || 'safety',
      enabled: true,
      running: state.running,
      ...state.shown,
      ...judgeCamera({ result, ageSec, everySec, error: state.shown.lastError }),
      ageSec,
      everySec,
      findings: findingsOf(result),
    };
  }

  /** Waits for a look that is under way, then takes another one; who asks meanwhile shares it. */
  tickCamera(camera) {
    const state = this.stateOf(camera);
    state.next ??= state.current.then(() => {
      state.next = undefined;
      state.current = this.look(camera, state);
      return state.current;
    });
    return state.next;
  }

  scheduleCamera(camera) {
    const id = idOf(camera);
    const state = this.stateOf(camera);
    const tick = async () => {
      // One that takes longer than its period misses a turn.
      if (this.timers.get(id) !== watched || state.running || state.next) return;
      await this.tickCamera(camera);
      clearTimeout(watched.retry);
      // One that is looked at each hour is not unknown for an hour because a cable was loose.
      if (state.shown.lastError && watched.period > RETRY_MS) watched.retry = setTimeout(tick, RETRY_MS);
    };
    clearInterval(this.timers.get(id)?.timer);
    const period = followsMotion(camera)
      ? periodOf(camera.motionPollSec, 3, 2)
      : periodOf(camera.intervalSec, 15, 5);
    const watched = { source: camera.source, period, timer: setInterval(tick, period) };
    this.timers.set(id, watched);
    tick();
  }

  start() {
    if (this.isRunning) return this.getStatus();
    this.isRunning = true;
    const { cameras } = this.loadCamerasConfig();
    for (const camera of cameras) this.scheduleCamera(camera);
    if (cameras.length) this.onEvent('camera_watch_start', `${cameras.length} camera(s) scheduled`);
    else this.onEvent('camera_watch', this.whyNone());
    return this.getStatus();
  }

  stop() {
    this.isRunning = false;
    for (const { timer } of this.timers.values()) clearInterval(timer);
    this.timers.clear();
    this.onEvent('camera_watch_stop', 'stopped');
    return this.getStatus();
  }

  reload() {
    this.stop();
    return this.start();
  }

  stateOf(camera) {
    const id = idOf(camera);
    if (!this.states.has(id)) this.states.set(id, newState());
    return this.states.get(id);
  }

  /** Never fails: a camera, a model or a full disk has another chance at the next look. */
  async look(camera, state) {
    state.running = true;
    try {
      await this.inspect(camera, state);
    } catch (error) {
      state.shown.lastError = error.message;
    } finally {
      state.running = false;
    }
  }

  async inspect(camera, state) {
    const id = idOf(camera);
    const { shown } = state;
    const startedAt = new Date().toISOString();
    const begun = performance.now();
    shown.lastTickAt = startedAt;
    shown.tickCount++;
    const fail = (kind, message) => {
      shown.lastError = message;
      this.onEvent(kind, `${id}: ${message}`);
    };

    const config = this.getConfig();
    const frame = await captureFrame(camera, this.rootDir);
    if (!frame.ok) return fail('camera_capture_fail', frame.message || 'Capture failed');
    // One that hangs, or a file that nothing renews, gives the same picture again: that shows nothing of the present.
    const picture = createHash('sha256').update(frame.dataBase64).digest('base64');
    if (picture !== state.picture) Object.assign(state, { picture, takenAt: begun });
    if (!this.isWorthALook(camera, state, frame)) {
      // All is as it was when the last result came.
      state.seenAt = state.takenAt;
      shown.lastError = null;
      return;
    }
    state.isRead = false;

    const answer = await analyzeFrame({
      imageBase64: frame.dataBase64,
      mimeType: frame.mimeType,
      playbook: String(camera.playbook || 'safety'),
      prompt: camera.prompt,
      plantName: this.plantName,
      geminiApiKey: process.env[config.geminiApiKeyEnv] || process.env.GEMINI_API_KEY,
      qavAnalyzeUrl: config.qavAnalyzeUrl || process.env.QAV_ANALYZE_URL,
      model: config.roboticsErModel || DEFAULT_MODEL,
    });
    if (!answer.ok) return fail('camera_analyze_fail', answer.message || 'Analyze failed');

    const result = {
      ...answer.result,
      camera_id: id,
      camera_name: camera.name || id,
      captured_at: startedAt,
      model: answer.model,
      trigger_mode: modeOf(camera),
    };
    const { status } = result.safety;
    const { source } = camera;
    Object.assign(state, { result, source, seenAt: state.takenAt, okAt: performance.now(), isRead: true });
    Object.assign(shown, {
      lastOkAt: new Date().toISOString(),
      lastError: null,
      lastModel: answer.model,
      lastSafety: status,
    });
    const before = shown.lastFingerprint;
    const fingerprint = resultFingerprint(result);
    const safetyChanged = before !== '' && fingerprint !== before;
    shown.lastFingerprint = fingerprint;
    await this.onResult(result, {
      camera,
      cameraId: id,
      escalated: safetyChanged && safetyRank(status) > safetyRank(before.split('::')[0]),
      safetyChanged,
      forwardOnHazard: camera.forwardOnHazard !== false,
      analyze: answer,
    });
    this.onEvent('camera_tick_ok', `${id} · ${status}`);
  }

  /** A camera that follows motion lets a still scene pass, until the last result is too old. */
  isWorthALook(camera, state, frame) {
    const { shown } = state;
    const before = state.frame;
    state.frame = beginningOf(frame.dataBase64);
    if (!followsMotion(camera)) return true;
    const { motion, score } = detectMotion(before, state.frame, camera.motionThreshold ?? undefined);
    shown.lastMotionScore = score;
    if (motion) {
      shown.lastMotionAt = new Date().toISOString();
      return true;
    }
    if (!state.isRead) return true;
    const longest = periodOf(camera.maxIntervalSec, Number(camera.intervalSec) || 120, 30);
    if (performance.now() - state.okAt >= longest) return true;
    shown.motionSkips++;
    this.onEvent('camera_motion_skip', `${idOf(camera)}: static (${score.toFixed(4)})`);
    return false;
  }
}

/** What a person has to know of a result, in a few lines. */
function findingsOf(result) {
  const hazards = result?.safety.hazards ?? [];
  const lines = hazards.length ? hazards : [result?.summary];
  return lines
    .filter(Boolean)
    .slice(0, 5)
    .map((line) => String(line).slice(0, 200));
}

const newState = () => ({
  running: false,
  /** The look that is under way, or the last one. */
  current: Promise.resolve(),
  /** One that waits for it. */
  next: undefined,
  /** What was found last, and where; null before that. */
  result: null,
  source: null,
  /** The last picture, and when it first came, on a clock that never jumps. */
  picture: '',
  takenAt: 0,
  /** When the camera has last shown that, on the same clock. */
  seenAt: 0,
  /** When that result came, on the same clock. */
  okAt: 0,
  /** Nothing has moved since then that no model has looked at. */
  isRead: false,
  /** What is compared of the picture before. */
  frame: '',
  shown: {
    lastTickAt: null,
    lastOkAt: null,
    lastMotionAt: null,
    lastError: null,
    lastModel: null,
    lastSafety: null,
    tickCount: 0,
    motionSkips: 0,
    lastMotionScore: null,
    lastFingerprint: '',
  },
});

module.exports = { EdgeCameraWatch, idOf, resultFingerprint, safetyRank };
