/** 1 when `a` is the newer version, -1 when it is the older one. A pre-release ranks below its release. */
export function compareVersions(a: string, b: string): 1 | 0 | -1 {
  const [one, other] = [rankOf(a), rankOf(b)];
  return one === other ? 0 : one > other ? 1 : -1;
}

/** A text that sorts like its version. */
function rankOf(version: string): string {
  const [, numbers = '', early] = /^v?([^-+]*)(?:-([^+]*))?/i.exec(version.trim()) ?? [];
  const parts = numbers.split('.').map((part) => Number.parseInt(part, 10) || 0);
  while (parts.at(-1) === 0) parts.pop();
  const padded = (text: string) => text.replace(/\d+/g, (digits) => digits.padStart(12, '0'));
  // A letter beyond all that names a pre-release.
  return `${padded(parts.join('.'))} ${early === undefined ? '~' : padded(early)}`;
}
