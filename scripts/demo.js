/**
 * `npm run demo launch`: runs the project of a guided demo while one works on it. Its folder is `dist/demo-<slug>`;
 * what changes in `src/features/demos/projects` is there at once, and the server starts anew.
 */
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, watch } from 'node:fs';
import { join } from 'node:path';
import { slugs, writeProject } from './pack-demos.js';
import { root, say, stop } from './setup.js';

const slug = process.argv[2];
if (!slugs().includes(slug)) stop(`name one of these demos: ${slugs().join(', ')}`);
const folder = join(root, 'dist', `demo-${slug}`);
const options = { cwd: folder, stdio: 'inherit' };

writeProject(slug, folder);
const hasData = readdirSync(join(folder, 'data')).some((name) => name.endsWith('.json'));
if (!hasData && existsSync(join(folder, 'database', 'seed.js'))) {
  spawnSync(process.execPath, ['database/seed.js'], options);
}
let server;
function start() {
  server?.kill('SIGKILL');
  server = spawn(process.execPath, ['server.js'], options);
}
start();
for (const name of ['SIGINT', 'SIGTERM']) process.on(name, () => process.exit());
process.on('exit', () => server.kill('SIGKILL'));

watch(join(root, 'src', 'features', 'demos', 'projects'), { recursive: true }, () => {
  try {
    if (writeProject(slug, folder).some((path) => !path.startsWith('public/'))) start();
  } catch (error) {
    say(error.message);
  }
});
