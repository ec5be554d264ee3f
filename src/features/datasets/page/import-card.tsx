/** Brings a file in: it is chosen or dropped, looked at, and copied into the store once the person says so. */
import { signal, useSignal } from '@preact/signals';
import { FileSpreadsheet, TriangleAlert, Upload } from 'lucide-preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { Field } from '../../../ui/controls.tsx';
import { MIS_MODULES } from '../../solutions/mis-modules.ts';
import { showStatus } from '../../status/page/status.ts';
import type { PickedFile } from '../channels.ts';
import { whoHas } from '../names.ts';
import { bridgeInfo, refreshDatasets } from './datasets.ts';
import { sendDroppedFile } from './drop.ts';
import { preview, RESTING, textsOf } from './preview.tsx';

/** Chosen and not imported yet. */
export const picked = signal<PickedFile | undefined>();
/**
 * Belongs to the module because take and letGoOfPicked, which are outside the component, set it.
 */
const datasetName = signal('');
/**
 * Takes off the last ending alone: "sales.june.csv" becomes "sales.june". A name such as ".env"
 * stays whole, because something must stand before the dot. Without a file it is empty.
 */
const proposedFor = (file: PickedFile | undefined) => file?.fileName.replace(/(?<=.)\.[^.]*$/, '') ?? '';

/** The dataset in whose place it comes. */
const replaced = signal('');

/**
 * Both go together: a typed name left behind would be kept by take and given to the next file.
 */
export function letGoOfPicked(): void {
  picked.value = undefined;
  datasetName.value = '';
}

/** The file on its way here, and how much of it has come; undefined where nobody can tell. */
const reading = signal<{ readonly name: string; readonly part?: number } | undefined>();

/**
 * Needs at least one file, as the first is used unasked. The others are only counted, and
 * mentioned only if picked bears the name of the first afterwards.
 */
export async function takeDropped([file, ...others]: readonly File[]): Promise<void> {
  await take(file!.name, (tell) => sendDroppedFile(file!, tell));
  // Each has its own name, module and sums.
  if (others.length && picked.peek()?.fileName === file!.name)
    showStatus(`Ready to import ${file!.name}. Drop the ${counted(others.length, 'other file')} after it.`);
}

/**
 * Derived from the bridge method, so dialog and drop have to give the same kind of answer.
 */
type Picked = Awaited<ReturnType<typeof desktopIDE.enterpriseBridgePickImportFile>>;

/**
 * The common way of chosen and dropped files: choose fetches the file, and this shows the progress
 * and the outcome. The name serves the progress and the error alone; later texts use the fileName
 * of the answer.
 */
async function take(
  name: string,
  choose: (tell: (part: number) => void) => Promise<Picked | undefined>,
): Promise<void> {
  // Stands before the call, which may tell a part at once; set afterwards, it would wipe that out.
  // While it is set, neither button can be used.
  reading.value = { name };
  const chosen = choose((part) => (reading.value = { name, part }));
  // What is no file, a folder for example, cannot be read.
  const answer = await chosen.catch(() => ({ ok: false as const, message: `Could not read ${name}.` }));
  // Another file was dropped meanwhile. Its own call owns reading now, and clearing that here
  // would hide its progress.
  if (!answer) return;
  reading.value = undefined;
  if (!answer.ok) {
    // A dialog that was closed needs no message. Whatever was picked before stays picked.
    if (!/cancel/i.test(answer.message)) showStatus(answer.message);
    return;
  }
  // What the person has typed stays when they choose another file.
  const typed = datasetName.peek();
  if (!typed.trim() || typed === proposedFor(picked.peek())) datasetName.value = proposedFor(answer);
  // The person agreed to a replacement for the former file, not for this one.
  replaced.value = '';
  picked.value = answer;
  // Without rows the warning takes their place, and without a warning the resting sentence.
  preview.value = answer.previewRows.length ? textsOf(answer, answer.previewRows) : answer.warning || RESTING;
  showStatus(`Ready to import ${answer.fileName}`);
}

