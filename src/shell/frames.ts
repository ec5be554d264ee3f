/**
 * Watches the frames in which the workbench shows other pages. The page itself learns nothing of a frame from
 * another origin; the engine tells where it is, what it is called and why it did not load.
 */
import type { Protocol } from 'devtools-protocol';
import { oneByOne } from '../in-turn.ts';
import type { WebViewEvent } from './channels.ts';
import type { Pipe } from './pipe.ts';
import type { FrameWatcher } from './shell.ts';

/** The codes that browser engines use for these; what is not listed is a general failure. */
const ERROR_CODES: Readonly<Record<string, number>> = {
  Aborted: -3,
  TimedOut: -7,
  AccessDenied: -10,
  BlockedByClient: -20,
  BlockedByResponse: -27,
  ConnectionClosed: -100,
  ConnectionReset: -101,
  ConnectionRefused: -102,
  ConnectionAborted: -103,
  ConnectionFailed: -104,
  NameNotResolved: -105,
  InternetDisconnected: -106,
  AddressUnreachable: -109,
  PasswordMissing: -338,
};
const FAILED = -2;

/**
 * Gives the next chord that the page leaves alone, once its own listeners have seen it: the browser would reload or
 * close the whole workbench. What edits text, and the developer tools, stay with the page. Ctrl and the wheel would
 * shrink or enlarge the workbench, too.
 */
const NEXT_CHORD = `(globalThis.nextChord ??= (() => {
  const chords = [];
  let wake = () => {};
  const take = (event) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, repeat } = event;
    const isCommand = ctrlKey || metaKey;
    const types = event.getModifierState('AltGraph') || (altKey && !isCommand && /mac/i.test(navigator.platform));
    const textKeys = shiftKey ? /^(z|Arrow.*|Home|End)$/i : /^([acvxyz]|Arrow.*|Home|End|Backspace|Delete|Insert)$/i;
    const edits = isCommand && !altKey && textKeys.test(key);
    const isForTools = key === 'F12' || (isCommand && shiftKey && /^i$/i.test(key));
    const isChord = isCommand || altKey || /^F\\d+$/.test(key);
    if (event.defaultPrevented || !event.isTrusted || !isChord || types || edits || isForTools) return;
    event.preventDefault();
    chords.push({ key, code, ctrlKey, metaKey, altKey, shiftKey, repeat });
    wake();
  };
  addEventListener('keydown', () => addEventListener('keydown', take, { once: true }), { capture: true });
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false });
  return async () => {
    while (!chords.length) await new Promise((resolve) => (wake = resolve));
    return chords.shift();
  };
})())()`;

/**
 * A window that a page opens with a size of its own is as bare as the workbench's, without an address, and could pass for it.
 * Without that it opens as in any browser.
 */
const OPEN_WITH_ADDRESS = `(() => {
  const { apply } = Reflect;
  const withAddress = (open) =>
    new Proxy(open, {
      apply: (_, self, given) =>
        apply(open, self, given.length < 3 ? given : [given[0], given[1], /noopener|noreferrer/i.test(given[2]) ? 'noopener' : '']),
    });
  window.open = withAddress(window.open);
  Document.prototype.open = withAddress(Document.prototype.open);
})()`;

/** Ends once the person presses something in the page. */
const PRESS = `new Promise((end) => {
  for (const kind of ['pointerdown', 'keydown']) addEventListener(kind, (e) => e.isTrusted && end(true), true);
})`;

/** With these a page has something done, or reads what a server lets it. */
const SENT = ['Document', 'Fetch', 'XHR', 'Ping', 'EventSource'] as const;

type Told = WebViewEvent extends infer E ? (E extends WebViewEvent ? Omit<E, 'view'> : never) : never;

export interface Frames {
  /** Tells about the frame of this name in the page that `session` drives. */
  watch(session: string, name: string, watcher: FrameWatcher): Promise<void>;
  /** False while it shows no page from elsewhere. */
  reload(session: string, name: string): Promise<boolean>;
}

