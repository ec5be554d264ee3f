/** Business data from a file to the store and back, through the real host, and what is read out of it. */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { openHost } from '../../../test/in-process.ts';
import { buildPlantView } from '../solutions/company.ts';
import { analyze, type DatasetFormat, detectFormat } from './analysis.ts';
import { type DEMO_FORMATS, getDemoDatasetDefinitions, serializeFormat } from './demo-pack.ts';

// Each case goes through analyze alone, with no host and no store, so a failure points at the
// reading of text and not at how files are kept.
describe('what a file holds', () => {
  // The order is title, format, text, and then the expected row count, columns and preview rows.
  // Columns keep the headings as written, even empty or doubled ones, while the keys of a row must
  // differ: a second "side" becomes "side (2)", and a heading without text becomes "col_2" after
  // its place. A row count of null means that the text does not tell, as with statements, and
  // differs from 0, which half a list gets.
  const rows: [string, DatasetFormat, string, number | null, string[], unknown[]][] = [
    [
      'missing cells',
      'csv',
      'a,b\n1,2,3\n4',
      2,
      ['a', 'b'],
      [
        { a: '1', b: '2' },
        { a: '4', b: '' },
      ],
    ],
    [
      'two columns of one name',
      'csv',
      'sum;side;rest;side\n5;D;2;C\n',
      1,
      ['sum', 'side', 'rest', 'side'],
      [{ sum: '5', side: 'D', rest: '2', 'side (2)': 'C' }],
    ],
    ['a column without a name', 'csv', 'x,,z\n1,2,3\n', 1, ['x', '', 'z'], [{ x: '1', col_2: '2', z: '3' }]],
    [
      'quoted cells',
      'csv',
      '\uFEFFname,amount,note\r\n"Smith, John","1,200","two\r\nlines"\r\n\r\nB, 5 ,"a ""b"" c"\r\n6" pipe,7,x\r\n',
      3,
      ['name', 'amount', 'note'],
      [
        { name: 'Smith, John', amount: '1,200', note: 'two\r\nlines' },
        { name: 'B', amount: '5', note: 'a "b" c' },
        { name: '6" pipe', amount: '7', note: 'x' },
      ],
    ],
    ['semicolons', 'csv', 'date;sum\n1.2.26;"3,50"\n', 1, ['date', 'sum'], [{ date: '1.2.26', sum: '3,50' }]],
    [
      'a delimiter with a line of its own',
      'csv',
      'sep=|\r\na|b\r\n"1,2|3"|x\r\n',
      1,
      ['a', 'b'],
      [{ a: '1,2|3', b: 'x' }],
    ],
    [
      'empty cells around a table',
      'csv',
      ',,\na,,b\n1,,2\n,,\n',
      1,
      ['a', '', 'b'],
      [{ a: '1', col_2: '', b: '2' }],
    ],
    [
      'titles above a table',
      'csv',
      'Sales in June,,\nby Asha,,\n,,\nregion,sales,plan\nNorth,1,2\nTotal,,\n',
      2,
      ['region', 'sales', 'plan'],
      [
        { region: 'North', sales: '1', plan: '2' },
        { region: 'Total', sales: '', plan: '' },
      ],
    ],
    [
      'one column of three',
      'csv',
      'sales,,\n5,,\n',
      1,
      ['sales', '', ''],
      [{ sales: '5', col_2: '', col_3: '' }],
    ],
    [
      'line ends of old',
      'csv',
      'a,b\r1,"x\ry"\r2,z\r',
      2,
      ['a', 'b'],
      [
        { a: '1', b: 'x\ry' },
        { a: '2', b: 'z' },
      ],
    ],
    ['tabs', 'tsv', 'a\tb\n1\t2,3', 1, ['a', 'b'], [{ a: '1', b: '2,3' }]],
    ['nothing', 'xlsx', ' \n', 0, [], []],
    ['a list', 'json', '[{"a":1},2]', 2, ['a'], [{ a: 1 }, 2]],
    ['half a list', 'json', '[1,', 0, [], []],
    ['one value', 'json', '7', 1, [], []],
    [
      'records',
      'xml',
      '<?xml version="1.0"?><rows><row id="1">x</row><row>y</row></rows>',
      2,
      ['rows', 'row'],
      [],
    ],
    ['no records', 'xml', '<?xml version="1.0"?>text', null, [], []],
    ['statements', 'sql', '-- Stock\n\nINSERT INTO stock VALUES (1);\n', null, [], []],
    ['lines', 'txt', '\none\n\ntwo\n\n', 2, [], []],
    ['one line', 'txt', 'one', 1, [], []],
    ['a log with commas', 'txt', '06:01 worker 1: 7 ms, 2 items\n06:02 worker 2: 9 ms, 4 items\n', 1, [], []],
  ];
  // The first entry only fills the title. Arrays must agree in length under toMatchObject, so a
  // surplus row or column fails, whereas a surplus key inside an expected row object would pass.
  test.each(rows)('%s', (_, format, text, rowCount, columns, previewRows) => {
    expect(analyze(text, format)).toMatchObject({ rowCount, columns, previewRows });
  });

  // An empty text, headings without rows and plain records are all understood, so they carry no
  // warning. XML without any record is the contrast: its count is null in the cases above, and
  // there the warning has to name the format.
  test('warns of what cannot be read, not of what holds no rows', () => {
    const texts = [' \n', 'a,b\n'].map((text) => analyze(text, 'csv'));
    const records = analyze('<rows><row >x</row></rows>', 'xml');
    expect([...texts, records].map(({ parseWarning }) => parseWarning)).toEqual([null, null, null]);
    expect(analyze('<?xml version="1.0"?>text', 'xml').parseWarning).toContain('XML');
  });

  // Only what follows the last dot of the file name counts, in either case of letters. A name that
  // merely begins with a dot has no ending, a dot in a folder's name is none either, and an ending
  // that is not known, such as xlsm, falls back to txt.
  test('is known by its name', () => {
    const names = ['REPORT.CSV', 'notes', 'data.xlsm', '.csv', 'a.tar.json', 'C:\\x.y\\sales'];
    expect(names.map(detectFormat)).toEqual(['csv', 'txt', 'txt', 'txt', 'json', 'txt']);
  });
});

