/** What the command palette lists, in order. A row shows once a feature has added its command. */
export interface PaletteRow {
  readonly group: string;
  readonly label: string;
  /** Shown beside the row; by default the command's chord. */
  readonly hint?: string;
  readonly command: string;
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

/** The rows that hold what was typed in their group or label and that `canRun`. */
export function filterPalette(query: string, canRun: (command: string) => boolean): PaletteRow[] {
  const wanted = query.trim().toLowerCase();
  return ROWS.filter(
    ({ group, label, command }) => `${group} ${label}`.toLowerCase().includes(wanted) && canRun(command),
  );
}
