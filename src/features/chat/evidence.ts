/**
 * What the agent's shell commands really did in one run. A command that checks the change (a test, a lint, a
 * type check, a build) proves something only by its exit code; what the model says, reads or edits never does.
 * Declined, aborted before it ran, and failed are three different ends.
 */
import { exitCodeOf, isShellTool, lower, type StatusRow } from '../prompt/status-row.ts';

export type VerificationStatus =
  'verification_not_run' | 'verification_running' | 'verification_passed' | 'verification_failed';

export type TerminalStatus = 'terminal_idle' | 'terminal_started' | 'terminal_finished' | 'terminal_failed';

/** Times are milliseconds since the epoch. */
export interface VerificationEvidenceState {
  status: VerificationStatus;
  /** The latest verification step: its command, exit code, and whether the user declined it. */
  command: string | null;
  exit_code: number | null;
  user_denied: boolean;
  classified_as_verification: boolean;
  /** Every verification step that ended, in whatever way. */
  attempts: VerificationAttempt[];
  /** The latest shell command of any kind. */
  terminal: {
    status: TerminalStatus;
    command: string | null;
    exit_code: number | null;
    user_denied: boolean;
  };
  /** The last 40 steps of shell commands. */
  terminal_events: TerminalEvent[];
  context: EvidenceContext;
  updated_at: number;
}

export interface VerificationAttempt {
  command: string | null;
  exit_code: number | null;
  user_denied: boolean;
  status: VerificationStatus;
  ts: number;
}

export interface TerminalEvent {
  phase: 'started' | 'finished' | 'denied';
  command: string | null;
  exit_code: number | null;
  /** On "denied" rows: false when the step was aborted rather than declined. */
  user_denied?: boolean;
  is_verification: boolean;
  ts: number;
}

/** The change that a verification is about. */
export interface EvidenceContext {
  promptText: string;
  changedPaths: string[];
}

export interface ShellFinish {
  /** The running command when not given. */
  command?: string;
  exit_code?: number | string | null;
  user_denied?: boolean;
  ok?: boolean;
  executed?: boolean;
  /** Decides whether the step counts as verification; the command does when not given. */
  is_verification?: boolean;
}

const MAX_TERMINAL_EVENTS = 40;

