/**
 * Describes the plant's first state, which db.js hands to its store as the seed; run directly, it
 * overwrites the saved state with it. Each call of plant() builds new objects with a current alert
 * time. The type of a machine selects its limits in the server and the dashboard, and the baseline
 * fields are the values its simulated readings drift back to, so they should lie within those
 * limits.
 */
const { writeStore } = require('./db');

/** The plant on a usual morning: three machines run, and the pack line waits for its next batch. */
const plant = () => ({
  machines: [
    {
      id: 'LINE-A-PRESS',
      name: 'Hydraulic Press A1',
      line: 'Assembly Line A',
      type: 'press',
      temp_c: 44.2,
      vibration: 1.4,
      power_kw: 18.1,
      status: 'running',
      rpm: 620,
      oee: 87,
      baseline_temp: 44,
      baseline_vib: 1.3,
      baseline_power: 18,
    },
    {
      id: 'LINE-A-CNC',
      name: 'CNC Mill A2',
      line: 'Assembly Line A',
      type: 'cnc',
      temp_c: 39.5,
      vibration: 0.9,
      power_kw: 12.4,
      status: 'running',
      rpm: 2400,
      oee: 91,
      baseline_temp: 39,
      baseline_vib: 0.85,
      baseline_power: 12,
    },
    {
      id: 'LINE-B-PACK',
      name: 'Pack Line B',
      line: 'Packaging Line B',
      type: 'pack',
      temp_c: 30.5,
      vibration: 0.4,
      power_kw: 1.2,
      status: 'idle',
      rpm: 0,
      oee: 74,
      baseline_temp: 30,
      baseline_vib: 0.35,
      baseline_power: 1,
    },
    {
      id: 'LINE-B-CONV',
      name: 'Conveyor B3',
      line: 'Packaging Line B',
      type: 'conveyor',
      temp_c: 29.8,
      vibration: 0.7,
      power_kw: 3.6,
      status: 'running',
      rpm: 180,
      oee: 82,
      baseline_temp: 29,
      baseline_vib: 0.65,
      baseline_power: 3.5,
    },
  ],
  alerts: [
    {
      id: 1,
      machine_id: 'LINE-B-PACK',
      severity: 'info',
      message: 'Pack Line B is on standby — waiting for the next batch',
      created_at: new Date().toISOString(),
    },
  ],
  history: [],
});

module.exports = { plant };

// Only a direct run writes; when db.js requires this module, it merely gets plant().
if (require.main === module) {
  const seeded = plant();
  writeStore(seeded);
  console.log(`Seeded FactoryPulse machines: ${seeded.machines.length}`);
}
