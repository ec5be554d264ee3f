/**
 * `npm run package`: an archive of the application for systems like this one, in `dist/package`, and the file that tells
 * installed copies of it. Put both into the folder that `KUV_IDE_AUTO_UPDATE_URL` names.
 *
 *     quorvia/quorvia              the command that starts it
 *     quorvia/versions/0.1.0/      the built application with the packages that its host needs
 */

import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join, relative } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from './build.js';
import { installPackages, root, say } from './setup.js';

const SETTINGS = 'ide.env';

/** Packs what is built. Gives back the archive's path. */
export async function makePackage({
  folder = join(root, 'dist', 'package'),
  about = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')),
} = {}) {
  const { version } = about;
  const top = join(folder, 'quorvia');
  const own = join(top, 'versions', version);
  rmSync(top, { recursive: true, force: true });
  mkdirSync(own, { recursive: true });

  cpSync(join(root, 'scripts', 'quorvia.js'), join(top, 'quorvia'));
  cpSync(join(root, 'src', 'public', 'logo.svg'), join(top, 'quorvia.svg'));
  // Windows would take a "node.exe" of the project in which somebody types `quorvia .` before any other.
  const line = '@for %%i in (node.exe) do @"%%~$PATH:i" "%~dp0quorvia" %*';
  if (process.platform === 'win32') writeFileSync(join(top, 'quorvia.cmd'), `${line}\r\n`);

  const copy = (path, filter = () => true) => {
    const from = join(root, path);
    if (existsSync(from))
      cpSync(from, join(own, path), { recursive: true, filter: (file) => filter(relative(from, file)) });
  };
  // All that was built, but for the local platform, earlier packages and what only a build needs.
  const built = readdirSync(join(root, 'dist')).filter((name) => !/^(\..*|dev|package)$/.test(name));
  for (const name of built) copy(join('dist', name), (file) => !/\.map$|^web\.html$/.test(file));
  copy('mcp');
  copy(SETTINGS);
  writeFileSync(join(own, 'package.json'), JSON.stringify(about, null, 2));
  for (const path of productionPackages()) copy(path, (file) => !/^node_modules($|[\\/])|\.map$/.test(file));

  const name = `quorvia-${version}-${process.platform}-${process.arch}.tar.gz`;
  const archive = join(folder, name);
  const { create } = await import('tar');
  await create({ file: archive, cwd: folder, gzip: true, portable: true }, ['quorvia']);
  rmSync(top, { recursive: true });
  writeFeed(folder, name, version);
  return archive;
}

/** What the host needs of `node_modules`; each package stands in the lock file by its path. */
function productionPackages() {
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  return Object.entries(packages).flatMap(([path, { dev }]) => (path && !dev ? [path] : []));
}

/** Who wants early versions also gets the final ones. */
function writeFeed(folder, file, version) {
  const path = join(folder, file);
  const sha256 = createHash('sha256').update(readFileSync(path)).digest('hex');
  const release = JSON.stringify({ version, file, size: statSync(path).size, sha256 }, null, 2);
  for (const channel of version.includes('-') ? ['beta'] : ['latest', 'beta']) {
    writeFileSync(join(folder, `${channel}-${process.platform}-${process.arch}.json`), `${release}\n`);
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  installPackages();
  build();
  say('packing …');
  const archive = await makePackage();
  say(`${archive} (${Math.round(statSync(archive).size / 2 ** 20)} MB)`);
  if (!existsSync(join(root, SETTINGS))) {
    say(
      `there is no ${SETTINGS} here: whoever installs it puts one with KUV_IDE_APP_URL beside the command.`,
    );
  }
}
