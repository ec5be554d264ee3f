/*
 * Drives the document store, saving and closing through real calls, with the host bridge and the
 * question about unsaved text replaced by fakes over one shared `world` object. A test puts files
 * into `world.files`, opens them, types with `replace` and then compares the text, the dirty mark
 * and the rival with what the fake disk holds. Another program is played by writing to
 * `world.files` directly, which changes the hash that the next save is checked against. The store
 * lives on from test to test, so `beforeEach` first closes what is open and then sets up the disk
 * again. Where undo matters, `showInEditor` gives a document a model with steps.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { OpenDocument } from './document.ts';

/** The disk as the host would answer for it, and what the person at the window says. */
const world = vi.hoisted(() => ({
  files: new Map<string, string>(),
  links: new Map<string, string>(),
  pick: '',
  answer: 'cancel',
  asked: [] as string[],
  // Runs when a save has reached the host, before the disk is looked at or written. A test types
  // here, or holds the save back.
  beforeSaved: async () => {},
  // Holds back the reading of chosen paths, so that a test decides which of two files arrives
  // first.
  beforeRead: async (_path: string) => {},
}));

// Vitest moves `vi.mock` above the imports, so its factories can use only what `vi.hoisted` has
// made before them.
vi.mock('../../../bridge/page/bridge.ts', () => ({
  hasDesktop: true,
  desktopIDE: {
    onDevLogPush: () => {},
    onSaveAsked: () => {},
    async readFile(path: string) {
      await world.beforeRead(path);
      // A path without a link resolves to itself. The store hears the resolved path and can tell
      // that two spellings lead to one file.
      const resolvedPath = world.links.get(path) ?? path;
      const content = world.files.get(resolvedPath);
      if (content === undefined) return { ok: false, message: 'No such file', missing: true };
      // The hash is made from the content and the time stays 1, so only the hash tells that a file
      // has changed: 'a' gives "of a".
      return { ok: true, content, resolvedPath, mtimeMs: 1, hash: `of ${content}` };
    },
    async saveFile({ filePath, content, base }: { filePath: string; content: string; base?: string }) {
      await world.beforeSaved();
      const there = world.files.get(filePath);
      // Refuses a save that began from another content than the file has now. Without a `base`, or
      // when the file is gone, there is nothing to compare and the text is written.
      if (base !== undefined && there !== undefined && base !== `of ${there}`) {
        return { ok: false, message: 'Changed', changed: true };
      }
      // Fails without `changed`, so it counts as a plain failure and not as a text by somebody
      // else.
      if (filePath.startsWith('/locked')) return { ok: false, message: 'Locked' };
      world.files.set(filePath, content);
      return { ok: true, mtimeMs: 1, hash: `of ${content}` };
    },
    getUnsavedTexts: async () => ({ ok: true, drafts: {} }),
    // An empty `pick` stands for a person who cancels the dialog.
    pickSaveFile: async () =>
      world.pick ? { ok: true, filePath: world.pick } : { ok: false, message: 'Canceled' },
    setWorkspace: async ({ folderPath }: { folderPath: string }) => ({ ok: true, folderPath }),
  },
}));
vi.mock('../../dialogs/page/dialogs.tsx', () => ({
  askUnsaved: async (name: string) => {
    // Keeps the name behind every question, so that a test can also show that none was asked.
    world.asked.push(name);
    return world.answer;
  },
}));

/**
 * Three modules in one object, since the tests use them together. They are loaded at run time,
 * with the fakes already in place of the bridge and the dialogs.
 */
const store = {
  ...(await import('./documents.ts')),
  ...(await import('./saving.ts')),
  ...(await import('./closing.ts')),
};
const { autoSaveEnabled, installAutoSave } = await import('./auto-save.ts');
const { adoptFolder, folder } = await import('../../workspace/page/folder.ts');
const { statusText } = await import('../../status/page/status.ts');

const open = async (path: string) => (await store.openFileByPath(path)) as OpenDocument;
const names = () => store.documents.value.map((document) => document.name);

