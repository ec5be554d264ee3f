/**
 * What the host is made of: its services, and what each feature answers. It knows neither sockets nor the
 * process, so that tests run the same host inside their own.
 */
import { openBridge } from './bridge/host/bridge.ts';
import type { PageServer } from './bridge/host/server.ts';
import { loadAccount } from './features/account/host/account.ts';
import { registerAccount } from './features/account/host/register.ts';
import { registerChatTabs } from './features/chat/host/chat-tabs.ts';
import type { Config } from './features/config/host/config.ts';
import { registerDrafts } from './features/editor/host/drafts.ts';
import { registerOpenTabs } from './features/editor/host/open-tabs.ts';
import { registerHandoff } from './features/handoff/host/handoff.ts';
import { createPlatformClient } from './features/platform/host/client.ts';
import { openSettingsFile, registerSettings } from './features/preferences/host/settings-file.ts';
import { createPolicy } from './features/preview/host/blocked-addresses.ts';
import { registerPreview } from './features/preview/host/register.ts';
import { registerRetrieval } from './features/retrieval/host/register.ts';
import { openSecrets, registerSecrets } from './features/secrets/host/secrets.ts';
import { scrubText } from './features/secrets/texts.ts';
import { createReports } from './features/telemetry/host/reports.ts';
import { createTelemetry } from './features/telemetry/host/telemetry.ts';
import { openUserData } from './features/userdata/host/userdata.ts';
import { registerFiles } from './features/workspace/host/file-handlers.ts';
import { registerWorkspace } from './features/workspace/host/workspace.ts';
import { openShell } from './shell/desktop.ts';
import { registerShell } from './shell/register.ts';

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

  const previews = createPolicy(config.backendOrigin, settings);
  registerShell({
    bridge,
    shell,
    docs: config.endpoints.docs,
    mayShow: (address) => !previews.shouldBlockLivePreviewUrl(address),
  });
  registerSettings({ bridge, settings, clean: previews.sanitizeLivePreviewSettings });
  const secrets = openSecrets(userData, shell.keychain);
  registerSecrets({ bridge, secrets, keychain: shell.keychain, fromEnvironment: credentials });
  const takeToken = registerAccount({ bridge, shell, config, platform, telemetry, settings, account });
  const offerPrompt = registerHandoff({ bridge, shell });
  registerFiles({ bridge });
  registerWorkspace({ bridge, userData, shell, telemetry });
  const unsavedTest = registerDrafts({ bridge, userData });
  registerOpenTabs({ bridge, userData });
  registerChatTabs({ bridge, userData });
  registerRetrieval({ bridge, config, platform, userData, account });
  registerPreview({ bridge, shell, server, userData, policy: previews, devServerUrl: config.devServerUrl });

  const more = { bridge, shell, server, config, platform, userData, settings, secrets, reports, telemetry };
  // While the engine starts. What a page asks of them before waits.
  const isWhole = import('./later-features.ts').then(({ registerLaterFeatures }) =>
    registerLaterFeatures({ ...more, unsavedTest, restart: onRestart }),
  );
  bridge.awaitMore(isWhole);

  return { bridge, shell, reports, telemetry, takeToken, offerPrompt, isWhole };
}
