/** Brings business data in, and shows what is there. On the left what one does, on the right what one has. */
import './data-bridge.css';
import { signal, useSignal } from '@preact/signals';
import { Download, Eye, FileSpreadsheet, FolderOpen, Trash2, TriangleAlert, Upload } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { Field } from '../../../ui/controls.tsx';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { MIS_MODULES } from '../../solutions/mis-modules.ts';
import { hasBusinessPage, openBusinessPage } from '../../solutions/page/pages.ts';
import { showStatus } from '../../status/page/status.ts';
import { keysOf } from '../analysis.ts';
import type { BridgeInfo, EnterpriseDatasetManifest, PickedFile } from '../channels.ts';
import { bridgeInfo, followDatasets, refreshDatasets } from './datasets.ts';
import { sendDroppedFile } from './drop.ts';

const FORMAT_LABELS = ['CSV', 'TSV', 'JSON', 'XML', 'XLSX', 'XLS', 'Parquet', 'SQL', 'TXT'];
const CONNECTORS = ['MySQL', 'PostgreSQL', 'SQL Server', 'REST API', 'Google Sheets', 'SFTP'];
const RESTING = 'Select Preview on a dataset to inspect imported rows.';

/** Rows to look at, or a sentence in their place. */
const preview = signal<readonly string[] | string>(RESTING);
const picked = signal<PickedFile | undefined>();
/** The file on its way here, and how much of it has come; undefined where nobody can tell. */
const reading = signal<{ readonly name: string; readonly part?: number } | undefined>();

export function DataBridge() {
  const isDropping = useSignal(false);
  useEffect(() => {
    const stop = followDatasets();
    return () => {
      stop();
      // Whoever comes back begins anew, at the top.
      preview.value = RESTING;
      picked.value = undefined;
    };
  }, []);
  const info = bridgeInfo.value;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: whoever cannot drop a file chooses it by the button
    <div
      id="dataBridgePage"
      class="data-bridge"
      data-dropping={isDropping.value || undefined}
      onDragOver={(event) => {
        event.preventDefault();
        isDropping.value = true;
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        isDropping.value = currentTarget.contains(relatedTarget as Node | null);
      }}
      onDrop={(event) => {
        event.preventDefault();
        isDropping.value = false;
        const file = event.dataTransfer?.files[0];
        if (file) void take(file.name, (tell) => sendDroppedFile(file, tell));
      }}
    >
      <header>
        <p class="business-eyebrow">QAV Data Bridge</p>
        <h1>Local Data Ingestion & Export</h1>
        <p class="business-lead">
          Datasets from client ERP, MES, WMS, Excel, SQL exports and APIs are imported into local QAV
          Enterprise storage, so that QAV Business MIS AI can generate reports.
        </p>
      </header>
      <div class="data-bridge-do">
        <ImportCard />
        <DemoPackCard />
      </div>
      <div class="data-bridge-have">
        <Storage info={info} />
        {info && info.datasets.length > 0 && hasBusinessPage('ev-mis') && <NextSteps />}
        <Datasets all={info?.datasets} />
        <Preview />
        <Connectors />
      </div>
    </div>
  );
}

// ---- what one does

type Picked = Awaited<ReturnType<typeof desktopIDE.enterpriseBridgePickImportFile>>;

async function take(
  name: string,
  choose: (tell: (part: number) => void) => Promise<Picked | undefined>,
): Promise<void> {
  reading.value = { name };
  const chosen = choose((part) => (reading.value = { name, part }));
  // What is no file, a folder for example, cannot be read.
  const answer = await chosen.catch(() => ({ ok: false as const, message: `Could not read ${name}.` }));
  if (!answer) return;
  reading.value = undefined;
  if (!answer.ok) {
    if (!/cancel/i.test(answer.message)) showStatus(answer.message);
    return;
  }
  picked.value = answer;
  preview.value = answer.previewRows.length ? textsOf(answer, answer.previewRows) : answer.warning || RESTING;
  showStatus(`Ready to import ${answer.fileName}`);
}

