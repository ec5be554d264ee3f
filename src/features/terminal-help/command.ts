/** One shell command from words. */
import { withoutHidden } from '../../unseen.ts';

export const commandPrompt = (request: string): string =>
  [
    'Return exactly one shell command for Linux.',
    'No explanation, no markdown, no code fence, command only.',
    `Request: ${request}`,
  ].join('\n');

/**
 * The command in an answer; empty when there is none. It is one line without control characters: whatever else it
 * held, typed into a shell, would run it, and nothing pushes its beginning out of sight.
 */
export function extractTerminalCommand(answer: string): string {
  const [, fenced] = BLOCK.exec(answer) ?? [];
  const lines = (fenced ?? answer)
    .replace(GOES_ON, ' ')
    .split(/[\r\n]/)
    .map((line) => withoutHidden(line.replaceAll('\t', ' ').replace(/\p{Cc}/gu, '')).trim());
  const command = lines.find((line) => line && !line.startsWith('#')) ?? '';
  return command.replace(QUOTED, '$1').replace(/^\$ /, '');
}

/** What stands alone behind the opening fence is a language, and no command: "console", "zsh". */
const BLOCK = /```(?:[\w-]*[^\S\n]*\n|(?:bash|shell|sh)\s)?([\s\S]*?)```/i;
/** Long commands come in several lines. */
const GOES_ON = /[^\S\n]*\\\r?\n\s*/g;
/** To a shell this means: run what it prints. */
const QUOTED = /^`([^`]+)`$/;

/** Shells within a shell, also in containers and on other machines. */
const SHELLS = [
  /(?:^|[\s\\/])(?:ssh|mosh|su|tmux|screen|wsl)(?:\.exe)?(?=\s|$)|sudo -[is]|\s-(?:it|ti)\s/i,
  // With a file behind it, it runs just that.
  /(?:^|[\s\\/-])(?:(?:ba|z|fi|da|k|c|tc|a|pw)?sh|nu|cmd|(?:power)?shell)(?:\.exe)?(?: --(?:rcfile|init-file) \S+| -\S+)*$/i,
];

/**
 * Whether a command can be typed where these programs run. To others each letter may be an order: "u" has a test runner that watches
 * write all snapshots anew.
 */
export const takeCommands = (programs: readonly string[]): boolean =>
  programs.every((command) => SHELLS.some((shell) => shell.test(command)));
