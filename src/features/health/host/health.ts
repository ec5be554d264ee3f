/** Whether this machine has what the workbench needs. The checks run side by side. */
import { lookup } from 'node:dns/promises';
import { access, constants, statfs } from 'node:fs/promises';
import { homedir } from 'node:os';
import type { Bridge } from '../../../bridge/host/bridge.ts';
import { isJsonObject, textOf } from '../../../json.ts';
import type { Config } from '../../config/host/config.ts';
import { DEFAULT_SERVER, DISPLAY_NAME, sanitizeUserFacingMessage } from '../../messages/messages.ts';
import type { PlatformClient } from '../../platform/host/client.ts';
import { agentFor } from '../../platform/host/outgoing.ts';
import type { SettingsFile } from '../../preferences/host/settings-file.ts';
import { runProgram } from '../../processes/host/program.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import {
  type BuildInfo,
  type Check,
  healthChannels,
  type SystemHealth,
  type ToolCheck,
} from '../channels.ts';
import { checkLines } from '../check-lines.ts';

interface HealthSources {
  readonly config: Config;
  readonly platform: PlatformClient;
  readonly settings: SettingsFile;
}

/**
 * The machine's checks are kept between probes, while the folder's runs each time. A change of
 * folder then costs one look at the disk instead of new programs and requests.
 */
export function registerHealth({ bridge, ...sources }: HealthSources & { readonly bridge: Bridge }): void {
  // Holds the promise, not its result: a probe for a new folder that comes while the checks run
  // joins them instead of starting its own.
  let last: ReturnType<typeof checkSystem> | undefined;
  bridge.handle(
    healthChannels.probeSystemHealth,
    async ({ isFolderNew }) => {
      // The time of asking; kept results may be older than this.
      const ts = Date.now();
      if (!isFolderNew || !last) last = checkSystem(sources);
      const [system, workspace_disk] = await Promise.all([last, checkFolder()]);
      const checks = { ...system, workspace_disk };
      return { ts, overall_ok: !checkLines(checks).some(({ stopsWork }) => stopsWork), checks };
    },
    'Health probe failed',
  );
  bridge.handle(healthChannels.getBuildInfo, () => ({ info: buildInfo(sources) }));
}

const buildInfo = ({ config, settings }: HealthSources): BuildInfo => ({
  appName: DISPLAY_NAME,
  version: config.version,
  channel: settings.read().updateChannel === 'beta' ? 'beta' : 'stable',
  platform: process.platform,
  arch: process.arch,
  devServerUrl: config.devServerUrl,
  ideBackendOrigin: config.backendOrigin,
});

/** All but the folder's. */
async function checkSystem({
  config,
  platform,
}: HealthSources): Promise<Omit<SystemHealth['checks'], 'workspace_disk'>> {
  // Takes as long as the slowest check. Python may need two runs in turn, with a limit of 9 s
  // each, and where both fail the message is that of `python`.
  const [internet, services, php, node, python] = await Promise.all([
    checkInternet(),
    checkServices(platform, config.endpoints.diagnostics),
    checkTool('php', '-v'),
    checkTool('node', '-v'),
    checkTool('python3').then((found) => (found.ok ? found : checkTool('python'))),
  ]);
  return { internet, ...services, compilers: { php, node, python } };
}

async function checkInternet(): Promise<Check> {
  // Names of others are the proxy's to look up.
  if (agentFor(new URL('https://example.com'))) return { ok: true, message: 'through a proxy' };
  try {
    // Only the name is resolved and no connection is made; a failure of whatever kind counts as no
    // internet.
    await lookup('example.com');
    return { ok: true };
  } catch {
    return { ok: false, message: 'No internet connection detected.' };
  }
}

/** The platform, and the AI service behind it as the platform sees it. */
async function checkServices(
  platform: PlatformClient,
  url: string,
): Promise<Pick<SystemHealth['checks'], 'backend_api' | 'gcp_api'>> {
  try {
    const reply = await platform.getDiagnostics();
    // A reply without a usable `gcp_api` reads as an empty object: the platform is then ok, but
    // the service is neither configured nor reachable, so not ok.
    const service = isJsonObject(reply) && isJsonObject(reply.gcp_api) ? reply.gcp_api : {};
    const configured = Boolean(service.configured);
    const reachable = Boolean(service.reachable);
    const message = textOf(service.message);
    return {
      backend_api: { ok: true, url },
      gcp_api: { ok: configured && reachable, configured, reachable, message },
    };
  } catch (error) {
    // Without a reply nothing is known of the service either, so both checks fail together.
    const message = (error as Error).message || 'Could not reach server';
    return {
      backend_api: { ok: false, message: sanitizeUserFacingMessage(message, { fallback: DEFAULT_SERVER }) },
      gcp_api: {
        ok: false,
        configured: false,
        reachable: false,
        message: 'AI service is not reachable from the server.',
      },
    };
  }
}

async function checkFolder(): Promise<SystemHealth['checks']['workspace_disk']> {
  const path = activeWorkspace();
  if (!path) return { ok: false, message: 'No workspace folder open' };
  try {
    // Throws where reading or writing is denied or the folder has gone, which the catch below
    // turns into a failed check that still names the path.
    await access(path, constants.R_OK | constants.W_OK);
    // A file that is written to try it would wake whatever watches the folder, and might be committed. Some drives count nothing.
    const { blocks, bavail: free } = await statfs(path);
    // With 1000 blocks and 0 free the disk is full; with 0 blocks and 0 free the drive gives no
    // count, and passes.
    return blocks && !free ? { ok: false, path, message: 'The disk is full' } : { ok: true, path };
  } catch (error) {
    return { ok: false, path, message: (error as Error).message || 'read/write denied' };
  }
}

const TOOL_LIMIT_MS = 9_000;

/** Asks a program for its version. */
export async function checkTool(program: string, question = '--version'): Promise<ToolCheck> {
  // The home folder, so that the answer does not hang on which folder is open.
  const options = { folder: homedir(), limitMs: TOOL_LIMIT_MS };
  const { code, failure, stdout, stderr } = await runProgram([program, question], options);
  // Output of "8.2" and then "more" gives "8.2"; a program that writes only to stderr leaves the
  // first line empty, which gives "installed".
  if (code === 0) return { ok: true, version: stdout.split('\n')[0]!.trim() || 'installed' };
  // Comes before the test for a null code, so that a missing program gets its own words even if it
  // has no exit code.
  if (failure?.code === 'ENOENT') return { ok: false, message: 'not found on this machine' };
  if (code === null) return { ok: false, message: failure?.message || 'Unavailable' };
  return { ok: false, message: stderr.trim() || stdout.trim() || `Exit ${code}` };
}
