/** Answers the pages that bring in business data: nothing of it leaves the machine here. */
import { existsSync, mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { documentsFolder } from '../../../shell/folders.ts';
import type { Shell } from '../../../shell/shell.ts';
import { isWithin } from '../../workspace/paths.ts';
import { detectFormat, SUPPORTED_FORMATS, whyEmpty } from '../analysis.ts';
import { type DemoPackResult, datasetChannels, type PickedFile } from '../channels.ts';
import { whoHas } from '../names.ts';
import { demoPackFolder, generateDemoPack } from './demo-pack.ts';
import { analyzeFile, openDatasets } from './store.ts';

interface DatasetsHost {
  readonly bridge: Bridge;
  readonly shell: Pick<Shell, 'openPath' | 'showOpenDialog' | 'showSaveDialog'>;
}

const FILTERS = [
  { name: 'Data files', extensions: SUPPORTED_FORMATS },
  { name: 'CSV', extensions: ['csv', 'tsv'] },
  { name: 'JSON', extensions: ['json'] },
  { name: 'XML', extensions: ['xml'] },
  { name: 'Excel', extensions: ['xlsx', 'xls'] },
];

/** Where the datasets lie. */
const rootPath = () => join(documentsFolder(), 'QAV-Enterprise');
/**
 * Works out the folder again at each use, so nothing here holds on to an earlier path.
 */
const store = () => openDatasets(rootPath());

type TellChange = (reason: string) => void;

/**
 * Must be called once the bridge is there, as it takes `handle` from it. Changes are pushed to all
 * windows, not just the one that asked, so each can refresh its list.
 */
export function registerDatasets(host: DatasetsHost): void {
  const { bridge } = host;
  const { handle } = bridge;
  const tellChange: TellChange = (reason) =>
    bridge.pushToAll(datasetChannels.onEnterpriseBridgeChanged, { reason, at: new Date().toISOString() });
  registerImport(host, tellChange);
  registerStored(host, tellChange);

  handle(
    datasetChannels.enterpriseBridgeGetInfo,
    () => {
      const demoPackDir = demoPackFolder(rootPath());
      return {
        rootPath: rootPath(),
        documentsPath: documentsFolder(),
        platform: process.platform,
        datasets: store().list(),
        supportedFormats: SUPPORTED_FORMATS,
        demoPackDir,
        demoPackExists: existsSync(demoPackDir),
      };
    },
    'Could not read enterprise data bridge.',
  );

  handle(
    datasetChannels.enterpriseBridgeGenerateDemoPack,
    async ({ autoImport = false, formats }) => {
      // The file list is taken out of the answer, which carries only its length. Files kept for
      // the customer are not in it and so are not imported below.
      const { files, ...pack } = await generateDemoPack(rootPath(), formats);
      const imported: DemoPackResult['imported'][number][] = [];
      // Read once before the loop, so the samples are compared with what was stored earlier and
      // not with each other.
      const there = autoImport ? store().list() : [];
      // Taking only the CSV files brings in each dataset once instead of once per format. If CSV
      // was not among the wanted formats, nothing is imported.
      const tables = files.filter(
        // A sample would take the place of the person's own figures in charts and answers.
        ({ format, name, module }) => autoImport && format === 'csv' && !whoHas(name, module, there),
      );
      for (const { filePath, name, module } of tables) {
        const described = { name, module, sourceHint: 'demo_pack_generated' };
        const added = store().add(filePath, described);
        // A rejected import becomes an entry with its error, and the loop goes on to the next
        // table. Only manifests have an `id`, which is how the count below leaves the failures
        // out.
        imported.push(
          await added.then(
            ({ manifest }) => manifest,
            (error: Error) => ({ name, error: error.message || 'Import failed' }),
          ),
        );
      }
      if (imported.length) tellChange('demo_pack_import');
      const importedCount = imported.filter((one) => 'id' in one).length;
      return { ...pack, fileCount: files.length, importedCount, imported };
    },
    'Could not generate demo pack.',
  );
}

/**
 * A file comes in through the dialog or by dropping; both end in `pick`, which reads it for the
 * preview and remembers its path for the window. The import then accepts that path alone.
 */
function registerImport({ bridge: { handle }, shell }: DatasetsHost, tellChange: TellChange): void {
  /** Only what the person has chosen last in a window can be imported there. */
  const picks = new WeakMap<PageWindow, string>();
  // The path is remembered only after the analysis has succeeded, so an unreadable file leaves the
  // earlier choice in place.
  async function pick(window: PageWindow, path: string): Promise<PickedFile> {
    const filePath = resolve(path);
    const format = detectFormat(filePath);
    const found = await analyzeFile(filePath, format);
    const { columns, previewRows, parseWarning, summary } = found;
    const unclear = summary?.questions.map(({ says }) => says) ?? [];
    const hint = unclear.length ? [...unclear, 'You can change that below its charts.'].join(' ') : '';
    picks.set(window, filePath);
    // Without rows the warning says why there are none. Otherwise a parse warning goes before the
    // questions about unclear columns.
    return {
      filePath,
      format,
      fileName: basename(filePath),
      columns,
      previewRows: previewRows.slice(0, MOST_SHOWN),
      warning: previewRows.length ? (parseWarning ?? hint) : whyEmpty(found, format),
    };
  }

  handle(
    datasetChannels.enterpriseBridgePickImportFile,
    async (_, window) => {
      // A dropped file lies in a temporary folder, where the dialog should not open. It then
      // starts in the documents folder instead.
      const last = dropped.has(window) ? undefined : picks.get(window);
      const path = await shell.showOpenDialog(window, {
        title: 'Choose file to import',
        pick: 'file',
        // One month's export lies beside the next.
        startIn: last ? dirname(last) : documentsFolder(),
        filters: FILTERS,
      });
      if (!path) throw new Refusal('Import cancelled.');
      return pick(window, path);
    },
    'Could not pick import file.',
  );

  // Holds the temporary copy for each window. `fileName` removes path separators, so the copy lies
  // directly in its own new folder, and `forget` can delete that whole folder.
  const dropped = new WeakMap<PageWindow, string>();
  const forget = (window: PageWindow) => {
    const path = dropped.get(window);
    if (path) rmSync(dirname(path), { recursive: true, force: true });
    dropped.delete(window);
  };
  // The file arrives in base64 pieces that are appended as they come, so the page has to send them
  // in order. The first piece discards an earlier drop, and a piece without a first one is
  // refused. Only the last returns a preview.
  handle(datasetChannels.enterpriseBridgeDropFile, async ({ name, data, isFirst, isLast }, window) => {
    if (isFirst) {
      forget(window);
      const folder = mkdtempSync(join(tmpdir(), 'quorvia-drop-'));
      dropped.set(window, join(folder, fileName(name) || 'data'));
      window.onClosed(() => forget(window));
    }
    const path = dropped.get(window);
    if (!path) throw new Refusal('No file selected.');
    await appendFile(path, Buffer.from(data, 'base64'));
    return isLast ? pick(window, path) : {};
  });

  handle(
    datasetChannels.enterpriseBridgeImportFile,
    async ({ filePath, replaces, ...described }, window) => {
      const path = filePath?.trim();
      // Both sides are resolved paths, so another spelling of the chosen file still matches.
      if (!path || picks.get(window) !== resolve(path)) throw new Refusal('No file selected.');
      // Somebody may have deleted it meanwhile. The next month's is read as the last one.
      const older = store()
        .list()
        .find(({ id }) => id === replaces);
      // The new dataset is added, with the answers given for the old one, before the old one is
      // removed. A failed import thus leaves the old data in place.
      const added = await store().add(path, { ...described, answers: older?.answers });
      if (older) await store().remove(older.id);
      // The dropped copy is the source of the import, so it may go only now. After a failure it
      // stays, and the person can try again.
      forget(window);
      tellChange('import');
      return added;
    },
    'Import failed.',
  );
}

/** What can be done with a dataset that is there. */
function registerStored({ bridge: { handle }, shell }: DatasetsHost, tellChange: TellChange): void {
  // Turns a missing or blank id into a refusal before the store is asked.
  const idOf = ({ datasetId }: { datasetId?: string }): string => {
    const id = datasetId?.trim();
    if (!id) throw new Refusal('Dataset id required.');
    return id;
  };

  handle(
    datasetChannels.enterpriseBridgeExportDataset,
    async (request, window) => {
      const id = idOf(request);
      const { name, format } = store().manifestOf(id);
      // The first extension is also the one in the suggested name; a dataset without a format gets
      // "dat".
      const extension = format || 'dat';
      const path = await shell.showSaveDialog(window, {
        title: 'Export dataset',
        startAt: join(documentsFolder(), `${fileName(name) || 'dataset'}.${extension}`),
        filters: [{ name: 'Export', extensions: [extension, '*'] }],
      });
      if (!path) throw new Refusal('Export cancelled.');
      return { destinationPath: await store().copyTo(id, path) };
    },
    'Export failed.',
  );

  handle(
    datasetChannels.enterpriseBridgeDeleteDataset,
    async (request) => {
      await store().remove(idOf(request));
      tellChange('delete');
      return {};
    },
    'Delete failed.',
  );

  handle(
    datasetChannels.enterpriseBridgeAnswer,
    async ({ answers, ...request }) => {
      await store().answer(idOf(request), answers);
      tellChange('answer');
      return {};
    },
    'Could not read it in another way.',
  );

  handle(
    datasetChannels.enterpriseBridgePreviewDataset,
    (request) => store().preview(idOf(request), request.limit),
    'Preview failed.',
  );

  handle(
    datasetChannels.enterpriseBridgeOpenPath,
    async ({ path = '' }) => {
      if (!path.trim()) throw new Refusal('Path is required.');
      // Existence is checked first because `realpathSync` throws on a missing path. Both sides are
      // then resolved, so a store that is itself reached through a link still contains its
      // folders.
      const there = resolve(path.trim());
      // A link may lead out of the store.
      if (!existsSync(there) || !isWithin(realpathSync(rootPath()), realpathSync(there))) {
        throw new Refusal('Folder not found.');
      }
      await shell.openPath(there);
      return {};
    },
    'Could not open folder.',
  );
}

const MOST_SHOWN = 5;

/** Some systems allow none of these in a name. */
const FORBIDDEN = /[\0-\x1f<>:"/\\|?*]/g;
/**
 * Forbidden characters become hyphens first, then dots and spaces go from both ends: " ..Q1/Q2. "
 * becomes "Q1-Q2". A name of only dots ends up empty, so callers need a fallback such as "data".
 */
const fileName = (name: string): string => name.replace(FORBIDDEN, '-').replace(/^[.\s]+|[.\s]+$/g, '');
