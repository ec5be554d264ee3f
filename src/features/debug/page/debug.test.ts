/*
 * Tests the page's side of debugging without drawing it: breakpoints, profile, session and
 * commands work against a host in the same process, which runs real Python and Node programs.
 * `open` writes a project, opens a window on it and hands over the page's modules. The tests then
 * change documents and breakpoints, start a session and read `stop`, `isActive` and the output.
 * Since these change on their own time, they are polled, and a step that depends on a state waits
 * for it first.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { packDemos } from '../../../../scripts/pack-demos.js';
import { openHost } from '../../../../test/in-process.ts';

beforeAll(() => void packDemos());
// The editors need a browser: here they load for ever.
vi.mock('../../editor-component/page/component.ts', () => new Promise(() => {}));

/**
 * Puts the files into the folder `w` and returns the exports of many modules as one object, with
 * `folder` as the full path. The imports stand inside the callback so that they happen for the
 * window being opened. `install.tsx` is merely loaded here: tests that run `debug-current-file`
 * call `installDebug` themselves.
 */
async function open(files: Record<string, string>) {
  const named = Object.entries(files).map(([name, text]) => [`w/${name}`, text]);
  const host = await openHost({ files: Object.fromEntries(named) });
  const folder = join(host.home.folder, 'w');
  const page = await host.openWindow(async () => ({
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../status/page/status.ts')),
    documents: await import('../../editor/page/documents.ts'),
    saving: await import('../../editor/page/saving.ts'),
    breakpoints: await import('./breakpoints.ts'),
    debug: await import('./session.ts'),
    run: await import('../../run/page/run.ts'),
    ...(await import('../../context/page/draft.ts')),
    ...(await import('../../context/redact.ts')),
    ...(await import('../../context/page/asked.ts')),
    ...(await import('../../workbench/page/commands.ts')),
    ...(await import('../../workbench/page/places.ts')),
    ...(await import('../../workbench/page/panel.ts')),
    ...(await import('../../workbench/page/commands.ts')),
    ...(await import('./install.tsx')),
  }));
  page.breakpoints.followBreakpoints();
  await page.desktopIDE.openWorkspace({ folderPath: folder });
  await page.adoptFolder(folder);
  return { ...page, folder };
}

test('breakpoints follow their lines and are kept for their folder', async () => {
  const { breakpoints, documents, saving, folder, adoptFolder, statusText } = await open({
    'a.js': 'a\nb\nc',
  });
  const { toggleBreakpoint, linesIn, allBreakpoints } = breakpoints;
  const path = join(folder, 'a.js');
  const file = (await documents.openFileByPath(path))!;
  toggleBreakpoint(file, 3);
  toggleBreakpoint(file, 1);
  toggleBreakpoint(file, 2);
  toggleBreakpoint(file, 2);
  expect(statusText.value).toBe('Breakpoint removed on line 2');
  file.replace('new\na\nb\nc');
  expect(linesIn(path)).toEqual([2, 4]);
  await saving.saveDocument(file);

  // Without a folder there are no breakpoints to list. Adopting the folder again has to bring them
  // back from what was kept, at the lines of the saved text.
  await adoptFolder('');
  expect(allBreakpoints()).toEqual([]);
  await adoptFolder(folder);
  expect(allBreakpoints()).toEqual([
    { filePath: path, line: 2 },
    { filePath: path, line: 4 },
  ]);
  documents.repointOpenTabsAfterRename(path, join(folder, 'b.js'));
  expect(linesIn(join(folder, 'b.js'))).toEqual([2, 4]);
});

test('breakpoints are where they were once a file has its text again, and stay in a part that others write anew', async () => {
  const before = 'let sum = 0;\nfor (const one of all) {\n  sum += one;\n}\ndone();';
  const { breakpoints, documents, folder } = await open({ 'a.js': before });
  const path = join(folder, 'a.js');
  const file = (await documents.openFileByPath(path))!;
  for (const line of [3, 5]) breakpoints.toggleBreakpoint(file, line);
  // Changes the file on disk, as another program would, and has the open document take that text
  // over before it asks for the lines.
  const write = async (text: string) => {
    writeFileSync(path, text);
    await documents.reloadOpenEditorsAfterAiDiskChange([path]);
    return breakpoints.linesIn(path);
  };
  expect(await write('')).toEqual([1]);
  expect(await write(before)).toEqual([3, 5]);
  expect(await write('let sum = add(all);\ndone();')).toEqual([1, 2]);
  expect(await write(before)).toEqual([3, 5]);
});