function ImportCard() {
  const file = picked.value;
  const name = useSignal('');
  const module = useSignal<string>(MIS_MODULES[0].id);
  const isBusy = useSignal(false);
  const proposed = useRef('');
  // What the person has typed stays when they choose another file.
  useEffect(() => {
    const isTyped = name.peek().trim() !== '' && name.peek() !== proposed.current;
    proposed.current = file?.fileName.replace(/(?<=.)\.[^.]*$/, '') ?? '';
    if (!file || !isTyped) name.value = proposed.current;
  }, [file]);

  async function runImport(): Promise<void> {
    if (!file) return showStatus('Choose a file to import first.');
    if (isBusy.peek() || reading.peek()) return;
    isBusy.value = true;
    const answer = await desktopIDE.enterpriseBridgeImportFile({
      filePath: file.filePath,
      module: module.peek() || 'general',
      name: name.peek().trim() || file.fileName,
      sourceHint: 'desktop_import',
    });
    isBusy.value = false;
    if (!answer.ok) return showStatus(answer.message || 'Import failed.');
    picked.value = undefined;
    await refreshDatasets();
    showStatus(`Imported ${answer.manifest.name || 'dataset'} locally — ready for QAV Business MIS AI.`);
    if (answer.previewRows.length) preview.value = textsOf(answer.manifest, answer.previewRows);
  }

  return (
    <section class="business-card" aria-labelledby="data-bridge-import">
      <h2 id="data-bridge-import">Import dataset</h2>
      <p>
        Choose a file from the client system. QAV copies it into local enterprise storage on this desktop.
      </p>
      <div class="data-bridge-pick">
        <button
          id="dataBridgePickFileBtn"
          type="button"
          disabled={reading.value !== undefined}
          onClick={() => take('the file', () => desktopIDE.enterpriseBridgePickImportFile())}
        >
          <Upload size={15} strokeWidth={1.6} aria-hidden="true" />
          Choose file to import
        </button>
        <span>CSV, Excel, JSON, SQL, and more</span>
      </div>
      {reading.value && <Reading {...reading.value} />}
      {file && !reading.value && (
        <p id="dataBridgePendingFile" class="data-bridge-picked">
          <FileSpreadsheet size={16} strokeWidth={1.6} aria-hidden="true" />
          Selected: {file.fileName} ({file.format.toUpperCase()})
        </p>
      )}
      {file?.warning && !reading.value && (
        <p class="data-bridge-warning" role="status">
          <TriangleAlert size={16} strokeWidth={1.6} aria-hidden="true" />
          {file.warning}
        </p>
      )}
      <div class="data-bridge-fields">
        <Field id="dataBridgeModuleSelect" label="MIS module">
          {(ids) => (
            <select
              {...ids}
              value={module.value}
              onChange={(event) => (module.value = event.currentTarget.value)}
            >
              {MIS_MODULES.map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </select>
          )}
        </Field>
        <Field id="dataBridgeDatasetName" label="Dataset name">
          {(ids) => (
            <input
              {...ids}
              type="text"
              placeholder="e.g. production_week_12"
              value={name.value}
              onInput={(event) => (name.value = event.currentTarget.value)}
              onKeyDown={(event) => event.key === 'Enter' && void runImport()}
            />
          )}
        </Field>
      </div>
      <button
        id="dataBridgeImportBtn"
        type="button"
        class="primary business-main"
        disabled={isBusy.value || reading.value !== undefined}
        onClick={runImport}
      >
        {isBusy.value ? 'Importing…' : 'Import to QAV'}
      </button>
    </section>
  );
}

const Reading = ({ name, part }: { name: string; part?: number }) => (
  <div class="data-bridge-reading">
    <p>
      Reading {name}… {part !== undefined && <span>{Math.round(part * 100)}%</span>}
    </p>
    <progress aria-label={`Reading ${name}`} value={part} />
  </div>
);

const DEMO_PACK = [
  ['11 datasets', 'Production output, downtime, inventory, dispatch, vendors, finance, alerts'],
  ['6 formats each', 'CSV, TSV, JSON, XML, SQL, TXT · Excel-ready CSV'],
  ['Folder', 'demo-pack/Volt-Jun2026/ under the QAV Enterprise data folder'],
] as const;

function DemoPackCard() {
  const autoImport = useSignal(true);
  const isBusy = useSignal(false);
  const result = useSignal<{ text: string; isError?: boolean } | undefined>(undefined);
  const packDir = useSignal('');

  async function generate(): Promise<void> {
    isBusy.value = true;
    result.value = { text: 'Generating demo files…' };
    const answer = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: autoImport.peek() });
    isBusy.value = false;
    if (!answer.ok) {
      result.value = { text: answer.message || 'Demo pack generation failed.', isError: true };
      return showStatus(result.value.text);
    }
    packDir.value = answer.packDir;
    const imported = autoImport.peek()
      ? ` Imported ${answer.importedCount} CSV dataset(s) into Data Bridge.`
      : '';
    result.value = { text: `Created ${answer.fileCount} files for ${answer.company.name}.${imported}` };
    showStatus(result.value.text);
    await refreshDatasets();
  }

  async function openFolder(): Promise<void> {
    const path = packDir.peek() || bridgeInfo.peek()?.demoPackDir || '';
    const answer = await desktopIDE.enterpriseBridgeOpenPath({ path });
    showStatus(answer.ok ? 'Opened demo pack folder.' : answer.message || 'Could not open folder.');
  }

  return (
    <section class="business-card" aria-labelledby="data-bridge-demo">
      <h2 id="data-bridge-demo">Generate demo data pack</h2>
      <p>
        Sample files that match the Volt Energy ⚡ EV dashboard demo. Share them with customer IT teams, who
        replace the rows with real exports in the same columns.
      </p>
      <dl>
        {DEMO_PACK.map(([term, text]) => (
          <div key={term}>
            <dt>{term}</dt>
            <dd>{text}</dd>
          </div>
        ))}
      </dl>
      <label class="data-bridge-also">
        <input
          id="dataBridgeDemoAutoImport"
          type="checkbox"
          checked={autoImport.value}
          onChange={(event) => (autoImport.value = event.currentTarget.checked)}
        />
        Also import CSV files into Data Bridge automatically
      </label>
      <div class="data-bridge-pick">
        <button id="dataBridgeGenerateDemoBtn" type="button" disabled={isBusy.value} onClick={generate}>
          Generate demo pack
        </button>
        <button
          id="dataBridgeOpenDemoFolderBtn"
          type="button"
          class="quiet"
          disabled={!packDir.value && !bridgeInfo.value?.demoPackExists}
          onClick={openFolder}
        >
          <FolderOpen size={15} strokeWidth={1.6} aria-hidden="true" />
          Open demo folder
        </button>
      </div>
      {result.value && (
        <p
          id="dataBridgeDemoPackResult"
          class="data-bridge-result"
          aria-live="polite"
          data-error={result.value.isError || undefined}
        >
          {result.value.text}
        </p>
      )}
    </section>
  );
}

