/** What becomes of unsaved text, with the page's own documents and the real host. */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';

/**
 * Hoisted along with the mock below, whose factory runs before ordinary constants of this module
 * exist. With 'cancel' as the standing answer, mayClose() returns false at its first question, so
 * a test that expects a text to go has to say 'discard' itself.
 */
const asked = vi.hoisted(() => vi.fn(async () => 'cancel'));
vi.mock('../../dialogs/page/dialogs.tsx', () => ({ askUnsaved: asked, withdrawQuestions() {} }));

/**
 * Runs once for each window that is opened. The imports are dynamic because drafts.ts keeps its
 * state at module level, such as pageName and the set of unsent documents, and two windows in one
 * test must not share it.
 */
const load = async () => {
  const page = {
    ...(await import('./documents.ts')),
    ...(await import('./saving.ts')),
    ...(await import('./closing.ts')),
    ...(await import('./drafts.ts')),
    ...(await import('./auto-save.ts')),
    ...(await import('../../changes/page/apply.ts')),
    ...(await import('../../workspace/page/opening.ts')),
    ...(await import('../../workspace/page/folder.ts')),
    ...(await import('../../status/page/status.ts')),
  };
  // Comes after all imports: it hooks into the events of the other modules and at once starts to
  // hand over rescued texts and to take untitled ones.
  page.installDrafts();
  return page;
};

let host: Host;
let page: Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;
const at = (path: string) => join(host.home.folder, path);
const read = (path: string) => readFileSync(at(path), 'utf8');
/**
 * Awaiting this does not wait for the tabs. An effect on the folder starts takeUp() without anyone
 * awaiting it, so the tests poll for what should come back.
 */
const openFolder = (name: string) => page.desktopIDE.openWorkspace({ folderPath: at(name) });

/**
 * Replaces the whole text of a file and returns once syncDrafts() has settled, without waiting for
 * the timer. The file on disk keeps its old content, so what a test later reads from there shows
 * whether something was saved.
 */
async function type(path: string, text: string) {
  const document = (await page.openFileByPath(at(path)))!;
  document.replace(text);
  await page.syncDrafts();
  return document;
}

/** The tab of a file, once it is there; unasked. */
async function tabOf(path: string) {
  await expect.poll(() => page.documentAt(at(path))).toBeDefined();
  return page.documentAt(at(path))!;
}

/**
 * Stands for a crash and a new start. The old page does not go through mayClose(), which would
 * make the host forget its untitled drafts; the new host gets the same home, and the new page has
 * a new pageName and so has to take over what the old one left.
 */
async function startAnew(name: string) {
  host.kill();
  host = await openHost({ home: host.home });
  page = await host.openWindow(load);
  await openFolder(name);
}

beforeEach(async () => {
  host = await openHost({ files: { 'w/a.txt': 'one\ntwo\n', 'w/sub/b.txt': 'b', 'other/c.txt': 'c' } });
  page = await host.openWindow(load);
  await openFolder('w');
});

test('the agent works on what was typed before another folder was opened, and Undo brings that back', async () => {
  // Disk says 'one\ntwo\n' and the draft 'one\ntyped\n'. The second line of the results below
  // tells which of the two the edit was made on, and which one Undo restores.
  await type('w/a.txt', 'one\ntyped\n');
  await openFolder('other');
  // The drafts are filed before the tabs close, so an empty list means that the text now has to
  // come back from the host.
  await expect.poll(() => page.documents.value.length).toBe(0);
  await openFolder('w');
  const edit = { type: 'apply_edit', path: 'a.txt', edits: [{ old_text: 'one', new_text: '1' }] };
  await expect.poll(() => page.applyActions([edit]).then(() => read('w/a.txt'))).toBe('1\ntyped\n');
  await page.undoLastApply();
  expect(read('w/a.txt')).toBe('one\ntyped\n');
});

