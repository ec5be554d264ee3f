/** Runs against the real host, with the page's own documents. */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';
import type { FileActionRecord } from '../actions.ts';
import type { PreviewedChange } from './preview.ts';

/** What the user answers in the review dialog. */
const answer = vi.hoisted(() => ({ decide: (_changes: readonly PreviewedChange[]): unknown => undefined }));
// Vitest lifts this call above the imports, so `answer` has to come from vi.hoisted to exist by
// then.
vi.mock('./review-dialog.tsx', () => ({
  // `decide` is looked up at each call, so a test can exchange the answer long after the page has
  // loaded the dialog.
  askWhatToApply: async (changes: readonly PreviewedChange[]) => answer.decide(changes),
}));

/**
 * Handed over as a function and not imported at the top, so that openWindow settles when the
 * page's modules load. The spreads put the exports of all six modules on one object, where a later
 * module would win over an earlier one with the same export name.
 */
const load = async () => ({
  ...(await import('./apply.ts')),
  ...(await import('./review.tsx')),
  ...(await import('./given.ts')),
  ...(await import('../../editor/page/documents.ts')),
  ...(await import('../../workspace/page/folder.ts')),
  ...(await import('../../status/page/status.ts')),
});

/**
 * All four are set anew before each test. startAgain also replaces `host` and `page` in the middle
 * of one, so helpers read them when called and must not keep a copy.
 */
let host: Host;
let page: Awaited<ReturnType<typeof load>> & Awaited<ReturnType<Host['openWindow']>>;
let home: string;
let folder: string;

/**
 * The host is told of the folder before the page adopts it. `folder` is not changed here: after a
 * test opens `other`, `at`, `read` and `write` still mean the folder `w`, and several tests count
 * on that.
 */
const openFolder = async (name: string) => {
  const folderPath = join(home, name);
  mkdirSync(folderPath, { recursive: true });
  await page.desktopIDE.setWorkspace({ folderPath });
  await page.adoptFolder(folderPath);
  return folderPath;
};

// The order matters: the home comes from the host, the window needs the host, and openFolder needs
// both the home and the page.
beforeEach(async () => {
  host = await openHost();
  home = host.home.folder;
  page = await host.openWindow(load);
  page.installUndo();
  folder = await openFolder('w');
});

const at = (path: string) => join(folder, path);
/**
 * Goes straight to the disk, past the page and the host, so after a tab is open this plays the
 * part of another program that changes the file.
 */
const write = (path: string, data: string | Uint8Array) => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), data);
};
/**
 * Undefined means that there is no file, which keeps a deleted file apart from an empty one.
 */
const read = (path: string) => (existsSync(at(path)) ? readFileSync(at(path), 'utf8') : undefined);

const OPTIONS = {
  gate: { mode: 'agent' },
  // Wrapped in a function because `page` is still undefined when OPTIONS is built; it is read only
  // once a test runs.
  write: (...change: Parameters<typeof page.applyActions>) => page.applyActions(...change),
} as const;
/**
 * Goes past the dialog: what is given here is written at once, and what would need a person's word
 * comes back in `notDone`.
 */
const apply = (...actions: FileActionRecord[]) => page.applyActions(actions);
const edit = (path: string, old_text: string, new_text: string) => ({
  type: 'apply_edit',
  path,
  edits: [{ old_text, new_text }],
});
/**
 * Despite its type this also serves to rewrite a file that exists; the dialog then calls it a full
 * rewrite.
 */
const create = (path: string, content: string) => ({ type: 'create_file', path, content });
const remove = (path: string) => ({ type: 'delete_file', path });

const open = async (path: string) => (await page.openFileByPath(at(path)))!;
/**
 * The target counts from the home, not from the open folder: `out` leads outside it, `w/run.sh`
 * back into it.
 */
const link = (path: string, target: string) => symlinkSync(join(home, target), at(path));
/**
 * Bytes that are not taken for text, needed for the refusal to write over them and for an undo
 * that has to bring back the very same ones.
 */
const PICTURE = new Uint8Array([137, 80, 78, 71, 0, 255]);
/** Every file below the temporary home, with its bytes. */
const snapshot = () =>
  readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .map((path) => [path, readFileSync(path, 'hex')]);

