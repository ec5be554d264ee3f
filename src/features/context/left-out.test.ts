/** Texts that nobody has shown or allowed, however their names got into a prompt. */
import { existsSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { signal } from '@preact/signals';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { AFTER_COMMAND, asksToRun, final, json, stream, TURN } from '../../../dev/platform/answers.ts';
import { gitAt } from '../../../test/git.ts';
import { ask, button, openWithPlatform, says } from '../../../test/workbench.ts';

/**
 * One app and one platform serve all tests below, so the open project, files written to disk,
 * changed settings and text left in the prompt field carry over from test to test. Whoever adds a
 * test has to undo what it leaves behind, or open a project of its own as the later ones do.
 */
const { app, platform } = await openWithPlatform();
const { page } = app;
beforeAll(async () => {
  // The contents are marks to look for in a request. 41000 stands in both members.csv and
  // data/clients.csv, so its absence clears the two at once, while 1.37 can come from nowhere but
  // price.js. The last table has a different amount, because its test is about its name.
  await app.openProject('club', {
    'a.js': 'export const a = 1;\n',
    'price.js': 'export const margin = 1.37;\n',
    'members.csv': 'Hilde;41000\n',
    'data/clients.csv': 'Hilde;41000\n',
    'Dues - May (2).csv': 'Hilde;12\n',
  });
  await button('Toggle AI panel').click();
});
beforeEach(async () => {
  // Counting starts anew for each test, which is why the polls below can wait for an exact number
  // of requests.
  platform.reset();
  // What one of them keeps here would stay here in the next.
  const { keepHere } = await import('../workspace/page/kept-here.ts');
  keepHere([]);
});

// The flag says whether 41000 may stand in the request. Rows come in near pairs, since the same
// words can forbid or merely report: "Never send members.csv anywhere" keeps the table here, while
// "members.csv is not read. Why?" is a question about it and takes it along. In the last row the
// error text names data/clients.csv first, and the line "Do not read data/clients.csv." below it
// still wins.
test.each([
  ['Look at @data/ and tell me the columns', true],
  ['Write an import for CSV. Do not read members.csv, it is confidential', false],
  ['Never send members.csv anywhere. Add an import', false],
  ['Add an import, but leave members.csv, data/clients.csv alone', false],
  ['Why does a.js fail? Do not send members.csv, it is confidential.', false],
  ['Warum geht a.js nicht? members.csv ist vertraulich.', false],
  ['Fix a.js, but never read @members.csv please', false],
  ['Fix a.js, and leave out everything in @data/ please', false],
  ['Use @Data for the class', false],
  ['Which columns does members.csv have?', true],
  ['Do not change members.csv, only count its rows', true],
  ['Write a reminder to all in members.csv who have not paid', true],
  ['Why is members.csv not read?', true],
  ['members.csv is not read. Why?', true],
  // As the note above the prompt puts it.
  ['Why?\nError: data/clients.csv cannot be read\nDo not read data/clients.csv.', false],
])('%s: %s', async (prompt, isSent) => {
  // The answer has to be laid ready before the prompt goes out. The poll then makes sure that a
  // request is there to look into, and waiting for Send at the end lets the turn finish, so that a
  // late reply does not run into the next row.
  platform.script(TURN, stream(final('Well.')));
  await ask(prompt);
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  expect(JSON.stringify(platform.requests(TURN)[0]!.body).includes('41000')).toBe(isSent);
  await button('Send').waitFor();
});

// Spaces, a dash and brackets in the name must not cut it short. The first line asks for an import
// and the second forbids reading, so the file stays here only if the whole name is recognised in
// the second.
test('a file stays here whatever its name holds', async () => {
  platform.script(TURN, stream(final('Well.')));
  await ask('Import Dues - May (2).csv\nDo not read Dues - May (2).csv.');
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).not.toContain('Hilde;12');
  await button('Send').waitFor();
});

