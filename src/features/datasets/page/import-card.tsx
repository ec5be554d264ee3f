/** Brings a file in: it is chosen or dropped, looked at, and copied into the store once the person says so. */
import { signal, useSignal } from '@preact/signals';
import { FileSpreadsheet, TriangleAlert, Upload } from 'lucide-preact';
import { useId } from 'preact/hooks';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { Field } from '../../../ui/controls.tsx';
import { MIS_MODULES } from '../../solutions/mis-modules.ts';
import { showStatus } from '../../status/page/status.ts';
import type { PickedFile } from '../channels.ts';
import type { Answers, Question } from '../columns.ts';
import { whoHas } from '../names.ts';
import { bridgeInfo, refreshDatasets } from './datasets.ts';
import { sendDroppedFile } from './drop.ts';
import { preview, RESTING, textsOf } from './preview.tsx';

/** Chosen and not imported yet. */
export const picked = signal<PickedFile | undefined>();
const datasetName = signal('');
const proposedFor = (file: PickedFile | undefined) => file?.fileName.replace(/(?<=.)\.[^.]*$/, '') ?? '';

/** What the person has chosen where the file leaves something open, and the dataset in whose place it comes. */
const answers = signal<Answers>({});
const replaced = signal('');

export function letGoOfPicked(): void {
  picked.value = undefined;
  datasetName.value = '';
}

/** The file on its way here, and how much of it has come; undefined where nobody can tell. */
const reading = signal<{ readonly name: string; readonly part?: number } | undefined>();

export async function takeDropped([file, ...others]: readonly File[]): Promise<void> {
  await take(file!.name, (tell) => sendDroppedFile(file!, tell));
  // Each has its own name, module and sums.
  if (others.length && picked.peek()?.fileName === file!.name)
    showStatus(`Ready to import ${file!.name}. Drop the ${counted(others.length, 'other file')} after it.`);
}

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
  // What the person has typed stays when they choose another file.
  const typed = datasetName.peek();
  if (!typed.trim() || typed === proposedFor(picked.peek())) datasetName.value = proposedFor(answer);
  replaced.value = '';
  show(answer);
  showStatus(`Ready to import ${answer.fileName}`);
}

/** Of what it leaves open the likelier reading holds where nobody says otherwise. */
function show(file: PickedFile, said: Answers = {}): void {
  picked.value = file;
  const likely = file.questions.map(({ about, readings }) => [about, readings[0]!.answer]);
  answers.value = { ...Object.fromEntries(likely), ...said };
  preview.value = file.previewRows.length ? textsOf(file, file.previewRows) : file.warning || RESTING;
}

async function showTable(table: string): Promise<void> {
  const file = picked.peek()!;
  answers.value = { ...answers.peek(), table };
  const answer = await desktopIDE.enterpriseBridgePickTable({ table });
  if (picked.peek() !== file || answers.peek().table !== table) return;
  if (!answer.ok) return showStatus(answer.message);
  // The tables to choose from stay in their order.
  const isOfFile = ({ about }: Question) => about === 'table';
  const questions = [
    ...file.questions.filter(isOfFile),
    ...answer.questions.filter((question) => !isOfFile(question)),
  ];
  show({ ...answer, questions }, { table });
}

export function ImportCard() {
  const file = picked.value;
  const chosen = useSignal('');
  const isBusy = useSignal(false);
  const name = datasetName.value.trim() || file?.fileName || '';
  const datasets = bridgeInfo.value?.datasets ?? [];
  // What comes again goes where it went before.
  const known = MIS_MODULES.find(({ id }) => whoHas(name, id, datasets)) ?? MIS_MODULES[0];
  const module = chosen.value || known.id;
  const taken = file && whoHas(name, module, datasets);
  // Agreed to for that one alone: another name may be another's.
  const isReplacing = taken?.older.id === replaced.value;

  async function runImport(): Promise<void> {
    if (!file) return showStatus('Choose a file to import first.');
    if (isBusy.peek() || reading.peek()) return;
    isBusy.value = true;
    const answer = await desktopIDE.enterpriseBridgeImportFile({
      filePath: file.filePath,
      module,
      name: taken && !isReplacing ? taken.freeName : name,
      sourceHint: 'desktop_import',
      answers: answers.peek(),
      ...(taken && isReplacing && { replaces: taken.older.id }),
    });
    isBusy.value = false;
    if (!answer.ok) return showStatus(answer.message || 'Import failed.');
    letGoOfPicked();
    await refreshDatasets();
    const imported = answer.manifest.name || 'dataset';
    showStatus(
      answer.summary?.rowCount
        ? `Imported ${imported} locally — ready for QAV Business MIS AI.`
        : `Stored ${imported} locally. Its rows cannot be read, so no chart and no answer will use them.`,
    );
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
      {file?.questions.map(({ about, cell, readings }) => (
        <Choice
          key={about}
          legend={LEGENDS[about](cell)}
          options={readings.map(({ answer, text }) => [answer, text])}
          value={answers.value[about]!}
          onChoose={(answer) =>
            about === 'table' ? showTable(answer) : (answers.value = { ...answers.peek(), [about]: answer })
          }
        />
      ))}
      {taken && (
        <Choice
          legend={`There is a dataset "${taken.older.name || taken.older.originalName}" in this module already`}
          options={[
            ['', `Keep both, this one as "${taken.freeName}"`],
            [taken.older.id, 'Put this one in its place'],
          ]}
          value={isReplacing ? taken.older.id : ''}
          onChoose={(value) => (replaced.value = value)}
        />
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

const LEGENDS = {
  table: () => 'This file has several tables. Import',
  mark: (cell: string) => `In this file ${cell} means`,
};

interface ChoiceProps {
  readonly legend: string;
  /** What each stands for, and its words. */
  readonly options: readonly (readonly [string, string])[];
  readonly value: string;
  readonly onChoose: (value: string) => void;
}

function Choice({ legend, options, value, onChoose }: ChoiceProps) {
  const name = useId();
  return (
    <fieldset class="business-choice">
      <legend>{legend}</legend>
      {options.map(([option, text]) => (
        <label key={option}>
          <input type="radio" name={name} checked={option === value} onChange={() => onChoose(option)} />
          {text}
        </label>
      ))}
    </fieldset>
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
