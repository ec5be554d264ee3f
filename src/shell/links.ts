/** Makes this application the one that the system opens `kuv-ide:` links with, and an installed copy known in its menu. */
import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { readText } from '../real-path.ts';
import { programPath } from '../search-path.ts';
import { configFolder, dataFolder } from './folders.ts';

const SCHEME = 'kuv-ide';
const run = promisify(execFile);

/**
 * `command` starts the application; the link follows it. With an `icon` it also stands in the menu of a Linux desktop.
 * Fails where the system does not allow it.
 */
export async function registerLinks(command: readonly string[], icon?: string): Promise<void> {
  if (process.platform === 'linux') await registerOnLinux(command, icon);
  else if (process.platform === 'win32') await registerOnWindows(command);
  // macOS reads the schemes of an application from its bundle and has no other way.
}

async function registerOnLinux(command: readonly string[], icon: string | undefined): Promise<void> {
  const folder = join(dataFolder(), 'applications');
  const name = icon ? 'quorvia.desktop' : 'quorvia-links.desktop';
  const file = join(folder, name);
  const place = icon
    ? [
        'Comment=Write code with an agent',
        `Icon=${escaped(icon)}`,
        'Categories=Development;IDE;',
        `TryExec=${escaped(command.at(-1)!)}`,
      ]
    : ['NoDisplay=true'];
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Quorvia',
    `Exec=${command.map(quoted).join(' ')} %u`,
    `MimeType=x-scheme-handler/${SCHEME};`,
    'StartupWMClass=quorvia',
    ...place,
    '',
  ].join('\n');
  // Another copy, which may have gone since, takes the links over when it starts.
  const isChosen = readText(join(configFolder(), 'mimeapps.list')).includes(`/${SCHEME}=${name}`);
  if (isChosen && readText(file) === entry) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, entry);
  await run(programPath('xdg-mime'), ['default', name, `x-scheme-handler/${SCHEME}`]);
}

const escaped = (value: string) => value.replaceAll('\\', '\\\\');

/** Desktop entries have two rounds of escaping: the value's own, then the command line's. */
function quoted(argument: string): string {
  return `"${escaped(argument.replace(/["`$\\]/g, '\\$&')).replaceAll('%', '%%')}"`;
}

async function registerOnWindows(command: readonly string[]): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${SCHEME}`;
  const add = (path: string, ...value: string[]) =>
    run(programPath('reg'), ['add', path, ...value, '/f'], { windowsHide: true });
  await add(key, '/ve', '/d', 'URL:Quorvia');
  await add(key, '/v', 'URL Protocol', '/d', '');
  await add(
    `${key}\\shell\\open\\command`,
    '/ve',
    '/d',
    [...command, '%1'].map((part) => `"${part}"`).join(' '),
  );
}