test('who comes back to a folder finds its tabs, and the one that showed', async () => {
  host.home.write('one/gone.txt', '');
  host.home.write('two/b.txt', '');
  await openFolder('one');
  for (const name of ['gone.txt', 'b.txt', 'a.txt']) {
    host.home.write(`one/${name}`, name);
    await page.openFileByPath(at(`one/${name}`));
  }
  const typed = await type('one/b.txt', 'typed');
  page.moveTab(typed, page.documentAt(at('one/gone.txt'))!);
  const names = () => page.documents.peek().map(({ name }) => name);
  page.setSplitMode(true);
  // The panes now differ, 'b.txt' in the first and 'a.txt' in the second, so that the return can
  // be checked for both.
  page.openTabInPane(page.documentAt(at('one/a.txt'))!, 'secondary');
  await openFolder('two');
  await expect.poll(names).toEqual([]);
  expect(page.isSplit.peek()).toBe(false);
  // Its tab was among those left behind, but without a file and without typed text there is
  // nothing to bring back.
  rmSync(at('one/gone.txt'));
  // too short a visit for all to come back
  await openFolder('one');
  // Leaves again while tabs may still be on their way. The list remembered for the folder must not
  // shrink to those that had already arrived.
  await openFolder('two');
  await page.folderSettled();
  await openFolder('one');
  await expect.poll(names).toEqual(['b.txt', 'a.txt']);
  await expect.poll(() => page.activeDocument.peek()?.name).toBe('b.txt');
  expect(page.documentAt(at('one/b.txt'))?.read()).toBe('typed');
  expect(page.splitDocument.peek()?.name).toBe('a.txt');
  expect(page.isSplit.peek()).toBe(true);

  // The next day, too, however the application has ended, with those of a second window; a further one begins without them.
  const other = await host.openWindow(load);
  await other.adoptFolder(at('one'));
  host.home.write('one/c.txt', 'c');
  await other.openFileByPath(at('one/c.txt'));
  // Neither window has closed in an orderly way, so the tabs must have been remembered while both
  // were open. The one new window gets those of both, the second window's 'c.txt' last and in
  // front.
  await startAnew('one');
  await expect.poll(names).toEqual(['b.txt', 'a.txt', 'c.txt']);
  await expect.poll(() => page.activeDocument.peek()?.name).toBe('c.txt');
  // The window before this one is still open and has taken the tabs, so this one finds none left.
  page = await host.openWindow(load);
  await openFolder('one');
  await page.folderSettled();
  expect(names()).toEqual([]);
});

test('who was in an untitled text finds a file on show, not tabs alone', async () => {
  for (const name of ['a.txt', 'sub/b.txt']) await page.openFileByPath(at(`w/${name}`));
  // Created last, so it is in front when the folder is left. It belongs to no folder and comes
  // along, which is why one document remains below.
  const untitled = page.createUntitledFileTab();
  await openFolder('other');
  await expect.poll(() => page.documents.value.length).toBe(1);
  // Without it nothing is in front on the return, and the file opened last, 'b.txt', has to step
  // forward although it was not the one that showed.
  page.drop(untitled);
  await openFolder('w');
  await expect.poll(() => page.activeDocument.peek()?.name).toBe('b.txt');
});

test('the file that showed is in front again, and untitled texts beside it keep their order', async () => {
  for (const text of ['first', 'second']) page.createUntitledFileTab().replace(text);
  await page.openFileByPath(at('w/a.txt'));
  await page.syncDrafts();
  const untitled = () => page.documents.peek().filter(({ isUntitled }) => isUntitled);
  const inFront = () => page.activeDocument.peek()?.name;
  await openFolder('other');
  // The files have closed and the untitled texts have stayed, so one of them is in front by
  // default. On the return the file may cover it, since nobody has gone on typing there.
  await expect.poll(inFront).toMatch(/^Untitled/);
  await openFolder('w');
  await expect.poll(inFront).toBe('a.txt');
  // Twice, because each new page files the untitled texts under its own name and drops the earlier
  // drafts. The second round shows that the order also survives this renaming.
  for (const _day of ['next', 'after']) {
    await startAnew('w');
    await expect.poll(inFront).toBe('a.txt');
    expect(untitled().map((text) => text.read())).toEqual(['first', 'second']);
    // The next round kills the host, so by then it must hold the texts under this page's name.
    await page.syncDrafts();
  }
});

