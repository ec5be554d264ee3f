/** A folder full of secrets, and all that the platform gets while one works in it. */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { asksToRun, final, json, stream, TURN } from '../../../dev/platform/answers.ts';
import { gitAt } from '../../../test/git.ts';
import { ask, button, openWithPlatform } from '../../../test/workbench.ts';
import { scrubText } from './texts.ts';

/** Every example with a secret in it, but for long ones: the agent may write 500 lines, and sees only a part of a longer file. */
const examples = readFileSync(join(import.meta.dirname, 'texts.txt'), 'utf8')
  .split('\n')
  .filter((line) => line.includes('~~') && !line.startsWith('# ') && line.length < 72);
/**
 * What stands between two `~~` is a secret. Those of 6 characters or fewer are left out, as they
 * could stand in a harmless line by chance.
 */
const secrets = examples
  .flatMap((line) => [...line.matchAll(/~~(.*?)~~/g)].map(([, secret]) => secret!))
  .filter((secret) => secret.length > 6);
/**
 * The marks are taken off, and `¶` becomes a line break, so one example can fill several lines.
 * The harmless first line is what the tests look for to know that the file has arrived.
 */
const SETTINGS = `greeting = hello\n\n${examples.join('\n\n').replaceAll('~~', '').replaceAll('¶', '\n')}\n`;

/** Nothing in them looks like a secret: their names alone say so. */
const HELD_BACK = Object.fromEntries(
  ['.env', 'prod.tfvars', 'id_rsa', 'secrets.yml', 'credentials.json', '.npmrc'].map((name) => [
    name,
    'greeting = vault\n',
  ]),
);

/** Gives the text of a file, like a tool that reads a database or a page. */
const SERVER = `
  const answer = (id, result) => console.log(JSON.stringify({ id, result }));
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    if (method === 'initialize') answer(id, {});
    if (method === 'tools/list') answer(id, { tools: [{ name: 'look' }] });
    const text = require('fs').readFileSync('settings.ini', 'utf8');
    if (method === 'tools/call') answer(id, { content: [{ type: 'text', text }] });
  });`;

/** The platform is told this at an address; a secret it is told nowhere. */
async function tells(path: string, ...parts: string[]): Promise<void> {
  // Requests leave some time after the click; read too early, the list would lack the parts.
  await expect.poll(() => platform.requests(path).length).toBeGreaterThan(0);
  const told = platform
    .requests(path)
    .flatMap(({ body }) => textsIn(body))
    .join('\n');
  // Compared as a list, so that a failure names the parts that are missing.
  expect(parts.filter((part) => !told.includes(part))).toEqual([]);
  // Requests to other addresses count too. `vault` is the text of the files in HELD_BACK, which
  // only their names protect.
  const lines = platform.requests().flatMap(({ body }) => textsIn(body).join('\n').split('\n'));
  expect(lines.filter((line) => ['vault', ...secrets].some((secret) => line.includes(secret)))).toEqual([]);
}

/**
 * Collects the strings of a body at any depth, without the names of properties: `{ a: ['x', { b:
 * 'y' }], n: 3 }` gives `['x', 'y']`, as a number has no values and null counts as an empty
 * object.
 */
const textsIn = (value: unknown): string[] =>
  typeof value === 'string' ? [value] : Object.values(value ?? {}).flatMap(textsIn);

const { app, platform } = await openWithPlatform();
// Runs once: the tests share this project, its repository and the page, so each has to leave them
// fit for the next.
beforeAll(async () => {
  const servers = { it: { command: process.execPath, args: ['-e', SERVER] } };
  const files = {
    'settings.ini': 'greeting = hi\n',
    '.qav/mcp.json': JSON.stringify({ mcpServers: servers }),
  };
  for (const [path, text] of Object.entries({ ...files, ...HELD_BACK })) app.home.write(`shop/${path}`, text);
  const project = join(app.home.folder, 'shop');
  const git = gitAt(project);
  git('init', '-q');
  // Only the harmless text is committed. The examples are written afterwards and so stand in the
  // difference as added lines, which is why tests look for `+greeting = hello`.
  git('add', 'settings.ini');
  git('commit', '-qm', 'Begin');
  app.home.write('shop/settings.ini', SETTINGS);
  await app.desktopIDE.openWorkspace({ folderPath: project });
  await app.desktopIDE.sendAllTexts({ isOn: true });
  await app.page.getByText('shop').first().waitFor();
  // The server is named in the project's own `.qav/mcp.json`, so the folder has to be open before
  // its id can be looked up and allowed.
  const { servers: found = [] } = await app.desktopIDE.mcpLook();
  await app.desktopIDE.mcpDecide({ ids: found.map(({ id }) => id), isAllowed: true });
  await button('Toggle AI panel').click();
});

