// @include store.js

const store = openStore('library.json', {
  empty: { zones: [], alerts: [], updatedAt: null },
  // Loaded only when read meets a document it cannot parse.
  seed: () => require('./seed').library(),
});

module.exports = { readStore: store.read, writeStore: store.write, DATA_FILE: store.file };
