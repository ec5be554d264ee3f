/** The host's start-up, top to bottom: configuration, the page's server, the host itself, then the window. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { startPageServer } from './bridge/host/server.ts';
import { acceptPages } from './bridge/host/sockets.ts';
import { loadConfig, takeCredentials } from './features/config/host/config.ts';
import { findKuvIdeDeepLinkInArgv, readLink } from './features/links/links.ts';
import { DISPLAY_NAME } from './features/messages/messages.ts';
import { endPrograms } from './features/processes/host/life.ts';
import { watchProcessFailures } from './features/telemetry/host/reports.ts';
import { activeWorkspace, openWorkspace } from './features/workspace/host/active.ts';
import { openGiven, withWholePaths } from './features/workspace/host/given.ts';
import { openHost } from './host-services.ts';
import { userDataFolder } from './shell/folders.ts';
import { claimInstance } from './shell/instance.ts';
import { isClicked } from './shell/launch.ts';
import { registerLinks } from './shell/links.ts';

/** Asks the start command for the newest version. */
const RESTART = 86;
/** The argument with which a restart goes on in the folder that was open. */
const FOLDER = '--folder=';

const script = fileURLToPath(import.meta.url);
const appFolder = join(dirname(script), '..', '..');
const pages = join(appFolder, 'dist', 'page');
/** The start command of an installed copy, which outlives its versions (`scripts/quorvia.js`). */
const command = process.env.KUV_IDE_COMMAND;
// What stops the start is told in a sentence.
process.once('uncaughtException', stop);

// One application for each user: a later launch hands over what it was started with. The system starts one for a
// link, and that knows nothing of this one's environment.
const args = withWholePaths(process.argv.slice(2));
const instance = await claimInstance(userDataFolder(), args);
if (!instance) process.exit(0);

const { APP_URL } = process.env;
const config = await configure();
// A configuration file names it for this process alone: a project may read a variable of that name.
if (APP_URL === undefined) delete process.env.APP_URL;
const credentials = takeCredentials();
// Started from a terminal this would be a project, where systems look for programs too.
if (existsSync(homedir())) process.chdir(homedir());
const folder = userDataFolder();
const server = await startPageServer(pages, folder);
const host = openHost({
  config,
  credentials,
  folder,
  server,
  onEnd: () => void end(),
  onRestart() {
    const folder = activeWorkspace();
    process.send?.({ args: folder ? [FOLDER + folder] : [] });
    void end(RESTART);
  },
});
const { shell, telemetry } = host;
acceptPages(server, host.bridge);
const opened = shell.openWindow();
const { offerPrompt, takeToken } = await host.features;

// From here on nothing ends the application by mistake.
process.off('uncaughtException', stop);
watchProcessFailures(host.reports);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => void end());

instance.onLaunch((args) => {
  void shell.focusNewest();
  void openLink(args);
  openGiven(host.bridge, args);
  return shell.invitation();
});
void openLink(args);
openGiven(host.bridge, args);
void telemetry.startSession();
void opened.then(() => {
  // From here on the start command falls back to no other version.
  process.send?.({});
  const before = process.argv.find((argument) => argument.startsWith(FOLDER))?.slice(FOLDER.length) ?? '';
  if (existsSync(before)) openWorkspace(before);
  // After the start, which it would only hold up. Systems that do not allow it do without.
  registerLinks([process.execPath, command ?? script], command && `${command}.svg`).catch(() => {});
});

async function configure() {
  try {
    return loadConfig({ appFolder, commandFolder: command && dirname(command) });
  } catch (error) {
    const { cause } = error as Error;
    if (isClicked() && typeof cause === 'string') {
      instance?.release();
      // No other version knows more.
      process.send?.({});
      const { showWhyNot } = await import('./shell/no-start.ts');
      await showWhyNot(cause, pages).catch(() => {});
    }
    throw error;
  }
}

function stop(error: Error): never {
  console.error(`${DISPLAY_NAME} cannot start: ${error.message}`);
  if (typeof error.cause === 'string') console.error(error.cause);
  process.exit(1);
}

/** Follows the `kuv-ide:` link among a launch's arguments, once there is a window to ask in. */
async function openLink(args: readonly string[]): Promise<void> {
  const link = readLink(findKuvIdeDeepLinkInArgv(args));
  if (!link) return;
  await opened;
  await (link.action === 'corvel' ? offerPrompt(link.prompt) : takeToken(link.token, link.mark));
}

/** Windows, what the features started and the last word to the platform get a moment. */
async function end(code = 0): Promise<void> {
  instance?.release();
  await Promise.race([
    Promise.allSettled([shell.closeAll(), endPrograms(), telemetry.endSession('app_quit')]),
    sleep(2_000),
  ]);
  process.exit(code);
}
