import { expect, test } from 'vitest';
import { printToPdf } from '../src/shell/print.ts';

test('a page is printed on A4 without anything of the workbench running', async () => {
  const pdf = (await printToPdf('<h1 style="background: teal">Report</h1>')).toString('latin1');
  expect(pdf).toMatch(/^%PDF-/);
  expect(pdf).toMatch(/MediaBox\s*\[0 0 59[45][.\d]* 84[12]/);
  expect(pdf.match(/\/Type\s*\/Page\b/g)).toHaveLength(1);
});