/** Each run has a tracker of its own. All that it hands out are copies. */
export function createVerificationEvidenceTracker(context: Partial<EvidenceContext> = {}) {
  let state = freshState(withContext({ promptText: '', changedPaths: [] }, context));

  const getState = (): VerificationEvidenceState => structuredClone(state);

  const change = (changes: Partial<VerificationEvidenceState>) => {
    state = { ...state, ...changes, updated_at: Date.now() };
    return getState();
  };

  const withEvent = (event: Omit<TerminalEvent, 'ts'>) =>
    [...state.terminal_events, { ...event, ts: Date.now() }].slice(-MAX_TERMINAL_EVENTS);

  const withAttempt = (attempt: Omit<VerificationAttempt, 'ts'>) => [
    ...state.attempts,
    { ...attempt, ts: Date.now() },
  ];

  /** Starts over for another run. A new prompt without paths has changed nothing yet. */
  function reset(next?: Partial<EvidenceContext>) {
    const before = next ? state.context : { promptText: '', changedPaths: [] };
    const changedPaths = next?.promptText === undefined ? before.changedPaths : [];
    state = freshState(withContext({ ...before, changedPaths }, next ?? {}));
    return change({});
  }

  const setContext = (next: Partial<EvidenceContext> = {}) =>
    change({ context: withContext(state.context, next) });

  /** Takes in one row of the status log or one status event; all but the steps of shell commands are ignored. */
  function observe(row: StatusRow) {
    if (!isShellTool(row)) return getState();
    const phase = lower(row.phase);
    const status = lower(row.status);
    // The note that the run goes on after a command.
    if (row.kind === 'note' && phase === 'started' && status === 'loading') return getState();

    const command = normalCommand(row.command) || normalCommand(row.detail);
    const exit_code = exitCodeOf(row.exit_code === undefined ? row.exitCode : row.exit_code);
    const message = lower(row.message);
    if (
      row.user_denied ||
      (phase === 'failed' && exit_code === null && /declin|denied|skipped/.test(message))
    ) {
      return noteShellFinished({ command, user_denied: true, executed: false });
    }
    if (phase === 'started' || (status === 'loading' && exit_code === null)) return noteShellStarted(command);

    const ended = ['finished', 'failed'].includes(phase) || ['success', 'error', 'done'].includes(status);
    if (ended && exit_code !== null) return noteShellFinished({ command, exit_code, executed: true });
    if (ended && isAbort(row)) return noteShellFinished({ command, ok: false, executed: false });
    return getState();
  }

  function noteShellStarted(text: string) {
    const command = normalCommand(text) || null;
    const is_verification = isVerificationCommand(text);
    const step = { command, exit_code: null, user_denied: false };
    return change({
      terminal: { status: 'terminal_started', ...step },
      terminal_events: withEvent({ phase: 'started', command, exit_code: null, is_verification }),
      ...(is_verification && { status: 'verification_running', ...step, classified_as_verification: true }),
    });
  }

  function noteShellFinished(finish: ShellFinish) {
    const command = normalCommand(finish.command) || state.terminal.command || state.command;
    const user_denied = finish.user_denied ?? false;
    const exit_code = exitCodeOf(finish.exit_code);
    const isRunning = state.status === 'verification_running';
    const is_verification =
      finish.is_verification ??
      (isVerificationCommand(command ?? '') ||
        (isRunning && (!command || !state.command || command === state.command)));

    const neverRan = user_denied || (exit_code === null && finish.ok === false && finish.executed === false);
    if (neverRan) {
      const step = { command, exit_code: null, user_denied };
      const status = 'verification_not_run';
      return change({
        terminal: { status: 'terminal_failed', ...step },
        terminal_events: withEvent({ phase: 'denied', ...step, is_verification }),
        ...(is_verification &&
          isRunning && {
            status,
            ...step,
            classified_as_verification: false,
            attempts: withAttempt({ ...step, status }),
          }),
      });
    }
    if (exit_code === null) return getState();

    const step = { command, exit_code, user_denied: false };
    const status = exit_code === 0 ? 'verification_passed' : 'verification_failed';
    return change({
      terminal: { status: exit_code === 0 ? 'terminal_finished' : 'terminal_failed', ...step },
      terminal_events: withEvent({ phase: 'finished', command, exit_code, is_verification }),
      ...(is_verification && {
        status,
        ...step,
        classified_as_verification: true,
        attempts: withAttempt({ ...step, status }),
      }),
    });
  }

  const isVerified = () => state.status === 'verification_passed';

  return { reset, setContext, getState, observe, noteShellStarted, noteShellFinished, isVerified };
}

const freshState = (context: EvidenceContext): VerificationEvidenceState => ({
  status: 'verification_not_run',
  command: null,
  exit_code: null,
  user_denied: false,
  classified_as_verification: false,
  attempts: [],
  terminal: { status: 'terminal_idle', command: null, exit_code: null, user_denied: false },
  terminal_events: [],
  context,
  updated_at: 0,
});

const withContext = (before: EvidenceContext, next: Partial<EvidenceContext>): EvidenceContext => ({
  promptText: next.promptText ?? before.promptText,
  changedPaths:
    next.changedPaths?.map((path) => path.replaceAll('\\', '/')).filter(Boolean) ?? before.changedPaths,
});

const ABORT_REASONS = ['flush_failed', 'flush_threw', 'flush_applied_zero', 'flush_missing'];

/** Whether a step without an exit code was called off because pending edits did not reach the disk. */
function isAbort(row: StatusRow): boolean {
  return (
    !!row.flush_failed ||
    !!row.skip_shell ||
    (row.executed === false && row.ok === false) ||
    ABORT_REASONS.includes(lower(row.detail || row.flush_reason)) ||
    ((lower(row.phase) === 'failed' || lower(row.status) === 'error') &&
      /pending file edit|could not be applied before the shell|before the shell command/i.test(
        row.message ?? '',
      ))
  );
}

