/** One shell command from words. */

export const commandPrompt = (request: string): string =>
  [
    'Return exactly one shell command for Linux.',
    'No explanation, no markdown, no code fence, command only.',
    `Request: ${request}`,
  ].join('\n');

/**
 * The command in an answer; empty when there is none. It is one line without control characters: whatever else it
 * held, typed into a shell, would run it.
 */
export function extractTerminalCommand(answer: string): string {
  const [, fenced] = /```(?:bash|shell|sh)?\s*([\s\S]*?)```/i.exec(answer) ?? [];
  const lines = (fenced ?? answer).split(/[\r\n]/).map((line) =>
    line
      .replaceAll('\t', ' ')
      .replace(/\p{Cc}/gu, '')
      .trim(),
  );
  return lines.find((line) => line && !line.startsWith('#')) ?? '';
}
