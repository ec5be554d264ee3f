// @include store.js

// @include passwords.js

const EMPTY = { users: [], products: [], orders: [], nextId: { user: 1, product: 1, order: 1 } };
const store = openStore('shoplite.json', { empty: EMPTY });

/** Reads the disk each time: what is edited by hand counts at once. */
const readDb = () => (fs.existsSync(store.file) ? store.read() : structuredClone(EMPTY));
const writeDb = store.save;

/** Takes the next id of a kind: `user`, `product` or `order`. */
function nextId(db, kind) {
  const id = db.nextId[kind];
  db.nextId[kind] += 1;
  writeDb(db);
  return id;
}

module.exports = { readDb, writeDb, nextId, DB_PATH: store.file, hashPassword, verifyPassword };
