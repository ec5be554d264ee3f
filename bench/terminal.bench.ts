/** A shell that prints 50 MB: what it takes to show them, whether Ctrl+C still stops it, what it costs the host. */
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import type { App } from '../test/app.ts';
import { atMost, median, openApp, pageTime } from './limit.ts';

const LINE = 'src/features/terminal/page/screen.ts:42  \x1b[32mconst\x1b[0m terminal = new Terminal();  ok';
const LINES = 1000 * Math.ceil((50 * 1024) / (LINE.length + 1));

let app: App;
beforeAll(async () => {
  app = await openApp({ env: { SHELL: '/bin/sh', PS1: '$ ' } });
  const folderPath = join(app.home.folder, 'shop');
  app.home.write('shop/flood.txt', '');
  writeFileSync(join(folderPath, 'flood.txt'), `${LINE}\n`.repeat(LINES));
  await app.page.evaluate((folderPath) => window.desktopIDE.openWorkspace({ folderPath }), folderPath);
  await app.page.locator('#terminalPanel').waitFor({ state: 'attached' });
  await app.page.keyboard.press('Control+`');
  await app.page.locator('.xterm-rows', { hasText: '$' }).waitFor();
});
afterAll(() => app.close());

/** Runs a command until all that it prints is on the screen; gives back how much that was, in characters. */
async function run(command: string): Promise<number> {
  await app.page.keyboard.type(`${command}; echo the" "end`);
  const shown = app.page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        let length = 0;
        const stop = window.desktopIDE.onTerminalData(({ chunk }) => {
          length += chunk.length;
          if (!chunk.slice(-100).includes('the end')) return;
          stop();
          // By then the terminal has written it.
          setTimeout(() => requestAnimationFrame(() => resolve(length)));
        });
      }),
  );
  await app.page.keyboard.press('Enter');
  return shown;
}

type Screens = typeof import('../src/features/terminal/page/screen.ts');

/** Gives the same text to the terminal component in the page itself. */
async function feed(): Promise<void> {
  // As text: the test runner would replace an import.
  const screens = await app.page.evaluateHandle<Record<string, Screens['createScreen']>>(
    "import(performance.getEntriesByType('resource').find(({ name }) => /screen-(?!view-)[^/]+js$/.test(name)).name)",
  );
  await app.page.evaluate(
    async ({ screens, line, lines }) => {
      const screen = Object.values(screens)[0]!({ onInput() {}, onSize() {} });
      screen.fitInto(document.querySelector<HTMLElement>('.terminal-screen')!);
      const piece = `${line}\r\n`.repeat(1000);
      for (let left = lines; left > 0; left -= 10_000) {
        await Promise.all(Array.from({ length: Math.min(10, left / 1000) }, () => screen.write(piece)));
      }
      screen.close();
    },
    { screens, line: LINE, lines: LINES },
  );
}

test('arrives whole, for little more work than the terminal component has anyway', async () => {
  const length = await run('cat flood.txt');
  const wanted = LINES * (LINE.length + 2);
  if (length < wanted) throw new Error(`Of ${wanted} characters only ${length} arrived.`);
  // Out of sight neither way draws: the slower the machine, the more frames there would be in the longer one.
  const hidden = await app.page.addStyleTag({ content: '.terminal-screen { translate: 0 100vh }' });
  // The browser compiles what runs often; both ways have had their turns before it counts.
  for (let turn = 0; turn < 3; turn++) {
    await feed();
    await run('cat flood.txt');
  }
  const ratio = await median(7, async () => {
    const alone = await pageTime(app.page, feed);
    const whole = await pageTime(app.page, () => run('cat flood.txt'));
    process.stdout.write(`${Math.round(whole)} ms, the component alone ${Math.round(alone)} ms\n`);
    return whole / alone;
  });
  await hidden.evaluate((style: HTMLStyleElement) => style.remove());
  atMost('50 MB from a shell against the same fed to the component', ratio, 3);
});

test('Ctrl+C stops it at once', async () => {
  const { keyboard } = app.page;
  const timed = async (work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    return performance.now() - start;
  };
  const ratio = await median(7, async () => {
    // So much may be on its way to the screen when the key is pressed.
    const onItsWay = await timed(() => run('head -c 1000000 flood.txt'));
    // Plain text: a colour's sequence that is cut in the middle would swallow the prompt.
    await keyboard.type('yes a line of plain text');
    await keyboard.press('Enter');
    await app.page.waitForTimeout(700);
    const stop = await timed(async () => {
      await keyboard.press('Control+c');
      await app.page.locator('.xterm-rows > div', { hasText: /^\$ / }).waitFor();
    });
    process.stdout.write(`${Math.round(stop)} ms, 1 MB ${Math.round(onItsWay)} ms\n`);
    return stop / onItsWay;
  });
  atMost('from Ctrl+C to the next prompt, against showing 1 MB', ratio, 2);
});

test('the host does not keep it', async () => {
  const before = memory();
  let most = before;
  const watch = setInterval(() => (most = Math.max(most, memory())), 50);
  for (let time = 0; time < 3; time++) await run('cat flood.txt');
  clearInterval(watch);
  atMost('memory that the host takes for 150 MB of output', most - before, 50, 'MB');
});

/** What the host's process holds, in MB. */
function memory(): number {
  const { stdout } = spawnSync('ps', ['-o', 'rss=', '-p', String(app.host.process.pid)], {
    encoding: 'utf8',
  });
  return Number(stdout) / 1024;
}
