/**
 * Some of what runs or is on show takes up new files by itself, as soon as they are there: a page its scripts, a runner of tests each
 * new test, a server whatever it begins anew with. Who has such a thing says so here.
 */
import { isCode } from '../language.ts';

type Taker = (path: string) => boolean;

const takers: Taker[] = [];
export const addTaker = (takes: Taker): void => void takers.push(takes);

/** Whether a new file would start at once. */
export const isTakenUp = (path: string): boolean => takers.some((takes) => takes(path));

/** Which programs do so, and with which names, tells neither their line nor a list: "npm run dev" may be any of them. */
export const addPrograms = (isAnyRunning: () => boolean): void =>
  addTaker((path) => isCode(path) && isAnyRunning());
