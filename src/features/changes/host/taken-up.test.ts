/** Which new files would start at once, whoever has begun what takes them up. */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import { isWebServer } from '../../processes/host/list.ts';

test('what runs or is on show in another window counts, and so do programs further up in the project', async () => {
  const host = await openHost({ files: { 'shop/web/package.json': '{}', 'shop/open.txt': '' } });
  const [project, folder] = [join(host.home.folder, 'shop'), join(host.home.folder, 'shop/web')];
  // Makes `shop` the root of the working tree, which the host takes into account beside the open
  // folder `shop/web`; the program below runs in that root.
  gitAt(project)('init', '-q');
  let isRunning = true;
  const { addTaker } = await host.openWindow(() => import('../../workspace/page/taken-up.ts'));
  // Reads the flag at each call, so turning `isRunning` off changes the next answer while the
  // taker stays registered.
  addTaker((path) => isRunning && path.endsWith('.test.js'));
  const { desktopIDE } = await host.openWindow(async () => ({}));
  await desktopIDE.openWorkspace({ folderPath: folder });
  const areTakenUp = async () => {
    const { targets = [] } = await desktopIDE.getChangeTargets(
      ['dates.js', 'dates.test.js'].map((name) => join(folder, name)),
    );
    return targets.map(({ isTakenUp }) => isTakenUp);
  };
  expect(await areTakenUp()).toEqual([false, true]);
  isRunning = false;
  expect(await areTakenUp()).toEqual([false, false]);
  if (process.platform !== 'linux') return;

  // In a terminal elsewhere, for all packages of a project.
  const end = () => rmSync(join(project, 'open.txt'), { force: true });
  // Registered before the program starts, so that it ends even when an expectation fails: it exits
  // once `open.txt` is gone.
  onTestFinished(end);
  const program = "setInterval(() => fs.existsSync('open.txt') || process.exit(), 50)";
  // With `&` and the output sent away `sh` returns at once; otherwise `execFileSync` would wait on
  // the pipe until the program ends.
  execFileSync('sh', ['-c', `node -e "${program}" >/dev/null 2>&1 &`], { cwd: project });
  // Now `dates.js` counts too, which the taker never claims.
  await expect.poll(areTakenUp).toEqual([true, true]);
  end();
  await expect.poll(areTakenUp).toEqual([false, false]);
});

// What runs decides, not what is mentioned: `nginx` in a path given to `vim` does not count, and
// `php` does with `-S` but not with a script.
test.each([
  ['/usr/sbin/apache2 -k start', true],
  ['nginx: master process /usr/sbin/nginx', true],
  ['php-fpm: pool www', true],
  ['httpd.exe', true],
  ['php -S 127.0.0.1:8000 -t /srv/blog', true],
  ['php artisan make:model', false],
  ['vim /etc/nginx/nginx.conf', false],
])('%s serves websites: %s', (command, is) => expect(isWebServer(command)).toBe(is));
