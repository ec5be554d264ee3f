/** Controls the edge gateway of this machine, packs its project for a plant, and asks gateways how they are. */
import { chmodSync, existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { recordOf, wordsOf } from '../../../json.ts';
import { requireYes } from '../../consent/host/consent.ts';
import { EDGE_PORT } from '../../inspection-projects/channels.ts';
import { broughtByPack, isPack } from '../../inspection-projects/host/allowed.ts';
import { runProgram } from '../../processes/host/program.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import {
  type EdgeAction,
  type EdgeAnswer,
  edgeChannels,
  type RoboticsErEdgeCtlRequest,
} from '../channels.ts';
import { ask, pollFleet } from './ask.ts';
import { startGateway, stopGateway } from './gateway.ts';

interface EdgeHost {
  readonly bridge: Bridge;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

type Done = EdgeAnswer & { readonly message?: string };

export function registerEdge({ bridge, telemetry }: EdgeHost): void {
  // This and `lastFolder` are shared by the actions below and change only after a successful
  // start. They live as long as this registration, so after a restart of the host the defaults
  // apply again.
  let lastPort = EDGE_PORT;
  let lastFolder = '';

  /** The pack whose own programs are to run. */
  const packOf = async ({ cwd }: RoboticsErEdgeCtlRequest, refusal: string): Promise<string> => {
    // The first candidate that is a pack wins: the requested folder, or the last one if none was
    // requested, then the open workspace, then the last folder. A requested folder that is no pack
    // is therefore passed over without an error when the workspace is one.
    const pack = [wordsOf(cwd) || lastFolder, activeWorkspace(), lastFolder].find(isPack);
    if (!pack) throw new Refusal(refusal);
    // Awaited before the folder is handed out, so start, package and deploy run nothing from the
    // pack until this has resolved.
    await requireYes(async () => broughtByPack(pack));
    return pack;
  };
  // A missing port means the last one started, but an unusable one means the default: 'abc'
  // becomes NaN and '' becomes 0, and both fall through to EDGE_PORT.
  const portOf = ({ port }: RoboticsErEdgeCtlRequest) => Number(port ?? lastPort) || EDGE_PORT;
  const urlOf = (request: RoboticsErEdgeCtlRequest) => `http://127.0.0.1:${portOf(request)}/`;

  const actions: Record<EdgeAction, (request: RoboticsErEdgeCtlRequest) => Promise<Done>> = {
    async start(request) {
      const cwd = await packOf(request, 'Create an Edge pack first (or open its folder).');
      const port = portOf(request);
      const url = urlOf(request);
      await startGateway(cwd, port);
      // Remembered only now, because a start that fails throws above and must leave the previous
      // port and folder in place.
      lastPort = port;
      lastFolder = cwd;
      void telemetry.track('robotics_er.edge_start', { port });
      return {
        ...(await actions.status({ port })),
        running: true,
        healthUrl: `${url}api/health`,
        telemetryUrl: `${url}api/telemetry`,
        message: `Edge gateway running at ${url}`,
      };
    },

    async stop(request) {
      // Stopping does not go through `packOf`, so it works with no pack open. `lastFolder` is
      // kept, which lets a later start without a folder find the same pack.
      await stopGateway(portOf(request), tmpdir());
      return { running: false, message: 'Edge gateway stopped.' };
    },

    async status(request) {
      const url = urlOf(request);
      // A gateway that doesn't answer is a normal result here, with `running` false, and not a
      // refusal. Telemetry is asked for only when health was good, which spares a second wait of 2
      // seconds.
      const { ok, data: health } = await ask(`${url}api/health`, 2_000);
      return {
        running: ok,
        port: portOf(request),
        cwd: lastFolder || wordsOf(request.cwd),
        openPack: isPack(activeWorkspace()) ? activeWorkspace() : '',
        health,
        telemetry: ok ? (await ask(`${url}api/telemetry`, 2_000)).data : null,
        url,
      };
    },

    async cameras(request) {
      const { ok, data: cameras } = await ask(`${urlOf(request)}api/cameras`, 2_000);
      if (ok) return { cameras };
      throw new Refusal(
        'Edge cameras: /api/cameras unavailable (re-export Edge pack for Phase 7 or restart gateway)',
      );
    },

    async 'kpi-export'(request) {
      // Two webhooks may take 12 seconds each.
      const { ok, status, data } = await ask(`${urlOf(request)}api/kpi/export`, 30_000, {});
      // Status 0 means no answer came. An answer that isn't JSON has a status and so ends in the
      // last refusal instead.
      if (!status)
        throw new Refusal('KPI export unavailable — restart gateway after re-exporting Edge pack.');
      // Only an explicit `ok: false` in the body counts as failure; a good answer without that
      // field passes.
      if (ok && data?.ok !== false) return { kpi: recordOf(data?.kpi) };
      throw new Refusal(wordsOf(data?.message) || 'KPI export failed — re-export Edge pack for Phase 7b.');
    },

    async 'deploy-status'(request) {
      const cwd = lastFolder || wordsOf(request.cwd) || activeWorkspace();
      const { status, data } = await ask(`${urlOf(request)}api/deploy`, 3_000);
      // An answer below 500 shows that the gateway is there: 200 gives its data, 404 gives
      // `deploy: null`, while 503 or no answer at all is refused.
      if (status > 0 && status < 500) return { deploy: status < 300 ? data : null, cwd };
      throw new Refusal('Gateway not reachable — Start gateway or re-export Edge pack (Phase 7c).');
    },

    async 'deploy-rollback'(request) {
      const url = urlOf(request);
      if (!(await ask(`${url}api/health`, 2_000)).ok) {
        throw new Refusal('Gateway not running — cannot rollback.');
      }
      // Either spelling is accepted. With neither, an empty object is sent, which still makes the
      // request a POST.
      const release = wordsOf(request.release_id) || wordsOf(request.releaseId);
      const wish = release ? { release_id: release } : {};
      const { data, message } = await ask(`${url}api/deploy/rollback`, 5_000, wish);
      // Stricter than the KPI export: the body must say `ok: true`, or the gateway is left running
      // and the call is refused.
      if (data?.ok !== true) throw new Refusal(wordsOf(data?.message) || message || 'Rollback failed.');
      // What was brought back runs from the next start on.
      await stopGateway(portOf(request), tmpdir());
      return {
        running: false,
        message: wordsOf(data.message) || 'Rollback complete — restart gateway.',
        release_id: wordsOf(data.release_id),
        cwd: lastFolder || wordsOf(request.cwd),
      };
    },

    package: (request) => runOwn(request, 'scripts/package-edge.sh'),
    deploy: (request) => runOwn(request, 'scripts/deploy-edge.sh'),
  };
  // Defined after `actions`, which works because the arrow functions there read it only when they
  // are called.
  const runOwn = async (request: RoboticsErEdgeCtlRequest, script: string) =>
    runScript(script, await packOf(request, NO_PACK));

  bridge.handle(
    edgeChannels.roboticsErEdgeCtl,
    (request) => {
      // 'START' becomes 'start', and a missing action becomes 'status'.
      const action = wordsOf(request.action).toLowerCase() || 'status';
      // An own-property check keeps inherited names such as 'constructor' from being taken for
      // actions.
      if (Object.hasOwn(actions, action)) return actions[action as EdgeAction](request);
      throw new Refusal(`Unknown action. Use ${Object.keys(actions).join('|')}.`);
    },
    'Could not start edge gateway.',
  );

  bridge.handle(edgeChannels.roboticsErFleetPoll, async ({ gateways: given }, _, signal) => {
    const gateways = await pollFleet(given, signal);
    // Gateways that failed stay in the list as rows with `ok` false, so `total` counts them and
    // `online` doesn't.
    const online = gateways.filter(({ ok }) => ok).length;
    void telemetry.track('robotics_er.fleet_poll', { count: gateways.length, online });
    return { online, total: gateways.length, gateways };
  });
}

const NO_PACK = 'Open an Edge pack folder (server.js) first.';

/**
 * The refusal for a timeout spells out 2 minutes, so change both together.
 */
const SCRIPT_LIMIT_MS = 120_000;
const MOST_LINES = 6;

async function runScript(script: string, folder: string): Promise<Done> {
  const file = join(folder, script);
  if (!existsSync(file)) throw new Refusal(`${script} not found in ${folder}`);
  try {
    chmodSync(file, 0o755);
  } catch {
    // It is given to bash anyway.
  }
  const end = await runProgram(['bash', file], { folder, limitMs: SCRIPT_LIMIT_MS });
  if (end.hasTimedOut) throw new Refusal('Packaging took longer than 2 minutes.');
  if (end.failure) throw new Refusal('Packaging needs bash, which is not installed here.');
  const said = end.stdout.trim();
  // Error output is preferred as the reason, then normal output, then the bare exit code.
  if (end.code !== 0) throw new Refusal(end.stderr.trim() || said || `deploy script exited ${end.code}`);
  // Of ten lines of output, the fifth to the tenth are shown. A script that prints nothing yields
  // an empty string and so the fixed message.
  return { message: said.split('\n').slice(-MOST_LINES).join('\n') || 'Package ready.', cwd: folder };
}
