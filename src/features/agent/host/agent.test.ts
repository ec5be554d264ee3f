/*
 * Drives the host side of the agent through a fake bridge and a scripted platform, and checks both
 * what the page hears and what the platform is sent. Registration puts its functions into two
 * maps, from which the tests call them as the page would. Pushes land in one list in their order,
 * and requests are read back from the platform. All tests share these, so the list is emptied
 * before each test and the platform reset after it. Shell commands really run, with node and
 * python3, in a temporary folder.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { html, json, stream } from '../../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../../dev/platform/platform.ts';
import type { PushChannel, PushNote, RequestChannel, SendChannel } from '../../../bridge/channel.ts';
import type { Bridge, PageWindow } from '../../../bridge/host/bridge.ts';
import { loadConfig } from '../../config/host/config.ts';
import { DEFAULT_TIMEOUT } from '../../messages/messages.ts';
import { createPlatformClient } from '../../platform/host/client.ts';
import { VIRTUAL_DEVICE } from '../../serial/channels.ts';
import { openSerial, type Serial } from '../../serial/host/connection.ts';
import { openWorkspace } from '../../workspace/host/active.ts';
import { agentChannels } from '../channels.ts';
import type { AgentRequest, PromptRequest, ShellResult, ShellResumeRequest } from '../protocol.ts';
import { registerAgent } from './register.ts';

/** What the page heard: the run's number, the channel where it is not that of the events, the payload. */
type Heard = [run: number | undefined, payload: unknown] | [run: number | undefined, string, unknown];

const AGENT = 'sorvik/ai-chat-stream';
const listeners = new Map<string, (payload: unknown, from: PageWindow) => void>();
const handlers = new Map<string, (payload: unknown) => unknown>();
/**
 * The three mocks stand for services that the agent reports to or calls; only this one is asserted
 * on, so only this one is reset between tests.
 */
const reportError = vi.fn();
const track = vi.fn();
const callTool = vi.fn();
const page = { onClosed() {} } as unknown as PageWindow;
let serial: Serial;
/**
 * Replaced by a new array before each test, so a helper has to read the variable anew and not keep
 * the array.
 */
let heard: Heard[];
let platform: Platform;

// The platform starts first because its address goes into the configuration. Registration happens
// once for all tests, so whatever the host remembers, such as an open folder, carries over from
// one test to the next.
beforeAll(async () => {
  platform = await startPlatform();
  const config = loadConfig({ appFolder: '/nowhere', env: { APP_URL: platform.url } });
  const bridge = {
    handle: (channel: RequestChannel<unknown, object>, answer: never) => handlers.set(channel.name, answer),
    listen: (channel: SendChannel<unknown>, run: never) => listeners.set(channel.name, run),
    push(_: PageWindow, { name }: PushChannel<unknown>, payload: unknown, note?: PushNote) {
      // Stream events are by far the most frequent, so they go in as pairs; a push on another
      // channel keeps its name as the middle of three.
      const isEvent = name === agentChannels.onAiAgentStreamEvent.name;
      heard.push(isEvent ? [note?.run, payload] : [note?.run, name, payload]);
    },
    deliver: async () => {},
  } as unknown as Bridge;
  serial = openSerial(bridge);
  registerAgent({
    bridge,
    config,
    platform: createPlatformClient({ config, account: () => ({ userUuid: '', userEmail: '' }) }),
    reports: { reportError },
    telemetry: { track },
    mcp: { callTool, noteCommand: async () => {} },
    serial,
    servers: { environment: async () => ({}), take: () => () => {}, end: async () => {} },
    // Runs the command straight away and reports nothing lost or copied; these values come back in
    // the message that a command is done.
    keepNamed: async (_paths, _turn, run) => ({ result: await run(), lost: 0, copies: [] }),
  });
});
beforeEach(() => {
  heard = [];
  reportError.mockReset();
});
// Tests count requests from index 0, so none may be left over from the test before.
afterEach(() => platform.reset());
afterAll(() => platform.close());

const send = <P>(channel: SendChannel<P>, payload?: P) => listeners.get(channel.name)!(payload, page);
/**
 * The blanks around Hi and the empty agent are deliberate: they show that the host trims the
 * message and fills in a model. The run stands last, so a request cannot replace it.
 */
const start = (run: number, request: Partial<AgentRequest> = {}) =>
  send(agentChannels.startAiAgentStream, {
    message: ' Hi ',
    context: {},
    history: [],
    agent: '',
    ...request,
    run,
  });
