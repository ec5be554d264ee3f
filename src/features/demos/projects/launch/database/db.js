// @include store.js

const store = openStore('launch.json', {
  empty: { mission: null, countdown: null, systems: [], events: [], updatedAt: null },
  // The require waits inside the function because seed.js requires this module while it loads.
  seed: () => require('./seed').launch(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
