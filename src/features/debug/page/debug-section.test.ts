/*
 * Drives an opened workbench through its visible buttons and texts while real Node programs run
 * under its debugger. Both tests share the one `app`, so each stops its session before it returns.
 * They import the page's modules only once the workbench is open, and set breakpoints through them
 * rather than by clicking. The first test checks how the stack is laid out, the second that a stop
 * leaves the sidebar alone.
 */
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { button, openWorkbench, says } from '../../../../test/workbench.ts';

const app = await openWorkbench();
afterAll(() => app.close());

test('the variables stand below the program’s own calls, however many a library has made between them', async () => {
  const { openFileByPath } = await import('../../editor/page/documents.ts');
  const { toggleBreakpoint } = await import('./breakpoints.ts');
  const folder = await app.openProject('shop', {
    'node_modules/deep/index.js':
      'module.exports = function each(n, f) { return n ? each(n - 1, f) : f(); };',
    'order.js': "require('deep')(20, function price() {\n  const cents = 1200;\n  return cents;\n});",
  });
  toggleBreakpoint((await openFileByPath(join(folder, 'order.js')))!, 3);
  await button('Debug').click();
  await button('Start').click();
  await says('21 calls within libraries');
  const [first, libraries, next] = document.querySelector('.debug-frames')!.children;
  expect([first, next].map((call) => call!.textContent)).toEqual([
    expect.stringContaining('order.js:3'),
    expect.stringContaining('order.js:1'),
  ]);
  expect((libraries as HTMLDetailsElement).open).toBe(false);
  await says('1200');
  await button('Stop').click();
});

test('who goes through the files stays there when the program stops', async () => {
  const { openFileByPath } = await import('../../editor/page/documents.ts');
  const { toggleBreakpoint } = await import('./breakpoints.ts');
  const { startDebugging, stopDebugging } = await import('./session.ts');
  const { sidebarSection } = await import('../../workbench/page/layout.ts');
  const folder = await app.openProject('served', {
    'late.js':
      "const { existsSync } = require('fs');\nconst look = () =>\n  existsSync('go') ? end() : setTimeout(look, 50);\nfunction end() {\n  return 1;\n}\nlook();",
  });
  toggleBreakpoint((await openFileByPath(join(folder, 'late.js')))!, 5);
  await button('Explorer').click();
  void startDebugging();
  await says('Debug session started');
  const tree = app.page.getByRole('tree');
  await tree.evaluate((element) => element.focus());
  await tree.press('ArrowDown');
  app.home.write('served/go', '');
  await says('Paused');
  expect(sidebarSection.value).toBe('explorer');
  await stopDebugging();
});
