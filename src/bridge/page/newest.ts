/**
 * For what is asked again before its answer has come: only the newest question counts. Each one calls off the one
 * before, whose caller gets undefined.
 *
 *     const look = newest((signal, folder: string) => desktopIDE.listFolder(folder, signal));
 *     const answer = await look('/home');
 *     if (!answer) return; // asked again since
 */
export function newest<Q extends unknown[], A>(
  ask: (signal: AbortSignal, ...question: Q) => Promise<A>,
): (...question: Q) => Promise<A | undefined> {
  let last = new AbortController();
  return async (...question) => {
    last.abort();
    const { signal } = (last = new AbortController());
    try {
      const answer = await ask(signal, ...question);
      return signal.aborted ? undefined : answer;
    } catch (error) {
      if (signal.aborted) return undefined;
      throw error;
    }
  };
}
