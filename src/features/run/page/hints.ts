/** What a program does not say itself once it has ended, and what helps its author on. */
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { basename, dirname, isSamePath, relativePath } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';

/** By the exit code that a shell gives it. */
const SILENT_ENDS: Readonly<Record<number, string>> = {
  136: 'Arithmetic error: perhaps it has divided by zero',
  139: 'Segmentation fault: it has used memory that is not its own, or called itself without end',
};

/** `said` are its last lines. */
export function hintsAfter({ targetPath }: RunTarget, code: number, said: string): string[] {
  if (code === 0) return [];
  return [misplacedFile(targetPath, said), SILENT_ENDS[code]].flatMap((hint) => hint || []);
}

/** A program runs in the open folder. Its last words may name a file that stands beside it instead. */
function misplacedFile(program: string, said: string): string | undefined {
  // With a line behind it, it is where something went wrong.
  const words = new Set(said.replace(/[^\s(]+:\d+/g, '').split(/[\s'"`:,()]+/));
  // A word like "data" may be meant otherwise, and many a program begins with its own name.
  const isNamed = (name: string) => name.includes('.') && name !== basename(program) && words.has(name);
  const files = workspaceFiles.peek().filter(({ name }) => isNamed(name));
  const isIn = (place: string) => (file: { fullPath: string }) => isSamePath(dirname(file.fullPath), place);
  const file = files.find(isIn(dirname(program)));
  if (!file || files.some(isIn(folder.peek()))) return undefined;
  const place = relativePath(folder.peek(), file.fullPath);
  return `The program ran in ${basename(folder.peek())}: from there the file is ${place}`;
}
