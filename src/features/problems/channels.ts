import { request } from '../../bridge/channel.ts';
import type { LintDiagnostic } from './diagnostic.ts';

export const problemsChannels = {
  /** Checks files as they stand on disk: PHP, Python, JavaScript and JSON; relative to the open folder. */
  lintFiles: request<{ paths?: readonly string[] }, { diagnostics: readonly LintDiagnostic[] }>(
    'ide:lint-files',
    'or empty',
  ),
};
