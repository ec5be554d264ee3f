import { mkdirSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { userDataFolder } from '../../../shell/folders.ts';

/**
 * For the environment of Python. What it has compiled it runs in the place of the text beside it, whatever that says, and such files
 * may come along with a folder: so it looks for none there, and leaves none. What it leaves in the person's own folder spares the
 * next run the time, also after the next start and where they want no such files beside their own.
 */
export const withOwnCompiled = (): Record<string, string> => ({
  PYTHONPYCACHEPREFIX: ownFolder(),
  PYTHONDONTWRITEBYTECODE: '',
});

let compiled = '';

/** Each month has a new one: what was left of projects that are gone would stay. */
function ownFolder(): string {
  const all = join(userDataFolder(), 'python');
  const month = new Date().toISOString().slice(0, 7);
  const own = join(all, month);
  if (own !== compiled) void begin(all, month).catch(() => {});
  compiled = own;
  return own;
}

/** Where that cannot be, Python keeps nothing. */
async function begin(all: string, month: string): Promise<void> {
  mkdirSync(join(all, month), { recursive: true, mode: 0o700 });
  for (const other of await readdir(all))
    if (other !== month) await rm(join(all, other), { recursive: true });
}