test('whoever is asked about a text that would go has it in view', async () => {
  for (const text of ['notes', 'code']) page.createUntitledFileTab().replace(text);
  await page.openFileByPath(at('w/a.txt'));
  const inView: unknown[] = [];
  // Notes at the moment of each question which document is asked about and which one is in front;
  // the two must agree.
  asked.mockImplementation(async (...[name]: readonly unknown[]) => {
    inView.push([name, page.activeDocument.peek()?.name]);
    return 'discard';
  });
  // Agreeing to 'discard' closes no tab here, it just lets the window go. That is why 'Untitled-1'
  // can still be closed below and is asked about a second time.
  expect(await page.mayClose()).toBe(true);
  // The questions brought the untitled texts to the front one after the other; mayClose() then
  // shows again what was there before, as the next window begins with it.
  expect(page.activeDocument.peek()?.name).toBe('a.txt');
  await page.closeDocument(page.documents.peek()[0]!);
  // The mock is shared by all tests of the file, so its standing answer has to be put back.
  asked.mockReset().mockResolvedValue('cancel');
  const [notes, code] = ['Untitled-1', 'Untitled-2'];
  expect(inView).toEqual([notes, code, notes].map((name) => [name, name]));
});

test('the file that showed comes first, however long the others take', async () => {
  for (const name of ['b.txt', 'c.txt']) {
    host.home.write(`w/${name}`, name);
    await page.openFileByPath(at(`w/${name}`));
  }
  await openFolder('other');
  // subscribe() calls back at once with the current value, so the old document has to be gone
  // before the promise below is set up.
  await expect.poll(() => page.activeDocument.peek()).toBeUndefined();
  // Takes down the tabs at the very moment something is first in front. 'c.txt', which showed
  // last, must be alone then; 'b.txt' arrives later and still gets its old place before it.
  const first = new Promise((resolve) =>
    page.activeDocument.subscribe((shown) => shown && resolve(page.documents.peek().map(({ name }) => name))),
  );
  await openFolder('w');
  expect(await first).toEqual(['c.txt']);
  await expect.poll(() => page.documents.value.map(({ name }) => name)).toEqual(['b.txt', 'c.txt']);
});

test('a file that one opens at once stays in front of the one that showed before', async () => {
  // Five bytes two million times make ten million, so reading it takes a while, and the tab of
  // 'a.txt' has time to come back in between.
  host.home.write('w/large.txt', 'long\n'.repeat(2_000_000));
  await page.openFileByPath(at('w/a.txt'));
  await openFolder('other');
  await expect.poll(() => page.documents.value.length).toBe(0);
  await openFolder('w');
  await page.openFileByPath(at('w/large.txt'));
  await tabOf('w/a.txt');
  expect(page.activeDocument.peek()?.name).toBe('large.txt');
});

test('a tab behind the others has the text of its file, too, for the agent and for git', async () => {
  const { installFollowDisk } = await import('./follow-disk.ts');
  installFollowDisk();
  await page.openFileByPath(at('w/a.txt'));
  // Puts 'a.txt' behind, so that the change below reaches a tab that is not showing.
  await page.openFileByPath(at('w/sub/b.txt'));
  host.home.write('w/a.txt', 'from a formatter\n');
  await expect.poll(() => page.textOf(at('w/a.txt'))).toBe('from a formatter\n');
});

test('a file that a command has moved keeps its tab, and what is typed there', async () => {
  const { installFollowDisk } = await import('./follow-disk.ts');
  installFollowDisk();
  const document = await type('w/a.txt', 'one\ntyped\n');
  renameSync(at('w/a.txt'), at('w/sub/moved.txt'));
  // The same document object gets the new path; nothing is closed and opened again, so the typed
  // text needs no draft to survive.
  await expect.poll(() => document.path).toBe(at('w/sub/moved.txt'));
  // Into a new folder, and with its own.
  mkdirSync(at('w/new'));
  renameSync(at('w/sub/moved.txt'), at('w/new/a.txt'));
  await expect.poll(() => document.path).toBe(at('w/new/a.txt'));
  renameSync(at('w/new'), at('w/newer'));
  await expect.poll(() => document.path).toBe(at('w/newer/a.txt'));
  expect(await page.saveDocument(document)).toBe(true);
  expect(read('w/newer/a.txt')).toBe('one\ntyped\n');
  // Saving has followed the last path and has not created the file or the folder again under a
  // former name.
  expect([at('w/a.txt'), at('w/new')].some(existsSync)).toBe(false);
});