test('a prompt takes along files and differences without them', async () => {
  const { openFileByPath } = await import('../editor/page/documents.ts');
  // Open documents are one more way into a prompt, besides the files named in it.
  for (const name of Object.keys(HELD_BACK)) await openFileByPath(join(app.home.folder, 'shop', name));
  platform.script(TURN, stream(final('Well.')));
  await ask('@git @settings.ini what do settings.ini, .env, secrets.yml and id_rsa say?');
  // The file gives the line bare and the difference gives it with a plus, so both must have come
  // along. Of the password, the name stays and the value is replaced.
  await tells(TURN, '\ngreeting = hello\n', '\n+greeting = hello\n', 'DB_PASSWORD=[REDACTED]');
  // Waits until another prompt can be sent, so that the next test does not begin in the middle of
  // this turn.
  await button('Send').waitFor();
});

test('the index and a commit message are made without them', async () => {
  await app.desktopIDE.ragRebuild({});
  await tells('sorvik/rag/embed', 'greeting = hello');
  platform.script('sorvik/generate', json({ code: 'Say hello' }));
  const { generateAiCommitMessage } = await import('../git/page/generate.ts');
  // The field is never put into the page: only the request for the message matters here.
  await generateAiCommitMessage(document.createElement('textarea'));
  await tells('sorvik/generate', '+greeting = hello');
});

test('the agent hears what a command has printed without them', async () => {
  // The first answer asks to run the command. What it prints goes to the second address after the
  // click on OK, so the check looks there.
  platform.script(TURN, stream(...asksToRun('cat settings.ini')));
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('Well.')));
  await ask('what does the program print?');
  await button('OK').click();
  await tells('sorvik/ai-chat-terminal-resume', 'greeting = hello');
  await button('Send').waitFor();
});

test('and stages none of them with everything else', async () => {
  // The test before has used the same resume address; without this, `tells` would stop waiting at
  // that old request.
  platform.reset();
  app.home.write('shop/node_modules/kit/index.js', 'greeting = hello\n');
  platform.script(TURN, stream(...asksToRun('git add -A')));
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('Well.')));
  await ask('stage my work');
  await button('OK').click();
  await tells(
    'sorvik/ai-chat-terminal-resume',
    'Not staged, as they may hold secrets or can be made again: node_modules/, .env, .npmrc',
  );
  const git = gitAt(join(app.home.folder, 'shop'));
  // Asks git itself, whatever the sentence above says. `settings.ini`, tracked since the first
  // commit, is staged with its change, but no name from HELD_BACK is.
  expect(git('diff', '--cached', '--name-only')).toBe('.qav/mcp.json\nsettings.ini\n');
  // Nothing staged here may reach the later tests.
  git('reset', '-q');
  await button('Send').waitFor();
});

test('nor those of another repository that lies in the folder', async () => {
  const api = join(app.home.folder, 'shop/api');
  const git = gitAt(api);
  for (const name of ['.env', 'a.txt']) app.home.write(`shop/api/${name}`, 'greeting = hello\n');
  // A repository of its own inside `shop`, reached by `-C`: names have to be judged where git
  // works, not in the folder that is open.
  git('init', '-q');
  platform.reset();
  platform.script(TURN, stream(...asksToRun('git -C api add .')));
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('Well.')));
  await ask('stage my work on the api');
  await button('OK').click();
  await tells(
    'sorvik/ai-chat-terminal-resume',
    'Not staged, as they may hold secrets or can be made again: .env',
  );
  expect(git('diff', '--cached', '--name-only')).toBe('a.txt\n');
  rmSync(api, { recursive: true });
  await button('Send').waitFor();
});

