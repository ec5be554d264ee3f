/** Git as somebody runs it in a terminal, for what a test needs in a repository. */
import { execFileSync } from 'node:child_process';

const AUTHOR = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org'];

/** With the `env` of a home, that person's configuration holds. */
export const gitAt =
  (folder: string, env: Readonly<Record<string, string>> = {}) =>
  (...args: string[]): string =>
    execFileSync('git', [...AUTHOR, ...args], {
      cwd: folder,
      env: { ...process.env, ...env },
      encoding: 'utf8',
      stdio: 'pipe',
    });
