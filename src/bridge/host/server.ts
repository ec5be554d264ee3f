/**
 * The host's web server: it serves the workbench page and the bridge's socket, on the loopback address
 * alone. A page proves itself with a random key that it holds as a cookie; what comes without the key, or
 * from a page of another origin, gets nothing.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream, statSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { extname, join, normalize, sep } from 'node:path';
import type { Duplex } from 'node:stream';

/** The name under which a desktop window knows the server: an address that outlives the port. */
export const WORKBENCH_HOST = 'workbench.localhost';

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

const POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self' data:",
  "img-src 'self' data: blob: http: https:",
  "media-src 'self' data: blob:",
  "connect-src 'self' ws: blob: data:",
  'frame-src http: https: data: blob:',
  "frame-ancestors 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

type Answerer = (request: IncomingMessage, response: ServerResponse) => void;

export interface PageServer {
  readonly port: number;
  /** The cookie that makes a page the workbench's own, for the shell to set in its windows. */
  readonly cookie: { readonly name: string; readonly value: string };
  /** An address that opens the workbench once, in any browser on this machine. */
  oneTimeAddress(): string;
  /** Takes over requests below a path, for example `/preview/`; they carry the key like all others. */
  serve(prefix: string, answer: Answerer): void;
  onSocket(take: (request: IncomingMessage, socket: Duplex, head: Buffer) => void): void;
  close(): void;
}

export async function startPageServer(pageFolder: string, userData: string): Promise<PageServer> {
  const key = randomBytes(24).toString('base64url');
  const oneTimeKeys = new Set<string>();
  const routes: [string, Answerer][] = [];
  let takeSocket: (request: IncomingMessage, socket: Duplex, head: Buffer) => void = (_, socket) =>
    socket.destroy();

  const server = createServer((request, response) => {
    const path = new URL(request.url ?? '/', 'http://workbench').pathname;
    if (!isOwnHost(request.headers.host, port)) return refuse(response, 421);
    if (path.startsWith('/open/') && oneTimeKeys.delete(path.slice('/open/'.length))) {
      response.writeHead(303, {
        'set-cookie': `${cookieName}=${key}; HttpOnly; SameSite=Strict; Path=/`,
        'cache-control': 'no-store',
        location: '/',
      });
      return void response.end();
    }
    if (path !== '/splash.html' && !holdsKey(request, cookieName, key)) return refuse(response, 403);
    const route = routes.find(([prefix]) => path.startsWith(prefix));
    if (route) return route[1](request, response);
    sendFile(pageFolder, path === '/' ? '/index.html' : path, response);
  });
  const port = await listen(server, preferredPort(userData));
  const cookieName = `quorvia_${port}`;

  server.on('upgrade', (request, socket, head) => {
    const own =
      isOwnHost(request.headers.host, port) &&
      request.headers.origin === `http://${request.headers.host}` &&
      holdsKey(request, cookieName, key);
    if (own) takeSocket(request, socket, head);
    else socket.destroy();
  });

  return {
    port,
    cookie: { name: cookieName, value: key },
    oneTimeAddress() {
      const once = randomBytes(18).toString('base64url');
      oneTimeKeys.add(once);
      return `http://127.0.0.1:${port}/open/${once}`;
    },
    serve: (prefix, answer) => void routes.push([prefix, answer]),
    onSocket: (take) => {
      takeSocket = take;
    },
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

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

function holdsKey(request: IncomingMessage, cookieName: string, key: string): boolean {
  const mark = `${cookieName}=`;
  const cookie = (request.headers.cookie ?? '').split(/;\s*/).find((c) => c.startsWith(mark));
  const given = Buffer.from(cookie?.slice(mark.length) ?? '');
  const wanted = Buffer.from(key);
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' });
  response.end('This address belongs to a running workbench. Start Quorvia to open it.');
}

function sendFile(folder: string, path: string, response: ServerResponse): void {
  const file = normalize(join(folder, decodeURIComponent(path)));
  const found = file.startsWith(folder + sep) ? statSync(file, { throwIfNoEntry: false }) : undefined;
  if (!found?.isFile()) return refuse(response, 404);
  response.writeHead(200, {
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': found.size,
    'content-security-policy': POLICY,
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    // Built files carry their content's hash in their name; the page itself is asked for each time.
    'cache-control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
  });
  createReadStream(file).pipe(response);
}
