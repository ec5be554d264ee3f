/** The one server of the demos. It ends with the open folder, with the host, or when another one takes its place. */
import { Refusal } from '../../../bridge/host/bridge.ts';
import { freePort, type LocalServer, startServer } from '../../processes/host/local-server.ts';

let server: LocalServer | undefined;

export const endDemoServer = (): void => server?.end();

/** Resolves once it answers. */
export async function startDemoServer(folder: string, port: number): Promise<void> {
  server?.end();
  await server?.ended;
  if (!(await freePort(port, folder))) {
    throw new Refusal(`Port ${port} is in use by another program. Close it, then try again.`);
  }
  server = await startServer('server.js', { folder, port, owner: 'folder' });
  if (await server.isUp) return;
  server.end();
  throw new Refusal(server.said().slice(0, 300) || silentEnd(server.code()));
}

const silentEnd = (code: number | null | undefined): string =>
  code === undefined
    ? 'Demo server did not become reachable. Open the terminal, run npm install, then try Live Preview again.'
    : `Demo server exited before becoming ready (code ${code ?? -1}). Run npm install in the demo folder, then try again.`;
