/** The one gateway of this machine. It runs on when the workbench ends, and is found again by its port. */
import { Refusal } from '../../../bridge/host/bridge.ts';
import { oneByOne } from '../../../in-turn.ts';
import { emptyPort, type LocalServer, startServer } from '../../processes/host/local-server.ts';

let server: LocalServer | undefined;
const inTurn = oneByOne();
let newest = 0;

/** The newest wish wins: a start that still waits gives up at once, and answers so. */
function next<T>(step: (isNewest: () => boolean) => Promise<T>): Promise<T> {
  const mine = ++newest;
  server?.end();
  return inTurn(async () => {
    await server?.ended;
    server = undefined;
    return step(() => mine === newest);
  });
}

const OVERTAKEN = 'Another start or stop of the gateway came in between.';

/** Resolves once it answers. A server that an earlier start has left at the port is ended first. */
export const startGateway = (folder: string, port: number): Promise<void> =>
  next(async (isNewest) => {
    const refuseIfOvertaken = () => {
      if (!isNewest()) throw new Refusal(OVERTAKEN);
    };
    refuseIfOvertaken();
    await emptyPort(port, folder);
    const own = await startServer({ folder, port, owner: 'nobody' });
    server = own;
    void own.ended.then(() => {
      if (server === own) server = undefined;
    });
    if (isNewest() && (await own.isUp)) return;
    own.end();
    refuseIfOvertaken();
    throw new Refusal(own.said() || silentEnd(own.code()));
  });

export const stopGateway = (port: number, folder: string): Promise<void> =>
  next(() => emptyPort(port, folder));

const silentEnd = (code: number | null | undefined): string =>
  code === undefined
    ? 'Edge gateway did not become reachable on /api/health.'
    : `Edge gateway exited before becoming ready (code ${code}).`;