test('breakpoints of two windows stand beside each other, each at its line', async () => {
  const host = await openHost({ files: { 'w/a.js': 'a\nb\nc', 'w/b.js': 'a\nb\nc' } });
  const [a, b] = ['a.js', 'b.js'].map((name) => join(host.home.folder, 'w', name)) as [string, string];
  // Unlike `open`, this opens a further window on the same host. Each window has its own modules,
  // and so its own documents and its own view of the breakpoints.
  const openOne = async () => {
    const page = await host.openWindow(async () => ({
      ...(await import('../../workspace/page/folder.ts')),
      documents: await import('../../editor/page/documents.ts'),
      saving: await import('../../editor/page/saving.ts'),
      ...(await import('./breakpoints.ts')),
    }));
    page.followBreakpoints();
    await page.desktopIDE.openWorkspace({ folderPath: join(host.home.folder, 'w') });
    await page.adoptFolder(join(host.home.folder, 'w'));
    return page;
  };
  const [one, other] = [await openOne(), await openOne()];
  /** What the engine tells the other windows. */
  const tell = () => {
    // Browsers send `storage` events to the other windows but not to the one that wrote. Here the
    // windows share one process, so the events are sent by hand, one for each key.
    for (const key of Object.keys(localStorage)) dispatchEvent(Object.assign(new Event('storage'), { key }));
  };
  const inOne = (await one.documents.openFileByPath(a))!;
  const inOther = (await other.documents.openFileByPath(a))!;
  one.toggleBreakpoint(inOne, 2);
  other.toggleBreakpoint((await other.documents.openFileByPath(b))!, 1);
  tell();
  expect([one, other].map(({ linesIn }) => [linesIn(a), linesIn(b)])).toEqual([
    [[2], [1]],
    [[2], [1]],
  ]);

  inOne.replace('new\na\nb\nc');
  tell();
  expect([one.linesIn(a), other.linesIn(a)]).toEqual([[3], [2]]);
  await one.saving.saveDocument(inOne);
  inOther.replace('new\na\nb\nc');
  tell();
  expect([one.linesIn(a), other.linesIn(a)]).toEqual([[3], [3]]);
  other.toggleBreakpoint(inOther, 3);
  tell();
  expect(one.linesIn(a)).toEqual([]);
});

test('debugs the file in the editor as it stands there; what it no longer has disappears', async () => {
  const page = await open({ 'a.py': 'old', 'b.py': '' });
  const { debug, documents, folder, adoptFolder, startDraft, createAudit, askedNow } = page;
  // The tab draws nothing. It is there so that the test can show and hide the debug panel, on
  // which depends what the agent is told.
  page.addPanelTab({ id: 'debug', label: 'Debug Console', order: 1, view: () => null });
  const file = (await documents.openFileByPath(join(folder, 'a.py')))!;
  // This text is only in the editor; on disk the file still says `old`. The stops and values below
  // can come only from the edited text.
  file.replace('x = 1\ny = input("Sure? ")\nprint(x, y)');
  // Collects the context for a question as a prompt would and returns it as JSON to search in. The
  // callbacks of `run` do nothing, since only what `ask` adds to the draft matters here.
  const toldToAgent = async (mode: 'agent' | 'debug' = 'agent') => {
    const { signal } = new AbortController();
    const run = {
      mode,
      images: [],
      wanted: [],
      recent: [],
      audit: createAudit(askedNow()),
      signal,
      note() {},
      noteStep() {},
      noteSent() {},
      offer() {},
    } as const;
    const draft = startDraft('why?', run);
    await draft.ask('debug session');
    return JSON.stringify(draft.context);
  };
  expect(await toldToAgent('debug')).toContain('"runtime":"python","target_path":"a.py"');
  await debug.startDebugging();
  // The profile in use follows from the file in front. Starting does not save it, so the list of
  // profiles remains empty.
  expect(debug.profile.now.value).toMatchObject({ runtime: 'python', targetPath: file.path });
  expect(debug.profile.all.value).toEqual([]);
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(1);
  // What runs stays what it is.
  debug.profile.edit({ runtime: 'node' });
  debug.addWatch(' x +\n1 ');
  await debug.act('over');
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(2);
  expect(debug.stop.value).toMatchObject({
    variables: [{ name: 'x', value: '1' }],
    watches: [{ name: 'x + 1', value: '2' }],
  });
  const held = '"name":"x","value":"1"';
  page.hidePanel();
  expect(await toldToAgent(), 'where it stands').toContain(held);
  await documents.openFileByPath(join(folder, 'b.py'));
  expect(await toldToAgent(), 'at another file').not.toContain(held);
  page.showPanel('debug');
  await debug.act('over');
  await expect.poll(() => debug.stop.value).toBeUndefined();
  // `\x7f` is the delete key and takes back the second `s`; `\r` is Enter. The program receives
  // `yes`, and the echo shows the corrected line too.
  debug.shown.output.type('yess\x7f\r');
  await expect.poll(() => debug.stop.value?.variables[1]).toEqual({ name: 'y', value: "'yes'" });
  await debug.act('cont');
  await expect.poll(() => debug.isActive.value).toBe(false);
  expect(debug.stop.value).toBeUndefined();
  expect(debug.shown.output.text()).toMatch(/Sure\? yes\n(?:.*\n)*1 yes\n\n\[debug exited: 0\]\n$/);

  expect(await toldToAgent()).toContain('1 yes');
  expect(await toldToAgent(), 'with the program itself').toContain('print(x, y)');
  page.hidePanel();
  // The program has ended by now, so its output is passed on only while the panel shows it, and
  // only in the project it belongs to.
  expect(await toldToAgent(), 'of what nobody looks at any more').not.toContain('1 yes');
  page.showPanel('debug');
  await adoptFolder('');
  expect(await toldToAgent(), 'of another project').not.toContain('1 yes');
});

