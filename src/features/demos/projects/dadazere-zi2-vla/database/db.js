// @include store.js

const store = openStore('cell.json', {
  empty: { phase: 'idle', events: [] },
  // Required only when called, since seed.js requires this module in turn.
  seed: () => require('./seed').cell(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
