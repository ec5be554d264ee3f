/** The one server of the demos. It ends with the open folder, with the host, or when another one takes its place. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { namedServers } from '../../preview/host/own-servers.ts';
import { answers, emptyPort, type LocalServer, startServer } from '../../processes/host/local-server.ts';

let server: LocalServer | undefined;
const NOTHING = { folder: '', port: 0, since: 0 };
let runs = NOTHING;

export function endDemoServer(): void {
  runs = NOTHING;
  server?.end();
}

/**
 * Resolves once it answers. The one that runs already stays, with all who are signed in there, until its code changes; one that
 * the person has started there, as with `npm start`, is theirs to end.
 */
export async function startDemoServer(folder: string, port: number): Promise<void> {
  const isSame = runs.folder === folder && runs.port === port && changedAt(folder) < runs.since;
  const isRunning = server !== undefined && server.code() === undefined;
  const isWanted = isRunning ? isSame : await isStartedByHand(folder, port);
  if (isWanted && (await answers(port))) return;
  runs = { folder, port, since: Date.now() };
  server?.end();
  await server?.ended;
  await emptyPort(port, folder);
  server = await startServer({ folder, port, owner: 'folder' });
  if (await server.isUp) return;
  server.end();
  throw new Refusal(server.said().slice(0, 300) || silentEnd(server.code()));
}

async function isStartedByHand(folder: string, port: number): Promise<boolean> {
  const { findOwnServer } = await import('../../preview/host/find-server.ts');
  const named = namedServers(folder).filter((url) => new URL(url).port === String(port));
  return (await findOwnServer(named, folder)) !== undefined;
}

/** What the server reads as it starts. Whoever edits the notes beside it stays signed in. */
const READ = /\.([cm]?js|json)$|^\.env$/;

/** When somebody last wrote any of that. */
function changedAt(folder: string): number {
  const places = [folder, join(folder, 'database')].filter((place) => existsSync(place));
  const files = places.flatMap((place) => {
    const entries = readdirSync(place, { withFileTypes: true });
    return entries
      .filter((entry) => entry.isFile() && READ.test(entry.name))
      .map((entry) => join(place, entry.name));
  });
  return Math.max(...files.map((file) => statSync(file).mtimeMs));
}

const silentEnd = (code: number | null | undefined): string =>
  code === undefined
    ? 'Demo server did not become reachable. Open the terminal, run npm install, then try Live Preview again.'
    : `Demo server exited before becoming ready (code ${code ?? -1}). Run npm install in the demo folder, then try again.`;
