/*
 * Checks the local platform at three levels: the agent and the snippet writer by direct calls, the
 * sign-ins over HTTP, and scripting through the remote client. One platform on a free port is
 * started before the tests and closed after them, and the HTTP tests share it. What one of them
 * records or scripts is therefore still there for the next, which is why the test that counts
 * requests resets first. The agent tests each create an agent of their own and so don't depend on
 * order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildInlinePrompt } from '../../src/features/inline-edit/prompt.ts';
import { commandPrompt } from '../../src/features/terminal-help/command.ts';
import { createAgent } from './agent.ts';
import { type Platform, startPlatform } from './platform.ts';
import { remotePlatform } from './remote.ts';
import { writeSnippet } from './snippets.ts';

let platform: Platform;
beforeAll(async () => {
  platform = await startPlatform();
});
afterAll(() => platform.close());

test('the agent creates a page, then changes its heading', () => {
  const agent = createAgent();
  const [created] = agent.answerPrompt({ message: 'create hello.html with a heading' }).slice(-1);
  const [file] = created!.actions as { type: string; path: string; content: string }[];
  expect(file).toMatchObject({ type: 'create_file', path: 'hello.html' });
  expect(file!.content).toContain('<h1>Hello</h1>');

  // The heading has an attribute to show that the snippet to replace is taken from the file as it
  // stands, tag and all. The new text has an ampersand to show that it is escaped for HTML.
  const request = {
    message: 'Change the heading in hello.html to "Welcome & more".',
    context: { files: [{ path: 'hello.html', content: '<h1 id="top">Hi</h1>' }] },
  };
  expect(agent.answerPrompt(request).at(-1)!.actions).toContainEqual({
    type: 'apply_edit',
    file: 'hello.html',
    original_snippet: '<h1 id="top">Hi</h1>',
    new_snippet: '<h1>Welcome &#38; more</h1>',
  });
});

// Four ends of a command: success, failure with an exit code, refusal by the user, and no start at
// all. The last two both have a null `exit_code` and are told apart by `user_denied` and `error`.
// The `s` flag lets a pattern run across line breaks in the output.
test.each([
  [{ ok: true, exit_code: 0, stdout: 'v20.1.0\n', stderr: '' }, /ran and printed:.*v20\.1\.0/s],
  [{ ok: false, exit_code: 127, stdout: '', stderr: 'not found' }, /exit code 127.*not found/s],
  [{ ok: false, exit_code: null, user_denied: true }, /you declined/],
  [{ ok: false, exit_code: null, error: 'No workspace folder is open.' }, /did not run: No workspace/],
])('the agent asks to run a command and tells what happened: %j', (result, text) => {
  const agent = createAgent();
  // The last two events belong together: the request names a `terminal_id`, the pause repeats it,
  // and `resume` needs it to continue the same conversation.
  const [request, pause] = agent.answerPrompt({ message: 'Please run `node --version` now' }).slice(-2);
  expect(request).toMatchObject({ type: 'terminal_request', command: 'node --version', pending_actions: [] });
  expect(pause).toEqual({ type: 'awaiting_terminal', terminal_id: request!.terminal_id });
  const [end] = agent.resume({ terminal_id: String(request!.terminal_id), result });
  expect(end!.response_text).toMatch(text);
});

test('it edits selected code and finds commands', () => {
  const around = { fileName: 'a.js', language: 'javascript', before: 'let a;', after: 'a();' };
  // The prompts come from the application's own builders, so a change of their wording that the
  // patterns in `writeSnippet` no longer match fails here.
  const edit = (instruction: string, selected: string) =>
    writeSnippet(buildInlinePrompt({ ...around, instruction, selected }));
  expect(edit('rename a to b', '  a();\n  a = 1;\n')).toBe('  b();\n  b = 1;\n');
  expect(edit('explain', '  a();')).toBe('  // explain\n  a();');
  expect(edit('say hello', '')).toBe('// say hello');
  expect(writeSnippet(commandPrompt('find files named *.js'))).toBe("find . -name '*.js'");
  expect(writeSnippet('Write a poem')).toBeUndefined();
});

test('a sign-in in the browser ends at the callback, and its token opens the profile', async () => {
  // Nothing has to listen at this address: the redirect is left unfollowed below, and the token is
  // read from its `Location`.
  const callback = 'http://127.0.0.1:9/';
  const start = `${platform.url}/desktop-ide/auth/web-start?cb=${encodeURIComponent(callback)}`;
  expect(await (await fetch(start)).text()).toContain('<form method="post">');
  const body = new URLSearchParams({ name: 'Zoë', email: 'zoe@example.org' });
  const done = await fetch(start, { method: 'POST', body, redirect: 'manual' });
  const token = new URL(done.headers.get('location')!).searchParams.get('token');
  const profile = await fetch(`${platform.url}/api/user-profile`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  expect(await profile.json()).toMatchObject({ ok: true, name: 'Zoë', email: 'zoe@example.org' });
});

test('an application that polls hears of its own sign-in once it is done', async () => {
  // The shared `state` is what ties the sign-in at `bridge` to the application that asks at
  // `poll`.
  const at = (path: string) => `${platform.url}/desktop-ide/auth/${path}?state=abc`;
  expect(await (await fetch(at('poll'))).json()).toEqual({ authenticated: false });
  await fetch(at('bridge'), { method: 'POST', body: new URLSearchParams({ email: 'ada@example.org' }) });
  expect(await (await fetch(at('poll'))).json()).toMatchObject({
    authenticated: true,
    user_email: 'ada@example.org',
  });
});

test('a test in another process scripts the next answer and reads what was asked', async () => {
  const remote = remotePlatform(platform.url);
  await remote.reset();
  await remote.script('sorvik/ai-chat-stream', { steps: [{ type: 'final', response_text: 'scripted' }] });
  const ask = async () => {
    const body = JSON.stringify({ message: 'Hi' });
    return (await fetch(`${platform.url}/sorvik/ai-chat-stream`, { method: 'POST', body })).text();
  };
  // One scripted answer serves one request, so the second call gets what the platform says by
  // itself. Both are recorded.
  expect(await ask()).toBe('data: {"type":"final","response_text":"scripted"}\n\n');
  expect(await ask()).toContain('local platform');
  expect(await remote.requests('sorvik/ai-chat-stream')).toMatchObject([{ body: { message: 'Hi' } }, {}]);
});
