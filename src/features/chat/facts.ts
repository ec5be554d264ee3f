/**
 * What a turn has really done, in one line below the reply. It is told by what was written and by how the commands
 * ended that ran on this machine; what the person asks and what the agent says have no part here.
 */
import { counted } from '../../text.ts';
import { outsideQuotes } from '../processes/shell-line.ts';
import { ENDED, isShellTool } from '../prompt/status-row.ts';
import type { NarrativePart } from './narrative.ts';
import type { StatusLogEntry } from './status-log.ts';

export interface CommandRun {
  readonly command: string;
  /** Its exit code, or why it has none. */
  readonly end: number | 'declined' | 'did not run' | 'did not finish' | 'left running';
  /** When it ended, in ms since the epoch. */
  readonly at: number;
}

export interface Deeds {
  /** Oldest first. */
  readonly commands: readonly CommandRun[];
  /** What was written, oldest first. */
  readonly writes: readonly Write[];
  /** How many files it would like to change besides, and would have. */
  readonly offered: number;
  readonly dismissed: number;
}

interface Write {
  /** Absolute paths. */
  readonly files: readonly string[];
  readonly at: number;
  readonly isUndone: boolean;
}

/** How the commands of a log ended, as the host, the person and the workbench have told it; the agent's word is no fact. */
export const commandsIn = (log: readonly StatusLogEntry[]): CommandRun[] =>
  log.flatMap((row) => {
    const isFact = isShellTool(row) && row.status !== 'loading' && (row._inlineShell || !row.isTold);
    const command = (row.command || row.detail || '').replace(/\s+/g, ' ').trim();
    return isFact && command ? { command, end: endOf(row), at: row.ts } : [];
  });

function endOf({ user_denied, _inlineShell, exitCode, status }: StatusLogEntry): CommandRun['end'] {
  if (user_denied) return 'declined';
  if (!_inlineShell) return 'did not run';
  if (exitCode === ENDED) return 'did not finish';
  return exitCode ?? (status === 'success' ? 'left running' : 'did not finish');
}

// ── What a command proves ───────────────────────────────────────────────────────────────────────────────────

