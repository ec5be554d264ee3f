/** The dashboard's figures, and a question about them on its way to the platform. */
import { expect, test } from 'vitest';
import { json } from '../../../dev/platform/answers.ts';
import { startPlatform } from '../../../dev/platform/platform.ts';
import { openWorkbench } from '../../../test/workbench.ts';
import type { PickedFile } from '../datasets/channels.ts';
import { buildPlantView } from '../solutions/company.ts';
import { misChannels } from './channels.ts';
import { cardsOf, type TabId } from './figures.ts';
import { buildBridgeFingerprint, datasetsOf, dedupeDatasets } from './imported.ts';

test('cards say what a plant has reached, and against what', () => {
  // Flattens each card to one line of text, so that a wrong figure is readable in the failure. The
  // filter drops a missing sub or trend together with its separator.
  const cards = (tab: TabId, plant = '') =>
    cardsOf(tab, buildPlantView(plant)).map(({ label, value, sub, trend }) =>
      [label, value, sub, trend && `${trend.positive ? 'up' : 'down'} ${trend.text}`]
        .filter(Boolean)
        .join(' | '),
    );
  // The revenue lies 2.2 below a plan of 45, which is 4.9 percent; 87.2 and 94.1 are above their
  // limits of 85 and 92.
  expect(cards('executive')).toEqual([
    'Revenue MTD | ₹42.8 Cr | Plan ₹45 Cr · All plants | down -4.9% vs plan',
    'Production OEE | 87.2% | All plants | up On target',
    'On-time dispatch | 94.1% | Outbound SLA | up Last 30 days',
    'Gross margin | 18.6% | June 2026 MTD | up All plants',
  ]);
  // The other side of both comparisons: 4.2 against a plan of 4 is 5 percent more, and 79.8 stays
  // below 85.
  expect(cards('executive', 'pune').slice(0, 2)).toEqual([
    'Revenue MTD | ₹4.2 Cr | Plan ₹4 Cr · Pune R&D Pilot Line | up +5.0% vs plan',
    'Production OEE | 79.8% | Pune R&D Pilot Line | down Below target',
  ]);
  expect(cards('finance', 'pune').at(-1)).toBe('Budget variance | 5% | Revenue vs plan | up Ahead');
});

test('of imports with one name in a module the newest shows', () => {
  // The cast allows a dataset with just the fields that these functions read. The id serves as
  // import time too, so a higher id means a newer import.
  const dataset = (id: string, name: string, module: string) =>
    ({ id, name, module, importedAt: id, rowCount: 1 }) as Parameters<typeof dedupeDatasets>[0][number];
  // Newest first, the order that dedupeDatasets relies on, since it keeps the first of each name.
  const all = [
    dataset('4', 'Sales', 'finance'),
    dataset('3', 'sales', 'finance'),
    dataset('2', 'sales', 'general'),
    dataset('1', 'x', 'inventory'),
  ];
  const ids = (datasets: typeof all) => datasets.map(({ id }) => id);
  // "Sales" and "sales" in finance count as one name, so 4 hides 3. The same name under another
  // module is a dataset of its own, and 2 stays.
  expect(ids(dedupeDatasets(all))).toEqual(['4', '2', '1']);
  expect(ids(datasetsOf('executive', all))).toEqual(['2']);
  // Reversed, 3 stands before 4 and is the one kept, so the fingerprint has to differ.
  expect(buildBridgeFingerprint(all.toReversed())).not.toBe(buildBridgeFingerprint(all));
  // Without a shared name the order decides nothing, and the sorting inside takes it out.
  expect(buildBridgeFingerprint([all[3]!, all[0]!])).toBe(buildBridgeFingerprint([all[0]!, all[3]!]));
});

