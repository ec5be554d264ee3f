// @include store.js

const store = openStore('line.json', {
  empty: { stations: [], alerts: [], updatedAt: null },
  // Required on call, since seed.js requires this module while loading.
  seed: () => require('./seed').line(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