/** Folder changes and variables in front of the command itself. */
const LEAD = /^(?:cd (?:'[^']*'|"[^"]*"|\S+) ?(?:&&|;) ?)*(?:[a-z_]\w*=\S* )*/i;
/** Looks around, moves files, installs or opens something. */
const SETUP =
  /^(?:ls|dir|pwd|cd|whoami|uname|hostname|date|echo|printf|cat|head|tail|less|more|file|stat|tree|find|which|type|env|printenv|clear|history|git|mkdir|rmdir|touch|cp|mv|rm|chmod|chown|ln|curl|wget|open|xdg-open|explorer|code|\w+ (?:--version|-v)$|(?:npm|yarn|pnpm|bun|pip3?|composer|apt|brew|cargo|gem) (?:i|install|ci|add|remove|uninstall|update|require|init))(?=\s|$)/i;
const CHECK =
  /\b(?:tests?|lint|check|verify|typecheck|type-check|build|coverage(?!\.)|e2e|unit|ci|pytest|jest|vitest|mocha|phpunit|pest|rspec|karma|eslint|tsc|prettier|py_compile)\b|\b(?:node|php) -(?:c|l)\b/i;
/** Checks the text of a program, not what it does. */
const READS_ONLY =
  /\b(?:lint|eslint|tsc|typecheck|type-check|prettier|py_compile|build|node (?:--check|-c)|php -l)\b/i;

/** The part of a line whose exit code it has: "npm test || true" ends well whatever the tests say. */
const deciding = (command: string): string =>
  outsideQuotes(command.replace(LEAD, ''))
    .replace(/(?<![;\s])[;\s]+$/, '')
    .split(/\|\|?|;|(?<![&>])&(?![&>])/)
    .at(-1)!
    .trim();

/** `test` for what tries the program out, `check` for what only reads it, `setup` for what proves nothing. */
export function kindOfCommand(command: string): 'test' | 'check' | 'run' | 'setup' {
  const part = deciding(command);
  if (SETUP.test(part) || !part) return 'setup';
  if (!CHECK.test(part)) return 'run';
  return READS_ONLY.test(part) ? 'check' : 'test';
}

/** How each command ended last; one that was declined in the end may have run before. */
const latestRuns = (commands: readonly CommandRun[]): CommandRun[] => [
  ...new Map([...commands, ...commands.filter(hasRun)].map((run) => [run.command, run])).values(),
];

// ── The line ────────────────────────────────────────────────────────────────────────────────────────────────

export interface Facts {
  readonly text: string;
  /** The same with its commands by themselves. */
  readonly parts: readonly NarrativePart[];
  readonly sign: Sign;
}

/** Nothing was done; a check that holds, one that proves nothing about what is there now, something that failed; else `done`. */
type Sign = 'nothing' | 'holds' | 'old' | 'failed' | 'done';

/** `notes` tell what else the person has to know: what was left alone, and why. */
export function factsOf(deeds: Deeds, notes: readonly string[] = []): Facts {
  const { commands, writes, offered, dismissed } = deeds;
  const latest = latestRuns(commands);
  const runs = [...latest.filter(hasFailed), ...latest.filter((run) => !hasFailed(run))];
  /** What it has seen is not what is there now, or will be once the offered changes are written. */
  const isOld = (run: CommandRun) =>
    hasRun(run) &&
    (offered > 0 || writes.some(({ at, isUndone }) => (isUndone ? at <= run.at : at > run.at)));
  const since = offered ? 'without these changes' : 'before the last change';
  const isIdle = !runs.length && !writes.length && !offered && !dismissed && !notes.length;
  const parts = listed(' · ', [
    ...filesTold(deeds),
    ...runsTold(runs, (run) => isOld(run) && kindOfCommand(run.command) !== 'setup', since),
    ...notes,
  ]);
  return {
    text: parts.map((part) => (typeof part === 'string' ? part : part.code)).join(''),
    parts,
    sign: isIdle ? 'nothing' : signOf(runs, isOld),
  };
}

type Told = string | readonly NarrativePart[];

const listed = (between: string, all: readonly Told[]): NarrativePart[] =>
  all.flatMap((told, at) => [...(at ? [between] : []), told].flat());

function filesTold({ commands, writes, offered, dismissed }: Deeds): string[] {
  const standing = filesIn(writes.filter(({ isUndone }) => !isUndone));
  const undone = [...filesIn(writes)].filter((file) => !standing.has(file)).length;
  const told = (count: number, how: string) => (count ? [`${counted(count, 'file')} ${how}`] : []);
  // A command may have changed some.
  const none = commands.some(hasRun) ? 'No direct edits' : 'No file changes';
  return [
    ...(standing.size ? [`Changed ${counted(standing.size, 'file')}`] : []),
    ...(standing.size || undone || offered ? [] : [none]),
    ...told(offered, 'to review'),
    ...told(undone, 'undone'),
    ...told(dismissed, 'dismissed'),
  ];
}

function runsTold(runs: readonly CommandRun[], isOld: (run: CommandRun) => boolean, since: string): Told[] {
  if (!runs.length) return ['no commands run'];
  const told = runs.slice(0, MOST_COMMANDS);
  const old = told.filter(isOld).map(toldOf);
  return [
    ...told.filter((run) => !isOld(run)).map(toldOf),
    ...(old.length ? [[`${since}: `, ...listed(', ', old)]] : []),
    ...(runs.length > told.length ? [counted(runs.length - told.length, 'more command')] : []),
  ];
}

function signOf(runs: readonly CommandRun[], isOld: (run: CommandRun) => boolean): Sign {
  const trials = runs.filter((run) => hasRun(run) && kindOfCommand(run.command) !== 'setup');
  const isOpen = (run: CommandRun) => isOld(run) || run.end === 'did not finish';
  if (runs.some((run) => hasFailed(run) && !isOpen(run))) return 'failed';
  if (trials.some(isOpen)) return 'old';
  return trials.some((run) => isCheck(run) && run.end === 0) ? 'holds' : 'done';
}

const filesIn = (writes: readonly Write[]): Set<string> => new Set(writes.flatMap(({ files }) => files));

const hasRun = ({ end }: CommandRun): boolean => end !== 'declined' && end !== 'did not run';
const hasFailed = (run: CommandRun): boolean => hasRun(run) && run.end !== 0 && run.end !== 'left running';
const isCheck = ({ command }: CommandRun): boolean => /test|check/.test(kindOfCommand(command));

const MOST_COMMANDS = 3;
/** In characters; the steps tell more. */
const LONGEST = 40;

function toldOf(run: CommandRun): NarrativePart[] {
  const { end } = run;
  const command = run.command.length > LONGEST ? `${run.command.slice(0, LONGEST)}…` : run.command;
  const how = typeof end === 'string' ? end : end ? `failed (exit ${end})` : isCheck(run) ? 'passed' : 'ran';
  return [{ code: command }, ` ${how}`];
}
