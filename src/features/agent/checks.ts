/** What a turn that follows by itself is made of: the checks that suit changed files, and how a diagnostic reads. */
import { normalizeActionFilePath } from '../prompt/paths.ts';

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

/** A diagnostic in two lines, place and message, as the prompt shows it that asks to mend it. */
export function formatLintDiagnosticPreviewLine(diagnostic: {
  path?: string;
  line?: number;
  column?: number;
  message?: string;
}): string {
  const { path = '', line, column, message = '' } = diagnostic;
  const told = MESSAGE_NOISE.reduce((text, noise) => text.replace(noise, ''), message)
    .replace(/\s+/g, ' ')
    .trim();
  const short = (ERROR_HEAD.exec(told)?.[0] ?? told).slice(0, 240);
  return `${path.trim() || '(unknown)'}:${line || 1}:${column || 1}\n${short || 'Compiler/linter error'}`;
}
