/** Sends the latest result to the plant's webhook, without the gateway. */
const { join } = require('node:path');
const { setTimeout: sleep } = require('node:timers/promises');
const { readJson } = require('../lib/edge-files.js');
const { ask } = require('../lib/edge-requests.js');

const ROOT = join(__dirname, '..');
const TRIES = 3;

/**
 * Resolves with the exit code: 0 once the plant accepts, 1 when the result or the address is
 * missing, 2 when the plant refuses or no try gets through.
 */
async function send() {
  const result = readJson(join(ROOT, 'data', 'result.json'));
  if (result === undefined) {
    console.error('data/result.json is missing or no valid JSON');
    return 1;
  }
  const { PLANT_WEBHOOK_URL, QAV_PLANT_WEBHOOK_URL } = process.env;
  const configured = readJson(join(ROOT, 'edge', 'config.json'))?.plantWebhookUrl;
  // The environment goes before config.json. String() lets a configured value that is no string
  // reach trim without a throw.
  const webhook = String(PLANT_WEBHOOK_URL || QAV_PLANT_WEBHOOK_URL || configured || '').trim();
  if (!webhook) {
    console.error('Set PLANT_WEBHOOK_URL or edge/config.json plantWebhookUrl');
    return 1;
  }
  let problem = '';
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    try {
      const { ok, status } = await ask(webhook, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ ts: new Date().toISOString(), result }),
        limitMs: 12_000,
      });
      console.log('HTTP', status, 'attempt', attempt);
      if (ok) return 0;
      // A 404, say, would come again for the same body, so it ends the run. A 429 or a 503 may
      // pass and goes on to the next try.
      if (status >= 400 && status < 500 && status !== 429) return 2;
      problem = `HTTP ${status}`;
    } catch (error) {
      problem = error.message;
      console.error('attempt', attempt, problem);
    }
    // The wait grows with the try: 400 ms, then 800, then 1200.
    await sleep(400 * attempt);
  }
  console.error(problem);
  return 2;
}

send().then((code) => {
  process.exitCode = code;
});
