/**
 * Watches the frames in which the workbench shows other pages. The page itself learns nothing of a frame from
 * another origin; the engine tells where it is, what it is called and why it did not load.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { isTaken } from '../ports.ts';
import type { WebViewEvent } from './channels.ts';
import { passChords } from './frame-chords.ts';
import { holdFiles } from './frame-files.ts';
import { endLoop } from './frame-loops.ts';
import { keepSignIns } from './frame-sign-ins.ts';
import { keepAddresses } from './frame-windows.ts';
import { forbidsFraming, letIn } from './framing.ts';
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

const EMPTY = { responseCode: 200, responseHeaders: [{ name: 'content-type', value: 'text/html' }] };

type Told = WebViewEvent extends infer E ? (E extends WebViewEvent ? Omit<E, 'view'> : never) : never;

interface Frame extends FrameWatcher {
  /** Of the page around it. */
  readonly around: string;
  readonly view: string;
  /** Of its own page, while that is one from elsewhere: such a page runs on its own and is asked on its own. */
  session?: string | undefined;
  /** The engine's id of that page; none for one that has ended for want of memory, and hears nothing. */
  page?: string | undefined;
  address?: string;
  /** Its next page is one that the workbench has asked for. */
  isLed?: boolean;
  /** What has brought that page was sent, as a form is. */
  isSent?: boolean;
  /** That page holds a line to a server, over which it hears of changes. */
  isOnLine?: boolean;
}

export interface Frames {
  /** Tells about the frame of this name in the page that `session` drives. */
  watch(session: string, name: string, watcher: FrameWatcher): Promise<void>;
  load(session: string, name: string, address: string): void;
  /** Of the page that it shows. */
  addressOf(session: string, name: string): string | undefined;
  /** False while it shows no page from elsewhere. */
  reload(session: string, name: string, unasked?: boolean): Promise<boolean>;
}

