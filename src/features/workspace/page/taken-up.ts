/**
 * Some of what runs or is on show takes up new files by itself, as soon as they are there: a page its scripts, a runner of tests each
 * new test. Who has such a thing says so here.
 */
type Taker = (path: string) => boolean;

const takers: Taker[] = [];
export const addTaker = (takes: Taker): void => void takers.push(takes);

/** Whether a new file would start at once. */
export const isTakenUp = (path: string): boolean => takers.some((takes) => takes(path));

const TEST =
  /(?:^|[\\/])(?:__tests__|tests?|spec)[\\/]|(?:^|[\\/])test_[^\\/]*$|(?:[._-](?:test|spec)|Test)\.\w+$/;
const RUNS_TESTS = /test|jest|jasmine|karma|mocha|spec/i;

/** For programs, by the lines that have started them. */
export const addPrograms = (linesOf: () => readonly string[]): void =>
  addTaker((path) => TEST.test(path) && linesOf().some((line) => RUNS_TESTS.test(line)));
