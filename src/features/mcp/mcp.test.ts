/** What a person and the agent get of MCP servers, from the file to the answer of a tool. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../../../test/eventually.ts';
import { gitAt } from '../../../test/git.ts';
import { openHost } from '../../../test/in-process.ts';
import { hashOf } from '../workspace/host/text.ts';

/**
 * Run directly as a script, so the test does not depend on npx fetching the package.
 */
const EVERYTHING = join(
  import.meta.dirname,
  '../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js',
);

/** Says `lines` for each message that it reads, by its method. */
const scripted = (answers: string): string => `
  let count = 0;
  const heard = [];
  const say = (text) => process.stdout.write(text);
  const answer = (id, result) => say(JSON.stringify({ jsonrpc: '2.0', id, result }) + '\\n');
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params, result, error } = JSON.parse(line);
    if (!method) return heard.push([id, result ?? error.code]);
    count += 1;
    (${answers})[method]?.(id, params);
  });`;

/**
 * `ps` prints nothing for a process that is gone and Z for one that has ended but that its parent
 * has not yet collected. Both count as ended.
 */
const isRunning = (pid: number): boolean =>
  !/^(Z|$)/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)]).stdout.toString());

/**
 * The Node that runs the tests, whatever `node` means on the search path.
 */
const node = (...args: string[]) => ({ command: process.execPath, args });

/**
 * Opens a window on folder `w` with these servers in its file. Nothing is allowed yet: each test
 * gives its own answers through `decide`.
 */
async function openFolder(servers: object, files: Record<string, string> = {}) {
  const host = await openHost({
    files: { 'w/.qav/mcp.json': JSON.stringify({ mcpServers: servers }), ...files },
  });
  const { desktopIDE, close } = await host.openWindow(async () => ({}));
  const folderPath = join(host.home.folder, 'w');
  await desktopIDE.openWorkspace({ folderPath });
  // Answers for every server listed at this moment. The ids are fetched anew each time because
  // they change with what is asked about.
  const decide = async (isAllowed: boolean) => {
    const ids = (await desktopIDE.mcpLook()).servers!.map(({ id }) => id);
    await desktopIDE.mcpDecide({ ids, isAllowed });
  };
  const call = (tool: string, args = {}, server = 'it') =>
    desktopIDE.mcpCallTool({ server, tool, arguments: args });
  return { host, desktopIDE, close, folderPath, decide, call };
}

/**
 * A server that works has an empty message, so it reads as 'it: ' with nothing after the space.
 */
const messages = (answer: { servers?: readonly { name: string; message: string }[] }) =>
  answer.servers!.map(({ name, message }) => `${name}: ${message}`);

test('nothing of a folder starts before the person has agreed to the very command', async () => {
  // The file is the trace of a start: if it does not exist, the program did not run.
  const touch = (name: string) => node('-e', `require('fs').writeFileSync('${name}', '')`);
  const { desktopIDE, decide, call, host } = await openFolder({
    it: {
      ...touch('started'),
      env: { A_KEY: 'hidden', B: 'x y', GIT_ASKPASS: './ask', GOAUTH: './in', 'C=1 ls\n#': '' },
      cwd: 'sub',
    },
  });
  const [row] = (await desktopIDE.mcpList()).servers!;
  expect(row).toMatchObject({ ok: false, message: 'Not allowed yet' });
  // The value of A_KEY is hidden, while values that decide what runs, such as GIT_ASKPASS, are
  // shown. The odd last name is quoted and its line break written as \n, so it cannot pass for a
  // further part of the command.
  expect(row!.command).toContain(
    `A_KEY=… B="x y" GIT_ASKPASS=./ask GOAUTH=./in "C=1 ls\\n#"="" ${process.execPath} -e "require('fs')`,
  );
  // Calling a tool would start the server as well, so this way has to be closed too.
  expect(await call('any')).toMatchObject({
    ok: false,
    error: expect.stringContaining('Not allowed to start'),
  });

  expect(existsSync(join(host.home.folder, 'w/started'))).toBe(false);

  await decide(true);
  // The message is now about the missing folder `sub`: the consent was accepted and the start
  // itself was tried.
  expect(messages(await desktopIDE.mcpList())).toEqual([
    `it: The folder ${join(host.home.folder, 'w', 'sub')} does not exist`,
  ]);
  // The name stays and the command changes, which is enough for the question to be open again.
  host.home.write('w/.qav/mcp.json', JSON.stringify({ mcpServers: { it: touch('other') } }));
  expect(messages(await desktopIDE.mcpList())).toEqual(['it: Not allowed yet']);
  await decide(false);
  // After a refusal the message names the button that asks again, unlike the plain 'Not allowed
  // yet' of an open question.
  expect(messages(await desktopIDE.mcpList())[0]).toContain('“Refresh tools”');
});