export function watchFrames(pipe: Pipe): Frames {
  /** By the engine's own id of the frame. */
  const watched = new Map<string, Frame>();
  const tell = (frameId: string, event: Told) => {
    const frame = watched.get(frameId);
    frame?.tell({ view: frame.view, ...event });
  };

  const keepAddress = keepAddresses(pipe);
  const files = holdFiles(pipe, tell);
  const signIns = keepSignIns(pipe, (frameId) => watched.has(frameId));

  pipe.on('Target.attachedToTarget', async ({ sessionId, targetInfo, waitingForDebugger }) => {
    if (!waitingForDebugger) return;
    const beginning: Promise<unknown>[] = [follow(pipe, sessionId), keepAddress(sessionId)];
    const frame = watched.get(targetInfo.targetId);
    if (frame) {
      frame.session = sessionId;
      beginning.push(signIns.listen(sessionId), judge(pipe, sessionId, ['Document', 'Fetch', 'XHR']));
      beginning.push(pipe.send('Network.setCacheDisabled', { cacheDisabled: true }, sessionId));
    } else beginning.push(signIns.keepOut(sessionId));
    await Promise.all(beginning).catch(() => {});
    await pipe.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
  });

  pipe.on('Fetch.requestPaused', (paused, session) => {
    // It fails where the frame has gone on to another page.
    if (session) void answer(paused, session).catch(() => {});
  });
  async function answer(paused: Protocol.Fetch.RequestPausedEvent, session: string): Promise<unknown> {
    const { requestId, frameId, request, resourceType, responseErrorReason, responseStatusCode } = paused;
    const goOn = () => pipe.send('Fetch.continueRequest', { requestId }, session);
    const frame = resourceType === 'Document' ? watched.get(frameId) : undefined;
    const fail = (reason: string) => {
      const failed = { kind: 'failed', code: ERROR_CODES[reason] ?? FAILED, address: request.url } as const;
      if (frame) tell(frameId, failed);
    };
    if (frame && !frame.mayShow(request.url)) {
      fail('BlockedByClient');
      return pipe.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }, session);
    }
    if (responseErrorReason) {
      fail(responseErrorReason);
      return goOn();
    }
    if (!responseStatusCode) {
      if (!frame || !(await signIns.begin(paused, session, !frame.session))) return goOn();
      return pipe.send('Fetch.fulfillRequest', { requestId, ...EMPTY }, session);
    }
    await signIns.answer(paused);
    const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
    if (!frame || isRedirect) return goOn();
    if (responseStatusCode === 204 || isFile(paused)) {
      signIns.stay(frameId);
      return goOn();
    }
    frame.isSent = request.method !== 'GET';
    if (asksForPassword(paused)) fail('PasswordMissing');
    await files.begin(paused);
    return forbidsFraming(paused) ? letIn(pipe, paused, session) : goOn();
  }

  /** A frame with a session of its own is also told of by the page around it. */
  const isOf = (frameId: string, session: string | undefined) =>
    (watched.get(frameId)?.session ?? session) === session;
  pipe.on('Page.frameStartedLoading', ({ frameId }, session) => {
    if (isOf(frameId, session)) tell(frameId, { kind: 'started' });
  });
  pipe.on('Page.navigatedWithinDocument', ({ frameId, url }, session) => {
    if (isOf(frameId, session)) tell(frameId, { kind: 'moved', address: url });
  });
  pipe.on('Page.frameNavigated', ({ frame }, session) => {
    const known = watched.get(frame.id);
    if (!session || !known || !isOf(frame.id, session)) return;
    known.page = frame.loaderId;
    known.isOnLine = false;
    const address = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    known.address = address;
    tell(frame.id, { kind: 'moved', address });
    if (address === 'about:blank') void forgetWorkers(pipe, session).catch(() => {});
    if (signIns.arrive(frame, address, session) && known.session) {
      const { isLed } = known;
      known.isLed = false;
      void besidePage(pipe, frame.id, session)
        .then((evaluate) =>
          Promise.all([files.hearPress(evaluate), evaluate(passChords(known.sign)), evaluate(NOTE_ENTERED)]),
        )
        .catch(() => {})
        // "Back" leads no further: to what was shown before, maybe of another project. The engine may tell of a page before it
        // notes that for "Back", but not before the page has answered.
        .then(() => (isLed ? pipe.send('Page.resetNavigationHistory', undefined, known.around) : undefined))
        .catch(() => {});
      // While a page is on its way, the engine takes this too late for what that loads first.
      const cacheDisabled = IN_TURNS.test(new URL(address).hostname);
      void pipe.send('Network.setCacheDisabled', { cacheDisabled }, session).catch(() => {});
    }
  });
  const noteLine = (session: string | undefined) => {
    for (const frame of watched.values()) if (session && frame.session === session) frame.isOnLine = true;
  };
  pipe.on('Network.webSocketCreated', (_, session) => noteLine(session));
  pipe.on('Network.requestWillBeSent', ({ type }, session) => {
    if (type === 'EventSource') noteLine(session);
  });
  pipe.on('Page.frameStoppedLoading', async ({ frameId }, session) => {
    if (!isOf(frameId, session)) return;
    tell(frameId, { kind: 'stopped' });
    if (!watched.get(frameId)?.session) return;
    const { result } = await pipe
      .send('Runtime.evaluate', { expression: 'document.title' }, session)
      .catch(() => ({ result: { value: '' } }));
    if (result.value) tell(frameId, { kind: 'titled', title: String(result.value) });
  });

  pipe.on('Target.targetCrashed', ({ targetId }) => {
    const frame = watched.get(targetId);
    if (frame) frame.page = undefined;
  });
  pipe.on('Page.frameDetached', ({ frameId, reason }) => {
    if (reason === 'remove') watched.delete(frameId);
  });
  pipe.on('Target.detachedFromTarget', ({ sessionId }) => {
    for (const frame of watched.values()) if (frame.session === sessionId) frame.session = undefined;
  });

  const find = (session: string, name: string) =>
    [...watched].find(([, { around, view }]) => around === session && view === name);
  const fail = (): never => {
    throw new Error('There is no such frame.');
  };
  return {
    async watch(session, name, watcher) {
      const { frameTree } = await pipe.send('Page.getFrameTree', undefined, session);
      const found = frameTree.childFrames?.find(({ frame }) => frame.name === name) ?? fail();
      await Promise.all([
        follow(pipe, session),
        judge(pipe, session, ['Document']),
        forgetWorkers(pipe, session),
      ]);
      watched.set(found.frame.id, { around: session, view: name, ...watcher });
    },
    addressOf: (session, name) => find(session, name)?.[1].address,
    load(session, name, url) {
      const [frameId, frame] = find(session, name) ?? fail();
      signIns.leave(frameId);
      frame.isLed = true;
      void endLoop(pipe, frame);
      // It answers once the page does.
      void pipe.send('Page.navigate', { frameId, url }, session).catch(() => {});
    },
    async reload(session, name, unasked = false) {
      const [frameId, frame] = find(session, name) ?? [];
      if (!frameId || !frame?.session || !frame.page) return false;
      if (unasked && (frame.isSent || frame.isOnLine)) return true;
      void endLoop(pipe, frame);
      if (unasked) {
        // Until then the page stays, and with it the place to which somebody has scrolled.
        const { address = '' } = frame;
        await untilServed(address);
        if (frame.address !== address) return true;
        const isKept = await (await besidePage(pipe, frameId, frame.session))('reloadUnlessEntered()');
        if (isKept) tell(frameId, { kind: 'kept' });
      } else await pipe.send('Runtime.evaluate', { expression: 'location.reload()' }, frame.session);
      return true;
    },
  };
}

