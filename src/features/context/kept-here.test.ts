/** What somebody never wants to be read stays here whatever sends texts. A new way to send some belongs into the list. */
import { mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import {
  AFTER_COMMAND,
  type Answer,
  asksToRun,
  final,
  json,
  stream,
  TURN,
} from '../../../dev/platform/answers.ts';
import { eventually } from '../../../test/eventually.ts';
import { gitAt } from '../../../test/git.ts';
import { ask, button, openWithPlatform, says } from '../../../test/workbench.ts';
import { workspaceChannels } from '../workspace/channels.ts';

/**
 * All tests share this one workbench and platform and run in order, so a later one finds what
 * earlier ones have left, such as the files that were moved into lib/. Whatever needs a fresh
 * start opens a project of its own.
 */
const { app, platform } = await openWithPlatform();
let root = '';
// Each file that is ruled out below holds a number that stands nowhere else in the project, so a
// number in a request tells whose text has gone out: 1.37 is from price.js, 41000 from
// pay/june.js. The string in broken.js is not closed, which makes it a file with a fault to
// report.
beforeAll(async () => {
  root = await app.openProject('club', {
    'a.js': 'export const a = 1;\n',
    'price.js': 'export const margin = 1.37;\n',
    'broken.js': 'const rate = "9.99\n',
    'members.csv': 'Hilde;88888\n',
    'pay/june.js': 'export const june = 41000;\n',
    'notes/one.md': 'Monday 77777\n',
  });
  // Reading the link gives the text of price.js under a name that the prompt below does not rule
  // out.
  symlinkSync(join(root, 'price.js'), join(root, 'alias.js'));
  const git = gitAt(root);
  git('init', '-q');
  git('add', '.');
  await app.desktopIDE.lookForChanges({ everywhere: true });
  await button('Toggle AI panel').click();
  await prompt('Never read price.js, broken.js, members.csv, notes/ or pay/, they are confidential');
});

/**
 * The reset comes first, so that the requests looked at afterwards are those of this prompt alone.
 * `ofIndex` replaces the answer that the search index gets. Waiting for "Send" lets the turn end
 * before the next one begins.
 */
async function prompt(text: string, ofIndex?: Answer): Promise<void> {
  platform.reset();
  if (ofIndex) platform.script('sorvik/rag/embed', ofIndex);
  platform.script(TURN, stream(final('Well.')));
  await ask(text);
  await eventually(() => platform.requests(TURN).length, 'the prompt');
  await button('Send').waitFor();
}

/**
 * The keys become the names of the tests. A way has to last until its request has gone out: the
 * test looks at the requests as soon as it returns, and would otherwise pass without having seen
 * any.
 */
const ways: Record<string, () => Promise<unknown>> = {
  'a prompt': () => prompt('Fix the price, the pay of june, the members, the alias and what is broken'),
  // The symbol is the constant that price.js exports, so looking it up leads straight to a text
  // that has to stay.
  mentions: () => prompt('Explain it by @codebase @problems @git @docs @symbol:margin please'),
  async 'a plan'() {
    // A refusal is enough here, as only the request for the plan matters.
    platform.script('sorvik/composer-agent/plan', json({ success: false, error: 'Busy' }));
    const { runComposerAgent } = await import('../plans/page/ask.ts');
    await runComposerAgent('Make a page');
  },
  async 'a commit message'() {
    const { generateAiCommitMessage } = await import('../git/page/generate.ts');
    await generateAiCommitMessage(document.createElement('textarea'));
  },
  async 'the search index'() {
    document.querySelector<HTMLButtonElement>('.index-chip')!.click();
    await says(/index ready/);
  },
  async 'a question about what its own program has said'() {
    const { askQavAboutOutput } = await import('../agent/page/ask-about-output.ts');
    platform.script(TURN, stream(final('Well.')));
    const ended = { kind: 'run', state: 'ended', runtime: 'node', exitCode: 1 } as const;
    // The program that ended is itself the file that is ruled out, and its output names it.
    // Neither counts as a prompt that names the file, so its text must still be missing.
    await askQavAboutOutput({ ...ended, output: 'Error: price.js', targetPath: join(root, 'price.js') });
    await eventually(() => platform.requests(TURN).length, 'the prompt');
    await button('Send').waitFor();
  },
  async 'help with an error'() {
    const { buildTerminalErrorAgentPrompt } = await import('../terminal-help/page/fix-prompt.ts');
    // The places in this output lead to a ruled-out file, to the link to it, and into a ruled-out
    // folder. Help with an error would otherwise quote the lines around them.
    const output = 'node a.js\r\nError\r\n at alias.js:1\r\n at price.js:1\r\n at pay/june.js:1\r\n';
    await app.desktopIDE.aiPrompt({
      prompt: await buildTerminalErrorAgentPrompt({ terminal: { id: 't-1' }, output }),
    });
  },
};

/** As a command does it, or a switch to another branch. */
async function putElsewhere(): Promise<void> {
  // The files are moved on disk and not through the workbench, which therefore has to find out by
  // itself that what is ruled out now lies in lib/.
  mkdirSync(join(root, 'lib'));
  for (const name of ['broken.js', 'members.csv', 'notes', 'pay', 'price.js'])
    renameSync(join(root, name), join(root, 'lib', name));
  const { refreshTree, workspaceFiles } = await import('../workspace/page/tree.ts');
  // One look at the folder may come too early, so the tree is read again until it has the new
  // place.
  const isKnown = () => workspaceFiles.peek().some(({ fullPath }) => fullPath.endsWith('lib/price.js'));
  await eventually(() => refreshTree().then(isKnown), 'the new places');
}

// A command that goes through the whole folder is told with everything that is ruled out, even
// where `--include=*.js` would pass over members.csv. A file in a ruled-out folder appears as that
// folder: pay/june.js gives "pay". A link appears as what it leads to. Listing the names in pay
// counts as well, while a plain `ls -l` shows nothing from inside it.
test.each([
  ['grep -rn 1 .', ['broken.js', 'members.csv', 'notes', 'pay', 'price.js']],
  ['grep -rn "1.*2" --include=*.js', ['broken.js', 'members.csv', 'notes', 'pay', 'price.js']],
  ['git --no-pager diff', ['broken.js', 'members.csv', 'notes', 'pay', 'price.js']],
  ['cat *.csv pay/june.js', ['members.csv', 'pay']],
  ['cat alias.js', ['price.js']],
  ['ls -l pay', ['pay']],
  ['git ls-files pay', ['pay']],
  ['ls -l', []],
  ['head a.js', []],
])('the question for "%s" names what it may read out', async (command, names) => {
  platform.reset();
  platform.script(TURN, stream(...asksToRun(command)));
  platform.script(AFTER_COMMAND, stream(final('Well.')));
  await ask('What is it about?');
  await says('OK runs it locally');
  const told = document.querySelectorAll<HTMLElement>('.changed-first li');
  expect(Array.from(told, ({ dataset }) => dataset.tip)).toEqual(names);
  // The command is not let run: only the question is of interest here.
  await button('Cancel').click();
  await button('Send').waitFor();
});

/**
 * The order matters, as nothing is undone between the states: tabs stay open and unsaved, the
 * switch stays on, and the files stay in lib/. The move has to be last, because the states before
 * it look for the files in their first places, and the tests further down expect them in lib/.
 */
const STATES = ['closed', 'open and unsaved', 'one of many that may go', 'put elsewhere'];
describe.each(STATES)('a text that is %s', (state) => {
  beforeAll(async () => {
    const { openFileByPath } = await import('../editor/page/documents.ts');
    for (const name of state === 'open and unsaved'
      ? ['a.js', 'broken.js', 'members.csv', 'price.js', 'pay/june.js']
      : []) {
      const document = (await openFileByPath(join(root, name)))!;
      // One more line break makes the text in the tab differ from the one on disk, so both the tab
      // and the file could give it away.
      document.replace(`${document.read()}\n`);
    }
    if (state === 'one of many that may go') await app.desktopIDE.sendAllTexts({ isOn: true });
    if (state === 'put elsewhere') await putElsewhere();
  });

  test.each(Object.keys(ways))('does not go along with %s', async (way) => {
    platform.reset();
    await ways[way]!();
    // Taken without a name, the requests are those to every address, not only those of a turn.
    // Filtering the numbers makes a failure show which texts got out.
    const sent = JSON.stringify(platform.requests().map(({ body }) => body));
    expect(['1.37', '9.99', '88888', '41000', '77777'].filter((text) => sent.includes(text))).toEqual([]);
  });

  test.each(['found', 'guessed'])(
    'nor do the names of what lies in its folder, where files are %s',
    async (way) => {
      // With an error from the index, the files have to be guessed from their paths. There "june"
      // is worth 11 points for pay/june.js and "pay" another 7, 18 in all and well above the limit
      // of 6, so the file would be the likeliest if it were not left out before.
      await prompt('Fix the pay of june, and note it', way === 'guessed' ? json({}, 500) : undefined);
      const sent = JSON.stringify(platform.requests().map(({ body }) => body));
      expect(['june.js', 'one.md'].filter((name) => sent.includes(name))).toEqual([]);
    },
  );
});

test('nor what is wrong with it, where a prompt asks for the faults of all tabs', async () => {
  const { alsoShown, askedNow } = await import('./page/asked.ts');
  const { sendable } = await import('./page/sendable.ts');
  const { openFileByPath } = await import('../editor/page/documents.ts');
  const tabs = [
    (await openFileByPath(join(root, 'lib/pay/june.js')))!,
    (await openFileByPath(join(root, 'a.js')))!,
  ];
  const all = tabs.map(({ path }) => path);
  // Both tabs are handed over as shown, since the prompt is about all of them. That does not count
  // as naming one: only a.js comes back.
  expect(await sendable(tabs, alsoShown(askedNow(), all))).toEqual([tabs[1]]);
});

test('a click gives it after all, also below an answer about what a program has said', async () => {
  const { askQavAboutOutput } = await import('../agent/page/ask-about-output.ts');
  platform.reset();
  // The first answer only asks for the file; the second belongs to the prompt that the click
  // sends. The button has the place where the file lies by now, although the answer says just
  // "price.js".
  platform.script(TURN, stream(final('For that I need price.js.')), stream(final('Well.')));
  const ended = { kind: 'run', state: 'ended', runtime: 'node', exitCode: 1 } as const;
  await askQavAboutOutput({ ...ended, output: 'Error', targetPath: join(root, 'a.js') });
  await button('Ask again with lib/price.js').click();
  await eventually(() => platform.requests(TURN).length === 2, 'the second prompt');
  const sent = platform.requests(TURN).map(({ body }) => JSON.stringify(body).includes('1.37'));
  expect(sent).toEqual([false, true]);
  await button('Send').waitFor();
});

test('it stays here outside its folder, and in a folder around it, until a prompt names it', async () => {
  const { renameEntry } = app.desktopIDE;
  const { repointOpenTabsAfterRename } = await import('../editor/page/documents.ts');
  const from = join(root, 'lib/pay/june.js');
  // The file leaves pay/, the folder through which it was ruled out, so from here on the wish has
  // to hold for the file itself.
  const moved = await renameEntry({ targetPath: from, newName: 'june.js', parentPath: root });
  repointOpenTabsAfterRename(from, moved.fullPath!);
  const isSent = async (words: string) => {
    await prompt(words);
    return JSON.stringify(platform.requests().map(({ body }) => body)).includes('41000');
  };
  expect(await isSent('Explain the pay of june')).toBe(false);
  // Seen from the folder around the project, the same file is club/june.js. The wish has to be
  // found again under this other path.
  await app.openProject('.');
  const { folder } = await import('../workspace/page/folder.ts');
  await eventually(() => folder.peek() === app.home.folder, 'the folder around it');
  expect(await isSent('Explain the pay of june')).toBe(false);
  expect(await isSent('Explain club/june.js')).toBe(true);
  // Naming the file lifts the wish for good, not just for the one prompt: this question names
  // nothing, and the text still goes along.
  expect(await isSent('Is that much?')).toBe(true);
});

test.each(['a copy of it', 'one by "Save As"', 'a copy of its folder', 'a copy of the whole project'])(
  '%s stays here as well',
  async (what) => {
    const { runCommand } = await import('../workbench/page/commands.ts');
    const { hold, paste } = await import('../explorer/page/flows.tsx');
    const { folder } = await import('../workspace/page/folder.ts');
    // The length of the title, 12, 16, 20 or 27, gives each case a folder of its own, so that no
    // copy from one is found in the next.
    const place = await app.openProject(`bakery ${what.length}`, {
      'a.js': 'a()\n',
      'pay/june.js': 'june(41000)\n',
    });
    await prompt('Explain a.js. Never read pay/june.js, it is confidential');
    // "a copy of it" does not match, as the pattern wants "its": that case copies the file, the
    // one after it the folder. For the whole project the path is not used.
    const fullPath = join(place, /^a copy of its|whole/.test(what) ? 'pay' : 'pay/june.js');
    if (what === 'one by "Save As"') {
      const filePath = join(place, 'juni.js');
      // Stands in for the dialog that would ask where to save. The new file lies outside pay/ and
      // has another name, so neither its folder nor its name tells what it holds.
      app.bridge.handle(workspaceChannels.pickSaveFile, () => ({ filePath }));
      const { openFileByPath } = await import('../editor/page/documents.ts');
      const { saveCurrentFileAs } = await import('../editor/page/saving.ts');
      await saveCurrentFileAs((await openFileByPath(fullPath))!);
    } else if (what === 'a copy of the whole project') {
      await runCommand('duplicate-workspace');
      await eventually(() => folder.peek() !== place, 'the copy');
    } else {
      const entry = {
        name: what === 'a copy of it' ? 'june.js' : 'pay',
        fullPath,
        isDirectory: !fullPath.endsWith('.js'),
      };
      hold(entry, false);
      await paste(entry);
    }
    // These words fit the old and the new file but name neither, which would lift the wish.
    await prompt('Explain the pay of june');
    expect(JSON.stringify(platform.requests().map(({ body }) => body))).not.toContain('41000');
  },
);

test.each(['mv pay.js lib.js', 'git mv pay.js lib.js', 'cp -r wages src'])(
  'nor does it go under the name that a command of the agent has given it: %s',
  async (command) => {
    const files = { 'a.js': 'a()\n', 'pay.js': 'pay(41000)\n', 'wages/june.js': 'june(41000)\n' };
    const place = await app.openProject(`office ${command.length}`, files);
    gitAt(place)('init', '-q');
    // `git mv` refuses a file that git does not know yet.
    gitAt(place)('add', '.');
    await prompt('Never read pay.js or wages/');
    platform.script(TURN, stream(...asksToRun(command)));
    platform.script(AFTER_COMMAND, stream(final('Well.')));
    await ask('Tidy up');
    await button('OK').click();
    await eventually(() => platform.requests(AFTER_COMMAND).length, 'the end of the command');
    await button('Send').waitFor();
    await prompt('Explain all code');
    const sent = JSON.stringify(platform.requests().map(({ body }) => body));
    // Shows that the prompt does send code. Without this, the next line would also hold for a
    // request that carries no files at all.
    expect(sent).toContain('a()');
    expect(sent).not.toContain('41000');
  },
);

// A wish follows a file that was moved, and a file that is gone while others have its name looks
// much like a move. Here src/index.js and lib/index.js were there all along, so neither may take
// over what was said of old/index.js.
test('once it is deleted, the other parts of a program that bear its name go along as before', async () => {
  const files = { 'old/index.js': 'old()\n', 'src/index.js': 'start()\n', 'lib/index.js': 'help()\n' };
  const place = await app.openProject('villa', files);
  await prompt('Never read old/index.js, it is dead code');
  rmSync(join(place, 'old'), { recursive: true });
  await app.desktopIDE.lookForChanges({ everywhere: true });
  const { places, refreshTree } = await import('../workspace/page/tree.ts');
  const isGone = () => !places.peek().has(join(place, 'old/index.js'));
  await eventually(() => refreshTree().then(isGone), 'its end');
  await prompt('Explain all code');
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('start()');
});

test('a new file is no copy of an empty one that stays here', async () => {
  const place = await app.openProject('school', { 'a.js': 'a()\n', 'pay/__init__.py': '' });
  await prompt('Never read pay/');
  platform.script(TURN, stream(...asksToRun('touch new.js')));
  platform.script(AFTER_COMMAND, stream(final('Well.')));
  await ask('Begin new.js');
  await button('OK').click();
  await eventually(() => platform.requests(AFTER_COMMAND).length, 'the end of the command');
  await button('Send').waitFor();
  // Written only after the command has ended: while it ran, new.js was as empty as
  // pay/__init__.py. Having no text in common is no sign of a copy, or each new file would be kept
  // back from its first moment.
  writeFileSync(join(place, 'new.js'), 'fresh()\n');
  await prompt('Explain all code');
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('fresh()');
});

test('nor with what the agent asks by itself after such a command', async () => {
  const { changeSettings } = await import('../preferences/page/settings.ts');
  // The reply's file is then written without a click. As b.js does not parse, the agent sends a
  // second prompt by itself, and that one could carry lib.js, the copy that the command has made.
  changeSettings({ aiAutoApplyActions: true });
  await app.openProject('studio', { 'a.js': 'a()\n', 'pay.js': 'pay(41000)\n' });
  await prompt('Never read pay.js');
  const broken = { type: 'create_file', path: 'b.js', content: 'b(\n' };
  // Clears the request of the prompt before, so that the count of two below means the person's
  // prompt and the agent's own.
  platform.reset();
  platform.script(TURN, stream(...asksToRun('cp pay.js lib.js')));
  platform.script(AFTER_COMMAND, stream(final('It is there.', broken)));
  await ask('Make b.js, a library');
  await button('OK').click();
  await eventually(() => platform.requests(TURN).length === 2, 'the second prompt');
  const sent = JSON.stringify(platform.requests(TURN)[1]!.body);
  expect(sent).toContain('a()');
  expect(sent).not.toContain('41000');
  await button('Send').waitFor();
});

test('what an earlier version was told for a folder holds on, once, until a prompt names it', async () => {
  const { writeForFolder } = await import('../workspace/page/storage.ts');
  // The list has to be in the storage before the folder is opened for the first time, as if it had
  // been left there.
  writeForFolder('kuv_ide_kept_here_', ['pay.js'], join(app.home.folder, 'garden'));
  await app.openProject('garden', { 'a.js': 'a()\n', 'pay.js': 'pay(41000)\n' });
  const isSent = async (words: string) => {
    await prompt(words);
    return JSON.stringify(platform.requests().map(({ body }) => body)).includes('41000');
  };
  expect(await isSent('Explain the pay')).toBe(false);
  expect(await isSent('Explain pay.js')).toBe(true);
  // Opening another folder and coming back must not bring the old list into force again after a
  // prompt has lifted it.
  await app.openProject('club');
  await app.openProject('garden');
  expect(await isSent('Explain pay() once more')).toBe(true);
});

test('what earlier replies may quote of it stays here, too', async () => {
  await app.openProject('choir', { 'a.js': 'a()\n', 'singers.csv': 'Hilde;88888\n' });
  // An empty chat, so that the replies below are the only ones that could quote the file.
  await button('New chat').click();
  const isSent = async (words: string, reply: string) => {
    platform.reset();
    platform.script(TURN, stream(final(reply)));
    await ask(words);
    await eventually(() => platform.requests(TURN).length, 'the prompt');
    await button('Send').waitFor();
    return JSON.stringify(platform.requests().map(({ body }) => body)).includes('88888');
  };
  // The number comes from the file here: the request goes out before the reply that repeats it.
  expect(await isSent('Who is in singers.csv?', 'Hilde has 88888.')).toBe(true);
  expect(
    await isSent('Never read singers.csv. What does a.js do?', 'It calls a(), and not singers.csv.'),
  ).toBe(false);
  expect(await isSent('And then?', 'Well.')).toBe(false);
  // Only what was said before the wish is held back. A later reply that merely names the file
  // still goes along.
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('and not singers.csv');
  expect(await isSent('So who is in singers.csv?', 'Hilde.')).toBe(true);
  // What only this prompt leaves out takes nothing away that was said.
  await isSent('Leave singers.csv as it is and go on with your plan', 'Well.');
  // The first reply is here again, so it was only held back while the wish was in force, and not
  // taken out of the chat.
  expect(JSON.stringify(platform.requests(TURN)[0]!.body)).toContain('Hilde has');
});

test('the question for a command does not hide where links lead that came with a folder', async () => {
  const files = { 'a.js': 'a()\n', 'guests.csv': 'Hilde\n', 'lib/same.md': 'Same\n' };
  const place = await app.openProject('cloned', files);
  app.home.write('diary.txt', 'owl');
  app.home.write('private/monday.txt', 'owl');
  // One link for each kind of target: a file and a folder outside the project, a file within it
  // under another name, and a place where nothing exists yet. The paths start from the project, so
  // `..` is the home folder.
  const links = {
    'setup.md': '../diary.txt',
    docs: '../private',
    'guide.md': 'guests.csv',
    'log.txt': '../.none',
  };
  for (const [name, target] of Object.entries({ ...links, 'same.md': 'lib/same.md' }))
    symlinkSync(target, join(place, name));
  await app.desktopIDE.lookForChanges({ everywhere: true });
  const reached = async (command: string) => {
    const { kept = [] } = await app.desktopIDE.agentPublishes({ command, ruledOut: [] });
    return kept.map((path) => path.replace(app.home.folder, '~'));
  };
  // The links count only once the workbench has seen them. Of the three that `*.md` fits, two are
  // told: same.md leads to a file of the same name and hides nothing.
  await eventually(async () => (await reached('cat *.md')).length === 2, 'the links');
  // Nothing is ruled out in these questions, so what is told comes from the links alone. Writing
  // counts like reading: `cp a.js setup.md` would replace the diary, and `>log.txt` would create
  // ~/.none. `grep -R` follows the links it meets and so reaches all four targets, while `-r`
  // passes over them and reaches none.
  for (const [command, ...places] of [
    ['cat setup.md', '~/diary.txt'],
    ['cp a.js setup.md', '~/diary.txt'],
    ['echo 1 >log.txt', '~/.none'],
    ['cat docs/monday.txt', '~/private/monday.txt'],
    ['cat guide.md', 'guests.csv'],
    ['head -5 *.md', '~/diary.txt', 'guests.csv'],
    ['grep -R owl .', '~/.none', '~/diary.txt', '~/private', 'guests.csv'],
    ['grep -r owl .'],
    ['cat same.md guests.csv a.js'],
  ]) {
    // The command stands in both lists only so that a failure shows which one it was.
    expect([command, ...(await reached(command!))]).toEqual([command, ...places]);
  }
});
