/** The list of all that is wrong: first what the editor marks, then what the workbench has reported. */
import './problems.css';
import { CircleX, TriangleAlert } from 'lucide-preact';
import { Empty } from '../../../ui/controls.tsx';
import { createList } from '../../../ui/list.ts';
import { ListView } from '../../../ui/list-view.tsx';
import { revealLine } from '../../editor/page/go-to.ts';
import { type Diagnostic, diagnostics } from '../../status/page/status.ts';
import { type Mark, marks } from './marks.ts';

/**
 * Cuts the workbench's reports alone; the editor's marks are all listed.
 */
const MOST_REPORTS = 40;

/**
 * Only a report has `ts` and only a mark has `document`: that tells the two kinds of row apart,
 * here for the key and below for the view and the choice. A mark's key spells out place, source
 * and message, since several marks can share a line.
 */
const problems = createList<Mark | Diagnostic>({
  rows: () => [...marks.value, ...diagnostics.value.slice(0, MOST_REPORTS)],
  keyOf: (row) =>
    'ts' in row ? `${row.ts}` : [row.document.id, row.line, row.column, row.source, row.message].join(':'),
});

/**
 * The width of the place column follows the longest "name:line" among the marks, with 11
 * characters as the least: `a.py:3` alone gives 11ch, `environment.ts:7` gives 16ch.
 */
export function ProblemsPanel() {
  if (problems.rows.value.length === 0) return <Empty title="No diagnostics yet." />;
  const longest = Math.max(11, ...marks.value.map((mark) => placeOf(mark).length));
  return (
    <ListView
      list={problems}
      label="Problems"
      class="problems"
      style={{ '--problem-place': `${longest}ch` }}
      onChoose={(row) => {
        // A report belongs to no file, so choosing one does nothing.
        if ('document' in row) void revealLine(row.document.path, row.line, row.column);
      }}
      attributesOf={({ message }) => ({ 'data-tip': message })}
    >
      {(row) => ('ts' in row ? <Report {...row} /> : <Problem {...row} />)}
    </ListView>
  );
}

/**
 * Both the measuring and the row use this text; a change to one alone would make the column too
 * narrow or too wide.
 */
const placeOf = ({ document, line }: Mark): string => `${document.name}:${line}`;

function Problem(mark: Mark) {
  const { severity, message, source } = mark;
  const Icon = severity === 'error' ? CircleX : TriangleAlert;
  return (
    <div class="problem" data-severity={severity}>
      <Icon size={14} aria-label={severity} />
      <code>{placeOf(mark)}</code>
      <span class="problem-message">{message}</span>
      <small>{source}</small>
    </div>
  );
}

/**
 * Has as many children as a mark's row, with an empty `<i>` where the icon would be, hidden from
 * screen readers.
 */
function Report({ ts, message }: Diagnostic) {
  return (
    <div class="problem" data-severity="report">
      <i aria-hidden="true" />
      <time>{new Date(ts).toLocaleTimeString()}</time>
      <span class="problem-message">{message}</span>
    </div>
  );
}