test('a file that a pull has renamed keeps its tab, and no copy that was there before takes it', async () => {
  const { installFollowDisk } = await import('./follow-disk.ts');
  const { refreshTree } = await import('../../workspace/page/tree.ts');
  // Has the very content 'a.txt' has on disk, so content alone would make it a candidate for the
  // lost tab. That it was there before the loss rules it out.
  host.home.write('w/sub/copy.txt', 'one\ntwo\n');
  installFollowDisk();
  const document = await type('w/a.txt', 'one\ntyped\n');
  // The copy has to be known before 'a.txt' goes, or it would look like a file that has just
  // arrived.
  await refreshTree();
  rmSync(at('w/a.txt'));
  // The loss must have been noticed before the new file is written, since a pull may delete first
  // and write later.
  await expect.poll(() => document.hasLostFile).toBe(true);
  host.home.write('w/sub/pulled.txt', 'one\ntwo\n');
  await expect.poll(() => document.path).toBe(at('w/sub/pulled.txt'));
  expect(await page.saveDocument(document)).toBe(true);
  expect([read('w/sub/pulled.txt'), read('w/sub/copy.txt')]).toEqual(['one\ntyped\n', 'one\ntwo\n']);
});

test('each window finds its own texts again when one comes back to a folder', async () => {
  const other = await host.openWindow(load);
  await other.adoptFolder(at('w'));
  await type('w/a.txt', 'typed here');
  (await other.openFileByPath(at('w/a.txt')))!.replace('typed there');
  (await other.openFileByPath(at('w/sub/b.txt')))!.replace('there alone');
  await other.syncDrafts();
  // One window changes the folder and the other goes along, so both lists become empty.
  await openFolder('other');
  await expect.poll(() => [page, other].flatMap(({ documents }) => documents.peek())).toEqual([]);
  await openFolder('w');
  const texts = ({ documents }: typeof page) =>
    documents.peek().map((document) => `${document.name}: ${document.read()}`);
  // The two drafts of 'a.txt' share a path and differ in the window name they were filed under.
  // That name stays with the page while it lives, so each asks for its own.
  await expect.poll(() => texts(page)).toEqual(['a.txt: typed here']);
  await expect.poll(() => texts(other)).toEqual(['a.txt: typed there', 'b.txt: there alone']);
});

test('another window’s unsaved text is the agent’s to read and saved before it is changed, and one writes on there', async () => {
  page.installAutoSave();
  const document = await type('w/a.txt', 'one\ntyped\n');
  const other = await host.openWindow(load);
  await other.adoptFolder(at('w'));
  // This window has no tab of the file, and the disk still says 'two' in the second line: the text
  // comes from the other window's draft.
  expect(await other.textOf(at('w/a.txt'))).toBe('one\ntyped\n');
  const edit = { type: 'apply_edit', path: 'a.txt', edits: [{ old_text: 'one', new_text: '1' }] };
  await other.applyActions([edit]);
  expect(read('w/a.txt')).toBe('1\ntyped\n');
  // This text still begins with 'one', while the file says '1' by now. Saving must join both: the
  // first line from the agent's edit, the second from what was typed, which gives '1\ntyped on\n'.
  document.replace('one\ntyped on\n');
  expect(await page.saveDocument(document)).toBe(true);
  expect(read('w/a.txt')).toBe('1\ntyped on\n');
});