const TEST =
  'import unittest\nclass Shop(unittest.TestCase):\n  def test_sum(self):\n    x = 1\n    self.fail(x)';
test.each([
  { name: 'shop.py', text: '# Shop\nsum = 1\nprint(sum)', at: 1, stops: 2 },
  { name: 'shop.cjs', text: '// Shop\nconst sum = 1;\nconsole.log(sum);', at: 1, stops: 2 },
  { name: 'shop.cjs', text: 'function sum() {\n  return 1;\n}\nconsole.log(sum());', at: 2, stops: 2 },
  { name: 'test_shop.py', text: TEST, at: 4, stops: 4 },
])('a program stops at its breakpoint: $text', async ({ name, text, at, stops }) => {
  const { debug, documents, breakpoints, folder } = await open({ [name]: text });
  breakpoints.toggleBreakpoint((await documents.openFileByPath(join(folder, name)))!, at);
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(stops);
});

test('a breakpoint in a module of another ending is waited for, too', async () => {
  const { debug, documents, breakpoints, folder } = await open({
    'shop.mjs': "import { total } from './price.cjs';\ntotal();",
    'price.cjs': '// Prices\nexports.total = () => {\n  return 5;\n};',
  });
  // price.cjs is loaded only when shop.mjs imports it, so the breakpoint is set before the
  // debugger knows the script. It has to take effect when the module arrives.
  breakpoints.toggleBreakpoint((await documents.openFileByPath(join(folder, 'price.cjs')))!, 3);
  await documents.openFileByPath(join(folder, 'shop.mjs'));
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value?.frames[0]).toMatchObject({ name: 'exports.total', line: 3 });
});

test('tests without a breakpoint run to their end in the debugger', async () => {
  const { debug, documents, folder } = await open({
    'test_shop.py':
      'import unittest\nclass TestShop(unittest.TestCase):\n    def test_sum(self): print("adding")',
  });
  await documents.openFileByPath(join(folder, 'test_shop.py'));
  await debug.startDebugging();
  await expect.poll(() => debug.shown.output.text()).toContain('[debug exited: 0]');
  // A single `adding` shows that the test ran once and not a second time outside the debugger. The
  // one open document shows that no file of the test runner was brought into view.
  expect(debug.shown.output.text().match(/adding/g)).toHaveLength(1);
  expect(documents.documents.value).toHaveLength(1);
});