// The order counts: documents are closed with the answer 'discard' before the disk and the list of
// questions are new, so what this cleaning up asks does not show in the next test. The answer
// stays 'discard' until a test sets another. The folder and auto save are not reset here; tests
// that change them put them back themselves.
beforeEach(async () => {
  world.answer = 'discard';
  for (const document of store.documents.value) await store.closeDocument(document);
  Object.assign(world, {
    files: new Map(),
    links: new Map(),
    pick: '',
    asked: [],
    beforeSaved: async () => {},
    beforeRead: async () => {},
  });
  world.files.set('/w/a.txt', 'a');
  world.files.set('/w/b.txt', 'b');
  store.setSplitMode(false);
});

test('a file that takes long to read stays behind what was opened after it', async () => {
  const a = await open('/w/a.txt');
  // The executor of a promise runs at once, so `arrive` is set before anything calls it, though
  // the compiler cannot see that.
  let arrive!: () => void;
  const slow = new Promise<void>((resolve) => (arrive = resolve));
  world.beforeRead = (path) => (path === '/w/b.txt' ? slow : Promise.resolve());
  const late = open('/w/b.txt');
  // Turning to a.txt while b.txt is still being read is what keeps b.txt in the background when it
  // arrives.
  await open('/w/a.txt');
  arrive();
  await late;
  expect([names(), store.activeDocument.value]).toEqual([['a.txt', 'b.txt'], a]);
  // Nobody has turned to another one since.
  await open('/w/b.txt');
  expect(store.activeDocument.value?.name).toBe('b.txt');
});

test('what is typed while a save is on its way stays unsaved', async () => {
  const a = await open('/w/a.txt');
  a.replace('one');
  // The host already has 'one' when this types on. The save may mark only its own snapshot as
  // saved, so 'one two' has to stay dirty.
  world.beforeSaved = async () => a.replace('one two');
  expect(await store.saveFileByPath('/w/a.txt')).toBe(true);
  expect([world.files.get('/w/a.txt'), a.read(), a.isDirty]).toEqual(['one', 'one two', true]);
});

test('two saves of one document reach the disk in their order, and a key held down makes no more of them', async () => {
  const a = await open('/w/a.txt');
  a.replace('first');
  let saves = 0;
  world.beforeSaved = async () => {
    // Only the first save is slow. Were the second not made to wait for it, 'first' would land
    // last and replace 'second'.
    if (++saves === 1) await new Promise((resolve) => setTimeout(resolve, 20));
  };
  const first = store.saveFileByPath('/w/a.txt');
  await Promise.resolve();
  a.replace('second');
  const others = Array.from({ length: 30 }, () => store.saveFileByPath('/w/a.txt'));
  await Promise.all([first, ...others]);
  // Thirty-one calls make two writes: the one under way, and one more that serves all thirty
  // behind it.
  expect([world.files.get('/w/a.txt'), a.isDirty, saves]).toEqual(['second', false, 2]);
});

test('a save never replaces what another program wrote: the person chooses between both texts', async () => {
  const a = await open('/w/a.txt');
  a.replace('mine');
  // only its mark is new
  world.files.set('/w/a.txt', '\uFEFFa');
  // The hash differs, so the host would refuse the old base, yet the text without its mark is
  // still 'a'. That is no reason to ask.
  expect(await store.saveDocument(a)).toBe(true);

  // Both rounds begin with a refused save that leaves the file alone and keeps the other text as
  // `rival`. With 'mine' the next save writes 'mine again'; with 'theirs' the file stays as it
  // was, and that save succeeds too.
  for (const choice of ['mine', 'theirs'] as const) {
    a.replace(`${choice} again`);
    world.files.set('/w/a.txt', 'theirs');
    expect(await store.saveDocument(a)).toBe(false);
    expect([world.files.get('/w/a.txt'), a.isDirty, a.rival?.text]).toEqual(['theirs', true, 'theirs']);
    store.chooseText(a, choice);
    expect(a.rival).toBeUndefined();
    expect(await store.saveDocument(a)).toBe(true);
    expect(world.files.get('/w/a.txt')).toBe(choice === 'mine' ? 'mine again' : 'theirs');
  }
});

