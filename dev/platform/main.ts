/** Runs the local platform: `node dist/dev/platform/main.js [port]`. */
import { startPlatform } from './platform.ts';

/**
 * Without an argument it is 8000; with 0 the system chooses, and the printed address shows the
 * port.
 */
const port = Number(process.argv[2] ?? 8000);
try {
  const { url } = await startPlatform({ port });
  console.log(`The local platform listens on ${url}`);
} catch (error) {
  console.error(`The local platform could not start on port ${port}: ${(error as Error).message}`);
  // Unlike `process.exit`, this lets pending output be written first.
  process.exitCode = 1;
}
