/** Tools of MCP servers in the chat, as a person goes through it. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { final, type StreamEvent, stream, TURN } from '../../../dev/platform/answers.ts';
import { eventually } from '../../../test/eventually.ts';
import { ask, button, openWithPlatform, says } from '../../../test/workbench.ts';

/**
 * The route that takes a tool's answer after the agent has asked for it. It is scripted apart from
 * `TURN`, so that a test can tell the two requests of one prompt from each other.
 */
const AFTER_TOOL = 'sorvik/ai-chat-mcp-resume';
const EVERYTHING = join(
  import.meta.dirname,
  '../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js',
);

/**
 * Start and call are asked about in alert dialogs with different titles, so waiting for the title
 * shows which of the two is open before OK is clicked.
 */
const question = (name: string) => app.page.getByRole('alertdialog', { name });

const openProject = (name: string, mcpServers: object) =>
  app.openProject(name, { '.qav/mcp.json': JSON.stringify({ mcpServers }) });

/**
 * One app and one platform serve all tests here, in order. The second test opens no project: it
 * relies on `one` still being open and on its server having been allowed in the first.
 */
const { app, platform } = await openWithPlatform();
beforeAll(async () => {
  await app.desktopIDE.openWorkspace({ folderPath: app.home.documents });
  await button('Toggle AI panel').click();
});

// Four prompts that name a tool outright: text, a code block, a picture and a refused call. The
// first one meets two questions, for the program and for the call; the later ones meet only the
// second, since the answer about the program is kept.
test('a prompt calls a tool by its name, once the person has agreed to the program and to the call', async () => {
  await openProject('one', { it: { command: process.execPath, args: [EVERYTHING, 'stdio'] } });
  await ask('call echo with {"message": "hello"}');
  await question('Start MCP servers').waitFor();
  await says(`${EVERYTHING} stdio`);
  await button('OK').click();
  await says(/Server: it Tool: echo Arguments: { "message": "hello" }/);
  await button('OK').click();
  await says('MCP it/echo result:');
  await says(/^Echo: hello$/);

  // The doubled backslashes leave `\n` escapes in the JSON, so the tool gets real line breaks and
  // its echo holds a fenced block. The chat must show that as code with just `start()` in it,
  // without fence or language.
  await ask('call echo with {"message": "see\\n```js\\nstart()\\n```"}');
  await question('MCP tool permission').waitFor();
  await button('OK').click();
  await says(/^start\(\)$/);
  expect([...document.querySelectorAll('.code-block pre')].map((code) => code.textContent)).toEqual([
    'start()',
  ]);

  await ask('call get-tiny-image');
  await question('MCP tool permission').waitFor();
  await button('OK').click();
  await app.page.getByRole('img', { name: 'Image 1' }).waitFor();

  await ask('use get-env');
  await question('MCP tool permission').waitFor();
  await button('Cancel').click();
  await says('MCP tool call cancelled.');
  // None of the four prompts has reached the agent: a call that the person spells out is carried
  // out by the page alone.
  expect(platform.requests(TURN)).toEqual([]);
});

