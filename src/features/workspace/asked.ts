/** What somebody has in front of them as they ask. */
export interface InView {
  /** What may go though it is no code, by absolute path: they see it, or name it. */
  readonly shown: Set<string>;
  /** What programs say and hold, by the name that the note above the prompt has for it; empty for what is to stay here. */
  readonly said: ReadonlyMap<string, string>;
}

/** What they want the agent to see, and what not. */
export interface Asked extends InView {
  /** What is to stay here, by absolute path, also where it is shown or all texts may go. Folders end with a "/", or what the system has for it. */
  readonly ruledOut: Set<string>;
}

export const nothingAsked = (...shown: readonly string[]): Asked => ({
  shown: new Set(shown),
  said: new Map(),
  ruledOut: new Set(),
});

export const asFolder = (path: string): string => `${path}${path.includes('\\') ? '\\' : '/'}`;

/** Whether somebody keeps a text from the agent. They may still name one of a folder. */
export const isRuledOut = (
  path: string,
  ruledOut: ReadonlySet<string>,
  shown: ReadonlySet<string> = new Set(),
): boolean => ruledOut.has(path) || (!shown.has(path) && isInFolderOf(ruledOut, path));

export const isInFolderOf = (places: ReadonlySet<string>, path: string): boolean =>
  places.size > 0 &&
  Array.from(path.matchAll(/[\\/]/g)).some(({ index }) => places.has(path.slice(0, index + 1)));
