/** What the guards read of a row in the run's status log, or of the backend's status event that it came from. */
export interface StatusRow {
  id?: string | number;
  event_id?: string | number;
  kind?: string;
  tool?: string;
  name?: string;
  phase?: string;
  status?: string;
  message?: string;
  /** The message is the agent's, not the workbench's own. */
  isTold?: boolean;

  path?: string;
  file?: string;
  file_existed?: boolean;
  fileExisted?: boolean;
  existing?: boolean;

  command?: string;
  query?: string;
  /** The command or the query, when that field is empty. */
  detail?: string;
  exit_code?: number | string | null;
  exitCode?: number | string | null;
  user_denied?: boolean;
}

export const lower = (text = '') => text.trim().toLowerCase();

export const toolOf = (row: StatusRow) => lower(row.tool || row.name);

export const isShellTool = (row: StatusRow) =>
  toolOf(row).includes('run_terminal') || ['shell', 'terminal'].includes(lower(row.kind));

/** In place of an exit code: something has ended the command. */
export const ENDED = -1;

/** Null when no exit code is told: the command did not run, or has not ended. */
export function exitCodeOf(value: number | string | null | undefined): number | null {
  if (value === undefined || value === null || String(value).trim() === '') return null;
  const code = Number(value);
  return Number.isFinite(code) ? code : null;
}
