/**
 * Packs each project of `src/features/demos/projects` into one file that the host writes out: `dist/demos/<slug>.json`.
 * A comment `@include store.js`, alone on its line, stands for that file of `projects/shared`. Other features have packs of
 * their own.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const root = join(import.meta.dirname, '..');
const features = join(root, 'src', 'features');
const projects = join(features, 'demos', 'projects');
const SHARED = 'shared';

/** What else the host writes out or runs, by the pack's name. */
const packs = {
  'inspection-dashboard': join(features, 'inspection-projects', 'packs', 'dashboard'),
  'inspection-ros2': join(features, 'inspection-projects', 'packs', 'ros2'),
  'inspection-edge': join(features, 'edge', 'pack'),
  debuggers: join(features, 'debug', 'scripts'),
};

/** In this order they are written: what a reader wants to see first comes first. */
const ORDER = [
  /^package\.json$/,
  /^\.env\.example$/,
  /^README\.md$/,
  /^database\/schema\.sql$/,
  /^database\/db\.js$/,
  /^database\//,
  /^server\.js$/,
  /^public\/[^/]+$/,
  /^public\/css\//,
  /^public\/js\//,
  /^public\//,
  /^device\//,
  /./,
];

export const slugs = () => readdirSync(projects).filter((name) => name !== SHARED && !/\.\w+$/.test(name));

/** A project's files as they are written out: each with its `path` and its `content`. */
export function filesOf(slug) {
  const folder = packs[slug] ?? join(projects, slug);
  const rank = (path) => ORDER.findIndex((pattern) => pattern.test(path));
  return filesBelow(folder)
    .map((file) => file.slice(folder.length + 1).replaceAll('\\', '/'))
    .sort((a, b) => rank(a) - rank(b) || (a < b ? -1 : 1))
    .map((path) => ({ path, content: contentOf(join(folder, path)) }));
}

const filesBelow = (folder) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));

const isText = (path) => !/\.(png|jpe?g|webp|woff2?)$/.test(path);
const INCLUDE = /^([ \t]*)(?:\/\/|\/\*|<!--|#)\s*@include (\S+).*\n/gm;

function contentOf(file) {
  if (!isText(file)) return readFileSync(file);
  const text = readFileSync(file, 'utf8').replaceAll('\r\n', '\n');
  const filled = text.replace(INCLUDE, (_, indent, name) =>
    contentOf(join(projects, SHARED, name))
      .toString()
      .replace(/^(?=.)/gm, indent),
  );
  return Buffer.from(filled);
}

/** Writes the packs that have changed. Gives back all files that they are made of. */
export function packDemos() {
  for (const slug of [...slugs(), ...Object.keys(packs)]) {
    const files = filesOf(slug).map(({ path, content }) =>
      isText(path) ? { path, text: content.toString() } : { path, base64: content.toString('base64') },
    );
    replace(join(root, 'dist', 'demos', `${slug}.json`), JSON.stringify(files));
  }
  return [projects, ...Object.values(packs)].flatMap(filesBelow);
}

/** Writes a project out, as the host does. Gives back the paths of what has changed. */
export const writeProject = (slug, folder) =>
  filesOf(slug).flatMap(({ path, content }) => (replace(join(folder, path), content) ? path : []));

/** Nobody ever reads half a file, and what has not changed is left alone: false. */
function replace(file, content) {
  try {
    if (readFileSync(file).equals(Buffer.from(content))) return false;
  } catch {
    mkdirSync(dirname(file), { recursive: true });
  }
  writeFileSync(`${file}.${process.pid}`, content);
  renameSync(`${file}.${process.pid}`, file);
  return true;
}
