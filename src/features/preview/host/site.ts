/**
 * The open folder as a website for one window, under a name that nobody can guess: a file address cannot be shown
 * inside the workbench. Nothing outside the folder is served, and nothing that holds secrets.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { dirname, extname, join } from 'node:path';
import { isFile, isFolder, targetAt } from '../../../real-path.ts';
import { isSecretFile } from '../../secrets/files.ts';
import { EMAIL_MARK, redactionsIn, scrubText } from '../../secrets/texts.ts';
import { decodeBytes, decodeText, isOlder, wideLetters } from '../../workspace/host/encoding.ts';
import { requireWorkspacePath } from '../../workspace/host/guard.ts';
import { isForMany } from '../../workspace/host/projects.ts';
import { readBytes } from '../../workspace/host/reading.ts';
import { SITE_FOLDERS } from './page-files.ts';

export interface Site {
  readonly answer: (request: IncomingMessage, response: ServerResponse) => void;
  /** The person has opened a page, or a text with pictures. */
  begin(): void;
  /** What is no longer as the page on show has got it, in one of these folders: a part of the page, or only data that it reads. */
  changeIn(folders: readonly string[]): 'part' | 'data' | undefined;
}

export function openSite(root: string): Site {
  const isMixed = isForMany(root);
  /** Where others' files lie beside a page: what it has asked for in vain. */
  const missed = new Set<string>();
  /** What the page on show is made of, by path, as it was when it was asked for. */
  const asked = new Map<string, { readonly stamp: string; readonly kind: 'part' | 'data' }>();
  /** Where the addresses of the site on show begin: for one in `dist` there, and not at the folder around it. */
  let base = root;

  return {
    async answer(request, response) {
      // A page may have told the name of its site: no other one reads anything there. Pictures stand in Markdown, too.
      if (request.headers['sec-fetch-dest'] !== 'image') {
        response.setHeader('cross-origin-resource-policy', 'same-origin');
      }
      const [address = ''] = (request.url ?? '').split('?');
      const name = decode(address);
      if (name === undefined || OF_PROGRAMS.test(name) || missed.size > MOST_MISSED) return refuse(response);
      // It would go on answering in the place of the files, long after whoever has written it was undone.
      if (request.headers['service-worker']) return refuse(response);
      if (isOpenedByWorkbench(request)) {
        const [, first = ''] = name.split('/');
        base = SITE_FOLDERS.includes(first) ? join(root, first) : root;
      }
      const places = [base, root].map((folder) => join(folder, name));
      if (!address.endsWith('/') && !places.some(isFile) && places.some(isFolder)) {
        // The page's own links are relative to the folder.
        response.writeHead(302, { location: `${address.replace(/^\/+/, '/')}/` }).end();
        return;
      }
      const paths = address.endsWith('/') ? places.map((place) => join(place, 'index.html')) : places;
      if (isOpenedByWorkbench(request) || isFollowedLink(request)) asked.clear();
      const kind = request.headers['sec-fetch-dest'] === 'empty' ? 'data' : 'part';
      for (const path of paths) asked.set(path, { stamp: stampOf(path), kind });
      const served = servedFile(paths.find(isFile));
      if (!served || (isMixed && (!PARTS.test(served) || WHERE_PROGRAMS_WRITE.test(served)))) {
        if (isMixed) missed.add(name);
        return refuse(response);
      }
      const safe = withoutSecrets(served);
      if (safe !== undefined) {
        response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-cache' });
        response.end(safe, 'latin1');
        return;
      }
      const { default: send } = await import('send');
      // Else a browser keeps what it has for a while.
      response.setHeader('cache-control', 'no-cache');
      const type = typeOfOld(served);
      if (type) response.setHeader('content-type', type);
      send(request, encodeURIComponent(served), { dotfiles: 'allow', index: false, cacheControl: false })
        .on('error', ({ status }) => (response.headersSent ? response.destroy() : refuse(response, status)))
        .pipe(response);
    },
    begin: () => missed.clear(),
    changeIn(folders) {
      const changed = [...asked].filter(
        ([path, { stamp }]) => folders.includes(dirname(path)) && stampOf(path) !== stamp,
      );
      return changed.find(([, { kind }]) => kind === 'part')?.[1].kind ?? changed[0]?.[1].kind;
    },
  };
}

function decode(address: string): string | undefined {
  try {
    const name = decodeURIComponent(address);
    return /\0|(^|[\\/])\.\.([\\/]|$)/.test(name) ? undefined : name;
  } catch {
    return undefined;
  }
}

