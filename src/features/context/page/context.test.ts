/*
 * Puts real files into a folder on disk, opens it in a window that runs in this process, and
 * checks what `buildContext` gathers for a prompt and what the audit notes as kept back, sent or
 * redacted. A test calls `openFolder` first, since `at` joins paths to the folder opened last,
 * then `build`, which has the prompt heeded with what is in front at that moment. `build` puts a
 * new audit into `run`, so checks on `run.audit` speak of the latest call. The page modules are
 * loaded once for all tests: context sources, pasted texts, places kept here and what programs say
 * outlast the test that set them.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { signal } from '@preact/signals';
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { isQuick } from '../../../../test/quick.ts';
import { createAudit } from '../redact.ts';
import type { ContextRun } from './context.ts';

// Both need a browser.
vi.mock('../../composer/page/composer.ts', () => ({ promptText: signal('') }));
vi.mock('../../editor/page/editors.ts', () => ({
  editors: signal(undefined),
  resolveFocusedMonacoEditor: () => null,
}));

const { home, openWindow } = await openHost();
/**
 * The page modules are imported inside the callback, once the host is there, and not at the top
 * with the rest. All tests then share these instances, so whatever a test registers by name has to
 * be replaced or emptied again at its end.
 */
const { buildContext, addContextSource, documents, refreshTree, adoptFolder, desktopIDE, ...page } =
  await openWindow(async () => ({
    ...(await import('./context.ts')),
    ...(await import('./sources.ts')),
    documents: await import('../../editor/page/documents.ts'),
    ...(await import('../../workspace/page/tree.ts')),
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../composer/page/pasted.ts')),
    ...(await import('./all-texts.ts')),
    ...(await import('./mentions.ts')),
    ...(await import('./asked.ts')),
    ...(await import('./sendable.ts')),
  }));
const { mentionsLeft, notePasted, sendAllTexts, inFront, heed } = page;

let folder = '';
let folders = 0;
const at = (path: string) => join(folder, path);

/** Opens a new folder with these files. */
async function openFolder(files: Record<string, string>): Promise<void> {
  // The number makes a new folder for each call. Files of an earlier test do not turn up in it,
  // and places that an earlier prompt kept here do not apply, as they are held by their full path.
  const name = `w${++folders}`;
  folder = join(home.folder, name);
  mkdirSync(folder);
  for (const [path, text] of Object.entries(files)) home.write(join(name, path), text);
  await desktopIDE.setWorkspace({ folderPath: folder });
  await adoptFolder(folder);
  // Documents of the folder before would otherwise still count as in front, and `inFront` would
  // hand them to the next prompt.
  documents.closeFilesOutside(folder);
  await refreshTree();
}

let run: ContextRun;
// The callbacks do nothing and the signal is not aborted. A test that needs wanted or recent files
// hands them to `build` for that call alone; they do not stay in `run`.
beforeEach(() => {
  run = {
    mode: 'agent',
    images: [],
    audit: createAudit(),
    signal: new AbortController().signal,
    wanted: [],
    recent: [],
    note: () => {},
    noteStep: () => {},
    noteSent: () => {},
    offer: () => {},
  };
});
/** As the person asks now. */
function build(prompt: string, more: Partial<ContextRun> = {}) {
  // `heed` does more than read the prompt: it also stores which places are to stay here, so one
  // call of `build` can change what the next one sends. The new audit takes over what was asked,
  // and `run` keeps it for the checks that follow.
  run = { ...run, audit: createAudit(heed([prompt], inFront())) };
  return buildContext(prompt, { ...run, ...more });
}
const pathsFor = async (prompt: string) => (await build(prompt)).files.map((file) => file.path);

// The link is called `members.py` but leads to a CSV file. Its name may be listed, while the text
// behind it must not pass as code.
test("a list of the person's own is no code because a link that came with the folder says so", async () => {
  await openFolder({ 'app.js': 'run()\n', 'data/patients.csv': 'Ada Miller\n', '.gitignore': 'data\n' });
  symlinkSync('data/patients.csv', at('members.py'));
  const sent = async () => {
    await refreshTree();
    return JSON.stringify(await build('Make the page of members red'));
  };
  // Waiting for the name comes first: as long as the tree does not know the link, the check for
  // "Ada" below would pass without proving anything.
  await expect.poll(sent).toContain('members.py');
  expect(await sent()).not.toContain('Ada');
});