export function ImportCard() {
  const file = picked.value;
  const chosen = useSignal('');
  const isBusy = useSignal(false);
  // An emptied field falls back on the whole file name, ending included.
  const name = datasetName.value.trim() || file?.fileName || '';
  const datasets = bridgeInfo.value?.datasets ?? [];
  // What comes again goes where it went before.
  const known = MIS_MODULES.find(({ id }) => whoHas(name, id, datasets)) ?? MIS_MODULES[0];
  // A choice in the list wins over the module found by name, for as long as the card is mounted.
  const module = chosen.value || known.id;
  // Without a file there is nothing to ask about, even if the typed name exists already.
  const taken = file && whoHas(name, module, datasets);
  // Agreed to for that one alone: another name may be another's.
  const isReplacing = taken?.older.id === replaced.value;

  async function runImport(): Promise<void> {
    if (!file) return showStatus('Choose a file to import first.');
    // The Enter key in the name field gets here without the button, so its being disabled is not
    // enough.
    if (isBusy.peek() || reading.peek()) return;
    isBusy.value = true;
    // If "sales" is taken and the box is not ticked, freeName is sent. If it is ticked, "sales" is
    // sent along with the id of the older dataset in replaces, which is otherwise absent from the
    // request.
    const answer = await desktopIDE.enterpriseBridgeImportFile({
      filePath: file.filePath,
      module,
      name: taken && !isReplacing ? taken.freeName : name,
      sourceHint: 'desktop_import',
      ...(taken && isReplacing && { replaces: taken.older.id }),
    });
    isBusy.value = false;
    // File and name stay, so the person can try again without choosing anew.
    if (!answer.ok) return showStatus(answer.message || 'Import failed.');
    // Has to come before the preview is set: in one column, Preview brings new rows into sight
    // only when no file is waiting.
    letGoOfPicked();
    // The next name is compared with the datasets in bridgeInfo, so the new one must be among
    // them.
    await refreshDatasets();
    const imported = answer.manifest.name || 'dataset';
    showStatus(
      answer.summary?.rowCount
        ? `Imported ${imported} locally — ready for QAV Business MIS AI.`
        : `Stored ${imported} locally. Its rows cannot be read, so no chart and no answer will use them.`,
    );
    // Without rows the preview keeps what take put there, a warning for example.
    if (answer.previewRows.length) preview.value = textsOf(answer.manifest, answer.previewRows);
  }

  return (
    <section class="business-card" aria-labelledby="data-bridge-import">
      <h2 id="data-bridge-import">Import dataset</h2>
      <p>
        Choose a file from the client system. QAV copies it into local enterprise storage on this desktop.
      </p>
      <div class="data-bridge-pick row aside">
        <button
          id="dataBridgePickFileBtn"
          type="button"
          disabled={reading.value !== undefined}
          onClick={() => take('the file', () => desktopIDE.enterpriseBridgePickImportFile())}
        >
          <Upload size={16} />
          Choose file to import
        </button>
        <span>CSV, Excel, JSON, SQL, and more</span>
      </div>
      {reading.value && <Reading {...reading.value} />}
      {file && !reading.value && (
        <p id="dataBridgePendingFile" class="data-bridge-picked">
          <FileSpreadsheet size={16} />
          Selected: {file.fileName} ({file.format.toUpperCase()})
        </p>
      )}
      {file?.warning && !reading.value && (
        <p class="data-bridge-warning" role="status">
          <TriangleAlert size={16} />
          {file.warning}
        </p>
      )}
      <div class="data-bridge-fields">
        <Field id="dataBridgeModuleSelect" label="MIS module">
          {(ids) => (
            <select {...ids} value={module} onChange={(event) => (chosen.value = event.currentTarget.value)}>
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
              value={datasetName.value}
              onInput={(event) => (datasetName.value = event.currentTarget.value)}
              onKeyDown={(event) => event.key === 'Enter' && void runImport()}
            />
          )}
        </Field>
      </div>
      {taken && (
        <div class="business-choice">
          <label>
            <input
              type="checkbox"
              checked={isReplacing}
              onChange={() => (replaced.value = isReplacing ? '' : taken.older.id)}
            />
            Put it in the place of "{taken.older.name || taken.older.originalName}", which this module has
            already. Else both stay, and this one becomes "{taken.freeName}".
          </label>
        </div>
      )}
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

/**
 * A part of 0 shows "0%" and 0.5 shows "50%". Without a part there is no figure, and the bar has
 * no value, which browsers draw as progress of unknown length.
 */
const Reading = ({ name, part }: { name: string; part?: number }) => (
  <div class="data-bridge-reading">
    <p>
      Reading {name}… {part !== undefined && <span>{Math.round(part * 100)}%</span>}
    </p>
    <progress aria-label={`Reading ${name}`} value={part} />
  </div>
);
