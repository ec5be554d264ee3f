import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { startPageServer } from '../../../bridge/host/server.ts';

const ends: (() => unknown)[] = [];
afterAll(() => {
  for (const end of ends) end();
});

async function open(files: Record<string, string>, env = {}) {
  const server = await startPageServer('', '');
  ends.push(server.close);
  const host = await openHost({ files, server, env });
  const window = await host.openWindow(async () => ({
    preview: await import('./preview.ts'),
    documents: await import('../../editor/page/documents.ts'),
    opening: await import('../../workspace/page/opening.ts'),
    workspace: await import('../../workspace/page/folder.ts'),
  }));
  const folder = join(host.home.folder, 'w');
  await window.opening.openRecent(folder);
  await expect.poll(() => window.workspace.folder.value).toBe(folder);
  return { ...window, folder };
}

/** Answers after `delay` ms. */
async function serve(delay = 0): Promise<string> {
  const server = createServer((_, response) => setTimeout(() => response.end('ok'), delay));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  ends.push(() => server.close());
  return `http://localhost:${(server.address() as AddressInfo).port}/`;
}

test('the HTML file in the editor is saved and shown, from where the host serves it', async () => {
  const { preview, documents, folder, desktopIDE } = await open({ 'w/index.html': '', 'w/b.html': 'old' });
  const document = await documents.openFileByPath(join(folder, 'b.html'));
  document!.replace('new');
  await preview.toggle();
  expect(preview.typed.value).toBe(pathToFileURL(join(folder, 'b.html')).href);
  const { origin } = await desktopIDE.serveFolder();
  expect(preview.order.value.address).toBe(`${origin}/b.html`);
  expect(document!.isDirty).toBe(false);
  expect(preview.problem.value).toBeUndefined();
  await preview.toggle();
  expect(preview.isOpen.value).toBe(false);
});

test('a page that has to be built first waits for the development server', async () => {
  const page = '<script type="module" src="/src/main.ts"></script>';
  const running = await serve();
  const { preview } = await open({ 'w/index.html': page }, { KUV_IDE_DEV_SERVER_URL: running });
  await preview.toggle();
  expect(preview.order.value.address).toBe(running);

  const other = await open({ 'w/index.html': page }, { KUV_IDE_DEV_SERVER_URL: 'http://localhost:9' });
  await other.preview.toggle();
  expect(other.preview.problem.value).toEqual({ kind: 'nothing', url: 'http://localhost:9' });
  expect(other.preview.order.value.address).toBe('about:blank');
});

test('of two navigations the newer decides, and what is typed meanwhile stays', async () => {
  const [slow, quick] = [await serve(150), await serve()];
  const { preview } = await open({ 'w/a.txt': '' });
  const first = preview.navigate(slow);
  await preview.navigate(quick.replace('http://', ''));
  await first;
  expect(preview.order.value.address).toBe(quick);
  expect(preview.typed.value).toBe(quick);

  const third = preview.navigate(slow);
  preview.typeAddress(quick);
  await third;
  expect(preview.typed.value).toBe(quick);
  await preview.goToTyped();
  expect(preview.order.value.address).toBe(quick);
});

test('what is not shown says why, and keeps an address that may come to be', async () => {
  const { preview } = await open({ 'w/a.txt': '' }, { KUV_IDE_APP_URL: 'http://127.0.0.1:9' });
  await preview.navigate('localhost:7');
  expect(preview.problem.value).toMatchObject({ kind: 'unreachable', reason: 'Connection refused' });
  expect(preview.typed.value).toBe('http://localhost:7/');
  await preview.navigate('127.0.0.1:9/x');
  expect(preview.problem.value).toEqual({ kind: 'blocked' });
  expect(preview.typed.value).toBe('');
  await preview.navigate('file:///etc/hostname');
  expect(preview.problem.value).toMatchObject({ kind: 'other' });
});

test('a project brings its own server up, and once more when that has ended', async () => {
  const { preview } = await open({ 'w/a.txt': '' });
  const running = await serve();
  const start = vi.fn().mockResolvedValue(running);
  preview.knowProjects(async () => ({ starting: 'Starting it…', start }));
  await preview.toggle();
  expect(preview.order.value.address).toBe(running);

  preview.hear({ view: '', kind: 'failed', code: -102, address: running });
  expect(preview.typed.value).toBe(running);
  await expect.poll(() => start.mock.calls.length).toBe(2);
  await expect.poll(() => preview.problem.value).toBeUndefined();

  start.mockResolvedValue('http://localhost:7/');
  await preview.openBestPreview();
  expect(preview.problem.value).toMatchObject({ kind: 'project' });
  preview.reloadCurrent();
  await expect.poll(() => start.mock.calls.length).toBe(4);
});
