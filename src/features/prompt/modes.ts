/** The four modes of the composer, what each promises the user, and which may change files. */

export type ComposerMode = 'agent' | 'plan' | 'debug' | 'ask';

export interface ComposerModeMeta {
  readonly id: ComposerMode;
  readonly label: string;
  readonly purpose: string;
  /** What the mode does not do; empty for Agent. */
  readonly limitation: string;
}

/** In the order of the menu, which is also the order of cycling. */
export const COMPOSER_MODES: readonly ComposerModeMeta[] = [
  {
    id: 'agent',
    label: 'Agent',
    purpose: 'read your workspace, propose diffs, and apply changes directly',
    limitation: '',
  },
  {
    id: 'plan',
    label: 'Plan',
    purpose: 'explore your codebase and outline a clear, step-by-step plan',
    limitation: 'does not create, edit, or apply file changes',
  },
  {
    id: 'debug',
    label: 'Debug',
    purpose: 'investigate failures with run/debug context, then propose targeted fixes for Review & Apply',
    limitation: 'does not scaffold full projects or auto-apply broad multi-file builds (use Agent for that)',
  },
  {
    id: 'ask',
    label: 'Ask',
    purpose: 'answer questions and explain concepts from your codebase',
    limitation: 'does not create, edit, or delete files in your workspace',
  },
];

/** Exact: a stored "Plan" is no mode. */
export const isComposerMode = (value: unknown): value is ComposerMode =>
  COMPOSER_MODES.some((mode) => mode.id === value);

/** The mode that a stored choice stands for. */
export const readComposerMode = (stored: unknown): ComposerMode =>
  isComposerMode(stored) ? stored : 'agent';

/** The texts of a mode in any letter case; those of Agent for anything else. */
export const getComposerModeMeta = (mode: string): ComposerModeMeta =>
  COMPOSER_MODES.find(({ id }) => id === mode.toLowerCase()) ?? COMPOSER_MODES[0]!;

/** The mode after this one, or before it, going round at both ends. */
export function nextComposerMode(mode: ComposerMode, step: 1 | -1 = 1): ComposerMode {
  const count = COMPOSER_MODES.length;
  const at = COMPOSER_MODES.findIndex(({ id }) => id === mode);
  return COMPOSER_MODES[(at + step + count) % count]!.id;
}

/** What decides, beside the mode, whether the agent may change files. */
export interface FileGate {
  mode: ComposerMode;
  /** The current run only explains a run's output. */
  readOnlyRun?: boolean;
  /** In a tab of the platform's website there are no files. */
  inBrowser?: boolean;
}

/** Whether the agent may change files on disk. */
export function canApplyAiFileMutations({ mode, readOnlyRun, inBrowser }: FileGate): boolean {
  return !readOnlyRun && !inBrowser && (mode === 'agent' || mode === 'debug');
}

/** What to tell the user when it may not. */
export function getAiFileMutationBlockReason({ mode, readOnlyRun, inBrowser }: FileGate): string {
  if (inBrowser) return 'only the desktop app changes files';
  if (readOnlyRun) {
    return 'This Ask QAV run is read-only (successful run summary). Switch to Agent and send a new message to edit files.';
  }
  if (mode === 'ask') return 'Ask mode — switch to Agent to apply file changes.';
  if (mode === 'plan') return 'Plan mode — switch to Agent to apply file changes.';
  return 'File edits are only available in Agent or Debug mode.';
}
