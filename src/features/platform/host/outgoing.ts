/**
 * What the host asks over the network. Companies let it out through a proxy alone, which the environment names as for other
 * programs: `HTTPS_PROXY`, `HTTP_PROXY` and `NO_PROXY`. This machine's own addresses are reached without one.
 */
import { type ClientRequest, type IncomingMessage, request as requestHttp } from 'node:http';
import { Agent, type RequestOptions, request as requestHttps } from 'node:https';
import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';
import { Readable } from 'node:stream';
import { connect as connectSecurely } from 'node:tls';

/**
 * Lower case comes first, and an empty value counts as unset. It is read anew at each call, so a
 * changed environment takes effect without a restart.
 */
const setting = (name: string): string => (process.env[name] || process.env[name.toUpperCase()] || '').trim();

/** Undefined where the way is open. */
function proxyFor(url: URL): URL | undefined {
  const isSecure = /^(?:https|wss):$/.test(url.protocol);
  const named = setting(isSecure ? 'https_proxy' : 'http_proxy');
  // Without a scheme, "proxy.example:3128" would be read as a URL whose scheme is
  // "proxy.example:".
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(named) ? named : `http://${named}`;
  if (!named || !URL.canParse(address)) return undefined;
  const proxy = new URL(address);
  return /^https?:$/.test(proxy.protocol) && !isNear(url, isSecure) ? proxy : undefined;
}

function isNear({ hostname, port }: URL, isSecure: boolean): boolean {
  // A URL writes IPv6 hosts as "[::1]", while `isIP` and the network interfaces use "::1".
  const host = hostname.replace(/^\[|\]$/g, '').toLowerCase();
  const own = Object.values(networkInterfaces()).flatMap((all = []) => all.map(({ address }) => address));
  if (/^(?:.*\.)?localhost$|^127\.|^0\.0\.0\.0$|^::1?$/.test(host) || own.includes(host)) return true;
  const ownPort = port || (isSecure ? '443' : '80');
  return setting('no_proxy')
    .toLowerCase()
    .split(/[\s,]+/)
    .filter(Boolean)
    .some((entry) => {
      if (entry === '*') return true;
      // Nets are compared with literal addresses only; a host name is not looked up for this.
      if (isIP(host) && entry.includes('/')) return isInNet(host, entry);
      // Splits off a port: "a.example:8443" gives "a.example" and "8443". A bare address skips
      // this, or "::1" would lose its last group as a port. Without a match the name is the whole
      // entry.
      const [, name = entry, only] = /^\[?(.+?)\]?:(\d+)$/.exec(isIP(entry) ? '' : entry) ?? [];
      const domain = name.replace(/^\*?\./, '');
      // The dot keeps "bad-a.example" from matching "a.example", while "api.a.example" does match.
      return (host === domain || host.endsWith(`.${domain}`)) && (!only || only === ownPort);
    });
}

function isInNet(host: string, net: string): boolean {
  const [address = '', bits] = net.split('/');
  const family = isIP(host) === 6 ? 'ipv6' : 'ipv4';
  // Addresses of different families never match, nor does an entry whose first part is no address,
  // for which `isIP` gives 0.
  if (isIP(address) !== isIP(host) || !(Number(bits) >= 0 && Number(bits) <= 128)) return false;
  const list = new BlockList();
  list.addSubnet(address, Number(bits), family);
  return list.check(host, family);
}

function authorization({ username, password }: URL): Record<string, string> {
  if (!username) return {};
  // The URL keeps both parts percent-encoded: "ada:p%40ss" has to become "ada:p@ss" before it is
  // encoded for the header.
  const pair = [username, password].map(decodeURIComponent).join(':');
  return { 'Proxy-Authorization': `Basic ${Buffer.from(pair).toString('base64')}` };
}

/**
 * Connects to the proxy whatever target the options name, as its host and port are spread last.
 * The target must therefore stand in `path` and the headers.
 */
const ask = (proxy: URL, options: RequestOptions): ClientRequest =>
  (proxy.protocol === 'https:' ? requestHttps : requestHttp)({
    ...options,
    hostname: proxy.hostname.replace(/^\[|\]$/g, ''),
    port: proxy.port || (proxy.protocol === 'https:' ? 443 : 80),
  });

