/** What a dataset shows, in the dashboard and in exported files alike. */
import type { ComponentChildren } from 'preact';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { counted } from '../../../text.ts';
import { whyEmpty } from '../../datasets/analysis.ts';
import type { Answers } from '../../datasets/columns.ts';
import type { Summary } from '../../datasets/summary.ts';
import { showStatus } from '../../status/page/status.ts';
import { buildChartBlocks, inWords } from '../charts.ts';
import { Chart } from './chart.tsx';
import type { ImportedDatasetPack, Row } from './dashboard.ts';

/**
 * Limits of the row table alone; a dataset that can be charted is not cut by them. `RowTable` says
 * beneath the table what it left out.
 */
const MOST_COLUMNS = 6;
const MOST_ROWS = 8;

/**
 * Without `most` all charts are drawn, as `slice` with an undefined end takes everything. Exported
 * pages rely on this.
 */
interface DatasetChartsProps {
  readonly pack: ImportedDatasetPack;
  /** So many of its charts are drawn so far. */
  readonly most?: number | undefined;
}

/** The charts of a dataset, or else its sums and its first rows, with what one has to know beside them. */
export function DatasetCharts({ pack: { dataset, rows, summary }, most }: DatasetChartsProps) {
  // Both are needed: the charts and sums come from the summary, the table from the rows. If either
  // is missing, a sentence with the reason takes the place of everything else, the questions
  // included.
  if (!summary || !rows.length) {
    return <p class="chart-note">{whyEmpty(dataset, dataset.format)}</p>;
  }
  const blocks = buildChartBlocks(summary);
  // Columns without a least value have nothing to sum up and drop out. The line is shown only
  // where there is no chart.
  const sums = summary.columns.flatMap((column) =>
    column.least === null ? [] : `${column.name} ${inWords(column)}`,
  );
  return (
    <>
      {blocks.length > 0 ? (
        <div class="chart-card">
          {blocks.slice(0, most).map((block) => (
            <Chart key={block.caption} block={block} />
          ))}
        </div>
      ) : (
        <>
          {sums.length > 0 && (
            <p class="chart-note">
              All {counted(summary.rowCount.toLocaleString(), 'row')}: {sums.join(', ')}
            </p>
          )}
          <RowTable rows={rows} summary={summary} />
        </>
      )}
      {summary.notes.length > 0 && (
        <ul class="chart-notes">
          {summary.notes.map((note) => (
            <li key={note}>{note}</li>
          ))}
        </ul>
      )}
      <HowRead id={dataset.id} summary={summary} />
    </>
  );
}

/** What no rule can tell for all that people write. Each line says how it is read, and opens to change that. */
function HowRead({ id, summary: { added, questions } }: { id: string; summary: Summary }) {
  // Sends one changed answer and shows a message only if it is refused. Nothing is changed here:
  // the ticks are drawn from the summary, so they follow once the dataset has been read again with
  // the new answer.
  async function say(answers: Answers): Promise<void> {
    const answer = await desktopIDE.enterpriseBridgeAnswer({ datasetId: id, answers });
    if (!answer.ok) showStatus(answer.message);
  }
  const columns = Object.entries(added);
  // Only names that are added up appear in the line; the fold beneath lists the others too, so
  // that they can be ticked.
  const names = columns.flatMap(([name, isAdded]) => (isAdded ? name : []));
  // The first reading is the one that counts and is shown as checked. The choices are sorted by
  // answer in a copy, so they keep their places when another reading moves to the front, and
  // `readings[0]` still means the one in force.
  return (
    <>
      {questions.map(({ about, says, readings }) => (
        <Choices key={about} says={says}>
          {readings
            .toSorted((a, b) => a.answer.localeCompare(b.answer))
            .map(({ answer, text }) => (
              <label key={answer}>
                <input
                  type="radio"
                  name={`${id}-${about}`}
                  checked={answer === readings[0]!.answer}
                  onChange={() => say({ [about]: answer })}
                />
                {text}
              </label>
            ))}
        </Choices>
      ))}
      {columns.length > 0 && (
        <Choices says={`Added up: ${names.join(', ') || 'nothing'}`}>
          {columns.map(([name, isAdded]) => (
            <label key={name}>
              <input
                type="checkbox"
                checked={isAdded}
                onChange={() => say({ changed: { [name]: !isAdded } })}
              />
              {name}
            </label>
          ))}
        </Choices>
      )}
    </>
  );
}

/**
 * Closed until somebody opens it. In an exported page it therefore stays a single line that says
 * how the data was read.
 */
const Choices = ({ says, children }: { says: string; children: ComponentChildren }) => (
  <details class="fold-line chart-read">
    <summary>{says}</summary>
    <fieldset class="business-choice business-choices">{children}</fieldset>
  </details>
);

/**
 * The rows are only the first ones of the dataset, so `summary` is needed for the true row count
 * and for which columns hold anything at all. A column name that occurs twice is shown once.
 */
function RowTable({ rows, summary }: { rows: readonly Row[]; summary: Summary }) {
  // What is empty in every row says nothing.
  const columns = [...new Set(summary.columns.flatMap(({ name, count }) => (count ? name : [])))];
  const shown = columns.slice(0, MOST_COLUMNS);
  // For 8 rows of 120 and 9 filled columns the note reads "These are the first 8 of 120 rows, 6 of
  // 9 columns." A part that was not cut is empty and filtered out, and with neither part there is
  // no note.
  const parts = [
    rows.length > MOST_ROWS || summary.rowCount > rows.length
      ? `the first ${Math.min(MOST_ROWS, rows.length)} of ${summary.rowCount.toLocaleString()} rows`
      : '',
    columns.length > shown.length ? `${shown.length} of ${columns.length} columns` : '',
  ].filter(Boolean);
  return (
    <>
      <table class="chart-table">
        <thead>
          <tr>
            {shown.map((column) => (
              <th key={column}>{column}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, MOST_ROWS).map((row, at) => (
            <tr key={at}>
              {shown.map((column) => (
                <td key={column}>{cellText(row[column])}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {parts.length > 0 && <p class="chart-note">These are {parts.join(', ')}.</p>}
    </>
  );
}

/** As it stands; of what has parts of its own, its JSON. */
const cellText = (value: unknown): string =>
  typeof value === 'object' && value ? JSON.stringify(value) : String(value ?? '');