describe('the store', () => {
  // Every test starts a host of its own, so datasets and picks of one test cannot reach another.
  // The given files are put into the home folder before the window opens, where `at` finds them.
  async function open(files: Record<string, string>) {
    const host = await openHost({ files });
    const { desktopIDE } = await host.openWindow(async () => ({}));
    const at = (path: string) => join(host.home.folder, path);
    // Sends the whole file as one piece that is first and last at once, so the answer is that of a
    // pick and holds the path an import needs. A string goes out as UTF-8; a test that needs other
    // bytes hands over a Buffer.
    const drop = async (name: string, text: string | Buffer) => {
      const data = Buffer.from(text).toString('base64');
      const picked = await desktopIDE.enterpriseBridgeDropFile({ name, data, isFirst: true, isLast: true });
      return picked.filePath!;
    };
    return { desktopIDE, at, drop, host };
  }

  test('keeps each file as it came, shows it, and survives what people do to its folders', async () => {
    const { desktopIDE, drop } = await open({});
    // In latin1 the ö is a single byte that is not valid UTF-8, so the preview below shows "Köln"
    // only if the encoding is recognised.
    const filePath = await drop('Umsätze.csv', Buffer.from('Ort;Summe\nKöln;5\n', 'latin1'));
    // A name of nothing but blanks counts as no name: the manifest takes that of the file without
    // its ending.
    const added = await desktopIDE.enterpriseBridgeImportFile({ filePath, name: ' ', module: 'finance' });
    expect(added).toMatchObject({
      ok: true,
      manifest: { name: 'Umsätze', format: 'csv', module: 'finance', rowCount: 1, columns: ['Ort', 'Summe'] },
      previewRows: [{ Ort: 'Köln', Summe: '5' }],
    });
    const { rootPath = '', datasets } = await desktopIDE.enterpriseBridgeGetInfo();
    expect(datasets).toEqual([added.manifest]);

    // somebody moves the file, damages another manifest, and puts a file of their own there
    const store = join(rootPath, 'datasets');
    // Three kinds of foreign things in the store: a manifest that is null and is passed over, one
    // with fields of the wrong type that is listed with empty values in their place, and a plain
    // file between the folders.
    mkdirSync(join(store, 'other'));
    writeFileSync(join(store, 'other', 'manifest.json'), 'null');
    mkdirSync(join(store, 'half'));
    writeFileSync(join(store, 'half', 'manifest.json'), '{ "id": "half", "columns": null, "name": 5 }');
    writeFileSync(join(store, 'notes.txt'), 'mine');
    // From now on the folder's name and the id differ. The preview and the delete below still find
    // the dataset, so the id inside the manifest decides and not the folder's name.
    renameSync(join(store, added.manifest!.id), join(store, 'moved'));
    const datasetId = added.manifest!.id;
    // The damaged one comes second because the list has the newest first and its time of import is
    // empty.
    const { datasets: [, half] = [] } = await desktopIDE.enterpriseBridgeGetInfo();
    expect(half).toMatchObject({ id: 'half', columns: [], name: '', rowCount: null, importedAt: '' });
    const preview = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit: 8 });
    expect(preview.previewRows).toEqual([{ Ort: 'Köln', Summe: '5' }]);

    // A path that leads out of the store, a folder whose manifest is unusable, and an id that no
    // dataset has: all get the same answer, and the listing further down shows that "other" still
    // stands.
    for (const wrong of ['../x', 'other', '0123456789abcdef']) {
      const answer = await desktopIDE.enterpriseBridgeDeleteDataset({ datasetId: wrong });
      expect(answer).toMatchObject({ ok: false, message: 'Dataset not found.' });
    }
    expect(await desktopIDE.enterpriseBridgeDeleteDataset({ datasetId })).toMatchObject({ ok: true });
    // The renamed folder is gone and whatever belongs to others is left alone.
    expect(readdirSync(store).sort()).toEqual(['half', 'notes.txt', 'other']);
    // One JSON object stands on each line. The three refused deletes and the preview leave no
    // entry, so the log has just the import and the one delete that worked.
    const audit = readFileSync(join(rootPath, 'audit/data-bridge.log.jsonl'), 'utf8').trim().split('\n');
    expect(audit.map((line) => JSON.parse(line).action)).toEqual(['import', 'delete']);
  });

  test('keeps what all rows say, as the person has them read, also in the next file', async () => {
    const { desktopIDE, drop } = await open({});
    // Both weights can be read in two ways: with the dot between thousands they make 1020 + 1135 =
    // 2155, with the dot before decimals 1.02 + 1.135 = 2.155. No other cell settles it. The
    // semicolon between cells lets likelyMark take the comma for decimals, so the first reading
    // wins until somebody answers.
    const text = 'Charge;Gewicht\nA;1.020 kg\nB;1.135 kg\n';
    const importIt = async (more: object) => {
      const filePath = await drop('export.csv', text);
      return (await desktopIDE.enterpriseBridgeImportFile({ filePath, ...more })).manifest!.id;
    };
    // Puts the sum of the second column first and the wording of the open questions after it, so
    // one comparison covers both the figure and what the person is told about it.
    const sumOf = async (datasetId: string) => {
      const { summary } = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId });
      return [summary!.columns[1]!.sum, ...summary!.questions.map(({ says }) => says)];
    };
    const first = await importIt({});
    expect(await sumOf(first)).toEqual([2155, '1.020 kg is read as 1020, not 1.02.']);
    // The answer turns the reading round but does not remove the question: decide asks because of
    // the cells, and the answer only chooses which reading comes first. The person can therefore
    // change their mind later.
    await desktopIDE.enterpriseBridgeAnswer({ datasetId: first, answers: { mark: '.' } });
    const changed = [2.155, '1.020 kg is read as 1.02, not 1020.'];
    expect(await sumOf(first)).toEqual(changed);
    // A file that replaces another inherits its answers, so the same text is read as 2.155 without
    // being asked again, and the older dataset leaves the list.
    const second = await importIt({ replaces: first });
    expect(await sumOf(second)).toEqual(changed);
    const { rootPath = '', datasets = [] } = await desktopIDE.enterpriseBridgeGetInfo();
    expect(datasets.map(({ id }) => id)).toEqual([second]);

    const folder = join(rootPath, 'datasets', second);
    // The stored summary can be lost without harm: the next preview works it out again from the
    // source file and the answers, which are kept elsewhere.
    rmSync(join(folder, 'summary.json'));
    expect(await sumOf(second)).toEqual(changed);
    // Somebody puts another file there, which leaves nothing open.
    writeFileSync(join(folder, 'source.csv'), `${text}C;0.845 kg\n`);
    // The sum follows the changed file and not the summary stored for the old one: 1.02 + 1.135 +
    // 0.845 = 3. Only the figure is compared, since the question has gone.
    expect((await sumOf(second))[0]).toBe(3);
  });

  // In `sums` a true is ignored by isAddedUp and a false still holds. Satz therefore stays without
  // a sum although it was ticked, because its figures are rates, and Akten has none although 7 + 9
  // + 12 could be added.
  test('adds up datasets of before anew, whose ticks mostly nobody had set, and leaves out what had none', async () => {
    const { desktopIDE, drop } = await open({});
    const rows = 'A;12500,00;3,5;437,50;7\nB;8900,00;3,5;311,50;9\nC;23100,00;4;924,00;12\n';
    const filePath = await drop('june.csv', `Wer;Umsatz;Satz;Provision;Akten\n${rows}`);
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    const { rootPath = '' } = await desktopIDE.enterpriseBridgeGetInfo();
    const folder = join(rootPath, 'datasets', manifest!.id);
    const sums = { Umsatz: true, Satz: true, Provision: true, Akten: false };
    // The spread keeps the id and the stored path, so the dataset is still found; only the answers
    // take the older shape, without `changed`.
    const old = { ...manifest, answers: { mark: ',', times: 'duration', sums } };
    writeFileSync(join(folder, 'manifest.json'), JSON.stringify(old));
    // This summary is empty and its stamp does not belong to the file. If it were taken as it is,
    // there would be no columns to compare below.
    writeFileSync(join(folder, 'summary.json'), '{ "stamp": "7 99 1", "table": "0", "summary": {} }');
    const { summary } = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId: manifest!.id });
    // Umsatz is 12500 + 8900 + 23100 = 44500 and Provision is 437.5 + 311.5 + 924 = 1673.
    expect(summary!.columns.map(({ sum }) => sum)).toEqual([null, 44_500, null, 1673, null]);
  });

  // The first entry is both the title and the key under which `added` lists the rows left out, so
  // its wording must match what the summary says to the letter. In the first case the tick brings
  // back Soap: 100 + 50 + 20 = 170 in three rows, while the total of 150 stays out. In the second
  // all five rows count, parts and sums alike, which makes 2401.30.
  test.each([
    ['1 row below "Total food" (Soap)', 'Rice,100\nOil,50\nTotal food,150\nSoap,20\n', 3, 170],
    [
      '3 rows that are parts or sums of others',
      'North,1000.55\nA,600.25\nB,400.30\nSouth,200.10\nC,200.10\n',
      5,
      2401.3,
    ],
  ])('counts what it leaves out once the person has ticked it: %s', async (rows, text, rowCount, sum) => {
    const { desktopIDE, drop } = await open({});
    const filePath = await drop('a.csv', `Item,Amount\n${text}`);
    const { summary, manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    // Columns and left-out rows share one record, so a tick for either travels the same way,
    // through `changed`. Before the tick the rows stand there as false.
    expect(summary!.added).toEqual({ Amount: true, [rows]: false });
    const datasetId = manifest!.id;
    await desktopIDE.enterpriseBridgeAnswer({ datasetId, answers: { changed: { [rows]: true } } });
    const changed = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId });
    // Once the rows count, the note about leaving them out has to vanish too, hence the empty
    // list.
    expect(changed).toMatchObject({
      summary: { rowCount, columns: [{}, { sum }], notes: [] },
    });
  });

  // The amounts are on two sides of an account, so a plain total would mix them and none is given
  // at first. The sums by side are there from the start: 850 + 95 = 945 and 1200.
  test.each([
    ['S/H', 'S', 'H'],
    ['Wn/Ma', 'Wn', 'Ma'],
  ])('puts both sides of an account together as the person ticks it: %s', async (name, one, other) => {
    const { desktopIDE, drop } = await open({});
    const rows = `1.12.2026;850;${one}\n2.12.2026;1200;${other}\n3.12.2026;95;${one}\n`;
    const filePath = await drop('a.csv', `Day;Amount;${name}\n${rows}`);
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    const datasetId = manifest!.id;
    // Gives the tick, the total and then the sum of each side, in the order in which the sides
    // first occur. The column is looked up by name because other columns may have groupings as
    // well.
    const sums = async () => {
      const { summary } = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId });
      const sides = summary!.groupings.find(({ column }) => column === name)!.groups;
      return [summary!.added.Amount, summary!.columns[1]!.sum, ...sides.map(({ figures }) => figures[1])];
    };
    const tick = (isAdded: boolean) =>
      desktopIDE.enterpriseBridgeAnswer({ datasetId, answers: { changed: { Amount: isAdded } } });
    expect(await sums()).toEqual([false, null, 945, 1200]);
    await tick(true);
    expect(await sums()).toEqual([true, 2145, 945, 1200]);
    // Taking the tick back must restore the first state exactly. An explicit false and no answer
    // lead to the same result here, and the sums by side never move.
    await tick(false);
    expect(await sums()).toEqual([false, null, 945, 1200]);
  });

  test('reads the table of a file that the person has chosen', async () => {
    const { desktopIDE, drop } = await open({});
    const text = 'Line,Good\nA,5\nB,7\nC,9\n\nStops\nReason,Minutes\nBelt,75\nNozzle,45\n';
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath: await drop('r.csv', text) });
    const datasetId = manifest!.id;
    // Tables are counted from 0, so "1" is the one below the title "Stops". The manifest follows
    // the choice: its columns and row count become those of the chosen table, and the sum is 75 +
    // 45 = 120.
    await desktopIDE.enterpriseBridgeAnswer({ datasetId, answers: { table: '1' } });
    expect(await desktopIDE.enterpriseBridgePreviewDataset({ datasetId, limit: 1 })).toMatchObject({
      manifest: { columns: ['Reason', 'Minutes'], rowCount: 2 },
      previewRows: [{ Reason: 'Belt' }],
      summary: { columns: [{}, { sum: 120 }] },
    });
  });

  test('reads a table with tabs that its program calls a workbook', async () => {
    const { desktopIDE, drop } = await open({});
    // The ending says workbook but the content is text with tabs, so the content decides how it is
    // read while the manifest keeps the format "xls". The comma before decimals is plain from
    // 980,00, and 1250.50 + 980 makes 2230.5.
    const filePath = await drop('ledger.XLS', 'Konto\tBetrag\n4100\t1.250,50\n4200\t980,00\n');
    const { manifest, summary } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    expect(manifest).toMatchObject({ format: 'xls', columns: ['Konto', 'Betrag'], parseWarning: null });
    expect(summary!.columns[1]!.sum).toBe(2230.5);
    const { previewRows } = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId: manifest!.id });
    expect(previewRows).toContainEqual({ Konto: '4200', Betrag: '980,00' });
  });

  test('adds up every row of a long file, wherever it is cut on its way', async () => {
    const { desktopIDE, drop } = await open({});
    // Letters such as ß and ü take two bytes in UTF-8, so a cut between two chunks can fall inside
    // one. The comma within a cell must not be mistaken for what separates cells.
    const rows = Array.from({ length: 100_000 }, (_, at) => `Straße ${at % 8};Düse, ${at};${at % 100}\n`);
    const filePath = await drop('log.csv', `Linie;Störung;Stück\n${rows.join('')}`);
    const { summary, previewRows } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    // A thousand times 0 to 99.
    expect(summary).toMatchObject({ rowCount: 100_000, columns: [{}, {}, { sum: 4_950_000, greatest: 99 }] });
    // Each of the others has a label of its own.
    expect(summary!.groupings.map(({ column, groups }) => [column, groups.length])).toEqual([['Linie', 8]]);
    // The answer to an import brings five rows, however long the file is; more have to be asked
    // for through a preview.
    expect(previewRows).toHaveLength(5);
  });

  test('shows as many rows as one asks for', async () => {
    const { desktopIDE, drop } = await open({});
    const filePath = await drop('days.csv', `Line,Good\n${'A,5\n'.repeat(100)}`);
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    const counts = [];
    // Unusual limits are brought into range and not refused: 0 counts as no limit given and yields
    // the usual five, -1 is raised to 1, and 2.5 is cut to 2. The file has 100 rows, so it never
    // sets the bound itself.
    for (const limit of [0, 60, -1, 2.5, 50]) {
      const asked = { datasetId: manifest!.id, limit };
      counts.push((await desktopIDE.enterpriseBridgePreviewDataset(asked)).previewRows!.length);
    }
    expect(counts).toEqual([5, 60, 1, 2, 50]);
  });

  test('shows the first rows of a file that is too long to be added up', async () => {
    const { at } = await open({});
    // Each row takes 7 bytes because of the ü, which makes about 56 million; counted in characters
    // it would be 48 million and stay below 50 MB.
    writeFileSync(at('long.csv'), `Line,Good\n${'Süd,5\n'.repeat(8_000_000)}`);
    const { jobs } = await import('./host/jobs.ts');
    // Goes straight to the analysis, without a drop or an import. Beyond the limit there are still
    // the columns and at least 50 rows to show, but no count and no summary, since both would need
    // every row.
    const { previewRows, ...found } = await jobs.analyzeFile(at('long.csv'), 'csv');
    expect(previewRows[49]).toEqual({ Line: 'Süd', Good: '5' });
    expect(found).toMatchObject({ columns: ['Line', 'Good'], rowCount: null, summary: null });
    expect(found.parseWarning).toContain('50 MB');
  });

  // A new pick deletes the copy of the one before, so at most one path can be imported. Neither
  // the older path nor a file that was never picked is accepted, even though the latter exists.
  test('takes only the latest pick, and opens only what lies inside it', async () => {
    const { desktopIDE, at, drop, host } = await open({ 'secret.csv': 'a\n1' });
    const first = await drop('one.csv', 'a\n1');
    // The name tries to climb out of the folder, yet the file is taken and can be imported.
    const second = await drop('../two.xlsx', 'PK');
    expect(existsSync(first)).toBe(false);
    for (const filePath of [at('secret.csv'), first]) {
      const answer = await desktopIDE.enterpriseBridgeImportFile({ filePath });
      expect(answer).toMatchObject({ ok: false, message: 'No file selected.' });
    }
    expect(await desktopIDE.enterpriseBridgeImportFile({ filePath: second })).toMatchObject({ ok: true });

    const { rootPath = '' } = await desktopIDE.enterpriseBridgeGetInfo();
    // This link has a path inside the root but leads to the home folder, so comparing the text of
    // paths would let it through; the refusal shows that its target is what counts. The folder
    // "exports" must already exist, or symlinkSync would throw.
    symlinkSync(at('.'), join(rootPath, 'exports', 'out'));
    for (const path of [at('.'), join(rootPath, 'exports', 'out'), join(rootPath, '..')]) {
      const answer = await desktopIDE.enterpriseBridgeOpenPath({ path });
      expect(answer).toMatchObject({ ok: false, message: 'Folder not found.' });
    }

    const last = await drop('three.csv', 'a\n1');
    host.kill();
    // The pick is also removed when the host ends, which may take a moment after kill returns,
    // hence the polling.
    await expect.poll(() => existsSync(last)).toBe(false);
  });

  test('says before the import why a file will show no rows', async () => {
    const { desktopIDE } = await open({});
    // analyze finds nothing to warn of in headings without rows or in XML records, as shown
    // further up, but a pick does: the person should learn before importing that the table will be
    // empty.
    const files = {
      'workbook.csv': 'PK\x03\x04\x14\0\0\0\x08\0\xff',
      'book.xls': '<table>',
      'empty.csv': '',
      'headings.csv': 'a,b\n',
      'all.xml': '<all ><row >x</row></all>',
      'list.json': '[1,',
      // "Москва" as systems write it that speak Russian
      'city.csv': 'a,b\n\xcc\xee\xf1\xea\xe2\xe0,1\n',
    };
    const warnings = [];
    for (const [name, text] of Object.entries(files)) {
      // btoa turns each character up to \xff into one byte, so the strings above are the raw bytes
      // of the files and no encoding gets in between.
      const piece = { name, data: btoa(text), isFirst: true, isLast: true };
      warnings.push((await desktopIDE.enterpriseBridgeDropFile(piece)).warning);
    }
    // Only one telling word is taken from each warning, which leaves the rest of the wording free
    // to change. The order is that in which the files are listed.
    expect(
      warnings.map((warning) => /workbook|nothing|no rows|XML|JSON|letters/.exec(warning!)?.[0]),
    ).toEqual(['workbook', 'workbook', 'nothing', 'no rows', 'XML', 'JSON', 'letters']);
  });

  test('reads a table from abroad where the letters of the country are others', async () => {
    const { at } = await open({});
    writeFileSync(at('sales.csv'), 'Ort;Betrag\nMünchen;12,50\nCafé;7,50\n', 'latin1');
    // The locale is faked as Japanese, where ü and é as single latin1 bytes are not what the
    // country's own encoding would suggest.
    const format = { resolvedOptions: () => ({ locale: 'ja-JP' }) } as Intl.DateTimeFormat;
    const formats = vi.spyOn(Intl, 'DateTimeFormat').mockReturnValue(format);
    // The locale is read while the module loads. Without the reset an earlier import in this file
    // could be served from the cache with the real locale; the fake is needed only until the
    // import is done and is taken away at once.
    vi.resetModules();
    const { jobs } = await import('./host/jobs.ts');
    formats.mockRestore();
    expect(await jobs.analyzeFile(at('sales.csv'), 'csv')).toMatchObject({
      previewRows: [{ Ort: 'München' }, { Ort: 'Café' }],
      parseWarning: null,
      summary: { columns: [{}, { sum: 20 }] },
    });
  });

  test('says why a dataset has no rows any more', async () => {
    const { desktopIDE, drop } = await open({});
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({
      filePath: await drop('a.csv', 'a\n1'),
    });
    expect(manifest!.parseWarning).toBeNull();
    // The file changes behind the store's back. The preview looks at it again, so the manifest it
    // returns carries a warning although the one from the import had none.
    writeFileSync(manifest!.storedPath, Buffer.from('PK\x03\x04\0\0\xff', 'latin1'));
    const later = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId: manifest!.id });
    expect(later).toMatchObject({
      manifest: { parseWarning: expect.stringContaining('workbook') },
      summary: null,
    });
  });

  test('shows and exports no file from elsewhere, whatever a dataset leads to', async () => {
    const { desktopIDE, at, drop } = await open({ 'secret.csv': 'a\n1' });
    const filePath = await drop('one.csv', 'a\n1');
    const { manifest } = await desktopIDE.enterpriseBridgeImportFile({ filePath });
    const { rootPath = '' } = await desktopIDE.enterpriseBridgeGetInfo();
    const stored = join(rootPath, 'datasets', manifest!.id, 'source.csv');
    // The link has to take the very place of the stored file, and symlinkSync does not overwrite.
    // The manifest stays intact, so it is the target outside the store that makes the preview
    // refuse.
    rmSync(stored);
    symlinkSync(at('secret.csv'), stored);
    const answer = await desktopIDE.enterpriseBridgePreviewDataset({ datasetId: manifest!.id });
    expect(answer).toMatchObject({ ok: false, message: 'Dataset not found.' });
  });

  test('is filled with the demo pack, and every window hears of it', async () => {
    const { desktopIDE, host } = await open({});
    // The second window only listens; the pack is made from the first, so what it hears has come
    // through the host.
    const other = await host.openWindow(async () => ({}));
    const heard: string[] = [];
    other.desktopIDE.onEnterpriseBridgeChanged(({ reason }) => heard.push(reason));
    const pack = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true });
    expect(pack).toMatchObject({ ok: true, fileCount: 67, importedCount: 11 });
    // The push travels apart from the answer and may arrive later. One reason stands for the whole
    // pack, not one for each of its 11 datasets.
    await expect.poll(() => heard).toEqual(['demo_pack_import']);
    const { datasets = [], demoPackExists } = await desktopIDE.enterpriseBridgeGetInfo();
    expect([datasets.length, demoPackExists]).toEqual([11, true]);
    // They may be the person's own by now.
    const again = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true });
    expect(again).toMatchObject({ fileCount: 67, importedCount: 0 });
    // A format that the pack does not know is dropped from the list and is no error; one file is
    // written nevertheless.
    const none = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true, formats: ['PDF'] });
    expect(none).toMatchObject({ fileCount: 1, formats: [], importedCount: 0 });
  });

  test('keeps the rows with which a customer has filled a file of the demo pack, as it asks them to', async () => {
    const { desktopIDE } = await open({});
    // Without autoImport nothing gets into the store yet, so the later run has all datasets still
    // to import.
    const { packDir = '' } = await desktopIDE.enterpriseBridgeGenerateDemoPack({});
    const file = join(packDir, 'finance', 'ar_ageing.csv');
    const own = 'ageing_bucket,amount_cr\n0-30 days,7.5\n';
    writeFileSync(file, own);
    const again = await desktopIDE.enterpriseBridgeGenerateDemoPack({ autoImport: true });
    expect(readFileSync(file, 'utf8')).toBe(own);
    // The filled file counts neither as written nor as imported: 67 - 1 = 66 and 11 - 1 = 10. Its
    // name comes back in `kept`, so that the page can tell.
    expect(again).toMatchObject({ fileCount: 66, importedCount: 10, kept: ['ar_ageing.csv'] });
  });
});

