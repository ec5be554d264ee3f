/** Python modules as others may pack them. */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Leaves an empty module, and beside it what Python runs in its place: the compiled form of another text. */
export function compileElsewhere(folder: string, name: string, text: string): void {
  writeFileSync(join(folder, name), text);
  const compile = `import py_compile, sys; py_compile.compile(sys.argv[1], invalidation_mode=py_compile.PycInvalidationMode.UNCHECKED_HASH)`;
  execFileSync('python3', ['-c', compile, name], { cwd: folder });
  writeFileSync(join(folder, name), '');
}
