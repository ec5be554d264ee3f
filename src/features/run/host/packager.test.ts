import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

async function open(files: Record<string, string>) {
  const named = Object.entries(files).map(([name, text]) => [`w/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named) });
  const { desktopIDE } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'w');
  await desktopIDE.openWorkspace({ folderPath: folder });
  const pack = async (name: string, runtime = '', also: readonly string[] = []) => {
    const answer = await desktopIDE.packageProject({ runtime, targetPath: join(folder, name), also });
    const { packageDir = '' } = answer;
    const packed = packageDir ? readdirSync(packageDir, { recursive: true }).map(String).sort() : [];
    const text = (name: string) => readFileSync(join(packageDir, name), 'utf8');
    /** As it is unpacked elsewhere: gives back what the first line to run says there. */
    const follow = (about = 'README.md') => {
      const elsewhere = join(folder, '..', 'my down loads');
      mkdirSync(elsewhere, { recursive: true });
      const unpack = answer.zipPath!.endsWith('.zip') ? ['python3', '-c', UNPACK] : ['tar', '-xf'];
      const [program, ...options] = unpack as [string, ...string[]];
      expect(spawnSync(program, [...options, answer.zipPath!], { cwd: elsewhere }).status).toBe(0);
      const [, line] = /```bash\n(.+)\n```/.exec(text(about))!;
      const cwd = join(elsewhere, basename(packageDir));
      const { stdout, stderr } = spawnSync('sh', ['-c', line!], { cwd, encoding: 'utf8' });
      return stdout + stderr;
    };
    return { ...answer, packed, text, follow };
  };
  return { folder, pack, desktopIDE };
}

/** Takes names for what the archive says they are, as Windows does. */
const UNPACK = `import os, sys, zipfile
with zipfile.ZipFile(sys.argv[1]) as packed:
    for file in packed.infolist(): os.chmod(packed.extract(file), file.external_attr >> 16)`;

const KEY = '-----BEGIN OPENSSH PRIVATE KEY-----\nabc';

test('a Python program takes its modules and data along, and no secret', async () => {
  const { pack, folder, desktopIDE } = await open({
    "Task 2/Ann's Shop.py": `import os, prices
print(prices.total(open('Task 2/data/bücher.csv').read()), open('notes.txt').read(), end=' ')
print(open(os.path.dirname(__file__) + '/data/bücher.csv').read(), open(f'years/{2026}.txt').read())
years = f'{2026}.log', f'level{1}.txt', 'letter %d', 'ship.png'`,
    'Task 2/prices.py': 'api_key = "hunter22"\ndef total(text): return sum(map(float, text.split()))',
    'Task 2/data/bücher.csv': '1.5 2',
    'Task 2/game/levels.py': String.raw`open('levels.txt'), open(r"game\words.txt")`,
    'Task 2/game/words.txt': '',
    'Task 2/levels.txt': '',
    'Task 2/2026.log': '',
    'Task 2/level1.txt': '',
    'Task 2/letter to the bank.txt': 'Dear bank',
    'Task 2/my grades.html': '<td>4</td>',
    'Task 2/people.json': '["Hilde"]',
    'Task 2/scans/Hilde.jpg': 'lungs',
    'Task 2/backup.zip': 'all',
    'Task 2/ship.png': 'ship',
    'Task 2/templates/page.html': `<img src="{{ url_for('static', filename='img/logo.png') }}">`,
    'Task 2/static/img/logo.png': '',
    'Task 2/static/img/hilde.png': '',
    'Task 2/.env': 'PASSWORD=x',
    'Task 2/server.key': 'x',
    'Task 2/id_rsa': KEY,
    'Task 2/node_modules/a/a.js': '',
    'Task 1/grades.py': 'broken',
    'years/2026.txt': 'new',
    'notes.txt': 'noted',
    'other.txt': '',
    'README.md': 'mine',
    'requirements.txt': '',
  });
  symlinkSync('/etc/passwd', join(folder, 'Task 2/people.txt'));
  const { leftOut, ok, packed, packageDir, notes, kind, follow } = await pack("Task 2/Ann's Shop.py");
  expect({ ok, kind }).toEqual({ ok: true, kind: 'python' });
  expect(packageDir).toMatch(/qav-package\/Ann-s-Shop-linux-\d{8}T\d{6}$/);
  expect(packed.filter((name) => name !== 'Ann-s-Shop')).toEqual(
    [
      ...[
        'HOW-TO-RUN.md',
        'README.md',
        'Task 2',
        'Task 2/2026.log',
        "Task 2/Ann's Shop.py",
        'Task 2/data',
        'Task 2/data/bücher.csv',
        'Task 2/game',
        'Task 2/game/levels.py',
        'Task 2/game/words.txt',
        'Task 2/level1.txt',
        'Task 2/levels.txt',
        'Task 2/static',
        'Task 2/static/img',
        'Task 2/static/img/logo.png',
        'Task 2/templates',
        'Task 2/templates/page.html',
      ],
      ...['Task 2/prices.py', 'Task 2/ship.png', 'notes.txt'],
      ...['requirements.txt', 'years', 'years/2026.txt'],
    ].sort(),
  );
  expect(notes).toContain('Included requirements.txt');
  expect(notes).toContain(
    'Left out, as the program does not name them: Task 2/backup.zip, Task 2/letter to the bank.txt, Task 2/my grades.html, Task 2/people.json, Task 2/scans/Hilde.jpg, Task 2/static/img/hilde.png',
  );
  expect(notes!.slice(0, 2)).toEqual([
    'Whoever gets the package can read its data: Task 2/2026.log, Task 2/data/bücher.csv, Task 2/game/words.txt, Task 2/level1.txt, Task 2/levels.txt, notes.txt, years/2026.txt',
    'Whoever gets the package can use the passwords and keys in it: Task 2/prices.py',
  ]);
  expect(follow('HOW-TO-RUN.md')).toBe('3.5 noted 1.5 2 new\n');
  // What comes after somebody has read the list is not on it.
  writeFileSync(join(folder, 'Task 2/diary.txt'), 'Dear diary');
  const whole = await pack("Task 2/Ann's Shop.py", '', leftOut);
  expect(whole.leftOut).toEqual(['Task 2/diary.txt']);
  expect(whole.packed.filter((name) => !packed.includes(name))).toEqual(
    [
      ...['backup.zip', 'letter to the bank.txt', 'my grades.html', 'people.json'],
      ...['scans', 'scans/Hilde.jpg', 'static/img/hilde.png'],
    ].map((name) => `Task 2/${name}`),
  );
  // The copies are nobody's files to search or to send.
  const { tree } = await desktopIDE.listFolderTree(folder);
  expect(tree!.find(({ name }) => name === 'qav-package')).toMatchObject({ children: [] });
});

test('no name of a file tells the compiler what to start', async () => {
  const { pack, folder } = await open({
    'main.c': 'int other(void); int main(void) { return other(); }',
    // A list of further options, as compilers read it.
    '@list.c': '',
    'list.c': '-Btools/',
    'tools/cc1': '',
  });
  const started = join(folder, 'started');
  writeFileSync(join(folder, 'tools/cc1'), `#!/bin/sh\ntouch '${started}'\n`);
  chmodSync(join(folder, 'tools/cc1'), 0o755);
  expect((await pack('main.c')).ok).toBe(false);
  expect(existsSync(started)).toBe(false);
});

test('a program in C++ runs by the line that its README names, with nothing else there', async () => {
  const { pack, folder } = await open({
    'a b/a b.cpp': `#include <fstream>\n#include <iostream>\n#include "../own.h"
int main() { std::string s; std::ifstream("a b/data.txt") >> s; std::cout << WORD << s; }`,
    'a b/data.txt': 'data',
    'own.h': '#define WORD "hello "',
    'top/top.c': '#include <stdio.h>\nint main() { puts("top"); }',
    'bad.c': 'int main() { retur 0; }',
  });
  const { artifactPath, packed, message, follow } = await pack('a b/a b.cpp');
  expect(message).toBe('Packaged cpp for linux');
  expect(packed).toContain('own.h');
  expect(follow()).toBe('hello data');
  expect(spawnSync('ldd', [artifactPath!], { encoding: 'utf8' }).stderr).toMatch(/not a dynamic/);
  // Its folder has the name that the program would get.
  expect((await pack('top/top.c')).follow()).toBe('top\n');
  const bad = await pack('bad.c');
  expect(bad.message).toMatch(/^Compile failed: /);
  expect(bad.message).toContain(`${folder}/bad.c:1:`);
  expect(readdirSync(join(folder, 'qav-package')).join()).not.toContain('bad');
});

test("a program among all of a person's files takes none of them along", async () => {
  const files = { 'Documents/index.html': '<h1>Hi</h1>', 'Documents/letters/bank.txt': 'Dear bank' };
  const { home, openWindow } = await openHost({ files });
  const { desktopIDE } = await openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: home.documents });
  const targetPath = join(home.documents, 'index.html');
  expect(await desktopIDE.packageProject({ runtime: '', targetPath })).toMatchObject({
    ok: false,
    message: expect.stringContaining('Put the program into a folder of its own first'),
  });
  expect(readdirSync(home.documents).sort()).toEqual(['index.html', 'letters']);
});