test('a merge that is called off leaves none of its marks in what is typed', async () => {
  const lines = 'if (a) {\n  b();\n}\n';
  world.files.set('/w/m.js', lines);
  const m = await open('/w/m.js');
  const typed = lines.replace('{\n', '{\n  typed();\n');
  m.replace(typed);
  // Writes the file as a merge with a conflict leaves it: both sides between marks, the second one
  // calling `name`.
  const merge = (name: string) =>
    world.files.set(
      '/w/m.js',
      lines.replace('  b();\n', `<<<<<<< HEAD\n  b();\n=======\n  ${name}();\n>>>>>>> c\n`),
    );
  for (const name of ['c', 'd']) {
    merge(name);
    expect(await store.saveDocument(m)).toBe(false);
    expect([m.read(), m.rival?.text]).toEqual([expect.stringContaining(name), world.files.get('/w/m.js')]);
  }
  // The merge is called off and the file is as it was at first. What came in with the marks has to
  // go out again, and only the typed line stays.
  world.files.set('/w/m.js', lines);
  expect(await store.saveDocument(m)).toBe(true);
  expect([world.files.get('/w/m.js'), m.read(), m.rival]).toEqual([typed, typed, undefined]);
});

test('what is typed and not saved comes back as it was from another branch, whatever reads otherwise there', async () => {
  // The typed line 'limit 77' replaces 'limit 12'. One branch lacks that line and another has
  // 'limit 40' there, so each save on the way is refused.
  const [own, other, third] = ['a\nlimit 12\nb\n', 'a\nb\n', 'a\nlimit 40\nb\n'] as const;
  world.files.set('/w/t.txt', own);
  const t = await open('/w/t.txt');
  t.replace('a\nlimit 77\nb\n');
  for (const branch of [other, third, other]) {
    world.files.set('/w/t.txt', branch);
    expect(await store.saveDocument(t)).toBe(false);
  }
  // Back at the text that the typing began from there is no conflict left: 'limit 77' stands
  // again, unsaved and without a rival.
  world.files.set('/w/t.txt', own);
  await store.showOthers(t);
  expect([t.read(), t.isDirty, t.rival]).toEqual(['a\nlimit 77\nb\n', true, undefined]);
});

test('what is typed on at another branch, and what changes there, brings none of its lines back', async () => {
  world.files.set('/w/t.txt', 'a\nlimit 12\nb\n');
  const t = await open('/w/t.txt');
  t.replace('a\nlimit 77\nb\n');
  world.files.set('/w/t.txt', 'a\nlimit 40\nb\nother\n');
  await store.saveDocument(t);
  // Typed while the other branch is on disk. This line has to survive the way back, while 'limit
  // 40', 'other' and 'another' belong to that branch and must not.
  t.replace(t.read().replace('a\n', 'mine\na\n'));
  world.files.set('/w/t.txt', 'a\nlimit 40\nb\nanother\n');
  await store.saveDocument(t);
  world.files.set('/w/t.txt', 'a\nlimit 12\nb\n');
  await store.showOthers(t);
  expect([t.read(), t.rival]).toEqual(['mine\na\nlimit 77\nb\n', undefined]);
});

