/** What a person and the agent get of MCP servers, from the file to the answer of a tool. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../../../test/eventually.ts';
import { openHost } from '../../../test/in-process.ts';

const EVERYTHING = join(
  import.meta.dirname,
  '../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js',
);

/** Says `lines` for each message that it reads, by its method. */
const scripted = (answers: string): string => `
  let count = 0;
  const say = (text) => process.stdout.write(text);
  const answer = (id, result) => say(JSON.stringify({ jsonrpc: '2.0', id, result }) + '\\n');
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line);
    count += 1;
    (${answers})[method]?.(id, params);
  });`;

const isRunning = (pid: number): boolean =>
  !/^(Z|$)/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)]).stdout.toString());

const node = (...args: string[]) => ({ command: process.execPath, args });

async function openFolder(servers: object, files: Record<string, string> = {}) {
  const host = await openHost({
    files: { 'w/.qav/mcp.json': JSON.stringify({ mcpServers: servers }), ...files },
  });
  const { desktopIDE, close } = await host.openWindow(async () => ({}));
  const folderPath = join(host.home.folder, 'w');
  await desktopIDE.openWorkspace({ folderPath });
  const decide = async (isAllowed: boolean) => {
    const ids = (await desktopIDE.mcpLook()).servers!.map(({ id }) => id);
    await desktopIDE.mcpDecide({ ids, isAllowed });
  };
  const call = (tool: string, args = {}, server = 'it') =>
    desktopIDE.mcpCallTool({ server, tool, arguments: args });
  return { host, desktopIDE, close, folderPath, decide, call };
}

const messages = (answer: { servers?: readonly { name: string; message: string }[] }) =>
  answer.servers!.map(({ name, message }) => `${name}: ${message}`);

test('nothing of a folder starts before the person has agreed to the very command', async () => {
  const touch = (name: string) => node('-e', `require('fs').writeFileSync('${name}', '')`);
  const { desktopIDE, decide, call, host } = await openFolder({
    it: { ...touch('started'), env: { A_KEY: 'hidden', B: 'x y' }, cwd: 'sub' },
  });
  const [row] = (await desktopIDE.mcpList()).servers!;
  expect(row).toMatchObject({ ok: false, message: 'Not allowed yet' });
  expect(row!.command).toContain(`A_KEY=… B="x y" ${process.execPath} -e "require('fs')`);
  expect(await call('any')).toMatchObject({
    ok: false,
    error: expect.stringContaining('Not allowed to start'),
  });

  expect(existsSync(join(host.home.folder, 'w/started'))).toBe(false);

  await decide(true);
  expect(messages(await desktopIDE.mcpList())).toEqual([
    `it: The folder ${join(host.home.folder, 'w', 'sub')} does not exist`,
  ]);
  host.home.write('w/.qav/mcp.json', JSON.stringify({ mcpServers: { it: touch('other') } }));
  expect(messages(await desktopIDE.mcpList())).toEqual(['it: Not allowed yet']);
  await decide(false);
  expect(messages(await desktopIDE.mcpList())[0]).toContain('“Refresh tools”');
});

test('a server is heard through noise, pieces and requests of its own, and keeps its state', async () => {
  const noisy = scripted(`{
    initialize(id) {
      say('starting…\\n\\n{"jsonrpc":"2.0","id":' + id + ',"method":"roots/list"}\\n');
      const text = JSON.stringify({ jsonrpc: '2.0', id: String(id), result: {} });
      say(text.slice(0, 20));
      setTimeout(() => say(text.slice(20) + '\\n'), 50);
    },
    'tools/list': (id) => answer(id, { tools: [{ name: ' a ' }, { name: '' }, { name: 'b', description: 'x'.repeat(3000) }] }),
    'tools/call'(id, { name }) {
      if (name === 'fail') say(JSON.stringify({ id, error: { code: 7 } }) + '\\n');
      else if (name === 'big') answer(id, { content: [{ type: 'text', text: 'é'.repeat(3e6) }] });
      else if (name === 'bare') answer(id, { content: [], n: count });
      else answer(id, { isError: name === 'bad', content: [{ type: 'text', text: 'id ' + id }] });
    },
  }`);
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
  expect(messages(list)).toEqual([
    'it: ',
    'gone: no-such-program was not found',
    'dead: MCP server exited',
    'off: Disabled',
  ]);
  expect(tools).toMatchObject([
    { server: 'it', name: 'a', description: '', inputSchema: { type: 'object', properties: {} } },
    { server: 'it', name: 'b', description: 'x'.repeat(2000) },
  ]);
  // The same process answers, and the numbers go on.
  expect(await call('say')).toMatchObject({ ok: true, is_error: false, content: 'id 3', error: '' });
  expect(await call('bad')).toMatchObject({ ok: false, is_error: true, content: 'id 4', error: 'id 4' });
  expect(await call('fail')).toMatchObject({ ok: false, content: '', error: '{"code":7}' });
  expect(await call('bare')).toMatchObject({ ok: true, content: '{"content":[],"n":7}' });
  expect((await call('big')).content).toBe('é'.repeat(100_000));
  expect(await call('x', {}, 'off')).toMatchObject({ ok: false, error: 'MCP server disabled: off' });
  expect(await call('x', {}, 'toString')).toMatchObject({ error: 'Unknown MCP server: toString' });
});

test('servers end with their folder, and their children too', async () => {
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
  await desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'v') });
  await eventually(() => !pids.some(isRunning), 'the end of both');
});

test('the demo server is allowed alone, and a file that people write keeps what is theirs', async () => {
  const other = { command: 'mine', note: 'keep me' };
  const { desktopIDE, call, host, folderPath } = await openFolder({ other, draft: { args: [] } });
  const list = await desktopIDE.mcpEnableDemo();
  expect(messages(list)).toEqual(['other: Not allowed yet', 'qav_demo: ']);
  expect(list.tools!.map(({ name }) => name)).toEqual([
    'qav_demo_echo',
    'qav_demo_time',
    'qav_demo_workspace_hint',
  ]);
  expect(await call('qav_demo_echo', { text: 'hello' }, 'qav_demo')).toMatchObject({
    content: 'QAV MCP echo: hello',
  });
  const file = join(folderPath, '.qav/mcp.json');
  const { mcpServers } = JSON.parse(readFileSync(file, 'utf8'));
  expect(Object.keys(mcpServers)).toEqual(['other', 'draft', 'qav_demo']);
  expect(mcpServers.other).toEqual(other);

  const saved = await desktopIDE.mcpSaveConfig({ servers: { other: { command: 'new', cwd: 'sub' } } });
  expect(saved.servers).toEqual({
    other: { command: 'new', args: [], env: {}, disabled: false, cwd: 'sub' },
  });
  expect(JSON.parse(readFileSync(file, 'utf8')).mcpServers.other.note).toBe('keep me');

  const damaged = '{\n  "mcpServers": {,}\n}';
  host.home.write('w/.qav/mcp.json', damaged);
  expect(await desktopIDE.mcpEnableDemo()).toMatchObject({
    ok: false,
    message: 'Invalid .qav/mcp.json, line 2, column 18: value expected',
  });
  expect(readFileSync(file, 'utf8')).toBe(damaged);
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
  const { pictures, text, content } = await call('get-tiny-image');
  expect(pictures).toEqual([{ mime_type: 'image/png', data_base64: expect.stringMatching(/^iVBORw0KGgo/) }]);
  expect(text).not.toContain('iVBORw0KGgo');
  expect(content).toContain('"type":"image"');
});
