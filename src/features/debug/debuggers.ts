/**
 * The languages whose programs can be debugged, in the order in which they are offered. Their ids are those of
 * `run/runtimes.ts`, which knows them by a file's name.
 */
export const DEBUGGERS = [
  { id: 'node', label: 'Node.js (inspect)', canPause: true },
  { id: 'python', label: 'Python (pdb)', canPause: false },
  { id: 'php', label: 'PHP (phpdbg)', canPause: false },
  { id: 'go', label: 'Go (dlv; install Delve)', canPause: false },
  { id: 'ruby', label: 'Ruby (rdbg; install debug gem)', canPause: false },
] as const;

export type DebuggerId = (typeof DEBUGGERS)[number]['id'];

export const findDebugger = (id: string) => DEBUGGERS.find((one) => one.id === id.toLowerCase());
