/**
 * The languages whose programs can be debugged, in the order in which they are offered. Where `givesInput`, a running
 * program can read what is typed.
 */
export const DEBUGGERS = [
  { id: 'node', label: 'Node.js (inspect)', canPause: true, givesInput: true },
  { id: 'python', label: 'Python (pdb)', canPause: false, givesInput: true },
  { id: 'php', label: 'PHP (phpdbg)', canPause: false, givesInput: true },
  { id: 'go', label: 'Go (dlv; install Delve)', canPause: false, givesInput: false },
  { id: 'ruby', label: 'Ruby (rdbg; install debug gem)', canPause: false, givesInput: true },
] as const;

export type DebuggerId = (typeof DEBUGGERS)[number]['id'];

export const findDebugger = (id: string) => DEBUGGERS.find((one) => one.id === id.toLowerCase());