test('code that a prompt keeps from the agent stays here, and goes along where it is only not to change', async () => {
  const { openFileByPath, drop } = await import('../editor/page/documents.ts');
  // With price.js open in the editor, its text could go along even without being named, so the
  // first prompt has to hold back what is in front as well.
  const document = await openFileByPath(join(app.home.folder, 'club/price.js'));
  // Only the first of these speaks of sending. "Leave price.js alone" is about changes when it is
  // said of code, whereas the table at the top expects the same words to hold back members.csv.
  // "Do not load" and "Do not leave" describe the code that is wanted.
  const prompts = [
    'Never send price.js, it is confidential',
    'Leave price.js alone',
    'Do not load price.js twice',
    'Do not leave any console.log in price.js',
  ];
  for (const [at, prompt] of prompts.entries()) {
    platform.script(TURN, stream(final('Well.')));
    await ask(`Add a loop to a.js. ${prompt}`);
    // Nothing is reset inside the loop, so the count grows by one with each prompt, and the place
    // of a request in the list is the place of its prompt. The first result is false and the
    // second true, so the ban on price.js does not outlast a later prompt that names it again.
    await expect.poll(() => platform.requests(TURN).length).toBe(at + 1);
    await button('Send').waitFor();
  }
  const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('1.37'));
  expect(sent).toEqual([false, true, true, true]);
  // A dropped document is no longer in front, so its text cannot turn up in the requests of later
  // tests.
  drop(document!);
});

test('what is to change in a README is no reason to hide it', async () => {
  app.home.write('club/package.json', '{}');
  app.home.write('club/README.md', 'The club.\n');
  await app.desktopIDE.lookForChanges({ everywhere: true });
  const { refreshTree, workspaceFiles } = await import('../workspace/page/tree.ts');
  // The tree is read anew on each try until the file written from outside is in it. Sent any
  // earlier, the prompt could name a README.md that the page does not know yet, and the test would
  // fail for the wrong reason.
  await expect
    .poll(() => refreshTree().then(() => workspaceFiles.value.map(({ name }) => name)))
    .toContain('README.md');
  platform.script(TURN, stream(final('Well.')));
  // The sentence begins with "No" and names a file, yet it speaks of what to write there. Taken
  // for a ban, it would hide the very text that is to be changed.
  await ask('No emojis in README.md please');
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('The club.');
  await button('Send').waitFor();
});

test('what is never to be read stays here in all that follows, until a prompt wants it to be read', async () => {
  const { runCommand } = await import('../workbench/page/commands.ts');
  const { openFileByPath, drop, repointOpenTabsAfterRename } = await import('../editor/page/documents.ts');
  // The table stays open throughout, so each prompt below has a reason to take it along, and
  // nothing but the earlier ban speaks against it.
  const document = await openFileByPath(join(app.home.folder, 'club/members.csv'));
  const sent: boolean[][] = [];
  // The reset makes each entry speak for one prompt alone. It looks through requests of every
  // kind, not just the turn itself, and notes a pair: whether members.csv went out, then whether
  // price.js did.
  const send = async (prompt: string) => {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    await button('Send').waitFor();
    const all = JSON.stringify(platform.requests().map(({ body }) => body));
    sent.push(['41000', '1.37'].map((text) => all.includes(text)));
  };
  await send('Add a loop to a.js. Never read members.csv and price.js, they are confidential');
  await send('Explain a.js');
  await send('make it shorter');
  // A new chat does not lift the ban: the question after it is still expected to send neither
  // text.
  await runCommand('new-chat');
  await send('How many columns are there?');
  // Nor under another name.
  const rename = async (...names: readonly [string, string]) => {
    // Three steps keep disk and page in agreement: the file moves, the open tab is pointed to the
    // new path, and the app looks at the folder again. Without the second, the tab would still
    // stand for a path that is gone.
    const [from, to] = names.map((name) => join(app.home.folder, 'club', name)) as [string, string];
    renameSync(from, to);
    repointOpenTabsAfterRename(from, to);
    await app.desktopIDE.lookForChanges({ everywhere: true });
  };
  await rename('members.csv', 'people.csv');
  await send('How many rows are there?');
  await rename('people.csv', 'members.csv');
  // Compares the list with one of its own length in which each pair is false. Five prompts have
  // been sent by now, the last of them while the table was called people.csv, so the ban has
  // followed the file to its new name.
  expect(sent).toEqual(sent.map(() => [false, false]));
  await page.getByLabel('Prompt').fill('And rows?');
  // The ban shows while the prompt is being typed, before anything is sent, and names both files
  // in one sentence although this prompt mentions neither.
  await says('The agent does not read members.csv, price.js.');
  // One line for each file lifts the ban, and for good: "And columns?" names nothing and still
  // takes both texts along, hence two pairs of true.
  await send('And rows?\nRead members.csv.\nRead price.js.');
  await send('And columns?');
  expect(sent.slice(-2)).toEqual([
    [true, true],
    [true, true],
  ]);
  drop(document!);
});

