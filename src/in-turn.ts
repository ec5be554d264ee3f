/** What it gives back runs one step after another, whatever became of those before; each caller gets the end of its own. */
export function oneByOne() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(step: () => T | Promise<T>): Promise<T> => {
    const next = last.then(step);
    last = next.catch(() => {});
    return next;
  };
}