/** Waits for the end of a run's stream and gives what came until then. */
async function untilEnd(run: number): Promise<Heard[]> {
  // A run ends with either done or error, and this accepts both; the caller has to check which of
  // them came. What it gives back is the whole list, with events of other runs in it.
  const end = expect.objectContaining({ type: expect.stringMatching(/^(done|error)$/) });
  await expect.poll(() => heard.at(-1)).toEqual([run, end]);
  return heard;
}
/** Begins an answer and never ends it. */
const endless = stream({ type: 'one' }, { end: 'silent' });
/** As what stands before the platform says it. */
const timedOut = {
  ...html('<!DOCTYPE html><title>524: A timeout occurred</title><p>Security by Cloudflare</p>'),
  status: 524,
};

test('every event comes back with the number of its run, which the platform never sees', async () => {
  const event = { type: 'final', unknown: { to: ['the', 'host'] } };
  platform.script(AGENT, stream(event));
  start(7);
  expect(await untilEnd(7)).toEqual([
    [7, event],
    [7, { type: 'done' }],
  ]);
  // Compared as a whole, so a run number that slipped into the body would fail here.
  expect(platform.requests(AGENT)[0]?.body).toEqual({
    message: 'Hi',
    context: {},
    history: [],
    agent: 'gemini3_flash',
  });
});

test('a second stream takes the place of the first, and can itself be stopped', async () => {
  // Answers are used up in the order of the requests: the first start hangs, the second ends, the
  // third hangs again.
  platform.script(AGENT, endless, stream({ type: 'new' }), endless);
  const isCancelled = (at: number) => expect.poll(() => platform.requests(AGENT)[at]?.cancelled).toBe(true);
  start(1);
  // The first stream must have delivered its event before the second start, or the expected list
  // would lack it.
  await expect.poll(() => heard).toHaveLength(1);
  start(2);
  // Run 1 gets neither done nor error when it is replaced: its one event is all that the page
  // hears of it.
  expect(await untilEnd(2)).toEqual([
    [1, { type: 'one' }],
    [2, { type: 'new' }],
    [2, { type: 'done' }],
  ]);
  await isCancelled(0);
  start(3);
  // Three entries are there already; the fourth is the first event of run 3, which shows that
  // there is a stream to stop.
  await expect.poll(() => heard).toHaveLength(4);
  send(agentChannels.stopAiAgentStream);
  await isCancelled(2);
  // A stop is silent as well: no done and no error is added to the four.
  expect(heard).toHaveLength(4);
});

test('a request without words starts nothing', () => {
  start(1, { message: '  ' });
  // Read without waiting, so the refusal has to be pushed before the call returns.
  expect(heard).toEqual([[1, { type: 'error', message: 'Message is required.' }]]);
  expect(platform.requests()).toEqual([]);
});

test('a slow model that takes too long gives way to the fast one, once', async () => {
  // Both tries time out, so the test also shows that the fast model's failure is final and starts
  // no third request.
  platform.script(AGENT, timedOut, timedOut);
  start(1, { agent: 'Gemini-3.1-Pro' });
  expect(await untilEnd(1)).toEqual([
    [
      1,
      {
        type: 'status',
        status: 'loading',
        kind: 'latency_fallback',
        message: 'Optimizing response speed…',
      },
    ],
    [1, expect.objectContaining({ type: 'error', message: DEFAULT_TIMEOUT, transient_network: false })],
  ]);
  expect(platform.requests(AGENT).map(({ body }) => (body as AgentRequest).agent)).toEqual([
    'Gemini-3.1-Pro',
    'gemini3_flash',
  ]);
  // Each of the two time-outs is reported, also the one that the second try was meant to cover.
  expect(reportError).toHaveBeenCalledTimes(2);
});

test.each(['auto', 'gemini3_flash', 'pro-flash'])('%s gets no second try', async (agent) => {
  platform.script(AGENT, timedOut);
  start(1, { agent });
  // A second try would first push a status event, so a single entry means that the error came at
  // once.
  expect(await untilEnd(1)).toHaveLength(1);
});