test('a save keeps what another program wrote elsewhere in the file, and asks where it could stand in either order', async () => {
  world.files.set('/w/m.txt', 'a\nb\nc\n');
  const m = await open('/w/m.txt');
  m.replace('a\nb\nc typed\n');
  // They changed the first line and the person the third, so both fit together and the save needs
  // no question.
  world.files.set('/w/m.txt', 'A\nb\nc\n');
  expect(await store.saveDocument(m)).toBe(true);
  expect([m.read(), m.isDirty, world.files.get('/w/m.txt')]).toEqual([
    'A\nb\nc typed\n',
    false,
    'A\nb\nc typed\n',
  ]);
  m.replace(`${m.read()}more\n`);
  // Both added a line at the end, and either could come first. The text takes in both, theirs
  // before 'more', but is not written until the person has chosen.
  world.files.set('/w/m.txt', 'A\nb\nc typed\ntheirs\n');
  expect(await store.saveDocument(m)).toBe(false);
  expect([m.read(), m.rival?.text]).toEqual(['A\nb\nc typed\ntheirs\nmore\n', 'A\nb\nc typed\ntheirs\n']);
  store.chooseText(m, 'mine');
  expect(await store.saveDocument(m)).toBe(true);

  // Whoever keeps their text means the lines that both have changed.
  m.replace(m.read().replace('typed', 'mine'));
  world.files.set('/w/m.txt', 'new\nb\nc theirs\ntheirs\nmore\n');
  expect(await store.saveDocument(m)).toBe(false);
  store.chooseText(m, 'mine');
  expect(await store.saveDocument(m)).toBe(true);
  // Choosing 'mine' settles only the third line, which both had changed. The first line was
  // changed by them alone, so 'new' comes in all the same.
  expect(world.files.get('/w/m.txt')).toBe('new\nb\nc mine\ntheirs\nmore\n');
});

test('what another program wrote comes in once, however often one saves and whatever it writes later', async () => {
  world.files.set('/w/n.txt', 'a\nb\nc\nd\n');
  const n = await open('/w/n.txt');
  n.replace('a mine\nb\nc\nd mine\n');
  world.files.set('/w/n.txt', 'new\na\nb\nc\nd theirs\n');
  // Each refused save meets the same file again. Had the text not been joined against what was
  // already taken in, 'new' would stand there three times.
  for (const _ of [1, 2, 3]) expect(await store.saveDocument(n)).toBe(false);
  expect(n.read()).toBe('new\na mine\nb\nc\nd mine\n');
  store.chooseText(n, 'mine');
  // Only 'c later' is new since the choice. It comes in without another question, and 'd mine'
  // still stands against the 'd theirs' that was turned down.
  world.files.set('/w/n.txt', 'new\na\nb\nc later\nd theirs\n');
  expect(await store.saveDocument(n)).toBe(true);
  expect(world.files.get('/w/n.txt')).toBe('new\na mine\nb\nc later\nd mine\n');
});

/** Stands in for the editor's model: each text is a step, and undo goes back by one. */
function showInEditor(document: OpenDocument): { undo(): void } {
  // Counts up and is not set back by an undo, so a text typed after one gets a number above all
  // earlier ones. By that `edited` sees that redo is gone. The numbers start at 0, apart from the
  // negative ones of a plain text.
  let made = 0;
  const steps = [{ text: document.read(), version: made }];
  const now = () => steps.at(-1)!;
  // Taken over while the document is clean, the first step becomes the saved version, and undoing
  // back to it makes the document clean again.
  document.holdIn({
    read: () => now().text,
    get length() {
      return now().text.length;
    },
    get version() {
      return now().version;
    },
    replace(text) {
      steps.push({ text, version: ++made });
      // The model has to report each change itself. `OpenDocument.replace` then calls `edited` a
      // second time, which finds the same version and so no new step.
      document.edited([]);
    },
    endStep() {},
    dispose() {},
  });
  return {
    undo() {
      // Brings back the earlier text with its earlier number, by which the document knows where it
      // stands. The first step must stay, for without one there is no text to read.
      steps.pop();
      document.edited([]);
    },
  };
}