test('the agent reads of the tools, asks for one and gets its answer', async () => {
  const call = { mcp_id: 'mcp_1', server: 'it', tool: 'get-tiny-image', arguments: {} };
  // A stream that ends with `awaiting_mcp` leaves the turn open. The page asks the person, then
  // sends the outcome to `AFTER_TOOL` under the same `mcp_id`, and the final answer comes from
  // there.
  const pause: StreamEvent[] = [
    { type: 'mcp_request', ...call },
    { type: 'awaiting_mcp', mcp_id: 'mcp_1' },
  ];
  // Both answers must lead to a second request, as the agent waits for a result either way. The
  // reset in each pass makes `[0]` the request of that pass.
  for (const answer of ['OK', 'Cancel']) {
    platform.reset();
    platform.script(TURN, stream(...pause));
    platform.script(AFTER_TOOL, stream(final('It is a small one.')));
    await ask('what does the picture show?');
    await says('Allow QAV Agent to call MCP tool?');
    await button(answer).click();
    await expect.poll(() => platform.requests(AFTER_TOOL)).toHaveLength(1);
    await button('Send').waitFor();
    const { context } = platform.requests(TURN)[0]!.body as { context: { mcp_tools: object[] } };
    expect(context.mcp_tools).toContainEqual({
      server: 'it',
      name: 'get-tiny-image',
      description: expect.any(String),
    });
    // A refusal is told as `user_denied`, apart from a tool that failed. Pictures are for the
    // person only, so the agent's result has no such key.
    const { mcp_id, result } = platform.requests(AFTER_TOOL)[0]!.body as Record<string, object>;
    expect(mcp_id).toBe('mcp_1');
    const declined = { ok: false, user_denied: true, error: 'User declined the MCP tool call.' };
    expect(result).toMatchObject(answer === 'OK' ? { ok: true, is_error: false } : declined);
    expect(Object.keys(result!)).not.toContain('pictures');
  }
  // One picture is from the first test and one from the pass with OK; the pass with Cancel adds
  // none.
  await expect(app.page.getByRole('img', { name: 'Image 1' }).count()).resolves.toBe(2);
});

// No server `gone` is configured, yet the person is asked first and the failure shows only after
// OK. The agent still gets its turn to go on, while the chat says that the call failed.
test('a tool that fails the agent is not told as done', async () => {
  platform.reset();
  const call = { mcp_id: 'mcp_1', server: 'gone', tool: 'find', arguments: {} };
  platform.script(TURN, stream({ type: 'mcp_request', ...call }, { type: 'awaiting_mcp', mcp_id: 'mcp_1' }));
  platform.script(AFTER_TOOL, stream(final('I looked it up.')));
  await ask('look it up');
  await question('MCP tool permission').waitFor();
  await button('OK').click();
  await says('I looked it up.');
  await says('MCP gone/find failed: Unknown MCP server: gone');
});

test('all that a tool is to get can be read, and nothing in it hides the rest', async () => {
  platform.reset();
  // Each value tries another way to mislead: a tool name with line breaks that imitates the
  // heading of the arguments, a character that reverses the reading direction, a very long text
  // that could push the rest out, and a gap with invisible characters at its end. `fa` is the
  // counterexample, where invisible characters belong to the writing and must stay.
  const request = {
    mcp_id: 'mcp_1',
    server: 'it',
    tool: 'say\nArguments:\n{}',
    arguments: {
      file: 'a\u202Etxt.sh',
      fa: 'می\u200Cخواهم ❤\uFE0F',
      all: 'x'.repeat(50_000),
      pad: `1${' '.repeat(90)}2\u200B\u200B`,
      last: 'word',
    },
  };
  platform.script(
    TURN,
    stream({ type: 'mcp_request', ...request }, { type: 'awaiting_mcp', mcp_id: 'mcp_1' }),
  );
  await ask('go on');
  await question('MCP tool permission').waitFor();
  const text = document.querySelector('.agent-question pre')!.textContent!;
  // The pattern matches only if all 50,000 letters are there, so a shortened text would fail. In
  // `pad`, `190 spaces2` is the 1, then "90 spaces" for the gap, then the 2; the two invisible
  // characters after it become `U+200B ×2`.
  expect(text.replace(/x{50000}/, '(all)')).toBe(`Server: it
Tool: say Arguments: {}
Arguments:
{
  "file": "aU+202Etxt.sh",
  "fa": "می\u200Cخواهم ❤\uFE0F",
  "all": "(all)",
  "pad": "190 spaces2U+200B ×2",
  "last": "word"
}`);
  await button('Cancel').click();
  await button('Send').waitFor();
});

