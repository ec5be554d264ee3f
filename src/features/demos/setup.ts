/** The commands that get a demo's project ready and run it, and in words why one of the first two failed. */
import type { ShellResult } from '../agent/protocol.ts';

export const INSTALL = 'npm install';
export const SEED = 'node database/seed.js';
export const SERVE = 'node server.js';

const FALLBACKS = {
  [INSTALL]: 'npm install failed. Install Node.js from nodejs.org, then run npm install in the demo folder.',
  [SEED]: `Database seed failed. Run: ${SEED}`,
};

const OFFLINE =
  /\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|ERR_SOCKET_TIMEOUT)\b/;
/** What npm says around the reason. */
const ASIDE = /^(code|errno|syscall|path|dest)\b|complete log of this run|^$/;

export function reasonOf(
  command: keyof typeof FALLBACKS,
  { exit_code, stderr = '', error = '' }: Partial<ShellResult>,
): string {
  // So shells report a program that is not there.
  if (exit_code === 127 || exit_code === 9009) return FALLBACKS[command];
  if (command === INSTALL && OFFLINE.test(stderr)) {
    return 'npm could not reach its registry. Check the connection, then try again.';
  }
  const lines = (stderr.trim() || error)
    .split('\n')
    .map((line) => line.replace(/^npm (error|ERR!)\s*/, '').trim());
  const reason = lines.filter((line) => !/^npm (warn|notice)/i.test(line) && !ASIDE.test(line));
  return reason.join(' ').slice(0, 300) || FALLBACKS[command];
}
