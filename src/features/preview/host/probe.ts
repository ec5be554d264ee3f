/** Asks a development server whether it is there, before a preview shows it. */
import { requestOut } from '../../platform/host/outgoing.ts';
import type { PreviewProbeResult } from '../channels.ts';

/** How long, in ms, a server may say nothing. */
const PATIENCE = 2500;
/** What a server could say meanwhile that listens and takes its time: its program may stand at a breakpoint. */
const PROCESSING = 102;
/** A browser gives up after as many, too. */
const MOST_REDIRECTS = 20;

interface Reply {
  /** 0 when nobody answered. */
  readonly status: number;
  /** Where the server sends whoever asks. */
  readonly location?: string | undefined;
  readonly type?: string | undefined;
  /** Why nobody answered: the system's code, or words. */
  readonly problem?: string;
}

/** `isBlocked` is asked about every address to which the server sends on. */
export async function probe(
  address: string,
  isBlocked: (address: string) => boolean,
): Promise<PreviewProbeResult> {
  let url = new URL(address);
  let reply = await askFor(url);
  const index = reply.status === 404 && !url.search && indexBelow(url);
  const completed = index && (await askFor(index));
  if (completed && isShown(completed)) [url, reply] = [index, completed];

  const { status, problem = '' } = reply;
  if (await leadsTo(isBlocked, url, reply)) return { url: url.href, reachable: false, blocked: true };
  if (status && status < 500) return { url: url.href, reachable: true, statusCode: status };
  return {
    url: url.href,
    reachable: false,
    message: WORDS[problem] ?? (problem || 'Server not reachable'),
    ...(status && { statusCode: status }),
  };
}

/** A page for people, or the way to one. */
export async function showsPage(address: string): Promise<boolean> {
  const { status, type = '' } = await askFor(new URL(address));
  return status >= 300 ? status < 400 : type.includes('html');
}

const WORDS: Readonly<Record<string, string>> = {
  ECONNREFUSED: 'Connection refused',
  ECONNRESET: 'The server ended the connection',
  ENOTFOUND: 'There is no such server',
  EAI_AGAIN: 'There is no such server',
  EHOSTUNREACH: 'No way leads there',
  ENETUNREACH: 'No way leads there',
};

const isShown = ({ status }: Reply) => status > 0 && status < 400;

/** Some servers know a folder's page only by its name. Undefined for an address that names a file. */
function indexBelow(url: URL): URL | undefined {
  const path = url.pathname.replace(/\/+$/, '');
  if (!path || /[^/]\.[^/]*$/.test(path)) return undefined;
  const index = new URL(url);
  index.pathname = `${path}/index.html`;
  return index;
}

async function leadsTo(isBlocked: (address: string) => boolean, from: URL, reply: Reply): Promise<boolean> {
  let [url, { status, location }] = [from, reply];
  for (let steps = 0; steps < MOST_REDIRECTS; steps++) {
    if (status < 300 || status >= 400 || !location || !URL.canParse(location, url.href)) return false;
    url = new URL(location, url);
    if (isBlocked(url.href)) return true;
    if (!/^https?:$/.test(url.protocol)) return false;
    ({ status, location } = await askFor(url));
  }
  return false;
}

/**
 * A server that listens on this machine may do so at either of its two addresses. What an address asks for is left to the page
 * itself: a link that signs somebody in counts once, and servers would take this for the visit.
 */
async function askFor(address: URL): Promise<Reply> {
  const url = new URL(address);
  url.search = '';
  if (url.hostname !== 'localhost') return askAt(url, url.hostname.replace(/^\[|\]$/g, ''));
  const reply = await askAt(url, '127.0.0.1');
  return reply.problem === 'ECONNREFUSED' ? askAt(url, '::1') : reply;
}

/** Not every server answers HEAD as it answers GET. */
async function askAt(url: URL, hostname: string): Promise<Reply> {
  const head = await send('HEAD', url, hostname);
  const isCertain = head.status > 0 && head.status < 500 && head.status !== 404;
  if (isCertain || head.problem === 'ECONNREFUSED') return head;
  const reply = await send('GET', url, hostname);
  return reply.status || !head.status ? reply : head;
}

function send(method: 'HEAD' | 'GET', url: URL, hostname: string): Promise<Reply> {
  return new Promise((resolve) => {
    const headers = { host: url.host, accept: 'text/html,*/*' };
    // Which certificates are good, the engine says when it loads the page.
    const options = { servername: url.hostname, rejectUnauthorized: false };
    const asked = requestOut(url, { method, hostname, headers, ...options });
    asked.setTimeout(PATIENCE, () => {
      if (!asked.socket?.connecting) resolve({ status: PROCESSING });
      asked.destroy(new Error('Connection timed out.'));
    });
    asked.on('error', (error: NodeJS.ErrnoException) =>
      resolve({ status: 0, problem: error.code || error.message || 'Connection refused' }),
    );
    asked.on('response', ({ statusCode = 0, headers: { location, 'content-type': type } }) => {
      resolve({ status: statusCode, location, type });
      asked.destroy();
    });
    asked.end();
  });
}