// ---- what one has

function Storage({ info }: { info: BridgeInfo | undefined }) {
  return (
    <section class="business-card data-bridge-storage">
      <div>
        <h2>Data folder on this computer</h2>
        <p>
          <code id="dataBridgeRootPath">{info?.rootPath ?? '—'}</code>{' '}
          {info && <span id="dataBridgePathFriendly">{buildFriendlyPathLabel(info)}</span>}
        </p>
        <p>
          Imported MIS files are copied here for dashboards and QAV Enterprise AI. Nothing is uploaded unless
          you export it or ask QAV Enterprise AI, which receives sample rows.
        </p>
        <Chips all={['datasets', 'imports', 'exports', 'audit']} />
      </div>
      <div>
        <h2>Imported datasets</h2>
        <output id="dataBridgeDatasetCount">{info?.datasets.length ?? 0}</output>
      </div>
      <div>
        <h2>Supported formats</h2>
        <Chips id="dataBridgeFormatChips" all={FORMAT_LABELS} />
      </div>
    </section>
  );
}

const Chips = ({ id, all }: { id?: string; all: readonly string[] }) => (
  <ul id={id} class="data-bridge-chips">
    {all.map((text) => (
      <li key={text} class="business-chip">
        {text}
      </li>
    ))}
  </ul>
);

