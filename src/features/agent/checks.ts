/** What a turn that follows by itself is made of: when one is due, the checks that suit changed files, and its prompt. */
import type { LintDiagnostic } from '../problems/diagnostic.ts';
import { normalizeActionFilePath } from '../prompt/paths.ts';

const ASKS_FOR_CHECK =
  /(?:^|[.!,;&]\s*|\b(?:and|then|also|please|must)\s+)(?:verify|re-?check|prove|confirm|validate|test|check)(?=\s*(?:$|[.!,;](?:\s|$))|\s+(?:that|if|whether|it|this|everything|(?:the|your) (?:fix|changes?|syntax|code|result|work))\b)|\bverification\b/im;

/** Whether the person wants to see proof: "fix it and verify", "then test the change", but not "add a test". */
export const asksForCheck = (prompt: string): boolean => ASKS_FOR_CHECK.test(prompt);

const CHECKS: readonly [files: RegExp, command: string][] = [
  [/\.[mc]?js$/i, 'node --check'],
  [/\.php$/i, 'php -l'],
  [/\.py$/i, 'python3 -m py_compile'],
];

/** At most three commands that check the syntax of the given files. */
export function preferredVerificationCommandsForPaths(paths: readonly string[]): string[] {
  const commands = new Set<string>();
  for (const path of paths.map(normalizeActionFilePath)) {
    const check = CHECKS.find(([files]) => files.test(path));
    const argument = shellArgument(path);
    if (check && argument) commands.add(`${check[1]} ${argument}`);
    if (commands.size === 3) break;
  }
  return [...commands];
}

/** The path as one argument of a command in any shell; null when it cannot be written safely. */
function shellArgument(path: string): string | null {
  if (/["$%&;|`\r\n]/.test(path)) return null;
  const argument = path.startsWith('-') ? `./${path}` : path;
  return /^[\w./-]*$/.test(argument) ? argument : `"${argument}"`;
}

const MESSAGE_NOISE = [
  /\b(?:node\.js|python|php|ruby|java|npm|webpack|vite)\s+v?\d+(?:\.\d+)*/gi,
  /\bat\s+\S+\s+\([^)]{0,500}\)/g,
  /\bnode:internal\/\S*/gi,
];
const ERROR_HEAD = /\b(?:SyntaxError|TypeError|ReferenceError|Error|ParseError|Fatal error)[:\s].+/i;

type Fault = Partial<LintDiagnostic>;

/** A diagnostic in two lines, place and message, as the prompt shows it that asks to mend it. */
export function formatLintDiagnosticPreviewLine({ path = '', line, column, message = '' }: Fault): string {
  const told = MESSAGE_NOISE.reduce((text, noise) => text.replace(noise, ''), message)
    .replace(/\s+/g, ' ')
    .trim();
  const short = (ERROR_HEAD.exec(told)?.[0] ?? told).slice(0, 240);
  return `${path.trim() || '(unknown)'}:${line || 1}:${column || 1}\n${short || 'Compiler/linter error'}`;
}

// ---- what the agent is told

const MOST_SHOWN = 10;

export const preview = (faults: readonly Fault[]): string =>
  faults.slice(0, MOST_SHOWN).map(formatLintDiagnosticPreviewLine).join('\n\n');

/** `commands` are the checks that suit the files; null when the person wants none. */
export function fixPrompt(faults: readonly Fault[], commands: readonly string[] | null): string {
  const parts = [
    'Fix these linter/compiler errors introduced by your last edit:',
    preview(faults),
    'Use read_lints and read_file, then edit_file. Apply fixes directly.',
  ];
  if (!commands) return parts.join('\n\n');
  const hint = commands[0]
    ? `Prefer this exact command after the fix:\n${commands[0]}`
    : 'Prefer: node --check <file>.js (or php -l / py_compile as appropriate).';
  const request = `VERIFY REQUEST: After the syntax fix, you MUST call run_terminal_command as the ONLY tool in a turn with an appropriate check.
${hint}
Do not finish with chat-only claiming verified. read_lints is diagnostics only — not verification evidence.`;
  return [...parts, request].join('\n\n');
}

export const checkPrompt = (commands: readonly string[]): string =>
  `The user required verification of the fix.
Call run_terminal_command as the ONLY tool in this turn with an appropriate check command.
Prefer one of:
${(commands.length ? commands : ['node --check <changed-file>.js']).map((command) => `- ${command}`).join('\n')}
Do not edit files. Do not call read_lints. After the tool returns, report the exit code in chat.
read_lints is not verification evidence.`;
