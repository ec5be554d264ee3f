/*
 * Prints pages to PDF in two ways and looks into the bytes that come out. The first test hands
 * HTML and a browser straight to the printing function, with no app started. The second starts the
 * app, loads demo data, saves a report and a picture with the buttons, and reads both from the
 * Documents folder of its home.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findBrowser } from '../src/shell/browser.ts';
import { printToPdf } from '../src/shell/print.ts';
import { startApp } from './app.ts';

/**
 * The word boundary keeps /Pages, the nodes of the page tree, out of the count. Without a match
 * the result is undefined, not 0.
 */
const pagesOf = (pdf: Buffer) => pdf.toString('latin1').match(/\/Type\s*\/Page\b/g)?.length;

test('a page is printed on A4 without anything of the workbench running', async () => {
  const engine = { program: findBrowser()!, arguments: [] };
  const pdf = await printToPdf('<h1 style="background: teal">Report</h1>', engine);
  // A4 measures about 595.28 by 841.89 points, so either way of rounding passes.
  expect(pdf.toString('latin1')).toMatch(/^%PDF-.*MediaBox\s*\[0 0 59[45][.\d]* 84[12]/s);
  expect(pagesOf(pdf)).toBe(1);
});

test('charts of imported data become a report and a picture, also where a browser of the person shows the workbench', async () => {
  const app = await startApp({ env: { KUV_IDE_USER_UUID: 'ada' } });
  const { page, home } = app;
  await page.evaluate(() => window.desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true }));
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo']) {
    await page.getByRole('button', { name }).first().click();
  }
  await page.getByRole('tab', { name: 'Imported Analytics' }).click();
  const save = async (button: string, file: string) => {
    await page.getByRole('button', { name: button }).first().click();
    await page.getByRole('button', { name: 'Save', exact: true }).click();
    await page.getByText(file).first().waitFor();
    return readFileSync(join(home.folder, 'Documents', file));
  };
  expect(pagesOf(await save('Export full report', 'qav-imported-analytics-report.pdf'))).toBeGreaterThan(2);
  // In a PNG the signature (8 bytes), a length (4) and the name IHDR (4) come first, so the width
  // stands at byte 16 and the height at byte 20.
  const picture = await save('PNG', 'executive_kpi_snapshot.png');
  // Twice as many points as the page is wide, for good screens.
  expect([picture.readUInt32BE(16), picture.readUInt32BE(20) > 600]).toEqual([1520, true]);
  await app.close();
});
