/**
 * Imported business data: each dataset has a folder of its own with a copy of the file, `source.*`, and a manifest that
 * describes it. Nothing is kept in memory: people may look into these folders, and change them.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { appendFile, copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { parseJson, recordOf } from '../../../json.ts';
import { isFile } from '../../../real-path.ts';
import { openThread } from '../../processes/host/thread.ts';
import { keepJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import { isWithin } from '../../workspace/paths.ts';
import { type Analysis, detectFormat } from '../analysis.ts';
import type { DatasetPreview, EnterpriseDatasetManifest } from '../channels.ts';
import type { Answers } from '../columns.ts';
import type { jobs } from './jobs.ts';

const FOLDERS = ['datasets', 'imports', 'exports', 'audit', 'connectors'];
const MANIFEST = 'manifest.json';
const MOST_ROWS = 5;
/** Whoever wants more has the file read again. */
const MOST_KEPT = 50;
/** A higher one has all files read anew. */
const VERSION = 18;

const thread = openThread<typeof jobs>(new URL('./datasets-thread.js', import.meta.url), { idleMs: 30_000 });
export const analyzeFile = (...file: Parameters<typeof jobs.analyzeFile>) => thread('analyzeFile', ...file);

export interface Described {
  readonly name?: string | undefined;
  readonly module?: string | undefined;
  readonly sourceHint?: string | undefined;
  readonly answers?: Answers | undefined;
}

/**
 * What is inside shares nothing but the root and the disk, so each call sees the folders as they
 * are. A folder's name need not be the dataset's id: paths take the name that find returns, and
 * only add, which makes the folder, uses the id.
 */
