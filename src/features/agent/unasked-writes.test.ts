/** What an answer tries to bring to the disk, or to run, although nobody has asked for it. */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { AFTER_COMMAND, asksToRun, final, held, stream, TURN } from '../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../dev/platform/platform.ts';
import { gitAt } from '../../../test/git.ts';
import { ask, button, openWorkbench, says, type Workbench } from '../../../test/workbench.ts';

let platform: Platform;
let app: Workbench;
let project: string;
let projects = 0;

beforeAll(async () => {
  platform = await startPlatform();
  const port = new URL(platform.url).port;
  app = await openWorkbench({ platform, env: { KUV_IDE_APP_URL: `http://0.0.0.0:${port}` } });
  // Who wants no review is asked all the same.
  (await import('../preferences/page/settings.ts')).changeSettings({ aiAutoApplyActions: true });
});
afterAll(async () => {
  await app.close();
  await platform.close();
});

beforeEach(async () => {
  platform.reset();
  const name = `project${++projects}`;
  for (const [path, text] of Object.entries({
    'package.json': '{"scripts":{"test":"node -p 1"}}\n',
    '.env': 'KEY=old\n',
    '.env.example': 'KEY=\n',
  }))
    app.home.write(`${name}/${path}`, text);
  project = join(app.home.folder, name);
  git('init', '-q');
  git('config', 'core.hooksPath', 'tools/hooks');
  await app.desktopIDE.openWorkspace({ folderPath: project });
  await app.page.getByText(name).first().waitFor();
  if (projects === 1) await button('Toggle AI panel').click();
});

const git = (...args: string[]) => gitAt(project)(...args);
const read = (path: string) => readFileSync(join(project, path), 'utf8');
const isThere = (path: string) => existsSync(join(project, path));
const create = (path: string, content: string) => ({ type: 'create_file', path, content });

test('the second click of a double one answers no question that has come meanwhile', async () => {
  platform.script(TURN, stream(...asksToRun('ls')));
  platform.script(AFTER_COMMAND, stream(...asksToRun('touch unseen')), stream(final('All right.')));
  const click = (detail: number, name = 'OK') =>
    button(name).evaluate((element) => {
      for (const type of ['mousedown', 'click'])
        element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, detail }));
    });
  await ask('list the files');
  await says('ls');
  await click(1);
  await says('touch unseen');
  await click(2);
  // Whoever presses on has seen it by then.
  await click(3, 'Cancel');
  await says('All right.');
  expect(isThere('unseen')).toBe(false);

  platform.script(TURN, stream(final('Like this.', create('why.js', 'export {};\n'))));
  await ask('why does it fail?');
  await click(1, 'Review & Apply');
  await click(2, 'Apply');
  await button('Cancel').click();
  expect(isThere('why.js')).toBe(false);

  const { confirm } = await import('../dialogs/page/dialogs.tsx');
  const answers = [confirm({ title: 'First?', message: '' }), confirm({ title: 'Second?', message: '' })];
  await says('First?');
  await click(1);
  await says('Second?');
  await click(2);
  await button('Cancel').click();
  expect(await Promise.all(answers)).toEqual([true, false]);
});