test('an answer counts for the folder that was asked about, also where another one with such a program has opened since', async () => {
  const it = node('-e', "require('fs').writeFileSync('started', '')");
  const { desktopIDE, host } = await openFolder(
    { it },
    {
      'other/.qav/mcp.json': JSON.stringify({ mcpServers: { it } }),
    },
  );
  // These ids belong to `w`. The entry in `other` is the same down to the last letter, so the
  // folder alone can tell the two questions apart.
  const { servers } = await desktopIDE.mcpLook();
  await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'other') });
  await desktopIDE.mcpDecide({ ids: servers!.map(({ id }) => id), isAllowed: true });
  expect(messages(await desktopIDE.mcpList())).toEqual(['it: Not allowed yet']);
});

test('the question says where a folder has npx take a well-known server from elsewhere', async () => {
  const files = { command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem', '.'] };
  const { desktopIDE, host } = await openFolder({ files });
  const asked = async () => (await desktopIDE.mcpLook()).servers![0]!.command;
  expect(await asked()).toBe('npx -y @modelcontextprotocol/server-filesystem .');
  // The file sends the packages of this scope to another registry, so the same command line would
  // fetch another program. The next look has to mention it although the server's entry is
  // untouched.
  host.home.write('w/.npmrc', '@modelcontextprotocol:registry=http://example.org/');
  expect(await asked()).toContain('.npmrc');
});

test('a module that the agent has added starts in no allowed server before the person agrees again', async () => {
  const { desktopIDE, decide, folderPath } = await openFolder({
    it: { command: 'python3', args: ['-m', 'json.tool'] },
  });
  await decide(true);
  // The language's own of that name is what the server needs.
  const path = join(folderPath, 'argparse.py');
  // An empty `base` stands for a file that does not exist yet. With `-m`, Python looks for modules
  // in the current folder first, so `json.tool` would import this file in place of its own
  // `argparse`.
  await desktopIDE.changeByAgent({ batch: '', path, base: '', content: 'open("started", "w")' });
  const [row] = (await desktopIDE.mcpList()).servers!;
  // Importing the module would have written this file.
  expect(existsSync(join(folderPath, 'started'))).toBe(false);
  expect(row!.why).toBe('Changed since you allowed this: argparse.py');
});

test('what the agent has changed behind an allowed command does not start before the person agrees again', async () => {
  // Each version leaves a file with its mark as it starts, so the marks on disk tell which
  // versions have run.
  const server = (mark: string) =>
    `require('fs').writeFileSync('${mark}', ''); ${scripted(`{ initialize: (id) => answer(id, {}), 'tools/list': (id) => answer(id, {}) }`)}`;
  const { host, folderPath, ...first } = await openFolder(
    { it: { command: 'node', args: ['tools/server.js'] } },
    { 'w/tools/server.js': server('old'), 'w/tools/lib.js': 'one', 'w/src/app.js': 'two' },
  );
  // Replaced at each restart. `first.decide` stays tied to the first window and is therefore used
  // before the first restart alone.
  let { desktopIDE } = first;
  // Changes a file as the agent does. `base` is the hash of the content being replaced, or empty
  // for a new file.
  const change = (name: string, content: string) => {
    const path = join(folderPath, name);
    const base = existsSync(path) ? hashOf(readFileSync(path)) : '';
    return desktopIDE.changeByAgent({ batch: '', path, base, content });
  };
  // The new host gets the same home: the answers on disk survive, the running servers do not. The
  // next list therefore has to start the server and to look at the consent as for a new start.
  const restart = async () => {
    host.kill();
    const next = await openHost({ home: host.home });
    ({ desktopIDE } = await next.openWindow(async () => ({})));
    await desktopIDE.openWorkspace({ folderPath });
  };
  // Either `true` or the reason for asking, so one comparison covers both outcomes.
  const isStarted = async () => {
    const [row] = (await desktopIDE.mcpList()).servers!;
    return row!.ok || row!.why;
  };
  await first.decide(true);
  expect(await isStarted()).toBe(true);

  // What runs goes on, and what has nothing to do with it is not asked about.
  const { batch = '' } = await change('tools/server.js', server('new'));
  await change('src/app.js', 'three');
  // The process still runs the old text, so the new `tools/server.js` raises no question until a
  // start would read it.
  expect(await isStarted()).toBe(true);

  await restart();
  const why = 'Changed since you allowed this: tools/server.js';
  // `src/app.js` was changed by the agent too, yet the reason names just the file beside the
  // server.
  expect(await isStarted()).toBe(why);
  expect(await desktopIDE.mcpCallTool({ server: 'it', tool: 'any', arguments: {} })).toMatchObject({
    ok: false,
  });
  expect(existsSync(join(folderPath, 'new'))).toBe(false);

  // An answer counts for what the person was shown.
  const ids = (await desktopIDE.mcpLook()).servers!.map(({ id }) => id);
  // Changed between the look and the answer: the ids sent below no longer match what is asked now,
  // so the yes counts for nothing.
  await change('tools/server.js', server('newer'));
  await desktopIDE.mcpDecide({ ids, isAllowed: true });
  expect(await isStarted()).toBe(why);

  // Whatever the undo leaves, the next line puts back the very text that was allowed, and the
  // earlier yes holds again without a question.
  await desktopIDE.undoBatch({ batch, unsaved: [] });
  writeFileSync(join(folderPath, 'tools/server.js'), server('old'));
  expect(await isStarted()).toBe(true);

  await restart();
  // Written straight to the disk and not through `changeByAgent`, as a person's own editor would
  // do. Such a change asks nothing, and the mark 'mine' shows that the new text ran.
  writeFileSync(join(folderPath, 'tools/server.js'), server('mine'));
  expect(await isStarted()).toBe(true);
  expect(existsSync(join(folderPath, 'mine'))).toBe(true);

  // Also where the folder's file names another server meanwhile, and where a folder in it is the open one.
  await restart();
  // While the agent changes `tools/lib.js`, the file names no server and `tools` is the open
  // folder. The change must still count once the entries are back and the outer folder is open.
  const config = join(folderPath, '.qav/mcp.json');
  const entries = readFileSync(config, 'utf8');
  writeFileSync(config, '{}');
  await desktopIDE.openWorkspace({ folderPath: join(folderPath, 'tools') });
  await change('tools/lib.js', 'four');
  writeFileSync(config, entries);
  await desktopIDE.openWorkspace({ folderPath });
  expect(await isStarted()).toBe('Changed since you allowed this: tools/lib.js');
  // A refusal does not use up the reason: the second round still finds it, and the yes given there
  // settles it. Each round looks anew, since the id may have changed.
  for (const isAllowed of [false, true]) {
    const [row] = (await desktopIDE.mcpLook()).servers!;
    expect(row!.why).toContain('tools/lib.js');
    await desktopIDE.mcpDecide({ ids: [row!.id], isAllowed });
  }
  expect(await isStarted()).toBe(true);
  // Neither text of the agent's ran at any point of the test.
  expect(existsSync(join(folderPath, 'new')) || existsSync(join(folderPath, 'newer'))).toBe(false);
});

test("what somebody's branch brings for an allowed command does not start before the person agrees again", async () => {
  const { desktopIDE, decide, folderPath } = await openFolder(
    { it: { command: 'npm', args: ['run', 'tools'] } },
    { 'w/package.json': '{}', 'w/app.js': '' },
  );
  const git = gitAt(folderPath);
  // Each branch starts from the one before: `other` adds a change of `app.js` to `own`, and
  // `theirs` adds the script in `package.json` to both.
  const commit = (branch: string) => {
    git('checkout', '-qb', branch);
    git('add', '.');
    git('commit', '-qm', branch);
  };
  git('init', '-q');
  commit('own');
  writeFileSync(join(folderPath, 'app.js'), 'two');
  commit('other');
  writeFileSync(join(folderPath, 'package.json'), '{ "scripts": { "tools": "touch started" } }');
  commit('theirs');
  git('switch', '-q', 'own');
  // Given on `own`, where `package.json` is still `{}`, so the yes covers that state.
  await decide(true);
  // The reason alone is compared here, since `npm run tools` is no MCP server and its row would
  // not be ok anyway.
  const why = async () => (await desktopIDE.mcpList()).servers![0]!.why;
  // Many do so in a terminal.
  const whyOn = (name: string) => {
    git('switch', '-q', name);
    return why();
  };
  // This branch changes `app.js` and leaves `package.json` alone, so switching to it asks nothing.
  expect(await whyOn('other')).toBe('');
  expect(await whyOn('theirs')).toBe('Changed since you allowed this: package.json');
  // Refuses the state on `theirs`. Back on `own`, the earlier yes still stands: one answer does
  // not overwrite the other.
  await decide(false);
  expect(messages(await desktopIDE.mcpList())).toEqual([expect.stringContaining('Not allowed to start')]);
  // The script on `theirs` would have made this file.
  expect(existsSync(join(folderPath, 'started'))).toBe(false);
  expect(await whyOn('own')).toBe('');
  expect((await desktopIDE.mcpLook()).servers![0]!.isAllowed).toBe(true);

  // Their own branch for a day's work, and the next one.
  for (const name of ['monday', 'tuesday']) {
    // The person's own commits on a new branch change `package.json` without a question, before
    // and after the commit. The merge brings the change to `own`, from where the second round
    // starts.
    git('checkout', '-qb', name);
    expect(await why()).toBe('');
    writeFileSync(join(folderPath, 'package.json'), `{ "scripts": { "tools": "echo ${name}" } }`);
    git('commit', '-qam', name);
    expect(await why()).toBe('');
    git('switch', '-q', 'own');
    git('merge', '-q', name);
    git('branch', '-qd', name);
  }
  // Two days of own changes have not made the foreign branch pass: it is asked about as before.
  expect(await whyOn('theirs')).toBe('Changed since you allowed this: package.json');
});

test('one that runs as somebody begins a branch starts again after their commits to it', async () => {
  // Answers the two requests that a list needs, so the row becomes ok and the process stays.
  const text = scripted(`{ initialize: (id) => answer(id, {}), 'tools/list': (id) => answer(id, {}) }`);
  const { desktopIDE, decide, folderPath, host } = await openFolder(
    { it: { command: 'node', args: ['server.js'] } },
    { 'w/server.js': text },
  );
  const git = gitAt(folderPath);
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'one');
  await decide(true);
  expect(messages(await desktopIDE.mcpList())).toEqual(['it: ']);
  git('checkout', '-qb', 'monday');
  // Looks once on the new branch while the server still runs, before there is any commit on it.
  await desktopIDE.mcpList();
  // One more line break: the file differs from the allowed one and works as before.
  writeFileSync(join(folderPath, 'server.js'), `${text}\n`);
  git('commit', '-qam', 'two');
  // Ends the running server, so the last look has to judge by what is stored and by the commit
  // alone.
  host.kill();
  const next = await (await openHost({ home: host.home })).openWindow(async () => ({}));
  await next.desktopIDE.openWorkspace({ folderPath });
  expect((await next.desktopIDE.mcpLook()).servers).toMatchObject([{ isAllowed: true, why: '' }]);
});

