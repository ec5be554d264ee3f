/**
 * Builds the opening state of the launch demo and, when run as a script, writes it to the store,
 * replacing what was there. Loaded as a module it just offers the builder, which db.js hands to
 * the store as its seed. Each call makes new objects, so a caller may change the result freely.
 */
const { writeStore } = require('./db');

/**
 * Puts every system at 'go', the one status that allGo in server.js accepts, so a seeded count can
 * be resumed at once.
 */
const system = (id, name, group, detail, owner) => ({ id, name, group, status: 'go', detail, owner });

/** The pad before the count: everything GO, and the clock on hold at one minute. */
const launch = () => ({
  mission: {
    id: 'LP-1',
    name: 'OrbitLink-7',
    vehicle: 'QAV Launch Vehicle · Demo',
    pad: 'Pad Alpha',
    window: '2026-07-30 14:00–14:45 UTC',
    flight_director: 'QAV Demo',
  },
  countdown: {
    phase: 'HOLD',
    t_minus_sec: 60,
    auto_run: false,
    liftoff_at: null,
    hold_reason: 'Demo hold — clear checklist then press Resume count',
  },
  systems: [
    system('PROP', 'Propulsion', 'Vehicle', 'Tank pressurization nominal · valves green', 'Prop'),
    system('AV', 'Avionics', 'Vehicle', 'Flight computer sync · IMU calibrated', 'Avionics'),
    system('RNG', 'Range safety', 'Range', 'FTS armed · corridor clear', 'Range'),
    system('WX', 'Weather', 'Range', 'Winds 8 kt · no lightning within 20 nm', 'Weather'),
    system('GS', 'Ground segment', 'Ground', 'Telemetry lock · uplink verified', 'Comms'),
    system('PL', 'Payload', 'Payload', 'Power-on self-test complete', 'Payload'),
    system('FD', 'Flight director', 'Ops', 'Poll complete — ready for terminal count', 'FD'),
    system('TRACK', 'Tracking', 'Ground', 'Radar + optical tracking online', 'Range'),
  ],
  events: [
    {
      id: 1,
      source: 'FD',
      severity: 'info',
      message: 'Launch readiness poll started — all stations report GO.',
      created_at: new Date().toISOString(),
    },
  ],
});

module.exports = { launch };

if (require.main === module) {
  // The count comes from what writeStore returns, not from the object passed in.
  const { systems } = writeStore(launch());
  console.log(`Seeded LaunchPad with ${systems.length} systems`);
}
