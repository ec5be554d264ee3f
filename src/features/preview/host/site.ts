/**
 * The open folder as a website for one window, under a name that nobody else knows: a file address cannot be shown
 * inside the workbench. Nothing outside the folder is served, and nothing that holds secrets.
 */
import { statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dirname, join } from 'node:path';
import { isSensitiveEnvPath } from '../../prompt/paths.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';

export interface Site {
  readonly answer: (request: IncomingMessage, response: ServerResponse) => void;
  /** Whether a file in one of these folders, which the page on show has asked for, is not what it was. */
  hasChanged(folders: readonly string[]): boolean;
}

export function openSite(root: string): Site {
  /** What the page on show is made of, by path, as it was when it was asked for. */
  const asked = new Map<string, string>();

  return {
    async answer(request, response) {
      const [address = ''] = (request.url ?? '').split('?');
      const name = decode(address);
      if (name === undefined) return refuse(response);
      const file = join(root, name);
      const isFolder = statSync(file, { throwIfNoEntry: false })?.isDirectory() ?? false;
      if (isFolder && !address.endsWith('/')) {
        // The page's own links are relative to the folder.
        response.writeHead(302, { location: `${address.replace(/^\/+/, '/')}/` }).end();
        return;
      }
      const path = isFolder ? join(file, 'index.html') : file;
      if (beginsPage(request)) asked.clear();
      asked.set(path, stampOf(path));
      const served = servedFile(path);
      if (!served) return refuse(response);
      const { default: send } = await import('send');
      // Without the first a browser keeps what it has for a while; the second keeps this site's name from others.
      response.setHeader('cache-control', 'no-cache').setHeader('referrer-policy', 'same-origin');
      send(request, encodeURIComponent(served), { dotfiles: 'allow', index: false, cacheControl: false })
        .on('error', () => refuse(response))
        .pipe(response);
    },
    hasChanged: (folders) =>
      [...asked].some(([path, stamp]) => folders.includes(dirname(path)) && stampOf(path) !== stamp),
  };
}

function decode(address: string): string | undefined {
  try {
    const name = decodeURIComponent(address);
    return name.includes('\0') ? undefined : name;
  } catch {
    return undefined;
  }
}

/** Where the file really is; undefined for what is not there, or not for a page. */
function servedFile(path: string): string | undefined {
  try {
    const real = requireWorkspacePath(path, { byAgent: true });
    return holdsSecrets(path) || holdsSecrets(real) || !statSync(real).isFile() ? undefined : real;
  } catch {
    return undefined;
  }
}

/** Files whose name begins with a dot are settings of programs, many with a password. */
const holdsSecrets = (path: string): boolean =>
  isSensitiveEnvPath(path) || /[\\/]\.(git|ssh)[\\/]|[\\/]\.[^\\/]*$|\.(pem|key)$/i.test(path);

/** The person has gone to another page, or the workbench shows one; frames within a page begin none. */
function beginsPage({ headers }: IncomingMessage): boolean {
  const isPage = /^(iframe|document)$/.test(String(headers['sec-fetch-dest']));
  return isPage && (headers['sec-fetch-site'] !== 'same-origin' || headers['sec-fetch-user'] === '?1');
}

function stampOf(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.mtimeMs} ${found.size}` : '';
}

function refuse(response: ServerResponse): void {
  response.writeHead(404, { 'content-type': 'text/plain; charset=utf-8' });
  response.end('There is no such file in the open folder.');
}