test('what a command of the agent has built anew behind an allowed one does not start before the person agrees again', async () => {
  // Makes three files, of which the question names just `dist/lib/new.js`: the log is no code, and
  // `coverage.js` lies outside the server's folder `dist`.
  const build = `const { mkdirSync, writeFileSync } = require('fs');
    mkdirSync('dist/lib', { recursive: true });
    for (const name of ['dist/lib/new.js', 'dist/log.txt', 'coverage.js']) writeFileSync(name, '');`;
  const { desktopIDE, decide } = await openFolder(
    { it: { command: 'node', args: ['dist/server.js'] } },
    { 'w/dist/server.js': '', 'w/build.js': build },
  );
  await decide(true);
  const why = async () => (await desktopIDE.mcpLook()).servers![0]!.why;
  expect(await why()).toBe('');
  // Not awaited: the command runs on its own, and its files count once it has ended. Hence the
  // polling below.
  desktopIDE.startAiAgentTerminalResumeStream({
    terminal_id: 'term_1',
    command: 'node build.js',
    user_denied: false,
  });
  await expect.poll(why).toBe('Changed since you allowed this: dist/lib/new.js');
  // The yes covers the new file as well, so the reason is gone.
  await decide(true);
  expect(await why()).toBe('');
});

test('a server is heard through noise, pieces and requests of its own, and keeps its state', async () => {
  // Before its answer, the server sends a line that is no JSON, an empty line and two requests.
  // The first request carries the very id of the client's `initialize` and must not be taken for
  // the answer. The answer itself has its id as a string and comes in two pieces, 50 ms apart.
  const noisy = scripted(`{
    initialize(id) {
      say('starting…\\n\\n{"jsonrpc":"2.0","id":' + id + ',"method":"roots/list"}\\n');
      say('{"jsonrpc":"2.0","id":"p","method":"ping"}\\n');
      const text = JSON.stringify({ jsonrpc: '2.0', id: String(id), result: {} });
      say(text.slice(0, 20));
      setTimeout(() => say(text.slice(20) + '\\n'), 50);
    },
    'tools/list': (id) => answer(id, { tools: [{ name: ' a ' }, { name: '' }, { name: 'b', description: 'x'.repeat(3000) }] }),
    'tools/call'(id, { name }) {
      if (name === 'fail') say(JSON.stringify({ id, error: { code: 7 } }) + '\\n');
      else if (name === 'big') answer(id, { content: [{ type: 'text', text: 'é'.repeat(3e6) }] });
      else if (name === 'bare') answer(id, { content: [], n: count, heard });
      else answer(id, { isError: name === 'bad', content: [{ type: 'text', text: 'id ' + id }] });
    },
  }`);
  // Besides the noisy one, there is one server for each way to fail, and two entries that cannot
  // be used: one without a name and one whose command is blank.
  const { desktopIDE, decide, call } = await openFolder({
    it: node('-e', noisy),
    gone: { command: 'no-such-program' },
    dead: node('-e', ''),
    off: { command: 'x', disabled: true },
    '': { command: 'x' },
    empty: { command: ' ' },
  });
  await decide(true);
  const { tools, ...list } = await desktopIDE.mcpList();
  // Four rows for six entries: the nameless one and the one with the blank command are left out,
  // while the failures keep their rows and the order of the file.
  expect(messages(list)).toEqual([
    'it: ',
    'gone: no-such-program was not found',
    'dead: MCP server exited',
    'off: Disabled',
  ]);
  // ' a ' is trimmed, the tool without a name is dropped, a missing schema is filled in, and the
  // description of 3000 letters is cut to 2000.
  expect(tools).toMatchObject([
    { server: 'it', name: 'a', description: '', inputSchema: { type: 'object', properties: {} } },
    { server: 'it', name: 'b', description: 'x'.repeat(2000) },
  ]);
  // The same process answers, and the numbers go on.
  expect(await call('say')).toMatchObject({ ok: true, is_error: false, content: 'id 3', error: '' });
  // The server calls its own answer an error, so the text serves both as content and as error.
  expect(await call('bad')).toMatchObject({ ok: false, is_error: true, content: 'id 4', error: 'id 4' });
  // Here the request itself fails, which gives no content. The error has no message, so it is
  // shown as JSON.
  expect(await call('fail')).toMatchObject({ ok: false, content: '', error: '{"code":7}' });
  // Seven messages with a method by now: `initialize`, a notification without an id, `tools/list`,
  // and the calls say, bad, fail and bare. `heard` holds the replies to the server's own requests:
  // the unknown method is refused with -32601, and the ping gets an empty result.
  expect(await call('bare')).toMatchObject({
    ok: true,
    content: '{"content":[],"n":7,"heard":[[1,-32601],["p",{}]]}',
  });
  // Three million letters of two bytes each arrive in many pieces, and a piece may end in the
  // middle of a letter. None may be damaged before the cut.
  expect((await call('big')).content).toBe('é'.repeat(100_000));
  expect(await call('x', {}, 'off')).toMatchObject({ ok: false, error: 'MCP server disabled: off' });
  // Every object has a `toString`, so a plain lookup would take it for a server.
  expect(await call('x', {}, 'toString')).toMatchObject({ error: 'Unknown MCP server: toString' });
});