function buildFriendlyPathLabel({ rootPath, documentsPath, platform }: BridgeInfo): string {
  if (platform === 'win32') return 'Windows: Documents\\QAV-Enterprise';
  if (platform === 'darwin') return 'Mac: Documents/QAV-Enterprise';
  const isInDocuments = rootPath.startsWith(documentsPath);
  return isInDocuments ? 'Linux / Mac: Documents/QAV-Enterprise' : 'Your Documents folder → QAV-Enterprise';
}

function NextSteps() {
  return (
    <section id="dataBridgeNextSteps" class="data-bridge-next">
      <div>
        <h2>What to do next</h2>
        <p>Imported files are stored locally and ready for MIS dashboards and QAV Enterprise AI.</p>
      </div>
      <ol>
        <li>
          Open MIS Reports → <strong>Launch EV MIS Demo</strong> and use the Imported Analytics tab for all
          charts.
        </li>
        <li>Switch module tabs to see the matching charts as pie, bar, line and stacked views.</li>
        <li>Use PNG / PDF on each chart card, or Export full report (PDF).</li>
      </ol>
      <button id="dataBridgeLaunchDemoBtn" type="button" onClick={() => openBusinessPage('ev-mis')}>
        Launch EV MIS Demo
      </button>
    </section>
  );
}

function Datasets({ all }: { all: readonly EnterpriseDatasetManifest[] | undefined }) {
  return (
    <section class="business-card data-bridge-datasets" aria-labelledby="data-bridge-datasets">
      <h2 id="data-bridge-datasets">Imported datasets</h2>
      <p>These local datasets feed QAV Business MIS AI prompts and dashboards.</p>
      {all?.length === 0 && (
        <div id="dataBridgeDatasetEmpty" class="data-bridge-empty">
          <strong>No datasets imported yet</strong>
          <p>Use Choose file to import above to ingest client data locally.</p>
        </div>
      )}
      {all && all.length > 0 && (
        <div class="data-bridge-table">
          <table id="dataBridgeDatasetTable">
            <thead>
              <tr>
                {['Name', 'Module', 'Format', 'Rows', 'Size', 'Columns', 'Imported', 'Actions'].map(
                  (head) => (
                    <th key={head}>{head}</th>
                  ),
                )}
              </tr>
            </thead>
            <tbody id="dataBridgeDatasetBody">
              {all.map((dataset) => (
                <DatasetRow key={dataset.id} dataset={dataset} />
              ))}
            </tbody>
          </table>
        </div>
      )}
    </section>
  );
}

const MOST_COLUMNS = 4;

function DatasetRow({ dataset }: { dataset: EnterpriseDatasetManifest }) {
  const { id, name, originalName, module, format, rowCount, sizeBytes, columns, importedAt } = dataset;
  const label = MIS_MODULES.find((one) => one.id === module)?.label ?? (module || 'General');
  const actions = [
    ['Preview', Eye, () => showRows(dataset)],
    ['Export', Download, () => exportDataset(id)],
    ['Delete', Trash2, () => deleteDataset(dataset)],
  ] as const;
  return (
    <tr>
      <td>
        <strong>{name || originalName || id}</strong>
        <small>{originalName}</small>
      </td>
      <td>
        <span class="business-chip">{label}</span>
      </td>
      <td>
        <span class="business-chip">{format.toUpperCase()}</span>
      </td>
      <td>{rowCount?.toLocaleString() ?? '—'}</td>
      <td>{sizeText(sizeBytes)}</td>
      <td data-tip={columns.join(', ') || undefined}>
        {columns.slice(0, MOST_COLUMNS).join(', ') || '—'}
        {columns.length > MOST_COLUMNS && '…'}
      </td>
      <td>{importedAt ? whenText(importedAt) : '—'}</td>
      <td>
        {actions.map(([action, Icon, run]) => (
          <button
            key={action}
            type="button"
            class="data-bridge-action"
            aria-label={`${action} ${name || originalName || id}`}
            data-tip={action}
            data-danger={action === 'Delete' || undefined}
            onClick={run}
          >
            <Icon size={14} strokeWidth={1.6} aria-hidden="true" />
            <span>{action}</span>
          </button>
        ))}
      </td>
    </tr>
  );
}