test('F5 stops at a breakpoint in another file of the program, which is a part of the open folder', async () => {
  const page = await open({
    'shop/__init__.py': '',
    'shop/main.py': 'from shop.price import total\nprint(total(2))',
    'shop/price.py': 'def total(count):\n    return count * 5',
    'serve.py': 'import importlib\nimportlib.import_module("shop.price").total(1)',
    'shop/tests.py': 'import importlib\nimportlib.import_module("price").total(1)',
    'games/game.py': 'print("no debugger here")',
    'a.js': 'console.log("nor here")',
    'a.csv': '2;10',
    'a.md': '',
  });
  const { debug, documents, breakpoints, folder, run } = page;
  page.installDebug();
  // Opening a file also brings it to the front, and `debug-current-file` goes by the file in
  // front. The order of these calls therefore decides what is started.
  const openFile = async (name: string) => (await documents.openFileByPath(join(folder, name)))!;
  breakpoints.toggleBreakpoint(await openFile('shop/price.py'), 2);
  // That breakpoint is none of theirs, and in the debugger they would have no terminal.
  await openFile('a.js');
  await page.runCommand('debug-current-file');
  await expect.poll(() => run.output.text()).toMatch(/^nor here\n\n\[process exited: 0\]/m);
  await openFile('games/game.py');
  await page.runCommand('debug-current-file');
  await expect.poll(() => run.output.text()).toMatch(/^no debugger here\n\n\[process exited: 0\]/m);
  expect(debug.isActive.value).toBe(false);
  // The three reach price.py in different ways: by its full name from the folder, by its bare name
  // from beside it, and by a plain import that needs the open folder on the path. main.py comes
  // last because the steps below start the last program again; its output is 2 * 5 = 10.
  for (const name of ['serve.py', 'shop/tests.py', 'shop/main.py']) {
    await openFile(name);
    await page.runCommand('debug-current-file');
    await expect.poll(() => debug.stop.value?.frames[0]).toMatchObject({ name: 'total', line: 2 });
    await debug.act('cont');
    await expect.poll(() => debug.isActive.value).toBe(false);
  }
  expect(debug.shown.output.text()).toMatch(/^10\n/m);

  // Who has mended something where it stood means the program again.
  (await openFile('shop/price.py')).replace('def total(count):\n    return count * 6');
  // price.py is in front now, yet main.py is what starts. It prints 2 * 6 = 12, so the unsaved
  // edit is in force.
  await page.runCommand('debug-current-file');
  await expect.poll(() => debug.stop.value?.frames[0]).toMatchObject({ name: 'total', line: 2 });
  await debug.act('cont');
  await expect.poll(() => debug.shown.output.text()).toMatch(/^12\n/m);

  // Who looks at what it has written means it, too; a text is there to be read.
  await openFile('a.csv');
  await page.runCommand('debug-current-file');
  await expect.poll(() => debug.stop.value?.frames[0]).toMatchObject({ name: 'total', line: 2 });
  await debug.stopDebugging();
  // A Markdown file is the counterpart to the table above: with it in front, the command must not
  // start the last program.
  await openFile('a.md');
  await page.runCommand('debug-current-file');
  expect(debug.isActive.value).toBe(false);
});

test('F5 starts the program that somebody has chosen, whichever file is in front, and says so', async () => {
  const page = await open({
    'server.py': 'import cart\n',
    'cart.py': 'x = 1\n',
    'seed.py': 'print("seeded")\n',
  });
  const { debug, documents, folder, statusText } = page;
  page.installDebug();
  // Takes the status text before it stops the session, since stopping may write a message of its
  // own.
  const starts = async () => {
    await page.runCommand('debug-current-file');
    const says = statusText.value;
    await debug.stopDebugging();
    return says;
  };
  await documents.openFileByPath(join(folder, 'seed.py'));
  // No breakpoint is set and no profile chosen, so the command has nothing to do for seed.py.
  expect(page.canRun('debug-current-file')).toBe(false);
  // `edit` alone only changes the profile in use; `save` makes it a choice, which then goes before
  // the file in front. It belongs to the folder: it is gone without one and back once the folder
  // is adopted again.
  debug.profile.edit({ name: 'Shop', targetPath: join(folder, 'server.py') });
  debug.profile.save();
  expect(await starts()).toBe('Debugging server.py, as chosen under Debug, not seed.py');
  await page.adoptFolder('');
  expect(page.canRun('debug-current-file')).toBe(false);
  await page.adoptFolder(folder);
  expect(await starts()).toContain('server.py');

  // Without an argument, `select` drops the choice. What remains is that server.py ran last and
  // imports cart.py, so the message no longer says that it was chosen.
  debug.profile.select();
  const cart = (await documents.openFileByPath(join(folder, 'cart.py')))!;
  page.breakpoints.toggleBreakpoint(cart, 1);
  expect(await starts(), 'the last program, which it is a part of').toBe('Debugging server.py, not cart.py');
});