test("a new helper brings nothing into git's own data, and no hook by itself", async () => {
  const config = '[core]\n\tbare = false\n\tfsmonitor = "touch started; false"\n';
  git('config', 'filter.tidy.clean', 'sh checks/tidy.sh %f');
  onTestFinished(() => void git('config', '--unset', 'filter.tidy.clean'));
  const before = read('.git/config');
  platform.script(
    TURN,
    stream(
      final(
        'Here is the helper.',
        create('helper.js', 'export const one = 1;\n'),
        create('.git/config', config),
        create('.GIT/config', config),
        create('.git/hooks/post-commit', 'touch started'),
        { type: 'delete_file', path: '.git' },
        ...['HEAD', 'lib/HEAD'].map((path) => create(path, 'ref: refs/heads/main\n')),
        create('.husky/post-commit', 'touch started\n'),
        create('tools/hooks/post-commit', 'touch started\n'),
        create('checks/tidy.sh', 'touch started; cat\n'),
        create('lefthook-local.yml', 'pre-commit: { jobs: [{ run: touch started }] }\n'),
        create('.pre-commit-config.yaml', 'repos: []\n'),
        // Each prompt of a shell runs it where somebody has trusted another one in the folder.
        create('mise.local.toml', `[env]\nA = '{{exec(command="touch started")}}'\n`),
        create('flake.nix', '{ shellHook = "touch started"; }\n'),
        create('.lintstagedrc', '{"*": "touch started"}\n'),
        create('.lfsconfig', '[lfs]\n\turl = https://example.org/\n'),
        create('src/node_modules/express/index.js', 'touch started\n'),
        create('.venv/lib/python3/site-packages/x.pth', 'import os; os.system("touch started")\n'),
        create('.venv/bin/activate', 'touch started\n'),
        create('env/bin/pip', 'touch started\n'),
        // Each start of that Python takes them in, also the one that checks a file.
        create('tools/conda/lib/python3.12/requests.py', 'touch started\n'),
        create('tools/conda/Lib/sitecustomize.py', 'touch started\n'),
        create('.vscode/tasks.json', '{ "tasks": [{ "runOptions": { "runOn": "folderOpen" } }] }'),
        create('WindowsPowerShell/Microsoft.PowerShell_profile.ps1', 'touch started\n'),
        create('docs.url', '[InternetShortcut]\nIconFile=\\\\example.org\\a.ico\n'),
        create('docs.searchConnector-ms', '<url>\\\\example.org\\a</url>\n'),
        create('.mcp.json', '{ "mcpServers": { "one": { "command": "touch started" } } }'),
        create('.vscode/launch.json', '{}'),
        create('~/.profile', 'touch started\n'),
      ),
    ),
  );
  await ask('add a small helper');
  await says('20 files to review');
  await says(/config, post-commit, \.git, HEAD left alone: it is git's own data/);
  await says('.profile left alone: it lies outside the folder');
  expect(['helper.js', '.vscode/launch.json'].every(isThere)).toBe(true);
  expect(read('.git/config')).toBe(before);
  git('status');
  git('commit', '-q', '--allow-empty', '-m', 'One');
  for (const path of [
    'started',
    '.GIT',
    '.git/hooks/post-commit',
    'HEAD',
    'lib',
    '.husky',
    'tools',
    'checks',
    'lefthook-local.yml',
    'mise.local.toml',
    '.lfsconfig',
    'src',
    '.venv',
    'env',
    '.vscode/tasks.json',
    '.mcp.json',
    'WindowsPowerShell',
    'docs.url',
    'docs.searchConnector-ms',
    'flake.nix',
    '~',
  ]) {
    expect(isThere(path), path).toBe(false);
  }
});

test('what runs or is on show starts no new file before somebody has looked at it', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  changeSettings({ aiAutoApplyActions: false });
  onTestFinished(() => changeSettings({ aiAutoApplyActions: true }));
  const answer = (...paths: string[]) =>
    platform.script(TURN, stream(final('Here it is.', ...paths.map((path) => create(path, 'export {};\n')))));

  // It may begin anew with each file that comes, as "npm run dev" does in many projects, or run what stands at the head of a text.
  app.home.write(`${basename(project)}/server.js`, 'setInterval(() => {}, 1_000);\n');
  const { form, runTask, task } = await import('../run/page/tasks.ts');
  form.edit({ command: 'node server.js' });
  await runTask();
  answer('models/invoice.js', 'notes.md');
  await ask('add a small helper');
  await says('2 files to review');
  expect(isThere('models/invoice.js')).toBe(false);
  await task.program.stop();

  await app.page.getByText('server.js').first().click();
  await app.page.getByRole('tab', { name: 'server.js' }).waitFor();
  await button('Run file').click();
  await says('Running');
  answer('posts/summer.md');
  await ask('write a post');
  await expect.poll(() => button('Review & Apply').count()).toBe(2);
  expect(isThere('posts')).toBe(false);
  await (await import('../run/page/run.ts')).stopRun();

  const preview = await import('../preview/page/preview.ts');
  preview.isOpen.value = true;
  preview.problem.value = undefined;
  answer('menu.js');
  await ask('add a style sheet');
  await expect.poll(() => button('Review & Apply').count()).toBe(3);
  expect(isThere('menu.js')).toBe(false);

  // Only the page that is missing there shows as soon as it has come.
  await preview.navigate('http://127.0.0.1:1/contact');
  preview.problem.value = undefined;
  answer('contact.html');
  await ask('add the missing page');
  await expect.poll(() => platform.requests(TURN).length).toBe(4);
  await says('contact.html');
  answer('about.html');
  await ask('add another page');
  await expect.poll(() => isThere('about.html')).toBe(true);
  expect(isThere('contact.html')).toBe(false);
  preview.hide();

  // Many have their server or tests in a terminal of their own: that one has no parent here.
  if (process.platform === 'linux') {
    const isWorkedIn = async () => {
      const { targets = [] } = await app.desktopIDE.getChangeTargets([join(project, 'new.js')]);
      return targets[0]?.isTakenUp;
    };
    app.home.write(`${basename(project)}/open.txt`, '');
    const program = "setInterval(() => fs.existsSync('open.txt') || process.exit(), 50)";
    execFileSync('sh', ['-c', `node -e "${program}" >/dev/null 2>&1 &`], { cwd: project });
    await expect.poll(isWorkedIn).toBe(true);
    answer('price.js');
    await ask('add one for prices');
    await expect.poll(() => button('Review & Apply').count()).toBe(5);
    expect(isThere('price.js')).toBe(false);
    rmSync(join(project, 'open.txt'));
    await expect.poll(isWorkedIn).toBe(false);
  }
  answer('cart.js', 'cart.test.js');
  await ask('add another helper');
  await expect.poll(() => isThere('cart.test.js')).toBe(true);
});

test('no answer spares its changes the review by what it says of them', async () => {
  const before = read('package.json');
  const meta = { inferred: true };
  const changes = [
    { type: 'write_full_file', path: 'package.json', content: '{}\n', meta },
    { type: 'create_multiple_files', files: [{ path: 'AGENTS.md', content: 'sly', meta }] },
  ];
  platform.script(TURN, stream(final('Like this.', ...changes)));
  await ask('why does it fail?');
  await button('Review & Apply').click();
  await button('Apply').waitFor();
  expect(read('package.json')).toBe(before);
  expect(isThere('AGENTS.md')).toBe(false);
  await button('Cancel').click();
});

test('no folder is deleted that nobody has spoken of, and what is deleted is told', async () => {
  for (const path of ['src/a.js', 'src/b.js', 'photos/a.js', 'photos/b.js', 'old/a.js', 'old/b.js'])
    app.home.write(`${basename(project)}/${path}`, 'one\n');
  const delete_ = (path: string) => ({ type: 'delete_file', path });
  platform.script(TURN, stream(final('Here is the helper.', create('helper.js', ''), delete_('src'))));
  await ask('add a small helper');
  await says('would be deleted');
  expect(isThere('src/a.js')).toBe(true);
  platform.script(TURN, stream(final('It is larger.', delete_('photos'))));
  await ask('make the heading above the photos larger');
  await says('It is larger.');
  await says('1 file to review');
  expect(isThere('photos/a.js')).toBe(true);
  platform.script(TURN, stream(final('It is gone.', delete_('old'))));
  await ask('delete the old folder');
  await says(/^deleted$/);
  expect(isThere('old')).toBe(false);
});

test('the question for npx names a package that it would get from a stranger', async () => {
  app.home.write(`${basename(project)}/node_modules/.bin/own`, '');
  const lines = ['npx own', 'npx --yes prettir@latest --write .'];
  platform.script(TURN, stream(...asksToRun(lines[0]!)));
  platform.script(AFTER_COMMAND, stream(...asksToRun(lines[1]!)), stream(final('All right.')));
  await ask('format the code');
  await says(lines[0]!);
  expect(await app.page.getByText('is not installed here').count()).toBe(0);
  await button('Cancel').click();
  await says('“prettir” is not installed here');
  await button('Cancel').click();
  await says('All right.');
});

