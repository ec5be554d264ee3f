/** One problem in a file, whoever found it: the editor, a check of the file on disk, or the workbench itself. */
export interface LintDiagnostic {
  /** Relative to the open folder, with "/" between its parts. */
  readonly path: string;
  /** 1-based; 1 where nobody knows. */
  readonly line: number;
  readonly column: number;
  readonly end_line?: number;
  readonly severity: 'error' | 'warning';
  readonly message: string;
  /** All that the check has said, for whoever wants to look closer. */
  readonly raw_message?: string;
  readonly source: string;
}
