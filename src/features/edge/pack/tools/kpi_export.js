/** Has the gateway on this machine export the plant's figures now. */
const { request } = require('node:http');

/**
 * Drops one trailing slash, so that the path joined on below does not begin with two.
 */
const base = (process.env.QAV_EDGE_URL || 'http://127.0.0.1:3860').replace(/\/$/, '');

function fail({ code, message }) {
  console.error(message || code);
  process.exitCode = 2;
}

// Catches what request throws at once, such as for a base that is no URL; a refused connection
// comes through the error event.
try {
  request(`${base}/api/kpi/export`, { method: 'POST' }, async (response) => {
    try {
      const body = Buffer.concat(await response.toArray()).toString('utf8');
      console.log(body || `HTTP ${response.statusCode}`);
      process.exitCode = response.statusCode >= 200 && response.statusCode < 300 ? 0 : 2;
    } catch (error) {
      fail(error);
    }
  })
    .on('error', fail)
    .end();
} catch (error) {
  fail(error);
}
