/** The workbench as a page of the platform's own website, for whoever is signed in there by a cookie. */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { extname, join, normalize, sep } from 'node:path';
import { type Account, accountOf } from './accounts.ts';
import type { RecordedRequest } from './platform.ts';

/** As the build leaves it, seen from here as it was written and as it was built. */
const PAGE = ['../../dist/page', '../../page']
  .map((folder) => join(import.meta.dirname, folder))
  .find((folder) => existsSync(join(folder, 'web.html')));

const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
};

const COOKIE = 'platform_account';

export const sessionCookie = ({ email, name }: Account): string =>
  `${COOKIE}=${encodeURIComponent(JSON.stringify([email, name]))}; Path=/; HttpOnly; SameSite=Lax`;

function accountIn({ headers }: RecordedRequest): Account | undefined {
  const [, value] = new RegExp(`(?:^|; )${COOKIE}=([^;]*)`).exec(headers.cookie ?? '') ?? [];
  try {
    return value ? accountOf(...(JSON.parse(decodeURIComponent(value)) as [string, string])) : undefined;
  } catch {
    return undefined;
  }
}

export interface File {
  readonly type: string;
  readonly content: string | Buffer;
}

/** Nothing where the page has not been built, or has no such file. */
export function fileOfWebsite(request: RecordedRequest): File | undefined {
  if (!PAGE || request.method !== 'GET') return undefined;
  if (request.path === '')
    return { type: 'text/html; charset=utf-8', content: workbench(PAGE, accountIn(request)) };
  const file = normalize(join(PAGE, request.path));
  const isThere = file.startsWith(PAGE + sep) && statSync(file, { throwIfNoEntry: false })?.isFile();
  return isThere
    ? { type: TYPES[extname(file)] ?? 'application/octet-stream', content: readFileSync(file) }
    : undefined;
}

function workbench(folder: string, account: Account | undefined): string {
  const user = {
    authenticated: account !== undefined,
    auth: account && {
      userUuid: account.uuid,
      userName: account.name,
      userEmail: account.email,
      source: 'browser-sync',
    },
  };
  const script = `window.__KUV_WEB_USER__ = ${JSON.stringify(user).replaceAll('<', '\\u003c')};`;
  const head = `<head><meta name="csrf-token" content="local"><script>${script}</script>`;
  return readFileSync(join(folder, 'web.html'), 'utf8').replace('<head>', () => head);
}
