/** How long work that keeps being asked for may be put off, in multiples of the quiet that it waits for. */
const PATIENCE = 3;

export interface Postponed {
  /** Runs once nothing has asked for `quiet` ms, or when it has waited long enough. */
  soon(): void;
  now(): void;
  cancel(): void;
}

/** Work that is done once for a burst of requests. */
export function afterQuiet(quiet: number, work: () => void): Postponed {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let askedAt = 0;
  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const now = () => {
    cancel();
    work();
  };
  return {
    soon() {
      if (timer === undefined) askedAt = Date.now();
      clearTimeout(timer);
      timer = setTimeout(now, Math.min(quiet, Math.max(0, askedAt + PATIENCE * quiet - Date.now())));
    },
    now,
    cancel,
  };
}