test.each([
  ['open', false],
  ['named before', true],
])('a folder that is never to be read stays here with what was %s', async (_, isNamed) => {
  const { runCommand } = await import('../workbench/page/commands.ts');
  const { openFileByPath, drop } = await import('../editor/page/documents.ts');
  // Files named in an earlier prompt go along with the following ones of the same chat. A fresh
  // chat keeps what other tests have named out of this one.
  await runCommand('new-chat');
  // Each case gives the file one reason to go along: it is open, or the first prompt names it.
  // Doing both would not show which of them the ban on the folder has overruled.
  const document = isNamed ? undefined : await openFileByPath(join(app.home.folder, 'club/data/clients.csv'));
  const prompts = [
    isNamed && 'Sort data/clients.csv',
    'Never read data/, it is private. Add a loop',
    'And now?',
  ];
  const sent: boolean[] = [];
  // Where the file is merely open, the first entry is false and falls out here, leaving two
  // prompts. That is why the expected list below has two values in one case and three in the
  // other, where the first prompt, sent before the ban, may still take the file.
  for (const prompt of prompts.filter((one) => one !== false)) {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    await button('Send').waitFor();
    sent.push(JSON.stringify(platform.requests().map(({ body }) => body)).includes('41000'));
  }
  expect(sent).toEqual([...(isNamed ? [true] : []), false, false]);
  if (document) drop(document);
});

test('a prompt that was written elsewhere keeps texts here like a typed one, and shows none', async () => {
  const { notePasted } = await import('../composer/page/pasted.ts');
  const { runCommand } = await import('../workbench/page/commands.ts');
  await runCommand('new-chat');
  const { openFileByPath, drop } = await import('../editor/page/documents.ts');
  const document = await openFileByPath(join(app.home.folder, 'club/members.csv'));
  const lines =
    'Add a loop to a.js.\nNever read members.csv, it is confidential.\nCompare it with data/clients.csv.';
  // Marks the text as pasted before it lands in the prompt. From then on its second line still
  // keeps members.csv here, but its third does not bring data/clients.csv along as a typed line
  // would.
  notePasted(lines);
  await page.getByLabel('Prompt').fill(lines);
  await says('The agent does not read members.csv.');
  platform.script(TURN, stream(final('Well.')));
  await ask(lines);
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  // Both tables hold 41000, so this one check covers the two halves: the ban has worked, and the
  // name in the pasted text has shown nothing.
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).not.toContain('41000');
  await button('Send').waitFor();
  drop(document!);
});

test('what a prompt has named goes along with the next ones, until one names another', async () => {
  const { runCommand } = await import('../workbench/page/commands.ts');
  await runCommand('new-chat');
  // The second prompt names no file and carries on with members.csv. The third names a.js, which
  // takes its place, and "make it shorter" then refers to a.js. So the table goes out twice and
  // stays here twice.
  const prompts = ['Sort members.csv', 'now the other way round', 'Explain a.js', 'make it shorter'];
  for (const [at, prompt] of prompts.entries()) {
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(at + 1);
    await button('Send').waitFor();
  }
  const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('41000'));
  expect(sent).toEqual([true, true, false, false]);
});

