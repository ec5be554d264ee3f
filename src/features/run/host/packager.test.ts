import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

async function open(files: Record<string, string>) {
  const named = Object.entries(files).map(([name, text]) => [`w/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named) });
  const { desktopIDE } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'w');
  await desktopIDE.openWorkspace({ folderPath: folder });
  const pack = async (name: string, runtime = '') => {
    const answer = await desktopIDE.packageProject({ runtime, targetPath: join(folder, name) });
    const packed = answer.packageDir
      ? readdirSync(answer.packageDir, { recursive: true }).map(String).sort()
      : [];
    const readme = answer.packageDir ? readFileSync(join(answer.packageDir, 'README.md'), 'utf8') : '';
    return { ...answer, packed, readme };
  };
  return { folder, pack };
}

const KEY = '-----BEGIN OPENSSH PRIVATE KEY-----\nabc';

test('a Python program takes its modules and data along, and no secret', async () => {
  const { pack, folder } = await open({
    'shop/My Shop.PY': 'import prices\nprint(prices.total(open("data/books.csv").read()))',
    'shop/prices.py': 'def total(text): return sum(map(float, text.split()))',
    'shop/data/books.csv': '1.5 2',
    'shop/.env': 'PASSWORD=x',
    'shop/server.key': 'x',
    'shop/id_rsa': KEY,
    'shop/node_modules/a/a.js': '',
    'requirements.txt': '',
  });
  symlinkSync('/etc/passwd', join(folder, 'shop/people.txt'));
  const { ok, packed, readme, packageDir, zipPath, notes, kind } = await pack('shop/My Shop.PY');
  expect({ ok, kind }).toEqual({ ok: true, kind: 'python' });
  expect(packageDir).toMatch(/qav-package\/My-Shop-linux-\d{8}T\d{6}$/);
  expect(packed.filter((name) => name !== 'My-Shop')).toEqual(
    ['My-Shop.py', 'README.md', 'data', 'data/books.csv', 'prices.py', 'requirements.txt'].sort(),
  );
  expect(notes).toContain('Included requirements.txt');
  expect(existsSync(zipPath!)).toBe(true);
  const [, line] = /```bash\n(.+)\n```/.exec(readme)!;
  expect(spawnSync('sh', ['-c', line!], { cwd: packageDir, encoding: 'utf8' }).stdout).toBe('3.5\n');
}, 200_000);

test('a program in C++ runs by the line that its README names, with nothing else there', async () => {
  const { pack } = await open({
    'a b.cpp': '#include <iostream>\n#include "own.h"\nint main() { std::cout << WORD << std::endl; }',
    'own.h': '#define WORD "hello"',
    'bad.c': 'int main() { retur 0; }',
  });
  const { packageDir, artifactPath, packed, readme, message } = await pack('a b.cpp');
  expect(message).toBe('Packaged cpp for linux');
  expect(packed).toContain('own.h');
  expect(readme).toContain('```bash\n./a-b\n```');
  expect(spawnSync('sh', ['-c', './a-b'], { cwd: packageDir, env: {}, encoding: 'utf8' }).stdout).toBe(
    'hello\n',
  );
  expect(spawnSync('ldd', [artifactPath!], { encoding: 'utf8' }).stderr).toMatch(/not a dynamic/);
  expect((await pack('bad.c')).message).toMatch(/^Compile failed: .*\/bad\.c:1:/s);
});

test('of a large site its entry page comes along in any case', async () => {
  const pages = Array.from({ length: 250 }, (_, at) => [`site/a/${at}.html`, '']);
  const { pack } = await open({
    ...Object.fromEntries(pages),
    'site/zoo.html': '',
    'site/.htaccess': '',
    'site/photo.raw': '',
    'lone/app.js': '',
  });
  const { packed, readme, notes } = await pack('site/zoo.html');
  expect(packed).toContain('zoo.html');
  expect(readme).toContain('- Double-click `zoo.html`');
  expect(notes![0]).toBe('Copied 200 web file(s)');
  expect(notes![1]).toMatch(/left out/);
  expect((await pack('lone/app.js')).message).toMatch(/^Package supports Python/);
});