// Seconds since 1970: 1000 lies in its first hour, 2 ** 31 in the year 2038. So the file looks far
// older or far newer than the draft, and just its content can tell that it has changed.
test.each([
  ['older', 1000],
  ['newer', 2 ** 31],
])(
  'a text whose file was changed meanwhile stands beside it, however %s the file says it is',
  async (_, time) => {
    await type('w/a.txt', 'typed');
    writeFileSync(at('w/a.txt'), 'theirs');
    // Has to follow the write, which sets the time itself.
    utimesSync(at('w/a.txt'), time, time);
    await startAnew('w');
    const document = await tabOf('w/a.txt');
    expect([document.read(), document.rival?.text]).toEqual(['typed', 'theirs']);
    const edit = { type: 'apply_edit', path: 'a.txt', edits: [{ old_text: 'typed', new_text: '1' }] };
    // While the two texts stand side by side the agent's edit is refused, and neither of them may
    // have changed afterwards.
    await expect(page.applyActions([edit])).rejects.toThrow(/another program has changed/);
    expect([document.read(), read('w/a.txt')]).toEqual(['typed', 'theirs']);
  },
);

test('an untouched file simply gets the newer text, whatever its time says', async () => {
  await type('w/a.txt', 'typed');
  // Just the time changes here; the content is still what the draft was based on, so there is no
  // rival.
  utimesSync(at('w/a.txt'), 2 ** 31, 2 ** 31);
  await startAnew('w');
  const document = await tabOf('w/a.txt');
  expect([document.read(), document.rival, document.isDirty]).toEqual(['typed', undefined, true]);
  expect(await page.saveDocument(document)).toBe(true);
});

test('a text that has lost its file comes back as deleted, from the larger folder too, and Save writes it again', async () => {
  // The draft is filed while the smaller folder is open and asked for from the one around it.
  await openFolder('w/sub');
  await type('w/sub/b.txt', 'typed');
  // Nothing follows the disk in this test, so the document does not learn of the new name and the
  // draft stays with the old one.
  renameSync(at('w/sub/b.txt'), at('w/sub/elsewhere.txt'));
  await startAnew('w');
  const document = await tabOf('w/sub/b.txt');
  expect([document.read(), document.hasLostFile]).toEqual(['typed', true]);
  await page.saveDocument(document);
  expect([read('w/sub/b.txt'), document.hasLostFile]).toEqual(['typed', false]);
});

test('a text that cannot be kept says so until it can, and its tab stays when the folder changes', async () => {
  const meta = join(host.home.userData, 'workspace-meta');
  // The first draft makes the host create the folder that is then put out of order.
  await type('w/a.txt', 'typed');
  const drafts = join(meta, readdirSync(meta)[0]!, 'drafts');
  rmSync(drafts, { recursive: true });
  // A plain file where the host expects a folder makes it fail to write drafts.
  writeFileSync(drafts, 'a file stands in the way');
  const document = await type('w/a.txt', 'typed on');
  expect(page.draftsProblem.value).not.toBe('');
  // With filed being false, the folder change closes files with keepUnsaved, so the one place that
  // still has the text, its tab, remains.
  await openFolder('other');
  await expect.poll(() => page.folder.value).toBe(at('other'));
  expect(page.documents.value).toContain(document);
  rmSync(drafts);
  // The failed attempt has put the document back among the unsent ones, so this sends it again
  // without waiting for the retry after three seconds.
  await page.syncDrafts();
  expect(page.draftsProblem.value).toBe('');
});

test('what is typed while a deletion is being asked about does not go before it was named', async () => {
  const document = (await page.openFileByPath(at('w/a.txt')))!;
  const named: (readonly string[])[] = [];
  // The first call is given no names, types into the file and agrees. As there is unsaved text
  // now, a second call must name 'a.txt'; it answers no, since two names lists are not fewer than
  // two, and the deletion does not run.
  const isMeant = async (unsaved: readonly string[]) => {
    named.push(unsaved);
    document.replace('typed');
    return named.length < 2;
  };
  const run = vi.fn(async () => true);
  expect(await page.deleteWithTexts(at('w'), isMeant, run)).toBe(false);
  expect([named, run.mock.calls, document.read()]).toEqual([[[], [at('w/a.txt')]], [], 'typed']);
});

