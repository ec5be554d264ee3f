/** What runs is what stood in its files when it began. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isFolder, targetAt } from '../../../real-path.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { onFilesChange } from '../../workspace/host/open-files.ts';
import { runtimeOf } from '../runtimes.ts';
import { isPartOf } from './parts.ts';

/**
 * Tells once of a file in the open folder that was written after `since`, whoever has written it: the program's own one, or one that
 * it takes in. Gives back how to hear no more.
 */
export function hearOfChange(program: string, since: number, tell: (path: string) => void): () => void {
  const own = activeWorkspace();
  const filesIn = (folder: string) =>
    isFolder(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [];
  const isChanged = (file: string) =>
    // Data that it takes in it may have written itself.
    (file === program || runtimeOf(file, '') !== undefined) &&
    // The system's own time: archives and copies bring another one along, which may lie ahead.
    (targetAt(file)?.ctimeMs ?? 0) > since;
  const forget = onFilesChange(({ root, folders }) => {
    if (root !== own) return;
    const isPart = isPartOf(program, own);
    const file = folders
      .flatMap(filesIn)
      .filter(isChanged)
      .find((path) => path === program || isPart(path));
    if (!file) return;
    forget();
    tell(file);
  });
  return forget;
}
