/** Which program somebody means who is in one of its files. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { documentAt } from '../../editor/page/documents.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isSamePath, isWithin } from '../../workspace/paths.ts';
import type { RunTarget } from '../channels.ts';
import { hasMain } from '../runtimes.ts';

interface Begun extends RunTarget {
  /** Whether it has told of that file: it may take in more than its texts name. */
  readonly hasTold: (path: string) => boolean;
}
/** The last one, run or debugged. */
let last: Begun | undefined;
export const noteProgram = (program: Begun): void => void (last = program);

/** Who looks at what it has written means the program. */
export const programBegun = (): RunTarget | undefined =>
  last && isWithin(folder.peek(), last.targetPath) ? last : undefined;

/**
 * The one that began last, where the file is a part of it and begins nothing itself; else the file. `isAlone`: somebody means
 * the file, where it can run without the others.
 */
export async function programOf(file: RunTarget, isAlone = false): Promise<RunTarget> {
  const { runtime: own, targetPath: path } = file;
  if (isAlone && !/^(?:c|cpp|java)$/.test(own)) return file;
  if (!last || !programBegun()) return file;
  const { runtime, targetPath: program, hasTold } = last;
  if (isSamePath(program, path) || hasMain(documentAt(path)?.read() ?? '')) return file;
  // What it has told of needs no look, but it has to be there still.
  const part = runtime === own && hasTold(path) ? program : path;
  const { isPart } = await desktopIDE.runHasPart({ program, path: part });
  return isPart ? { runtime, targetPath: program } : file;
}

/** Whether something of a program reads otherwise by now; `texts` has what stood in files before somebody changed them. */
export async function hasChanged(program: string, texts: ReadonlyMap<string, string>): Promise<boolean> {
  for (const [path, text] of texts) {
    if (documentAt(path)?.read() === text) continue;
    if (isSamePath(path, program) || (await desktopIDE.runHasPart({ program, path })).isPart) return true;
  }
  return false;
}
