/** What was imported, and what can be done with it. */
import { Download, Eye, Trash2 } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { confirm } from '../../dialogs/page/dialogs.tsx';
import { MIS_MODULES } from '../../solutions/mis-modules.ts';
import { showStatus } from '../../status/page/status.ts';
import type { EnterpriseDatasetManifest } from '../channels.ts';
import { refreshDatasets } from './datasets.ts';
import { preview, RESTING, textsOf } from './preview.tsx';

/**
 * Shows the datasets it is given as a table and carries out what the buttons of a row ask for.
 * Each action goes to the host through desktopIDE and reports through showStatus. Preview and
 * Delete also write the shared preview signal, which another card renders. Deleting fetches the
 * list again, as the rows come from outside and are not changed here. The heads stand in the order
 * in which DatasetRow writes its cells.
 */
const HEADS = ['Name', 'Module', 'Format', 'Rows', 'Size', 'Columns', 'Imported', 'Actions'];

/**
 * An undefined list is not an empty one: before the first answer only the heading and its sentence
 * show, so nobody is told that there are no datasets while that is still unknown.
 */
export function Datasets({ all }: { all: readonly EnterpriseDatasetManifest[] | undefined }) {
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
        <div class="business-table data-bridge-table">
          <table id="dataBridgeDatasetTable">
            <thead>
              <tr>
                {HEADS.map((head) => (
                  <th key={head}>{head}</th>
                ))}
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

/**
 * With six named columns the cell shows the first four and "…", and the tip lists all six.
 */
const MOST_COLUMNS = 4;

function DatasetRow({ dataset }: { dataset: EnterpriseDatasetManifest }) {
  const { id, name, originalName, module, format, rowCount, sizeBytes, columns, importedAt } = dataset;
  // Blank headings go before anything is counted: five columns, one of them blank, give four names
  // and no "…".
  const named = columns.filter(Boolean);
  // A module id that is not in the list is shown as it stands, and an empty one as "General".
  const label = MIS_MODULES.find((one) => one.id === module)?.label ?? (module || 'General');
  // The first entry is text, key and tip at once, and data-danger compares it with 'Delete', so a
  // new wording has to be made in both places. "as const" keeps these as tuples; otherwise Icon
  // and run would lose their separate types.
  const actions = [
    ['Preview', Eye, () => showRows(dataset)],
    ['Export', Download, () => exportDataset(id)],
    ['Delete', Trash2, () => deleteDataset(dataset)],
  ] as const;
  // A rowCount of 0 is shown as "0"; the dash is for a count that is null or undefined.
  return (
    <tr>
      <td>
        <strong>{name || originalName || id}</strong>
        <small>{originalName}</small>
      </td>
      <td>
        <span class="business-chip aside">{label}</span>
      </td>
      <td>
        <span class="business-chip aside">{format.toUpperCase()}</span>
      </td>
      <td>{rowCount?.toLocaleString() ?? '—'}</td>
      <td>{sizeText(sizeBytes)}</td>
      <td data-tip={named.join(', ') || undefined}>
        {named.slice(0, MOST_COLUMNS).join(', ') || '—'}
        {named.length > MOST_COLUMNS && '…'}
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
            <Icon size={14} />
            <span>{action}</span>
          </button>
        ))}
      </td>
    </tr>
  );
}

/**
 * Steps are of 1024: 1023 gives "1023 B", 1536 gives "1.5 KB" and 1024 ** 2 gives "1.0 MB". Larger
 * sizes stay in MB.
 */
function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/**
 * Uses the locale and time zone of the person. The row catches an empty time beforehand, which
 * would read "Invalid Date" here.
 */
const whenText = (time: string) =>
  new Date(time).toLocaleString(undefined, { dateStyle: 'short', timeStyle: 'short' });

/**
 * Goes to the host as the limit of the request; the page itself cuts nothing off.
 */
const MOST_SHOWN = 8;

async function showRows({ id: datasetId }: EnterpriseDatasetManifest): Promise<void> {
  const answer = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit: MOST_SHOWN });
  // After a failure only the status speaks, and the preview keeps what it showed.
  if (!answer.ok) return showStatus(answer.message || 'Preview failed.');
  const { name, format } = answer.manifest;
  preview.value = answer.previewRows.length
    ? textsOf(answer.manifest, answer.previewRows)
    : `${name || 'Dataset'} is imported, but rows of ${format.toUpperCase()} cannot be shown yet.`;
}

async function exportDataset(datasetId: string): Promise<void> {
  const answer = await desktopIDE.enterpriseBridgeExportDataset({ datasetId });
  // Only the wording tells that the person called it off: a message with "cancel" in it, in
  // capitals or not, stays silent, and other failures are shown.
  if (answer.ok) showStatus(`Exported dataset to ${answer.destinationPath}`);
  else if (!/cancel/i.test(answer.message)) showStatus(answer.message);
}

async function deleteDataset({ id: datasetId, name }: EnterpriseDatasetManifest): Promise<void> {
  const message = `Delete local dataset "${name || datasetId}" from QAV Enterprise storage?`;
  // Nothing is touched before the person agrees.
  if (!(await confirm({ title: 'Delete dataset', message, confirmLabel: 'Delete', danger: true }))) return;
  const answer = await desktopIDE.enterpriseBridgeDeleteDataset({ datasetId });
  if (!answer.ok) return showStatus(answer.message || 'Delete failed.');
  await refreshDatasets();
  // The preview does not know which dataset its rows came from, so it is cleared after every
  // deletion: they may be those of the one just removed.
  preview.value = RESTING;
  showStatus('Dataset removed from local QAV Enterprise storage.');
}
