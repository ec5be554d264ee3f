/** Questions to another process, thread or page: each waits under a number until its answer comes. */
export function openCalls() {
  const waiting = new Map<number, { resolve(answer: never): void; reject(reason: unknown): void }>();
  let last = 0;
  const take = (id: number) => {
    const call = waiting.get(id);
    waiting.delete(id);
    return call;
  };
  return {
    /** `send` passes the question on, with its number. */
    ask: <Answer>(send: (id: number) => void): Promise<Answer> =>
      new Promise((resolve, reject) => {
        waiting.set(++last, { resolve, reject });
        send(last);
      }),
    answer: (id: number, answer: unknown): void => take(id)?.resolve(answer as never),
    fail: (id: number, reason: unknown): void => take(id)?.reject(reason),
    /** Nobody is left who would answer. */
    failAll(reason: unknown): void {
      for (const id of [...waiting.keys()]) take(id)!.reject(reason);
    },
    isIdle: (): boolean => waiting.size === 0,
  };
}
