/** Keeps a copy of the gateway's own files at each start, and brings an earlier one back. */
const { createHash } = require('node:crypto');
const { readdir, readFile } = require('node:fs/promises');
const { basename, join } = require('node:path');
const { readJson, writeFiles, writeJson } = require('./edge-files.js');

const RELEASE_FILES = [
  'server.js',
  'package.json',
  'index.html',
  'app.js',
  'styles.css',
  'data.js',
  'gateway.js',
  'gateway.css',
];
const MOST_KEPT = 12;
const MOST_SHOWN = 8;

const releaseFolder = (rootDir, id) => join(rootDir, 'releases', id);
const manifestFile = (rootDir) => join(rootDir, 'releases', 'manifest.json');
const versionOf = (rootDir) => readJson(join(rootDir, 'package.json'))?.version || '0.0.0';

function loadManifest(rootDir) {
  const manifest = readJson(manifestFile(rootDir));
  return Array.isArray(manifest?.releases)
    ? manifest
    : { schema_version: '1.0', active_release_id: null, releases: [] };
}

let last = Promise.resolve();

/** A copy and a return never meet half-way. */
function inTurn(step) {
  const done = last.then(step);
  last = done.catch(() => {});
  return done;
}

/** The files of a release, or those that run: each with its path and its content. */
async function filesIn(folder) {
  const lib = await readdir(join(folder, 'lib'), { withFileTypes: true }).catch(() => []);
  const own = lib.filter((entry) => entry.isFile()).map(({ name }) => join('lib', name));
  const found = await Promise.all(
    [...RELEASE_FILES, ...own].map(async (path) => ({
      path,
      content: await readFile(join(folder, path)).catch((error) => {
        if (!['ENOENT', 'ENOTDIR'].includes(error.code)) throw error;
      }),
    })),
  );
  return found.filter(({ content }) => content !== undefined);
}

const copyInto = (folder, files) =>
  writeFiles(files.map(({ path, content }) => ({ file: join(folder, path), content })));

const checksum = (content) => createHash('sha256').update(content).digest('hex').slice(0, 16);

const snapshotRelease = (rootDir, note = '') => inTurn(() => keepRelease(rootDir, note));

async function keepRelease(rootDir, note) {
  const version = versionOf(rootDir);
  const now = new Date().toISOString();
  const id = `${version}-${now.slice(0, 19).replaceAll(':', '-')}`;
  const files = await filesIn(rootDir);
  await copyInto(releaseFolder(rootDir, id), files);
  const release = {
    id,
    version,
    created_at: now,
    note: String(note).slice(0, 200),
    checksums: Object.fromEntries(
      files
        .filter(({ path }) => RELEASE_FILES.includes(path))
        .map(({ path, content }) => [path, checksum(content)]),
    ),
  };
  const manifest = loadManifest(rootDir);
  const releases = [release, ...manifest.releases].slice(0, MOST_KEPT);
  await writeJson(manifestFile(rootDir), { ...manifest, active_release_id: id, releases });
  return release;
}

const restoreRelease = (rootDir, releaseId) =>
  inTurn(async () => {
    const id = String(releaseId ?? '').trim() || (await previousRelease(rootDir));
    if (!id) return { ok: false, message: 'No release to rollback to.' };
    const isName = basename(id) === id && !/[\\/]|^\.\.?$/.test(id);
    const files = isName ? await filesIn(releaseFolder(rootDir, id)) : [];
    if (files.length === 0) return { ok: false, message: `Release not found: ${id}` };
    // What somebody has changed since the last start stands nowhere else.
    if (!(await copiesOfOwn(rootDir)).includes(true)) await keepRelease(rootDir, 'before rollback');
    await copyInto(rootDir, files);
    await writeJson(manifestFile(rootDir), {
      ...loadManifest(rootDir),
      active_release_id: id,
      rolled_back_at: new Date().toISOString(),
      rolled_back_to: id,
    });
    return { ok: true, release_id: id, message: `Rolled back to ${id}. Restart gateway (npm start).` };
  });

/**
 * Each start adds a copy: this is the newest one that is older than every copy of what runs. Where the oldest runs, it is the
 * newest that differs: it leads back from a rollback that did not help.
 */
async function previousRelease(rootDir) {
  const copies = await copiesOfOwn(rootDir);
  const ids = releaseIds(rootDir);
  return ids[copies.lastIndexOf(true) + 1] ?? ids[copies.indexOf(false)];
}

const releaseIds = (rootDir) => loadManifest(rootDir).releases.map(({ id }) => id);

/** Tells of each release whether it is a copy of what stands here now. */
async function copiesOfOwn(rootDir) {
  const running = new Map((await filesIn(rootDir)).map(({ path, content }) => [path, content]));
  const isCopy = async (id) => {
    const files = await filesIn(releaseFolder(rootDir, id));
    return files.length > 0 && files.every(({ path, content }) => running.get(path)?.equals(content));
  };
  return Promise.all(releaseIds(rootDir).map(isCopy));
}

async function getDeployStatus(rootDir) {
  const { active_release_id, rolled_back_at, rolled_back_to, releases } = loadManifest(rootDir);
  return {
    ok: true,
    current_version: versionOf(rootDir),
    active_release_id: active_release_id ?? null,
    rolled_back_at: rolled_back_at ?? null,
    rolled_back_to: rolled_back_to ?? null,
    /** Where a rollback leads that names none. */
    previous_release_id: (await previousRelease(rootDir)) ?? null,
    release_count: releases.length,
    releases: releases.slice(0, MOST_SHOWN),
  };
}

module.exports = { getDeployStatus, loadManifest, restoreRelease, snapshotRelease };