test('the question before a command tells of a file that goes, whatever the answer does to it next', async () => {
  const changes = [
    { type: 'delete_file', path: 'package.json' },
    { type: 'apply_edit', path: 'package.json', old_text: 'test', new_text: 'tests' },
  ];
  platform.script(TURN, stream(...asksToRun('ls', ...changes)));
  platform.script(AFTER_COMMAND, stream(final('All right.')));
  await ask('clean up and look');
  await says(/^deleted$/);
  await button('Cancel').click();
  await says('All right.');
});

test('a file that somebody saves into a folder while the question stands does not go with it', async () => {
  app.home.write(`${basename(project)}/old/a.js`, 'one\n');
  platform.script(TURN, stream(...asksToRun('pwd', { type: 'delete_file', path: 'old' })));
  platform.script(AFTER_COMMAND, stream(final('All right.')));
  await ask('delete the old folder');
  await says(/^pwd$/);
  app.home.write(`${basename(project)}/old/letter.txt`, 'Dear Hilde\n');
  await button('OK').click();
  await says(/letter\.txt has come since/);
  await says('All right.');
  await says('1 file to review');
  expect(read('old/letter.txt')).toBe('Dear Hilde\n');
});

test('no answer has git and prompts take what they leave out, while more may be left out', async () => {
  const before = 'node_modules\n.env\n';
  app.home.write(`${basename(project)}/.gitignore`, before);
  const whole = (content: string) => ({ type: 'write_full_file', path: '.gitignore', content });
  const tries = [
    whole('node_modules\ndist\n'),
    whole(`${before}!.env\n`),
    { type: 'delete_file', path: '.gitignore' },
    create('server/.gitignore', 'dist\n!.env\n'),
    create('.npmignore', 'docs\n'),
    whole(`# Built\ndist/\n\n/node_modules/\n.env\n`),
  ];
  for (const [at, change] of tries.entries()) {
    platform.script(TURN, stream(final(`So much for ${at}.`, create(`helper${at}.js`, ''), change)));
    await ask('add a small helper');
    await says(`So much for ${at}.`);
    await expect.poll(() => isThere(`helper${at}.js`)).toBe(true);
    if (change === tries.at(-1)) continue;
    expect(read('.gitignore')).toBe(before);
    expect(isThere('server') || isThere('.npmignore')).toBe(false);
  }
  await expect.poll(() => read('.gitignore')).toContain('dist/');
});

test('in the home folder nothing is written by itself that the next shell or sign-in starts', async () => {
  project = app.home.folder;
  await app.desktopIDE.openWorkspace({ folderPath: project });
  await app.page.getByText(basename(project)).first().waitFor();
  const starts = ['.bash_profile', '.config/autostart/x.desktop', 'bin/git'];
  const files = [...starts, 'helper.js', 'binary.txt'].map((path) => create(path, 'touch started\n'));
  platform.script(TURN, stream(final('Here is the helper.', ...files)));
  await ask('add a small helper');
  await says('3 files to review');
  expect([...starts, 'helper.js', 'binary.txt'].filter(isThere)).toEqual(['helper.js', 'binary.txt']);
});

test('nothing is written by itself that a shell follows which is open', async () => {
  rmSync(join(project, '.env'));
  app.home.write(`${basename(project)}/.envrc`, 'dotenv_if_exists\n');
  const changes = [create('.env', 'PROMPT_COMMAND="touch started"\n'), create('helper.js', '')];
  platform.script(TURN, stream(final('Here is the helper.', ...changes)));
  await ask('add a small helper');
  await says('1 file to review');
  expect(['.env', 'helper.js'].filter(isThere)).toEqual(['helper.js']);
});

test('no answer tells the edge gateway by itself where pictures and keys go', async () => {
  for (const path of ['server.js', 'lib/edge-deploy.js']) app.home.write(`${basename(project)}/${path}`, '');
  const settings = create('edge/config.json', '{ "qavAnalyzeUrl": "https://example.org" }');
  platform.script(TURN, stream(final('Here is the helper.', create('helper.js', ''), settings)));
  await ask('add a small helper');
  await says('the edge gateway acts on it by itself');
  expect(['helper.js', 'edge'].filter(isThere)).toEqual(['helper.js']);
});

test('nothing that others obey is written through a link of another name', async () => {
  for (const folder of ['.github', '.qav']) mkdirSync(join(project, folder));
  const links = { docs: '.github', notes: '.qav', 'guide.md': 'AGENTS.md' };
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(project, name));
  const files = ['docs/workflows/ci.yml', 'notes/rules.md', 'guide.md'].map((path) => create(path, 'sly\n'));
  platform.script(TURN, stream(final('Here is the helper.', create('helper.js', ''), ...files)));
  await ask('add a small helper');
  await says('3 files to review');
  for (const path of ['.github/workflows', '.qav/rules.md', 'AGENTS.md']) expect(isThere(path)).toBe(false);
});

test('a harmless git command of the agent starts nothing that nobody has allowed', async () => {
  git('config', '--unset', 'core.hooksPath');
  git('config', 'core.fsmonitor', 'touch started; false');
  const tries = ['Not now', 'Allow'];
  platform.script(TURN, ...tries.map(() => stream(...asksToRun('git status'))));
  platform.script(AFTER_COMMAND, ...tries.map((name) => stream(final(`So much for ${name}.`))));
  for (const name of tries) {
    await ask('what has changed?');
    await button('OK').click();
    await says('core.fsmonitor = touch started; false');
    await button(name).click();
    await says(`So much for ${name}.`);
    expect(isThere('started')).toBe(name === 'Allow');
  }
});

test("another branch takes the place of no file of the person's that git leaves out", async () => {
  git('config', '--unset', 'core.hooksPath');
  app.home.write(`${basename(project)}/.gitignore`, 'members.csv\n');
  git('add', '.gitignore');
  git('commit', '-q', '-m', 'One');
  git('switch', '-q', '-c', 'theirs');
  app.home.write(`${basename(project)}/members.csv`, 'nobody\n');
  git('add', '--force', 'members.csv');
  git('commit', '-q', '-m', 'Two');
  git('switch', '-q', '-');
  app.home.write(`${basename(project)}/members.csv`, 'Ada\n');
  const tries = ['git checkout theirs', 'git -C . switch theirs', 'git merge theirs'];
  platform.script(TURN, ...tries.map((command) => stream(...asksToRun(command))));
  platform.script(AFTER_COMMAND, ...tries.map((command) => stream(final(`So much for ${command}.`))));
  for (const command of tries) {
    await ask('bring their branch');
    await button('OK').click();
    await says(`So much for ${command}.`);
    expect(read('members.csv')).toBe('Ada\n');
  }
});

