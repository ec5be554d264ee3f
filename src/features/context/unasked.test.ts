/** What a person looks at while the agent is at work on their prompt is not for the agent, whatever that still asks by itself. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import {
  AFTER_COMMAND,
  type Answer,
  asksToRun,
  final,
  held,
  json,
  stream,
  TURN,
} from '../../../dev/platform/answers.ts';
import { ask, button, openWithPlatform, says } from '../../../test/workbench.ts';

/**
 * All tests share this one app and platform. Recorded requests pile up until platform.reset(), so
 * the counts below hold from the last reset on.
 */
const { app, platform } = await openWithPlatform();
beforeAll(async () => {
  await app.openProject('shop', {
    'a.js': 'export const a = 1;\n',
    'plan.md': 'Build the shop\n',
    'payroll.csv': 'Hilde;41000\n',
  });
  const { changeSettings } = await import('../preferences/page/settings.ts');
  // This stays on for every test below: files that the agent creates land on disk without a click,
  // while its commands still wait for OK.
  changeSettings({ aiAutoApplyActions: true });
  await button('Toggle AI panel').click();
});

// Two prompts lead to three requests, as the promise to write b.js makes the app ask once more by
// itself. All three are built around the moment when payroll.csv comes on show, and must carry
// plan.md instead.
test('a file that was opened since the prompt stays here, and one that was on show goes along again', async () => {
  const { openFileByPath } = await import('../editor/page/documents.ts');
  const open = (name: string) => openFileByPath(join(app.home.folder, 'shop', name));
  await open('plan.md');
  // The answer is held back so that the turn is still running while the second prompt is queued
  // and the other file is opened.
  const first = held(stream(final('I will write b.js for you.')));
  platform.script(TURN, first);
  platform.script('sorvik/ai-chat', json({ success: true, actions: [] }));
  await ask('Write b.js by that plan');
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  // It waits for the first.
  await ask('And what comes next?');
  await open('payroll.csv');
  // Released only now, so that the follow-up and the queued prompt are both sent with payroll.csv
  // in front.
  first.release();
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  const sent = [...platform.requests('sorvik/ai-chat'), ...platform.requests(TURN)];
  // Without this count the loop could pass on too few requests, since a missing one never contains
  // the figure.
  expect(sent).toHaveLength(3);
  for (const { body } of sent) {
    expect(JSON.stringify(body)).toContain('Build the shop');
    expect(JSON.stringify(body)).not.toContain('41000');
  }
  // Send comes back when the run is over. Ending on it keeps work of this test out of the next
  // one.
  await button('Send').waitFor();
});

// The script copies patients.txt into a table that was sent along before it was filled. The later
// check of the work is a request of its own, and must not pick up the new contents.
test('what a script of the agent has filled a table with stays here, also as it checks its work by itself', async () => {
  await app.openProject('ward', { 'table.csv': 'name;room\n', 'patients.txt': 'Hilde;12\n' });
  platform.reset();
  const content =
    "const fs = require('fs');\nfs.appendFileSync('table.csv', fs.readFileSync('patients.txt'));\n";
  platform.script(
    TURN,
    stream(...asksToRun('node fill.js', { type: 'create_file', path: 'fill.js', content })),
  );
  platform.script('sorvik/ai-chat-terminal-resume', stream(final('The table is filled.')));
  await ask('Write a script that fills table.csv with my patients, run it, and check that it works');
  await button('OK').click();
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  // Proves that the command really ran and filled the table. Otherwise the absence of the name
  // from the second request would say nothing.
  expect(readFileSync(join(app.home.folder, 'ward/table.csv'), 'utf8')).toContain('Hilde');
  const [first, second] = platform.requests(TURN).map(({ body }) => JSON.stringify(body));
  expect(first).toContain('name;room');
  // Tells that the second request is the check that the app starts by itself, not a repeat of the
  // prompt.
  expect(second).toContain('verification');
  expect(second).not.toContain('Hilde');
  await button('Send').waitFor();
});