describe('a batch', () => {
  it('is taken back as a whole, each file to its first text', async () => {
    write('a.txt', 'one two');
    write('b.txt', 'b');
    const result = await apply(
      edit('a.txt', 'one', '1'),
      edit('a.txt', 'two', '2'),
      create('n/c.txt', 'c'),
      remove('b.txt'),
    );
    // Counted by file and not by action: both edits of `a.txt` make one change, so four actions
    // give 3.
    expect(result).toMatchObject({
      applied: 3,
      changedFiles: ['a.txt', 'n/c.txt', 'b.txt'].map((path) => ({ path: at(path) })),
    });
    expect([read('a.txt'), read('b.txt'), read('n/c.txt')]).toEqual(['1 2', undefined, 'c']);
    await page.undoLastApply();
    // The folder `n` was made for `c.txt` alone and has to go with it; an empty one left behind
    // would fail here.
    expect([read('a.txt'), read('b.txt'), existsSync(at('n'))]).toEqual(['one two', 'b', false]);
    expect(page.statusText.value).toMatch('Undid last AI apply (3 files): ');
    expect(page.canUndo(result.batch)).toBe(false);
  });

  // A rename arrives as two actions, a creation under the new name and a deletion of the old one,
  // tied together by `meta.renaming`.
  it('renames a file also to where its text stands already, and not where another one does', async () => {
    for (const name of ['a.txt', 'b.txt', 'c.txt']) write(name, name === 'c.txt' ? 'other' : 'one');
    const renaming = (from: string, to: string) => {
      const meta = { renaming: { from, to }, base: 'one' };
      return [
        { ...create(to, 'one'), meta: { ...meta, base: undefined, isNew: true } },
        { ...remove(from), meta },
      ];
    };
    // `c.txt` holds another text, so the creation cannot go ahead. The deletion must then stay
    // undone as well, or the text `one` would be gone from both places.
    expect(await apply(...renaming('a.txt', 'c.txt'))).toMatchObject({ applied: 0 });
    expect([read('a.txt'), read('c.txt')]).toEqual(['one', 'other']);
    // Here the target has the right text already. The creation has nothing to do, yet the deletion
    // still has to follow.
    await apply(...renaming('a.txt', 'b.txt'));
    expect([read('a.txt'), read('b.txt')]).toEqual([undefined, 'one']);
  });

  it('writes each file once, and deletes last: no server meets a file half changed, or an import of what has gone', async () => {
    write('main.js', 'old(one)');
    write('old.js', 'o');
    write('lib/a.js', 'a');
    const tab = await open('main.js');
    const written = vi.spyOn(tab, 'takeFromDisk');
    const steps = [
      remove('old.js'),
      edit('main.js', 'old', 'new'),
      create('new.js', 'n'),
      edit('main.js', 'one', '1'),
    ];
    const { changedFiles } = await apply(...steps, remove('lib'), create('lib', 'now a file'));
    // The tab may be told of its new text more than once, so the texts are put in a set: the
    // half-done `new(one)` must not be among them.
    expect(new Set(written.mock.calls.map(([{ text }]) => text))).toEqual(new Set(['new(1)']));
    // `old.js` was asked for first and comes last. `lib` is deleted and created in the same batch,
    // so it appears once, at the place of the files that are written.
    expect(changedFiles.map(({ path }) => path)).toEqual(['main.js', 'new.js', 'lib', 'old.js'].map(at));
    expect(read('lib')).toBe('now a file');
  });

  // `util.js` has a successor in `util.ts`, so it goes right after that is written and before
  // `main.js` loses the ending from its import. `spare.js` has none and waits until the end like
  // other deletions.
  it('deletes a file first that only gets another ending: who imports it without one would be led to the old one', async () => {
    for (const name of ['main.js', 'util.js', 'spare.js']) write(name, 'import "./util.js"');
    const steps = [remove('spare.js'), edit('main.js', '.js', ''), remove('util.js'), create('util.ts', 'u')];
    const { changedFiles } = await apply(...steps);
    expect(changedFiles.map(({ path }) => path)).toEqual(
      ['util.ts', 'util.js', 'main.js', 'spare.js'].map(at),
    );
  });

  it('starts from what is typed in a tab, and undo goes back to that', async () => {
    write('a.txt', 'saved');
    const tab = await open('a.txt');
    tab.replace('typed, not saved');
    await apply(edit('a.txt', 'typed', 'edited'));
    // The agent's edit quotes words that are only in the tab. Applying it saves the rest of the
    // typing too, hence the tab is no longer dirty.
    expect([read('a.txt'), tab.read(), tab.isDirty]).toEqual([
      'edited, not saved',
      'edited, not saved',
      false,
    ]);
    await page.undoLastApply();
    // Undo writes the typed text to the disk, not `saved`: the file goes back to what the edit
    // started from, even though that had not been saved before.
    expect([read('a.txt'), tab.read()]).toEqual(['typed, not saved', 'typed, not saved']);
  });

  it('takes in what is typed while it writes', async () => {
    write('a.txt', 'one two');
    const tab = await open('a.txt');
    // Types into the tab at the moment when the page asks the host to write, which is after the
    // new text was worked out from `one two`. Writing that text as it was would lose ` three`.
    page.onAsked((channel) => {
      if (channel !== 'ide:change-by-agent') return;
      // The listener takes itself off before it types, so that asking again for the same change
      // does not type again.
      page.onAsked(() => {});
      tab.replace('one two three');
    });
    await apply(edit('a.txt', 'one', '1'));
    expect([read('a.txt'), tab.read()]).toEqual(['1 two three', '1 two three']);
    await page.undoLastApply();
    expect(read('a.txt')).toBe('one two three');
  });

  // Each row prepares the disk, gives one action that cannot be carried out and names the reason.
  // `/./` accepts whatever message comes, as long as there is one.
  it.each<[string, () => void, FileActionRecord, RegExp]>([
    ['write over a picture', () => write('x', PICTURE), create('x', 'text'), /cannot be shown as text/],
    [
      'write through a link that leads out',
      () => link('x', 'out'),
      create('x', 't'),
      /outside active workspace/,
    ],
    ['write out of the folder', () => {}, create('/etc/x', 'text'), /./],
    ['edit what is not there', () => write('x', 'a'), edit('x', 'b', 'c'), /Could not find/],
    ['edit without a change', () => write('x', 'a'), edit('x', 'a', 'a'), /produced no file changes/],
    ['change no file at all', () => {}, create(' ', 'text'), /Invalid AI file path for create_file action/],
  ])('refuses to %s', async (_name, prepare, action, reason) => {
    write('real', 'real');
    writeFileSync(join(home, 'out'), 'outside');
    prepare();
    // Taken after `prepare`, so that the comparison shows just what the refused action did, in the
    // whole home and not only in the open folder.
    const before = snapshot();
    await expect(apply(action)).rejects.toThrow(reason);
    expect(snapshot()).toEqual(before);
    // A refusal must leave no batch behind, or the next undo would take that empty one instead of
    // the last real change.
    expect((await page.desktopIDE.getUndoableBatches()).batches).toEqual([]);
  });

  // Three texts are in play: the tab started from `saved`, holds `typed`, and the disk now says
  // `from elsewhere`. Writing the agent's would destroy one that exists nowhere else.
  it('keeps both texts when a file was changed under unsaved edits', async () => {
    write('a.txt', 'saved');
    const tab = await open('a.txt');
    tab.replace('typed');
    write('a.txt', 'from elsewhere');
    await expect(apply(create('a.txt', 'agent'))).rejects.toThrow(/another program has changed/);
    expect([read('a.txt'), tab.read()]).toEqual(['from elsewhere', 'typed']);
  });

  // Even when the call rejects, what was written up to then has to be on record, so that an undo
  // brings `a.txt` back to `a`.
  it('can be undone as far as it came when a later action has no path', async () => {
    write('a.txt', 'a');
    await expect(apply(create('a.txt', 'b'), remove(''))).rejects.toThrow(/Invalid AI file path/);
    await page.undoLastApply();
    expect(read('a.txt')).toBe('a');
  });

  // An action that fails alone rejects the call, as the table of refusals shows. Beside one that
  // works it is reported in `notDone` and the rest goes on. An empty text for a file that has one
  // is `needless` and does not empty it.
  it('names what failed beside what was done, and what it left alone', async () => {
    write('index.html', 'mine');
    const result = await apply(create('index.html', ''), edit('gone.txt', 'a', 'b'), create('b.txt', 'b'));
    expect(result.changedFiles.map(({ path }) => path)).toEqual([at('b.txt')]);
    expect(result.notDone).toMatchObject([
      { action: { path: 'index.html' }, how: 'needless' },
      { action: { path: 'gone.txt' }, how: 'failed', why: 'There is no such file.' },
    ]);
    expect(read('index.html')).toBe('mine');
  });

  // The mode of the gate comes before `applyInferred`: even with that set to true nothing is
  // written.
  it('changes nothing in a mode that does not', async () => {
    await page.reviewAndApply([create('a.txt', 'a')], {
      ...OPTIONS,
      gate: { mode: 'ask' },
      applyInferred: true,
    });
    expect(page.statusText.value).toMatch(/^Ask mode/);
    expect(read('a.txt')).toBeUndefined();
  });

  // The paths of the actions are relative, so `b.txt` would land in the newly opened folder if the
  // batch simply went on. The switch happens while the first write is being asked for.
  it('writes nothing into another folder that was opened meanwhile', async () => {
    const other = join(home, 'other');
    mkdirSync(other, { recursive: true });
    page.onAsked(async (channel) => {
      if (channel !== 'ide:change-by-agent') return;
      await openFolder('other');
    });
    await expect(apply(create('a.txt', 'a'), create('b.txt', 'b'))).rejects.toThrow();
    expect(readdirSync(other)).toEqual([]);
    // A caller can name the folder that its change was made for; with another one open the call
    // fails before it writes.
    await expect(page.applyActions([create('a.txt', 'a')], { folder })).rejects.toThrow(
      'The folder of this change is no longer open.',
    );
  });

  it('waits for the one before, so that both find the files as they are', async () => {
    write('a.txt', '0');
    // Neither call is awaited before the next begins. The second edit quotes `1`, which stands
    // there only after the first is written, and the undo comes third: 0, 1, 2, and back to 1.
    const steps = [edit('a.txt', '0', '1'), edit('a.txt', '1', '2')].map((action) => apply(action));
    await Promise.all([...steps, page.undoLastApply()]);
    expect(read('a.txt')).toBe('1');
  });
});