// Each row has the platform's answer and the fields in which the told error differs from the
// defaults below. Those are spread last, which lets the first row turn requires_login to true.
test.each([
  [json({ message: 'Sign in.', requires_login: true }, 401), { message: 'Sign in.', requires_login: true }],
  [json({ success: false, message: 'No credit left.' }), { message: 'No credit left.' }],
  [{ ...html('<html>nginx'), status: 413 }, { message: expect.stringMatching(/^This is too large/) }],
])('a failure other than a time-out is told at once', async (answer, told) => {
  platform.script(AGENT, answer);
  start(1, { agent: 'pro' });
  const { status } = answer;
  const about = { requires_login: false, transient_network: false, dev_detail: '' };
  expect(await untilEnd(1)).toEqual([[1, { type: 'error', status, ...about, ...told }]]);
  // In contrast to a time-out, these are answers that the person can act on, and they are not
  // reported.
  expect(reportError).not.toHaveBeenCalled();
});

describe('the answer to a pause for a shell command', () => {
  const RESUME = 'sorvik/ai-chat-terminal-resume';
  // The temporary folder may be reached through a symbolic link, so its real path is taken before
  // it is opened as the workspace.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'agent-')));
  afterAll(() => rmSync(folder, { recursive: true }));

  const answer = (run: number, request: Partial<ShellResumeRequest>) =>
    send(agentChannels.startAiAgentTerminalResumeStream, {
      terminal_id: 'term_1',
      command: '',
      user_denied: false,
      ...request,
      run,
    });
  const posted = () => platform.requests(RESUME).map(({ body }) => body as { result: ShellResult });
  // What the agent gets for a command that never started: no exit code, which is not the same as
  // an exit code of 0.
  const notRun = { ok: false, exit_code: null, stdout: '', stderr: '' };
  // What the page sends along when it could not save its files before the command. The
  // flush_reason in it does not reach the platform, as the expected result below shows.
  const flushFailure = {
    ...notRun,
    ok: false,
    user_denied: false,
    exit_code: null,
    error: 'Disk full',
    flush_failed: true,
    flush_reason: 'flush_threw',
  } as const;

  // Both checks come before any other decision: a wrong id is refused even where the person has
  // declined, a blank command even where the shell is to be skipped.
  test.each<[string, Partial<ShellResumeRequest>, string]>([
    ['a wrong id', { terminal_id: 'x', user_denied: true }, 'terminal_id is required.'],
    ['no command', { command: ' ', skip_shell: true }, 'command is required.'],
  ])('%s is refused and nothing posted', async (_, request, message) => {
    answer(1, request);
    expect(await untilEnd(1)).toMatchObject([[1, { type: 'error', message }]]);
    expect(posted()).toEqual([]);
  });

  // The first row carries a failed save too, but the person's refusal wins. The last row needs
  // that no folder has been opened yet, so it must stay ahead of the tests that call
  // openWorkspace.
  test.each<[string, Partial<ShellResumeRequest>, object]>([
    [
      'declined',
      { user_denied: true, skip_shell: true, result: flushFailure },
      { ...notRun, user_denied: true, error: 'User declined to run the shell command in the workspace.' },
    ],
    [
      'without its files',
      { skip_shell: true, result: flushFailure },
      { ...notRun, user_denied: false, error: 'Disk full', flush_failed: true },
    ],
    [
      'without a folder',
      { command: 'sudo ls' },
      { ...notRun, error: 'No workspace folder is open in the IDE.' },
    ],
  ])('%s, the command does not run and the agent hears why', async (_, request, result) => {
    answer(1, request);
    expect((await untilEnd(1)).at(-1)).toEqual([1, { type: 'done' }]);
    expect(posted()).toEqual([{ terminal_id: 'term_1', result }]);
  });

  // The same command as in the last row above; with a folder open, the reason is now the
  // allowlist.
  test('a command that the rules refuse is not run either', async () => {
    openWorkspace(folder);
    answer(1, { command: 'sudo ls' });
    await untilEnd(1);
    expect(posted()).toEqual([
      { terminal_id: 'term_1', result: { ...notRun, error: expect.stringContaining('"sudo"') } },
    ]);
  });

  test('a command runs in the open folder, and the page sees it live', async () => {
    openWorkspace(folder);
    platform.script(RESUME, stream({ type: 'final' }));
    // The assignment does two things at once: node prints its value, 3, and then exits with it.
    const command = 'node -p "process.exitCode = 3"';
    answer(4, { command });
    // The page hears of the command first, from its start to its status; only then comes the
    // stream that the platform sends in return for the result.
    const [start, chunk, done, status, ...rest] = await untilEnd(4);
    expect([start, done]).toEqual([
      [4, 'terminal:agent-run-start', { command }],
      [4, 'terminal:agent-run-done', { command, ok: false, exit_code: 3, lost: 0, copies: [] }],
    ]);
    expect(chunk).toEqual([4, 'terminal:agent-chunk', { kind: 'stdout', chunk: '3\n' }]);
    // The status shows the output trimmed, as 3, while the live chunk and the posted result keep
    // the line break.
    expect(status).toEqual([
      4,
      expect.objectContaining({
        status: 'error',
        exit_code: 3,
        output: '3',
        message: `Ran ${command} — exit 3`,
      }),
    ]);
    expect(rest).toEqual([
      [4, { type: 'final' }],
      [4, { type: 'done' }],
    ]);
    expect(posted()[0]?.result).toEqual({ ok: false, exit_code: 3, stdout: '3\n', stderr: '', error: '' });
  });

  test('what a command unpacks stays in the folder', async () => {
    openWorkspace(folder);
    writeFileSync(join(folder, 'evil'), '');
    const path = `../${basename(folder)}-outside`;
    // The archive gets one member whose name leads out of the folder: for a folder agent-x it is
    // ../agent-x-outside. Without -P, tar would strip the leading ../ and there would be nothing
    // to refuse.
    execFileSync('tar', ['-cPf', 'a.tar', `--transform=s|evil|${path}|`, 'evil'], { cwd: folder });
    answer(1, { command: 'python3 -m tarfile -e a.tar' });
    await untilEnd(1);
    expect(posted()[0]?.result.stderr).toContain('outside the destination');
    // The message alone would not prove it, so the disk is looked at too.
    expect(existsSync(join(folder, path))).toBe(false);
  });

  test('a server that shows all files of a folder shows them to this machine alone', async () => {
    openWorkspace(folder);
    answer(1, { command: 'python3 -m http.server 0' });
    const said = () => JSON.stringify(heard);
    await expect.poll(said, { timeout: 20_000 }).toMatch(/Serving HTTP on 127\.0\.0\.1/);
    // The server never ends by itself; the wait for its posted result keeps this run from reaching
    // into the next test.
    send(agentChannels.stopAiAgentTerminalResumeStream);
    await expect.poll(posted).toHaveLength(1);
  });

  test('a stop ends a running command, the agent hears of it, and the page hears nothing more', async () => {
    openWorkspace(folder);
    // Run 2 posts first and gets the answer that ends; the stopped command posts second and gets
    // the endless one, which the host has to cancel.
    platform.script(RESUME, stream({ type: 'final' }), endless);
    writeFileSync(join(folder, 'wait.js'), 'console.log("begun"); setInterval(() => {}, 1000)');
    answer(1, { command: 'node wait.js' });
    // The start and the printed word: from here on the command is surely running.
    await expect.poll(() => heard).toHaveLength(2);
    send(agentChannels.stopAiAgentTerminalResumeStream);
    answer(2, { user_denied: true });
    await untilEnd(2);
    // A copy, because later pushes would change the list itself and the comparison at the end
    // would prove nothing.
    const before = [...heard];
    await expect.poll(() => platform.requests(RESUME)[1]?.cancelled).toBe(true);
    // The word begun was printed and heard live, yet the posted result has an empty stdout.
    expect(posted()[1]?.result).toMatchObject({
      ok: false,
      stdout: '',
      error: 'The user stopped the command.',
    });
    expect(heard).toEqual(before);
  });
});