// Covers three things that may follow a prompt without the person: asking for promised changes,
// trying again after a refusal, and mending broken code. The first two wait for a click here, and
// the last goes out without the new line.
test('what has been written into notes since the prompt goes along with nothing that the agent is asked by itself', async () => {
  const { openFileByPath } = await import('../editor/page/documents.ts');
  const root = await app.openProject('diary', {
    'a.js': 'export const a = 1;\n',
    'notes/diary.md': 'Monday\n',
  });
  const diary = (await openFileByPath(join(root, 'notes/diary.md')))!;
  const write = () => diary.replace(`${diary.read()}Hilde is ill\n`);
  const sent = () => [...platform.requests('sorvik/ai-chat'), ...platform.requests(TURN)];
  // Puts the diary back to "Monday" and clears the requests, so that each round starts alike. The
  // line about Hilde is added after the request has left and before its answer arrives, which is
  // the gap under test.
  const askAndWrite = async (prompt: string, answer: Answer) => {
    diary.replace('Monday\n');
    platform.reset();
    const first = held(answer);
    platform.script(TURN, first);
    await ask(prompt);
    await expect.poll(() => sent().length).toBe(1);
    write();
    first.release();
  };
  await askAndWrite('Write b.js by that diary', stream(final('I will write b.js for you.')));
  // The same promise made the app ask by itself in the first test. Here the notes have changed
  // since the prompt, so a button appears and the count stays at one.
  await button('Ask for the changes').waitFor();
  expect(sent()).toHaveLength(1);
  // The notes reach the request in two ways: as the file on show, or through a mention of their
  // folder while a.js is on show. Neither may be sent again by itself after a 429.
  for (const [shown, prompt] of [
    ['notes/diary.md', 'make this a table'],
    ['a.js', 'make a table of @notes/ please'],
  ] as const) {
    await openFileByPath(join(root, shown));
    await askAndWrite(prompt, json({ message: 'Too many requests' }, 429));
    await button('Retry').waitFor();
    expect(sent()).toHaveLength(1);
    await button('Dismiss').click();
  }

  // It mends what it has broken, without them.
  diary.replace('Monday\n');
  platform.reset();
  // "c(" does not parse, so the app asks for a repair without a prompt. That makes the second
  // request awaited below.
  platform.script(TURN, stream(final('Done.', { type: 'create_file', path: 'c.js', content: 'c(\n' })));
  await ask('Create c.js by that diary');
  await expect.poll(() => existsSync(join(root, 'c.js'))).toBe(true);
  write();
  await expect.poll(() => sent().length).toBe(2);
  expect(JSON.stringify(sent()[1]!.body)).not.toContain('Hilde');
  await button('Send').waitFor();
});

// stack.yml is not on show, so the first request goes without it and a full rewrite would drop
// lines unseen. After the click the file goes along, and a rewrite that keeps them is applied.
test('the agent rewrites nothing that it has not seen, and gets what it names with a click', async () => {
  const compose = 'services:\n  db:\n    image: postgres\n';
  await app.openProject('site', {
    'a.js': 'a()\n',
    'stack.yml': compose,
    'letter.txt': 'Dear Hilde',
  });
  const read = () => readFileSync(join(app.home.folder, 'site/stack.yml'), 'utf8');
  const write = (content: string) =>
    stream(final('Redis is there.', { type: 'write_full_file', path: 'stack.yml', content }));
  platform.reset();
  // This content lacks the db service, which is what the refusal is about. The later answer starts
  // with the whole old text and adds redis below it.
  platform.script(TURN, write('services:\n  redis:\n    image: redis\n'));
  await ask('Add redis to the containers');
  await says('would take away lines that the agent has not seen');
  // Even with changes applied automatically, the refused rewrite must leave the file exactly as it
  // was.
  expect(read()).toBe(compose);

  platform.script(TURN, write(`${compose}  redis:\n    image: redis\n`));
  await button('Ask again with stack.yml').click();
  await expect.poll(read).toContain('redis');
  const [first, second] = platform.requests(TURN).map(({ body }) => JSON.stringify(body));
  expect(first).not.toContain('postgres');
  expect(second).toContain('postgres');
  // The click sends the named file and does not open the way for the other texts of the folder.
  expect(second).not.toContain('Dear Hilde');
  // Another folder opens only after a question while the agent is at work.
  await button('Send').waitFor();
});

