/** Which lines of the serial log an answer of the agent speaks of. */
const TIME = /(?<!\w)\d{1,2}:\d\d:\d\d(?:\.\d{1,3})?/g;
/**
 * Opening and closing marks need not be of one kind, so an apostrophe can begin a quote as well.
 */
const QUOTED = /[`"']([^`"'\r\n]{4,120})[`"']/g;
const ERROR_TERMS =
  'stack overflow, kernel panic, guru meditation, i2c timeout, i2c nack, watchdog, brownout, heap corrupt, assert failed, panic, 0x00, failed, error, exception, timeout, nack, crc, fault'.split(
    ', ',
  );
const MOST_HINTS = 24;

export function extractIotLogHighlightHintsFromAiText(answer: string): string[] {
  const quoted = [...answer.matchAll(QUOTED)].map(([, text = '']) => text.trim());
  const lower = answer.toLowerCase();
  const hints = [
    ...(answer.match(TIME) ?? []),
    ...quoted.filter((text) => text.length >= 4),
    ...ERROR_TERMS.filter((term) => lower.includes(term)),
  ];
  // Order decides what survives the cut: times first, then quotes, error terms last.
  return [...new Set(hints)].slice(0, MOST_HINTS);
}

export function iotLogLineMatchesHighlight(line: string, hints: readonly string[]): boolean {
  if (!line.trim()) return false;
  const lower = line.toLowerCase();
  // Hints under three characters would fit almost any line; case is ignored on both sides.
  return hints.some((hint) => hint.trim().length >= 3 && lower.includes(hint.toLowerCase()));
}
