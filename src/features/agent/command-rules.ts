/**
 * Which shell commands of the agent's run. The page blocks the worst before it asks the person; the host checks
 * what was approved against all the rules, and runs one simple command of a program that it knows.
 */
import { outsideQuotes } from '../processes/shell-line.ts';
import { basename } from '../workspace/paths.ts';

interface DangerRule {
  readonly fits: (command: string) => boolean;
  /** Why the host does not run it. */
  readonly refusal: string;
  /** Why the page does not even ask; a rule without it is the host's alone. */
  readonly watchdog?: string;
}

/** The words at the start of the command, or after a blank or an operator. */
const begins = (words: string) => {
  const pattern = new RegExp(`(?:^|[\\s;|&])${words}`, 'i');
  return (command: string) => pattern.test(command);
};

const DANGERS: readonly DangerRule[] = [
  {
    fits: begins(String.raw`rm\s+-rf\s+/(?=$|[\s;|&])`),
    refusal: 'Blocked dangerous command: rm -rf /',
    watchdog: 'Recursive root deletion is blocked.',
  },
  { fits: deletesRootOrHome, refusal: 'Blocked deleting the filesystem root or home directory.' },
  {
    fits: begins(String.raw`mkfs(?:\.[a-z0-9_+-]+)?\b`),
    refusal: 'Blocked dangerous filesystem formatting command (mkfs).',
    watchdog: 'Filesystem formatting commands are blocked.',
  },
  {
    fits: begins(String.raw`dd\b`),
    refusal: 'Blocked dangerous raw disk command (dd).',
    watchdog: 'Raw disk write commands are blocked.',
  },
  {
    fits: begins(String.raw`chmod\s+777\b`),
    refusal: 'Blocked dangerous permission command (chmod 777).',
    watchdog: 'Unsafe permission change (chmod 777) is blocked.',
  },
];

/**
 * Whether any operand of an `rm`, however that is written, is the root or the home folder, or all in it. So is "$BUILD/*" where
 * nobody has set that.
 */
function deletesRootOrHome(command: string): boolean {
  // A shell makes several operands of "/{etc,usr}"; what follows the braces belongs to each.
  const operandsApart = command.replace(/[{,]/g, ' ').replaceAll('}', '');
  return [...operandsApart.matchAll(/(?:^|[\s;|&/\\"'])rm["']?\s+([^;|&]*)/gi)].some(([, operands = '']) =>
    (operands.match(/(?:"[^"]*"|'[^']*'|[^\s"'<>])+/g) ?? []).some((operand) =>
      /^(?:(?:~|\$HOME)\/?\*?|(?=.*\/)(?:\/|\$\w+)+\*?)$/i.test(operand.replace(/\$?["']/g, '')),
    ),
  );
}

/** Why the page blocks a command without asking; empty when the person decides. */
export const shellBlockReason = (command: string): string =>
  DANGERS.find(({ fits, watchdog }) => watchdog && fits(command))?.watchdog ?? '';

/** What these start, files of the folder say, also for a mere look: `make -n` and `pnpm --version` run code of it. */
const FOLLOWING: ReadonlySet<string> = new Set(
  `npm npx yarn pnpm bun corepack composer pip pip3 pipenv poetry pytest cargo make cmake meson ninja eslint prettier vite
  webpack rollup jest vitest mocha cypress playwright artillery gradle gradlew mvnw mvn terraform ansible flask uvicorn
  gunicorn django-admin`.split(/\s+/),
);

const AGENT_TERMINAL_ALLOWLIST: ReadonlySet<string> = new Set([
  ...FOLLOWING,
  ...`node deno git php python python3 go rustc rustup gcc g++ clang clang++ tsc java javac kubectl helm docker
  docker-compose compose ls cat head tail wc pwd echo env printenv basename dirname mkdir touch mv cp rm rmdir ln chmod
  find grep awk sed sort uniq diff file stat du df uname which whereis`.split(/\s+/),
]);

const MOST_CHARACTERS = 8_000;

/** Why the host does not run a command; empty when it does. */
export function validateAgentTerminalCommand(text: string): string {
  const command = text.trim();
  if (!command) return 'Empty command.';
  if (command.length > MOST_CHARACTERS) return 'Command is too long.';
  if (/[\0\r\n]/.test(command)) return 'Command cannot contain line breaks or null bytes.';
  const danger = DANGERS.find(({ fits }) => fits(command));
  if (danger) return danger.refusal;
  // The last one writes signs as numbers, which nobody reads.
  if (/[;&|`]|[$<>]\(|\$\{|\$'/.test(outsideQuotes(command))) {
    return 'Shell chaining/operators are not allowed; use one simple command.';
  }
  const program = programIn(command);
  const name = nameOf(program);
  if (!name) return 'Could not parse the command.';
  if (AGENT_TERMINAL_ALLOWLIST.has(name) || isAllowedWorkspaceToolPath(program)) return '';
  return `The command "${name}" is not allowlisted for agent runs. Use a path under vendor/bin/ or node_modules/.bin/, or ask the user to run it manually.`;
}

/** The program of a command that starts whatever the folder has for it; empty for one that does what its line says. */
export function followerIn(command: string): string {
  const program = programIn(command.trim());
  const name = nameOf(program);
  return FOLLOWING.has(name) || isAllowedWorkspaceToolPath(program) ? name : '';
}

/** Whether a folder may go online with a line of these words: neither with an installation nor with a change of a database. */
export const publishes = (words: readonly string[]): boolean =>
  words.some((word) =>
    /^(?:.*\.bin\/|[\w-]+-)?(?:deploy|publish|gh-pages|surge|vercel|localtunnel|ngrok)(?:[@:].*)?$/.test(
      word,
    ),
  ) && !words.some((word) => /^(?:add|env|i|install|login|migrate|uninstall)$/.test(word));

/** What follows a redirection at the start is its file; the program that runs comes only after that. */
const programIn = (command: string): string =>
  /^[<>]/.test(command) ? '' : agentTerminalFirstToken(command.replace(/[<>]/g, ' '));

const nameOf = (program: string): string =>
  program &&
  basename(program)
    .toLowerCase()
    .replace(/\.(?:cmd|bat|exe)$/, '');

/** The program's name as it is written, without its quotes. */
function agentTerminalFirstToken(command: string): string {
  const quote = command[0]!;
  if (!/["']/.test(quote)) return command.split(/\s/, 1)[0]!;
  const end = command.indexOf(quote, 1);
  return end > 1 ? command.slice(1, end) : command.slice(1);
}

/** A tool that the project itself has installed. */
function isAllowedWorkspaceToolPath(program: string): boolean {
  const path = program.replaceAll('\\', '/').replace(/^(?:\.\/)+/, '');
  return !path.includes('..') && /^(?:vendor\/bin|node_modules\/\.bin)\/[\w.-]+$/.test(path);
}
