const fs = require('node:fs');
const path = require('node:path');

/**
 * One JSON document in `data/`, read and written whole. A missing one starts as `empty`. One that cannot be read stays
 * for whoever has edited it to mend, or is set aside as `….unreadable` where `seed` gives a document to go on with.
 */
function openStore(name, { empty, seed }) {
  const file = path.join(__dirname, '..', 'data', name);

  function save(data) {
    fs.mkdirSync(path.dirname(file), { recursive: true });
    // Beside it first: whoever reads, or ends the server, never leaves half a document.
    const draft = `${file}.${process.pid}.new`;
    fs.writeFileSync(draft, `${JSON.stringify(data, null, 2)}\n`);
    fs.renameSync(draft, file);
    return data;
  }

  /** Stamps the document, and gives it back as it was written. */
  const write = (data) => save(Object.assign(data, { updatedAt: new Date().toISOString() }));

  function read() {
    if (!fs.existsSync(file)) save(empty);
    const text = fs.readFileSync(file, 'utf8');
    try {
      const data = JSON.parse(text);
      if (data && typeof data === 'object') return data;
    } catch {
      // It has been edited, or its disk was full.
    }
    if (!seed) throw new Error(`data/${name} is no valid JSON. Mend it, or start anew with: npm run seed`);
    fs.renameSync(file, `${file}.unreadable`);
    console.error(`data/${name} could not be read. It is now ${name}.unreadable, and the demo starts anew.`);
    return write(structuredClone(seed()));
  }

  return { file, read, write, save };
}