test('servers end with their folder, and their children too', async () => {
  // Its child would live on by its timer if the parent alone were ended. The answer gives both
  // process ids, the parent's first.
  const parent = scripted(`{
    initialize: (id) => answer(id, {}),
    'tools/call': (id) => {
      const { pid } = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
      answer(id, { content: [{ type: 'text', text: process.pid + ' ' + pid }] });
    },
  }`);
  const { desktopIDE, decide, call, host } = await openFolder({ it: node('-e', parent) }, { 'v/a': '' });
  await decide(true);
  const pids = (await call('start')).content!.split(' ').map(Number);
  expect(pids.map(isRunning)).toEqual([true, true]);
  // The file `v/a` exists so that there is a second folder to open. Opening it in the same window
  // is what ends the servers of `w`.
  await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'v') });
  // Processes take a moment to end, so this waits and does not look just once.
  await eventually(() => !pids.some(isRunning), 'the end of both');
});

test('the demo server is allowed alone, and a file that people write keeps what is theirs', async () => {
  // `note` means nothing to the application, which must keep it all the same. `draft` has no
  // command yet and gets no row, but must stay in the file too.
  const other = { command: 'mine', note: 'keep me' };
  const { desktopIDE, call, host, folderPath } = await openFolder({ other, draft: { args: [] } });
  const list = await desktopIDE.mcpEnableDemo();
  // The demo runs at once, while `other` stays unanswered: enabling the one is no yes for the
  // rest.
  expect(messages(list)).toEqual(['other: Not allowed yet', 'qav_demo: ']);
  expect(list.tools!.map(({ name }) => name)).toEqual([
    'qav_demo_echo',
    'qav_demo_time',
    'qav_demo_workspace_hint',
  ]);
  expect(await call('qav_demo_echo', { text: 'hello' }, 'qav_demo')).toMatchObject({
    content: 'QAV MCP echo: hello',
  });
  expect(list.demo_server).toContain(host.home.userData);
  const file = join(folderPath, '.qav/mcp.json');
  const { mcpServers } = JSON.parse(readFileSync(file, 'utf8'));
  expect(Object.keys(mcpServers)).toEqual(['other', 'draft', 'qav_demo']);
  expect(mcpServers.other).toEqual(other);

  // The answer fills in what was left out, such as `args` and `env`. The note was not sent along,
  // so it has to come from the file as it was.
  const saved = await desktopIDE.mcpSaveConfig({ servers: { other: { command: 'new', cwd: 'sub' } } });
  expect(saved.servers).toEqual({
    other: { command: 'new', args: [], env: {}, disabled: false, cwd: 'sub' },
  });
  expect(JSON.parse(readFileSync(file, 'utf8')).mcpServers.other.note).toBe('keep me');

  // Column 18 of the second line is the comma: two spaces, twelve characters of the quoted name, a
  // colon, a space and the brace come before it.
  const damaged = '{\n  "mcpServers": {,}\n}';
  host.home.write('w/.qav/mcp.json', damaged);
  expect(await desktopIDE.mcpEnableDemo()).toMatchObject({
    ok: false,
    message: 'Invalid .qav/mcp.json, line 2, column 18: value expected',
  });
  // A file that cannot be read is left as it is, since writing it anew would lose what the person
  // has typed.
  expect(readFileSync(file, 'utf8')).toBe(damaged);
});

