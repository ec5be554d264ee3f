/** Starts the application from its sources, with the local platform where no other is named. */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, say } from './setup.js';

/** The local platform's port while it is free, so that an account signed in there stays the same. */
const PLATFORM_PORT = 4780;

/** Gives back the host's process once it has been started; the platform lives as long as this process. */
export async function startHost(args, options = {}) {
  const { withoutNpm } = await fromHost('src/environment.js');
  const env = withoutNpm(process.env);
  if (!namesPlatform(env)) env.KUV_IDE_APP_URL = await localPlatform();
  return spawn(process.execPath, ['--enable-source-maps', join(root, 'dist', 'src', 'host.js'), ...args], {
    cwd: root,
    env,
    stdio: 'inherit',
    ...options,
  });
}

/** A module of the host as it was built. */
const fromHost = (path) => import(pathToFileURL(join(root, 'dist', path)));

function namesPlatform(env) {
  if (env.KUV_IDE_APP_URL || env.APP_URL) return true;
  return ['ide.env', '.env.ide'].some((name) => {
    const file = join(root, name);
    return existsSync(file) && /^\s*(KUV_IDE_APP_URL|APP_URL)\s*=\s*\S/m.test(readFileSync(file, 'utf8'));
  });
}

let platform;
async function localPlatform() {
  if (!platform) {
    const { startPlatform } = await fromHost('dev/platform/platform.js');
    platform = await startPlatform({ port: PLATFORM_PORT }).catch(() => startPlatform({}));
    say(`no platform is named in the environment or in ide.env: using the local one at ${platform.url}`);
  }
  return platform.url;
}