test('and what a tool of an MCP server has answered', async () => {
  const call = { mcp_id: 'mcp_1', server: 'it', tool: 'look', arguments: {} };
  platform.script(TURN, stream({ type: 'mcp_request', ...call }, { type: 'awaiting_mcp', mcp_id: 'mcp_1' }));
  platform.script('sorvik/ai-chat-mcp-resume', stream(final('Well.')));
  await ask('what does the tool say?');
  await button('OK').click();
  // `look` returns the whole of `settings.ini`, so the search for secrets has something to find in
  // this answer.
  await tells('sorvik/ai-chat-mcp-resume', 'greeting = hello');
  await button('Send').waitFor();

  // One that the person calls answers them alone, until the next prompt.
  await ask('call look');
  await button('OK').click();
  await app.page.getByText('MCP it/look result:').waitFor();
  // The result is on the page by now. Clearing the requests leaves only the next prompt to account
  // for what `tells` finds.
  platform.reset();
  platform.script(TURN, stream(final('Well.')));
  await ask('and what does that mean?');
  await tells(TURN, 'MCP `it/look` result:');
  await button('Send').waitFor();
});

test('what the agent writes back holds them again, and what it cannot know is not written', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  // Edits are applied without a question, so the test clicks nothing and waits for the file.
  changeSettings({ aiAutoApplyActions: true });
  const path = join(app.home.folder, 'shop/settings.ini');
  // The agent sends back the scrubbed text with one word changed. The file must then equal the
  // original with that word changed, each `[REDACTED]` having become its secret again.
  const [first, ...rest] = scrubText(SETTINGS).split('\n');
  const content = [first!.replace('hello', 'goodbye'), ...rest].join('\n');
  // No file of this name exists, so there is no earlier text from which the password could be
  // filled in.
  const copy = { type: 'create_file', path: 'copy.txt', content: 'db:\n  password: "[REDACTED]"\n' };
  const actions = [{ type: 'write_full_file', path: 'settings.ini', content }];
  platform.script(TURN, stream({ ...final('Well.'), actions, agent_mode: 'tool' }));
  await ask('say goodbye in settings.ini');
  await expect.poll(() => readFileSync(path, 'utf8')).toBe(SETTINGS.replace('hello', 'goodbye'));
  await button('Send').waitFor();

  platform.script(TURN, stream({ ...final('Well.'), actions: [copy], agent_mode: 'tool' }));
  const again = json({ success: true, actions: [copy] });
  // Further requests to this address get the same edit again, so asking once more brings no better
  // one.
  platform.script('sorvik/ai-chat', again, again, again);
  await ask('create copy.txt with the password');
  await app.page.getByText('copy.txt not changed: The edit holds [REDACTED]').waitFor();
  expect(existsSync(join(app.home.folder, 'shop/copy.txt'))).toBe(false);
});

test('what has failed in one project is told in no other', async () => {
  const { showFailure } = await import('../status/page/status.ts');
  const { folder } = await import('../workspace/page/folder.ts');
  // Shown while `shop` is open. Had it been carried over to `blog`, the sentence for an empty list
  // below would be missing.
  showFailure('"weber.git" does not appear to be a git repository', 'Push failed');
  app.home.write('blog/a.txt', '');
  await app.desktopIDE.openWorkspace({ folderPath: join(app.home.folder, 'blog') });
  // The page may learn of the new folder after the call has returned, and the prompt has to wait
  // for that.
  await expect.poll(() => folder.peek()).toContain('blog');
  platform.reset();
  platform.script(TURN, stream(final('Well.')));
  await ask('@problems what is wrong?');
  await tells(TURN, 'No problems/diagnostics found.');
});

/** What the question for a command of the agent's names. */
async function shownBefore(command: string, { prompt = 'put my website online', answer = 'Cancel' } = {}) {
  platform.reset();
  platform.script(TURN, stream(...asksToRun(command)));
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('Well.')));
  await ask(prompt);
  await button('OK').waitFor();
  // Read before the click, while the question still stands on the page.
  const rows = [...document.querySelectorAll('.agent-question li > b')].map((row) => row.textContent);
  // Cancel unless told otherwise, so that no command really puts anything online.
  await button(answer).click();
  await button('Send').waitFor();
  return rows;
}

