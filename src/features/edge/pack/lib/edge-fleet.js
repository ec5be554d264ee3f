/** Asks the other gateways how they are. */
const { existsSync } = require('node:fs');
const { join } = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');
const { periodOf } = require('./edge-config.js');
const { readJson } = require('./edge-files.js');
const { ask, jsonOf } = require('./edge-requests.js');

const PAUSE_MS = 80;
const MOST_ANSWERED = 1_000_000;

/**
 * One slash at the end goes, so that a path can follow directly: `host/` and `host` both lead to
 * `host/api/health`.
 */
const withoutSlash = (address) => String(address).trim().replace(/\/$/, '');

/**
 * A failed `ask` does not throw here but becomes `status: 0` with its `error`, so one silent
 * gateway cannot end a round. A reply that is no JSON is kept as `raw`, cut to 400 characters.
 */
async function fetchJson(url, limitMs = 5_000) {
  try {
    const reply = await ask(url, { limitMs, most: MOST_ANSWERED });
    const data = jsonOf(reply) ?? { raw: reply.body.toString('utf8').slice(0, 400) };
    return { ok: reply.ok, status: reply.status, data };
  } catch (error) {
    return { ok: false, status: 0, error: error.message, data: null };
  }
}

/** Two gateways that ask each other would hand their answers back and forth, longer each time. */
function withoutPeers(answer) {
  if (typeof answer?.fleet !== 'object' || answer.fleet === null) return answer;
  const { peers, ...fleet } = answer.fleet;
  return { ...answer, fleet };
}

class EdgeFleetRegistry {
  /** The last answer of each, by its id. */
  rows = new Map();
  lastRollupAt = null;
  timer = undefined;

  constructor({
    rootDir,
    selfUrl = 'http://127.0.0.1:3860',
    getDeployVersion = () => '0.1.0',
    pollSec = 60,
  }) {
    Object.assign(this, { rootDir, selfUrl, getDeployVersion, pollSec });
  }

  /**
   * Reads the file anew on each call, so a changed list counts from the next round on. The example
   * is taken while `fleet.json` does not exist; one that exists but cannot be parsed gives no
   * peers and `enabled: false`.
   */
  loadFleetConfig() {
    const own = join(this.rootDir, 'edge', 'fleet.json');
    const config = readJson(existsSync(own) ? own : join(this.rootDir, 'edge', 'fleet.example.json'));
    const listed = Array.isArray(config?.peers) ? config.peers : [];
    const peers = listed.filter((peer) => withoutSlash(peer?.url ?? ''));
    return { enabled: Boolean(config) && config.enabled !== false && peers.length > 0, peers };
  }

  async pollPeer(peer) {
    const url = withoutSlash(peer.url);
    const health = await fetchJson(`${url}/api/health`);
    // A gateway that failed the first question is not asked the second, which saves up to 5 s of
    // waiting for a silent one.
    const telemetry = health.ok ? await fetchJson(`${url}/api/telemetry`) : undefined;
    return {
      id: peer.id || url,
      name: peer.name || peer.id || url,
      url,
      ok: health.ok,
      status: health.status,
      error: health.error ?? null,
      health: withoutPeers(health.data),
      telemetry: withoutPeers(telemetry?.data ?? null),
      deploy_version: health.data?.deploy_version ?? null,
      polled_at: new Date().toISOString(),
    };
  }

  async refreshAll() {
    const rows = [];
    // Asks one after the other, with a pause after each. Three silent peers take about 15.2 s: 3 ×
    // 5 s for health and 3 × 80 ms.
    for (const peer of this.loadFleetConfig().peers) {
      const row = await this.pollPeer(peer);
      this.rows.set(row.id, row);
      rows.push(row);
      await sleep(PAUSE_MS);
    }
    this.lastRollupAt = new Date().toISOString();
    return rows;
  }

  /**
   * Sends no request: it puts together what the last rounds have left in `rows`, so it can answer
   * at once.
   */
  getRollup(health, telemetry) {
    const peers = [...this.rows.values()];
    return {
      schema_version: '1.0',
      kind: 'robotics_er_fleet',
      ts: new Date().toISOString(),
      self: {
        url: withoutSlash(this.selfUrl),
        deploy_version: this.getDeployVersion(),
        health: health ?? null,
        telemetry: telemetry ?? null,
      },
      peer_count: peers.length,
      peers_online: peers.filter(({ ok }) => ok).length,
      peers,
      last_rollup_at: this.lastRollupAt,
    };
  }

  start() {
    // Ends an earlier timer first; otherwise two would run and `stop` would know just the newer
    // one.
    this.stop();
    let isPolling = false;
    const poll = async () => {
      // Silent peers may take longer than the period.
      if (isPolling) return;
      isPolling = true;
      // `finally` frees the flag after a failed round as well, or no later round would begin.
      await this.refreshAll().finally(() => {
        isPolling = false;
      });
    };
    this.timer = setInterval(poll, periodOf(this.pollSec, 60, 15));
    // The timer fires first after a whole period, so the first round is started by hand.
    void poll();
  }

  stop() {
    clearInterval(this.timer);
  }

  reload() {
    this.stop();
    if (this.loadFleetConfig().enabled) this.start();
    return this.getRollup();
  }
}

module.exports = { EdgeFleetRegistry, fetchJson };