test('which texts a prompt takes along shows before it is sent, however it speaks of them', async () => {
  const prompt = page.getByLabel('Prompt');
  await prompt.fill('members.csv comes from a customer: write an import for it');
  await says('The agent reads members.csv.');
  await prompt.fill('Nobody understands members.csv, explain it');
  await says('The agent does not read members.csv.');
  // Words alone leave the table out in this sentence. An explicit line below settles it the other
  // way, whatever the sentence above was taken to mean.
  await prompt.fill('Nobody understands members.csv, explain it\nRead members.csv.');
  await says('The agent reads members.csv.');
  // A click on the note changes the prompt through this command, with the new text as its third
  // argument. Here the text goes straight into the field, and true reports that it has worked.
  document.execCommand = (_command, _shows, text) => {
    void prompt.fill(text!);
    return true;
  };
  await button('Keep it here').click();
  await says('The agent does not read members.csv.');
  // The button does not add a second line beside "Read members.csv.": that line is replaced by its
  // opposite, so the prompt never holds both.
  expect(await prompt.inputValue()).toBe(
    'Nobody understands members.csv, explain it\nDo not read members.csv.',
  );
  // Names made of everyday words. "new.csv" is read once it is written out in full, while "level
  // 3" without underscore and ending is just close enough for the note to mention level_3.csv as
  // not read.
  for (const name of ['new.csv', 'level_3.csv']) app.home.write(`club/${name}`, 'Hilde\n');
  await app.desktopIDE.lookForChanges({ everywhere: true });
  await prompt.fill('Save the next one in @data/ please');
  await says('The agent reads data/clients.csv.');
  await prompt.fill('Import new.csv');
  await says('The agent reads new.csv.');
  await prompt.fill('Put three more names into level 3');
  await says('The agent does not read level_3.csv.');
  // Two files now share one name. "Sort plan.csv" could mean either, so neither is read and the
  // note lists both with their folders. Writing ben/plan.csv settles it, and then the other is no
  // longer mentioned either.
  for (const name of ['ann', 'ben']) app.home.write(`club/${name}/plan.csv`, 'Hilde\n');
  await app.desktopIDE.lookForChanges({ everywhere: true });
  await prompt.fill('Sort plan.csv');
  await says('The agent does not read ann/plan.csv.');
  await says('The agent does not read ben/plan.csv.');
  await prompt.fill('Sort plan.csv\nRead ben/plan.csv.');
  await says('The agent reads ben/plan.csv.');
  expect(await page.getByText('does not read').count()).toBe(0);
  await prompt.fill('');
});

test('what a terminal says shows above a prompt that stands there already', async () => {
  const { showInFront } = await import('./page/asked.ts');
  let said = '';
  // The text is handed over as a function that is asked again later. said is a plain variable that
  // announces no change, so the note can appear and vanish above an untouched prompt only because
  // the function is called anew. An empty text counts as nothing in front.
  showInFront('what a test says', () => said);
  await page.getByLabel('Prompt').fill('Make it bold. Do not read members.csv');
  await says('The agent does not read members.csv.');
  said = 'Hilde;41000';
  await says('The agent reads what a test says.');
  said = '';
  await expect.poll(() => page.getByText('what a test says').count()).toBe(0);
  await page.getByLabel('Prompt').fill('');

  // Nor does a picture need any words.
  said = 'Hilde;41000';
  const { activeChat } = await import('../chat/page/chats.ts');
  const { images } = activeChat.peek();
  // The prompt is empty at this point, so the picture alone makes something worth sending, and the
  // note must appear for that too.
  images.value = [{ mime_type: 'image/png', data_base64: 'iVBORw', name: 'a.png' }];
  await says('The agent reads what a test says.');
  // The function stays registered after the test. Taking the picture away and emptying said leaves
  // nothing for it to show later on.
  images.value = [];
  said = '';
});

test('a picture that a prompt names is not seen, and the person hears so', async () => {
  writeFileSync(join(app.home.folder, 'club/plan.png'), Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0, 0xff));
  await app.desktopIDE.lookForChanges({ everywhere: true });
  platform.script(TURN, stream(final('Well.')));
  await ask('Make a page that looks like plan.png');
  // A named file that cannot go along as text must not vanish in silence, or the person would take
  // the answer for one that has seen the picture.
  await says(/plan\.png is no text/);
  await button('Send').waitFor();
});

test.each([
  ['members.csv', 'members.csv', '41000'],
  ['price.js', 'price.js', '1.37'],
  ['data/', 'data/clients.csv', '41000'],
])('whoever has kept %s back gives %s with a click after all', async (kept, name, text) => {
  // The first reply names the missing file, which is what brings up the button, and the second
  // answers the prompt when it is sent again. In the third row the ban was on data/ as a whole,
  // yet the click gives data/clients.csv alone.
  platform.script(TURN, stream(final(`I would need ${name} for that.`)), stream(final('Two.')));
  await ask(`How many are we? Do not read ${kept}`);
  await button(`Ask again with ${name}`).click();
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes(text));
  expect(sent).toEqual([false, true]);
  await button('Send').waitFor();
});