export function openDatasets(root: string) {
  for (const folder of FOLDERS) mkdirSync(join(root, folder), { recursive: true });
  const folderOf = (name: string) => join(root, 'datasets', name);

  /** One that cannot be read costs no other. */
  function describe(name: string): EnterpriseDatasetManifest | undefined {
    try {
      return toManifest(parseJson(readFileSync(join(folderOf(name), MANIFEST), 'utf8')));
    } catch {
      return undefined;
    }
  }

  // The id becomes part of a path only if a folder bears it; else manifests are read until one
  // states it. If folder a1 was renamed to sales, a1 is found there and the result names sales.
  function find(id: string) {
    const names = readdirSync(join(root, 'datasets'));
    // Unless somebody has renamed its folder, the first is the one.
    for (const name of names.includes(id) ? [id, ...names] : names) {
      const manifest = describe(name);
      if (manifest?.id === id) return { name, manifest };
    }
    throw new Refusal('Dataset not found.');
  }

  /** Wherever the whole store lies by now, and whatever a manifest says. */
  function fileOf(name: string): string {
    const file = readdirSync(folderOf(name)).find((entry) => entry.startsWith('source.'));
    // Both sides are resolved before they are compared: a root that is itself reached through a
    // link would otherwise seem to hold none of its files.
    const path = file && realpathSync(join(folderOf(name), file));
    // A link may lead out of the store.
    if (!path || !isWithin(realpathSync(root), path) || !statSync(path).isFile()) {
      throw new Refusal('Dataset not found.');
    }
    return path;
  }

  /** What a file says stands beside it, until somebody puts another file there or has other columns added up. */
  const keptPath = (name: string) => join(folderOf(name), 'summary.json');
  // No answers count as empty ones: add stamps with {} but leaves them out of the manifest, so
  // read passes undefined, and both stamps still agree. The order of keys matters, since stamps
  // are compared as text.
  function stampOf(file: string, answers: Answers = {}): string {
    const { size, mtimeMs } = statSync(file);
    return JSON.stringify([VERSION, size, mtimeMs, answers]);
  }
  const keep = (name: string, file: string, answers: Answers | undefined, found: Analysis) =>
    keepJsonFile(keptPath(name), { stamp: stampOf(file, answers), ...found });

  async function read(
    { name, manifest: { answers } }: ReturnType<typeof find>,
    mostRows = MOST_KEPT,
  ): Promise<Analysis> {
    const file = fileOf(name);
    const kept = recordOf(parseJson(await readFile(keptPath(name), 'utf8').catch(() => '')));
    // A preview of 20 rows comes from disk as long as the stamp fits; one of 200 has the file
    // analysed again, whatever is kept.
    if (mostRows <= MOST_KEPT && kept.stamp === stampOf(file, answers)) return kept as unknown as Analysis;
    // At least 50 rows are asked for even where 5 are wanted, so that what is kept now serves
    // later calls up to 50.
    const found = await analyzeFile(file, detectFormat(file), answers, Math.max(mostRows, MOST_KEPT));
    keep(name, file, answers, found);
    return found;
  }

  // One line of JSON for each event. The callers await it, so a line that cannot be written fails
  // the whole call, though an export or a deletion has by then been done.
  const log = (event: object) =>
    appendFile(
      join(root, 'audit', 'data-bridge.log.jsonl'),
      `${JSON.stringify({ ts: new Date().toISOString(), ...event })}\n`,
    );

  return {
    /** The newest first. */
    list: (): EnterpriseDatasetManifest[] =>
      readdirSync(join(root, 'datasets'))
        .flatMap((name) => describe(name) ?? [])
        .sort((a, b) => b.importedAt.localeCompare(a.importedAt)),

    async add(
      path: string,
      { name = '', module = '', sourceHint = '', answers = {} }: Described,
    ): Promise<DatasetPreview> {
      const source = resolve(path);
      if (!isFile(source)) throw new Refusal('Source file not found.');
      const format = detectFormat(source);
      const originalName = basename(source);
      const id = randomBytes(8).toString('hex');
      const storedPath = join(folderOf(id), `source.${format}`);
      try {
        await mkdir(folderOf(id));
        await copyFile(source, storedPath);
        const found = await analyzeFile(storedPath, format, answers);
        const { parseWarning, ...rows } = describeRows(found);
        // The name june.csv gives june, and a.b.csv gives a.b; .csv stays whole, because something
        // must stand before the point.
        const manifest: EnterpriseDatasetManifest = {
          id,
          name: name.trim() || originalName.replace(/(?<=.)\.[^.]*$/, ''),
          originalName,
          format,
          module: module.trim() || 'general',
          importedAt: new Date().toISOString(),
          ...rows,
          sizeBytes: statSync(storedPath).size,
          storedPath,
          sourceHint: sourceHint.trim() || 'file_import',
          parseWarning,
          ...(Object.keys(answers).length && { answers }),
        };
        // Until the manifest is written, list and find pass the folder by, so an import under way
        // does not show half done.
        writeJsonFile(join(folderOf(id), MANIFEST), manifest);
        keep(id, storedPath, answers, found);
        // Still inside the try: if the log fails, the import is undone like any other that fails.
        await log({ action: 'import', datasetId: id, format, module: manifest.module, originalName });
        return { manifest, previewRows: found.previewRows.slice(0, MOST_ROWS), summary: found.summary };
      } catch (error) {
        await rm(folderOf(id), { recursive: true, force: true }).catch(() => {});
        throw error;
      }
    },

    async answer(id: string, { changed, ...others }: Answers): Promise<void> {
      // Finds the dataset anew for each write: an analysis lies between the two, and an old copy
      // would undo what somebody changed meanwhile.
      const write = (change: (manifest: EnterpriseDatasetManifest) => Partial<EnterpriseDatasetManifest>) => {
        const { name, manifest } = find(id);
        writeJsonFile(join(folderOf(name), MANIFEST), { ...manifest, ...change(manifest) });
      };
      // New answers win over earlier ones, field by field, and changed is joined one level deeper:
      // {a: 1} and then {b: 2} leave both.
      write(({ answers }) => ({
        answers: { ...answers, ...others, changed: { ...answers?.changed, ...changed } },
      }));
      // The answers must be in the manifest by now, for read takes them from there; being part of
      // the stamp, different ones have the file analysed again.
      const found = await read(find(id));
      write(() => describeRows(found));
    },

    manifestOf: (id: string): EnterpriseDatasetManifest => find(id).manifest,

    async copyTo(id: string, path: string): Promise<string> {
      const destinationPath = resolve(path);
      await copyFile(fileOf(find(id).name), destinationPath);
      await log({ action: 'export', datasetId: id, destinationPath });
      return destinationPath;
    },

    async remove(id: string): Promise<void> {
      const folder = folderOf(find(id).name);
      // First what another program may hold: the rest names it until it has gone.
      for (const name of readdirSync(folder))
        if (name !== MANIFEST) await rm(join(folder, name), { recursive: true });
      // If one of the files could not go, this is not reached: the manifest still stands, so the
      // dataset can be found and removed again.
      await rm(folder, { recursive: true });
      await log({ action: 'delete', datasetId: id });
    },

    async preview(id: string, limit = 0): Promise<DatasetPreview> {
      const found = find(id);
      // 0 or what is no number gives 5, -3 and 0.5 give 1, and 7.9 gives 7.
      const mostRows = Math.max(1, Math.trunc(Number(limit) || MOST_ROWS));
      const { previewRows, summary, parseWarning } = await read(found, mostRows);
      // An earlier version may have read what this one cannot.
      const manifest = { ...found.manifest, parseWarning: found.manifest.parseWarning ?? parseWarning };
      return { manifest, previewRows: previewRows.slice(0, mostRows), summary };
    },
  };
}

/**
 * Both add and answer fill the manifest from this. The three keys are there even when undefined,
 * so that an outdated warning is overwritten. A summary that counts 0 rows falls back on the plain
 * count.
 */
const describeRows = ({ summary, rowCount, columns, parseWarning }: Analysis) => ({
  // Without rows of totals.
  rowCount: summary?.rowCount || rowCount,
  columns,
  parseWarning,
});

/** People and other programs may have changed it: whatever is not as it was written counts as missing. */
function toManifest(found: unknown): EnterpriseDatasetManifest | undefined {
  const { id, rowCount, columns, sizeBytes, ...more } = recordOf(found);
  if (typeof id !== 'string' || !id) return undefined;
  const text = (field: string) => (typeof more[field] === 'string' ? more[field] : '');
  // Unchecked fields come first, so that the checked ones win; answers travel among them and
  // survive when the manifest is written back. An unreadable date becomes empty, which list sorts
  // last.
  return {
    ...more,
    id,
    name: text('name'),
    originalName: text('originalName'),
    format: text('format'),
    module: text('module'),
    importedAt: Number.isNaN(Date.parse(text('importedAt'))) ? '' : text('importedAt'),
    rowCount: typeof rowCount === 'number' ? rowCount : null,
    columns: Array.isArray(columns) ? columns.map(String) : [],
    sizeBytes: Number(sizeBytes) || 0,
    storedPath: text('storedPath'),
    sourceHint: text('sourceHint'),
    parseWarning: text('parseWarning') || null,
  };
}