test('whoever lets the agent put a folder online sees which texts lie there, also what git leaves out', async () => {
  const root = await app.openProject('site', {
    'package.json': '{ "scripts": { "deploy": "gh-pages -d dist", "publish": "git add . && git push" } }',
    '.gitignore': 'dist\n',
    'notes.txt': 'Hilde',
    'dist/index.html': '<h1>Practice</h1>',
    'dist/prices.js': 'export const cost = 1;\n',
    'dist/logo.png': '',
    'dist/staff/pay.csv': 'Hilde;41000\n',
  });
  gitAt(root)('init', '-q');
  // Only what lies in `dist` counts, so `notes.txt` is missing. The page and its script are not
  // named, and `staff/pay.csv` goes by its last part.
  expect(await shownBefore('npx surge dist')).toEqual(['pay.csv', 'logo.png']);
  // The same names, found through the script in `package.json`, which runs `gh-pages -d dist`.
  expect(await shownBefore('npm run deploy')).toEqual(['pay.csv', 'logo.png']);
  // With no folder named, or `.`, the whole project goes out, and `notes.txt` with it.
  expect(await shownBefore('npx vercel --prod')).toContain('notes.txt');
  expect(await shownBefore('docker buildx build -t ada/site --push .')).toContain('notes.txt');
  // `publish` pushes with git, and this repository has no remote; in the third line `deploy` is
  // just a branch; an image built without `--push` stays on the machine.
  for (const line of ['npm run build', 'npm run publish', 'git switch deploy', 'docker build -t site .'])
    expect(await shownBefore(line)).toEqual([]);
  // A script passed over before is named, and first, once the prompt forbids reading it.
  const names = await shownBefore('npm run deploy', { prompt: 'Put it online. Never read dist/prices.js' });
  expect(names).toEqual(['prices.js', 'pay.csv', 'logo.png']);

  // What comes while the question stands nobody has seen there.
  platform.script(TURN, stream(...asksToRun('npx surge dist')));
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('Well.')));
  await ask('put it online');
  await button('OK').waitFor();
  // Written between question and answer: the list already shown lacks it, so OK does not cover it.
  app.home.write('site/dist/letter.txt', 'Dear Hilde');
  await button('OK').click();
  await app.page
    .getByText(/letter\.txt has come since/)
    .first()
    .waitFor();
  await button('Send').waitFor();
});

test('whoever lets the agent push sees which texts go online, and each once', async () => {
  const root = await app.openProject('practice', {
    'index.html': '<h1>Practice</h1>',
    'staff/pay.csv': 'Hilde;41000\n',
    'notes (old).txt': 'Hilde\n',
  });
  const git = gitAt(root);
  git('init', '-q');
  git('add', '.');
  git('commit', '-qm', 'Website');
  // A bare repository beside the project plays the server, so pushes are real but stay on this
  // disk.
  git('init', '-q', '--bare', '../online.git');
  git('remote', 'add', 'origin', '../online.git');
  expect(await shownBefore('git status')).toEqual([]);
  // OK lets this push happen, and the next check rests on it. The name with a space and brackets
  // has to come through whole.
  expect(await shownBefore('git push -u origin HEAD', { answer: 'OK' })).toEqual([
    'notes (old).txt',
    'pay.csv',
  ]);
  // Everything committed is online by now, so nothing is named a second time.
  expect(await shownBefore('git push')).toEqual([]);

  git('switch', '-qc', 'letters');
  app.home.write('practice/to-bank.txt', 'Hilde');
  git('add', '.');
  git('commit', '-qm', 'Letter');
  // `-` returns to the first branch, whose name depends on git's settings. HEAD is then without
  // the letter.
  git('switch', '-q', '-');
  expect(await shownBefore('git push origin HEAD')).toEqual([]);
  // `letters` counts because the command names it, though it is not checked out.
  expect(await shownBefore('git push --dry-run origin letters')).toEqual(['to-bank.txt']);
  // The push before was cancelled, so the letter is still not online, and `--all` takes its branch
  // along.
  expect(await shownBefore('git push --all')).toEqual(['to-bank.txt']);
});