describe('an answer', () => {
  const TEXT = 'a = 1\n\ndef b():\n    c = 2\n    return c\n';
  // `replace` with a string changes the first place alone, which is enough because the quoted
  // lines stand once in TEXT.
  const whole = (from: string, to: string) => create('a.py', TEXT.replace(from, to));
  const change = (from: string, to: string) => edit('a.py', from, to);
  // One action with the edits of all in a single list, to set it against the same edits given as
  // separate actions.
  const both = (...changes: FileActionRecord[]) => ({
    ...changes[0]!,
    edits: changes.flatMap(({ edits = [] }) => edits),
  });
  const longer = whole('a = 1', 'a = 1\nd = 4\ne = 5');
  const first = {
    type: 'apply_edit',
    path: 'a.py',
    edits: [{ range: { start_line: 1, end_line: 1 }, new_text: 'x\ny' }],
  };

  it.each<[string, FileActionRecord[], string]>([
    ['a whole text and an edit that it has', [longer, change('a = 1', 'a = 1\nd = 4')], longer.content],
    ['an edit and a whole text that has it', [change('a = 1', 'a = 1\nd = 4'), longer], longer.content],
    ['an edit that fits nothing and a whole text', [change('z', 'y'), longer], longer.content],
    [
      'a whole text without a line, and its removal',
      [whole('a = 1\n', ''), change('a = 1\n', '')],
      '\ndef b',
    ],
    ['a whole text and one more edit', [longer, change('e = 5', 'e = 6')], 'd = 4\ne = 6\n'],
    [
      'an edit twice in one list',
      [both(change('c = 2', 'c = 3'), change('c = 2', 'c = 3'))],
      'c = 3\n    return c',
    ],
    ['a removal twice', [change('a = 1\n', ''), change('a = 1\n', '')], '\ndef b'],
    ['a line by its number twice', [both(first, first)], 'x\ny\ny\n'],
    [
      'one edit twice',
      [change('a = 1', 'a = 1\nd = 4'), change('a = 1', 'a = 1\nd = 4')],
      'a = 1\nd = 4\n\n',
    ],
    [
      'an edit that is there beside one that is not',
      [both(change('a = 7', 'a = 1'), change('c = 2', 'c = 3'))],
      'c = 3',
    ],
    [
      'an edit that changes nothing beside one',
      [both(change('a = 1', 'a = 1'), change('c = 2', 'c = 3'))],
      'c = 3',
    ],
    [
      'a line that stands there once more',
      [change('    c = 2', '    c = 2\n    return c')],
      'return c\n    return c',
    ],
  ])('with %s brings each change once', async (_name, actions, result) => {
    write('a.py', TEXT);
    // `root` ties what the agent gave to the texts it was made from and sorts out repeats. An
    // empty `notDone` means that a repeat is not reported as a failure either.
    expect(await apply(...(await new page.GivenTexts().root(actions)))).toMatchObject({ notDone: [] });
    expect(read('a.py')).toContain(result);
  });

  it('brings its edits also where a whole text of the file is refused', async () => {
    write('a.py', TEXT);
    // One line more than the 500 that a rewrite may have, so the whole text fails while the edit
    // beside it must not be lost.
    const tooLong = { type: 'write_full_file', path: 'a.py', content: 'x\n'.repeat(501) };
    const actions = await new page.GivenTexts().root([change('c = 2', 'c = 3'), tooLong]);
    expect(await apply(...actions)).toMatchObject({ applied: 1, notDone: [{ how: 'failed' }] });
    expect(read('a.py')).toContain('c = 3');
  });

  it('says again what was written before a command, with one edit more', async () => {
    write('a.py', TEXT);
    const given = new page.GivenTexts();
    const first = await given.root([change('a = 1', 'a = 1\nd = 4')]);
    await apply(...first);
    // Tells the record that these actions were carried out. The next answer repeats the first
    // edit, and without this it could be taken for a second `d = 4`.
    given.follow(first);
    await apply(...(await given.root([both(change('a = 1', 'a = 1\nd = 4'), change('c = 2', 'c = 3'))])));
    expect(read('a.py')).toBe(TEXT.replace('a = 1', 'a = 1\nd = 4').replace('c = 2', 'c = 3'));
  });

  it('brings no line again that another one has brought since', async () => {
    write('a.py', TEXT);
    const actions = await new page.GivenTexts().root([change('a = 1', 'a = 1\nd = 4')]);
    // The longer text comes in after `root` and holds `d = 4` already. The edit is then
    // `needless`: bringing it anyway would double the line.
    write('a.py', longer.content);
    await expect(apply(...actions)).resolves.toMatchObject({ applied: 0, notDone: [{ how: 'needless' }] });
    expect(read('a.py')).toBe(longer.content);
  });

  // The typed text often contains the new or old one as a mere part: `c = 20` is found within `c =
  // 200`, and `c = 2` within `c = 25`. Looking for a part of a line would take the edit for done,
  // or for fitting, and spoil what was typed.
  it.each<[string, string, string, string]>([
    ['a longer number', 'c = 2', 'c = 3', 'c = 25'],
    ['a number that begins like its own', 'c = 2', 'c = 20', 'c = 200'],
    ['more of the formula', 'c = 2', 'c = 120', 'c = 2 * 60'],
    ['another line, and the one below it elsewhere', '    c = 2\n    return c', '    return c', 'c = 4'],
  ])('waits for a word where one has typed %s since', async (_name, from, to, typed) => {
    write('a.py', TEXT);
    const actions = await new page.GivenTexts().root([change(from, to)]);
    // The added function ends in `    return c` as well, so finding that line somewhere in the
    // file proves nothing about the edit.
    const text = `${TEXT.replace('c = 2', typed)}\ndef d(c):\n    return c\n`;
    write('a.py', text);
    expect(await apply(...actions)).toMatchObject({ applied: 0, notDone: [{ how: 'doubted' }] });
    expect(read('a.py')).toBe(text);
  });

  // The line has gone from the top and stands at the end. A merge by position meets a deletion
  // there, but the quoted text still occurs once with the same surroundings, so the edit follows
  // it.
  it('changes lines that have moved since', async () => {
    write('a.py', TEXT);
    const actions = await new page.GivenTexts().root([change('a = 1', 'a = 2')]);
    write('a.py', `${TEXT.replace('a = 1\n', '')}a = 1\n`);
    await apply(...actions);
    expect(read('a.py')).toMatch(/return c\na = 2\n$/);
  });
});