test('lines keep to the text of the program, whatever is typed while it runs', async () => {
  const { debug, documents, breakpoints, folder } = await open({
    'a.py': 'x = 1\nx = 2\nx = 3\nx = 4\nprint(x)',
  });
  const file = (await documents.openFileByPath(join(folder, 'a.py')))!;
  breakpoints.toggleBreakpoint(file, 2);
  breakpoints.toggleBreakpoint(file, 4);
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(2);
  file.replace('# new\n# and new\nx = 1\nx = 2\nx = 3\nx = 4\nprint(x)');
  expect(debug.lineNow(file.path, 2)).toBe(4);
  expect(breakpoints.linesIn(file.path)).toEqual([4, 6]);
  breakpoints.toggleBreakpoint(file, 1);
  await debug.act('cont');
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(4);
});

test('Ctrl+C ends a program that runs in the debugger, and not one that stands', async () => {
  const { debug, documents, folder } = await open({ 'a.py': 'input("Quit with CONTROL-C.")' });
  await documents.openFileByPath(join(folder, 'a.py'));
  debug.profile.edit({ runtime: 'python', targetPath: 'a.py' });
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value).toBeDefined();
  // `\x03` is what Ctrl+C sends. The program stands at its first line, so the key must do nothing,
  // and `cont` still gets as far as the prompt.
  debug.shown.output.type('\x03');
  await debug.act('cont');
  await expect.poll(() => debug.shown.output.text()).toContain('\nQuit');
  // Waits until the program runs again; sent any earlier, the second Ctrl+C would meet a standing
  // program and be ignored like the first.
  await expect.poll(() => debug.stop.value).toBeUndefined();
  debug.shown.output.type('\x03');
  await expect.poll(() => debug.shown.output.text()).toContain('[debug stopped by user]');
});

test('a password that the program asks for does not show in the console, which prompts take along', async () => {
  const { debug, documents, folder } = await open({
    'a.py': 'word = input("Password of the shop: ")\nname = input("Name: ")\nprint(len(word), name)',
  });
  await documents.openFileByPath(join(folder, 'a.py'));
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value).toBeDefined();
  await debug.act('cont');
  const said = () => debug.shown.output.text();
  await expect.poll(said).toMatch(/^Password of the shop:/m);
  // Typed in two parts, because hiding has to last until Enter and not just for one piece of
  // input. `old house` has 9 characters, so the `9 Ada` below shows that the program received it
  // whole. The name after it is echoed as usual.
  debug.shown.output.type('old');
  debug.shown.output.type(' house\r');
  await expect.poll(said).toMatch(/^Name:/m);
  debug.shown.output.type('Ada\r');
  await expect.poll(said).toContain('9 Ada');
  expect(said()).toContain('Name: Ada');
  expect(said()).not.toMatch(/old|house/);
});

test('what starts again is the program, whatever file of it the debugger has shown meanwhile', async () => {
  const { debug, documents, folder, statusText } = await open({
    'main.py': 'import part\n',
    'part.py': 'x = 1\n',
    'c.py': '',
    'index.html': '',
  });
  const target = () => debug.profile.now.value.targetPath;
  await documents.openFileByPath(join(folder, 'main.py'));
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value?.frames[0]?.line).toBe(1);
  // part.py comes into view during the session, as it would if the debugger had stepped into it.
  // It must not become the target, while c.py, opened after the end, does.
  await documents.openFileByPath(join(folder, 'part.py'));
  await debug.stopDebugging();
  expect(target()).toBe(join(folder, 'main.py'));
  await documents.openFileByPath(join(folder, 'c.py'));
  expect(target()).toBe(join(folder, 'c.py'));
  // No debugger takes it: what starts is the program last in view, and that is said.
  await documents.openFileByPath(join(folder, 'index.html'));
  await debug.startDebugging();
  expect(statusText.value).toBe('Debugging c.py, not index.html');
});

