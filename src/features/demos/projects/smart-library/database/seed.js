/**
 * Builds the library's starting state and, when run as a script, saves it through writeStore and
 * reports how many zones were stored. The state comes from a function rather than a shared object,
 * so each call gives fresh zones and an alert stamped with the moment of the call. A module that
 * requires it gets that function alone and decides itself what to do with the result.
 */
const { writeStore } = require('./db');

/** The library on a busy morning: all comfortable, and the study zone a little too lively. */
const library = () => ({
  zones: [
    {
      id: 'READING-HALL',
      name: 'Main Reading Hall',
      floor: 'Ground Floor',
      type: 'reading',
      temp_c: 23.4,
      humidity: 48,
      noise_db: 38,
      seats_used: 62,
      seats_total: 80,
      lights_pct: 72,
      status: 'comfortable',
      baseline_temp: 23,
      baseline_hum: 48,
      baseline_noise: 38,
    },
    {
      id: 'STUDY-ZONE-B',
      name: 'Study Zone B',
      floor: 'First Floor',
      type: 'study',
      temp_c: 24.1,
      humidity: 46,
      noise_db: 52,
      seats_used: 18,
      seats_total: 24,
      lights_pct: 88,
      status: 'warning',
      baseline_temp: 24,
      baseline_hum: 46,
      baseline_noise: 48,
    },
    {
      id: 'COMPUTER-LAB',
      name: 'Computer Lab',
      floor: 'First Floor',
      type: 'lab',
      temp_c: 22.8,
      humidity: 44,
      noise_db: 44,
      seats_used: 26,
      seats_total: 32,
      lights_pct: 95,
      status: 'comfortable',
      baseline_temp: 23,
      baseline_hum: 45,
      baseline_noise: 42,
    },
    {
      id: 'PERIODICALS',
      name: 'Periodicals Corner',
      floor: 'Ground Floor',
      type: 'quiet',
      temp_c: 22.2,
      humidity: 50,
      noise_db: 34,
      seats_used: 8,
      seats_total: 16,
      lights_pct: 55,
      status: 'comfortable',
      baseline_temp: 22,
      baseline_hum: 50,
      baseline_noise: 34,
    },
  ],
  alerts: [
    {
      id: 1,
      zone_id: 'STUDY-ZONE-B',
      severity: 'warning',
      message: 'Study Zone B is louder than ideal — consider a quiet-hours reminder',
      created_at: new Date().toISOString(),
    },
  ],
  history: [],
});

module.exports = { library };

// True for a direct run such as node database/seed.js and false under require, so loading the
// function leaves the stored library untouched.
if (require.main === module) {
  // The count comes from what writeStore returns, so the line printed below depends on it handing
  // back the store with its zones.
  const { zones } = writeStore(library());
  console.log(`Seeded CampusSense zones: ${zones.length}`);
}
