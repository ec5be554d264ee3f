/*
 * Drives the import form in an open workbench as a person would: each test clicks through to the
 * page, chooses or drops files, and reads what came of it from the page or asks through the bridge
 * which datasets there are. The handler set on the bridge answers in place of the dialog that
 * picks a file, so it has to be set before the button is clicked. The tests share nothing: each
 * opens a workbench and closes it at its end.
 */
import { expect, test } from 'vitest';
import { openWorkbench } from '../../../../test/workbench.ts';
import { datasetChannels, type PickedFile } from '../channels.ts';

test('each chosen file proposes its own name, and what the person has typed stays', async () => {
  const { page, bridge, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  // The text with the new file's name is awaited before the field is read, else the field could
  // still show the proposal for the file before.
  const choose = async (fileName: string) => {
    const given = { columns: ['region', '2026'], previewRows: [{ region: 'North', '2026': '7' }] };
    const file = {
      filePath: `/${fileName}`,
      fileName,
      format: 'csv' as const,
      warning: '',
      ...given,
    };
    bridge.handle(datasetChannels.enterpriseBridgePickImportFile, () => file);
    await page.getByRole('button', { name: 'Choose file to import' }).click();
    await page.getByText(`Selected: ${fileName}`).waitFor();
    return page.getByLabel('Dataset name').inputValue();
  };
  expect(await choose('june.csv')).toBe('june');
  expect(await choose('july.csv')).toBe('july');
  // An object lists 2026 before region, as keys that are whole numbers come first; region stands
  // first here only if the page follows the columns.
  await page.getByText('[{ "region": "North", "2026": "7" }]').waitFor();
  await page.getByLabel('Dataset name').fill('Summer');
  expect(await choose('august.csv')).toBe('Summer');
  await close();
});

test('what a file leaves open the form says, and what becomes of a name that is taken it asks', async () => {
  const { page, bridge, desktopIDE, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  const importIt = async (choice?: RegExp) => {
    // With a point before decimals 1.020 is 1.02, with a comma before them it is 1020: nothing in
    // the file decides, so the form has to say which it took.
    const data = btoa('Charge;Gewicht\nA;1.020 kg\n');
    const piece = { name: 'export.csv', data, isFirst: true, isLast: true };
    const file = (await desktopIDE.enterpriseBridgeDropFile(piece)) as PickedFile;
    bridge.handle(datasetChannels.enterpriseBridgePickImportFile, () => file);
    await page.getByRole('button', { name: 'Choose file to import' }).click();
    await page.getByText('1.020 kg is read as 1020, not 1.02.').waitFor();
    if (choice) await page.getByText(choice).click();
    await page.getByRole('button', { name: 'Import to QAV' }).click();
  };
  const stored = async () => {
    const { datasets = [] } = await desktopIDE.enterpriseBridgeGetInfo();
    return datasets.map(({ name }) => name);
  };
  await page.getByLabel('MIS module').waitFor();
  const module = document.querySelector<HTMLSelectElement>('#dataBridgeModuleSelect')!;
  module.value = 'finance';
  // Setting the value from code raises no event, so the page has to be told.
  module.dispatchEvent(new Event('change', { bubbles: true }));
  await importIt();
  await expect.poll(stored).toEqual(['export']);
  await page.getByText('Imported export locally').waitFor();
  // Whoever comes back next month has chosen no module yet.
  for (const name of ['Back to MIS Reports', 'Open Data Bridge']) {
    await page.getByRole('button', { name }).click();
  }
  await importIt();
  await expect.poll(stored).toEqual(['export 2', 'export']);
  await page.getByText('Imported export 2 locally').waitFor();
  await importIt(/^Put it in the place of "export"/);
  // The newest stands first: export has moved ahead of export 2, so it is the new one, and two
  // names show that the old one has gone.
  await expect.poll(stored).toEqual(['export', 'export 2']);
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
  // A plain Event has no dataTransfer, so one is put onto it by hand.
  document
    .querySelector('#dataBridgePage')!
    .dispatchEvent(Object.assign(drop, { dataTransfer: { files, types: ['Files'] } }));
  await page.getByText('Selected: may.csv').waitFor();
  await page.getByText('Ready to import may.csv. Drop the 2 other files after it.').waitFor();
  await close();
});