test('links in the place of what every package has bring nothing of the person along', async () => {
  const { pack, folder } = await open({
    'app.py': 'open("dist/letter.txt")',
    '.env': 'KEY=x',
    'site/a.js': '',
    '../own.txt': 'mine',
    '../letters/letter.txt': 'mine',
  });
  for (const [path, target] of [
    ['requirements.txt', '.env'],
    ['main.py', '../own.txt'],
    ['site/index.html', '../../own.txt'],
    ['dist', '../letters'],
  ]) {
    symlinkSync(target!, join(folder, path!));
  }
  const { packed } = await pack('app.py');
  for (const name of ['requirements.txt', 'dist/letter.txt']) expect(packed).not.toContain(name);
  for (const name of ['main.py', 'site/a.js'])
    expect(await pack(name)).toMatchObject({ ok: false, packed: [] });
});

test("the project's own README stays as it is", async () => {
  const { pack, folder, desktopIDE } = await open({ 'a.py': 'print(1)', 'readme.MD': 'mine' });
  symlinkSync(folder, `${folder}-link`);
  await desktopIDE.openWorkspace({ folderPath: `${folder}-link` });
  const { text, follow } = await pack('a.py');
  expect(text('readme.MD')).toBe('mine');
  expect(follow('HOW-TO-RUN.md')).toBe('1\n');
});

