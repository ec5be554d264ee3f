/** What somebody has typed behind a program, one by one: quotes keep blanks together, an apostrophe within a word does not. */
export const argumentsOf = (typed: string): string[] =>
  (typed.match(/(?:(?<=^|[\s=])(?:"[^"]*"|'[^']*')|\S)+/g) ?? []).map((word) =>
    word.replace(/(?<=^|=)(?:"([^"]*)"|'([^']*)')/g, '$1$2'),
  );
