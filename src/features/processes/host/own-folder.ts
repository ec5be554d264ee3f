import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Gives a folder for passing files, made when it is first asked for and gone with the host. Nobody else can have put
 * anything into it, as they can into one with a known name.
 */
export function openOwnFolder(name: string): () => string {
  let folder = '';
  const remove = () => rmSync(folder, { recursive: true, force: true });
  return () => {
    if (!folder) {
      folder = mkdtempSync(join(tmpdir(), `kuv-ide-${name}-`));
      process.once('exit', remove);
    }
    return folder;
  };
}
