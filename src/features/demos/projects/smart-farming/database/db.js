// @include store.js

const store = openStore('farm.json', {
  empty: { fields: [], alerts: [], updatedAt: null },
  // Required only when called, since seed.js requires this module while it loads.
  seed: () => require('./seed').farm(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
