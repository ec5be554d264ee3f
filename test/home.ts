/** A person's folders for one test, so that several can run at once and none touches the developer's own files. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

export interface Home {
  readonly folder: string;
  readonly documents: string;
  /** The application's own folder. */
  readonly userData: string;
  /** What the application finds as its environment. */
  readonly env: Record<string, string>;
  /** Writes a file below the home and gives back its path. */
  write(path: string, text: string): string;
  remove(): void;
}

/** A person's folders, in a new place. */
export function makeHome(files: Record<string, string> = {}): Home {
  const folder = mkdtempSync(join(tmpdir(), 'quorvia-'));
  const documents = join(folder, 'Documents');
  mkdirSync(documents);
  const write = (path: string, text: string) => {
    const file = join(folder, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    return file;
  };
  for (const [path, text] of Object.entries(files)) write(path, text);
  return {
    folder,
    documents,
    userData: join(folder, 'config', 'Quorvia'),
    env: {
      HOME: folder,
      USERPROFILE: folder,
      APPDATA: join(folder, 'config'),
      XDG_CONFIG_HOME: join(folder, 'config'),
      XDG_DATA_HOME: join(folder, 'data'),
      XDG_CACHE_HOME: join(folder, 'cache'),
      XDG_DOCUMENTS_DIR: documents,
    },
    write,
    remove() {
      try {
        rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
      } catch {
        // A program that is about to end still writes there. The system clears what is left of temporary files.
      }
    },
  };
}
