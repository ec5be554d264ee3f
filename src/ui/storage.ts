/** Page storage whose failures (full, or switched off) never stop the work at hand. */

export function readText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeText(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // It is asked for again, or has its default, after the next start.
  }
}