/** Where the file really is; undefined for what is not there, or not for a page. */
function servedFile(path: string | undefined): string | undefined {
  if (path === undefined) return undefined;
  try {
    const real = requireWorkspacePath(path, { byAgent: true });
    return isForNoPage(path) || isForNoPage(real) ? undefined : real;
  } catch {
    return undefined;
  }
}

/** What begins with a dot are settings of programs, many with a password. */
const OF_PROGRAMS = /[\\/]\.(?!well-known[\\/])/i;

/** Links may lead there, too. The open folder itself may lie in one with a dot. */
const isForNoPage = (path: string): boolean =>
  isSecretFile(path) || /[\\/]\.git[\\/]|[\\/]\.[^\\/]*$/i.test(path);

/** What pages are made of. The keys in it are for whoever visits them. */
const OF_PAGES = /\.(?:html?|css|[cm]?js|svg|vtt|webmanifest)$/i;
/** A program for Node.js: no page can load one. */
const OF_SERVER = /^(?:(?:const|let|var) [^\n]*\brequire\(|module\.exports\b)/m;
/** In data they have such names; what a server signs in with has others. */
const KEY_OF_PAGE = /(?:api_?key|app_?id|public\w*|anon\w*|map\w*)"\s*:\s*"$/i;
/** What is longer is data, in bytes. */
const LONG = 4_000_000;

/**
 * A text with marks in the place of its secrets, a character for each byte; undefined where it holds none. The settings of
 * a server lie beside its pages, and a page may send on whatever it can load. E-mail addresses are none: a
 * page may show those of a club's members.
 */
function withoutSecrets(path: string): string | undefined {
  const bytes = readBytes(path, LONG);
  if (!bytes || bytes.length === LONG) return undefined;
  // Programs of Windows write their settings in UTF-16, too.
  const text = (wideLetters(bytes) ? Buffer.from(decodeText(bytes) ?? '') : bytes).toString('latin1');
  if (text.includes('\0')) return undefined;
  if (OF_PAGES.test(path) && !(/js$/i.test(path) && OF_SERVER.test(text))) return undefined;
  const isForPages = ({ start, mark }: { start: number; mark: string }) =>
    mark === EMAIL_MARK || KEY_OF_PAGE.test(text.slice(Math.max(0, start - 40), start));
  return redactionsIn(text).every(isForPages) ? undefined : scrubText(text);
}

/**
 * All that a page gets where any of a person's files may lie beside it, as in the folder for downloads: it may name them, and
 * send on what they say.
 */
const PARTS =
  /\.(?:html?|css|[cm]?js|json|svg|png|jpe?g|gif|webp|avif|ico|woff2?|[ot]tf|mp[34]|og[gv]|webm)$/i;

/** In a home folder: settings with keys, at places that are the same for everybody. */
const WHERE_PROGRAMS_WRITE = /[\\/](?:AppData|Library|snap)[\\/]/;

/** A page knows its parts. One that tries name after name looks for photos, screenshots and exports of the person's. */
const MOST_MISSED = 100;

const TYPES = new Map([
  ['.html', 'text/html'],
  ['.htm', 'text/html'],
  ['.css', 'text/css'],
  ['.js', 'text/javascript'],
]);

/** The type of a page, or a part of one, that is no UTF-8: which letters it has, it says itself. */
function typeOfOld(path: string): string | undefined {
  const type = TYPES.get(extname(path).toLowerCase());
  const bytes = type && readBytes(path, LONG);
  const encoding = bytes && bytes.length < LONG && decodeBytes(bytes)?.encoding;
  return encoding && isOlder(encoding) ? type : undefined;
}

const isPage = ({ headers }: IncomingMessage) =>
  /^(iframe|document)$/.test(String(headers['sec-fetch-dest']));
const isOpenedByWorkbench = (request: IncomingMessage) =>
  isPage(request) && request.headers['sec-fetch-site'] !== 'same-origin';
/** Frames within a page load without the person's doing. */
const isFollowedLink = (request: IncomingMessage) =>
  isPage(request) && request.headers['sec-fetch-user'] === '?1';

function stampOf(path: string): string {
  const found = targetAt(path);
  return found ? `${found.mtimeMs} ${found.size}` : '';
}

function refuse(response: ServerResponse, status = 404): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
  response.end('There is no such file in the open folder.');
}
