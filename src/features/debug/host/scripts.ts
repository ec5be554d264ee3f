/** What the debuggers are asked, each question in the debugger's own language. The answer stands behind `MARKER`. */
import { packedFiles } from '../../../packed.ts';

let known: ReadonlyMap<string, string> | undefined;

/** A file of `features/debug/scripts`, as the build has packed it. */
export function scriptNamed(name: string): string {
  known ??= new Map(packedFiles('debuggers').map(({ path, text = '' }) => [path, text]));
  return known.get(name)!;
}
