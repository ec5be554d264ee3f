/** What is read of a row in the run's status log. */
export interface StatusRow {
  kind?: string;
  tool?: string;
  phase?: string;
  status?: string;
  message?: string;
  /** The message is the agent's, not the workbench's own. */
  isTold?: boolean;

  path?: string;
  /** The file was there before. */
  fileExisted?: boolean;

  command?: string;
  query?: string;
  /** The command or the query, when that field is empty. */
  detail?: string;
  /** Null when none is told: the command did not run, or has not ended. */
  exitCode?: number | null;
  user_denied?: boolean;
}

export const lower = (text = '') => text.trim().toLowerCase();

export const isShellTool = ({ tool, kind }: Pick<StatusRow, 'tool' | 'kind'>) =>
  lower(tool).includes('run_terminal') || ['shell', 'terminal'].includes(lower(kind));

/** In place of an exit code: something has ended the command. */
export const ENDED = -1;