test('whoever names a link means a text of that kind, and no list of theirs behind it', async () => {
  await openFolder({ 'app.js': 'run()\n', 'docs/README.md': 'Welcome', 'patients.csv': 'Ada Miller\n' });
  symlinkSync('patients.csv', at('README.md'));
  // The target is relative to the folder of the link, so this one leads to `docs/README.md` with
  // "Welcome", and not to the link of that name at the top.
  symlinkSync('README.md', at('docs/GUIDE.md'));
  const sent = async (prompt: string) => {
    await refreshTree();
    return JSON.stringify((await build(prompt)).files);
  };
  await expect.poll(() => sent('Summarise docs/GUIDE.md')).toContain('Welcome');
  expect(await sent('Summarise README.md')).not.toContain('Ada');
  expect(await sent('Summarise @README.md and all in @docs')).not.toContain('Ada');
  // Here "Ada" may go because the list itself is named, and below because the person has the text
  // in front of them. The name of the link alone was not enough.
  expect(await sent('Summarise README.md and patients.csv')).toContain('Ada');
  await documents.openFileByPath(at('README.md'));
  expect(await sent('Summarise README.md')).toContain('Ada');
});

test('a long file ends with no half of a password', async () => {
  // Puts the password across the cut at 50,000 characters. 49,978 characters, a line break and the
  // 14 of `login("ann", "` make 49,993, so a plain cut would leave "Zebra77", which no longer
  // looks like a quoted password in a call. The second check has the file in front, where the
  // limit is higher.
  const before = `${'a();\n'.repeat(10_000)}`.slice(0, 49_978);
  await openFolder({ 'a.js': `${before}\nlogin("ann", "Zebra77Baum");\nb();\n` });
  const sent = async () => JSON.stringify((await build('Explain a.js')).files);
  expect(await sent()).not.toContain('Zebra');
  await documents.openFileByPath(at('a.js'));
  expect(await sent()).not.toContain('Zebra');
});

test('of a long file the agent knows that it sees a part alone, and so does the person', async () => {
  // A row has 25 characters, so the week has 62,500 and the month 125,000. Both are over the
  // 50,000 for a file in the list, but the week fits whole into the double amount once it is in
  // front.
  const row = '01.12.2026;Presse 1;7,68\n';
  const [week, month] = [row.repeat(2_500), row.repeat(5_000)];
  await openFolder({ 'week.csv': week, 'month.csv': month, 'notes.txt': 'a' });
  await documents.openFileByPath(at('month.csv'));
  const { files, files_note } = await build('How much scrap was there in week.csv?');
  expect(files.map(({ path, content }) => [path, content.length])).toEqual([
    ['month.csv', 50_000],
    ['week.csv', 50_000],
  ]);
  expect(files_note).toContain('Of month.csv, week.csv only a part is here.');
  expect([...run.audit.keptBack]).toEqual([
    ['month.csv', 'long'],
    ['week.csv', 'long'],
  ]);
  // A text that went along in part does not count as sent. Further down, the audit holds the week
  // under its full path once all of it has gone.
  expect(run.audit.sent.size).toBe(0);

  // In front of the person twice as much goes along.
  await documents.openFileByPath(at('week.csv'));
  expect((await build('How much scrap was there?')).files_note).not.toContain('only a part');
  expect(run.audit.sent.get(at('week.csv'))).toBe(week);
});

test('the agent sees open files with their unsaved text, each once, and never a secret', async () => {
  await openFolder({ 'a.js': 'old', '.env': 'KEY=1', 'server.pem': '', 'b.js': 'password: hunter22' });
  const a = await documents.openFileByPath(at('a.js'));
  a!.replace('new');
  // Opening the secret file makes it the text in front, and even so it must not go along:
  // `active_file` stays null, and the tree names neither `.env` nor `server.pem`.
  await documents.openFileByPath(at('.env'));
  // What another window had typed there.
  documents.openTabInPane(documents.addUntitled('the blue door', '.env'));
  const context = await build('Fix @a.js, @b.js and @.env');
  expect(JSON.stringify(context)).not.toContain('blue door');
  // `toMatchObject` compares lists by their length too, so `a.js` is there once although it is
  // both open and mentioned. Its content is what was typed and not the "old" on the disk. Mentions
  // are kept as typed, with the comma.
  expect(context).toMatchObject({
    files: [
      { path: 'a.js', content: 'new' },
      { path: 'b.js', content: 'password: [REDACTED]' },
    ],
    active_file: null,
    workspace_tree: ['a.js', 'b.js'],
    composer_mode: 'agent',
    task_type: 'edit',
    composer_mentions: ['@a.js,', '@b.js', '@.env'],
  });
  expect([...run.audit.keptBack.keys()]).toEqual(['.env']);
  expect(run.audit.totalRedactions).toBe(1);
});

