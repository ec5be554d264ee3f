/** The host's start-up, top to bottom: configuration, the page's server, the host itself, then the window. */
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { startPageServer } from './bridge/host/server.ts';
import { acceptPages } from './bridge/host/sockets.ts';
import { loadConfig, takeCredentials } from './features/config/host/config.ts';
import { findKuvIdeDeepLinkInArgv, readLink } from './features/links/links.ts';
import { DISPLAY_NAME } from './features/messages/messages.ts';
import { endPrograms } from './features/processes/host/life.ts';
import { watchProcessFailures } from './features/reports/host/reports.ts';
import { openHost } from './host-features.ts';
import { userDataFolder } from './shell/folders.ts';
import { claimInstance } from './shell/instance.ts';
import { registerLinks } from './shell/links.ts';

const script = fileURLToPath(import.meta.url);
const appFolder = join(dirname(script), '..', '..');
// What stops the start is told in one line.
process.once('uncaughtException', stop);

// One application for each user: a later launch hands over what it was started with. The system starts one for a
// link, and that knows nothing of this one's environment.
const instance = await claimInstance(userDataFolder(), process.argv.slice(2));
if (!instance) process.exit(0);

const { APP_URL } = process.env;
const config = loadConfig({ appFolder });
// A configuration file names it for this process alone: a project may read a variable of that name.
if (APP_URL === undefined) delete process.env.APP_URL;
const credentials = takeCredentials();
const folder = userDataFolder();
const server = await startPageServer(join(appFolder, 'dist', 'page'), folder);
const host = openHost({ config, credentials, folder, server, onEnd: end });
const { shell, telemetry } = host;
acceptPages(server, host.bridge);

// From here on nothing ends the application by mistake.
process.off('uncaughtException', stop);
watchProcessFailures(host.reports);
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
  await (link.action === 'corvel' ? host.offerPrompt(link.prompt) : host.takeToken(link.token, link.mark));
}

/** Windows, what the features started and the last word to the platform get a moment. */
async function end(): Promise<void> {
  instance?.release();
  await Promise.race([
    Promise.allSettled([shell.closeAll(), endPrograms(), telemetry.endSession('app_quit')]),
    sleep(2_000),
  ]);
  process.exit(0);
}