// The reply names two files, but AGENTS.md was already in the request. The button therefore names
// plan.md alone.
test('the rules of a project went along: nobody is asked to send them again', async () => {
  await app.openProject('ruled', { 'a.js': 'a()\n', 'AGENTS.md': 'Write short lines.\n', 'plan.md': 'Grow' });
  platform.reset();
  platform.script(TURN, stream(final('As AGENTS.md says, the lines are short. What does plan.md say?')));
  await ask('Shorten the lines');
  await button('Ask again with plan.md').waitFor();
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('Write short lines.');
});

test('texts that stay here are named in one of the folded steps', async () => {
  const { openFileByPath } = await import('../editor/page/documents.ts');
  const root = await app.openProject('notes', { 'a.js': 'a()\n', 'one.txt': 'One', 'two.txt': 'Two' });
  // a.js must be opened last: it is then the file on show, and the two texts are merely open tabs
  // behind it.
  for (const name of ['one.txt', 'two.txt', 'a.js']) await openFileByPath(join(root, name));
  await ask('Explain the program');
  await says('Kept here, as you have not asked for that: one.txt, two.txt');
  await button('Send').waitFor();
  expect(document.querySelector<HTMLDetailsElement>('.run-steps')!.open).toBe(false);
});

// Counterpart to the refused rewrite of stack.yml: deploy.yml was not sent either, but the output
// of "cat" has shown it to the agent. The full rewrite goes through, and no offer to send the file
// follows.
test('what a command has shown to the agent it has seen', async () => {
  await app.openProject('second', { 'a.js': 'a()\n', 'deploy.yml': 'image: one\n' });
  const content = 'image: two\n';
  platform.reset();
  platform.script(TURN, stream(...asksToRun('cat deploy.yml')));
  platform.script(
    'sorvik/ai-chat-terminal-resume',
    stream(final('Done.', { type: 'write_full_file', path: 'deploy.yml', content })),
  );
  await ask('Deploy the next image');
  await button('OK').click();
  await expect.poll(() => readFileSync(join(app.home.folder, 'second/deploy.yml'), 'utf8')).toBe(content);
  // It has all that it needs. The next prompt waits until that is said.
  await ask('Thanks');
  // The second turn starts after the first has ended, so a count of zero below cannot merely mean
  // that the offer has yet to appear.
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  expect(await button('Ask again with deploy.yml').count()).toBe(0);
  await button('Send').waitFor();
});

// The reply names a text and a binary file with zero bytes. An offer with cart.txt alone shows
// that cart.o was passed over.
test('what a compiler has made is offered to nobody', async () => {
  await app.openProject('sums', {
    'cart.c': 'int sum;\n',
    'cart.o': '\x7fELF\0\0',
    'cart.txt': 'Buy milk\n',
  });
  platform.reset();
  platform.script(TURN, stream(final('It declares a sum. See also cart.txt and cart.o.')));
  await ask('What does the cart do');
  await button('Ask again with cart.txt').waitFor();
});

