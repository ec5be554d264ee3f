import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';
import { datasetChannels } from '../channels.ts';

test('each chosen file proposes its own name, and what the person has typed stays', async () => {
  const { page, bridge, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  const choose = async (fileName: string) => {
    const given = { columns: ['region', '2026'], previewRows: [{ region: 'North', '2026': '7' }] };
    const file = {
      filePath: `/${fileName}`,
      fileName,
      format: 'csv' as const,
      warning: '',
      questions: [],
      ...given,
    };
    bridge.handle(datasetChannels.enterpriseBridgePickImportFile, () => file);
    await page.getByRole('button', { name: 'Choose file to import' }).click();
    await page.getByText(`Selected: ${fileName}`).waitFor();
    return page.getByLabel('Dataset name').inputValue();
  };
  expect(await choose('june.csv')).toBe('june');
  expect(await choose('july.csv')).toBe('july');
  await page.getByText('[{ "region": "North", "2026": "7" }]').waitFor();
  await page.getByLabel('Dataset name').fill('Summer');
  expect(await choose('august.csv')).toBe('Summer');
  await close();
});
