/** What it gives back runs one step after another, whatever became of those before; each caller gets the end of its own. */
export function oneByOne() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(step: () => T | Promise<T>): Promise<T> => {
    const next = last.then(step);
    last = next.catch(() => {});
    return next;
  };
}

/** Whoever asks in the same moment shares the answer. */
export function together<T>(ask: () => Promise<T>): () => Promise<T> {
  let next: Promise<T> | undefined;
  const begin = async () => {
    await new Promise((resolve) => setTimeout(resolve, 2));
    next = undefined;
    return ask();
  };
  return () => (next ??= begin());
}

/** Runs a step for each of many, so many of them at a time. */
export async function eachOf<T>(
  all: Iterable<T>,
  atOnce: number,
  step: (one: T) => Promise<void>,
): Promise<void> {
  const left = all[Symbol.iterator]();
  const work = async () => {
    for (let next = left.next(); !next.done; next = left.next()) await step(next.value);
  };
  await Promise.all(Array.from({ length: atOnce }, work));
}