/**
 * The host is killed and not closed, so that whatever an undo needs must be on the disk by then.
 * It starts again on the same home; the path in `folder` therefore stays right without being set.
 */
async function startAgain(): Promise<void> {
  host.kill();
  host = await openHost({ home: host.home });
  page = await host.openWindow(load);
  page.installUndo();
  await openFolder('w');
}

describe('an undo', () => {
  it('is there in each window, whichever has applied the changes', async () => {
    const other = await host.openWindow(load);
    other.installUndo();
    await other.adoptFolder(folder);
    const { batch } = await apply(create('new.txt', 'new'));
    // The news of a batch reaches the other window some time after the apply, hence the polling
    // here and below.
    await expect.poll(() => other.canUndo(batch)).toBe(true);
    await other.undoApply(batch);
    expect(read('new.txt')).toBeUndefined();
    await expect.poll(() => page.canUndo(batch)).toBe(false);
  });

  it('waits for the branch on which its changes stand', async () => {
    write('a', 'one');
    const { batch } = await apply(edit('a', 'one', 'two'));
    // Plays a switch to a branch without the change. There is nothing to take back, but the batch
    // must not be used up by the attempt: once `two` is back, the same undo works.
    write('a', 'one');
    await page.undoApply(batch);
    expect(page.statusText.value).toMatch('Nothing to undo');
    write('a', 'two');
    await page.undoApply(batch);
    expect(read('a')).toBe('one');
  });

  it('takes back an earlier change once somebody has taken the later ones back by hand', async () => {
    write('a', 'one');
    const first = await apply(edit('a', 'one', 'two'));
    const second = await apply(edit('a', 'two', 'three'));
    await apply(edit('a', 'three', 'four'));
    // Skips back over two batches by hand. The second then finds nothing of its own to undo, and
    // must not keep the first from leading from `two` to `one`.
    write('a', 'two');
    await page.undoApply(second.batch);
    await page.undoApply(first.batch);
    expect(read('a')).toBe('one');
  });

  // One file for each case: `a` is untouched, `b` was rewritten on the disk, `c` has unsaved
  // typing in its tab, and `d` was deleted. Only the first is safe to restore without losing what
  // a person did.
  it('keeps what was changed since, and counts only what it restored', async () => {
    for (const name of ['a', 'b', 'c', 'd']) write(name, name);
    const { batch } = await apply(...['a', 'b', 'c', 'd'].map((name) => create(name, 'agent')));
    write('b', 'mine');
    (await open('c')).replace('typed');
    rmSync(at('d'));
    expect(await page.undoLastApply()).toMatchObject({
      restored: [at('a')],
      kept: ['b', 'c', 'd'].map(at),
      refused: [],
    });
    // `read` looks at the disk, so `typed` for `c` shows that the typing was saved on the way and
    // not thrown away.
    expect(['a', 'b', 'c', 'd'].map(read)).toEqual(['a', 'mine', 'typed', undefined]);
    expect(page.statusText.value).toBe('Undid last AI apply (1 file): a; changed since and kept: b, c, d');
    // what was kept can be tried again, but stands in the way of nothing
    await page.undoLastApply();
    expect(page.statusText.value).toBe('Nothing to undo');
    // With the agent's text back in place, the part of the batch that was kept can be undone by
    // naming the batch.
    write('b', 'agent');
    expect(await page.undoApply(batch)).toMatchObject({ restored: [at('b')] });
    expect(read('b')).toBe('b');
  });

  it('takes its own lines alone out of a file that was changed since, also the next day', async () => {
    write('sub/a.txt', 'one\ntwo\nthree\n');
    const { batch } = await apply(edit('sub/a.txt', 'two', 'new\ntwo'));
    await startAgain();
    // another branch has none of them, and nothing is undone there
    write('sub/a.txt', 'one\ntwo\nthree\nfour\n');
    // The line `new` is not in this text, so there is nothing to take out. The file counts as kept
    // and the batch stays for later.
    expect(await page.undoLastApply()).toMatchObject({ restored: [], kept: [at('sub/a.txt')] });
    // The person has turned `two` into `2` right beside the line that the agent added. Undo takes
    // out `new` and leaves the `2`, which putting back the first text would have lost.
    write('sub/a.txt', 'one\nnew\n2\nthree\n');
    await page.undoApply(batch);
    expect(read('sub/a.txt')).toBe('one\n2\nthree\n');
  });

  it('leads back to the first text in whatever order turns are taken back', async () => {
    const first = '1\n2\n3\n4\n5\n';
    // Each text is one turn: the first drops 3, the second drops 2, the third puts 0 on top, the
    // fourth brings 2 back. The last undoes part of the second, which makes the order in which
    // they are taken back matter.
    const texts = ['1\n2\n4\n5\n', '1\n4\n5\n', '0\n1\n4\n5\n', '0\n1\n2\n4\n5\n'];
    for (const order of ['0123', '0321', '1032', '1203', '2103', '3012']) {
      write('a.txt', first);
      const open = new Set<string>();
      for (const text of texts) open.add((await apply(create('a.txt', text))).batch);
      // Turns an order such as `0321` into batches; a set keeps the order in which they were
      // added, so digit 0 is the first turn.
      const batches = [...order].map((at) => [...open][Number(at)]!);
      // What another one has gone on from says so, and is tried again after that.
      while (open.size) {
        const before = open.size;
        for (const batch of batches.filter((one) => open.has(one)))
          if (!(await page.undoApply(batch)).kept.length) open.delete(batch);
        // Each round has to free at least one batch. Otherwise those left would block one another,
        // and the loop would not end.
        expect(open.size).toBeLessThan(before);
      }
      expect(read('a.txt'), order).toBe(first);
    }
  });

  it('takes back what a later batch has left as it was', async () => {
    write('a.txt', 'mine');
    const { batch } = await apply(create('a.txt', 'agent'));
    // Deletes `a.txt` and creates it again with the same text, so for that file the batch changes
    // nothing. It must not count as a later change that stands before the undo of the first.
    await apply(remove('a.txt'), create('a.txt', 'agent'), create('b.txt', 'b'));
    expect(await page.undoApply(batch)).toMatchObject({ restored: [at('a.txt')], kept: [] });
    expect([read('a.txt'), read('b.txt')]).toEqual(['mine', 'b']);
  });

  it('takes back one file of several; the others stand until they are taken back themselves', async () => {
    for (const name of ['a', 'b', 'c']) write(name, name);
    const { batch } = await apply(...['a', 'b', 'c'].map((name) => create(name, 'agent')));
    // With a path, the undo takes that file out of the batch and leaves the batch standing, so the
    // later undo restores `a` and `c` and does not list `b` again.
    expect(await page.undoApply(batch, at('b'))).toMatchObject({ restored: [at('b')] });
    expect(['a', 'b', 'c'].map(read)).toEqual(['agent', 'b', 'agent']);
    expect(await page.undoLastApply()).toMatchObject({ restored: [at('a'), at('c')] });
    expect(['a', 'b', 'c'].map(read)).toEqual(['a', 'b', 'c']);
  });

  it('goes on working after further batches, another folder and a killed host', async () => {
    write('a.txt', 'mine');
    write('b.txt', 'b');
    const { batch } = await apply(create('a.txt', 'agent'));
    await apply(create('b.txt', 'agent'));
    await openFolder('other');
    // With another folder open, the batches of `w` must not be reached: the undo finds nothing,
    // and they wait until their folder is opened again.
    await page.undoLastApply();
    expect(page.statusText.value).toBe('Nothing to undo');

    await startAgain();
    await expect.poll(() => page.canUndo(batch)).toBe(true);
    await page.undoApply(batch);
    expect([read('a.txt'), read('b.txt')]).toEqual(['mine', 'agent']);
    // The earlier batch is already taken back by name, so the last one left is that of `b.txt`.
    await page.undoLastApply();
    expect(read('b.txt')).toBe('b');
  });

  it('brings back the file itself: its bytes, its mode, and a link as a link', async () => {
    // A byte order mark and a `\r\n` are both easily lost when a file is read as text and written
    // again.
    write('run.sh', '\uFEFF#!/bin/sh\r\n');
    chmodSync(at('run.sh'), 0o750);
    write('logo.png', PICTURE);
    link('latest', 'w/run.sh');
    write('docs/deep/c.txt', 'c');
    // `run.sh` is deleted and created in one batch, so undo has to bring back the first file, not
    // merely remove the new one. `docs` goes as a folder with a file two levels down.
    await apply(...['logo.png', 'latest', 'docs', 'run.sh'].map(remove), create('run.sh', 'agent\n'));
    expect(readdirSync(folder)).toEqual(['run.sh']);
    await page.undoLastApply();
    // The mask leaves the permission bits and drops those for the kind of file, so the mode can be
    // compared with 0o750.
    expect([read('run.sh'), statSync(at('run.sh')).mode & 0o777]).toEqual(['\uFEFF#!/bin/sh\r\n', 0o750]);
    expect(new Uint8Array(readFileSync(at('logo.png')))).toEqual(PICTURE);
    // lstat looks at the link itself; stat would follow it and report the file behind it.
    expect(lstatSync(at('latest')).isSymbolicLink()).toBe(true);
    expect(read('docs/deep/c.txt')).toBe('c');
  });

  it('follows what the person has renamed since', async () => {
    write('src/a.txt', 'mine');
    await apply(create('src/a.txt', 'agent'));
    // Renamed through the host, which thereby learns the new place. The undo must find `lib/a.txt`
    // and not make `src` again.
    await page.desktopIDE.renameEntry({ targetPath: at('src'), newName: 'lib' });
    await page.undoLastApply();
    expect(read('lib/a.txt')).toBe('mine');
  });
});