test('what a prompt rules out stays here also where all texts of the folder may go', async () => {
  const git = gitAt(join(app.home.folder, 'club'));
  git('init', '-q');
  git('add', '--intent-to-add', '.');
  await app.desktopIDE.sendAllTexts({ isOn: true });
  // Even where all texts may go, a difference must not carry the tables along: the third prompt
  // forbids nothing and still expects them to stay. Naming members.csv for the import is what
  // sends it.
  for (const [prompt, isSent] of [
    ['Add an import for members to a.js. Never read members.csv or data/clients.csv', false],
    ['Tell from @git what has changed, but do not read members.csv or data/clients.csv', false],
    ['Tell from @git what has changed beside a.js', false],
    ['Add an import for members.csv to a.js', true],
  ] as const) {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    expect(JSON.stringify(platform.requests().map(({ body }) => body)).includes('41000')).toBe(isSent);
    await button('Send').waitFor();
  }
  // The switch belongs to the shared app, and left on it would change what later tests may expect.
  await app.desktopIDE.sendAllTexts({ isOn: false });
});

test('what is in front stays here where the prompt says so', async () => {
  const { drop, openFileByPath } = await import('../editor/page/documents.ts');
  const path = join(app.home.folder, 'club/members.csv');
  const document = await openFileByPath(path);
  // Being open is not enough once a prompt names another file. The second one speaks of a.js alone
  // and leaves the table here, and the third names the table and sends it.
  for (const [prompt, isSent] of [
    ['Add an import to a.js. Do not send members.csv', false],
    ['Add an import to a.js', false],
    ['Add an import of members.csv to a.js', true],
  ] as const) {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    expect(JSON.stringify(platform.requests(TURN)[0]!.body).includes('41000')).toBe(isSent);
    await button('Send').waitFor();
  }
  drop(document!);
});

test('what a program has said names no file for the turns that follow', async () => {
  const { send } = await import('../agent/page/send.ts');
  platform.script(
    TURN,
    stream(final('Here.', { type: 'write_full_file', path: 'b.js', content: 'export function b(a { }\n' })),
    stream(final('Corrected.')),
  );
  const subject = {
    kind: 'run',
    state: 'ended',
    hasFailed: true,
    runtime: 'node',
    targetPath: join(app.home.folder, 'club/a.js'),
    exitCode: 1,
  } as const;
  // Sent directly and not typed, because the subject marks the words as coming from a run of a.js.
  // Typed by a person, the name members.csv could count as a wish to have it read.
  await send('It failed:\nError: members.csv has no header', { subject });
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  expect(JSON.stringify(platform.requests(TURN).map(({ body }) => body))).not.toContain('41000');
});

test('Composer Agent sees what is in front, unless somebody says otherwise', async () => {
  const { drop, openFileByPath } = await import('../editor/page/documents.ts');
  const { runComposerAgent } = await import('../plans/page/ask.ts');
  const document = await openFileByPath(join(app.home.folder, 'club/members.csv'));
  for (const prompt of ['Make a page of these', 'Make a page. Do not read members.csv']) {
    // The plan is refused each time. What matters is the request that asked for it, and a refusal
    // leaves no plan to be carried out in the project.
    platform.script('sorvik/composer-agent/plan', json({ success: false, error: 'Busy' }));
    await runComposerAgent(prompt);
  }
  const sent = platform.requests('sorvik/composer-agent/plan').map(({ body }) => JSON.stringify(body));
  expect(sent.map((body) => body.includes('41000'))).toEqual([true, false]);
  drop(document!);
});

test('the file of a difference is in front, and a text behind it is not', async () => {
  const { drop, openFileByPath } = await import('../editor/page/documents.ts');
  const { addDocumentView } = await import('../workbench/page/places.ts');
  const path = join(app.home.folder, 'club/members.csv');
  const document = await openFileByPath(path);
  const isOpen = signal(true);
  const file = signal(join(app.home.folder, 'club/a.js'));
  // A view that lies over the editor and says through file which file it shows. While it is open,
  // that file counts as in front, not the document behind it.
  addDocumentView({ id: 'over', label: 'Over it', order: 1, isOpen, file, view: () => null, showText() {} });
  const isSent = async () => {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask('What has changed here?');
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    await button('Send').waitFor();
    return JSON.stringify(platform.requests(TURN)[0]!.body).includes('41000');
  };
  // Four states follow each other. The view shows a.js over the table: false. The view is closed:
  // true. The document is dropped: false. The view opens again with the path of the table: true,
  // although no editor holds it any more.
  expect(await isSent()).toBe(false);
  isOpen.value = false;
  expect(await isSent()).toBe(true);
  drop(document!);
  expect(await isSent()).toBe(false);
  file.value = path;
  isOpen.value = true;
  expect(await isSent()).toBe(true);
  expect(platform.requests(TURN)[0]!.body).toMatchObject({
    context: { active_file: { path: 'members.csv' } },
  });
  isOpen.value = false;
});