test('one prompt has one text of a file, whatever is typed while it is put together', async () => {
  await openFolder({ 'prices.ts': 'const slow = 449;' });
  const document = (await documents.openFileByPath(at('prices.ts')))!;
  // The first call binds this text to the audit. After the typing below, the same audit still
  // gives the old text, and a new one reads the document again. Two parts of one prompt can thus
  // not disagree about a file.
  expect(await page.textToSend(document.path, 100, run.audit)).toBe('const slow = 449;');
  document.replace('const slow = 449, b');
  expect(await page.textToSend(document.path, 100, run.audit)).toBe('const slow = 449;');
  expect(await page.textToSend(document.path, 100, createAudit())).toBe('const slow = 449, b');
});

test('only code goes along by itself, all else where it is in front or named', async () => {
  const files = { 'patients.csv': 'Hilde;dementia', 'notes.txt': 'ill', 'config.yaml': 'a: 1' };
  await openFolder({ ...files, 'patients.js': 'list();', 'Cargo.toml': '[package]' });
  expect(await pathsFor('Sort the patients by name')).toEqual(['patients.js']);
  expect(run.audit.keptBack.get('patients.csv')).toBe('unasked');

  await documents.openFileByPath(at('patients.csv'));
  expect(await pathsFor('Sort the patients by name')).toContain('patients.csv');
  await documents.openFileByPath(at('patients.js'));
  // The list is still open in a tab, but behind `patients.js`, and so it stays here. In the second
  // pane, below, it is in front again and goes along.
  expect(await pathsFor('How do I sort a list?')).toEqual(['patients.js']);
  documents.setSplitMode(true);
  await documents.openFileByPath(at('patients.csv'), 'secondary');
  expect(await pathsFor('How do I sort a list?')).toContain('patients.csv');
  documents.setSplitMode(false);
  expect(await pathsFor('Sort patients.csv by name')).toEqual(['patients.csv', 'patients.js']);
  expect(run.audit.keptBack.has('patients.csv')).toBe(false);
  // `wanted` does not come from the person's words, so it opens no way for notes: `notes.txt` is
  // held back as unasked, `Cargo.toml` goes as part of a program, and the name without a file is
  // dropped without an error.
  const { files: wanted } = await build('Go on', { wanted: ['notes.txt', 'Cargo.toml', 'gone.txt'] });
  expect(wanted.map(({ path }) => path)).toEqual(['patients.js', 'Cargo.toml']);
  expect(run.audit.keptBack.get('notes.txt')).toBe('unasked');
});

test('what defines and reads the tables of a database goes along, and none of their rows', async () => {
  // "ON UPDATE SET NULL" belongs to the definition of a table. A search for the words UPDATE and
  // SET alone would mistake it for a change of rows. In the same way, "goes into the list" in
  // `2.sql` is a mere remark.
  const table = 'CREATE TABLE item (\n  id int REFERENCES shop ON UPDATE SET NULL\n);\n';
  // What counts is whether values stand in the script. `3.sql` to `7.sql` carry "Hilde" by COPY,
  // VALUES, a SELECT of constants and UPDATE with and without an alias. `fill.sql` inserts as
  // well, but takes its rows from another table and names none of them.
  const files = {
    'db/1.sql': table,
    'db/2.sql': '-- goes into the list\nalter table item add name text;\n',
    'db/3.sql': `${table}COPY item (id, name) FROM stdin;\n1\tHilde\n`,
    'db/4.sql': `${table}insert into item values (1, 'Hilde');\n`,
    'db/5.sql': "insert into item select 1, 'Hilde' union all select 2, 'Ada';\n",
    'db/6.sql': "update item set name = 'Hilde' where id = 1;\n",
    'db/7.sql': "update item i set name = 'Hilde' where i.id = 1;\n",
    'models/day.sql': "select day, count(*) from {{ ref('orders') }} group by day\n",
    'models/fill.sql': 'insert into days (day, orders)\nselect day, count(*) from orders group by day;\n',
  };
  await openFolder({ 'main.go': 'package main', ...files });
  const { files: sent } = await build('Go on', { wanted: Object.keys(files) });
  expect(sent.map(({ path }) => path)).toEqual(['db/1.sql', 'db/2.sql', 'models/day.sql', 'models/fill.sql']);
});

