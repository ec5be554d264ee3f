/**
 * Who is signed in to the site that the preview shows. The engine keeps no cookies with `SameSite=Lax` or `Strict` for a page
 * in a frame, and so most frameworks would forget it. As long as the site is on show, its cookies lose that word: then they go
 * along as they would in a window of its own. Those of all other sites have it, so that nobody acts there in the
 * person's name.
 */
import type { Protocol } from 'devtools-protocol';
import { oneByOne } from '../in-turn.ts';
import type { Pipe } from './pipe.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;

/** With these a page has something done, or reads what a server lets it. */
const SENT = ['Document', 'Fetch', 'XHR', 'Ping', 'EventSource'] as const;

/** Scripts of a page set cookies, too, and the engine keeps none of those with that word either. */
const SET_WITHOUT = `(() => {
  const cookie = Object.getOwnPropertyDescriptor(Document.prototype, 'cookie');
  const set = function (text) {
    cookie.set.call(this, String(text).replace(/;\\s*SameSite\\s*=\\s*(Lax|Strict)/gi, ''));
  };
  Object.defineProperty(Document.prototype, 'cookie', { ...cookie, set });
})()`;

/** A frame on its way from a page of another site. */
interface Way {
  readonly session: string;
  readonly request: string | undefined;
  /** Until an empty page has come in between. */
  readonly isEmpty: boolean;
}

export function keepSignIns(pipe: Pipe, isOnShow: (frameId: string) => boolean) {
  let host = '';
  /** The domain that the page shares with others; the engine tells it once the page is there. */
  let site = '';
  const isOwn = (domain: string) =>
    domain === host ||
    (domain.startsWith('.') && `.${host}`.endsWith(domain)) ||
    (site !== '' && `.${domain}`.endsWith(`.${site}`));

  const inTurn = oneByOne();
  const lend = (isLent = isOwn) => inTurn(() => lendCookies(pipe, isLent)).catch(() => {});

  /**
   * All else that runs in the engine gets them too: a page within the page, a worker, another window. What these ask of the
   * site is asked in nobody's name.
   */
  const isForeign = ({ resourceType, frameId, request: { url, headers } }: Paused) =>
    !(resourceType === 'Document' && isOnShow(frameId)) &&
    headers.Origin !== undefined &&
    isOwn(new URL(url).hostname) &&
    !(URL.canParse(headers.Origin) && isOwn(new URL(headers.Origin).hostname));
  pipe.on('Fetch.requestPaused', async (paused, session) => {
    if (session) return;
    // While cookies are on their way, nobody could say whose they are.
    await inTurn(() => {});
    const { requestId, request } = paused;
    const asNobody = isForeign(paused) && { headers: withoutCookies(request) };
    await pipe.send('Fetch.continueRequest', { requestId, ...asNobody }).catch(() => {});
  });
  const judging = pipe.send('Fetch.enable', { patterns: SENT.map((resourceType) => ({ resourceType })) });

  /** By frame. The engine hands over no sockets to judge: as long as the page before is there, nobody is signed in. */
  const ways = new Map<string, Way>();

  /** By request: cookies that the engine has refused. */
  const setting = new Map<string, Promise<unknown>>();
  pipe.on('Network.responseReceivedExtraInfo', ({ requestId, blockedCookies }, session) => {
    // What the page before still asks for signs nobody in.
    if ([...ways.values()].some((way) => way.session === session && way.request !== requestId)) return;
    const cookies = blockedCookies.flatMap(({ cookie, blockedReasons }) => {
      if (!cookie || !blockedReasons.some((reason) => /SameSite(Lax|Strict)/.test(reason))) return [];
      const { name, value, domain, path, httpOnly, secure, session, expires } = cookie;
      if (!isOwn(domain)) return [];
      return [{ name, value, domain, path, httpOnly, secure, ...(!session && { expires: expires ?? 1 }) }];
    });
    if (!cookies.length) return;
    const set = pipe.send('Storage.setCookies', { cookies }).catch(() => {});
    setting.set(requestId, set);
    void set.then(() => setting.get(requestId) === set && setting.delete(requestId));
  });

  const goOn = async (frameId: string, url: string, session: string) => {
    // Those of the page before may have outlived it.
    await pipe.send('ServiceWorker.enable', undefined, session);
    await pipe.send('ServiceWorker.stopAllWorkers', undefined, session);
    await lend();
    // To another place in the page on show the engine would only scroll.
    if (url.includes('#')) await pipe.send('Runtime.evaluate', { expression: 'location.reload()' }, session);
    else await pipe.send('Page.navigate', { frameId, url }, session);
  };

  return {
    /** Keeps what is set for the pages of a session, by their servers and by themselves. */
    listen: (session: string) =>
      Promise.all([
        judging,
        pipe.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }, session),
        pipe.send('Page.addScriptToEvaluateOnNewDocument', { source: SET_WITHOUT }, session),
      ]),
    /** A page within the page opens no sockets to the site: the engine hands over none to judge. */
    keepOut(session: string): Promise<unknown> {
      const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
      const hosts = site ? `{*.}?${site}` : host;
      const sockets = { urlPattern: `ws{s}?://${hosts}:*/*`, offline: true, ...speed };
      const rules = { offline: true, matchedNetworkConditions: [sockets] };
      return pipe.send('Network.emulateNetworkConditionsByRule', rules, session);
    },
    /** Before a frame asks for a page. True where an empty one has to come first. */
    async begin(
      { frameId, networkId, request }: Paused,
      session: string,
      isFirst: boolean,
    ): Promise<boolean> {
      const { hostname } = new URL(request.url);
      const isLeaving = isFirst || ways.has(frameId) || !isOwn(hostname);
      host = hostname;
      if (!`.${host}`.endsWith(`.${site}`)) site = '';
      if (!isLeaving) {
        await lend();
        return false;
      }
      const way = { session, request: networkId, isEmpty: false };
      ways.set(frameId, way);
      await lend(() => false);
      // A form is sent but once, and so in nobody's name.
      const isEmpty =
        request.method === 'GET' && (isFirst || (await cookiesToChange(pipe, isOwn)).length > 0);
      if (isEmpty) ways.set(frameId, { ...way, isEmpty });
      return isEmpty;
    },
    /** Before a page gets an answer: with the next request its cookies go along. */
    answer: ({ networkId = '' }: Paused) => setting.get(networkId),
    /** A frame's page is there. False for the empty one, which goes on by itself. */
    arrive({ id, domainAndRegistry }: Protocol.Page.Frame, address: string, session: string): boolean {
      const way = ways.get(id);
      ways.delete(id);
      site = domainAndRegistry;
      if (way?.isEmpty) void goOn(id, address, session).catch(() => {});
      else void lend();
      return !way?.isEmpty;
    },
  };
}

