/** The bridge in a tab of the platform's website, where nobody but the page itself and the platform's server answer. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import '../../../test/in-process.ts';

/**
 * The `run` is for the page alone: it must come back beside each event and must not appear in the
 * body that is sent.
 */
const AGENT = { message: 'Why?', context: {}, history: [], agent: 'auto', run: 7 };

interface Sent {
  readonly headers: Record<string, string>;
  readonly body: string;
  readonly signal: AbortSignal;
}

const posts: { path: string; headers: Record<string, string>; body: unknown }[] = [];
/**
 * Each test that lets a request out sets this first; `fetch` calls it after the request is noted
 * in `posts`.
 */
let answer: (signal: AbortSignal) => Response;
beforeEach(() => {
  posts.length = 0;
  vi.stubGlobal('fetch', async (url: string, { headers, body, signal }: Sent) => {
    posts.push({ path: new URL(url).pathname, headers, body: JSON.parse(body) });
    return answer(signal);
  });
});
// Storage and the token's tag outlive a module reset, so they are cleared by hand, or one test's
// drafts and chats would show up in the next.
afterEach(() => {
  vi.unstubAllGlobals();
  document.head.innerHTML = '';
  localStorage.clear();
});

async function openTab() {
  // Fresh modules make this a new tab: state held in modules starts over while `localStorage`
  // stays. Both imports come after the reset, so they share the same new modules.
  vi.resetModules();
  const [{ connectHost, desktopIDE }, { createTwin }] = await Promise.all([
    import('../../bridge/page/bridge.ts'),
    import('./page/twin.ts'),
  ]);
  // The twin needs somewhere to send before the bridge has given its receiver, so `tell` does
  // nothing until `connectHost` fills it in.
  let tell = (_: string): void => {};
  const ask = createTwin((text) => tell(text));
  connectHost({ send: ask, onText: (run) => void (tell = run), onClosed() {} });
  const events: unknown[] = [];
  // The run comes from the note, not from the event, and is put in front to show which stream
  // spoke.
  desktopIDE.onAiAgentStreamEvent((event, { run }) => events.push([run, event]));
  return { ide: desktopIDE, events };
}

const bytes = (text: string) => new TextEncoder().encode(text);

test('the agent is asked with the token of the page, and its events arrive however they are framed', async () => {
  document.head.innerHTML = '<meta name="csrf-token" content="abc">';
  const { ide, events } = await openTab();
  // Mixes both kinds of line ends, an event name and a data line that is not JSON. The nonsense
  // must be skipped without ending the stream.
  answer = () =>
    new Response(
      'event: x\r\ndata: {"type":"text","text":"ü"}\r\n\r\ndata: nonsense\n\ndata: {"type":"end"}\n\n',
    );
  ide.startAiAgentStream(AGENT);
  // The server sent no 'done': `readStream` adds it once the body has ended.
  await expect
    .poll(() => events)
    .toEqual([
      [7, { type: 'text', text: 'ü' }],
      [7, { type: 'end' }],
      [7, { type: 'done' }],
    ]);
  const { run: _, ...body } = AGENT;
  expect(posts).toEqual([
    {
      path: '/sorvik/ai-chat-stream',
      headers: expect.objectContaining({
        Accept: 'text/event-stream',
        'X-CSRF-TOKEN': 'abc',
        'X-KUV-IDE-Client': 'web/0.1',
      }),
      body,
    },
  ]);
});

test('a stream that was stopped, or gave way to another, says nothing more', async () => {
  const { ide, events } = await openTab();
  const streams: ReadableStreamDefaultController[] = [];
  answer = (signal) => {
    const body = new ReadableStream({
      start(control) {
        streams.push(control);
        // A real `fetch` breaks off the body when its signal fires; the copy must do so too, or
        // the silent path through the `catch` would go untested.
        signal.addEventListener('abort', () => control.error(signal.reason));
      },
    });
    return new Response(body);
  };
  ide.startAiAgentStream(AGENT);
  await expect.poll(() => streams).toHaveLength(1);
  // Nobody stops run 7: opening the line for run 8 does it.
  ide.startAiAgentStream({ ...AGENT, run: 8 });
  await expect.poll(() => streams).toHaveLength(2);
  streams[1]!.enqueue(bytes('data: {"type":"text"}\n\n'));
  await expect.poll(() => events).toEqual([[8, { type: 'text' }]]);
  ide.stopAiAgentStream();
  // Silence cannot be polled for, so a short wait gives a late 'done' or error the time to show
  // up.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(events).toHaveLength(1);
});

test('a refusal of the platform is one event with its words, and nothing follows', async () => {
  const { ide, events } = await openTab();
  // The bad status is seen before any event is read, so the refusal is reported through
  // `onFailure` and no 'done' is added.
  answer = () => Response.json({ message: 'The monthly limit is reached.' }, { status: 402 });
  ide.startAiAgentStream(AGENT);
  await expect
    .poll(() => events)
    .toMatchObject([[7, { type: 'error', message: 'The monthly limit is reached.', status: 402 }]]);
});

test('a lost connection is told as one, so that the prompt is held', async () => {
  const { ide, events } = await openTab();
  // Browsers throw a `TypeError` like this for a lost connection; `shaped` turns it into the
  // transient error expected below.
  answer = () => {
    throw new TypeError('Failed to fetch');
  };
  ide.startAiAgentStream(AGENT);
  await expect
    .poll(() => events)
    .toMatchObject([[7, { type: 'error', transient_network: true, message: /connection dropped/ }]]);
});

// Neither method has a word, so the twin refuses them by itself and `posts` stays empty.
test('what needs the desktop is refused, and no request leaves the browser', async () => {
  const { ide } = await openTab();
  expect(await ide.readFile('/etc/passwd')).toMatchObject({
    ok: false,
    message: /^Not available in the browser IDE/,
  });
  expect(await ide.gitPush({})).toMatchObject({ ok: false });
  expect(posts).toEqual([]);
});

test('settings, unsaved texts and chats outlive the tab', async () => {
  const { ide } = await openTab();
  await ide.saveSettings({ settings: { updateChannel: 'beta' } });
  // The draft belongs to window 'a'. Below, window 'b' asks for it and gets it, since no tab holds
  // the lock of 'a'; asked by 'a' itself, `takeDrafts` would leave it out.
  await ide.monacoDraftsSync({ 'untitled://a/1': { value: 'an idea', window: 'a' } });
  const transcript = { before: null, savedAt: 1, keep: 0, rest: '<p>Hi</p>' };
  await ide.writeWorkspaceChatTabs({
    folderPath: '/Browser',
    data: {
      active: 'c1',
      changed: [{ id: 'c1', title: { text: 'Hi', isGiven: false }, transcript }],
      closed: [],
    },
  });

  // The second tab shares no module with the first, so whatever it finds was read back from
  // storage.
  const { ide: next } = await openTab();
  expect(await next.getSettings()).toMatchObject({ settings: { updateChannel: 'beta' } });
  expect(await next.takeUntitledDrafts({ window: 'b' })).toMatchObject({
    drafts: { 'untitled://a/1': { value: 'an idea' } },
  });
  expect(await next.readWorkspaceChatTabs({ folderPath: '/Browser' })).toMatchObject({
    payload: { sessions: [{ title: 'Hi', outputHtml: '<p>Hi</p>' }] },
  });
});