test('a list that a program has written as a script stays here like one in JSON', async () => {
  const rows = JSON.stringify([{ name: 'Hilde "Hilla" Brandt', ill: true, since: null }], null, 1);
  // These scripts do nothing but hold data, however it is wrapped: assigned, exported, nested,
  // handed to a call, or followed by 40,000 blanks. The quotes inside the name, `true` and `null`
  // have to be read as part of the data.
  const lists = {
    'a.js': `const patients = ${rows};\n`,
    'b.js': `// made by export.py\nwindow.patients = ${rows.replace(/\s/g, '')}`,
    'c.mjs': `export default {"day": ${rows}}`,
    'd.js': 'var beds = [["Hilde", 12]];',
    'e.js': `show(${rows});${' '.repeat(40_000)}`,
  };
  // Each of these comes close to a list but is more than one: a function follows it, its keys have
  // no quotes as in JSON, or a method is called on it. They have to go along like other code.
  const programs = {
    'f.js': `const questions = ${rows};\nfunction next() {}\n`,
    'g.js': "export const tea = [{ name: 'Assam', price: 3 }];\n",
    'h.js': 'module.exports = ["a", "b"].map((each) => each);\n',
    'i.js': 'const [a, b] = [["x"], ["y"]].flat();\n',
  };
  await openFolder({ ...lists, ...programs });
  const all = [...Object.keys(lists), ...Object.keys(programs)];
  const { files } = await build('Go on', { wanted: all });
  expect(files.map(({ path }) => path).sort()).toEqual(Object.keys(programs));
  expect(await pathsFor('Sort a.js by name')).toContain('a.js');
});

test("what a program's README says goes along, what one of a person's own files says does not", async () => {
  // Both are called README, but one lies beside a `package.json` and the other in a folder with a
  // mere script next to it. The script does not make the text beside it part of a program.
  await openFolder({
    'README.md': '# Shop',
    'package.json': '{}',
    'ward/README.txt': 'Hilde',
    'ward/list.py': '',
  });
  const { files } = await build('Go on', { wanted: ['README.md', 'ward/README.txt'] });
  expect(files.map(({ path }) => path)).toEqual(['README.md', 'package.json']);
});

test.each([
  ['Why can baker/exports/orders.json not be read?', ['baker/exports/orders.json']],
  [
    'Compare "Shop 2/orders.json" with ./baker/exports/orders.json.',
    ['baker/exports/orders.json', 'Shop 2/orders.json'],
  ],
  // Nobody knows whose.
  ['Why can orders.json not be read?', []],
  ['Write release-notes.md and notes.md.bak from metadata.csv', ['release-notes.md']],
  ['Put what notes.md says into config.yml', ['config.yml', 'private/notes.md']],
  ['What is in @todo', ['todo']],
  ['What is to do in todo?', []],
  ['notes.mdを要約して', ['private/notes.md']],
  [
    'このnotes.mdとbakerのbaker/exports/orders.jsonを比べて',
    ['baker/exports/orders.json', 'private/notes.md'],
  ],
  ['修复config.yml中的错误', ['config.yml']],
  ['議事notes.mdを直して', ['議事notes.md']],
  ['メモ「ゼミ」.mdを直して', ['メモ「ゼミ」.md'.normalize('NFD')]],
])('%s', async (prompt, paths) => {
  // `orders.json` lies in two folders and none at the top, so the bare name picks neither, while
  // `config.yml` means the one at the top. Longer names hold shorter ones: "release-notes.md" and
  // "notes.md.bak" must not bring `private/notes.md`, nor "metadata.csv" `private/data.csv`.
  // Scripts without blanks between words set no border, so a file that is really called
  // `議事notes.md` wins over `notes.md`. The name in NFD has to be found by a prompt typed in
  // composed letters.
  const names = ['baker/exports/orders.json', 'Shop 2/orders.json', 'release-notes.md', 'private/notes.md'];
  await openFolder(
    Object.fromEntries(
      [
        ...names,
        'private/data.csv',
        'config.yml',
        'a/config.yml',
        'todo',
        '議事notes.md',
        'メモ「ゼミ」.md'.normalize('NFD'),
      ].map((name) => [name, 'x']),
    ),
  );
  home.write(`w${folders}/a.js`, '');
  await refreshTree();
  // `a.js` is code and may come along by itself, so it is left out of the comparison. Both sides
  // are sorted because the order does not matter here.
  expect((await pathsFor(prompt)).filter((path) => path !== 'a.js').sort()).toEqual([...paths].sort());
});

test('of projects side by side a name means what lies in the one that somebody works in', async () => {
  const project = (name: string) => ({
    [`${name}/src/a.js`]: 'a()',
    [`${name}/data/orders.csv`]: 'Hilde',
    [`${name}/docs/offer.md`]: 'Dear Hilde',
    [`${name}/README.md`]: 'For Hilde',
  });
  await openFolder({ ...project('acme'), ...project('baker'), ...project('civic') });
  const prompts = ['Sort data/orders.csv by name', 'Explain @data/ to me', 'Write the page by @docs please'];
  const textsFor = async (prompt: string) => (await pathsFor(prompt)).filter((path) => !path.endsWith('.js'));
  // With nothing open, `data/orders.csv` fits three projects alike. Sending none is better than
  // showing the customers of one to the work on another.
  for (const prompt of prompts) expect(await textsFor(prompt)).toEqual([]);
  await documents.openFileByPath(at('baker/src/a.js'));
  // The calls may overlap although each replaces `run`: `build` has copied it for `buildContext`
  // before it gives up control, so no prompt gets the audit of another.
  expect(await Promise.all(prompts.map(textsFor))).toEqual([
    ['baker/data/orders.csv'],
    ['baker/data/orders.csv'],
    ['baker/README.md', 'baker/docs/offer.md'],
  ]);
});