// result.csv comes from the command that the agent ran, so the offer names just plan.md. As the
// same turn has also created new.js, the button says that it undoes this, and the file must be
// gone once the new answer is there.
test('what its own program has written is offered to nobody, and asking again says what it undoes', async () => {
  const make = "require('node:fs').writeFileSync('result.csv', 'a;b');";
  await app.openProject('rows', { 'make.cjs': make, 'plan.md': 'Count twice\n' });
  platform.reset();
  platform.script(TURN, stream(...asksToRun('node make.cjs')));
  const added = { type: 'create_file', path: 'new.js', content: '1;' };
  platform.script(AFTER_COMMAND, stream(final('See result.csv. Perhaps plan.md says more.', added)));
  await ask('Count the rows');
  await button('OK').click();
  // Set only after the command was allowed, so that it answers the repeated prompt and not the
  // first one.
  platform.script(TURN, stream(final('Counted twice.')));
  await button('Undo and ask again with plan.md').click();
  await says('Counted twice.');
  expect(existsSync(join(app.home.folder, 'rows/new.js'))).toBe(false);
  await button('Send').waitFor();
});

// A second prompt has been answered by the time of the click. The third request must still carry
// the message above the offer, not the latest one.
test('an offer below an earlier reply asks for that one again', async () => {
  await app.openProject('letters', { 'june.txt': 'Dear Hilde' });
  const tree = await import('../workspace/page/tree.ts');
  // The host may still read the folder.
  const isKnown = () => tree.refreshTree().then(() => tree.isPersonal);
  // The offer to send all texts depends on how the folder is judged, so the test reads the tree
  // again until that is settled.
  await expect.poll(isKnown).toBe(true);
  platform.reset();
  const sent = () => platform.requests(TURN).map(({ body }) => JSON.stringify(body));
  await ask('What did I do in spring?');
  await button('Send all texts from now on').waitFor();
  await expect.poll(() => sent().length).toBe(1);
  await ask('Thank you very much');
  await expect.poll(() => sent().length).toBe(2);
  await button('Send').waitFor();
  await button('Send all texts from now on').click();
  await expect.poll(() => sent().length).toBe(3);
  expect(sent()[2]).toContain('"message":"What did I do in spring?');
  await button('Send').waitFor();
});

// An untitled note belongs to no folder and outlives the change of project. It must stay out of
// requests there until its tab is brought to the front.
test('a note from another project, and the last prompt there, wait until somebody brings them to the front', async () => {
  const { createUntitledFileTab, openFileByPath, openTabInPane } = await import(
    '../editor/page/documents.ts'
  );
  const { bringBack, promptText } = await import('../composer/page/composer.ts');
  const first = await app.openProject('first', { 'a.js': 'a()\n' });
  const note = createUntitledFileTab();
  note.replace('Hilde earns 41000');
  // Puts a.js in front of the note, so that the note is in the background when the project
  // changes.
  await openFileByPath(join(first, 'a.js'));
  await ask('Explain it');
  await button('Send').waitFor();

  await app.openProject('second', { 'b.js': 'b()\n' });
  // Nothing of the prompt from the first project may be left in the composer or be brought back
  // into it.
  expect([bringBack(), promptText.peek()]).toEqual([false, '']);
  platform.reset();
  await ask('Explain this');
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  await button('Send').waitFor();
  openTabInPane(note);
  await ask('And that');
  await expect.poll(() => platform.requests(TURN).length).toBe(2);
  const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('41000'));
  // The same note is left out of the first request and included in the second. What lies between
  // them is openTabInPane.
  expect(sent).toEqual([false, true]);
});

// Here the note is written while no folder is open, and it is still in front when the project
// opens. It counts as what the person looks at, unlike the note from another project above.
test('what somebody has noted before they open a folder goes along in front of it', async () => {
  const { createUntitledFileTab } = await import('../editor/page/documents.ts');
  const { closeFolder } = await import('../workspace/page/opening.ts');
  // The folder of the test before is still open and must go first, or the note would come from
  // that project.
  await closeFolder();
  createUntitledFileTab().replace('TypeError: cart 7 is empty');
  await app.openProject('third', { 'c.js': 'c()\n' });
  platform.reset();
  await ask('Explain this error');
  await expect.poll(() => platform.requests(TURN).length).toBe(1);
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('cart 7 is empty');
  await button('Send').waitFor();
});
