/**
 * The host's web server, on the loopback address alone: it serves the workbench's page to anyone on this machine, and
 * the bridge to the page that holds the key. The key comes with the page that a one-time address opens, which keeps it
 * in its storage: that belongs to this origin, while a cookie would go to every port of the machine.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream, existsSync, readFileSync, statSync } from 'node:fs';
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerResponse,
} from 'node:http';
import type { Socket } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';
import { type Duplex, pipeline, Readable } from 'node:stream';
import { piecesOf } from '../pieces.ts';

/** The name under which a desktop window knows the server: an address that outlives the port. */
export const WORKBENCH_HOST = 'workbench.localhost';
/** The splash has a name of its own: until a window's first page says its title, the system shows this. */
export const SPLASH_HOST = 'quorvia';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
};

const HEADERS = {
  'content-security-policy': [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "worker-src 'self' blob:",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' data:",
    "img-src 'self' data: blob: http: https:",
    "media-src 'self' data: blob:",
    "connect-src 'self' ws: blob: data:",
    'frame-src http: https: data: blob: mailto: tel:',
    "frame-ancestors 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; '),
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
  // Else the engine looks for a link's server as soon as the pointer is over it, whatever its name tells.
  'x-dns-prefetch-control': 'off',
};

type SocketTaker = (request: IncomingMessage, socket: Duplex, head: Buffer) => void;

export interface PageServer {
  readonly port: number;
  /** A path that opens the workbench once, in whatever browser asks for it. */
  oneTimePath(): string;
  /** A place for one text at a time, which a page fetches. Gives back its path, which nobody can guess. */
  openShelf(): { offer(text: string): string; close(): void };
  /** Takes the sockets of pages that hold the key. */
  onSocket(take: SocketTaker): void;
  /**
   * Another website on the same port, known only by a name that nobody can guess; a feature answers for it. Under a name of
   * its own from `siteName` it finds again what its pages have kept in the browser, unless another one has that now.
   */
  openSite(answer: RequestListener, name?: string): { readonly origin: string; close(): void };
  close(): void;
}

export async function startPageServer(pageFolder: string, userData: string): Promise<PageServer> {
  const key = randomBytes(24).toString('base64url');
  const oneTimePaths = new Set<string>();
  /** By path. */
  const shelves = new Map<string, string>();
  const sites = new Map<string, RequestListener>();
  let takeSocket: SocketTaker = (_, socket) => socket.destroy();

  const server = createServer((request, response) => {
    const site = sites.get((request.headers.host ?? '').replace('.:', ':'));
    if (site) return site(request, response);
    response.setHeader('cross-origin-resource-policy', 'same-origin');
    const path = pathOf(request);
    if (request.headers.host === SPLASH_HOST) sendFile(pageFolder, '/splash.html', response);
    else if (!isOwnHost(request.headers.host, port)) refuse(response, 421);
    else if (path === undefined) refuse(response, 400);
    else if (oneTimePaths.has(path) && !isOfOthers(request.socket) && oneTimePaths.delete(path))
      sendKey(join(pageFolder, 'index.html'), key, response);
    else if (path.startsWith(ONE_TIME) || isSentByOthers(request)) refuse(response, 403);
    else if (shelves.has(path)) sendText(shelves.get(path)!, response);
    else sendFile(pageFolder, path === '/' ? '/index.html' : path, response);
  });
  const port = await listen(server, preferredPort(userData));

  server.on('upgrade', (request, socket, head) => {
    // Until somebody takes the socket, nobody else hears that it broke.
    socket.on('error', () => socket.destroy());
    const { host, origin, 'sec-websocket-protocol': given = '' } = request.headers;
    if (isOwnHost(host, port) && origin === `http://${host}` && isSame(given, key)) {
      takeSocket(request, socket, head);
    } else socket.destroy();
  });

  return {
    port,
    oneTimePath() {
      const path = ONE_TIME + randomBytes(18).toString('base64url');
      oneTimePaths.add(path);
      return path;
    },
    openShelf() {
      const path = `/text/${randomBytes(18).toString('base64url')}`;
      return {
        offer(text) {
          shelves.set(path, text);
          return path;
        },
        close: () => void shelves.delete(path),
      };
    },
    onSocket: (take) => {
      takeSocket = take;
    },
    openSite(answer, name = siteName()) {
      const hostOf = (own: string) => `${own}.localhost:${port}`;
      const host = hostOf(sites.has(hostOf(name)) ? siteName() : name);
      sites.set(host, answer);
      return { origin: `http://${host}`, close: () => void sites.delete(host) };
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

export const siteName = (): string => randomBytes(18).toString('hex');

const ONE_TIME = '/open/';

/** Undefined for what is no path: a request may hold anything. */
function pathOf({ url = '' }: IncomingMessage): string | undefined {
  try {
    const [path = ''] = url.split(/[?#]/);
    return /^\/(?!\/)[^\0]*$/.test(decodeURIComponent(path)) ? decodeURIComponent(path) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Whether another person on this machine asks. The system's browser gets a one-time address in its command line, and on Linux
 * everybody can read those.
 */
function isOfOthers({ remotePort = 0, localPort = 0 }: Socket): boolean {
  if (process.platform !== 'linux') return false;
  const [from, to] = [remotePort, localPort].map(
    (port) => `:${port.toString(16).toUpperCase().padStart(4, '0')}`,
  );
  const rows = ['/proc/net/tcp', '/proc/net/tcp6']
    .filter((list) => existsSync(list))
    .flatMap((list) => readFileSync(list, 'utf8').split('\n'))
    .map((row) => row.trim().split(/\s+/));
  const owner = rows.find(([, own = '', other = '']) => own.endsWith(from!) && other.endsWith(to!))?.[7];
  // What is on no list comes from outside of this system, as from the one that has it in a window.
  return owner !== undefined && ![0, process.getuid?.()].includes(Number(owner));
}

/** Another website has opened the workbench, and could have the person press there what they do not expect. */
const isSentByOthers = ({ headers }: IncomingMessage) =>
  /^(cross|same)-site$/.test(String(headers['sec-fetch-site']));

/** The same port at each start where it is free: a browser keeps the page's storage by address. */
function preferredPort(userData: string): number {
  return 20_000 + (createHash('sha256').update(userData).digest().readUInt16BE(0) % 12_000);
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (port === 0 || (error.code !== 'EADDRINUSE' && error.code !== 'EACCES')) return reject(error);
      listen(server, 0).then(resolve, reject);
    });
    server.listen(port, '127.0.0.1', () => {
      server.removeAllListeners('error');
      resolve((server.address() as { port: number }).port);
    });
  });
}

function isOwnHost(host: string | undefined, port: number): boolean {
  return host === WORKBENCH_HOST || host === `127.0.0.1:${port}` || host === `localhost:${port}`;
}

function isSame(given: string, key: string): boolean {
  const [one, other] = [Buffer.from(given), Buffer.from(key)];
  return one.length === other.length && timingSafeEqual(one, other);
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
  response.end('This address belongs to a running workbench. Start Quorvia to open it.');
}

function sendKey(page: string, key: string, response: ServerResponse): void {
  response.writeHead(200, { ...HEADERS, 'content-type': TYPES['.html'], 'cache-control': 'no-store' });
  response.end(
    readFileSync(page, 'utf8').replace('<head>', `<head><meta name="workbench-key" content="${key}">`),
  );
}

/** In pieces: other requests go on meanwhile. */
function sendText(text: string, response: ServerResponse): void {
  response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' });
  pipeline(Readable.from(piecesOf(text)), response, () => {});
}

function sendFile(folder: string, path: string, response: ServerResponse): void {
  const file = normalize(join(folder, path));
  const found = file.startsWith(folder + sep) ? statSync(file, { throwIfNoEntry: false }) : undefined;
  if (!found?.isFile()) return refuse(response, 404);
  response.writeHead(200, {
    ...HEADERS,
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': found.size,
    // Built files carry their content's hash in their name; the page itself is asked for each time.
    'cache-control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
  });
  // Either end may break off.
  pipeline(createReadStream(file), response, () => {});
}
