/**
 * Builds the document a farm starts from and, when run directly, writes it over whatever is
 * stored. The store in db.js also calls farm() when it finds a document it cannot parse. The two
 * modules need each other, which works because db.js puts off its require until that call. The
 * statuses and tips written here last only until the server's next tick, which derives both from
 * the readings. The baselines stay, and are what the readings drift towards.
 */
const { writeStore } = require('./db');

/** The farm on a warm afternoon: one area is fine, two want an eye on them, and the tank runs low. */
const farm = () => ({
  fields: [
    {
      id: 'NORTH-FIELD',
      name: 'North Field',
      crop: 'Wheat',
      area: '12 acres · Open field',
      type: 'field',
      soil_moisture: 42,
      temp_c: 28.2,
      humidity: 55,
      tank_pct: 78,
      pump_on: false,
      status: 'healthy',
      tip: 'Soil looks good — keep an eye on afternoon heat.',
      baseline_moisture: 44,
      baseline_temp: 27,
      baseline_hum: 52,
    },
    {
      id: 'GREENHOUSE-A',
      name: 'Greenhouse A',
      crop: 'Tomatoes',
      area: 'Covered · Climate controlled',
      type: 'greenhouse',
      soil_moisture: 58,
      temp_c: 26.4,
      humidity: 72,
      tank_pct: 65,
      pump_on: true,
      status: 'watch',
      tip: 'Humidity a bit high — vent if leaves look wet.',
      baseline_moisture: 55,
      baseline_temp: 25,
      baseline_hum: 65,
    },
    {
      id: 'ORCHARD',
      name: 'Orchard Block',
      crop: 'Mango',
      area: '8 acres · Tree rows',
      type: 'orchard',
      soil_moisture: 31,
      temp_c: 31.1,
      humidity: 48,
      tank_pct: 52,
      pump_on: false,
      status: 'watch',
      tip: 'Soil getting dry — plan irrigation this evening.',
      baseline_moisture: 38,
      baseline_temp: 29,
      baseline_hum: 50,
    },
    {
      id: 'WATER-BAY',
      name: 'Water Tank Bay',
      crop: 'Irrigation hub',
      area: 'Shared water supply',
      type: 'water',
      soil_moisture: 0,
      temp_c: 29,
      humidity: 46,
      tank_pct: 24,
      pump_on: false,
      status: 'act',
      tip: 'Tank low — refill soon so fields keep water.',
      baseline_moisture: 0,
      baseline_temp: 28,
      baseline_hum: 45,
    },
  ],
  alerts: [
    {
      id: 1,
      field_id: 'WATER-BAY',
      severity: 'warning',
      message: 'Water Tank Bay: tank below 40% — refill before evening irrigation.',
      created_at: new Date().toISOString(),
    },
    {
      id: 2,
      field_id: 'ORCHARD',
      severity: 'info',
      message: 'Orchard Block: soil moisture trending down — schedule drip tonight.',
      created_at: new Date(Date.now() - 120_000).toISOString(),
    },
  ],
  history: [],
});

// Handed out as a function, so that each call builds fresh objects and dates its alerts from that
// moment.
module.exports = { farm };

// Holds only when node runs this file itself; a require from db.js takes farm and writes nothing.
if (require.main === module) {
  // Replaces the whole document, alerts and history included. writeStore gives back the object it
  // has written, so the count below is of what was stored.
  const { fields } = writeStore(farm());
  console.log(`Seeded AgriSense fields: ${fields.length}`);
}
