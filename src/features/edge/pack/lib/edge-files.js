/** The gateway's own files. After a power cut, or on a full disk, each holds its old text or the new one, never a part. */
const { readFileSync } = require('node:fs');
const { mkdir, open, rename, rm } = require('node:fs/promises');
const { dirname } = require('node:path');

/** Undefined for a file that is missing or no JSON. */
function readJson(file) {
  try {
    // Some editors begin a file with a mark of their own.
    return JSON.parse(readFileSync(file, 'utf8').replace(/^\uFEFF/, ''));
  } catch {
    return undefined;
  }
}

let last = Promise.resolve();

/** Writes all of them or none. One call waits for the one before, so the newest text is the one that stays. */
function writeFiles(files) {
  const written = last.then(() => replace(files));
  last = written.catch(() => {});
  return written;
}

async function replace(files) {
  // A script beside the gateway may write the same file.
  const fresh = files.map(({ file }) => `${file}.${process.pid}.new`);
  try {
    for (const [index, { file, content }] of files.entries()) {
      await mkdir(dirname(file), { recursive: true });
      await writeThrough(fresh[index], content);
    }
    for (const [index, { file }] of files.entries()) await rename(fresh[index], file);
  } catch (error) {
    await Promise.allSettled(fresh.map((file) => rm(file, { force: true })));
    throw error;
  }
}

/** Returns once the disk has it. */
async function writeThrough(file, content) {
  const handle = await open(file, 'w');
  try {
    await handle.writeFile(content);
    await handle.sync();
  } finally {
    await handle.close();
  }
}

const writeJson = (file, value) => writeFiles([{ file, content: `${JSON.stringify(value, null, 2)}\n` }]);

module.exports = { readJson, writeFiles, writeJson };