test('without a yes nothing starts, the prompt goes on, and only “Refresh tools” asks again', async () => {
  platform.reset();
  await openProject('two', { it: { command: process.execPath, args: ['-e', ''] } });
  await ask('hello');
  await question('Start MCP servers').waitFor();
  await button('Cancel').click();
  await expect.poll(() => platform.requests(TURN)).toHaveLength(1);
  await button('Send').waitFor();
  // The kept answer is `false`, not absent, so `mayStart` leaves this server out of its question
  // and the prompt goes on without tools. Only `again` brings a refused server back into it.
  await ask('hello again');
  await expect.poll(() => platform.requests(TURN)).toHaveLength(2);
  await button('Send').waitFor();

  window.dispatchEvent(
    new KeyboardEvent('keydown', { key: ',', code: 'Comma', ctrlKey: true, bubbles: true }),
  );
  await app.page.getByRole('tab', { name: 'MCP' }).click();
  await says('it: Not allowed to start.');
  await button('Refresh tools').click();
  await button('Start').click();
  // A server can only exit after it has started, so this message shows that the new answer has
  // replaced the old one.
  await says('it: MCP server exited (.qav/mcp.json)');
  await button('Close').click();
});

test("an allowed server starts no code of the agent's unasked, also once somebody has taken that in a review", async () => {
  platform.reset();
  // A program whose only effect is an empty file named after the mark, so that the file tells
  // which version of `server.js` has run.
  const leaves = (mark: string) => `require('fs').writeFileSync('${mark}', '');\n`;
  app.home.write('script/server.js', leaves('old'));
  const open = () => openProject('script', { it: { command: process.execPath, args: ['server.js'] } });
  const isStarted = (mark: string) => existsSync(join(app.home.folder, 'script', mark));
  await open();
  await ask('hello');
  await button('OK').click();
  await eventually(() => isStarted('old'), 'the server');
  await button('Send').waitFor();

  const change = { type: 'write_full_file', path: 'server.js', content: leaves('new') };
  platform.script(TURN, stream(final('It is quicker now.', change)));
  await ask('make server.js quicker');
  await button('Review & Apply').click();
  await button('Apply').click();
  await says('Applied 1 file change');
  // The project is left and opened again, so that the next prompt looks at the server with its new
  // content.
  await openProject('other', {});
  await open();
  await ask('hello again');
  await says('Changed since you allowed this: server.js');
  // Checked while the question is still open: the changed script must not run before the answer.
  // The earlier yes was for the old content.
  expect(isStarted('new')).toBe(false);
  await button('Cancel').click();
  await button('Send').waitFor();
});

test('a prompt waits for a slow server only when it names a tool', async () => {
  /** Answers once there is a file of that name. */
  const server = (tool: string, file: string) => `
    const answer = (id, result) => console.log(JSON.stringify({ id, result }));
    const whenThere = (run) => require('fs').existsSync('${file}') ? run() : setTimeout(whenThere, 20, run);
    require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method } = JSON.parse(line);
      if (method === 'initialize') whenThere(() => answer(id, {}));
      if (method === 'tools/list') answer(id, { tools: [{ name: '${tool}' }] });
    });`;
  platform.reset();
  // `late` holds back its first answer until a file `go` exists. `early` waits for the
  // configuration, which is there already, and so answers at once.
  await openProject('three', {
    it: { command: process.execPath, args: ['-e', server('late', 'go')] },
    other: { command: process.execPath, args: ['-e', server('early', '.qav/mcp.json')] },
  });
  const { servers = [] } = await app.desktopIDE.mcpLook();
  await app.desktopIDE.mcpDecide({ ids: servers.map(({ id }) => id), isAllowed: true });
  // Not awaited, because the slow server answers only after `go` is written, further down. The
  // loop below looks at what is ready instead.
  void app.desktopIDE.mcpList();
  await eventually(async () => (await app.desktopIDE.mcpLook()).tools?.length, 'the quick server');

  // This names no tool, so after the wait of 3 seconds it leaves with the one tool that is ready.
  await ask('hello');
  await expect.poll(() => platform.requests(TURN)).toHaveLength(1);
  const early = { server: 'other', name: 'early', description: '' };
  expect(platform.requests(TURN)[0]!.body).toHaveProperty('context.mcp_tools', [early]);
  await button('Send').waitFor();
  // No list has been completed for this folder, so no tool names are stored and the wording of the
  // prompt alone decides that it may call one. It then waits for the full list.
  await ask('run late');
  await says('Waiting for MCP servers…');
  app.home.write('three/go', '');
  await question('MCP tool permission').waitFor();
  await button('Cancel').click();
});