export function watchFrames(pipe: Pipe): Frames {
  /** By the engine's own id of the frame. */
  const watched = new Map<string, FrameWatcher & { readonly page: string; readonly view: string }>();
  /** Frames with a page from elsewhere, which has a session of its own. */
  const sessions = new Map<string, string>();
  const listening = new Set<string>();
  const inTurn = oneByOne();
  /** The sessions of those, and of all frames in them. */
  const framed = new Set<string>();

  /** Each page of a frame that comes from elsewhere runs on its own and is asked on its own. */
  const listen = async (session: string) => {
    if (listening.has(session)) return;
    listening.add(session);
    const isOfFrame = [...sessions.values()].includes(session);
    // Those after which a page may ask for the next, with the cookies that the first has set.
    const types = isOfFrame ? (['Document', 'Fetch', 'XHR'] as const) : (['Document'] as const);
    const patterns = [
      ...types.map((resourceType) => ({ resourceType, requestStage: 'Response' as const })),
      { resourceType: 'Document' as const, requestStage: 'Request' as const },
    ];
    await Promise.all([
      pipe.send('Page.enable', undefined, session),
      framed.has(session) &&
        pipe.send('Page.addScriptToEvaluateOnNewDocument', { source: OPEN_WITH_ADDRESS }, session),
      isOfFrame && pipe.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }, session),
      pipe.send('Fetch.enable', { patterns }, session),
      pipe.send(
        'Target.setAutoAttach',
        { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] },
        session,
      ),
    ]);
  };

  pipe.on('Target.attachedToTarget', async ({ sessionId, targetInfo, waitingForDebugger }) => {
    if (!waitingForDebugger) return;
    framed.add(sessionId);
    if (watched.has(targetInfo.targetId)) sessions.set(targetInfo.targetId, sessionId);
    await listen(sessionId).catch(() => {});
    await pipe.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
  });

  // Who gets round that, by the way of another window, gets none.
  let isBare = false;
  pipe.on('Page.windowOpen', ({ windowFeatures, userGesture }, session) => {
    isBare = userGesture && !windowFeatures.includes('menubar') && framed.has(session ?? '');
  });
  pipe.on('Target.targetCreated', ({ targetInfo: { type, targetId, openerFrameId } }) => {
    if (type !== 'page' || !openerFrameId || !isBare) return;
    isBare = false;
    void pipe.send('Target.closeTarget', { targetId }).catch(() => {});
  });

  /**
   * The engine keeps no cookies with `SameSite=Lax` or `Strict` for a page in a frame, and so most frameworks would
   * forget who is signed in. A page gets those of its own site, as it would in a window of its own; to other sites none go
   * along: there it would act in the person's name.
   */
  let host = '';
  /** The domain that the page shares with others; the engine tells it once the page is there. */
  let site = '';
  const isOwn = (domain: string) =>
    domain === host ||
    (domain.startsWith('.') && `.${host}`.endsWith(domain)) ||
    (site !== '' && `.${domain}`.endsWith(`.${site}`));
  const lend = (isLent = isOwn) => inTurn(() => lendCookies(pipe, isLent)).catch(() => {});
  /**
   * All else that runs in the engine would get them too: a page within the page, a worker, another window, and the page
   * before, until the next is there. What these ask of the site is asked in nobody's name.
   */
  const intercepting = pipe.send('Fetch.enable', {
    patterns: SENT.map((resourceType) => ({ resourceType })),
  });
  const isForeign = ({ resourceType, frameId, request: { url, headers } }: Paused) =>
    !(resourceType === 'Document' && watched.has(frameId)) &&
    headers.Origin !== undefined &&
    isOwn(new URL(url).hostname) &&
    !(URL.canParse(headers.Origin) && isOwn(new URL(headers.Origin).hostname));
  const letGo = ({ requestId, request }: Paused, isForged: boolean, session?: string) =>
    pipe.send('Fetch.continueRequest', { requestId, ...(isForged && withoutCookies(request)) }, session);

  /** Whose pages save no file before the person has pressed something in one: else they would do it by themselves. */
  let asking = '';
  /** Only what is refused is told. */
  const letSave = (mayThey: boolean) =>
    pipe
      .send('Browser.setDownloadBehavior', {
        behavior: mayThey ? 'default' : 'deny',
        eventsEnabled: !mayThey,
      })
      .catch(() => {});

  /**
   * Frames that still show a page of another site than the one that they load. As long as they do, nobody is signed in: the
   * engine hands over no sockets to judge. So an empty page comes first, and then the site.
   */
  const leaving = new Map<string, { readonly loader: string | undefined; isEmpty: boolean }>();
  const setting = new Map<string, Promise<unknown>>();
  pipe.on('Network.responseReceivedExtraInfo', ({ requestId, blockedCookies }, session) => {
    // What the page before still asks for brings nobody a sign-in.
    if ([...leaving].some(([id, way]) => sessions.get(id) === session && way.loader !== requestId)) return;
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

  pipe.on('Fetch.requestPaused', async (paused, session) => {
    if (!session) {
      // While cookies are on their way, nobody could say whose they are.
      await inTurn(async () => {});
      return void letGo(paused, isForeign(paused)).catch(() => {});
    }
    const { requestId, frameId, request, responseErrorReason } = paused;
    await setting.get(paused.networkId ?? '');
    const frame = paused.resourceType === 'Document' ? watched.get(frameId) : undefined;
    const isAnswered = paused.responseStatusCode !== undefined || responseErrorReason !== undefined;
    let isForged = false;
    if (frame && !isAnswered) {
      const { hostname } = new URL(request.url);
      // The first page of all comes into an empty frame.
      const isLeaving = sessions.has(frameId) && (leaving.has(frameId) || !isOwn(hostname));
      // Whatever another site has put into a form.
      isForged = isLeaving && request.method !== 'GET';
      host = hostname;
      if (!`.${host}`.endsWith(`.${site}`)) site = '';
      const way = { loader: paused.networkId, isEmpty: false };
      if (isLeaving) leaving.set(frameId, way);
      await lend(isLeaving ? () => false : isOwn);
      const isSignedIn = isLeaving && (await cookiesToChange(pipe, isOwn)).length > 0;
      if (isSignedIn && !isForged) {
        way.isEmpty = true;
        const empty = { requestId, responseCode: 200, responseHeaders: EMPTY };
        return void pipe.send('Fetch.fulfillRequest', empty, session).catch(() => {});
      }
    }
    if (frame && showsPage(paused) && host !== asking) {
      asking = host;
      await letSave(false);
    }
    const isRefused = frame && !frame.mayShow(request.url);
    const failure = asksForPassword(paused) ? 'PasswordMissing' : responseErrorReason;
    const reason = isRefused ? 'BlockedByClient' : failure;
    if (frame && reason) {
      const code = ERROR_CODES[reason] ?? FAILED;
      frame.tell({ view: frame.view, kind: 'failed', code, address: request.url });
    }
    try {
      if (isRefused) {
        await pipe.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }, session);
      } else if (frame && forbidsFraming(paused)) await letIn(paused, session);
      else await letGo(paused, isForged, session);
    } catch {
      // The frame has gone on to another page.
    }
  });

  /** Answers with the same page, without the word against being framed. */
  async function letIn(paused: Paused, session: string | undefined): Promise<void> {
    const { requestId, responseStatusCode = 200, responseHeaders = [] } = paused;
    const { body, base64Encoded } = await pipe.send('Fetch.getResponseBody', { requestId }, session);
    const page = {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: responseHeaders.filter(isOfContent).flatMap(withoutFraming),
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    };
    await pipe.send('Fetch.fulfillRequest', page, session);
  }

  /** A frame with a session of its own is also told of by the page around it. */
  const tellOf = (frameId: string, session: string | undefined, event: Told) => {
    const frame = watched.get(frameId);
    const own = sessions.get(frameId);
    if (frame && (!own || own === session)) frame.tell({ view: frame.view, ...event });
  };
  pipe.on('Page.frameStartedLoading', ({ frameId }, session) =>
    tellOf(frameId, session, { kind: 'started' }),
  );
  pipe.on('Page.frameNavigated', ({ frame }, session) => {
    const address = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    tellOf(frame.id, session, { kind: 'moved', address });
    if (watched.has(frame.id) && site !== frame.domainAndRegistry) {
      site = frame.domainAndRegistry;
      if (!leaving.get(frame.id)?.isEmpty) void lend();
    }
    if (!session || sessions.get(frame.id) !== session) return;
    const way = leaving.get(frame.id);
    leaving.delete(frame.id);
    if (way?.isEmpty) return void goOn(frame.id, address, session).catch(() => {});
    if (way) void lend();
    void hearChords(frame.id, session).catch(() => {});
  });
  const goOn = async (frameId: string, url: string, session: string) => {
    // Those of the page before may have outlived it.
    await pipe.send('ServiceWorker.enable', undefined, session);
    await pipe.send('ServiceWorker.stopAllWorkers', undefined, session);
    await lend();
    if (!url.includes('#')) return void (await pipe.send('Page.navigate', { frameId, url }, session));
    // To another place in the page on show the engine would only scroll.
    const { executionContextId: contextId } = await pipe.send(
      'Page.createIsolatedWorld',
      { frameId },
      session,
    );
    await pipe.send('Runtime.evaluate', { expression: 'location.reload()', contextId }, session);
  };
  /** Until the frame goes on. The script runs in a world of its own, which the page does not see. */
  const hearChords = async (frameId: string, session: string) => {
    const world = { frameId, worldName: 'workbench' };
    const { executionContextId: contextId } = await pipe.send('Page.createIsolatedWorld', world, session);
    const pressed = { expression: PRESS, contextId, awaitPromise: true };
    void pipe.send('Runtime.evaluate', pressed, session).then(
      ({ result }) => result.value && letSave(true),
      () => {},
    );
    for (;;) {
      const next = { expression: NEXT_CHORD, contextId, awaitPromise: true, returnByValue: true };
      const { result } = await pipe.send('Runtime.evaluate', next, session);
      if (!result.value) return;
      tellOf(frameId, session, { kind: 'chord', chord: result.value });
    }
  };
  pipe.on('Browser.downloadWillBegin', ({ frameId, suggestedFilename: name }) => {
    const frame = watched.get(frameId);
    frame?.tell({ view: frame.view, kind: 'unsaved', name });
  });
  pipe.on('Page.navigatedWithinDocument', ({ frameId, url }, session) =>
    tellOf(frameId, session, { kind: 'moved', address: url }),
  );
  pipe.on('Page.frameStoppedLoading', async ({ frameId }, session) => {
    tellOf(frameId, session, { kind: 'stopped' });
    if (!session || sessions.get(frameId) !== session) return;
    const title = await pipe
      .send('Runtime.evaluate', { expression: 'document.title' }, session)
      .then(({ result }) => String(result.value ?? ''))
      .catch(() => '');
    if (title) tellOf(frameId, session, { kind: 'titled', title });
  });
  pipe.on('Page.frameDetached', ({ frameId, reason }) => {
    if (reason !== 'remove') return;
    watched.delete(frameId);
    sessions.delete(frameId);
  });
  pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
    listening.delete(sessionId);
    framed.delete(sessionId);
    for (const [frameId, session] of sessions) {
      if (session !== sessionId) continue;
      sessions.delete(frameId);
      leaving.delete(frameId);
    }
  });

  return {
    async watch(session, name, watcher) {
      const { frameTree } = await pipe.send('Page.getFrameTree', undefined, session);
      const found = frameTree.childFrames?.find(({ frame }) => frame.name === name);
      if (!found) throw new Error('There is no such frame.');
      await Promise.all([listen(session), intercepting]);
      watched.set(found.frame.id, { page: session, view: name, ...watcher });
    },
    async reload(session, name) {
      const [frameId = ''] =
        [...watched].find(([, { page, view }]) => page === session && view === name) ?? [];
      const own = sessions.get(frameId);
      if (own) await pipe.send('Runtime.evaluate', { expression: 'location.reload()' }, own);
      return own !== undefined;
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
const EMPTY = [{ name: 'content-type', value: 'text/html' }];

type Paused = Protocol.Fetch.RequestPausedEvent;

/** The engine adds cookies only where none are given. */
const withoutCookies = ({ headers }: Protocol.Network.Request) => ({
  headers: Object.entries({ ...headers, Cookie: '' }).map(([name, value]) => ({ name, value })),
});

const isRedirect = ({ responseStatusCode = 0 }: Paused): boolean =>
  responseStatusCode >= 300 && responseStatusCode < 400;

/** A file may be what the person has asked for. */
function showsPage(paused: Paused): boolean {
  const header = (wanted: string) =>
    paused.responseHeaders?.find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';
  const isFile = /^\s*attachment/i.test(header('content-disposition'));
  const mayRun = /^(?:$|text\/(?:html|xml)|application\/(?:xhtml\+)?xml|image\/svg)/i;
  return !!paused.responseStatusCode && !isRedirect(paused) && !isFile && mayRun.test(header('content-type'));
}

/** In the way for which browsers have a question of their own, which is switched off. */
const asksForPassword = ({ responseStatusCode, responseHeaders = [] }: Paused): boolean =>
  responseStatusCode === 401 && responseHeaders.some(({ name }) => /^www-authenticate$/i.test(name));

/** Nobody frames a redirect. */
const forbidsFraming = (paused: Paused): boolean =>
  !isRedirect(paused) &&
  (paused.responseHeaders ?? []).some((header) => withoutFraming(header)[0] !== header);

interface Header {
  readonly name: string;
  readonly value: string;
}

/** The body is passed on unpacked. */
const isOfContent = ({ name }: Header) =>
  !/^(content-encoding|content-length|transfer-encoding)$/i.test(name);

/** The header as it may stay: a server's word against being framed is meant for strangers. */
function withoutFraming(header: Header): Header[] {
  const name = header.name.toLowerCase();
  if (name === 'x-frame-options') return [];
  if (name !== 'content-security-policy' || !/frame-ancestors/i.test(header.value)) return [header];
  const value = header.value
    .split(';')
    .filter((rule) => !/^\s*frame-ancestors\b/i.test(rule))
    .join(';');
  return value.trim() ? [{ name: header.name, value }] : [];
}