test('of a large site what lies nearest to its page comes along; a script needs a page', async () => {
  const styles = Array.from({ length: 2_010 }, (_, at) => [`site/a/more/${at}.css`, '']);
  const { pack } = await open({
    ...Object.fromEntries(styles),
    'site/b/own.css': '',
    'site/b/js/app.js': '',
    'site/zoo.html': '<script src=b/js/app.js></script>',
    'site/Arzt.html': '<p>Hilde</p>',
    'site/.htaccess': '',
    'site/photo.raw': '',
    'lone/app.js': '',
  });
  const { packed, text, notes, isCut } = await pack('site/zoo.html');
  expect(packed).toEqual(expect.arrayContaining(['.htaccess', 'zoo.html', 'b/own.css']));
  expect(text('README.md')).toContain('- Double-click `zoo.html`');
  expect([isCut, notes![0]]).toEqual([true, 'Copied 2000 web file(s)']);
  expect((await pack('site/b/js/app.js', 'web')).artifactPath).toMatch(/\/zoo\.html$/);
  expect((await pack('lone/app.js', 'web')).message).toMatch(/^Package supports Python/);
});

test('a website takes its pages and what they name, and no letters', async () => {
  const { pack } = await open({
    'index.html':
      '<script src="js/menu.js"></script><nav class="notes"><a href="prices.pdf#page=2">Prices</a><a href=plain.html><link href="dist/all.css"><img srcset="Team.JPG 1x">',
    'dist/all.css': 'body { background: url(../sky.webp) }',
    'dist/old.css': '',
    'sky.webp': '',
    'about.html': '<!doctype html><a href="index.html">Home</a>',
    'plain.html': '<!doctype html><p>Plain</p>',
    'vendor/slides.js': '',
    'js/menu.js': 'fetch("data/menu.json?v=2"); fetch("levels/level-" + level + ".json")',
    'data/menu.json': '[{ "dish": "Soup", "picture": "soup.png" }]',
    'data/soup.png': '',
    'levels/level-1.json': '[]',
    'levels/guests.json': '["Hilde"]',
    'data/guests.json': '["Hilde"]',
    'prices.pdf': '',
    'notes/hilde.md': 'She has not paid',
    'mails/hilde.html': '<html><body>I will not pay</body></html>',
    'team.jpg': '',
    'photos/hilde.jpg': '',
  });
  const { packed, notes } = await pack('index.html');
  expect(packed.filter((name) => name.includes('.') && !name.endsWith('README.md'))).toEqual([
    'about.html',
    'data/menu.json',
    'data/soup.png',
    'dist/all.css',
    'index.html',
    'js/menu.js',
    'levels/level-1.json',
    'plain.html',
    'prices.pdf',
    'sky.webp',
    'team.jpg',
    'vendor/slides.js',
  ]);
  expect(notes).toContainEqual(expect.stringContaining('Left out, as the program does not name them: '));
});

test('a page brings along what lies further up, and keeps its place beside that', async () => {
  const { pack } = await open({
    'shop/pages/about.html':
      '<link rel="stylesheet" href="../css/all.css"><a href="../index.html">Home</a><img src="../img/our%20shop.png"><script>load("../../../x")</script>',
    'shop/css/all.css': '',
    'shop/img/our shop.png': '',
    'shop/index.html': '<a href="pages/about.html">About</a>',
    'other/index.html': '',
  });
  const { packed, text } = await pack('shop/pages/about.html');
  expect(packed.filter((name) => name.includes('.'))).toEqual([
    'README.md',
    'css/all.css',
    'img/our shop.png',
    'index.html',
    'pages/about.html',
  ]);
  expect(text('README.md')).toContain('- Double-click `pages/about.html`');
});

test('a folder of packages that leads elsewhere gets none', async () => {
  const { pack, folder } = await open({ 'app.py': '', 'app.desktop': '' });
  const elsewhere = join(folder, '..', 'applications');
  mkdirSync(elsewhere);
  symlinkSync(elsewhere, join(folder, 'qav-package'));
  expect(await pack('app.py')).toMatchObject({ ok: false });
  expect(readdirSync(elsewhere)).toEqual([]);
});

test('what git leaves out does not get into the repository within a package', async () => {
  const { pack, folder } = await open({
    '.gitignore': '/data/\n',
    'app.py': 'print(open("data/staff.csv").read())',
    'data/staff.csv': 'Hilde;41000',
  });
  spawnSync('git', ['init', '-q', folder]);
  expect((await pack('app.py')).packed).toContain('data/staff.csv');
  const { stdout } = spawnSync('git', ['status', '--porcelain'], { cwd: folder, encoding: 'utf8' });
  expect(stdout).toBe('?? .gitignore\n?? app.py\n');
});