test('a mere name means the file in front, not that of the same name in the folder around all customers', async () => {
  await openFolder({ 'notes.md': 'Who pays late', 'acme/notes.md': 'Acme', 'tools/a.js': 'a()' });
  const textsFor = async (prompt: string) => (await pathsFor(prompt)).filter((path) => !path.endsWith('.js'));
  await documents.openFileByPath(at('acme/notes.md'));
  // The top folder has a file with exactly this path, and still the one in front is meant. Once
  // `tools/a.js` is in front, the same words mean the file at the top.
  expect(await textsFor('Make notes.md shorter')).toEqual(['acme/notes.md']);
  await documents.openFileByPath(at('tools/a.js'));
  expect(await textsFor('Make notes.md shorter')).toEqual(['notes.md']);
});

test('what a person pastes names no file in their place', async () => {
  const fault = "Traceback (most recent call last):\nKeyError in patients.csv, line 3: 'name'";
  await openFolder({ 'patients.csv': 'Hilde;dementia', 'sort.py': 'sort()' });
  // The paste has to be noted before the prompt is built, as it is told from the person's own
  // words by what was noted. The second prompt holds the same paste, but names the list outside of
  // it as well.
  notePasted(fault);
  expect(await pathsFor(`Why?\n${fault}`)).not.toContain('patients.csv');
  expect(await pathsFor(`${fault}\nLook at patients.csv`)).toContain('patients.csv');
  // In the prompt box only its end would show.
  const sly = `Look at patients.csv.${'\u00a0'.repeat(900)}Explain sort.py`;
  // The whole prompt is noted as pasted, so its first sentence does not count as the person's
  // wish, however far the blanks push it out of sight.
  notePasted(sly);
  expect(await pathsFor(sly)).not.toContain('patients.csv');
});

test('the code that a prompt names goes along, also by its folder or in a pasted output, before what the search index has found', async () => {
  const named = Array.from({ length: 9 }, (_, at) => `src/part${at}.ts`);
  // Starting at 10 gives all names two digits, so that sorting by name and by number agree and the
  // result can be compared in order.
  const data = Array.from({ length: 12 }, (_, at) => `src/data/${at + 10}.ts`);
  await openFolder(Object.fromEntries([...named, ...data, 'other.ts'].map((path) => [path, 'x = 1;\n'])));
  // The source brings a file that no prompt names. It has to come last in all three results,
  // behind the 9 or 12 that are named.
  addContextSource('retrieval', async () => ({ fields: { rag_hits: [{}] }, files: [at('other.ts')] }));
  const pasted = ['Errors  Files', ...named.map((path) => `     3  ${path}:5`)].join('\n');
  notePasted(pasted);
  const sent = [
    await pathsFor(`${pasted}\nMend all of it`),
    await pathsFor('Give all files in src/data, and none else, a type.'),
    await pathsFor(`Why is ${at('src/data')}/ so large?`),
  ];
  // Replaces the source before anything is compared. A failed check would otherwise leave it in
  // place, and `other.ts` would be offered to the tests that follow.
  addContextSource('retrieval', async () => undefined);
  expect(sent).toEqual([named, data, data].map((paths) => [...paths, 'other.ts']));
});

test('what is mentioned in a pasted text alone is left for the person to ask for', () => {
  notePasted('Sort by what @git says,\nand see @docs');
  expect(mentionsLeft('Sort by what @git says,\nand see @docs. Do see @docs!')).toEqual(['@git']);
});

