/** `npm start`: installs what is missing, builds what is stale and opens the workbench. */
import { startHost } from './app.js';
import { build } from './build.js';
import { installBrowser, installPackages } from './setup.js';

installPackages();
installBrowser();
build();
const host = await startHost(process.argv.slice(2));
for (const name of ['SIGINT', 'SIGTERM']) process.on(name, () => host.kill(name));
host.on('exit', (code, name) => process.exit(code ?? (name === 'SIGINT' ? 130 : 1)));