test('who undoes what they have typed takes nothing out that others have written', async () => {
  world.files.set('/w/m.txt', 'a\nb\nc\nd\n');
  const m = await open('/w/m.txt');
  const editor = showInEditor(m);
  const write = async (text: string, theirs = '') => {
    m.replace(text);
    if (theirs) world.files.set('/w/m.txt', theirs);
    expect(await store.saveDocument(m)).toBe(true);
    return m.read();
  };
  expect(await write('a\nb\nc\nd typed\n', 'A\nb\nc\nd\n')).toBe('A\nb\nc\nd typed\n');
  expect(await write('A\nb\nc\nd typed more\n', 'A\nB\nc\nd typed\n')).toBe('A\nB\nc\nd typed more\n');
  // Four steps lie behind: two typed and two joined from disk. Going back passes the versions
  // before each join, which marks both joins as taken out.
  for (let step = 0; step < 4; step++) editor.undo();
  expect(m.read()).toBe('a\nb\nc\nd\n');
  expect(await store.saveDocument(m)).toBe(true);
  // The person's typing stays undone, but 'A' and 'B' were written by others, so the save puts
  // them back before it writes.
  expect([m.read(), world.files.get('/w/m.txt')]).toEqual(['A\nB\nc\nd\n', 'A\nB\nc\nd\n']);
  // and once more
  editor.undo();
  expect(await write('a\nb\nc\nd again\n')).toBe('A\nB\nc\nd again\n');
});

test('who undoes what has come from disk hears of it', async () => {
  const a = await open('/w/a.txt');
  const editor = showInEditor(a);
  world.files.set('/w/a.txt', 'merged');
  await store.reloadOpenEditorsAfterAiDiskChange(['/w/a.txt']);
  expect([a.read(), a.isBeforeDisk]).toEqual(['merged', false]);
  editor.undo();
  // The saved version is now that of 'merged', so the earlier text 'a' counts as dirty, and redo
  // would lead to the text from disk.
  expect([a.read(), a.isBeforeDisk, a.isDirty]).toEqual(['a', true, true]);
  // Redo brings what they have written since.
  a.replace('a typed');
  editor.undo();
  expect([a.read(), a.isBeforeDisk]).toEqual(['a', false]);
  await store.saveAndTell(a);
  expect(statusText.value).toMatch('Saved without what something else had changed');
  // The first save has cleared that memory, so the warning comes once.
  await store.saveAndTell(a);
  expect(statusText.value).toBe('Saved');
});

test('what others have taken out again comes back neither with an undo nor with a save', async () => {
  world.files.set('/w/m.txt', 'a\nb\nc\nd\n');
  const m = await open('/w/m.txt');
  const editor = showInEditor(m);
  m.replace('a\nb\nc\nd typed\n');
  const switchTo = async (text: string) => {
    world.files.set('/w/m.txt', text);
    await store.showOthers(m);
    return m.read();
  };
  expect(await switchTo('A\nb\nc\nd\n')).toBe('A\nb\nc\nd typed\n');
  // Takes the joined 'A' out again. Since the file then goes back to 'a' as well, a save must not
  // treat 'A' as something of theirs that got lost.
  editor.undo();
  expect(await switchTo('a\nb\nc\nd\n')).toBe('a\nb\nc\nd typed\n');
  expect(await store.saveDocument(m)).toBe(true);
  expect(world.files.get('/w/m.txt')).toBe('a\nb\nc\nd typed\n');
});

test('typing back to the saved text makes a file clean again, also with a byte-order mark and mixed line ends', async () => {
  world.files.set('/w/m.txt', '\uFEFFone\r\ntwo\r\nthree\n');
  const m = await open('/w/m.txt');
  const text = m.read();
  // The mark is kept apart from the text, and the single '\n' at the end reads as '\r\n' like the
  // other line ends.
  expect([text, m.isDirty]).toEqual(['one\r\ntwo\r\nthree\r\n', false]);
  m.replace(`${text}x`);
  expect(m.isDirty).toBe(true);
  m.replace(text);
  // The version is another one than at opening, so the texts themselves are compared.
  expect(m.isDirty).toBe(false);
  m.replace('1\r\n');
  await store.saveFileByPath(m.path);
  expect(world.files.get('/w/m.txt')).toBe('\uFEFF1\r\n');
});

test('a file opened by another spelling shows in the tab it has, unsaved edits included', async () => {
  world.links.set('/link/a.txt', '/w/a.txt');
  const a = await open('/w/a.txt');
  a.replace('edited');
  // The same object comes back, not a second document over the same file; two of them could
  // overwrite each other's text.
  expect(await open('/link/a.txt')).toBe(a);
  expect([a.read(), a.isDirty, names()]).toEqual(['edited', true, ['a.txt']]);
});