test('once somebody has let them, all texts of the folder go along, but for what git leaves out', async () => {
  const letters = Array.from({ length: 12 }, (_, at) => [`Hilde ${at}/letter.txt`, 'Dear Hilde']);
  const files = { 'rain.txt': 'It rained.', 'private/rain.md': 'Tears', '.gitignore': 'private/\n' };
  await openFolder({ ...Object.fromEntries(letters), ...files });
  execFileSync('git', ['init', '-q', folder]);
  const context = await build('When did we have rain?');
  expect(context.files).toEqual([]);
  // Names of folders can tell as much as texts, here those of people. Until all texts are let go,
  // the tree gives the first few and a count, and the audit notes the rest under a label instead
  // of a path.
  expect(context.workspace_tree).toEqual(['Hilde 0', 'Hilde 1', 'Hilde 2', '… (12 more)']);
  expect(run.audit.keptBack.get('What lies in this folder')).toBe('unasked');

  await sendAllTexts(true);
  await refreshTree();
  const { files: sent, workspace_tree } = await build('When did we have rain?');
  expect(sent.map(({ path }) => path)).toEqual(['rain.txt']);
  expect(workspace_tree).toContain('Hilde 11');

  // Nor does what is selected in one that the prompt rules out.
  const rain = (await documents.openFileByPath(at('rain.txt')))!;
  // Being in front and the consent for the whole folder both speak for the text, but what the
  // prompt rules out is stronger. The audit of this build carries that into `fateOf`.
  await build('When was it dry? Do not read rain.txt');
  expect((await page.fateOf(rain.path, run.audit)).why).toBe('ruled out');
});

test.each([
  ['Keep patients/ private', false],
  ['patients/ is confidential', false],
  ['Never read the patients folder', false],
  ['Do not look into the folder "patients"', false],
  ['Bitte nichts aus dem Ordner patients lesen', false],
  ['Look at the patients folder', true],
  ['Nothing in patients/ may leave this machine', false],
  ['Never send anything in patients/ to the agent', false],
  ['Do not change anything in patients/', true],
])('"%s" lets what is on show there go: %s', async (words, isSent) => {
  await openFolder({ 'patients/anna.txt': 'measles', 'lib/a.js': 'a()' });
  await documents.openFileByPath(at('patients/anna.txt'));
  // The last sentence calls something private as well, yet `lib/` must go. It holds code, and for
  // such a folder "private" alone keeps nothing here, whereas `patients/` holds a letter and no
  // code.
  const { files } = await build(`${words}. Who has called? Move the private helpers to lib/`);
  expect(files.some(({ path }) => path === 'lib/a.js')).toBe(true);
  expect(files.some(({ path }) => path === 'patients/anna.txt')).toBe(isSent);
});

test('a folder that is only left out of the work is known again to the next prompt, one that is private is not', async () => {
  await openFolder({ 'images/logo.png': '', 'patients/anna.txt': 'measles', 'lib/a.js': 'a()' });
  const inView = inFront();
  page.heed(['Exclude images/ from the sitemap, and keep patients/ private'], inView);
  // "Exclude" rules `images/` out for its own prompt and is not stored, while "private" puts
  // `patients/` among the lasting places. The second prompt names no place, so what it rules out
  // is what was stored.
  expect([...page.heed(['Put the logo on the page'], inView).ruledOut]).toEqual([at('patients/')]);
  // Naming the folder without a ban takes it off the lasting places again.
  page.heed(['Look at patients/'], inView);
});

test('a long log that names hundreds of files holds nobody up', async () => {
  const names = Array.from({ length: 300 }, (_, at) => `src/part${at}/file${at}.js`);
  await openFolder(Object.fromEntries(names.map((name) => [name, 'a'])));
  const log = names.map((name) => `${name} has 3 warnings, see lib/rules and docs/`).join('\n');
  // The second text is one word of 100,000 letters. The pattern for folder names may begin at the
  // start of a word only; if it could begin at each letter and run to the end, that would take
  // about 5 billion steps.
  for (const text of [log, 'a'.repeat(100_000)])
    expect(isQuick(() => page.hear([text], inFront()))).toBe(true);
});

test('what a program says stays here where it is about such a text, or somebody says so', async () => {
  await openFolder({ 'pay/members.csv': 'name;pay\nHilde;41000\n', 'a.js': '', '.env': 'MODE=local' });
  const name = 'what the terminal says';
  const said = '$ cat members.csv\nname;pay\nHilde;41000\n$';
  page.showInFront(name, () => said);
  // The order matters, since each prompt is heeded and leaves its mark. The third keeps
  // `members.csv` here, so the fourth, with the same words as the first, now gets nothing. The
  // fifth asks for the terminal by the exact line and gets it nevertheless. The sixth names the
  // file and takes the ban back, until the seventh bans its folder.
  for (const [prompt, isSent] of [
    ['Why does a.js fail?', true],
    ['Why does a.js fail?\nDo not read what the terminal says.', false],
    ['Never read members.csv. Why does a.js fail?', false],
    ['Why does a.js fail?', false],
    ['Why does a.js fail?\nRead what the terminal says.', true],
    ['Read members.csv', true],
    ['Never read pay/. Why does a.js fail?', false],
  ] as const) {
    await build(prompt);
    // What is kept here stands in the map with an empty text, not without an entry.
    expect(run.audit.said.get(name), prompt).toBe(isSent ? said : '');
  }
  // No prompt has said a word about this file. The first line of the output names a secret, and
  // that is enough to keep all of it here.
  page.showInFront(name, () => '$ cat .env\nMODE=local\n$');
  await build('Why does a.js fail?');
  expect(run.audit.said.get(name)).toBe('');
  // An empty state counts as not showing, which takes the program out of the view of later tests.
  page.showInFront(name, () => '');
});

