// @include store.js

// @include passwords.js

const store = openStore('campus.json', {
  empty: { users: [], courses: [], enrollments: [], notices: [], assignments: [], nextId: {} },
});

/** The next id of a kind, like `course`. Whoever takes it writes the store. */
function nextId(data, kind) {
  data.nextId ??= {};
  data.nextId[kind] = (data.nextId[kind] ?? 0) + 1;
  return data.nextId[kind];
}

module.exports = {
  readStore: store.read,
  writeStore: store.write,
  nextId,
  DATA_FILE: store.file,
  hashPassword,
  verifyPassword,
};
