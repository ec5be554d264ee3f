/** Fails as soon as `signal` fires. */
export function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = () => {
      clearTimeout(timer);
      reject(signal.reason);
    };
    const timer = setTimeout(() => {
      // Otherwise a signal that outlives many pauses would gather their listeners.
      signal.removeEventListener('abort', end);
      resolve();
    }, ms);
    // A signal that has already fired sends no further event.
    if (signal.aborted) end();
    else signal.addEventListener('abort', end, { once: true });
  });
}
