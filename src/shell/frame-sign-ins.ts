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

/** The site on show, by the domains of its cookies. */
function siteOnShow() {
  let host = '';
  /** The domain that the page shares with others; the engine tells it once the page is there. */
  let shared = '';
  return {
    has: (domain: string): boolean =>
      domain === host ||
      (domain.startsWith('.') && `.${host}`.endsWith(domain)) ||
      (shared !== '' && `.${domain}`.endsWith(`.${shared}`)),
    /** Gives what leads back. */
    enter(next: string): () => void {
      const before = [host, shared] as const;
      host = next;
      if (!`.${host}`.endsWith(`.${shared}`)) shared = '';
      return () => void ([host, shared] = before);
    },
    arrive(domain: string): void {
      shared = domain;
    },
    /** As the engine writes all of its hosts. */
    pattern: (): string => (shared ? `{*.}?${shared}` : host),
  };
}
type Site = ReturnType<typeof siteOnShow>;

/** A frame on its way from a page of another site. */
interface Way {
  readonly session: string;
  /** The engine calls the page by it, too. None once the frame is led elsewhere. */
  readonly request: string | undefined;
  /** Until an empty page has come in between. */
  isEmpty: boolean;
  /** To the site of the page before. */
  readonly back: () => void;
}

export function keepSignIns(pipe: Pipe, isOnShow: (frameId: string) => boolean) {
  const site = siteOnShow();
  const inTurn = oneByOne();
  const lend = (isLent = site.has) => inTurn(() => lendCookies(pipe, isLent)).catch(() => {});
  // While cookies are on their way, nobody could say whose they are.
  const judging = judgeOthers(pipe, site, isOnShow, () => inTurn(() => {}));

  /** By frame. The engine hands over no sockets to judge: as long as the page before is there, nobody is signed in. */
  const ways = new Map<string, Way>();
  const takeRefused = keepRefused(pipe, site, (requestId, session) =>
    // What the page before still asks for signs nobody in.
    [...ways.values()].every((way) => way.session !== session || way.request === requestId),
  );

  const goOn = async (way: Way, frameId: string, url: string, session: string) => {
    // Those of the page before may have outlived it.
    await pipe.send('ServiceWorker.enable', undefined, session);
    await pipe.send('ServiceWorker.stopAllWorkers', undefined, session);
    await lend();
    // The person has gone elsewhere since. Where they go next comes over the same pipe, behind this.
    if (ways.get(frameId) !== way) return;
    ways.delete(frameId);
    // To another place in the page on show the engine would only scroll.
    if (url.includes('#')) await pipe.send('Runtime.evaluate', { expression: 'location.reload()' }, session);
    else await pipe.send('Page.navigate', { frameId, url }, session);
  };

  return {
    /** Before a frame is led elsewhere: nothing that was on its way there goes on. */
    leave(frameId: string): void {
      const way = ways.get(frameId);
      if (way) ways.set(frameId, { ...way, request: undefined, isEmpty: false });
    },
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
      const sockets = { urlPattern: `ws{s}?://${site.pattern()}:*/*`, offline: true, ...speed };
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
      const isLeaving = isFirst || ways.has(frameId) || !site.has(hostname);
      const back = site.enter(hostname);
      if (!isLeaving) {
        await lend();
        return false;
      }
      // Where it was on its way already, the page before is still the same.
      const way: Way = { session, request: networkId, isEmpty: false, back: ways.get(frameId)?.back ?? back };
      ways.set(frameId, way);
      await lend(() => false);
      // A form is sent but once, and so in nobody's name.
      way.isEmpty =
        request.method === 'GET' && (isFirst || (await cookiesToChange(pipe, site.has)).length > 0);
      return way.isEmpty;
    },
    /** Before a page gets an answer: with the next request its cookies go along. */
    answer: ({ networkId = '' }: Paused) => takeRefused(networkId),
    /** No page has come, but a file or nothing: the one before goes on. */
    stay(frameId: string): void {
      const way = ways.get(frameId);
      if (!way) return;
      ways.delete(frameId);
      way.back();
      void lend();
    },
    /** A frame's page is there. False for the empty one, which goes on by itself. */
    arrive(
      { id, loaderId, domainAndRegistry }: Protocol.Page.Frame,
      address: string,
      session: string,
    ): boolean {
      const way = ways.get(id);
      // One that was led there before has come late: the next is still on its way.
      if (way?.request && way.request !== loaderId) return true;
      site.arrive(domainAndRegistry);
      if (way?.isEmpty) {
        void goOn(way, id, address, session).catch(() => {});
        return false;
      }
      ways.delete(id);
      void lend();
      return true;
    },
  };
}

