/** Tries sequences of steps, each from a seed of its own, until one loses something or the time is over. */
import fc from 'fast-check';

const { NEVER_LOST_SEED = '1', NEVER_LOST_SECONDS = '8' } = process.env;

/** `run` fails where the steps lose something. Then this does, with as few of them as do it. */
export async function loseNothing<Step>(
  step: fc.Arbitrary<Step>,
  length: number,
  run: (steps: readonly Step[]) => Promise<void>,
): Promise<void> {
  const failureOf = (steps: readonly Step[]): Promise<Error | undefined> =>
    run(steps).then(
      () => undefined,
      (error: Error) => error,
    );

  /** Leaves out what the failure does not need. */
  async function shortest(steps: readonly Step[]): Promise<readonly Step[]> {
    for (let size = length >> 1; size > 0; size >>= 1) {
      for (let at = steps.length - size; at >= 0; at--) {
        const shorter = steps.toSpliced(at, size);
        if (await failureOf(shorter)) steps = shorter;
      }
    }
    return steps;
  }

  const sequence = fc.array(step, { minLength: length, maxLength: length });
  const first = Number(NEVER_LOST_SEED);
  const begin = performance.now();
  let seed = first;
  do {
    const [steps = []] = fc.sample(sequence, { seed, numRuns: 1 });
    const failure = await failureOf(steps);
    if (failure) {
      const few = await shortest(steps);
      const told = few.map((each) => JSON.stringify(each)).join('\n');
      throw new Error(`Seed ${seed} loses text: ${failure.message}\n\n${told}`);
    }
    seed++;
  } while (performance.now() - begin < Number(NEVER_LOST_SECONDS) * 1000);
  console.log(`${seed - first} sequences from seed ${first} on lost nothing.`);
}

/** As long as it takes, in ms. */
export const NO_LIMIT = 2 ** 31 - 1;