function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

const whenText = (time: string) =>
  new Date(time).toLocaleString(undefined, { dateStyle: 'short', timeStyle: 'short' });

const MOST_SHOWN = 8;

async function showRows({ id: datasetId }: EnterpriseDatasetManifest): Promise<void> {
  const answer = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit: MOST_SHOWN });
  if (!answer.ok) return showStatus(answer.message || 'Preview failed.');
  const { name, format } = answer.manifest;
  preview.value = answer.previewRows.length
    ? textsOf(answer.manifest, answer.previewRows)
    : `${name || 'Dataset'} imported (${format}). Structured preview not available for this format yet.`;
}

async function exportDataset(datasetId: string): Promise<void> {
  const answer = await desktopIDE.enterpriseBridgeExportDataset({ datasetId });
  if (answer.ok) showStatus(`Exported dataset to ${answer.destinationPath}`);
  else if (!/cancel/i.test(answer.message)) showStatus(answer.message);
}

async function deleteDataset({ id: datasetId, name }: EnterpriseDatasetManifest): Promise<void> {
  const message = `Delete local dataset "${name || datasetId}" from QAV Enterprise storage?`;
  if (!(await confirm({ title: 'Delete dataset', message, confirmLabel: 'Delete', danger: true }))) return;
  const answer = await desktopIDE.enterpriseBridgeDeleteDataset({ datasetId });
  if (!answer.ok) return showStatus(answer.message || 'Delete failed.');
  await refreshDatasets();
  preview.value = RESTING;
  showStatus('Dataset removed from local QAV Enterprise storage.');
}

function Preview() {
  const rows = preview.value;
  const card = useRef<HTMLElement>(null);
  // With many datasets it lies below what is on show. In one column the button to import would go out of sight.
  useEffect(() => {
    const isBeside = matchMedia('(width > 1100px)').matches;
    if (rows !== RESTING && (isBeside || !picked.peek())) card.current!.scrollIntoView({ block: 'nearest' });
  }, [rows]);
  return (
    <section ref={card} class="business-card" aria-labelledby="data-bridge-preview">
      <h2 id="data-bridge-preview">Dataset preview</h2>
      <p>Inspect the first rows after import or select Preview on a dataset.</p>
      {typeof rows === 'string' ? (
        <p id="dataBridgePreviewOutput" class="data-bridge-resting">
          {rows}
        </p>
      ) : (
        <div id="dataBridgePreviewOutput" class="data-bridge-rows">
          {rows.map((row, at) => (
            <pre key={at}>
              {at === 0 && '['}
              <JsonText text={row} />
              {at === rows.length - 1 ? ']' : ','}
            </pre>
          ))}
        </div>
      )}
    </section>
  );
}

/** Rows as JSON, their cells in the order of the file: left alone, headings like "2026" would come first. */
const textsOf = (
  { format, columns }: { readonly format: string; readonly columns: readonly string[] },
  rows: readonly unknown[],
): string[] =>
  rows.map((row) => {
    const isTable = format === 'csv' || format === 'tsv';
    return JSON.stringify(row, isTable ? [...keysOf(columns), ...Object.keys(row as object)] : null, 2);
  });

/** The plain text, with the values standing out. */
function JsonText({ text }: { text: string }) {
  const parts = text.split(/(: (?:"(?:[^"\\]|\\.)*"|[\w.+-]+))/);
  return parts.map((part, at) => (at % 2 ? [': ', <b key={at}>{part.slice(2)}</b>] : part));
}

const Connectors = () => (
  <section class="data-bridge-connectors">
    <div>
      <h2>
        Connectors <span class="business-chip">Coming soon</span>
      </h2>
      <p>SQL, REST API, Google Sheets, and scheduled sync in the next enterprise release.</p>
    </div>
    <Chips all={CONNECTORS} />
  </section>
);
