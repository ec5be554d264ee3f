/** Has the gateway on this machine export the plant's figures now. */
const { ask } = require('../lib/edge-requests.js');

const base = (process.env.QAV_EDGE_URL || 'http://127.0.0.1:3860').replace(/\/$/, '');

// Two webhooks may take 12 seconds each.
ask(`${base}/api/kpi/export`, { method: 'POST', limitMs: 30_000, most: 4_000_000 }).then(
  ({ ok, status, body }) => {
    console.log(body.toString('utf8') || `HTTP ${status}`);
    process.exitCode = ok ? 0 : 2;
  },
  ({ message }) => {
    console.error(message);
    process.exitCode = 2;
  },
);
