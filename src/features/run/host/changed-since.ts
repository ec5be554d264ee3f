/** What runs is what stood in its files when it began. */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { onFilesChange } from '../../workspace/host/open-files.ts';
import { runtimeOf } from '../runtimes.ts';

/**
 * Tells once of a file in the open folder that was written after `since`, whoever has written it: the program's own one, or another
 * of its language. Gives back how to hear no more.
 */
export function hearOfChange(path: string, since: number, tell: (path: string) => void): () => void {
  const kind = runtimeOf(path, '');
  const isOfProgram = (file: string) => file === path || (kind !== undefined && runtimeOf(file, '') === kind);
  let isOver = false;
  const leave = onFilesChange(async ({ folders }) => {
    for (const folder of folders) {
      const names = await readdir(folder).catch(() => []);
      for (const file of names.map((name) => join(folder, name)).filter(isOfProgram)) {
        const time = await stat(file).catch(() => undefined);
        if (isOver) return;
        if (!time || time.mtimeMs <= since) continue;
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
