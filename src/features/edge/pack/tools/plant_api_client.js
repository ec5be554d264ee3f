/** Sends the latest result to the plant's webhook, without the gateway. */
const { join } = require('node:path');
const { readJson } = require('../lib/edge-files.js');
const { postWithPatience } = require('../lib/edge-requests.js');

const ROOT = join(__dirname, '..');

async function send() {
  const result = readJson(join(ROOT, 'data', 'result.json'));
  if (result === undefined) {
    console.error('data/result.json is missing or no valid JSON');
    return 1;
  }
  const { PLANT_WEBHOOK_URL, QAV_PLANT_WEBHOOK_URL } = process.env;
  const configured = readJson(join(ROOT, 'edge', 'config.json'))?.plantWebhookUrl;
  const webhook = String(PLANT_WEBHOOK_URL || QAV_PLANT_WEBHOOK_URL || configured || '').trim();
  if (!webhook) {
    console.error('Set PLANT_WEBHOOK_URL or edge/config.json plantWebhookUrl');
    return 1;
  }
  const { ok, status, message } = await postWithPatience(
    webhook,
    { ts: new Date().toISOString(), result },
    { hear: (outcome, attempt) => console.log(outcome, 'attempt', attempt) },
  );
  if (ok) return 0;
  if (!status) console.error(message);
  return 2;
}

send().then((code) => {
  process.exitCode = code;
});
