/**
 * Builds the opening state of the packing line and, when run as a script, writes it over the
 * stored one. The readings are where the simulation in server.js starts, and the baseline fields
 * are the values it pulls cycle time and queue back toward. Packing starts with 7 boxes against a
 * baseline of 4, which is above the limit of 6 and so matches its status of waiting. Statuses and
 * tips here last until the first tick, which derives them anew.
 */
const { writeStore } = require('./db');

/** The line a while into the shift: all moves, and boxes pile up before the packing cell. */
const line = () => ({
  stations: [
    {
      id: 'PICK-PLACE',
      name: 'Pick & Place',
      role: 'Loads boxes onto the belt',
      type: 'pick',
      cycle_sec: 4.2,
      queue: 3,
      pass_pct: 98,
      throughput: 142,
      estop: false,
      status: 'running',
      tip: 'Robot is moving boxes — line looks steady.',
      baseline_cycle: 4.2,
      baseline_queue: 2,
    },
    {
      id: 'INSPECT',
      name: 'Inspection Arm',
      role: 'Checks each product OK or fail',
      type: 'inspect',
      cycle_sec: 3.1,
      queue: 1,
      pass_pct: 94,
      throughput: 138,
      estop: false,
      status: 'running',
      tip: 'Pass rate is good — keep an eye on rejects.',
      baseline_cycle: 3,
      baseline_queue: 1,
    },
    {
      id: 'PACK',
      name: 'Packing Cell',
      role: 'Seals cartons for shipping',
      type: 'pack',
      cycle_sec: 5.8,
      queue: 7,
      pass_pct: 99,
      throughput: 120,
      estop: false,
      status: 'waiting',
      tip: 'Queue building — waiting for more boxes from upstream.',
      baseline_cycle: 5.5,
      baseline_queue: 4,
    },
    {
      id: 'SAFETY',
      name: 'Safety Gate',
      role: 'Door & emergency stop zone',
      type: 'safety',
      cycle_sec: 0,
      queue: 0,
      pass_pct: 100,
      throughput: 0,
      estop: false,
      status: 'running',
      tip: 'Gate closed and safe — operators can work nearby.',
      baseline_cycle: 0,
      baseline_queue: 0,
    },
  ],
  alerts: [
    {
      id: 1,
      station_id: 'PACK',
      severity: 'info',
      message: 'Packing Cell: queue rising — Pick & Place may be slightly slow.',
      created_at: new Date().toISOString(),
    },
    {
      id: 2,
      station_id: 'INSPECT',
      severity: 'info',
      message: 'Inspection Arm: pass rate 94% — within normal range.',
      created_at: new Date(Date.now() - 90_000).toISOString(),
    },
  ],
  history: [],
});

module.exports = { line };

// True when Node runs this file directly. When db.js requires it for the seed, nothing is written
// from here.
if (require.main === module) {
  const seeded = line();
  writeStore(seeded);
  console.log(`Seeded LineBot stations: ${seeded.stations.length}`);
}