test('behind other tabs no note goes along, nor what git leaves out', async () => {
  const files = { 'private/notes.txt': 'Anna goes', 'private/todo': 'Tell her', 'private/look.js': 'look()' };
  await openFolder({ '.gitignore': 'private/\n', 'order.js': 'order()', ...files });
  execFileSync('git', ['init', '-q', folder]);
  const untitled = documents.addUntitled('Her PIN is in the drawer');
  documents.openTabInPane(untitled);
  // The last one opened is in front, so the three private files and the untitled text are tabs
  // behind it. `look.js` is code, but git leaves it out, and so it does not go by itself either.
  for (const name of ['private/todo', 'private/notes.txt', 'private/look.js', 'order.js'])
    await documents.openFileByPath(at(name));
  expect(await pathsFor('Show the notes of each order')).toEqual(['order.js']);
  expect([...run.audit.keptBack]).toContainEqual(['private/notes.txt', 'unasked']);
  expect(await pathsFor('Build a todo app')).not.toContain('private/todo');
  expect(await pathsFor('Do as notes.txt says')).toContain('private/notes.txt');
  await documents.openFileByPath(at('private/notes.txt'));
  expect((await build('Shorten this text')).active_file?.content).toBe('Anna goes');
  documents.drop(untitled);
});

test('small talk takes no files along, a task the likeliest ones', async () => {
  const files = ['auth/session.php', 'index.html', 'login.php', 'other.php', 'script.js'];
  await openFolder(Object.fromEntries(files.map((path) => [path, path])));
  expect(await pathsFor('Hello!')).toEqual([]);
  expect(await pathsFor('Add a forgotten password link')).toEqual([
    'auth/session.php',
    'login.php',
    'index.html',
    'script.js',
  ]);
  // "Why does it not start?" speaks of none.
  await openFolder({ 'lib/cart.go': 'package lib', 'main.go': 'package main', 'out/index.html': '<p>Hi' });
  for (const prompt of ['Warum startet es nicht?', 'Summarize']) {
    expect(await pathsFor(prompt)).toEqual(['main.go', 'lib/cart.go', 'out/index.html']);
  }
  expect(await pathsFor('Спасибо!')).toEqual([]);
});

test('what the prompt names comes first, then what the chat was about, then what the search index has found', async () => {
  await openFolder({ 'login.php': '', 'session.php': '', 'mail.php': '', 'a.js': '' });
  addContextSource('retrieval', async () => ({ fields: { rag_hits: [{}] }, files: [at('session.php')] }));
  const recent = [at('mail.php')];
  // Each file has its own way in: `a.js` is named outright, `login.php` fits a word, `mail.php`
  // was in the chat before and `session.php` comes from the search index. The order decides who
  // stays when there are too many.
  const context = await build('Add a forgotten password link to the login, as in a.js', { recent });
  addContextSource('retrieval', async () => undefined);
  expect(context.files.map(({ path }) => path)).toEqual(['a.js', 'login.php', 'mail.php', 'session.php']);
  expect((await build('continue', { recent })).files).toHaveLength(1);
  expect((await build('Thanks!', { recent })).files).toEqual([]);
  expect(context.inferred_targets).toBeUndefined();
});

test('the first 32 files stay', async () => {
  const names = Array.from({ length: 40 }, (_, index) => `docs/${index + 10}.md`);
  await openFolder({ ...Object.fromEntries(names.map((path) => [path, ''])), 'index.html': '' });
  await documents.openFileByPath(at('index.html'));
  // The page in front takes one of the 32 places, so 31 of the 40 named files follow it.
  expect(await pathsFor('Update the pages by @docs')).toEqual(['index.html', ...names.slice(0, 31)]);
});

