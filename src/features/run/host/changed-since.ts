/** What runs is what stood in its files when it began. */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { onFilesChange } from '../../workspace/host/open-files.ts';
import { runtimeOf } from '../runtimes.ts';
import { isPartOf } from './parts.ts';

/**
 * Tells once of a file in the open folder that was written after `since`, whoever has written it: the program's own one, or one that
 * it takes in. Gives back how to hear no more.
 */
export function hearOfChange(path: string, since: number, tell: (path: string) => void): () => void {
  const own = activeWorkspace();
  let isOver = false;
  const leave = onFilesChange(async ({ root, folders }) => {
    if (root !== own) return;
    for (const folder of folders) {
      const names = await readdir(folder).catch(() => []);
      const files = names.map((name) => join(folder, name));
      // Data that it takes in it may have written itself.
      for (const file of files.filter((file) => file === path || runtimeOf(file, ''))) {
        const state = await stat(file).catch(() => undefined);
        if (isOver) return;
        // The system's own time: archives and copies bring another one along, which may lie ahead.
        if (!state || state.ctimeMs <= since || (file !== path && !isPartOf(path, file, root))) continue;
        forget();
        return tell(file);
      }
    }
  });
  function forget(): void {
    isOver = true;
    leave();
  }
  return forget;
}
