import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';
import { datasetChannels, type PickedFile } from '../channels.ts';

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

test('what a file leaves open, and a name that is taken, the form asks about, with the likelier answer chosen', async () => {
  const { page, bridge, desktopIDE, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  const importIt = async (...choices: string[]) => {
    const data = btoa('Charge;Gewicht\nA;1.020 kg\n');
    const piece = { name: 'export.csv', data, isFirst: true, isLast: true };
    const file = (await desktopIDE.enterpriseBridgeDropFile(piece)) as PickedFile;
    bridge.handle(datasetChannels.enterpriseBridgePickImportFile, () => file);
    await page.getByRole('button', { name: 'Choose file to import' }).click();
    for (const choice of choices) await page.getByLabel(choice).click();
    await page.getByRole('button', { name: 'Import to QAV' }).click();
  };
  const stored = async () => {
    const { datasets = [] } = await desktopIDE.enterpriseBridgeGetInfo();
    return datasets.map(({ name, answers }) => `${name} ${answers?.mark}`);
  };
  await page.getByLabel('MIS module').waitFor();
  const module = document.querySelector<HTMLSelectElement>('#dataBridgeModuleSelect')!;
  module.value = 'finance';
  module.dispatchEvent(new Event('change', { bubbles: true }));
  await importIt('1020');
  await expect.poll(stored).toEqual(['export ,']);
  await page.getByText('Imported export locally').waitFor();
  // Whoever comes back next month has chosen no module yet.
  for (const name of ['Back to MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  await importIt('1.02', 'Keep both, this one as "export 2"');
  await expect.poll(stored).toEqual(['export 2 .', 'export ,']);
  await page.getByText('Imported export 2 locally').waitFor();
  await importIt('1.02', 'Put this one in its place');
  await expect.poll(stored).toEqual(['export .', 'export 2 .']);
  await close();
});

test('whoever chooses another table of a file sees its rows', async () => {
  const { page, bridge, desktopIDE, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  const data = btoa('Output\nLine,Good\nA,5\nB,7\nC,9\n\nStops\nReason,Minutes\nBelt,75\nNozzle,45\n');
  const piece = { name: 'report.csv', data, isFirst: true, isLast: true };
  const file = (await desktopIDE.enterpriseBridgeDropFile(piece)) as PickedFile;
  bridge.handle(datasetChannels.enterpriseBridgePickImportFile, () => file);
  await page.getByRole('button', { name: 'Choose file to import' }).click();
  await page.getByText('Selected: report.csv').waitFor();
  const tables = () =>
    [...document.querySelectorAll('[type=radio]')].map((each) => each.parentElement!.textContent);
  const before = tables();
  await page.getByLabel('Stops (2 rows)').click();
  await page.getByText('[{ "Reason": "Belt", "Minutes": "75" }').waitFor();
  expect(tables()).toEqual(before);
  await page.getByRole('button', { name: 'Import to QAV' }).click();
  await page.getByText('Imported report locally').waitFor();
  const { datasets = [] } = await desktopIDE.enterpriseBridgeGetInfo();
  expect(datasets[0]).toMatchObject({ columns: ['Reason', 'Minutes'] });
  await close();
});

test('of several files that are dropped the first is read, and the others are named', async () => {
  const { page, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  await page.getByText('No datasets imported yet').waitFor();
  const files = ['may.csv', 'june.csv', 'july.csv'].map((name) => new File(['Line,Units\nA,5\nB,7\n'], name));
  const drop = new Event('drop', { bubbles: true, cancelable: true });
  document
    .querySelector('#dataBridgePage')!
    .dispatchEvent(Object.assign(drop, { dataTransfer: { files, types: ['Files'] } }));
  await page.getByText('Selected: may.csv').waitFor();
  await page.getByText('Ready to import may.csv. Drop the 2 other files after it.').waitFor();
  await close();
});