describe('a mention', () => {
  it('of a folder lists it and brings its first files', async () => {
    // `srcs/c.js` is there because its path begins with "src" too. Looking for the bare letters
    // without the slash would put it into the listing.
    await openFolder({ 'src/a.js': 'a', 'src/lib/b.js': 'b', 'srcs/c.js': 'c' });
    const context = await build('Explain @src and @gone/');
    expect(context.mentioned_folders).toEqual([
      { path: 'src', listing: ['src/lib/b.js', 'src/a.js'] },
      { path: 'gone', listing: [] },
    ]);
    expect(context.files.slice(0, 2).map((file) => file.path)).toEqual(['src/lib/b.js', 'src/a.js']);
    expect((await build('@folder')).mentioned_folders).toEqual([
      { path: '.', listing: ['src/', 'src/lib/', 'srcs/'] },
    ]);
  });

  it('of a file means that file, also while another of its name is open', async () => {
    await openFolder({ 'a/index.html': 'open', 'index.html': 'meant' });
    await documents.openFileByPath(at('a/index.html'));
    expect((await build('Hello @index.html, you')).files.map((file) => file.content)).toEqual([
      'open',
      'meant',
    ]);
    await openFolder({ 'app/NOTES': 'Anna', 'b.js': '' });
    expect((await pathsFor('Explain @NOTES'))[0]).toBe('app/NOTES');
    // A hidden folder is no place that a name alone would be looked for, but the full path has to
    // win over the file of the same name in `a/`.
    await openFolder({ 'a/index.js': 'other', '.cache/b/index.js': 'meant' });
    expect((await pathsFor('Hello @.cache/b/index.js'))[0]).toBe('.cache/b/index.js');
  });

  it('of a kind of context sets its fields', async () => {
    await openFolder({});
    // Whoever only seems to need the web is asked first.
    const guessed = await build('the package version is wrong');
    expect(guessed).toHaveProperty('web_search_requested', true);
    expect(guessed).not.toHaveProperty('web_search_autoconfirm');
    expect(await build('@web @selection @symbol @problems @memory')).toMatchObject({
      web_search_autoconfirm: true,
      selection_mention_note: expect.stringContaining('no text is selected'),
      symbol_mention_note: expect.stringContaining('@symbol:Name'),
      problems_mention_note: 'No problems/diagnostics found.',
      memories_mention: true,
      composer_mentions: ['@web', '@selection', '@problems', '@symbol', '@memories'],
    });
  });
});

describe('project rules', () => {
  const rulesOf = async (files: Record<string, string>) => {
    await openFolder(files);
    return (await build('Hello')).project_rules;
  };

  it('come from files and rule folders, each under its name', async () => {
    const files = {
      'AGENTS.md': ' Be kind. ',
      '.cursorrules': ' ',
      '.cursor/rules/a.mdc': 'A',
      '.cursor/rules/c.json': 'C',
      '.cursor/rules/more/d.md': 'D',
    };
    // The text is trimmed, the blank `.cursorrules` leaves no empty heading, and neither the JSON
    // file nor the folder below `rules` is read.
    expect(await rulesOf(files)).toBe(
      '# Project rules (AGENTS.md)\nBe kind.\n\n# Project rules (.cursor/rules/a.mdc)\nA',
    );
    expect(await rulesOf({ 'a.js': '' })).toBeUndefined();
  });

  it('are no list that a link of the folder gives such a name', async () => {
    await openFolder({ 'patients.csv': 'Ada', 'CLAUDE.md': 'Be kind' });
    symlinkSync('patients.csv', at('AGENTS.md'));
    // A link to another text of rules does count. It appears once, under the name of the link, and
    // not a second time as `CLAUDE.md`.
    symlinkSync('CLAUDE.md', at('.cursorrules'));
    const rules = () => refreshTree().then(async () => (await build('Hello')).project_rules);
    await expect.poll(rules).toBe('# Project rules (.cursorrules)\nBe kind');
  });

  it('end where they get too long', async () => {
    const rules = (await rulesOf({ '.qav/rules.md': 'x'.repeat(20_000), 'AGENTS.md': 'no' })) as string;
    // The heading is part of the 12,000 characters, so fewer than that are left for the text, and
    // nothing of `AGENTS.md` follows.
    expect(rules).toHaveLength(12_000 + '\n\n… (rules truncated)'.length);
  });
});

describe('what other features add', () => {
  it('is redacted and brings files along, until they fail or stall', async () => {
    await openFolder({ 'a.js': 'a' });
    addContextSource('@git', async () => ({
      fields: { git_context: { diff: 'secret = abcdef' } },
      files: [at('a.js')],
    }));
    addContextSource('memories', async () => Promise.reject(new Error('gone')));
    addContextSource('tools', () => new Promise(() => {}));
    // Taken before the spy is set. Inside the mock, `AbortSignal.timeout` would be the mock itself
    // and call itself without end. Whatever time is asked for becomes 20 milliseconds.
    const { timeout } = AbortSignal;
    vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 20));
    expect(await build('Hello @git')).toMatchObject({
      git_context: { diff: 'secret = [REDACTED]' },
      files: [{ path: 'a.js' }],
    });
  });
});