describe('a file that somebody deletes', () => {
  const deleteFile = (name: string) => page.desktopIDE.deleteEntry({ targetPath: at(name) });

  it('comes back as it was before the agent when its changes are undone', async () => {
    write('sub/a.txt', 'mine');
    write('b.txt', 'mine too');
    await apply(create('sub/a.txt', 'agent'), create('b.txt', 'agent'), create('new.txt', 'new'));
    // Deleted through the host, as a person does in the app, and `sub` as a whole folder. A file
    // removed behind its back is kept as deleted in the test of the four files above.
    for (const name of ['sub', 'new.txt']) await deleteFile(name);
    await page.undoLastApply();
    // `new.txt` did not exist before the agent, so its first state is that there is no file, and
    // undo leaves it gone.
    expect(['sub/a.txt', 'b.txt', 'new.txt'].map(read)).toEqual(['mine', 'mine too', undefined]);
  });
});

describe('a review', () => {
  const review = (...actions: FileActionRecord[]) =>
    page.reviewAndApply(actions, { ...OPTIONS, applyInferred: false });
  const seen = vi.fn();
  // Sets what the dialog answers and notes what it was shown, one entry for each change: its
  // problem, or its counts of lines. `all` takes everything, a set takes the changes with those
  // indexes, and undefined cancels.
  const decide = (decision: unknown) => {
    answer.decide = (changes) => {
      seen(changes.map(({ plus, minus, problem }) => problem || `+${plus} -${minus}`));
      return decision;
    };
  };
  // `seen` is shared by the tests of this block, so its calls are cleared; otherwise the counts
  // and arguments of one test would reach into the next.
  beforeEach(() => seen.mockClear());

  it('calls a file new only where there is none', async () => {
    write('a.txt', 'a');
    answer.decide = (changes) =>
      expect(changes.map(({ kind }) => kind)).toEqual(['Full rewrite', 'New file']);
    await review(create('a.txt', 'b'), create('b.txt', 'b'));
    // The expectation stands inside the answer. Without this line the test would pass even if the
    // dialog were never asked.
    expect.assertions(1);
  });

  it('names what goes with a folder, and a picture that goes', async () => {
    write('lib/one.js', 'one');
    write('lib/deep/two.js', 'two');
    write('logo.png', PICTURE);
    answer.decide = (changes) => {
      // Sorted because the order in which files are listed is not what counts here. The answer
      // returns nothing, which cancels, so the folder is still there afterwards.
      expect(changes.map(({ diff }) => diff.map(({ text }) => text).sort())).toEqual([
        ['lib/deep/two.js', 'lib/one.js'],
        ['logo.png'],
      ]);
    };
    await review(remove('lib'), remove('logo.png'));
    expect(read('lib/one.js')).toBe('one');
  });

  it('writes the chosen hunks alone, each where it belongs', async () => {
    write('a.txt', '1\n2\n3\n4\n');
    const line = (number: number, new_text: string) => ({
      range: { start_line: number, end_line: number },
      new_text,
    });
    // The second counts lines as the first leaves them.
    const edits = [line(1, 'one\nand a half'), line(4, 'three'), { old_text: 'nine', new_text: '9' }];
    decide(new Set([1]));
    await review({ type: 'apply_edit', path: 'a.txt', edits });
    expect(seen).toHaveBeenCalledWith(['+2 -1', '+1 -1', expect.stringMatching(/Could not find/)]);
    expect(read('a.txt')).toBe('1\n2\nthree\n4\n');
  });

  it('shows the changes of a file over the text of its tab', async () => {
    write('a.txt', 'saved');
    (await open('a.txt')).replace('typed');
    decide('all');
    await review(edit('a.txt', 'typed', 'edited'));
    // One line out and one in, counted against the typed text. The snippet is not in `saved`, so
    // looking at the disk would have shown a problem instead.
    expect(seen).toHaveBeenCalledWith(['+1 -1']);
    expect(read('a.txt')).toBe('edited');
  });

  it.each<[string, FileActionRecord[], string, number]>([
    [
      'shows all that was offered before it writes',
      [create('b', 'b'), create('a', 'x')],
      'Apply cancelled',
      1,
    ],
    [
      'has nothing to ask without changes',
      [],
      'There is nothing to apply: the agent has given no changes of files.',
      0,
    ],
  ])('%s', async (_name, actions, status, questions) => {
    write('a', 'mine');
    decide(undefined);
    await review(...actions);
    expect(page.statusText.value).toBe(status);
    // A cancelled dialog was asked once; with no changes at all it must not open.
    expect(seen).toHaveBeenCalledTimes(questions);
    expect(read('a')).toBe('mine');
  });
});

