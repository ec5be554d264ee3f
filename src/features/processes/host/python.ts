import { mkdirSync } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { eachOf } from '../../../in-turn.ts';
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

/** Its packages are put there by tools that give their files the time of that. */
const PACKAGES = /[\\/]site-packages[\\/]/;
const AT_ONCE = 8;

/**
 * Before a program of a folder starts. Python knows what it has compiled by size and time alone, which archives give their files
 * back: it would run what stood at the same path before. When a file has come to stand there, the system alone says.
 */
export async function forgetReplaced(folder: string): Promise<void> {
  const place = join(ownFolder(), folder.replace(/^\w:/, ''));
  const names = await readdir(place, { recursive: true }).catch((): string[] => []);
  await eachOf(names, AT_ONCE, async (name) => {
    const [, module] = /^(.*)\.[\w-]+(?:\.opt-\d)?\.pyc$/.exec(name) ?? [];
    if (!module || PACKAGES.test(name)) return;
    const [own, source] = await Promise.all(
      [join(place, name), join(folder, `${module}.py`)].map((path) => stat(path).catch(() => undefined)),
    );
    if (own && !(source && source.ctimeMs < own.mtimeMs)) await rm(join(place, name), { force: true });
  });
}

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