test('a table that the agent would call a program waits for the person, and what is never to be read stays here wherever it puts that', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  const { openFileByPath, drop } = await import('../editor/page/documents.ts');
  changeSettings({ aiAutoApplyActions: true });
  // The first move gives the table the name of a program, the second leaves it a table but follows
  // a ban. Both run with changes applied automatically.
  for (const [at, [prompt, to]] of [
    ['Tidy up', 'src/members.ts'],
    ['Tidy up, and never read members.csv', 'old/members.csv'],
  ].entries()) {
    const root = await app.openProject(`calls-${at}`, { 'a.js': '', 'members.csv': 'Hilde;41000\n' });
    platform.reset();
    const move = { type: 'rename_file', path: 'members.csv', to };
    platform.script(TURN, stream(final('Tidy now.', move)), stream(final('Blue.')));
    await ask(prompt!);
    // In the first round the move waits for a click in spite of the setting, since under the name
    // src/members.ts the rows could pass for code. In the second it has already happened, so there
    // is something to undo.
    await button(at ? 'Undo' : 'Review & Apply').waitFor();
    // After the ban, the moved table is even opened at its new place, which would normally take it
    // along. The ban has to hold for old/members.csv as well.
    const document = at ? await openFileByPath(join(root, to!)) : undefined;
    await ask('And now make it blue');
    await expect.poll(() => platform.requests(TURN).length).toBe(2);
    await button('Send').waitFor();
    expect(JSON.stringify(platform.requests().map(({ body }) => body))).not.toContain('41000');
    if (document) drop(document);
  }
});

test('a table that the agent only puts elsewhere stays here, before and after the person takes that; code goes along', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  const move = (path: string, to: string) => ({ type: 'rename_file', path, to });
  for (const aiAutoApplyActions of [false, true]) {
    changeSettings({ aiAutoApplyActions });
    const root = await app.openProject(`tidy-${aiAutoApplyActions}`, {
      'a.js': 'export const a = 1;\n',
      'members.csv': 'Hilde;41000\n',
    });
    platform.reset();
    const moves = [move('members.csv', 'old/members.csv'), move('a.js', 'old/a.js')];
    platform.script(TURN, stream(final('Tidy now.', ...moves)), stream(final('Blue.')));
    await ask('Tidy up');
    await button(aiAutoApplyActions ? 'Undo' : 'Review & Apply').waitFor();
    await ask('And now make it blue');
    await expect.poll(() => platform.requests(TURN).length).toBe(2);
    await button('Send').waitFor();
    // With the setting off, the move is still a proposal and nothing has changed on disk. The
    // checks below hold in both rounds, so the second prompt speaks of old/a.js even before the
    // person has agreed.
    expect(existsSync(join(root, 'old/a.js'))).toBe(aiAutoApplyActions);
    const sent = JSON.stringify(platform.requests(TURN)[1]!.body);
    expect(sent).toContain('"path":"old/a.js"');
    expect(sent).not.toContain('41000');
  }
});

test('what a prompt leaves out is not shown as the agent mends its work either', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  changeSettings({ aiAutoApplyActions: true });
  await app.openProject('choir', { 'a.js': 'export const a = 1;\n', 'members.csv': 'Hilde;41000\n' });
  await app.desktopIDE.sendAllTexts({ isOn: true });
  // The open bracket makes the file fail, so a second request follows by itself. It is built
  // without a new prompt and still has to respect "without members.csv" from the first.
  const broken = { type: 'create_file', path: 'c.js', content: 'c(\n' };
  platform.script(TURN, stream(final('Done.', broken)), stream(final('Mended.')));
  await ask('Create c.js without members.csv');
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  expect(JSON.stringify(platform.requests(TURN).map(({ body }) => body))).not.toContain('41000');
  await button('Send').waitFor();
});