// One long conversation in one workbench: each question builds on the history and the ticks that
// the earlier ones left, so the steps cannot be reordered.
test('a question takes along what is on show, and its answer shows as text', async () => {
  // Has to run first, because the workbench is told the platform's address through its
  // environment.
  const platform = await startPlatform();
  const env = {
    KUV_IDE_APP_URL: platform.url,
    KUV_IDE_USER_UUID: 'ada',
    KUV_IDE_CLIENT_ERROR_TOKEN: 'token',
  };
  const { page, desktopIDE, close } = await openWorkbench({ env });
  await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true });
  // The password column is there to be held back: further down "Hall 2" must reach the platform
  // and "hunter22" must not.
  const data = Buffer.from('camera,password,seen\nHall 2,hunter22,12\n').toString('base64');
  // First and last piece at once: the whole file fits into one call.
  const dropped = await desktopIDE.enterpriseBridgeDropFile({
    name: 'cameras.csv',
    data,
    isFirst: true,
    isLast: true,
  });
  // Dropping only puts the file down and gives its path; it becomes a dataset with this second
  // call.
  await desktopIDE.enterpriseBridgeImportFile({ filePath: (dropped as PickedFile).filePath });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo', 'Chennai Charger Assembly']) {
    await page.getByRole('button', { name }).click();
  }
  await page.getByText('Viewing: Chennai Charger Assembly · Revenue MTD ₹10.2 Cr').waitFor();
  const path = 'sorvik/enterprise/mis/chat';
  const ask = async (question: string) => {
    await page.getByLabel('Business question').fill(question);
    await page.getByRole('button', { name: 'Ask' }).click();
  };
  // Mixes Markdown with HTML. The bold tag has to show up as letters on the page, which the wait
  // for "<b>18</b>" checks.
  const answer = { success: true, text: '## Late\n* **DSP-8836** <b>18</b> h' };
  // Two answers in a row: the first question gets the timeout, and the retry gets the text.
  platform.script(path, json({ message: 'The model timed out.' }, 504), json(answer));
  await ask('What is late?');
  // The message that opens the conversation and the failed answer make two.
  await expect.poll(() => document.querySelectorAll('.mis-answer').length).toBe(2);
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByText('DSP-8836 <b>18</b> h').waitFor();
  const [first, second] = platform.requests(path).map(({ body }) => body as MisBody);
  expect(first!.context).toMatchObject({
    active_module: 'executive',
    active_plant: 'Chennai Charger Assembly',
    mis_snapshot: { alerts: [{ plant: 'chennai' }] },
  });
  // Ten datasets travel with their contents; the other two are only named, so that the assistant
  // can know of them.
  expect(first!.context.imported_datasets).toHaveLength(10);
  expect(first!.context.imported_datasets_not_sent).toHaveLength(2);
  expect(JSON.stringify(first)).toContain('Hall 2');
  expect(JSON.stringify(first)).not.toContain('hunter22');
  // Sums are made before sending: three amounts add up to 10.9, and 10.9 / 3 is 3.6 after
  // rounding.
  expect(first!.context.imported_datasets).toContainEqual(
    expect.objectContaining({
      name: 'ar_ageing',
      all_rows: expect.objectContaining({
        columns: [
          expect.anything(),
          { name: 'amount_cr', filled_cells: 3, sum: 10.9, average: 3.6, least: 0.6, greatest: 8.2 },
        ],
      }),
    }),
  );
  // Only the opening message goes before the first question, and the question itself is not
  // repeated in the history.
  expect(first!.history.map(({ role }) => role)).toEqual(['model']);
  // That its model was late the platform hears from here alone.
  await expect
    .poll(() => platform.requests('api/ide/client-errors').map(({ body }) => body))
    .toContainEqual(expect.objectContaining({ kind: 'ai_timeout' }));
  // Retry sends the same words again, and by now the failed round, question and answer, belongs to
  // the history.
  expect(second!.message).toBe('What is late?');
  expect(second!.history.map(({ role }) => role)).toEqual(['model', 'user', 'model']);

  // Takes a dataset that was left out before. Naming it in a question must bring it into the
  // context.
  const [older] = first!.context.imported_datasets_not_sent as string[];
  platform.script(path, json({ success: true, text: 'It stands in Hall 2.' }));
  await ask(`What does ${older} say?`);
  // Failed question, retry and this one. Polling is needed because the click returns before the
  // request has arrived.
  await expect.poll(() => platform.requests(path).length).toBe(3);
  const third = platform.requests(path)[2]!.body as MisBody;
  expect(third.context.imported_datasets).toContainEqual(expect.objectContaining({ name: older }));

  const goesAlong = page.getByLabel('cameras');
  const isTicked = () => goesAlong.evaluate((box) => (box as HTMLInputElement).checked);
  expect(await isTicked()).toBe(true);
  // A wish written in the question counts as much as the tick: the dataset stays out of this very
  // request, and its box is cleared.
  await ask('What does it cost? Never send cameras');
  await page.getByText('Stays here: cameras.').waitFor();
  await expect.poll(() => platform.requests(path).length).toBe(4);
  expect(JSON.stringify(platform.requests(path)[3]!.body)).not.toContain('Hall 2');
  expect(await isTicked(), 'it stays here until somebody ticks it').toBe(false);

  // An ended session must lead to a button for logging in, not just to an error text.
  platform.script(path, json({ requires_login: true, message: 'Your session has ended.' }, 401));
  await ask('And now?');
  await page.getByRole('button', { name: 'Login' }).waitFor();
  await close();
  await platform.close();
});

