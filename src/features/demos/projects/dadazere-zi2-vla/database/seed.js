/**
 * Builds the state a cell starts with and, when run as a script, hands it to writeStore. The state
 * comes from a function, so each call gives fresh objects and a boot event with the current time.
 */
const { writeStore } = require('./db');

/** The cell before its first inspection, in the middle of a shift. */
const cell = () => ({
  phase: 'idle',
  plant: 'Bay A — tote cell',
  gatewayId: 'gw-bay-a',
  model: 'gemini-dadazere-zi-2-preview',
  inspection: null,
  taskPlan: null,
  vlaIntent: null,
  partner: { name: 'Partner OEM adapter (simulated)', lastAck: null, executing: false },
  motionTrigger: { enabled: false, lastMotionAt: null, autoRunning: false },
  kpi: {
    cycleTimeSec: 5.4,
    totesHandled: 12,
    uptimePct: 99.2,
    safetyEvents: 0,
    inspectCount: 48,
    forwardOk: 11,
    deployVersion: '1.0.18',
  },
  fleet: {
    gateways: [
      { id: 'gw-bay-a', name: 'Bay A — tote cell', status: 'online', phase: 'idle', active: true },
      { id: 'gw-bay-b', name: 'Bay B — staging', status: 'online', phase: 'analyzing' },
      { id: 'gw-bay-c', name: 'Bay C — pack', status: 'offline', phase: 'offline' },
      { id: 'gw-bay-d', name: 'Bay D — QA', status: 'online', phase: 'idle' },
    ],
  },
  events: [{ t: Date.now(), kind: 'boot', text: 'CellMind gateway ready — ER 2 brain idle.' }],
});

module.exports = { cell };

// Only for a direct run: when the database module requires this file for cell, nothing may be
// written.
if (require.main === module) {
  writeStore(cell());
  console.log('Seeded data/cell.json');
}
