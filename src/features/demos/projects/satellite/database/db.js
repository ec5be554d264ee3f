// @include store.js

const store = openStore('mission.json', {
  empty: { mission: null, telemetry: null, ground: null, subsystems: [], alerts: [], updatedAt: null },
  // Required inside the function because seed.js itself requires this module while it loads.
  seed: () => require('./seed').mission(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