/** A cookie without `SameSite` goes along with whatever a page in a frame asks of its server, one with `Lax` never. */
async function lendCookies(pipe: Pipe, isLent: (domain: string) => boolean): Promise<void> {
  const changed = (await cookiesToChange(pipe, isLent)).map(
    ({ name, value, domain, path, secure, httpOnly, session, expires }) => ({
      ...{ name, value, path, secure, httpOnly },
      // Only with its dot it is for the hosts below, too.
      ...(domain.startsWith('.') ? { domain } : { url: `http${secure ? 's' : ''}://${domain}${path}` }),
      ...(!session && { expires }),
      ...(!isLent(domain) && { sameSite: 'Lax' as const }),
    }),
  );
  if (changed.length) await pipe.send('Storage.setCookies', { cookies: changed });
}

async function cookiesToChange(pipe: Pipe, isLent: (domain: string) => boolean) {
  const { cookies } = await pipe.send('Storage.getCookies');
  return cookies
    .filter(({ partitionKey }) => !partitionKey)
    .filter(({ sameSite, domain }) => sameSite !== 'None' && isLent(domain) !== (sameSite === undefined));
}

/** The engine adds cookies only where none are given. */
const withoutCookies = ({ headers }: Protocol.Network.Request) =>
  Object.entries({ ...headers, Cookie: '' }).map(([name, value]) => ({ name, value }));