test.runIf(process.platform === 'linux')('names that differ in letter case are two files', async () => {
  world.files.set('/w/A.txt', 'A');
  await open('/w/a.txt');
  await open('/w/A.txt');
  expect(names()).toEqual(['a.txt', 'A.txt']);
});

test('Save All writes a background document with its own text and stops at the first that fails', async () => {
  world.files.set('/locked/c.txt', 'c');
  // Left behind the next file, so Save All has to write it from its own document and not from the
  // one in front.
  (await open('/w/a.txt')).replace('a2');
  (await open('/w/b.txt')).replace('b2');
  expect(await store.saveAllOpenFiles()).toBe(true);
  expect([world.files.get('/w/a.txt'), world.files.get('/w/b.txt')]).toEqual(['a2', 'b2']);
  expect(statusText.value).toBe('Saved 2 files');
  (await open('/locked/c.txt')).replace('c2');
  expect(await store.saveAllOpenFiles()).toBe(false);
  // The message names the file and gives the host's own reason.
  expect(statusText.value).toBe('Save All stopped at c.txt. Locked');
});

test('closing waits for a save that is on its way, and for one that needs no question', async () => {
  const a = await open('/w/a.txt');
  a.replace('a2');
  // Not awaited, so that closing begins while the save is still on its way.
  void store.saveDocument(a);
  expect(await store.closeDocument(a)).toBe(true);

  const again = await open('/w/a.txt');
  again.replace('a3');
  void store.saveDocument(again);
  const closing = store.closeDocument(again);
  // Opening the file again while closing waits calls the closing off: it answers false and the tab
  // stays.
  await open('/w/a.txt');
  expect([await closing, names()], 'opened again meanwhile').toEqual([false, ['a.txt']]);

  installAutoSave();
  autoSaveEnabled.value = true;
  const b = await open('/w/b.txt');
  b.replace('b2');
  expect(await store.closeDocument(b)).toBe(true);
  // Switched off again, since `beforeEach` does not do it and later tests need their text to stay
  // unsaved.
  autoSaveEnabled.value = false;
  expect([world.files.get('/w/a.txt'), world.files.get('/w/b.txt')]).toEqual(['a3', 'b2']);
  expect(world.asked).toEqual([]);
});

test('an untitled document closed with Save is written where the user says, and its folder opens', async () => {
  expect(folder.value).toBe('');
  const draft = store.createUntitledFileTab();
  expect([draft.isDirty, draft.language]).toEqual([true, 'plaintext']);
  draft.replace('# Hello');
  Object.assign(world, { answer: 'save', pick: '' });
  // The person wants to save but cancels the choice of a file. Nothing is written, so the document
  // must not close.
  expect(await store.closeDocument(draft)).toBe(false);
  world.pick = '/new/hello.md';
  expect(await store.closeDocument(draft)).toBe(true);
  expect([world.files.get('/new/hello.md'), names(), folder.value]).toEqual(['# Hello', [], '/new']);
  // A new untitled document counts as dirty from the start, but an empty one closes without a
  // question. The two names in `asked` both come from the first draft.
  expect(await store.closeDocument(store.createUntitledFileTab()), 'nothing typed').toBe(true);
  expect(world.asked).toEqual(['Untitled-1', 'Untitled-1']);
  await adoptFolder('');
});

test('the current file is that of the half in which one works, until the split ends', async () => {
  await open('/w/a.txt');
  store.setSplitMode(true);
  store.workIn('secondary');
  await store.openFileByPath('/w/b.txt', store.focusedPane());
  const current = () => store.currentDocument.value?.name;
  // `activeDocument` stays that of the left half, while `currentDocument` follows the half in
  // which one works.
  expect([store.activeDocument.value?.name, current()]).toEqual(['a.txt', 'b.txt']);
  store.setSplitMode(false);
  expect(current()).toBe('a.txt');
});

