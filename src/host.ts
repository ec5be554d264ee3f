/**
 * The host's start-up, top to bottom: configuration, the page's server and bridge, what each feature
 * answers, then the window.
 */
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openBridge } from './bridge/host/bridge.ts';
import { startPageServer } from './bridge/host/server.ts';
import { loadConfig } from './features/config/host/config.ts';
import { openUserData } from './features/userdata/host/userdata.ts';
import { registerFiles } from './features/workspace/host/files.ts';
import { userDataFolder } from './shell/folders.ts';

const appFolder = join(dirname(fileURLToPath(import.meta.url)), '..', '..');
const config = loadConfig({ appFolder });
const userData = openUserData(userDataFolder());

const server = await startPageServer(join(appFolder, 'dist', 'page'), userData.folder);
const bridge = openBridge(server, (error, scope) => console.error(scope, error));

registerFiles({ bridge, userData });

console.log(`Open ${server.oneTimeAddress()} in a browser on this machine. (${config.baseUrl})`);
bridge.onOpened(() => {});