/** So long, in ms, a proxy may take to open a line. */
const PATIENCE_MS = 30_000;

/** Has the proxy open a line on which it hears nothing. */
class Tunnel extends Agent {
  constructor(readonly proxy: URL) {
    super();
  }

  /**
   * The line exists only after the proxy has answered, so the socket is handed over through
   * `done`; returning undefined makes the agent wait for that.
   */
  override createConnection(options: RequestOptions, done: (error: Error | null, socket?: Readable) => void) {
    const host = options.host ?? '';
    const place = `${isIP(host) === 6 ? `[${host}]` : host}:${options.port}`;
    const headers = { Host: place, ...authorization(this.proxy) };
    // The CONNECT request needs a connection of its own, since the socket stops being HTTP once
    // the proxy agrees.
    const asked = ask(this.proxy, { method: 'CONNECT', path: place, headers, agent: false });
    asked.setTimeout(PATIENCE_MS, () => asked.destroy(new Error('The proxy on the way timed out.')));
    // This event comes with any status, a refusal included, so the status decides whether there is
    // a line.
    asked.on('connect', ({ statusCode = 0 }, socket) => {
      // The patience was for opening. An open line may stay silent for longer than that.
      socket.setTimeout(0);
      // TLS is spoken with the target through the proxy's socket, so the certificate checked is
      // the target's. The handshake is still running when `done` is called, and its errors appear
      // on the returned socket.
      if (statusCode === 200) return done(null, connectSecurely({ ...options, host, socket } as object));
      socket.destroy();
      done(new Error(WORDS[statusCode] ?? `The proxy on the way did not let this through (${statusCode}).`));
    });
    asked.on('error', (error) => done(error));
    asked.end();
    return undefined as never;
  }
}

const WORDS: Readonly<Record<number, string>> = {
  407: 'The proxy on the way asks for a user name and a password. They belong into HTTPS_PROXY, before its address.',
};

/** For others that ask over HTTPS. */
export function agentFor(url: URL): Agent | undefined {
  // Undefined leaves the caller with its default way of connecting.
  const proxy = proxyFor(url);
  return proxy && new Tunnel(proxy);
}

/** Like `request` of Node.js. */
export function requestOut(url: URL, options: RequestOptions): ClientRequest {
  const proxy = proxyFor(url);
  // The tunnel replaces an `agent` the caller gave, even `false`. The proxy's credentials go into
  // the CONNECT request and never into this one.
  if (url.protocol === 'https:')
    return requestHttps(url, { ...options, ...(proxy && { agent: new Tunnel(proxy) }) });
  if (!proxy) return requestHttp(url, options);
  // Plain HTTP has no tunnel: the proxy gets the full address as the path, and its credentials
  // travel beside the caller's headers.
  const headers = { ...options.headers, Host: url.host, ...authorization(proxy) };
  return ask(proxy, { ...options, path: url.href, headers });
}

/** Like `fetch`, which knows no proxy; redirects are the caller's. */
export async function fetchOut(address: string | URL, init: RequestInit): Promise<Response> {
  const url = new URL(address);
  if (!proxyFor(url)) return fetch(url.href, { ...init, redirect: 'manual' });
  const { method = 'GET', body, signal } = init;
  const headers = Object.fromEntries(new Headers(init.headers));
  const message = await new Promise<IncomingMessage>((resolve, reject) => {
    const asked = requestOut(url, { method, headers, ...(signal && { signal }) });
    asked.on('response', resolve);
    // Rejects with the signal's own reason, as `fetch` does, instead of the error that Node.js
    // raises for an abort.
    asked.on('error', (error) => reject(signal?.aborted ? signal.reason : error));
    asked.end(body);
  });
  const { statusCode: status = 502, headers: found } = message;
  // `Response` throws when given a body with one of these statuses, so they get null.
  const isEmpty = [204, 205, 304].includes(status);
  // An unread answer would hold its connection open.
  if (isEmpty) message.resume();
  const content = isEmpty ? null : (Readable.toWeb(message) as ReadableStream<Uint8Array>);
  return new Response(content, {
    status,
    headers: Object.entries(found).map(([name, value]) => [name, String(value)]),
  });
}
