/**
 * Prints what a partner's system has to do with a robot. With --forward the gateway sends it there. Nothing here moves
 * anything.
 */
const { join } = require('node:path');
const { readJson } = require('../lib/edge-files.js');
const { ask, jsonOf } = require('../lib/edge-requests.js');
const { intentOf } = require('../lib/edge-vla.js');

const base = (process.env.QAV_EDGE_URL || 'http://127.0.0.1:3860').replace(/\/$/, '');
const MOST_ANSWERED = 4_000_000;

async function run() {
  let plan = readJson(join(__dirname, '..', 'data', 'task_plan.json'));
  if (plan === undefined) {
    try {
      plan = jsonOf(await ask(`${base}/api/task-plan`, { limitMs: 12_000, most: MOST_ANSWERED }))?.plan;
    } catch (error) {
      console.error('No task plan:', error.message);
      return 1;
    }
  }
  const intent = intentOf(plan, { note: 'Partner VLA/OEM executes motion.' }, Boolean);
  if (!intent) {
    console.error('No requires_robot steps — nothing to hand off to VLA.');
    return 2;
  }
  if (!process.argv.includes('--forward')) {
    console.log(JSON.stringify(intent, null, 2));
    return 0;
  }
  try {
    // The gateway itself tries three times.
    const reply = await ask(`${base}/api/vla-handoff/forward`, {
      method: 'POST',
      limitMs: 45_000,
      most: MOST_ANSWERED,
    });
    console.log(JSON.stringify(jsonOf(reply) ?? {}, null, 2));
    return reply.ok ? 0 : 2;
  } catch (error) {
    console.error(error.message);
    return 2;
  }
}

run().then((code) => {
  process.exitCode = code;
});
