/*
 * Builds the dashboard from one fixed inspection result and checks in a real browser what a reader
 * sees of it. The set-up writes the generated files and a small picture into a temporary folder,
 * starts a local server on it and opens one page that both tests share. The first test loads the
 * page straight from disk, the second through the server, where the plant's figures may come from
 * a file or from the server's own answers. The order counts: the second test adds data to the
 * folder and the server.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildScaffoldFiles } from '../src/features/inspection-projects/host/files.ts';
import { openBrowser } from './app.ts';

/**
 * Markup in the summary and in a hazard has to come out as plain text, a confidence of 0 must not
 * turn into an empty cell, and the null object still takes a row.
 */
const RESULT = {
  summary: 'Oil <b>on</b> the floor',
  safety: { status: 'hazard', hazards: ['<img src=x onerror="document.title=1">'] },
  readings: [{ type: 'pressure', value: 6.2, unit: 'bar', confidence: 0 }],
  objects: [{ label: 'PG-204', point: [220, 485] }, null],
  inspected_at: '2031-02-03T12:00:00Z',
};
const KPI = { metrics: { inspect_count: 12, safety_hazard: 3 } };

const folder = mkdtempSync(join(tmpdir(), 'dashboard-'));
const write = (path: string, content: string | Uint8Array) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), content);
};

/** What the server says besides the folder's files. */
let api: Record<string, string> = {};
/**
 * A file in the folder wins over an entry in api; with neither, the answer is a 404 without a
 * body. Files are looked up by path alone, entries by the whole request url.
 */
const server = createServer((request, response) => {
  const path = join(folder, new URL(request.url!, 'http://x').pathname);
  const isThere = existsSync(path);
  response.writeHead(
    isThere || api[request.url!] ? 200 : 404,
    path.endsWith('.css') ? { 'Content-Type': 'text/css' } : {},
  );
  response.end(isThere ? readFileSync(path) : api[request.url!]);
});

let page: Page;
beforeAll(async () => {
  for (const { path, content } of buildScaffoldFiles({
    result: RESULT,
    plantName: 'Bay "3"',
    hasFrame: true,
  })) {
    write(path, content);
  }
  // The picture is of another kind than the page was made for.
  const pixel = 'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
  write('assets/frame.gif', Buffer.from(pixel, 'base64'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const context = await (await openBrowser()).newContext({ viewport: { width: 1200, height: 900 } });
  page = await context.newPage();
});
afterAll(() => {
  server.close();
  // close() still waits for open connections, which a browser may keep alive.
  server.closeAllConnections();
  rmSync(folder, { recursive: true, force: true });
});

const textOf = (selector: string) => page.locator(selector).innerText();
const served = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}/index.html`;
/**
 * Each call loads the page anew and waits for the placeholder to go, as the tiles are filled in
 * after the load.
 */
const kpi = async (address: string) => {
  await page.goto(address);
  await expect.poll(() => page.locator('#kpiWidgets').innerText()).not.toContain('Loading');
  return page.locator('.tile').allInnerTexts();
};

test('opened as a plain file, the dashboard shows all that was found, as text', async () => {
  await page.goto(pathToFileURL(join(folder, 'index.html')).href);
  await page.locator('#kpiSection').waitFor({ state: 'hidden' });
  expect(await textOf('#summaryText')).toBe(RESULT.summary);
  expect(await textOf('#hazardsList')).toBe(RESULT.safety.hazards[0]);
  expect(await page.title()).toBe('Bay "3" · Custom inspection');
  expect(await page.locator('.badge').allInnerTexts()).toEqual([
    'hazard',
    '1 reading',
    '2 objects',
    expect.stringContaining('2031'),
  ]);
  expect(await page.locator('#readingsTable td').allInnerTexts()).toEqual(['pressure', '6.2', 'bar', '0']);
  // Three cells a row: the first object leaves its third one empty, and null leaves all three.
  expect(await page.locator('#objectsTable td').allInnerTexts()).toEqual([
    'PG-204',
    '220, 485',
    '',
    '',
    '',
    '',
  ]);
  await expect.poll(() => page.locator('#frameImg').getAttribute('src')).toBe('./assets/frame.gif');
  expect(JSON.parse(await textOf('#rawJson'))).toEqual(RESULT);
});

test("from a server it also shows the plant's figures: those of its folder, else the server's own", async () => {
  const tiles = [
    'Inspect events\n12',
    'Hazard\n3',
    'Watch\n0',
    'Compliant\n0',
    'Motion skips\n0',
    'Cameras\n0',
  ];
  await page.goto(served());
  // The section hides when no figures are found, so api must still be empty at this point.
  await page.locator('#kpiSection').waitFor({ state: 'hidden' });
  api = { '/api/kpi': JSON.stringify({ ok: true, kpi: KPI }) };
  expect(await kpi(served())).toEqual(tiles);
  // Cut-off JSON goes out with status 200, so the page has to fall back when parsing fails and not
  // just on a 404.
  write('data/kpi.json', '{"metrics": ');
  expect(await kpi(served())).toEqual(tiles);
  // Now both sources are good, and the 1 from the folder must win over the 12 from the server.
  write('data/kpi.json', JSON.stringify({ metrics: { inspect_count: 1 } }));
  expect((await kpi(served()))[0]).toBe('Inspect events\n1');
});
