/**
 * Takes the token that the browser brings back from the platform's sign-in page. Any page and any program can
 * reach the port, so the address holds a path that only this sign-in's browser page knows.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { confirmPage, successPage } from './pages.ts';

interface CallbackOptions {
  /** The path, without its slash. */
  readonly mark: string;
  /** Opens the sign-in page that is to come back to `callback`. */
  readonly open: (callback: string) => void;
  /**
   * Asks the person about a token that came without the path, as from a platform that shortens the address.
   */
  readonly confirm: (token: string) => Promise<boolean>;
  readonly timeoutMs: number;
}

export interface Callback {
  /** Fails when nobody signs in in time, or the person calls it off. */
  readonly token: Promise<string>;
  /** Ends the sign-in with a token that came another way. */
  finish(token: string): void;
  fail(reason: Error): void;
}

export function awaitToken({ mark, open, confirm, timeoutMs }: CallbackOptions): Callback {
  const secret = `/${mark}`;
  let finish!: (token: string) => void;
  let fail!: (error: Error) => void;
  const token = new Promise<string>((resolve, reject) => {
    finish = resolve;
    fail = reject;
  });

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const end = (status: number) => void response.writeHead(status).end();
    if (request.method !== 'GET' && request.method !== 'HEAD') return end(405);
    const address = `http://localhost${request.url ?? ''}`;
    if (!URL.canParse(address)) return end(404);
    const { pathname, searchParams } = new URL(address);
    const path = pathname.replace(/\/+$/, '');
    const given = searchParams.get('token')?.trim() ?? '';
    if (path === '/favicon.ico') return end(204);
    if (!given || (path !== secret && path !== '')) return end(404);
    if (path === secret) {
      // The page is on its way before the server goes.
      response.on('close', () => finish(given));
      send(response, successPage(given));
    } else {
      send(response, confirmPage());
      void confirm(given).then((isYes) => isYes && finish(given));
    }
  }

  const server = createServer(answer);
  const timer = setTimeout(() => fail(new Error('Browser login timed out. Try Login again.')), timeoutMs);
  server.on('error', fail);
  server.listen(0, '127.0.0.1', () => {
    const { port } = server.address() as AddressInfo;
    open(`http://127.0.0.1:${port}${secret}`);
  });

  const close = () => {
    clearTimeout(timer);
    server.close();
    server.closeAllConnections();
  };
  token.then(close, close);
  return { token, finish, fail };
}

function send(response: ServerResponse, { html, policy }: { html: string; policy: string }): void {
  response
    .writeHead(200, {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': policy,
      'Cache-Control': 'no-store',
      'Referrer-Policy': 'no-referrer',
      Connection: 'close',
    })
    .end(html);
}
