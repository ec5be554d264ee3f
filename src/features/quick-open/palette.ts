/** What the command palette lists, in order. A row shows once a feature has added its command. */
import { COMMAND_ROWS } from '../workbench/menus.ts';

export interface PaletteRow {
  readonly group: string;
  readonly label: string;
  /** Shown beside the row; by default the command's chord. */
  readonly hint?: string | undefined;
  readonly command: string;
  /** Passed to the command. */
  readonly argument?: unknown;
}

const row = (group: string, label: string, command: string, hint?: string): PaletteRow => ({
  group,
  label,
  command,
  ...(hint && { hint }),
});

const ROWS: readonly PaletteRow[] = [
  row('File', 'Open Quick Open', 'quick-open'),
  row('Run', 'Run Current File', 'run-current-file', 'F5'),
  row('Run', 'Start Debugging', 'start-debugging'),
  row('View', 'Toggle Markdown Preview', 'toggle-markdown-preview', 'Ctrl+Shift+M'),
  row('View', 'Toggle Live Preview', 'toggle-live-preview', 'Ctrl+Shift+V'),
  row('Tasks', 'Open dev server in Live Preview', 'open-dev-server-preview', 'Project URL'),
  row('Tasks', 'Open dev server in system browser', 'open-dev-server-browser', 'Project URL'),
  row('Tools', 'Open Settings', 'open-settings', 'Menu'),
  row('AI', 'Manage Memories', 'manage-memories', 'Settings'),
  row('AI', 'Save Memory from Selection', 'save-memory', 'Remember'),
  row('Git', 'Refresh Git Status', 'refresh-git-status', 'Manual'),
  row('Git', 'Clone Repository', 'clone-repository'),
  row('AI', 'AI Explain', 'ai-explain', 'Quick Action'),
  row('AI', 'AI Refactor', 'ai-refactor', 'Quick Action'),
  row('AI', 'AI Generate Tests', 'ai-generate-tests', 'Quick Action'),
  row('AI', 'Composer Agent', 'composer-agent', 'Whole Folder'),
  row('AI', 'Stop Composer Agent', 'stop-composer-agent'),
  row('Tasks', 'Run Task', 'run-task', 'Workspace Task'),
  row('Release', 'Build Info', 'show-build-info', 'Readiness'),
  row('Edit', 'Undo last AI change', 'undo-ai-change', 'Restore'),
];

export const titleOf = ({ group, label }: PaletteRow): string => `${group}: ${label}`;

/**
 * The rows that hold what was typed in their group or label, also those of the menus and of `others`: nobody remembers what
 * stands where. Enter runs the first one, so that is the one whose name comes closest. `nameOf` gives a command's own label,
 * and nothing for one that cannot run.
 */
export function filterPalette(
  query: string,
  nameOf: (command: string) => string | undefined,
  others: readonly PaletteRow[] = [],
): PaletteRow[] {
  const canRun = ({ command }: PaletteRow) => nameOf(command) !== undefined;
  const wanted = query.trim().toLowerCase();
  const rows = ROWS.filter(canRun);
  if (!wanted) return rows;
  const inMenus = COMMAND_ROWS.map(
    ({ id, menu, label = nameOf(id) ?? '', hint, argument }): PaletteRow => ({
      group: menu,
      label,
      command: id,
      argument,
      hint: argument ? '' : hint,
    }),
  ).filter(canRun);
  const words = wanted.split(/:?\s+/);
  const all = [...rows, ...others, ...inMenus]
    .filter(({ group, label }) => words.every((word) => holds(`${group} ${label}`.toLowerCase(), word)))
    .sort((a, b) => distance(a.label, wanted) - distance(b.label, wanted));
  // Some are in two menus.
  return all.filter(({ label }, at) => all.findIndex((row) => plain(row.label) === plain(label)) === at);
}

/** "Side Bar" is a sidebar for many, but "Suggestions Show" holds no "ssh". */
const holds = (text: string, word: string): boolean =>
  text.includes(word) || text.split(' ').some((_, at, words) => words.slice(at).join('').startsWith(word));

/** Dots say that a question follows. */
const plain = (label: string): string => label.toLowerCase().replace(/(?:\.{3}|…)$/, '');

/** "Delete Line" is nearer to "delete line" than "Delete Duplicate Lines", and "Remove Line Comment" holds no "move line". */
function distance(label: string, wanted: string): number {
  const name = plain(label);
  if (name === wanted) return 0;
  if (name.startsWith(wanted)) return 1;
  return name.includes(` ${wanted}`) ? 2 : 3;
}