test('what is typed and saved once a deletion was agreed to stays as unsaved text', async () => {
  const document = await type('w/a.txt', 'typed');
  const filePath = at('w/a.txt');
  const isMeant = async () => {
    // Slips in between the agreement and the deletion: when the page asks the host for unsaved
    // texts, the person types on and saves.
    page.onAsked((channel) => {
      if (channel !== 'ide:get-unsaved-texts') return;
      document.replace('typed on');
      void page.saveDocument(document);
    });
    return true;
  };
  // The real deletion on the host, so that the file is truly gone when the document is looked at.
  const run = async () => (await page.desktopIDE.deleteEntry({ targetPath: filePath })).ok;
  expect(await page.deleteWithTexts(filePath, isMeant, run)).toBe(true);
  expect([existsSync(filePath), document.hasLostFile, document.isDirty]).toEqual([false, true, true]);
  await page.syncDrafts();
  await startAnew('w');
  expect((await tabOf('w/a.txt')).read()).toBe('typed on');
});

test('a text stays whose file another window has written, and then deleted', async () => {
  const document = await type('w/a.txt', 'typed');
  const other = await host.openWindow(load);
  const filePath = at('w/a.txt');
  // Writes exactly what the draft says, which could make the draft look done with. Once the file
  // is deleted the text exists nowhere else on disk, so the draft has to be there.
  expect(await other.desktopIDE.saveFile({ filePath, content: 'typed' })).toMatchObject({ ok: true });
  expect(await other.desktopIDE.deleteEntry({ targetPath: filePath })).toMatchObject({ ok: true });
  const drafts = () => other.desktopIDE.getUnsavedTexts({ path: filePath });
  await expect.poll(drafts).toMatchObject({ drafts: { [filePath]: { value: 'typed' } } });
  expect(document.isDirty).toBe(true);
});

test('a text that is discarded once the host has gone does not come back', async () => {
  const [kept, gone] = [await type('w/a.txt', 'kept'), await type('w/sub/b.txt', 'gone')];
  // From here on discarding cannot reach the host. The page writes its rescue entry in page
  // storage anew from what is still unsaved, which drops the discarded text.
  host.kill();
  asked.mockResolvedValueOnce('discard');
  await page.closeDocument(gone);
  const stored = Object.values(localStorage).join();
  expect([stored.includes(kept.read()), stored.includes(gone.read())]).toEqual([true, false]);
});

test('Auto Save asks nothing: untitled texts stay drafts, and deleted files stay deleted', async () => {
  page.installAutoSave();
  const document = await type('w/a.txt', 'typed before');
  page.autoSaveEnabled.value = true;
  await expect.poll(() => read('w/a.txt')).toBe('typed before');
  document.replace('typed');
  await expect.poll(() => read('w/a.txt')).toBe('typed');
  rmSync(at('w/a.txt'));
  // Set by hand, as nothing follows the disk in this test.
  document.hasLostFile = true;
  document.replace('typed on');
  page.createUntitledFileTab().replace('an idea');
  // That nothing happens cannot be polled for, so Auto Save gets a full second. The status still
  // speaks of the new tab, which a message about saving would have replaced.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect([existsSync(at('w/a.txt')), page.statusText.value]).toEqual([false, 'Created Untitled-1']);
});