test('a generation without tools has a channel of its own', async () => {
  platform.script('sorvik/generate-stream', stream({ type: 'chunk', content: 'a' }));
  send(agentChannels.startAiStream, { prompt: ' a ', previousCode: 'b' });
  await expect.poll(() => heard).toHaveLength(2);
  // This request has no run number, so none comes back, and the event keeps the name of its own
  // channel.
  expect(heard[0]).toEqual([undefined, 'ide:ai-stream-event', { type: 'chunk', content: 'a' }]);
  expect(platform.requests()[0]?.body).toEqual({ prompt: 'a', previous_code: 'b', agent: 'gemini3_flash' });
});

test('what was allowed for one device goes to no other that was connected since', async () => {
  await serial.connect({ path: VIRTUAL_DEVICE, baudRate: 9600 }, page);
  const request = {
    serial_id: 'serial_1',
    data: 'pump 1',
    line_ending: 'lf',
    wait_ms: 100,
    user_denied: false,
  };
  // The approval names a port other than the one connected above, so the host must answer with a
  // failure and write nothing.
  send(agentChannels.startAiAgentSerialResumeStream, { ...request, port: '/dev/ttyUSB0', run: 4 });
  await expect.poll(() => platform.requests('sorvik/ai-chat-serial-resume')).toHaveLength(1);
  expect(platform.requests('sorvik/ai-chat-serial-resume')[0]?.body).toMatchObject({
    result: { ok: false, error: `Another device is connected by now: ${VIRTUAL_DEVICE}` },
  });
  expect(serial.snapshot().text).not.toContain('pump');
  // The connection is shared by all tests and would stay open for those that follow.
  serial.disconnect(page);
});