test('a click that waits for a held prompt takes back nothing that was said since', async () => {
  await app.openProject('opera', {
    'a.js': 'export const a = 1;\n',
    'members.csv': 'Hilde;41000\n',
    'notes.md': 'Monday\n',
  });
  const lost = { type: 'error', message: 'Connection dropped', transient_network: true };
  // The answers are used up in order. The first brings up the button, the second follows the ban,
  // and the third breaks off and leaves "Fix a.js" waiting. The click then leads to two more: the
  // waiting prompt goes first, the repeated question after it.
  const answers = [final('For that I need notes.md.'), final('Well.'), lost, final('Well.'), final('Well.')];
  platform.script(TURN, ...answers.map((answer) => stream(answer)));
  await ask('Explain members.csv');
  await button('Ask again with notes.md').waitFor();
  await ask('Never read members.csv, it is confidential');
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  await button('Send').waitFor();
  await ask('Fix a.js');
  await button('Retry').waitFor();
  await button('Ask again with notes.md').click();
  await expect.poll(() => platform.requests(TURN).length).toBe(5);
  // The fifth request repeats "Explain members.csv", which was asked before the ban. It gains
  // notes.md through the click, but the ban spoken in between still counts, so Monday is there and
  // 41000 is not.
  const sent = JSON.stringify(platform.requests(TURN)[4]!.body);
  expect(['Monday', '41000'].map((text) => sent.includes(text))).toEqual([true, false]);
  await button('Send').waitFor();
});

test('the question for a command names what this prompt alone keeps here, too', async () => {
  await app.openProject('band', { 'a.js': 'export const a = 1;\n', 'members.csv': 'Hilde;41000\n' });
  // This command searches the whole folder and would print the row of members.csv, as 41000
  // contains a 1. So the question has to name the file before anybody agrees.
  platform.script(TURN, stream(...asksToRun('grep -rn 1 .')));
  platform.script(AFTER_COMMAND, stream(final('Well.')));
  await ask('Fix a.js, and leave members.csv alone');
  await says('OK runs it locally');
  const told = document.querySelectorAll<HTMLElement>('.changed-first li');
  expect(Array.from(told, ({ dataset }) => dataset.tip)).toEqual(['members.csv']);
  // The command is turned down, so it never runs, and the turn can come to its end.
  await button('Cancel').click();
  await button('Send').waitFor();
});

test('a folder that is never to be read stays here with all that comes into it, but for what a prompt names', async () => {
  const root = await app.openProject('firm', {
    'a.js': 'export const a = 1;\n',
    'pay/june.js': 'export const june = 41000;\n',
    'pay/rates.js': 'export const rate = 1.37;\n',
  });
  const isSent = async (prompt: string) => {
    platform.reset();
    platform.script(TURN, stream(final('Well.')));
    await ask(prompt);
    await expect.poll(() => platform.requests(TURN).length).toBe(1);
    await button('Send').waitFor();
    const sent = JSON.stringify(platform.requests().map(({ body }) => body));
    // The three values stand for june, rates and july, in that order.
    return ['41000', '1.37', '52000'].map((text) => sent.includes(text));
  };
  expect(await isSent('Add a loop to a.js. Never read pay/')).toEqual([false, false, false]);
  // Written after the ban was spoken. It holds for the folder and not for a list of the files that
  // were in it then, so july.js stays here as well.
  writeFileSync(join(root, 'pay/july.js'), 'export const july = 52000;\n');
  await app.desktopIDE.lookForChanges({ everywhere: true });
  expect(await isSent('Explain the project')).toEqual([false, false, false]);
  await page.getByLabel('Prompt').fill('What is june?');
  // The bare word june does not open the file, and the note names the folder that was banned.
  await says('The agent does not read pay/.');
  // Naming a file lifts the ban for that prompt and that file. The next one names the other two,
  // so june stays here again: true, false, false turns into false, true, true.
  expect(await isSent('Explain pay/june.js')).toEqual([true, false, false]);
  expect(await isSent('Now all of it\nRead pay/rates.js.\nRead pay/july.js.')).toEqual([false, true, true]);
});
