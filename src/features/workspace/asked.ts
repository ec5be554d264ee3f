/** What somebody wants the agent to see, and what not. */
export interface Asked {
  /** What may go though it is no code, by absolute path: they have it in front of them as they ask, or name it. */
  readonly shown: Set<string>;
  /** What is to stay here, likewise, also where it is shown or all texts may go. Folders end with a "/", or what the system has for it. */
  readonly ruledOut: Set<string>;
}

export const asFolder = (path: string): string => `${path}${path.includes('\\') ? '\\' : '/'}`;

/** Whether somebody keeps a text from the agent. They may still name one of a folder. */
export const isRuledOut = (path: string, { shown, ruledOut }: Asked): boolean =>
  ruledOut.has(path) || (!shown.has(path) && isInFolderOf(ruledOut, path));

export const isInFolderOf = (places: ReadonlySet<string>, path: string): boolean =>
  places.size > 0 &&
  Array.from(path.matchAll(/[\\/]/g)).some(({ index }) => places.has(path.slice(0, index + 1)));