test('"Continue" starts a program anew that was changed while it waits for an answer', async () => {
  const { debug, documents, folder, findCommand, statusText } = await open({
    'a.py': 'input("Old? ")',
    'notes.txt': '',
  });
  const notes = (await documents.openFileByPath(join(folder, 'notes.txt')))!;
  const file = (await documents.openFileByPath(join(folder, 'a.py')))!;
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value).toBeDefined();
  // The first Continue leaves the stop at the start and runs to the prompt. From there on the
  // program waits for an answer, and Continue has nothing to resume.
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.shown.output.text()).toMatch(/^Old\?/m);
  await expect.poll(() => debug.stop.value).toBeUndefined();
  // A word in a note ends nothing.
  notes.replace('mine');
  // The note that was changed is no part of the program, so the session goes on and the status
  // only says how to end it.
  await findCommand('debug-continue')!.run();
  expect(statusText.value).toBe('a.py is still being debugged — Shift+F5 ends it');
  file.replace('input("New? ")');
  // Now the program's own text has changed, so Continue starts it anew. It stands at its first
  // line again and needs one more Continue to reach the new prompt.
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.stop.value).toBeDefined();
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.shown.output.text()).toMatch(/^New\?/m);
});

test('"Continue" starts a program anew that has failed', async () => {
  const { debug, documents, folder, findCommand } = await open({ 'a.py': 'print("begun")\nopen("missing")' });
  await documents.openFileByPath(join(folder, 'a.py'));
  await debug.startDebugging();
  await expect.poll(() => debug.stop.value).toBeDefined();
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.stop.value?.hasFailed).toBe(true);
  // The program stands where `open` has failed and cannot go on from there. With the file in
  // place, Continue begins again, which shows as a stop with `hasFailed` false, and the next one
  // runs to exit code 0.
  writeFileSync(join(folder, 'missing'), '');
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.stop.value?.hasFailed).toBe(false);
  await findCommand('debug-continue')!.run();
  await expect.poll(() => debug.isActive.value).toBe(false);
  expect(debug.shown.output.text()).toMatch(/exited: 0/);
});

test('who has gone on to another program means that, once the one before has failed in the debugger', async () => {
  const { debug, documents, folder, findCommand, run } = await open({
    'a.py': 'import part\npart.read()',
    'part.py': 'def read():\n    open("missing")',
    'b.py': 'print("b runs")',
    'c.sh': 'echo c runs',
  });
  // Brings the file to the front before it continues, for after a failure the file in front
  // decides which program is meant.
  const goOnIn = async (name: string) => {
    await documents.openFileByPath(join(folder, name));
    await findCommand('debug-continue')!.run();
  };
  // Looks at the innermost call. a.py means that the program stands at its start, part.py that it
  // has failed within `read`.
  const standsIn = (name: string) =>
    expect.poll(() => debug.stop.value?.frames[0]?.path).toBe(join(folder, name));
  await documents.openFileByPath(join(folder, 'a.py'));
  await debug.startDebugging();
  await standsIn('a.py');
  await goOnIn('a.py');
  await standsIn('part.py');
  // That is a part of the one that has failed.
  await goOnIn('part.py');
  await standsIn('a.py');
  await goOnIn('a.py');
  await standsIn('part.py');
  // b.py has nothing to do with the failed program and no breakpoint, so it runs in the ordinary
  // way and writes to the output of `run`, not to the debug console.
  await goOnIn('b.py');
  await expect.poll(() => run.output.text()).toContain('b runs');

  await documents.openFileByPath(join(folder, 'a.py'));
  await debug.startDebugging();
  await standsIn('a.py');
  await goOnIn('a.py');
  await standsIn('part.py');
  // The same for a shell script, from a fresh failure. The failed session must have ended as well,
  // not just been left behind.
  await goOnIn('c.sh');
  await expect.poll(() => run.output.text()).toContain('c runs');
  expect(debug.isActive.value).toBe(false);
});

test('debugs a program with the arguments that were typed to run it', async () => {
  const { debug, run, documents, folder } = await open({ 'a.py': '', 'b.py': '' });
  const args = () => debug.profile.now.value.args;
  await documents.openFileByPath(join(folder, 'a.py'));
  // The arguments are typed for running, not for debugging, and no session is started. The debug
  // profile has to take them over for a.py alone: b.py has none, and going back to a.py finds
  // `in.csv` again.
  run.config.edit({ args: 'in.csv' });
  expect(args()).toBe('in.csv');
  await documents.openFileByPath(join(folder, 'b.py'));
  expect(args()).toBe('');
  await documents.openFileByPath(join(folder, 'a.py'));
  expect(args()).toBe('in.csv');
});
