/** What a dataset shows, in the dashboard and in exported files alike. */
import { counted } from '../../../text.ts';
import { written } from '../../datasets/notation.ts';
import type { Summary } from '../../datasets/summary.ts';
import { buildChartBlocks } from '../charts.ts';
import { Chart } from './chart.tsx';
import type { ImportedDatasetPack, Row } from './dashboard.ts';

const MOST_COLUMNS = 6;
const MOST_ROWS = 8;

interface DatasetChartsProps {
  readonly pack: ImportedDatasetPack;
  /** So many of its charts are drawn so far. */
  readonly most?: number | undefined;
}

/** The charts of a dataset, or else its sums and its first rows, with what one has to know beside them. */
export function DatasetCharts({ pack: { dataset, rows, summary }, most }: DatasetChartsProps) {
  if (!summary || !rows.length) {
    return <p class="chart-note">{dataset.parseWarning || 'There are no rows to show.'}</p>;
  }
  const blocks = buildChartBlocks(summary);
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
          <SumTable summary={summary} />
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
    </>
  );
}

function SumTable({ summary: { columns, rowCount } }: { summary: Summary }) {
  const known = columns.filter(({ least }) => least !== null);
  if (!known.length) return null;
  return (
    <table class="chart-table">
      <thead>
        <tr>
          {[`All ${counted(rowCount.toLocaleString(), 'row')}`, 'Total', 'Average', 'Least', 'Greatest'].map(
            (head) => (
              <th key={head}>{head}</th>
            ),
          )}
        </tr>
      </thead>
      <tbody>
        {known.map((column, at) => (
          <tr key={at}>
            <td>{column.name}</td>
            {[column.sum, column.average, column.least, column.greatest].map((value, place) => (
              <td key={place}>{value === null ? '—' : written(value, column)}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

function RowTable({ rows, summary }: { rows: readonly Row[]; summary: Summary }) {
  // What is empty in every row says nothing.
  const columns = [...new Set(summary.columns.flatMap(({ name, count }) => (count ? name : [])))];
  const shown = columns.slice(0, MOST_COLUMNS);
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
