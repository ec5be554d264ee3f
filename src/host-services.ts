/**
 * What all features of the host stand on. It loads none of them itself, so that the browser engine starts first, and knows
 * neither sockets nor the process, so that tests run the same host inside their own.
 */
import { openBridge } from './bridge/host/bridge.ts';
import type { PageServer } from './bridge/host/server.ts';
import { loadAccount } from './features/account/host/account.ts';
import type { Config } from './features/config/host/config.ts';
import { createPlatformClient } from './features/platform/host/client.ts';
import { openSettingsFile } from './features/preferences/host/settings-file.ts';
import { scrubText } from './features/secrets/texts.ts';
import { createReports } from './features/telemetry/host/reports.ts';
import { createTelemetry } from './features/telemetry/host/telemetry.ts';
import { openUserData } from './features/userdata/host/userdata.ts';
import { openShell } from './shell/desktop.ts';

export interface HostOptions {
  readonly config: Config;
  /** Credentials that came with the environment, by their key in the secure store. */
  readonly credentials: ReadonlyMap<string, string>;
  /** The application's own folder. */
  readonly folder: string;
  readonly server: PageServer;
  /** The last window has closed. */
  onEnd(): void;
  /** Ends like that, and starts the newest version. */
  onRestart?(): void;
}

/** Shows the splash at once; `shell.openWindow` then opens the workbench in its place. */
export function openHost({ config, credentials, folder, server, onEnd, onRestart = onEnd }: HostOptions) {
  const userData = openUserData(folder);
  const settings = openSettingsFile(userData);
  const account = loadAccount(settings, config.userUuid);

  const platform = createPlatformClient({ config, account: account.identity });
  const reports = createReports({ config, platform, scrubText });
  const telemetry = createTelemetry({ config, platform, settings, authSource: account.source });

  const bridge = openBridge((error, scope) => console.error(scope, error));
  const shell = openShell({
    server,
    bridge,
    userData: folder,
    config: config.windows,
    onFailure: reports.reportMessage,
    onEnd,
  });

  const services = {
    bridge,
    shell,
    server,
    config,
    platform,
    userData,
    settings,
    account,
    reports,
    telemetry,
  };
  /** While the engine starts. What a page asks of them before waits. */
  async function loadFeatures() {
    const { registerFirstFeatures } = await import('./first-features.ts');
    const { policy, takeToken } = registerFirstFeatures(services);
    const { registerFeatures } = await import('./host-features.ts');
    const offerPrompt = registerFeatures({ ...services, policy, credentials, restart: onRestart });
    return { takeToken, offerPrompt };
  }
  const features = loadFeatures();
  bridge.awaitMore(features);

  return { bridge, shell, reports, telemetry, features };
}