const MOST_TRIES = 20;
const AGAIN_MS = 500;

/** Many a server begins anew with each change that it hears of. */
async function untilServed(address: string): Promise<void> {
  const { hostname, port, protocol } = new URL(address);
  const at = Number(port) || (protocol === 'https:' ? 443 : 80);
  // Only browsers know the names below it.
  const host = hostname.replace(/^\[|\]$|^.+\.(?=localhost)|\.$/g, '');
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    if (await isTaken(at, host)) return;
    await sleep(AGAIN_MS);
  }
}

const follow = (pipe: Pipe, session: string) =>
  Promise.all([
    pipe.send('Page.enable', undefined, session),
    pipe.send(
      'Target.setAutoAttach',
      { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'iframe' }] },
      session,
    ),
  ]);

/** `answers` are those that a page waits for. */
const judge = (pipe: Pipe, session: string, answers: readonly Protocol.Network.ResourceType[]) =>
  pipe.send(
    'Fetch.enable',
    {
      patterns: [
        { resourceType: 'Document', requestStage: 'Request' },
        ...answers.map((resourceType) => ({ resourceType, requestStage: 'Response' as const })),
      ],
    },
    session,
  );

/** Runs scripts in a world of their own, which the page does not see, until the frame goes on. */
async function besidePage(pipe: Pipe, frameId: string, session: string) {
  const world = { frameId, worldName: 'workbench' };
  const { executionContextId: contextId } = await pipe.send('Page.createIsolatedWorld', world, session);
  return async (expression: string): Promise<unknown> => {
    const wanted = { expression, contextId, awaitPromise: true, returnByValue: true };
    return (await pipe.send('Runtime.evaluate', wanted, session)).result.value;
  };
}

/**
 * Lets one load the page again from beside it, unless it holds what somebody has entered, or is about to: it would be lost. Until
 * its server answers, which may take a while after a change, they can begin to.
 */
const NOTE_ENTERED = `(() => {
  const fields = new Set();
  let isLeaving = false;
  const holdsEntered = () =>
    (document.hasFocus() && document.activeElement?.matches('input, textarea, select, [contenteditable]')) ||
    [...fields].some((field) => field.isConnected && (field.value || field.textContent));
  const stay = () => {
    if (!holdsEntered()) return false;
    if (isLeaving) stop();
    isLeaving = false;
    return true;
  };
  addEventListener('focusin', stay, { capture: true });
  addEventListener('input', ({ target }) => stay(fields.add(target)), { capture: true });
  globalThis.reloadUnlessEntered = () => {
    if (stay()) return true;
    isLeaving = true;
    location.reload();
  };
})()`;

/** Hosts of this machine, where one project's server follows the other: what was kept of the one would show in the other. */
const IN_TURNS = /^(?:(?:.+\.)?localhost\.?|[\d.]+|\[.+\])$/;

/**
 * Most projects have their server at one of a few addresses. A worker that a page of one has left there would answer in the
 * place of the next one, and hear all that is typed into its pages.
 */
const forgetWorkers = (pipe: Pipe, session: string): Promise<unknown> =>
  pipe.send(
    'Storage.clearDataForOrigin',
    { origin: '*', storageTypes: 'service_workers,cache_storage' },
    session,
  );

/** One to save: the frame goes on showing its page. */
const isFile = ({ responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent) =>
  responseHeaders.some(
    ({ name, value }) => /^content-disposition$/i.test(name) && /^\s*attachment/i.test(value),
  );

/** In the way for which browsers have a question of their own, which is switched off. */
const asksForPassword = ({ responseStatusCode, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent) =>
  responseStatusCode === 401 && responseHeaders.some(({ name }) => /^www-authenticate$/i.test(name));