test('the demo files hold the figures of the company in every format', () => {
  const all = getDemoDatasetDefinitions();
  const text = (name: string, format: (typeof DEMO_FORMATS)[number]) =>
    serializeFormat(format, all.find((dataset) => dataset.name === name)!);
  // Compared as a whole, which also fixes that 2 and -7 are written without decimals and that no
  // line end follows the last row.
  expect(text('production_daily_output', 'tsv')).toBe(
    'line\tunits_actual\tunits_target\tvariance_pct\nPack Line A\t428\t450\t-4.9\nPack Line B\t391\t420\t-6.9\n' +
      'Module Line 1\t612\t600\t2\nCharger Assy\t186\t200\t-7',
  );
  expect(text('dispatch_tracker', 'csv')).toContain('DSP-8832,GreenRoute Logistics,Delivered,2026-06-28,0\n');
  expect(text('risk_alerts', 'xml')).toContain('stock is &gt; 90 days old');
  expect(text('inventory_summary', 'sql')).toMatch(/VALUES \(18\.4, 1\.2, 7, 78\);\n$/);
  // Reading each file back with analyze ties the writer to the reader: a heading or row that one
  // of them treats differently shows up as another column list or count.
  for (const { columns, rows, name } of all) {
    const read = analyze(text(name, 'csv'), 'csv');
    expect(read).toMatchObject({ columns, rowCount: rows.length });
    // join puts a comma without a blank between values, so a comma with one can only come from
    // inside a value.
    expect(Object.values(rows[0]!).join()).not.toMatch(/["\t\n]|, /);
  }
});

test('a plant has its own figures and its rows of each list', () => {
  const { MANUFACTURING, LOGISTICS, FINANCE, EXECUTIVE, ALERTS, COMPANY } = buildPlantView('chennai');
  expect(MANUFACTURING.dailyOutput.map(({ line }) => line)).toEqual(['Charger Assy', 'Charger Test Bay']);
  expect(LOGISTICS.dispatches.map(({ id }) => id)).toEqual(['DSP-8836', 'DSP-8829']);
  expect([FINANCE.arAgeing.length, EXECUTIVE.revenueMtdCr, ALERTS.length]).toEqual([3, 10.2, 1]);
  expect(COMPANY.activePlant).toBe('Chennai Charger Assembly');
  const whole = buildPlantView();
  // An id that no plant has gives empty lists of rows, the finance figures of the whole company,
  // and the id itself as the name.
  const nobody = buildPlantView('all');
  expect([nobody.MANUFACTURING.dailyOutput, nobody.FINANCE, nobody.activePlantName]).toEqual([
    [],
    whole.FINANCE,
    'all',
  ]);
  // What can be added up agrees.
  const plants = ['bangalore', 'chennai', 'pune'].map(buildPlantView);
  const sum = (of: (view: typeof whole) => number) => plants.reduce((all, view) => all + of(view), 0);
  for (const of of [
    (view: typeof whole) => view.EXECUTIVE.revenueMtdCr,
    (view: typeof whole) => view.MANUFACTURING.packsMtd,
    (view: typeof whole) => view.INVENTORY.stockValueCr,
    (view: typeof whole) => view.LOGISTICS.freightCostLakh,
    (view: typeof whole) => view.FINANCE.cogsCr,
  ]) {
    // Sums of decimal fractions are seldom exact in floating point, so toBeCloseTo allows a
    // difference below 0.005. A figure changed for one plant has to be changed for the whole as
    // well, or this fails.
    expect(sum(of)).toBeCloseTo(of(whole));
  }
});
