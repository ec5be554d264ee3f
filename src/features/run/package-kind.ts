/** What can be packaged: a Python program, one in C or C++, a simple website. */
import { findRuntime } from './runtimes.ts';

const PROGRAMS = ['python', 'c', 'cpp'] as const;
export type PackageKind = (typeof PROGRAMS)[number] | 'web';

/** `hint` is the chosen runtime, which counts for more than the name. */
export function detectPackageKindFromPath(path: string, hint: string): PackageKind | undefined {
  const name = path.toLowerCase();
  const wanted = hint.toLowerCase();
  const fits = (kind: string) =>
    wanted === kind || findRuntime(kind)?.endings?.some((ending) => name.endsWith(ending));
  return (
    PROGRAMS.find(fits) ?? (wanted === 'web' || /\.(html?|css|jsx?|mjs)$/.test(name) ? 'web' : undefined)
  );
}
