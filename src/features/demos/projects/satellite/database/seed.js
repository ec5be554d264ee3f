/**
 * Builds the starting record of the mission and, when run as a program, puts it into the store.
 * mission() returns the whole record in the shape the dashboard reads, and subsystem() makes its
 * cards. db.js calls mission() through its seed option, and server.js calls it at start for the
 * usual tips. Neither of these calls writes anything here.
 */
const { writeStore } = require('./db');

/**
 * The metric comes as a triple of label, value and unit, the same order that METRICS in server.js
 * returns, and is laid out flat on the record. Cards without a status are nominal.
 */
const subsystem = (id, name, role, [metric_label, metric_value, metric_unit], tip, status = 'nominal') => ({
  id,
  name,
  role,
  status,
  metric_label,
  metric_value,
  metric_unit,
  tip,
});

/** A pass over the station that has just begun: the link stands, and the imager is still warm. */
const mission = () => ({
  mission: {
    id: 'ORB-7',
    name: 'OrbitLink-7',
    norad_id: '99007',
    callsign: 'OL-7',
    pass_state: 'TRACKING',
    orbit: 'SSO 510 km',
    next_aos: null,
  },
  telemetry: {
    battery_pct: 87.4,
    bus_temp_c: 18.6,
    solar_w: 42.1,
    downlink_kbps: 124,
    rssi_dbm: -82.4,
    snr_db: 14.2,
    roll: 0.12,
    pitch: -0.08,
    yaw: 0.21,
    packets_ok: 18420,
    packets_drop: 3,
    uptime_sec: 482190,
  },
  ground: {
    site: 'QAV GS-Alpha',
    lat: 12.97,
    lon: 77.59,
    antenna_az: 118.4,
    antenna_el: 42,
    tracking_lock: true,
    weather: 'Clear',
    operator: 'QAV Demo',
  },
  subsystems: [
    subsystem(
      'EPS',
      'Electrical Power',
      'Battery · solar · bus',
      ['Battery', 87.4, '%'],
      'Bus voltage stable. Solar panels in sunlight.',
    ),
    subsystem(
      'COMMS',
      'S-Band Comms',
      'Downlink · uplink',
      ['Downlink', 124, 'kbps'],
      'Carrier lock acquired. Frame error rate within budget.',
    ),
    subsystem(
      'ADCS',
      'Attitude Control',
      'Reaction wheels · mag',
      ['Pointing', 0.18, '°'],
      'Nadir-pointing mode. Wheel speeds in green band.',
    ),
    subsystem(
      'PAYLOAD',
      'Payload Suite',
      'Imager · sensors',
      ['Temp', 31.2, '°C'],
      'Imager warm-up complete. Watch thermal margin on long exposures.',
      'watch',
    ),
    subsystem(
      'GS',
      'Ground Antenna',
      'Az / El tracking',
      ['Elevation', 42, '°'],
      'Auto-track engaged. Dish following predicted pass arc.',
    ),
    subsystem(
      'THERMAL',
      'Thermal Control',
      'Heaters · radiators',
      ['Bus', 18.6, '°C'],
      'Radiators rejecting heat. Heaters idle.',
    ),
  ],
  alerts: [
    {
      id: 1,
      source: 'PAYLOAD',
      severity: 'info',
      message: 'Payload thermal watch — imager at 31.2°C (margin OK).',
      created_at: new Date().toISOString(),
    },
    {
      id: 2,
      source: 'COMMS',
      severity: 'info',
      message: 'AOS complete — S-band carrier locked at −82.4 dBm.',
      created_at: new Date(Date.now() - 120_000).toISOString(),
    },
  ],
  history: [],
});

// A function is exported, not a record, so that each call gives fresh objects and alert times
// counted from that moment.
module.exports = { mission };

// True when Node was started with this file; a plain require leaves the stored mission alone.
if (require.main === module) {
  // Replaces the stored mission as a whole.
  const { subsystems } = writeStore(mission());
  console.log(`Seeded OrbitLink mission with ${subsystems.length} subsystems`);
}