test('in each folder the file comes back that was closed last there', async () => {
  world.files.set('/v/c.txt', 'c');
  for (const path of ['/w/a.txt', '/v/c.txt']) {
    // The first two characters are the folder: '/w/a.txt' gives '/w'.
    await adoptFolder(path.slice(0, 2));
    await store.closeDocument(await open(path));
  }
  for (const path of ['/w/a.txt', '/v/c.txt']) {
    await adoptFolder(path.slice(0, 2));
    // c.txt was closed last of all, yet in '/w' a.txt comes back, as each folder keeps its own
    // list.
    expect(store.takeClosed()).toBe(path);
  }
  await adoptFolder('');
});

test('closing the active tab leads back to the one before it', async () => {
  world.files.set('/w/c.txt', 'c');
  // Five openings make three tabs. By last use they stand c, b, a, and closing goes down that
  // order, whatever the order of the tabs.
  for (const path of ['/w/b.txt', '/w/c.txt', '/w/a.txt', '/w/b.txt', '/w/c.txt']) await open(path);
  await store.closeDocument(store.activeDocument.value!);
  expect(store.activeDocument.value?.name).toBe('b.txt');
  await store.closeDocument(store.activeDocument.value!);
  expect(store.activeDocument.value?.name).toBe('a.txt');
});

test('a dragged tab lands behind a tab on its right and before one on its left', async () => {
  world.files.set('/w/c.txt', 'c');
  const [a, , c] = [await open('/w/a.txt'), await open('/w/b.txt'), await open('/w/c.txt')];
  store.moveTab(a, c);
  expect(names()).toEqual(['b.txt', 'c.txt', 'a.txt']);
  store.moveTab(a, store.documents.value[0] as OpenDocument);
  expect(names()).toEqual(['a.txt', 'b.txt', 'c.txt']);
});

test('documents follow a renamed folder with their unsaved text, and a late save cannot bring the old file back', async () => {
  world.files.set('/w/src.bak', '');
  world.files.set('/w/src/x.txt', 'x');
  const x = await open('/w/src/x.txt');
  // Begins with the same letters as '/w/src' but does not lie in it, so the rename must leave its
  // path alone.
  const other = await open('/w/src.bak');
  x.replace('x edited');
  let saving: Promise<boolean> | undefined;
  await store.withoutSaving('/w/src', async () => {
    // Only started here and awaited after the rename. The pause gives a save that is not held back
    // time to reach the old path, and then 'x edited' would be missing in '/w/lib'.
    saving = store.saveDocument(x);
    await new Promise((resolve) => setTimeout(resolve, 5));
    world.files.delete('/w/src/x.txt');
    world.files.set('/w/lib/x.txt', 'x');
    store.repointOpenTabsAfterRename('/w/src', '/w/lib');
  });
  await saving;
  expect([x.path, other.path]).toEqual(['/w/lib/x.txt', '/w/src.bak']);
  expect([world.files.get('/w/lib/x.txt'), world.files.has('/w/src/x.txt')]).toEqual(['x edited', false]);
});

test('after a change on disk documents show the new text; one whose file has gone closes', async () => {
  const a = await open('/w/a.txt');
  await open('/w/b.txt');
  world.files.set('/w/a.txt', 'from the agent');
  world.files.delete('/w/b.txt');
  // The last path is neither open nor on disk, and must not disturb the others.
  await store.reloadOpenEditorsAfterAiDiskChange(['/w/a.txt', '/w/b.txt', '/w/none.txt']);
  expect([a.read(), a.isDirty, names()]).toEqual(['from the agent', false, ['a.txt']]);
});

test('the text of a file is that of its tab, else what is on disk', async () => {
  (await open('/w/a.txt')).replace('edited');
  // The second argument limits the length: four characters of the unsaved 'edited' give 'edit'.
  expect(await store.textOf('/w/a.txt', 4)).toBe('edit');
  expect(await store.textOf('/w/b.txt')).toBe('b');
  expect(await store.textOf('/w/none.txt')).toBeUndefined();
});
