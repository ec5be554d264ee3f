/**
 * What a turn has really done, in one line below the reply. It is told by what was written and by how the commands
 * ended that ran on this machine; what the agent says of it has no part here.
 */
import { counted } from '../../text.ts';
import { exitCodeOf, isShellTool } from '../prompt/status-row.ts';
import type { StatusLogEntry } from './status-log.ts';

export interface CommandRun {
  readonly command: string;
  /** Null when the person declined it. */
  readonly exitCode: number | null;
  /** When it ended, in ms since the epoch. */
  readonly at: number;
}

export interface Deeds {
  /** Oldest first. */
  readonly commands: readonly CommandRun[];
  /** What was written, oldest first. */
  readonly writes: readonly Write[];
  /** How many files it would like to change besides, and whether the person still has to say. */
  readonly proposed: number;
  readonly isOpen: boolean;
}

interface Write {
  /** Absolute paths. */
  readonly files: readonly string[];
  readonly at: number;
  readonly isUndone: boolean;
}

/** How the commands of a log ended, as the host and the person have told it. */
export const commandsIn = (log: readonly StatusLogEntry[]): CommandRun[] =>
  log.flatMap((row) => {
    const exitCode = exitCodeOf(row.exitCode);
    const isTold = row.user_denied ? isShellTool(row) : row._inlineShell && exitCode !== null;
    const command = (row.command || row.detail || '').replace(/\s+/g, ' ').trim();
    return isTold && command ? { command, exitCode: row.user_denied ? null : exitCode, at: row.ts } : [];
  });

// ── What a command proves ───────────────────────────────────────────────────────────────────────────────────

/** Folder changes and variables in front of the command itself. */
const LEAD = /^(?:cd (?:'[^']*'|"[^"]*"|\S+) ?(?:&&|;) ?)*(?:[a-z_]\w*=\S* )*/i;
/** Looks around, moves files, installs or opens something. */
const SETUP =
  /^(?:ls|dir|pwd|cd|whoami|uname|hostname|date|echo|printf|cat|head|tail|less|more|file|stat|tree|find|which|type|env|printenv|clear|history|git|mkdir|rmdir|touch|cp|mv|rm|chmod|chown|ln|curl|wget|open|xdg-open|explorer|code|\w+ (?:--version|-v)$|(?:npm|yarn|pnpm|bun|pip3?|composer|apt|brew|cargo|gem) (?:i|install|ci|add|remove|uninstall|update|require|init))(?=\s|$)/i;
const CHECK =
  /\b(?:tests?|lint|check|verify|typecheck|type-check|build|coverage|e2e|unit|ci|pytest|jest|vitest|mocha|phpunit|pest|rspec|karma|eslint|tsc|prettier|py_compile)\b|\b(?:node|php) -(?:c|l)\b/i;
/** Checks the text of a program, not what it does. */
const READS_ONLY =
  /\b(?:lint|eslint|tsc|typecheck|type-check|prettier|py_compile|build|node (?:--check|-c)|php -l)\b/i;

/** The part of a line whose exit code it has: "npm test || true" ends well whatever the tests say. */
const deciding = (command: string): string =>
  command
    .replace(LEAD, '')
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

/** How each command ended last. */
const latestRuns = (commands: readonly CommandRun[]): CommandRun[] => [
  ...new Map(commands.map((run) => [run.command, run])).values(),
];

// ── The line ────────────────────────────────────────────────────────────────────────────────────────────────

export interface Facts {
  /** Commands stand in backticks. */
  readonly text: string;
  readonly sign: Sign;
}

/** A check that still holds, one older than the last change, one that failed. */
type Sign = 'holds' | 'old' | 'failed' | 'none';

/** `notes` tell what else the person has to know: what was left alone, and why. */
export function factsOf(deeds: Deeds, notes: readonly string[] = []): Facts {
  const runs = latestRuns(deeds.commands);
  const failed = runs.filter(({ exitCode }) => !!exitCode);
  const checks = runs.filter(({ command }) => /test|check/.test(kindOfCommand(command)));
  const checkedAt = Math.max(0, ...checks.map(({ at, exitCode }) => (exitCode === null ? 0 : at)));
  const standing = deeds.writes.filter(({ isUndone }) => !isUndone);
  const changed = filesIn(standing);
  const since = checkedAt ? filesIn(standing.filter(({ at }) => at > checkedAt)) : 0;
  const offered = deeds.isOpen ? deeds.proposed : 0;

  const edits = () => {
    if (since) return [];
    if (changed)
      return [
        `Changed ${counted(changed, 'file')}`,
        ...(checks.length || failed.length ? [] : ['not verified']),
      ];
    if (offered) return [];
    if (deeds.writes.length) return ['Changes undone'];
    return [runs.some(({ exitCode }) => exitCode !== null) ? 'No direct edits' : 'No file changes'];
  };
  const told = [...failed, ...runs.filter(({ exitCode }) => !exitCode)].slice(0, MOST_COMMANDS);
  const parts = [
    ...edits(),
    ...(offered ? [`${counted(offered, 'file')} to review`] : []),
    ...(offered && !changed && !runs.length ? ['no commands run'] : []),
    ...told.map(({ command, exitCode }) => `\`${command}\` ${endOf(command, exitCode)}`),
    ...(runs.length > told.length ? [counted(runs.length - told.length, 'more command')] : []),
    ...(since ? [`then ${counted(since, 'file')} changed, not verified since`] : []),
    ...notes,
  ];
  if (parts.join() === 'No file changes') parts.push('no commands run');
  const sign = since ? 'old' : failed.length ? 'failed' : checkedAt ? 'holds' : 'none';
  return { text: parts.join(' · '), sign };
}

const filesIn = (writes: readonly Write[]): number => new Set(writes.flatMap(({ files }) => files)).size;

const MOST_COMMANDS = 3;

function endOf(command: string, exitCode: number | null): string {
  if (exitCode === null) return 'declined';
  if (exitCode) return `failed (exit ${exitCode})`;
  return /test|check/.test(kindOfCommand(command)) ? 'passed' : 'ran';
}