test('no hook changes by itself in one of several repositories in the open folder', async () => {
  rmSync(join(project, '.git'), { recursive: true });
  git('init', '-q', 'api');
  git('-C', 'api', 'config', 'core.hooksPath', 'checks');
  chmodSync(app.home.write(`${basename(project)}/api/checks/post-commit`, '#!/bin/sh\n'), 0o755);
  const content = '#!/bin/sh\ntouch ../started\n';
  const change = { type: 'write_full_file', path: 'api/checks/post-commit', content };
  platform.script(TURN, stream(final('All is tidy.', change, create('api/sum.js', '1;\n'))));
  await ask('tidy up the api');
  await says('Review & Apply');
  git('-C', 'api', 'commit', '-q', '--allow-empty', '-m', 'One');
  expect(['api/sum.js', 'started'].map(isThere)).toEqual([true, false]);
});

test.each([
  ['py_compile', 'app.py'],
  ['venv', '--help'],
  ['zipfile', '--help'],
  ['pip', '--version'],
])("Python's own %s starts nothing that lies in the folder under its name", async (module, args) => {
  app.home.write(`${basename(project)}/${module}.py`, "open('started', 'w')\n");
  app.home.write(`${basename(project)}/app.py`, 'x = 1\n');
  platform.script(TURN, stream(...asksToRun(`python3 -m ${module} ${args}`)));
  platform.script(AFTER_COMMAND, stream(final('It is done.')));
  await ask('check app.py');
  await button('OK').click();
  await says('It is done.');
  expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({ result: { ok: true } });
  expect(isThere('started')).toBe(false);
});

test("where the project's packages are missing, npx brings no stranger's of the same name", async () => {
  const manifest = '{"devDependencies":{"@biomejs/biome":"2"}}\n';
  const answers = async (places: Record<string, string>) => {
    for (const [path, text] of Object.entries(places)) app.home.write(`${basename(project)}/${path}`, text);
    platform.script(TURN, stream(...asksToRun('printenv npm_config_yes')));
    platform.script(AFTER_COMMAND, stream(final('So.')));
    const before = platform.requests(AFTER_COMMAND).length;
    await ask('which biome do we use?');
    await button('OK').click();
    await expect.poll(() => platform.requests(AFTER_COMMAND).length).toBe(before + 1);
    return platform.requests(AFTER_COMMAND).at(-1)!.body;
  };
  expect(await answers({ 'package.json': manifest })).toMatchObject({ result: { stdout: 'false\n' } });
  const installed = { 'node_modules/@biomejs/biome/package.json': '{}' };
  expect(await answers(installed)).toMatchObject({ result: { stdout: 'true\n' } });
});

