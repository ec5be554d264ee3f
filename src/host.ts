/**
 * The host's start-up, top to bottom: configuration, the page's server and bridge, what each feature
 * answers, then the window.
 */
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { openBridge } from './bridge/host/bridge.ts';
import { startPageServer } from './bridge/host/server.ts';
import { loadAccount } from './features/account/host/account.ts';
import { registerAccount } from './features/account/host/register.ts';
import { registerAgent } from './features/agent/host/register.ts';
import { loadConfig, takeCredentials } from './features/config/host/config.ts';
import { registerDrafts } from './features/editor/host/drafts.ts';
import { registerHandoff } from './features/handoff/host/handoff.ts';
import { registerHealth } from './features/health/host/health.ts';
import { registerExternalPages } from './features/links/host/register.ts';
import { findKuvIdeDeepLinkInArgv, readLink } from './features/links/links.ts';
import { DISPLAY_NAME } from './features/messages/messages.ts';
import { createPlatformClient } from './features/platform/host/client.ts';
import { registerImport } from './features/preferences/host/import.ts';
import { openSettingsFile, registerSettings } from './features/preferences/host/settings-file.ts';
import { registerReports } from './features/reports/host/register.ts';
import { createReports, watchProcessFailures } from './features/reports/host/reports.ts';
import { createTelemetry } from './features/reports/host/telemetry.ts';
import { openSecrets, registerSecrets } from './features/secrets/host/secrets.ts';
import { registerTerminals } from './features/terminal/host/shells.ts';
import { openUserData } from './features/userdata/host/userdata.ts';
import { registerFiles } from './features/workspace/host/file-handlers.ts';
import { registerWorkspace } from './features/workspace/host/workspace.ts';
import { openShell } from './shell/desktop.ts';
import { userDataFolder } from './shell/folders.ts';
import { claimInstance } from './shell/instance.ts';
import { registerLinks } from './shell/links.ts';
import { registerShell } from './shell/register.ts';

const script = fileURLToPath(import.meta.url);
const appFolder = join(dirname(script), '..', '..');
// What stops the start is told in one line.
process.once('uncaughtException', stop);

// One application for each user: a later launch hands over what it was started with. The system starts one for a
// link, and that knows nothing of this one's environment.
const instance = await claimInstance(userDataFolder(), process.argv.slice(2));
if (!instance) process.exit(0);

const config = loadConfig({ appFolder });
const credentials = takeCredentials();

const userData = openUserData(userDataFolder());
const settings = openSettingsFile(userData);
const account = loadAccount(settings, config.userUuid);

const platform = createPlatformClient({ config, account: account.identity });
const reports = createReports({ config, platform });
const telemetry = createTelemetry({ config, platform, settings, authSource: account.source });

const server = await startPageServer(join(appFolder, 'dist', 'page'), userData.folder);
const bridge = openBridge(server, (error, scope) => console.error(scope, error));

const shell = openShell({
  server,
  bridge,
  userData: userData.folder,
  config: config.windows,
  onFailure: reports.reportMessage,
  onEnd: end,
});

registerShell({ bridge, shell, docs: config.endpoints.docs });
registerSettings({ bridge, settings });
registerImport({ bridge, shell, appData: config.system.appData });
const secrets = openSecrets(userData, shell.keychain);
registerSecrets({ bridge, secrets, keychain: shell.keychain, fromEnvironment: credentials });
const takeToken = registerAccount({ bridge, shell, config, platform, telemetry, settings, account });
const offerPrompt = registerHandoff({ bridge, shell });
registerExternalPages({ bridge, shell, endpoints: config.endpoints });
registerFiles({ bridge, userData });
registerWorkspace({ bridge, userData, shell, telemetry });
registerDrafts({ bridge, userData });
registerAgent({ bridge, config, platform, reports, telemetry });
registerTerminals({ bridge });
registerReports({ bridge, reports });
registerHealth({ bridge, config, platform, settings });

// From here on nothing ends the application by mistake.
process.off('uncaughtException', stop);
watchProcessFailures(reports);
process.on('SIGINT', end).on('SIGTERM', end).on('SIGHUP', end);

const opened = shell.openWindow();
instance.onLaunch((args) => {
  void shell.focusNewest();
  void openLink(args);
  return shell.invitation();
});
void openLink(process.argv.slice(2));
void telemetry.startSession();
// After the start, which it would only hold up. Systems that do not allow it do without.
void opened.then(() => registerLinks([process.execPath, script])).catch(() => {});

function stop(error: Error): never {
  console.error(`${DISPLAY_NAME} cannot start: ${error.message}`);
  process.exit(1);
}

/** Follows the `kuv-ide:` link among a launch's arguments, once there is a window to ask in. */
async function openLink(args: readonly string[]): Promise<void> {
  const link = readLink(findKuvIdeDeepLinkInArgv(args));
  if (!link) return;
  await opened;
  await (link.action === 'corvel' ? offerPrompt(link.prompt) : takeToken(link.token));
}

/** What the features started ends with the process; windows and the last word to the platform get a moment. */
async function end(): Promise<void> {
  instance?.release();
  await Promise.race([
    Promise.allSettled([shell.closeAll(), telemetry.endSession('app_quit')]),
    sleep(2_000),
  ]);
  process.exit(0);
}
