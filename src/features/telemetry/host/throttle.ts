const COOLDOWN_MS = 120_000;
const MOST_FINGERPRINTS = 300;
const FORGET_AT_ONCE = 80;

/** Lets the same failure through once in two minutes, counted from the last that went through. */
export function createThrottle(): (fingerprint: string) => boolean {
  /** When each went through, the oldest first. */
  const sent = new Map<string, number>();
  return (fingerprint) => {
    const now = Date.now();
    if (now - (sent.get(fingerprint) ?? Number.NEGATIVE_INFINITY) < COOLDOWN_MS) return true;
    sent.delete(fingerprint);
    sent.set(fingerprint, now);
    if (sent.size > MOST_FINGERPRINTS) {
      for (const oldest of [...sent.keys()].slice(0, FORGET_AT_ONCE)) sent.delete(oldest);
    }
    return false;
  };
}
