/**
 * The host's start-up, top to bottom: configuration, the page's server and bridge, what each feature
 * answers, then the window.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openBridge } from './bridge/host/bridge.ts';
import { startPageServer } from './bridge/host/server.ts';
import { loadConfig } from './features/config/host/config.ts';
import { registerHealth } from './features/health/host/health.ts';
import { createPlatformClient } from './features/platform/host/client.ts';
import { registerReports } from './features/reports/host/register.ts';
import { createReports, watchProcessFailures } from './features/reports/host/reports.ts';
import { createTelemetry } from './features/reports/host/telemetry.ts';
import { openUserData } from './features/userdata/host/userdata.ts';
import { registerFiles } from './features/workspace/host/files.ts';
import { registerWorkspace } from './features/workspace/host/workspace.ts';
import { userDataFolder } from './shell/folders.ts';
import type { Shell } from './shell/shell.ts';

const appFolder = join(dirname(fileURLToPath(import.meta.url)), '..', '..');
const config = loadConfig({ appFolder });
const userData = openUserData(userDataFolder());

const account = () => ({ userUuid: config.userUuid, userEmail: '' });
const platform = createPlatformClient({ config, account });
const reports = createReports({ config, platform });
watchProcessFailures(reports);
const telemetry = createTelemetry({ config, platform, userData, authSource: () => 'none' });

const server = await startPageServer(join(appFolder, 'dist', 'page'), userData.folder);
const bridge = openBridge(server, (error, scope) => console.error(scope, error));

/** Stands in until the host opens windows. */
const shell = {} as Shell;

registerFiles({ bridge, userData });
registerWorkspace({ bridge, userData, shell, telemetry });
registerReports({ bridge, reports });
registerHealth({ bridge, config, platform, userData });

void telemetry.startSession();

console.log(`Open ${server.oneTimeAddress()} in a browser on this machine. (${config.baseUrl})`);
bridge.onOpened(() => {});
