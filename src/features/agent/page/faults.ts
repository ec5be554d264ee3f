/** Tells which faults a turn has brought into files: those that stood there before are none of its business. */
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { alsoShown } from '../../context/page/asked.ts';
import { fateOf } from '../../context/page/sendable.ts';
import { documentAt } from '../../editor/page/documents.ts';
import type { LintDiagnostic } from '../../problems/diagnostic.ts';
import { collectWorkspaceLintDiagnostics, isMarkedFromDisk } from '../../problems/page/marks.ts';
import type { Asked } from '../../workspace/asked.ts';
import { folder } from '../../workspace/page/folder.ts';
import { relativePath } from '../../workspace/paths.ts';
import type { Errand } from './run.ts';

const MOST_FILES = 24;

/** What the editor marks in files, and what the languages' own programs say of them as they stand on disk. */
async function faultsIn(changed: readonly string[], asked: Asked): Promise<LintDiagnostic[]> {
  const all = changed.slice(0, MOST_FILES);
  // What is said of a file quotes it.
  const fates = await Promise.all(all.map((path) => fateOf(path, alsoShown(asked, all))));
  const files = all.filter((_, at) => !fates[at]!.why);
  const paths = files.map((path) => relativePath(folder.peek(), path));
  const { diagnostics = [] } = await desktopIDE.lintFiles({ paths });
  // Last: until the editor has looked at a changed file again, its earlier faults are still marked.
  const byEditor = files.filter((path) => !isMarkedFromDisk(path));
  const marked = collectWorkspaceLintDiagnostics(byEditor.flatMap((path) => documentAt(path) ?? []));
  // A program names the first fault of a file alone. The editor has that one too, often on another line.
  const isMarked = ({ path }: LintDiagnostic) =>
    marked.some((mark) => mark.path === path && mark.severity === 'error');
  return [...marked, ...diagnostics.filter((one) => !isMarked(one))];
}

/** Before the agent changes files, by absolute path. */
export async function noteFaultsBefore(
  { faultsBefore, asked }: Errand,
  paths: readonly string[],
): Promise<void> {
  const unknown = paths.filter((path) => !faultsBefore.has(path));
  const faults = unknown.length ? await faultsIn(unknown, asked).catch(() => []) : [];
  for (const path of unknown) {
    const place = relativePath(folder.peek(), path);
    faultsBefore.set(
      path,
      faults.filter((fault) => fault.path === place),
    );
  }
}

/** Lines move, so the same words about the same file count as the same fault. */
export async function newFaults({ faultsBefore, asked }: Errand): Promise<LintDiagnostic[]> {
  const before = [...faultsBefore.values()].flat();
  return (await faultsIn([...faultsBefore.keys()], asked)).filter((fault) => {
    const known = before.findIndex(({ path, message }) => path === fault.path && message === fault.message);
    if (known < 0) return true;
    before.splice(known, 1);
    return false;
  });
}