describe('what a person has written since the agent saw the file', () => {
  // The empty last entry gives TEXT a break at its end, which decides how lines typed behind it
  // join.
  const LINES = ['one', 'two', 'three', 'four', ''];
  const TEXT = LINES.join('\n');
  const line = (number: number, new_text: string) => ({
    type: 'apply_edit',
    path: 'a.txt',
    edits: [{ range: { start_line: number, end_line: number }, new_text }],
  });

  it.each<[string, FileActionRecord]>([
    ['a whole text', create('a.txt', TEXT.replace('three', '3'))],
    ['a snippet', edit('a.txt', 'three', '3')],
    ['a line by its number', line(3, '3')],
  ])('stays beside %s', async (_, action) => {
    // The actions are written with line feeds throughout, so the second round also checks that a
    // file with `\r\n` is compared and merged without its breaks counting as changes.
    for (const end of ['\n', '\r\n']) {
      const inFile = (text: string) => text.replaceAll('\n', end);
      write('a.txt', inFile(TEXT));
      const tab = await open('a.txt');
      const given = new page.GivenTexts();
      // Marks what the agent has seen, before the typing. Without this moment the typed lines
      // would count as known to the agent, and a whole text without them would read as a wish to
      // remove them.
      given.show(new Map());
      tab.replace(inFile(`typed\n${TEXT}and on`));
      const actions = await given.root([action]);
      await apply(...actions);
      expect([read('a.txt'), tab.read()]).toEqual(
        Array(2).fill(inFile(`typed\n${TEXT.replace('three', '3')}and on`)),
      );
      await page.undoLastApply();
      expect(tab.read()).toBe(inFile(`typed\n${TEXT}and on`));

      // the agent goes on from what it has written itself
      given.follow(actions);
      write('a.txt', inFile(`typed\n${TEXT.replace('three', '3')}and on`));
      // The agent's whole text lacks `typed` and `and on`, as it knows only its own last version.
      // `follow` has made that the base, so the difference is just `one` to `1`.
      await apply(...(await given.root([create('a.txt', TEXT.replace('three', '3').replace('one', '1'))])));
      expect(read('a.txt')).toBe(inFile(`typed\n1\ntwo\n3\nfour\nand on`));
      // Closes the tab so that the second round, which writes the file anew, does not meet one
      // that is still open.
      page.drop(tab);
    }
  });

  it('stays where the agent was shown half of it, or forgets the last break', async () => {
    // In the first case the agent saw the line while it read `a line` and gives that half back. In
    // the second it saw no such line and leaves out the final break.
    for (const [shown, agents] of [
      ['a line', `${TEXT.replace('one', '1')}a line`],
      ['', TEXT.replace('four\n', '4')],
    ] as const) {
      write('a.txt', TEXT);
      const given = new page.GivenTexts();
      const tab = await open('a.txt');
      tab.replace(`${TEXT}${shown}`);
      given.show(new Map([[at('a.txt'), tab.read()]]));
      tab.replace(`${TEXT}a line of mine\n`);
      expect(await apply(...(await given.root([create('a.txt', agents)])))).toMatchObject({ notDone: [] });
      // Takes the half line off the agent's text and puts the finished one behind it. It must
      // stand there once, on a line of its own, and not glued to `4` in the second case.
      expect(read('a.txt')).toBe(`${agents.replace(/\n?(?:a line)?$/, '')}\na line of mine\n`);
      page.drop(tab);
    }
  });

  it('stays when the change is undone, and keeps the change where both are on one line', async () => {
    write('a.txt', TEXT);
    const tab = await open('a.txt');
    await apply(line(3, '3'));
    tab.replace(`${tab.read()}typed since`);
    // The typed words stand below the changed line and do not touch it, so the line goes back to
    // `three` and they stay.
    expect(await page.undoLastApply()).toMatchObject({ restored: [at('a.txt')], kept: [] });
    expect([read('a.txt'), tab.read()]).toEqual(Array(2).fill(`${TEXT}typed since`));

    await apply(line(3, '3'));
    // Now both are on the same line. Undo could bring back `three` only by dropping ` is mine`, so
    // it leaves the file alone and reports it as kept.
    tab.replace(tab.read().replace('3', '3 is mine'));
    expect(await page.undoLastApply()).toMatchObject({ restored: [], kept: [at('a.txt')] });
    expect(tab.read()).toContain('3 is mine');
  });

  it('is taken out only by whoever has seen that', async () => {
    write('a.txt', TEXT);
    const tab = await open('a.txt');
    const given = new page.GivenTexts();
    given.show(new Map());
    tab.replace(TEXT.replace('three', 'three is mine'));
    const mine = tab.read();
    // The first action hits the line that was typed into, the second one does not, so one answer
    // holds both a doubted change and a plain one.
    const actions = await given.root([line(3, '3'), line(1, '1')]);
    expect((await apply(actions[0]!)).notDone).toMatchObject([{ how: 'doubted' }]);
    expect([read('a.txt'), tab.isDirty], 'what only waits saves nothing').toEqual([TEXT, true]);
    expect(await apply(...actions)).toMatchObject({
      applied: 1,
      notDone: [{ action: actions[0], how: 'doubted' }],
    });
    // The plain change goes in although its neighbour waits, and the person's `three is mine` is
    // still there.
    expect(tab.read()).toBe(mine.replace('one', '1'));
    expect((await apply(...(await given.root([remove('a.txt')])))).notDone).toMatchObject([
      { how: 'doubted' },
    ]);

    const options = { ...OPTIONS, applyInferred: false };
    answer.decide = (changes) => {
      expect(changes).toMatchObject([{ doubt: 'it would take out what was written since', minus: 1 }]);
      // The doubt was shown in the dialog, so `all` counts as consent and the typed words give way
      // to `3`.
      return 'all';
    };
    await page.reviewAndApply(actions.slice(0, 1), options);
    expect(tab.read()).toBe('1\ntwo\n3\nfour\n');
  });

  it('stays where the agent meant to make a file that somebody else has made meanwhile', async () => {
    const actions = await new page.GivenTexts().root([create('fresh.txt', 'first\n')]);
    write('fresh.txt', 'first, and more\n');
    // The agent's `first` would replace a longer line. In the step after this the file says
    // `first` without a break, so nothing would be lost, but the place is still taken and the
    // reason is the milder one.
    expect(await apply(...actions)).toMatchObject({ applied: 0, notDone: [{ how: 'doubted' }] });
    // Nothing of it would go.
    write('fresh.txt', 'first');
    expect((await apply(...actions)).notDone).toMatchObject([{ why: 'the same place has changed since' }]);
    // An empty file holds nothing of anybody, so the place counts as free and the text goes in.
    write('fresh.txt', '');
    expect(await apply(...actions)).toMatchObject({ applied: 1, notDone: [] });
  });

  it('stays in its file, which the agent changes under the name that it has by now', async () => {
    // Moves the file on the disk and then tells the open tabs, so that the tab follows its file.
    // Both steps are needed, as the typing that comes next has to reach the renamed one.
    const rename = (from: string, to: string) => {
      renameSync(at(from), at(to));
      page.repointOpenTabsAfterRename(at(from), at(to));
    };
    write('a.txt', TEXT);
    const tab = await open('a.txt');
    const given = new page.GivenTexts();
    given.show(new Map([[at('a.txt'), TEXT]]));
    rename('a.txt', 'b.txt');
    tab.replace(`${TEXT}typed`);
    const actions = await given.root([create('a.txt', TEXT.replace('one', '1'))]);
    rename('b.txt', 'sub.txt');
    // Takes the name that the file had in between. The action, made when it was called `b.txt`,
    // must go on to `sub.txt` and not change this one.
    write('b.txt', 'another');
    // Also where it has waited for a review since before the last start.
    const next = await host.openWindow(load);
    // This window was opened after both renames and has seen neither, yet it has to find the same
    // new name.
    await next.adoptFolder(folder);
    expect(actions.map(next.underNewName)).toMatchObject([{ path: 'sub.txt' }]);
    await apply(...actions.map(page.underNewName));
    expect(read('sub.txt')).toBe(`${TEXT.replace('one', '1')}typed`);
    expect([existsSync(at('a.txt')), read('b.txt')]).toEqual([false, 'another']);

    // who asks for a file of the old name later means that one
    const [later] = await new page.GivenTexts().root([create('a.txt', 'new')]);
    expect(later!.path).toBe('a.txt');
  });

  it('stays where a short text takes the place of a long one', async () => {
    // A million and a half characters on the disk against five in the tab. What was typed is
    // measured against the short text, since that is what the tab held when the agent saw it.
    write('a.txt', 'long '.repeat(300_000));
    const tab = await open('a.txt');
    tab.replace('short');
    const given = new page.GivenTexts();
    given.show(new Map());
    tab.replace('short, and typed on');
    const actions = await given.root([create('a.txt', 'shorter')]);
    expect(await apply(...actions)).toMatchObject({
      applied: 0,
      notDone: [{ action: actions[0], how: 'doubted' }],
    });
    expect(tab.read()).toBe('short, and typed on');
  });

  it('stays where it came while the review of a deletion stood, until that was looked at again', async () => {
    write('photos/a.png', PICTURE);
    write('notes.txt', TEXT);
    const actions = [remove('photos'), remove('notes.txt')];
    const review = () => page.reviewAndApply(actions, { ...OPTIONS, applyInferred: false });
    answer.decide = () => {
      // Both changes come while the dialog is open, so `all` was said to a list without them. The
      // apply has to look again and hold back: a folder with one more picture, and notes with one
      // more line.
      write('photos/b.png', PICTURE);
      write('notes.txt', `${TEXT}five\n`);
      return 'all';
    };
    expect(await review()).toMatchObject({ applied: 0, notDone: [{ how: 'doubted' }, { how: 'doubted' }] });
    expect([existsSync(at('photos/b.png')), read('notes.txt')]).toEqual([true, `${TEXT}five\n`]);
    answer.decide = () => 'all';
    // The second dialog was built from the files as they now are, and nothing came in between, so
    // the same answer deletes both.
    expect(await review()).toMatchObject({ applied: 2, notDone: [] });
  });

  it('stays in the review as well, also where another program has written it', async () => {
    write('a.txt', TEXT);
    const given = new page.GivenTexts();
    given.show(new Map([[at('a.txt'), TEXT]]));
    const actions = await given.root([create('a.txt', TEXT.replace('one', '1'))]);
    write('a.txt', `${TEXT}by a program\n`);
    answer.decide = (changes) => {
      // The program's line is at the end and the agent's at the top, so there is no doubt. Its
      // line is not counted either: the agent changes one line, and that is all the dialog shows.
      expect(changes).toMatchObject([{ doubt: '', plus: 1, minus: 1 }]);
      return 'all';
    };
    await page.reviewAndApply(actions, { ...OPTIONS, applyInferred: false });
    expect(read('a.txt')).toBe(`${TEXT.replace('one', '1')}by a program\n`);
  });
});