test('the answer to a web search is posted as it was given', async () => {
  send(agentChannels.startAiAgentResumeStream, { permission_id: 'p', approved: false, run: 5 });
  await untilEnd(5);
  // The run is taken off here as well; the other fields go out unchanged.
  expect(platform.requests('sorvik/ai-chat-resume')[0]?.body).toEqual({
    permission_id: 'p',
    approved: false,
  });
});

describe('single questions', () => {
  // These channels return their answer to the caller and do not push it, so nothing has to be
  // polled.
  const ask = <P, A>(channel: RequestChannel<P, A>, payload: P) => handlers.get(channel.name)!(payload);
  const chat = (agent = '') =>
    ask(agentChannels.aiChat, { message: 'Hi', context: {}, history: [], agent } satisfies AgentRequest);

  // In the first row the chat actions win over the reply, whatever the case of their type, and
  // message counts as their text. In the last, field a has no complaint, so the first one of b
  // replaces the general message.
  test.each<[string, object, object]>([
    [
      'the chat actions',
      {
        actions: [{ type: 'Chat', message: 'One' }, { type: 'x' }, { type: 'chat', text: ' Two ' }],
        reply: 'No',
      },
      { ok: true, text: 'One\n\nTwo', agent_mode: null, latency_notice: null },
    ],
    [
      'the reply',
      { reply: ' Yes ', latency_notice: 'Slow' },
      { text: 'Yes', latency_notice: 'Slow', actions: [] },
    ],
    [
      'a complaint about a field',
      { success: false, message: 'Validation failed', errors: { a: [], b: ['Too long.'] } },
      { ok: false, message: 'Too long.', requires_login: false },
    ],
  ])('a chat answers with %s', async (_, reply, answer) => {
    platform.script('sorvik/ai-chat', json(reply));
    expect(await chat()).toMatchObject(answer);
  });

  test('a chat that timed out on a slow model is answered by the fast one', async () => {
    // No status event can be pushed here, so the change of model is told in the latency_notice of
    // the answer.
    platform.script('sorvik/ai-chat', json({ message: 'HTTP 524' }, 524), json({ reply: 'Yes' }));
    expect(await chat('pro')).toMatchObject({ text: 'Yes', latency_notice: 'Optimizing response speed…' });
    expect(platform.requests('sorvik/ai-chat')[1]?.body).toMatchObject({ agent: 'gemini3_flash' });
  });

  // A mode is trimmed, put in lower case and renamed before it is posted: snippet becomes
  // inline_edit with its flag. For git_commit the flag inline_edit of the request is dropped.
  test.each<[PromptRequest, object, string]>([
    [{ prompt: ' a ' }, { prompt: 'a' }, 'code'],
    [{ prompt: 'a', mode: ' Explain ' }, { prompt: 'a', mode: 'explain' }, 'code'],
    [{ prompt: 'a', mode: 'snippet' }, { prompt: 'a', mode: 'inline_edit', inline_edit: true }, 'code'],
    [
      { prompt: 'a', mode: 'git_commit', inline_edit: true },
      { prompt: 'a', mode: 'commit_message', commit_message: true },
      'message',
    ],
  ])('the prompt %j is posted as %j', async (request, body, text) => {
    // The reply has both fields, so the text shows which one the mode reads.
    platform.script('sorvik/generate', json({ code: 'code', message: 'message' }));
    expect(await ask(agentChannels.aiPrompt, request)).toMatchObject({ ok: true, text });
    expect(platform.requests()[0]?.body).toEqual(body);
  });

  test('an answer without text is a failure', async () => {
    platform.script('sorvik/generate', json({}));
    const answer = await ask(agentChannels.aiPrompt, { prompt: 'a' });
    expect(answer).toMatchObject({ ok: false, message: 'AI returned no content' });
  });
});