/**
 * All else that runs in the engine gets the cookies too: a page within the page, a worker, another window. What these ask of
 * the site is asked in nobody's name. Resolves once that holds.
 */
function judgeOthers(
  pipe: Pipe,
  site: Site,
  isOnShow: (frameId: string) => boolean,
  settled: () => Promise<void>,
): Promise<unknown> {
  const isForeign = ({ resourceType, frameId, request: { url, headers } }: Paused) =>
    !(resourceType === 'Document' && isOnShow(frameId)) &&
    headers.Origin !== undefined &&
    site.has(new URL(url).hostname) &&
    !(URL.canParse(headers.Origin) && site.has(new URL(headers.Origin).hostname));
  pipe.on('Fetch.requestPaused', async (paused, session) => {
    if (session) return;
    await settled();
    const { requestId, request } = paused;
    const asNobody = isForeign(paused) && { headers: withoutCookies(request) };
    await pipe.send('Fetch.continueRequest', { requestId, ...asNobody }).catch(() => {});
  });
  return pipe.send('Fetch.enable', { patterns: SENT.map((resourceType) => ({ resourceType })) });
}

/** Sets cookies of the site that the engine has refused. Gives back what tells, by request, when they are there. */
function keepRefused(pipe: Pipe, site: Site, counts: (requestId: string, session?: string) => boolean) {
  const setting = new Map<string, Promise<unknown>>();
  pipe.on('Network.responseReceivedExtraInfo', ({ requestId, blockedCookies }, session) => {
    if (!counts(requestId, session)) return;
    const cookies = blockedCookies.flatMap(({ cookie, blockedReasons }) => {
      if (!cookie || !blockedReasons.some((reason) => /SameSite(Lax|Strict)/.test(reason))) return [];
      return site.has(cookie.domain) ? withoutSameSite(cookie) : [];
    });
    if (!cookies.length) return;
    const set = pipe.send('Storage.setCookies', { cookies }).catch(() => {});
    setting.set(requestId, set);
    void set.then(() => setting.get(requestId) === set && setting.delete(requestId));
  });
  return (requestId: string) => setting.get(requestId);
}

/** A cookie without `SameSite` goes along with whatever a page in a frame asks of its server, one with `Lax` never. */
async function lendCookies(pipe: Pipe, isLent: (domain: string) => boolean): Promise<void> {
  const changed = await cookiesToChange(pipe, isLent);
  const cookies = changed.map((cookie) => ({
    ...withoutSameSite(cookie),
    ...(!isLent(cookie.domain) && { sameSite: 'Lax' as const }),
  }));
  if (cookies.length) await pipe.send('Storage.setCookies', { cookies });
}

const withoutSameSite = ({ domain, path, secure, session, expires, ...cookie }: Protocol.Network.Cookie) => ({
  ...{ name: cookie.name, value: cookie.value, path, secure, httpOnly: cookie.httpOnly },
  // Only with its dot it is for the hosts below, too.
  ...(domain.startsWith('.') ? { domain } : { url: `http${secure ? 's' : ''}://${domain}${path}` }),
  // One that has none has ended.
  ...(!session && { expires: expires ?? 1 }),
});

async function cookiesToChange(pipe: Pipe, isLent: (domain: string) => boolean) {
  const { cookies } = await pipe.send('Storage.getCookies');
  return cookies
    .filter(({ partitionKey }) => !partitionKey)
    .filter(({ sameSite, domain }) => sameSite !== 'None' && isLent(domain) !== (sameSite === undefined));
}

/** The engine adds cookies only where none are given. */
const withoutCookies = ({ headers }: Protocol.Network.Request) =>
  Object.entries({ ...headers, Cookie: '' }).map(([name, value]) => ({ name, value }));