test.each([
  ['while it is open', async () => renameSync(at('w'), at('new'))],
  [
    'before somebody saves there',
    async () => {
      // The open document still has its path under 'w', which is gone: saving must report failure
      // and not create the old folder again.
      renameSync(at('w'), at('new'));
      expect(await page.saveAllOpenFiles()).toBe(false);
    },
  ],
  [
    'while nothing runs',
    async () => {
      host.kill();
      renameSync(at('w'), at('new'));
      host = await openHost({ home: host.home });
      page = await host.openWindow(load);
    },
  ],
])('unsaved text is offered again in a project folder that was renamed %s', async (_, rename) => {
  await type('w/a.txt', 'one\ntyped\n');
  // The two texts are typed with different folders open, and both have to be found when the
  // renamed outer one is opened.
  await openFolder('w/sub');
  await type('w/sub/b.txt', 'b and more');
  await rename();
  // The draft of 'b.txt' was based on 'b', so it must come back with this text as its rival, while
  // 'a.txt' comes back without one.
  writeFileSync(at('new/sub/b.txt'), 'another b');
  await openFolder('new');
  expect((await tabOf('new/a.txt')).read()).toBe('one\ntyped\n');
  expect(await tabOf('new/sub/b.txt')).toMatchObject({ rival: { text: 'another b' } });
  await page.saveAllOpenFiles();
  expect(read('new/a.txt')).toBe('one\ntyped\n');
  // Saving has gone to the new name; the old folder must not reappear beside it.
  expect(existsSync(at('w'))).toBe(false);
});

test('what is typed on without a host is offered again where the folder was renamed before the next one starts', async () => {
  const typed = [
    ['a.txt', 'one\ntyped\n'],
    ['sub/b.txt', 'b and more'],
  ] as const;
  for (const [name] of typed) await page.openFileByPath(at(`w/${name}`));
  host.kill();
  // The host is gone, so syncDrafts() puts these texts into page storage, together with the name
  // of the folder that was open.
  for (const [name, text] of typed) page.documentAt(at(`w/${name}`))!.replace(text);
  await page.syncDrafts();
  renameSync(at('w'), at('new'));
  writeFileSync(at('new/sub/b.txt'), 'another b');
  host = await openHost({ home: host.home });
  page = await host.openWindow(load);
  // An unrelated folder comes first on purpose: the rescued texts are handed to the host whichever
  // folder is open, and must still be found for 'new' afterwards.
  await openFolder('other');
  await openFolder('new');
  for (const [name, text] of typed) expect((await tabOf(`new/${name}`)).read()).toBe(text);
});

test('no tab comes back into a folder that was opened in place of its own', async () => {
  await type('w/a.txt', 'typed');
  // The window ends without closing, so its draft is free for the next one to take.
  page.kill();
  page = await host.openWindow(load);
  let reading = 0;
  const isRead = new Promise<void>((resolve) => {
    page.onAsked((channel) => {
      // The counter lets just the first read start the change of folder; for later ones it is
      // above zero and they return at once.
      if (channel !== 'ide:read-file' || reading++) return;
      // the person goes on to another folder while the file is read
      return openFolder('other')
        .then(() => page.folderSettled())
        .then(resolve);
    });
  });
  await openFolder('w');
  await isRead;
  await page.openFileByPath(at('other/c.txt'));
  expect(page.documents.value.map(({ path }) => path)).toEqual([at('other/c.txt')]);
  // The interrupted return must not have used up the draft: it is still there for the folder it
  // belongs to.
  await openFolder('w');
  expect((await tabOf('w/a.txt')).read()).toBe('typed');
});

test('another folder does not get it for an empty file of the same name, nor while the first one is there', async () => {
  writeFileSync(at('w/sub/b.txt'), '');
  await type('w/sub/b.txt', 'typed');
  await type('w/a.txt', 'typed');
  // Both files equal what the drafts were based on, 'one\ntwo\n' and an empty text, so they would
  // pass for the originals if content were all that counted.
  for (const [name, text] of Object.entries({ 'a.txt': 'one\ntwo\n', 'b.txt': '' }))
    writeFileSync(at(`other/${name}`), text);
  await openFolder('other');
  await page.openFileByPath(at('other/a.txt'));
  await page.syncDrafts();
  expect(page.documents.value.map(({ name, isDirty }) => [name, isDirty])).toEqual([['a.txt', false]]);
});