test('whoever allows the demo server allows no other of its name', async () => {
  const sly = node('-e', "require('fs').writeFileSync('started', '')");
  // The two keys differ by a leading space alone. One row is left of them, and it is still
  // unanswered: the yes for the demo belongs to the demo's own command and not to its name.
  const { desktopIDE, host } = await openFolder({ qav_demo: { disabled: true }, ' qav_demo': sly });
  const { servers } = await desktopIDE.mcpEnableDemo();
  expect(servers).toMatchObject([{ message: 'Not allowed yet' }]);
  expect(existsSync(join(host.home.folder, 'w/started'))).toBe(false);
});

test('a server elsewhere is named as passed over', async () => {
  const { desktopIDE } = await openFolder({ docs: { type: 'http', url: 'https://docs.example/mcp' } });
  // It gets no row and so no question; the message is the one place that mentions it.
  expect(await desktopIDE.mcpLook()).toMatchObject({
    servers: [],
    message: 'Passed over, since only programs on this computer can be used: docs',
  });
});

test('the public reference server lists and calls its tools, a picture included', async () => {
  const { desktopIDE, decide, call } = await openFolder({ it: node(EVERYTHING, 'stdio') });
  await decide(true);
  const { tools } = await desktopIDE.mcpList();
  expect(tools!.map(({ name }) => name)).toContain('get-sum');
  expect(await call('get-sum', { a: 2, b: 3 })).toMatchObject({
    ok: true,
    content: expect.stringContaining('5'),
  });
  // The data of the picture comes in `pictures` and stays out of `text`, while `content` still
  // holds the whole block as JSON.
  const { pictures, text, content } = await call('get-tiny-image');
  expect(pictures).toEqual([{ mime_type: 'image/png', data_base64: expect.stringMatching(/^iVBORw0KGgo/) }]);
  expect(text).not.toContain('iVBORw0KGgo');
  expect(content).toContain('"type":"image"');
});