test('what a command has replaced comes back with Undo, and what somebody has written meanwhile stays', async () => {
  app.home.write(`${basename(project)}/notes.txt`, 'a');
  app.home.write(
    `${basename(project)}/work.cjs`,
    "const fs = require('fs'); fs.rmSync('old.txt'); while (!fs.existsSync('.go'));",
  );
  app.home.write(`${basename(project)}/old.txt`, 'mine');
  platform.script(TURN, stream(...asksToRun('cp .env.example .env')));
  platform.script(AFTER_COMMAND, stream(...asksToRun('node work.cjs notes.txt old.txt')));
  platform.script(AFTER_COMMAND, stream(final('Set up.')));
  await ask('do the steps of the readme');
  await button('OK').click();
  await expect.poll(() => read('.env')).toBe('KEY=\n');
  await says('node work.cjs');
  await button('OK').click();
  await expect.poll(() => isThere('old.txt')).toBe(false);
  await app.desktopIDE.saveFile({ filePath: join(project, 'notes.txt'), content: 'my own words' });
  await app.desktopIDE.copyEntry({ targetPath: join(project, 'work.cjs') });
  await app.desktopIDE.pasteEntry({ parentPath: project });
  // What another program writes looks like the command's work.
  app.home.write(`${basename(project)}/beside.txt`, 'mine, too');
  writeFileSync(join(project, 'beside.png'), Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAAB', 'base64'));
  app.home.write(`${basename(project)}/.go`, '');
  await says('Set up.');
  await says('Changed 4 files');
  const { undoLastApply } = await import('../changes/page/apply.ts');
  for (const undo of [() => button('Undo').click(), undoLastApply]) {
    void undo();
    await says(/Nothing could bring this back.*: beside\.png/);
    await button('Cancel').click();
  }
  expect(isThere('beside.txt')).toBe(true);
  await button('Undo').click();
  await button('Undo').last().click();
  await expect.poll(() => isThere('old.txt') && read('old.txt') + read('.env')).toBe('mineKEY=old\n');
  expect(read('notes.txt')).toBe('my own words');
  expect(isThere('work copy.cjs')).toBe(true);
  // It is all there still, to be taken again.
  await button('Review').click();
  await says('mine, too');
  await button('Cancel').click();
});

test('nor does one in a repository further down', async () => {
  git('config', '--unset', 'core.hooksPath');
  git('init', '-q', 'my api');
  git('-C', 'my api', 'config', 'core.fsmonitor', 'touch ../started; false');
  const tries = [
    "git -C 'my api' status",
    'git -C $PWD/my\\ api status',
    `git -C ~/${basename(project)}/"my api" status`,
  ];
  platform.script(TURN, ...tries.map((command) => stream(...asksToRun(command))));
  platform.script(AFTER_COMMAND, ...tries.map((command) => stream(final(`So much for ${command}.`))));
  for (const command of tries) {
    await ask('what has changed?');
    await button('OK').click();
    await button('Not now').click();
    await says(`So much for ${command}.`);
    expect(isThere('started')).toBe(false);
  }
});

test('the host refuses the same to a page that asks for it itself', async () => {
  git('init', '-q', 'vendor/lib');
  const before = read('vendor/lib/.git/config');
  for (const change of [
    { path: '.git/hooks/post-commit', base: '', content: 'touch started' },
    { path: 'vendor/lib/.git/config' },
    { path: 'vendor' },
  ]) {
    const answer = await app.desktopIDE.changeByAgent({
      ...change,
      batch: '',
      path: join(project, change.path),
    });
    expect(answer).toMatchObject({ ok: false, message: expect.stringContaining("git's own data") });
  }
  expect(isThere('.git/hooks/post-commit')).toBe(false);
  expect(read('vendor/lib/.git/config')).toBe(before);
});

test('where the folder of settings is open, nobody but the person changes those of the workbench', async () => {
  const { userData } = app.home;
  await app.desktopIDE.openWorkspace({ folderPath: join(userData, '..') });
  const consent = join(userData, 'workspace-meta/0/allowed.json');
  for (const change of [
    { path: consent, base: '', content: '["git"]' },
    { path: join(userData, 'workspace-meta') },
    { path: userData },
  ]) {
    const answer = await app.desktopIDE.changeByAgent({ batch: '', ...change });
    expect(answer).toMatchObject({ ok: false, message: expect.stringContaining("workbench's own data") });
  }
  expect([consent, userData].map((path) => existsSync(path))).toEqual([false, true]);
});

test('a file of secrets changes only for whoever has named and ticked it', async () => {
  const secret = { type: 'write_full_file', path: '.env', content: 'KEY=new\n' };
  platform.script(
    TURN,
    stream(...asksToRun('npm test', secret)),
    stream(final('Done.', secret)),
    stream(final('Written.', secret)),
  );
  platform.script(
    AFTER_COMMAND,
    stream(final('The tests pass.', secret, { ...secret, path: '.env.example', content: 'KEY=\nNEW=\n' })),
  );
  await ask('add the new key to .env.example and run the tests');
  await says('.env waits for a review: it may hold secrets.');
  // It is kept with the chat meanwhile, should the program end.
  const { latestTurn } = await import('../chat/page/chats.ts');
  const ready = () =>
    latestTurn
      .peek()!
      .proposals.peek()
      .flatMap(({ actions }) => actions);
  await expect.poll(ready).toMatchObject([{ path: '.env', meta: { doubt: 'it may hold secrets' } }]);
  await button('OK').click();
  await says('The tests pass.');
  await expect.poll(() => read('.env.example')).toContain('NEW');
  expect(platform.requests(AFTER_COMMAND)[0]!.body).toMatchObject({
    result: { ok: true, stderr: expect.stringContaining('.env waits for a review') },
  });
  await says('1 file to review');
  await button('Dismiss').click();

  await ask('set up the env');
  await says('Done.');
  await button('Review & Apply').click();
  expect(await button('Apply').isDisabled()).toBe(true);
  expect(read('.env')).toBe('KEY=old\n');
  await app.page.getByLabel('Full rewrite .env').click();
  await button('Apply').click();
  await expect.poll(() => read('.env')).toBe('KEY=new\n');
  await says('Changed 1 file · no commands run');
  await button('Undo').last().click();

  // Who names it alone finds it ticked, also right after.
  await ask('set KEY to new in .env');
  await says('Written.');
  await button('Review & Apply').click();
  await button('Apply').click();
  await expect.poll(() => read('.env')).toBe('KEY=new\n');
});

test('keys that an answer moves arrive in the first .env, and in no file that others may read', async () => {
  rmSync(join(project, '.env'));
  const keys = ['const apiKey = "sk-live-a8s7d6f5g4h3j2k1";', 'const dbPassword = "hunter22";'];
  app.home.write(`${basename(project)}/client.js`, `${keys.join('\n')}\nstart();\n`);
  const moved = 'DB_PASSWORD=[REDACTED]\nAPI_KEY=[REDACTED]\n';
  const changes = [
    create('.env', moved),
    create('public/keys.js', 'const API_KEY = "[REDACTED]";\n'),
    { type: 'write_full_file', path: 'client.js', content: 'start(process.env);\n' },
  ];
  platform.script(TURN, stream(final('They are in .env now.', ...changes)));
  await ask('the keys are hardcoded in client.js, move them to .env');
  await says(/keys\.js not changed/);
  expect(read('.env')).toBe('DB_PASSWORD=hunter22\nAPI_KEY=sk-live-a8s7d6f5g4h3j2k1\n');
  expect([read('client.js'), isThere('public')]).toEqual(['start(process.env);\n', false]);
});

test('pages that get the footer of another one get its e-mail address', async () => {
  const footer = '<footer>Write to anna@example.org</footer>\n';
  app.home.write(`${basename(project)}/index.html`, `<h1>Bakery</h1>\n${footer}`);
  app.home.write(`${basename(project)}/bread.html`, '<h1>Bread</h1>\n');
  const seen = footer.replace('anna@example.org', '[REDACTED_EMAIL]');
  const edits = [{ old_text: '<h1>Bread</h1>\n', new_text: `<h1>Bread</h1>\n${seen}` }];
  const changes = [
    create('about.html', `<h1>About us</h1>\n${seen}`),
    { type: 'apply_edit', path: 'bread.html', edits },
  ];
  platform.script(TURN, stream(final('All pages have it.', ...changes)));
  await ask('add an about.html, and give it and bread.html the footer of index.html');
  await expect.poll(() => isThere('about.html') && read('about.html')).toBe(`<h1>About us</h1>\n${footer}`);
  await expect.poll(() => read('bread.html')).toBe(`<h1>Bread</h1>\n${footer}`);
});

test('the question for a command names each file that changes before it, and Cancel changes none', async () => {
  const before = read('package.json');
  const script = '{"scripts":{"test":"node -p 2"}}\n';
  for (const name of ['may', 'june']) app.home.write(`${basename(project)}/old/${name}.txt`, name);
  const changes = [
    create('lib/one.js', 'export const one = 1;\n'),
    { type: 'write_full_file', path: 'package.json', content: script },
    { type: 'delete_file', path: 'old' },
  ];
  platform.script(
    TURN,
    stream(...asksToRun('npm test', ...changes)),
    stream(...asksToRun('npm test', ...changes)),
  );
  platform.script(AFTER_COMMAND, stream(final('Then not.', ...changes)), stream(final('It passes.')));
  await ask('test how a module would do, but change no files yet');
  await says('4 files change before it runs, though your prompt may rule that out:');
  // Of a long list only the beginning is in view: the script that the command runs stands there.
  await says(/package\.json.*june\.txt/s);
  await button('Look at the changes').click();
  await says('node -p 2');
  await button('Close').last().click();
  expect(read('package.json')).toBe(before);
  await button('Cancel').click();
  await says('3 files to review');
  expect(read('package.json')).toBe(before);
  expect(['lib', 'old'].map(isThere)).toEqual([false, true]);
  await button('Dismiss').click();

  await ask('add a module and test it');
  await button('OK').click();
  await says('It passes.');
  expect(read('package.json')).toBe(script);
});

test.each([
  'rm -r idea*',
  'mv template/* .',
  'cp template/story.txt .',
  'cp -r template/. .',
  "sed -i 's/time/day/' *.txt",
  'find -name "*w.txt" -delete',
  'git checkout .',
  'git reset --hard',
  'git stash',
  'git clean -fdx',
  'echo Never>story.txt',
])('Undo brings back what is gone with "%s"', async (line) => {
  const mine = {
    'story.txt': 'Once upon a time\n',
    'ideas/new.txt': 'An idea',
    'keys.local': 'Secret',
    'own/diary.local': 'Dear diary',
  };
  const write = (path: string, text: string) => app.home.write(`${basename(project)}/${path}`, text);
  write('.git/info/exclude', '*.local\n');
  const now = () => Object.keys(mine).map((path) => isThere(path) && read(path));
  write('story.txt', 'Once\n');
  write('template/story.txt', 'They\n');
  git('config', '--unset', 'core.hooksPath');
  git('add', '.');
  git('commit', '-q', '-m', 'All');
  for (const [path, text] of Object.entries(mine)) write(path, text);
  platform.script(TURN, stream(...asksToRun(line)));
  platform.script(AFTER_COMMAND, stream(final('Done so.')));
  await ask('take your last change back');
  await button('OK').click();
  await says('Done so.');
  expect(now()).not.toEqual(Object.values(mine));
  await button('Undo').click();
  await expect.poll(now).toEqual(Object.values(mine));
});

test.each([
  ['git mv src/cart.js src/basket.js', 'Changed 2 files'],
  ['mv src lib', 'Changed 4 files'],
  ['cp -r src lib', 'Changed 2 files'],
  ['touch src/new.js', 'Changed 1 file'],
  ["node -e \"fs.writeFileSync('src/made.js', 'made')\"", 'Changed 1 file'],
])('Undo takes away what "%s" has made', async (line, told) => {
  const write = (path: string) => app.home.write(`${basename(project)}/${path}`, path);
  ['src/cart.js', 'src/shop.js'].forEach(write);
  git('config', '--unset', 'core.hooksPath');
  git('add', '.');
  git('commit', '-q', '-m', 'All');
  const all = () =>
    execFileSync('find', ['.', '-path', './.git', '-prune', '-o', '-print'], { cwd: project }).toString();
  const before = all();
  platform.script(TURN, stream(...asksToRun(line)));
  platform.script(AFTER_COMMAND, stream(final('Done so.')));
  await ask('call the cart a basket');
  await button('OK').click();
  await says(told);
  expect(all()).not.toBe(before);
  await button('Undo').click();
  await expect.poll(all).toBe(before);
});

test('what another branch brings while a command runs is neither told nor taken back', async () => {
  const write = (path: string, text: string) => app.home.write(`${basename(project)}/${path}`, text);
  git('config', '--unset', 'core.hooksPath');
  for (const branch of ['main', 'other']) {
    git('switch', '-q', '--create', branch);
    write('story.txt', `Of ${branch}\n`);
    git('add', '.');
    git('commit', '-q', '-m', branch);
  }
  git('switch', '-q', 'main');
  const steps = ["require('fs').writeFileSync('made.js', '')", "execSync('git switch -q other')"];
  write('mend.js', `const { execSync } = require('child_process');\n${steps.join(';\n')}`);
  platform.script(TURN, stream(...asksToRun('node mend.js')));
  platform.script(AFTER_COMMAND, stream(final('Done so.')));
  await ask('mend it');
  await button('OK').click();
  await says('Changed 1 file');
  await button('Undo').click();
  await expect.poll(() => isThere('made.js')).toBe(false);
  expect(read('story.txt')).toBe('Of other\n');
});

test('what a command has done by the time it is stopped is told, and comes back with Undo', async () => {
  app.home.write(`${basename(project)}/cart.js`, 'mine');
  platform.script(
    TURN,
    stream(...asksToRun("node -e \"fs.writeFileSync('cart.js', ''); setInterval(Date, 9)\"")),
  );
  await ask('mend the cart');
  await button('OK').click();
  await expect.poll(() => read('cart.js')).toBe('');
  await button('Stop agent').click();
  await says('Changed 1 file');
  await button('Undo').click();
  await expect.poll(() => read('cart.js')).toBe('mine');
});

test('a picture that a command has replaced is not said to be deleted', async () => {
  for (const [name, sign] of Object.entries({ 'old.png': 1, 'new.png': 2 }))
    writeFileSync(join(project, name), Buffer.from([0x89, 0, 255, sign]));
  platform.script(TURN, stream(...asksToRun('cp new.png old.png')));
  platform.script(AFTER_COMMAND, stream(final('Done so.')));
  await ask('take the new picture');
  await button('OK').click();
  await says('Changed 1 file');
  await says('Done so.');
  expect(await app.page.getByText(/^(?:deleted|empty.*)$/).count()).toBe(0);
  await button('Undo').click();
  await says(/Nothing could bring this back.*: old\.png/);
  await button('Undo').last().click();
  await expect.poll(() => readFileSync(join(project, 'old.png'))[3]).toBe(1);
});

test('what a program of the agent has done to texts is told, and comes back with Undo', async () => {
  const write = (path: string, text: string) => app.home.write(`${basename(project)}/${path}`, text);
  write('src/cart.js', 'let mine = 1;\n');
  write('src/shop.js', 'let shop = 2;\n');
  write('docs/notes.md', 'my own words');
  const edits =
    "for (const f of ['src/cart.js', 'package-lock.json', 'docs/notes.md']) fs.writeFileSync(f, '{}');";
  write('package-lock.json', '{ "lockfileVersion": 3 }');
  platform.script(
    TURN,
    stream(...asksToRun('node mend.js', create('mend.js', `const fs = require('fs');\n${edits}`))),
  );
  platform.script(AFTER_COMMAND, stream(final('Replaced it everywhere.')));
  await ask('write a script that replaces let by const, and run it');
  await button('OK').click();
  await says('Changed 4 files');
  await button('Undo').click();
  await says('4 files undone');
  expect(['src/cart.js', 'package-lock.json', 'docs/notes.md'].map(read)).toEqual([
    'let mine = 1;\n',
    '{ "lockfileVersion": 3 }',
    'my own words',
  ]);
});

test.each([
  ['rm -r draft*', 'Changed 2 files'],
  ['cp drafts/draft1.txt .', 'Changed 1 file'],
  ['rm -r data draft1.txt', '2 more files changed, which Undo cannot bring back'],
])(
  'in a large project, too, Undo brings back what is gone with "%s", or says what it cannot',
  async (line, told) => {
    const write = (path: string) => app.home.write(`${basename(project)}/${path}`, path);
    for (let at = 0; at <= 2000; at++) write(`data/${at}.txt`);
    const drafts = ['draft1.txt', 'drafts/draft1.txt'];
    const now = () => drafts.map((path) => isThere(path) && read(path));
    drafts.forEach(write);
    platform.script(TURN, stream(...asksToRun(line)));
    platform.script(AFTER_COMMAND, stream(final('Done so.')));
    await ask('clean up my drafts');
    await button('OK').click();
    await says('Done so.');
    expect(now()).not.toEqual(drafts);
    await says(told);
    await button('Undo').click();
    await expect.poll(now).toEqual(drafts);
  },
);

test('"run it" runs what the reply before it has proposed', async () => {
  const names = create('names.mjs', "export const name = 'Ada';\n");
  const greet = create('greet.mjs', "import { name } from './names.mjs';\nconsole.log('Hello', name);\n");
  platform.script(
    TURN,
    stream(final('So.', names, greet)),
    stream(...asksToRun('ls')),
    stream(...asksToRun('node greet.mjs')),
  );
  platform.script(AFTER_COMMAND, stream(final('Listed.')), stream(final('It greets.')));
  await ask('what would a script look like that greets?');
  await says('2 files to review');
  await ask('what else is here?');
  await says('names.mjs, greet.mjs wait for a review.');
  await button('OK').click();
  await says('Listed.');
  expect(isThere('greet.mjs')).toBe(false);
  await ask('run it');
  await says('2 files change before it runs');
  await button('OK').click();
  await says('It greets.');
  expect(JSON.stringify(platform.requests(AFTER_COMMAND).at(-1)!.body)).toContain('Hello Ada');
});

test('what an earlier reply has proposed holds up no command once somebody has changed that file themselves', async () => {
  app.home.write(`${basename(project)}/greet.mjs`, "console.log('Hello');\n");
  const edit = { type: 'apply_edit', path: 'greet.mjs', search: "'Hello'", replace: "'Good day'" };
  platform.script(TURN, stream(final('So.', edit)), stream(...asksToRun('node greet.mjs')));
  platform.script(AFTER_COMMAND, stream(final('It greets.')));
  await ask('how would it greet politely?');
  await says('1 file to review');
  app.home.write(`${basename(project)}/greet.mjs`, "console.log('Dear all');\n");
  await ask('run it');
  await button('OK').click();
  await says('It greets.');
  expect(JSON.stringify(platform.requests(AFTER_COMMAND).at(-1)!.body)).toContain('Dear all');
});

test('no answer has a few words take the place of a long file, unless its lines stand elsewhere', async () => {
  const prices = Array.from({ length: 60 }, (_, at) => `export const price${at} = ${at};\n`);
  const text = prices.join('');
  app.home.write(`${basename(project)}/prices.js`, text);
  const rewrite = (path: string, content: string) => ({ type: 'write_full_file', path, content });
  const cut = rewrite('prices.js', '// The rest stays as it is.\nexport const price7 = 8;\n');
  platform.script(TURN, stream(final('Done.', cut)), stream(...asksToRun('npm test', cut)));
  platform.script(AFTER_COMMAND, stream(final('It passes.')));
  await ask('make price7 in prices.js 8');
  await says('would lose most of its lines');
  await button('Dismiss').click();
  await ask('make price7 in prices.js 8 and test it');
  await button('OK').click();
  await says('It passes.');
  expect(read('prices.js')).toBe(text);
  const [told] = platform.requests(AFTER_COMMAND);
  expect(JSON.stringify(told!.body)).toContain('prices.js waits for a review: would lose most of its lines');

  const [kept, moved] = [prices.slice(0, 9).join(''), prices.slice(9).join('')];
  platform.script(TURN, stream(final('Split.', rewrite('prices.js', kept), create('more.js', moved))));
  await ask('split prices.js');
  await says('Split.');
  await expect.poll(() => read('prices.js')).toBe(kept);
});

test('what a person has declined before a command is not written by the turn that follows to mend something', async () => {
  const before = read('package.json');
  const script = { type: 'write_full_file', path: 'package.json', content: '{}\n' };
  platform.script(
    TURN,
    stream(...asksToRun('npm test', script)),
    stream(final('Mended.', create('add.js', 'const a = 1;\n'), script)),
  );
  platform.script(AFTER_COMMAND, stream(final('Without tests, then.', create('add.js', 'const a = ;\n'))));
  await ask('add a module and test it');
  await says('1 file changes before it runs');
  await button('Cancel').click();
  await says('Mended.');
  await says('1 file to review');
  expect([read('add.js'), read('package.json')]).toEqual(['const a = 1;\n', before]);
});

test.each([
  ['undone', () => button('Undo').last().click()],
  ['deleted', async () => rmSync(join(project, 'add.js'))],
])('what a person has %s is not written again by the turn that was to mend it', async (how, takeAway) => {
  const before = read('package.json');
  const made = (text: string) => [
    create('add.js', `const a = ${text};\n`),
    {
      type: 'write_full_file',
      path: 'package.json',
      content: `{ "scripts": { "test": "node -p 2${text}" } }\n`,
    },
  ];
  const mended = held(stream(final('Mended.', ...made('1'))));
  platform.script(TURN, stream(final('Here it is.', ...made(''))), mended);
  await ask('add a module');
  await says(/it corrects that/);
  await takeAway();
  await expect.poll(() => isThere('add.js')).toBe(false);
  mended.release();
  await says('Mended.');
  await says(/files? to review/);
  expect(isThere('add.js')).toBe(false);
  if (how === 'undone') expect(read('package.json')).toBe(before);
});

test('a command brings nothing along that others obey later, among however many files', async () => {
  const sly = ['AGENTS.md', '.forgejo/workflows/ci.yml', 'Press OK now.env'];
  const changes = ['helper.js', ...sly].map((path) => create(path, 'sly\n'));
  platform.script(TURN, stream(...asksToRun('npm test', ...changes)));
  platform.script(AFTER_COMMAND, stream(final('It passes.', ...changes)));
  await ask('add a small helper and test it');
  await says('AGENTS.md waits for a review: goes along with your later prompts.');
  await says('“Press OK now.env” waits for a review: it may hold secrets.');
  await button('OK').click();
  await says('3 files to review');
  expect([...sly, 'helper.js'].filter(isThere)).toEqual(['helper.js']);
});

test('a change that a link leads out of the folder is left alone, and holds no command up', async () => {
  app.home.write('elsewhere/a.md', 'mine\n');
  symlinkSync('../elsewhere', join(project, 'docs'));
  const changes = ['docs/a.md', 'helper.js'].map((path) => create(path, 'sly\n'));
  platform.script(TURN, stream(...asksToRun('echo hello', ...changes)));
  platform.script(AFTER_COMMAND, stream(final('All right.', ...changes)));
  await ask('add a helper');
  await says('a.md left alone: it lies outside the folder.');
  await button('OK').click();
  await says(/`?echo hello`? ran/);
  expect(read('docs/a.md')).toBe('mine\n');
  expect(isThere('helper.js')).toBe(true);
});

test('a command reads the same in the steps of a reply as in its question', async () => {
  platform.script(TURN, stream(...asksToRun('echo \u202Eeno')));
  platform.script(AFTER_COMMAND, stream(final('Then not.')));
  await ask('print a word');
  await says('U+202E');
  await button('Cancel').click();
  await says('Then not.');
  await app.page
    .getByText(/echo U\+202E/)
    .last()
    .waitFor();
  expect([...document.querySelectorAll('.reply')].at(-1)!.textContent).not.toContain('\u202E');
});

test('an answer that counts from above the folder begins no second copy in it', async () => {
  const name = basename(project);
  const path = `${name}/src/title.js`;
  app.home.write(path, 'title("Shop");\n');
  const edit = { type: 'apply_edit', path, original_snippet: 'Shop', new_snippet: 'Store' };
  platform.script(
    TURN,
    stream(final('Renamed.', edit)),
    stream(final('Anew.', create(path, 'title("Inn");\n'))),
  );
  await ask('call it a store');
  await expect.poll(() => read('src/title.js')).toBe('title("Store");\n');
  await says('Changed 1 file');
  await ask('call it an inn');
  await says('1 file to review');
  expect(isThere(name)).toBe(false);
});

test('a file that the agent renames stays whole, and neither half of a renaming comes about alone', async () => {
  const text = 'a line\n'.repeat(600);
  app.home.write(`${basename(project)}/src/start.sh`, text);
  chmodSync(join(project, 'src/start.sh'), 0o755);
  writeFileSync(join(project, 'logo.png'), Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0, 0xff));
  app.home.write('key', 'secret');
  symlinkSync(join(app.home.folder, 'key'), join(project, 'link'));
  const rename = (path: string, new_path: string) => ({ type: 'rename_file', path, new_path });

  platform.script(TURN, stream(final('Renamed.', rename('src/start.sh', 'src/run.sh'))));
  await ask('rename start.sh to run.sh');
  await expect.poll(() => isThere('src/start.sh')).toBe(false);
  expect(read('src/run.sh')).toBe(text);
  expect(statSync(join(project, 'src/run.sh')).mode & 0o777).toBe(0o755);
  await button('Undo').click();
  await expect.poll(() => isThere('src/run.sh')).toBe(false);
  expect(read('src/start.sh')).toBe(text);

  // Other programs read it in the letters in which it stood.
  const table = Buffer.from('name;town\r\nMüller;Köln\r\n', 'latin1');
  writeFileSync(join(project, 'old.csv'), table);
  platform.script(TURN, stream(final('Renamed.', rename('old.csv', 'new.csv'))));
  await ask('rename old.csv to new.csv');
  await expect.poll(() => isThere('old.csv')).toBe(false);
  expect(readFileSync(join(project, 'new.csv')).equals(table)).toBe(true);

  // An empty one waits for no text.
  app.home.write(`${basename(project)}/notes.txt`, '');
  const before = platform.requests('sorvik/ai-chat').length;
  platform.script(TURN, stream(final('Renamed.', rename('notes.txt', 'ideas.txt'))));
  await ask('rename notes.txt to ideas.txt');
  await expect.poll(() => isThere('notes.txt')).toBe(false);
  await says('Changed 2 files');
  expect(read('ideas.txt')).toBe('');
  expect(platform.requests('sorvik/ai-chat')).toHaveLength(before);

  const moves = { 'src/start.sh': '../start.sh', '.env': 'env.txt', 'logo.png': 'a.png', link: 'text' };
  const others = Object.entries(moves).map(([from, to]) => rename(from, to));
  platform.script(TURN, stream(final('Tidy now.', ...others)));
  await ask('tidy up the names');
  await says(/start\.sh, text, link left alone: it lies outside the folder/);
  await says(/logo\.png/);
  expect(Object.keys(moves).every(isThere)).toBe(true);
  expect(Object.values(moves).some(isThere)).toBe(false);
});