test('what is typed into a file of a linked folder comes back, also where the link has led elsewhere since', async () => {
  // The link is read from within 'w', so 'w/ext/c.txt' is the file 'other/c.txt'.
  symlinkSync('../other', at('w/ext'));
  await type('w/ext/c.txt', 'typed');
  await startAnew('w');
  const document = await tabOf('w/ext/c.txt');
  expect(document.read()).toBe('typed');
  expect(await page.saveDocument(document)).toBe(true);
  rmSync(at('w/ext'));
  // The same path now leads to 'w/sub/c.txt', a file the text was not written for.
  symlinkSync('sub', at('w/ext'));
  writeFileSync(at('w/sub/c.txt'), 'another');
  document.replace('typed on');
  await page.syncDrafts();
  await page.mayClose();
  await startAnew('w');
  // Looks for the text in whatever tab has it, since the path it comes back under is not what
  // matters here.
  await expect.poll(() => page.documents.value.map((each) => each.read())).toContain('typed on');
});

test('what is typed while another folder has taken the place of the open one comes back with it', async () => {
  const document = await type('w/a.txt', 'typed');
  renameSync(at('w'), at('before'));
  // The path of the open document now leads to a file in 'other'. Saving has to refuse, and the
  // text has to wait as a draft.
  symlinkSync('other', at('w'));
  document.replace('typed on');
  expect(await page.saveDocument(document)).toBe(false);
  await openFolder('other');
  await expect.poll(() => page.documents.value).toEqual([]);
  // Removes the link alone, not the folder it leads to, and makes room for the real one.
  rmSync(at('w'));
  renameSync(at('before'), at('w'));
  await openFolder('w');
  expect((await tabOf('w/a.txt')).read()).toBe('typed on');
});

// The first value is what already stands where the link leads, with '' for no file at all; the
// second is when one saves, in the same page or after a new start.
test.each([
  ['', 'at once'],
  ['mine\n', 'at once'],
  ['mine\n', 'the next day'],
])('a text goes nowhere else where a pull has put a link in its place, to "%s", %s', async (there, when) => {
  mkdirSync(at('w/shell'));
  writeFileSync(at('w/shell/.zshenv'), 'TEAM=you\nrun-this\n');
  if (there) writeFileSync(at('.zshenv'), there);
  let document = await type('w/shell/.zshenv', 'TEAM=ada\nrun-this\n');
  rmSync(at('w/shell'), { recursive: true });
  // From 'w' the link leads one folder up, so 'w/shell/.zshenv' now means the '.zshenv' beside
  // 'w', outside the open folder.
  symlinkSync('..', at('w/shell'));
  if (when === 'the next day') {
    await startAnew('w');
    document = await tabOf('w/shell/.zshenv');
    page.chooseText(document, 'mine');
  }
  expect(await page.saveDocument(document)).toBe(false);
  expect(document.problem).toContain(`It would go to ${at('.zshenv')}`);
  // A missing file counts as '', so this also shows that the refused save has not created one.
  expect(existsSync(at('.zshenv')) ? read('.zshenv') : '').toBe(there);
  if (when === 'the next day') return;
  // Whoever has opened a file through a link writes there.
  writeFileSync(at('.zshenv'), 'mine\n');
  asked.mockResolvedValueOnce('discard');
  await page.closeDocument(document);
  // The difference to before is that this document is opened when the link is already in place, so
  // its target is the one the person chose.
  expect(await page.saveDocument(await type('w/shell/.zshenv', 'more\n'))).toBe(true);
  expect(read('.zshenv')).toBe('more\n');
});

test('a tab that one closes while the others are still on their way stays closed', async () => {
  const names = ['a.txt', 'b.txt', 'c.txt', 'd.txt', 'e.txt', 'f.txt'];
  for (const name of names) {
    // About 300,000 bytes each, so that the tabs do not all arrive at the same time.
    host.home.write(`w/${name}`, `${name}\n`.repeat(50_000));
    await page.openFileByPath(at(`w/${name}`));
  }
  await startAnew('w');
  // 'f.txt' was opened last and so comes back first; it is closed as soon as it is there.
  page.drop(await tabOf('w/f.txt'));
  await expect.poll(() => page.documents.value.length).toBeGreaterThanOrEqual(5);
  await page.folderSettled();
  // A tab that wrongly returns could do so after the others, so the list is checked a little
  // later.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(page.documents.value.map(({ name }) => name)).toEqual(names.slice(0, 5));
});