test('data that another program brings shows at the next look, and the one after it has nothing to tell', async () => {
  const { page, home, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo']) {
    await page.getByRole('button', { name }).click();
  }
  // The first look must be over before the files are written, or they would already belong to what
  // it found.
  await page.getByText(/^Last checked/).waitFor();
  const folder = 'Documents/QAV-Enterprise/datasets/a1';
  // Source and manifest are written straight to disk, past the import channel, as another program
  // would do it.
  home.write(`${folder}/source.csv`, 'line,units\nA,3\nB,4\n');
  home.write(
    `${folder}/manifest.json`,
    JSON.stringify({ id: 'a1', name: 'output', module: 'executive', importedAt: '2026-06-28T09:15:02.417Z' }),
  );
  // Switching the refresh off and on makes it look at once, which spares the test the 30 seconds.
  // The wait between the clicks makes sure that the first one has taken effect.
  const lookAgain = async () => {
    await page.getByLabel('Auto-refresh Data Bridge imports (every 30s)').click();
    await page.getByText('Auto-refresh paused.').waitFor();
    await page.getByLabel('Auto-refresh Data Bridge imports (every 30s)').click();
  };
  await lookAgain();
  await page.getByText(/^Updated .* new Data Bridge data detected/).waitFor();
  await page.getByRole('article', { name: 'output' }).waitFor();
  // Nothing changed since the last look, so the message has to fall back from "Updated" to "Last
  // checked".
  await lookAgain();
  await page.getByText(/^Last checked/).waitFor();
  await close();
});

test('which columns are added up the person decides, also next month, whatever their names and figures look like', async () => {
  const { page, desktopIDE, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  // Semicolons between the cells and commas as decimal signs: "2,50" has to be read as two and a
  // half, or the sums below fail.
  const rows = [
    '4100;21,5;3;2,50;7,50;1,5',
    '4200;22,0;4;1,25;5,00;2,5',
    '4300;21,0;5;3,00;15,00;1,0',
    '4400;20,5;6;1,50;9,00;3,0',
  ];
  // A second table in the same file, below a blank line and under its own title. Its minutes are
  // 75 + 45 = 120.
  const more = 'Stops\nReason;Minutes\nBelt;75\nNozzle;45\n';
  const data = btoa(`Bon-Nr;Temp;Db;Ar;Summa;Ho\n${rows.join('\n')}\n\n${more}`);
  // With an id to replace, the import takes the place of that dataset, as next month's file would.
  const importIt = async (replaces?: string) => {
    const piece = { name: 'till.csv', data, isFirst: true, isLast: true };
    const { filePath } = await desktopIDE.enterpriseBridgeDropFile(piece);
    const answer = await desktopIDE.enterpriseBridgeImportFile({
      filePath: filePath!,
      ...(replaces && { replaces }),
    });
    return answer.manifest!.id;
  };
  // A column that is not added up has null as its sum, so the list shows both the choice and the
  // figures.
  const sumsOf = async (datasetId: string) => {
    const { summary } = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId });
    return summary!.columns.map(({ sum }) => sum);
  };
  const june = await importIt();
  // What is chosen before anybody decides: Db gives 3 + 4 + 5 + 6 = 18, Summa 36.5 and Ho 8.
  expect(await sumsOf(june)).toEqual([null, null, 18, null, 36.5, 8]);
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo']) {
    await page.getByRole('button', { name }).click();
  }
  await page.getByText('Added up: Db, Summa, Ho').click();
  // Each click turns a column round: the first three come in, and Ho, which was in, goes out.
  for (const name of ['Bon-Nr', 'Temp', 'Ar', 'Ho']) await page.getByLabel(name).click();
  await page.getByText('Added up: Bon-Nr, Temp, Db, Ar, Summa').waitFor();
  // Even the receipt numbers are added, 17000 in all, because the person said so.
  expect(await sumsOf(june)).toEqual([17_000, 85, 18, 8.25, 36.5, null]);
  await page.getByText(/^Only "Bon-Nr, Temp, Db" is read/).click();
  await page.getByLabel('Stops (2 rows)').click();
  await page.getByText('Added up: Minutes').waitFor();
  // The new import keeps the choice of the second table: its reasons have no sum, and its minutes
  // make 120.
  expect(await sumsOf(await importIt(june))).toEqual([null, 120]);
  await close();
});

test('where nothing draws files, the buttons for them are off and say why', async () => {
  const { page, desktopIDE, bridge, close } = await openWorkbench({ env: { KUV_IDE_USER_UUID: 'ada' } });
  // Takes the place of the real answer and must come before the reports open, where the page asks
  // for it.
  bridge.handle(misChannels.enterpriseWhyNoExport, () => ({ reason: 'This needs a browser.' }));
  await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true });
  for (const name of ['QAV Business', 'Open MIS Reports', 'Launch EV MIS Demo']) {
    await page.getByRole('button', { name }).click();
  }
  await page.getByRole('tab', { name: 'Imported Analytics' }).click();
  const report = page.getByRole('button', { name: 'Export full report' });
  // The button is marked as off but can still be clicked, which is how the next step gets to the
  // reason.
  await expect.poll(() => report.evaluate((button) => button.getAttribute('aria-disabled'))).toBe('true');
  await report.click();
  await page.getByText('This needs a browser.').waitFor();
  await close();
});

/**
 * Just the parts of the request that the tests look into.
 */
interface MisBody {
  readonly message: string;
  readonly context: Readonly<Record<string, unknown>>;
  readonly history: readonly { readonly role: string }[];
}