const normalCommand = (text = '') =>
  text
    .replace(/\\\r?\n/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();

const FOLDER_CHANGE = /cd (?:'[^']*'|"[^"]*"|\S+) ?(?:&&|;) ?/iy;
const ASSIGNMENT = /[a-z_]\w*=\S* /iy;

/** The command without the folder changes and the environment that it is given first. */
function bareCommand(text: string): string {
  const command = normalCommand(text);
  return command.slice(endOfAll(ASSIGNMENT, command, endOfAll(FOLDER_CHANGE, command, 0))).trim();
}

/** Where the text goes on after as many of the (sticky) steps as stand there. */
function endOfAll(step: RegExp, text: string, start: number): number {
  let end = start;
  step.lastIndex = start;
  while (step.test(text)) end = step.lastIndex;
  return end;
}

const PACKAGE_TOOL = '(?:npm|yarn|pnpm|bun)';

/** Commands that look around, move files, install or open things, whatever follows them. */
const SETUP_START = new RegExp(
  `^(?:${[
    'ls|pwd|whoami|uname|hostname|date|echo|printf|cat|head|tail|less|more|file|stat|tree|find|which|type',
    'whereis|env|printenv|clear|history|true|false',
    'git (?:status|diff|log|show|branch|remote|rev-parse|stash list)',
    'mkdir|rmdir|touch|cp|mv|rm|chmod|chown|ln|install|rsync',
    'cd|pushd|popd',
    `${PACKAGE_TOOL} (?:install|i|ci|add|remove|uninstall|update|outdated|pack|publish|link|unlink|init)`,
    'pip3? install|composer (?:install|require|update)',
    'open|xdg-open|explorer|code|cursor',
  ].join('|')})\\b`,
  'i',
);

const VERIFICATION = new RegExp(
  [
    '\\bnode (?:--check|-c)\\b|\\bphp -l\\b|\\bpython3? -m py_compile\\b',
    '\\beslint\\b',
    `\\b${PACKAGE_TOOL} test\\b`,
    `\\b${PACKAGE_TOOL} run (?:tests?|lints?|build|typecheck|type-check|check|verify|ci|coverage|unit|e2e)(?=[ :]|$)`,
    '\\b(?:yarn|pnpm|bun) (?:lint|build|typecheck|check|verify)\\b',
    '\\b(?:pytest|py\\.test|jest|vitest|mocha|phpunit|pest|rspec|karma)\\b',
    '\\b(?:cargo|go|mvn|gradlew?) test\\b|\\bcomposer (?:test|lint)\\b|\\bmake (?:test|check|lint)\\b',
  ].join('|'),
  'i',
);

const isSetup = (command: string) => !command || SETUP_START.test(command);

/** Whether the command checks, tests, lints, type-checks or builds, so that its exit code is evidence. */
export function isVerificationCommand(text: string): boolean {
  const command = bareCommand(text);
  return !isSetup(command) && holdsCheck(partWithExitCode(command));
}

const holdsCheck = (command: string) =>
  VERIFICATION.test(command) ||
  (/\btsc\b(?! --init\b)/i.test(command) && !/\btsc --?help\b/i.test(command)) ||
  holdsInOrder(command, /\bprettier\b/i, / --check\b/i) ||
  holdsInOrder(command, /\bdocker compose run\b/i, /\b(?:test|lint|phpunit|pytest)\b/i);

/** "||", "|", ";" and "&", but neither "&&" nor the "&" of "2>&1" and "&>"; quoted text is passed over. */
const OPERATOR = /"[^"]*"|'[^']*'|(\|\|?|;|(?<![&>])&(?![&>]))/g;

/**
 * The exit code is that of the last command of a line: "npm test | tail" and "npm test || true" end with 0
 * whatever the tests say.
 */
function partWithExitCode(command: string): string {
  const line = command.replace(/(?<![;\s])[;\s]+$/, '');
  const last = Array.from(line.matchAll(OPERATOR)).findLast(([, operator]) => operator);
  return last ? line.slice(last.index + last[0].length) : line;
}

function holdsInOrder(text: string, first: RegExp, then: RegExp): boolean {
  const match = first.exec(text);
  return !!match && then.test(text.slice(match.index + match[0].length));
}
