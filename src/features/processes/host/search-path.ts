/** Where programs are found, also when the application was started from a desktop that knows of few folders. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

type Environment = Readonly<Record<string, string | undefined>>;

/** A copy of the environment whose search path begins with the usual folders of Node.js that it lacks. */
export function enrichShellPathEnv(env: Environment = process.env): Record<string, string | undefined> {
  const name = process.platform === 'win32' && 'Path' in env ? 'Path' : 'PATH';
  const known = (env[name] ?? '').split(delimiter).filter(Boolean);
  const lower = new Set(known.map((folder) => folder.toLowerCase()));
  const missing = usualFolders(env).filter(
    (folder) => !lower.has(folder.toLowerCase()) && existsSync(folder),
  );
  return missing.length ? { ...env, [name]: [...missing, ...known].join(delimiter) } : { ...env };
}

function usualFolders(env: Environment): string[] {
  const home = homedir();
  if (process.platform !== 'win32')
    return ['/usr/local/bin', '/opt/homebrew/bin', join(home, '.local', 'bin')];
  return [
    join(env.ProgramFiles || 'C:\\Program Files', 'nodejs'),
    join(env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)', 'nodejs'),
    ...(env.LOCALAPPDATA ? [join(env.LOCALAPPDATA, 'Programs', 'nodejs')] : []),
    join(home, 'AppData', 'Roaming', 'npm'),
  ];
}
