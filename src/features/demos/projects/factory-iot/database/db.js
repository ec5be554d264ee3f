// @include store.js

const store = openStore('factory.json', {
  empty: { machines: [], alerts: [], updatedAt: null },
  // Required only when called: seed.js requires this module while loading, so a require at the top
  // would make a circle.
  seed: () => require('./seed').plant(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
