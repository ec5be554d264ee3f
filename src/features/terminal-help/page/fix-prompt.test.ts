/*
 * Builds the fix prompt from a made-up terminal output in an in-process host, and checks which
 * file contents get into it. The same output is used twice: first with the named source file
 * readable, then after that file has been marked to stay here.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';

test('the prompt holds the files that the output names, and no secret', async () => {
  const host = await openHost({
    files: {
      'shop/src/main.py': `api_key = "abcd1234"\nprint(1)\n${'x'.repeat(3000)}`,
      'shop/letter.txt': 'Dear Hilde',
      'shop/.env': 'PASSWORD=hunter22',
    },
  });
  const page = await host.openWindow(async () => ({
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../workspace/page/kept-here.ts')),
    ...(await import('./fix-prompt.ts')),
  }));
  const shop = join(host.home.folder, 'shop');
  await page.desktopIDE.openWorkspace({ folderPath: shop });
  await page.adoptFolder(shop);
  // The third line breaks a name with a space and a carriage return. The builder removes that pair
  // before it scrubs, which gives "password=swordfish9"; left in, it would part the name from its
  // value.
  const output = [
    './.env: line 3: foo: command not found',
    'password=hunter22 in src/main.py:2',
    // As a shell shows what somebody types beyond the end of a row.
    'kubectl create secret generic db --from-literal=passwor \rd=swordfish9',
    'cat letter.txt',
  ].join('\r\n');
  const prompt = await page.buildTerminalErrorAgentPrompt({ terminal: { id: 't-2' }, output });
  expect(prompt).toMatch(/^Fix this terminal error in my project\.\nTerminal session: t-2\nExit code: 1\n/);
  expect(prompt).toContain(`### ${shop}/src/main.py\napi_key = "[REDACTED]"\nprint(1)\nxxx`);
  // "hunter22" stands both in .env and in the output, so either way in would show. The x's number
  // 3000 after two other lines, so a section held to 3000 characters cannot have them all.
  expect(prompt).not.toMatch(/hunter22|swordfish9|abcd1234|x{3000}|Hilde/);
  expect(prompt.match(/^### /gm)).toHaveLength(1);

  // "Never read main.py"
  page.keepHere([join(shop, 'src/main.py')]);
  // The test opens no document, so the builder's fallback to the current one adds no section
  // either.
  expect(await page.buildTerminalErrorAgentPrompt({ terminal: { id: 't-2' }, output })).not.toContain('### ');
});
