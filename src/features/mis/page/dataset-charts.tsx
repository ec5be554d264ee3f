/** What the first rows of a dataset show, in the dashboard and in exported files alike. */
import { buildChartBlocks, columnsOf, type Row, textOf } from '../charts.ts';
import { Chart } from './chart.tsx';
import type { ImportedDatasetPack } from './dashboard.ts';

const MOST_COLUMNS = 6;
const MOST_ROWS = 8;

interface DatasetChartsProps {
  readonly pack: ImportedDatasetPack;
  /** So many of its charts are drawn so far. */
  readonly most?: number | undefined;
}

/** The charts of a dataset, or its first rows. */
export function DatasetCharts({ pack: { dataset, rows }, most }: DatasetChartsProps) {
  const columns = columnsOf(dataset.columns, rows);
  const blocks = buildChartBlocks(rows, columns);
  if (!blocks.length) {
    return (
      <>
        {columns.length > 0 && <RowTable rows={rows} columns={columns} />}
        {!rows.length && <p class="chart-note">{dataset.parseWarning || 'There are no rows to show.'}</p>}
      </>
    );
  }
  const isPart = Number(dataset.rowCount) > rows.length;
  return (
    <>
      <div class="chart-card" data-blocks={blocks.length}>
        {blocks.slice(0, most).map((block) => (
          <Chart key={block.caption} block={block} />
        ))}
      </div>
      {isPart && (
        <p class="chart-note">
          From the first {rows.length} of {dataset.rowCount!.toLocaleString()} rows.
        </p>
      )}
    </>
  );
}

function RowTable({ rows, columns }: { rows: readonly Row[]; columns: readonly string[] }) {
  const shown = columns.slice(0, MOST_COLUMNS);
  return (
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
              <td key={column}>{textOf(row[column])}</td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
