/*
 * Drives a host in this process through two windows and checks both what it answers and what then
 * lies on the disk. Requests go through `desktopIDE`; refusals come back as `ok: false` with a
 * message, while the guard's functions are called directly and throw. The open folder is one state
 * shared by both windows and the directly imported `openWorkspace`, so a test that switches it
 * must switch back before it goes on with `folder`. Before each test `home/w` is made and opened
 * again, and afterwards `home` is deleted.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join, posix, win32 } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { openHost } from '../../../../test/in-process.ts';
import { PICK } from '../../../shell/questions.ts';
import { openUserData } from '../../userdata/host/userdata.ts';
import type { FolderOpenedEvent, WorkspaceTreeNode } from '../channels.ts';

const host = await openHost();
/**
 * Opened on the same place as the host's, so that tests can read and write its stored files, such
 * as the recent folders, behind its back.
 */
const userData = openUserData(host.home.userData);
// The host's own: what is open is the same for both.
const { activeWorkspace, openWorkspace } = await import('./active.ts');
const { isNoName, leadsToServer, requireWorkspacePath } = await import('./guard.ts');
const loadPage = async () => ({ onQuestion: (await import('../../../bridge/page/bridge.ts')).onQuestion });
/**
 * `choose` answers through this window's `onQuestion`; the second window has no one to answer its
 * dialogs.
 */
const { desktopIDE, onQuestion } = await host.openWindow(loadPage);
const { desktopIDE: otherWindow } = await host.openWindow(loadPage);
/**
 * Windows count from 1 here: `desktopIDE` is 1, `otherWindow` is 2.
 */
const told: [window: number, FolderOpenedEvent][] = [];
for (const [at, window] of [desktopIDE, otherWindow].entries()) {
  window.onFolderOpened((event) => told.push([at + 1, event]));
}
/** What the person chooses in the next dialog; who is refused closes it. */
function choose(path: string): void {
  // There is one wish: the first question gets the path, and a repeated one finds the list empty
  // and gets undefined, which closes the dialog. Without that, a refused path would be offered
  // again and again.
  const wishes = [{ take: path }];
  onQuestion(PICK, ({ view }) => {
    problem = view.problem;
    return wishes.pop();
  });
}
/**
 * What the dialog said when it was last shown; after a refused choice that is the reason.
 */
let problem: string | undefined;

/**
 * Resolved, because the guard answers with links followed and the tests compare paths as plain
 * strings. It is a folder of its own within the host's, so that it can be deleted whole after each
 * test.
 */
const home = join(realpathSync(host.home.folder), 'home');
let folder: string;
const at = (path: string) => join(folder, path);
/**
 * Makes the folders on the way and returns the full path, so that a test can create a file and
 * name it in one step.
 */
const write = (path: string, data: string | Uint8Array = '') => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), data);
  return at(path);
};

beforeEach(async () => {
  folder = join(home, 'w');
  mkdirSync(folder, { recursive: true });
  // Lies beside the open folder, not in it: the target for whatever tries to leave.
  writeFileSync(join(home, 'outside.txt'), 'outside');
  await desktopIDE.openWorkspace({ folderPath: folder });
  // Opening the folder tells the windows, too; cleared last, the list holds just what the test
  // itself brings about.
  told.length = 0;
});
afterEach(() => {
  rmSync(home, { recursive: true });
});

describe('the path guard', () => {
  // `src/../secrets.txt` would end within the folder and is refused all the same: the `..` itself
  // counts, not where it leads. `/ETC` is taken for `/etc`, but `/etcetera` merely begins with the
  // same letters and falls under the general rule for paths outside.
  it.each([
    ['', 'Missing target path'],
    ['src/../secrets.txt', 'Path traversal is not allowed.'],
    ['..\\x', 'Path traversal is not allowed.'],
    ['/etc/hosts', 'Access to system paths is blocked.'],
    ['/ETC', 'Access to system paths is blocked.'],
    ['/etcetera', 'Path outside active workspace'],
    [`${tmpdir()}/other`, 'Path outside active workspace'],
  ])('refuses %j', (path, message) => {
    expect(() => requireWorkspacePath(path)).toThrow(message);
  });

  it('takes names with dots for names, and tells a sibling from the folder', () => {
    expect(requireWorkspacePath(at('..hidden'))).toBe(at('..hidden'));
    expect(requireWorkspacePath(at('a..b'))).toBe(at('a..b'));
    // `w-2` begins with the letters of `w`, so comparing the beginnings of the two paths without a
    // separator would let it in.
    expect(() => requireWorkspacePath(`${folder}-2/a`)).toThrow('Path outside active workspace');
    expect(() => requireWorkspacePath(folder, { allowRoot: false })).toThrow(
      'Operation not allowed at workspace root',
    );
  });

  it('accepts new files in a folder that is reached through a link, and in the root of a disk', () => {
    symlinkSync(folder, join(home, 'link'));
    openWorkspace(join(home, 'link'));
    // `new.txt` does not exist yet, so it cannot be resolved itself; the folder above it is, and
    // the answer names the real place instead of the link.
    expect(requireWorkspacePath(join(home, 'link', 'new.txt'))).toBe(at('new.txt'));
    // The root already ends with its separator. Adding another would give `//`, with which no path
    // below it begins.
    openWorkspace('/');
    expect(requireWorkspacePath(at('a'))).toBe(at('a'));
  });

  it('lets a person follow a link out of the folder, but not the agent', () => {
    // The link leads to the folder above the open one, so `out/outside.txt` is a path within `w`
    // by its name and outside it by its place.
    symlinkSync(home, at('out'));
    // Its target does not exist, yet writing through the link would create it outside. That a path
    // cannot be resolved must therefore not count as harmless.
    symlinkSync(join(home, 'not-yet.txt'), at('dangling'));
    write('inside.txt');
    symlinkSync(at('inside.txt'), at('in'));
    expect(requireWorkspacePath(at('out/outside.txt'))).toBe(join(home, 'outside.txt'));
    // Two of these are not there yet: what counts is where the nearest existing folder above them
    // really lies.
    for (const path of ['out/outside.txt', 'out/new.txt', 'out/new/deep.txt', 'dangling']) {
      expect(() => requireWorkspacePath(at(path), { byAgent: true }), path).toThrow('Path outside');
    }
    // A link that stays within the folder is open to the agent, and the answer is its target.
    expect(requireWorkspacePath(at('in'), { byAgent: true })).toBe(at('inside.txt'));
    expect(requireWorkspacePath(at('new/deep.txt'), { byAgent: true })).toBe(at('new/deep.txt'));
  });

  it("keeps the agent from git's own data, however a path leads there", () => {
    // Git directories are also known by what they hold, whatever their name. `bare` has HEAD,
    // objects and refs; `linked` has HEAD and a `commondir`, as that of a further working tree;
    // `half` lacks one piece and is not one yet.
    for (const name of ['HEAD', 'objects/x', 'refs/x', 'config']) write(`bare/${name}`);
    for (const name of ['HEAD', 'objects/x']) write(`half/${name}`);
    for (const name of ['HEAD', 'commondir']) write(`linked/${name}`);
    write('Head/index.js');
    // A file named `.git` makes `bare/main` a working tree, so its sources stay open to the agent
    // although the folder around it is a git directory.
    write('bare/main/.git');
    write('vendor/.git/config');
    symlinkSync(at('vendor/.git'), at('innocent'));
    // Several spellings reach the same folder on some systems: Windows has short names like
    // `git~1` and drops blanks and dots at the end of a name, and the Mac's older file system
    // ignores the invisible U+200C. In `half`, writing `refs` or `commondir` would supply the
    // missing piece and turn it into a git directory.
    for (const path of [
      ...['.git', '.git/config', 'vendor/.git/config', 'new/.git/hooks/x', '.GIT/config', 'git~1/config'],
      ...['.git /config', '.git./config', '.g\u200cit/config', '.git\\config'],
      ...['innocent/config', 'HEAD', 'new/head', 'bare/config', 'bare/hooks/pre-commit', 'linked/config'],
      ...['half/refs/heads/x', 'half/commondir'],
    ]) {
      expect(() => requireWorkspacePath(at(path), { byAgent: true }), path).toThrow("git's own data");
      // The ban holds for the agent alone; a person may open every one of these.
      expect(requireWorkspacePath(at(path)), path).toBeTruthy();
    }
    // Near misses that must stay open: names that merely begin like git's, `Head` as a folder
    // instead of a file, and `half/config`, which does not complete `half`.
    for (const path of [
      '.gitignore',
      '.github/ci.yml',
      'half/config',
      'objects/x',
      'Head/x.js',
      'HEAD.md',
      'bare/main/a.js',
    ]) {
      expect(requireWorkspacePath(at(path), { byAgent: true })).toBe(at(path));
    }
  });
});

describe('reading and saving', () => {
  // The page sends back what it was given, so a mark or line end lost in reading would be lost in
  // the file at the next save.
  it('gives back exactly what is in a text file, a byte order mark included', async () => {
    const path = write('a.txt', '\ufeffcafé\r\n');
    expect(await desktopIDE.readFile(path)).toMatchObject({
      ok: true,
      content: '\ufeffcafé\r\n',
      resolvedPath: path,
      mtimeMs: statSync(path).mtimeMs,
    });
  });

  it('keeps an old text in its letters, and says which letter these do not have', async () => {
    const bytes = Uint8Array.from({ length: 224 }, (_, at) => at + 32);
    const path = write('pump.c', Buffer.concat([bytes, Buffer.from('\r\n')]));
    const { content, hash } = await desktopIDE.readFile(path);
    expect(content).toMatch(/~\x7f€.*äåæ/);
    const save = (content: string) => desktopIDE.saveFile({ filePath: path, content, base: hash });
    // A refused save leaves the file as it was, so the same `base` still holds for the saves after
    // it.
    const refused = await save(`${content}x ≥ 1`);
    expect(refused.message).toMatch(/cannot hold "≥" in line 2/);
    expect((await save(`${content}10\u202f%`)).message).toMatch(
      /cannot hold the invisible sign U\+202F in line 2/,
    );
    const saved = await save(`${content}ß`);
    // The new letter is the single byte df, as the older encoding has it, and the bytes before it
    // are untouched.
    expect(readFileSync(path)).toEqual(Buffer.concat([bytes, Buffer.from('\r\n\xdf', 'latin1')]));
    // The hash is that of the bytes on the disk, not of the text in UTF-8; otherwise the next save
    // would take its own work for a foreign change.
    expect(await desktopIDE.readFile(path)).toMatchObject({ hash: saved.hash });
    // Emptied, it no longer shows which letters these were: undone and saved, it is as before.
    for (const content of ['', 'ß']) await desktopIDE.saveFile({ filePath: path, content });
    // In UTF-8 the letter would be the two bytes c3 9f.
    expect(readFileSync(path, 'latin1')).toBe('\xdf');
  });

  it('keeps the line ends within the cells of a table', async () => {
    // The rows end in `\r\n`, but the line break within the quoted cell is a lone `\n`.
    const path = write('notes.csv', '1;"a\nb"\r\n2;c\r\n');
    const { hash } = await desktopIDE.readFile(path);
    const save = (content: string, base?: string) => desktopIDE.saveFile({ filePath: path, content, base });
    // The page sends `\r\n` throughout; the save finds the cell in the file as it stands and gives
    // it back its `\n`, though another row has changed.
    const saved = await save('1;"a\r\nb"\r\n2;cc\r\n', hash);
    expect(readFileSync(path, 'utf8')).toBe('1;"a\nb"\r\n2;cc\r\n');
    // Works only if the first save answered with the hash of what it wrote, and not of the text it
    // was sent: these differ by the `\r` in the cell.
    expect(await save('1;"a\r\nb"\r\n', saved.hash)).toMatchObject({ ok: true });
    expect(readFileSync(path, 'utf8')).toBe('1;"a\nb"\r\n');
  });

  it('keeps what Windows exports in UTF-16, with its mark', async () => {
    // Node writes UTF-16 with the low byte first; `swap16` turns each pair of bytes around in
    // place for the other order.
    const wide = (text: string, isBig: boolean) => {
      const bytes = Buffer.from(`\ufeff${text}`, 'utf16le');
      return isBig ? bytes.swap16() : bytes;
    };
    for (const isBig of [false, true]) {
      const path = write('events.txt', wide('Größe\r\n', isBig));
      const { content, hash } = await desktopIDE.readFile(path);
      expect(content).toBe('\ufeffGröße\r\n');
      await desktopIDE.saveFile({ filePath: path, content: `${content}漢`, base: hash });
      // Unlike the older encodings, UTF-16 has room for this sign, so it is saved and not refused.
      expect(readFileSync(path)).toEqual(wide('Größe\r\n漢', isBig));
      // Who writes it anew may know of no mark.
      await desktopIDE.saveFile({ filePath: path, content: 'a' });
      // The text came without a mark, and the file still begins with one: ff fe 61 00 with the low
      // byte first, fe ff 00 61 with the high one.
      expect(readFileSync(path)).toEqual(wide('a', isBig));
    }
  });

  it('opens a log in which a crash has left other bytes, and keeps these', async () => {
    const lines = 'ERROR Order 8812345 failed\n'.repeat(1_000);
    // Five bytes that are not valid UTF-8 stand between two blocks of 27,000 bytes of plain lines.
    // So few must neither make the file count as binary nor be replaced by a substitute sign.
    const bytes = Buffer.concat([Buffer.from(lines), Buffer.of(0, 0, 0xff, 0x80, 1), Buffer.from(lines)]);
    const path = write('crash.log', bytes);
    const { content, hash } = await desktopIDE.readFile(path);
    expect(content).toContain('8812345');
    await desktopIDE.saveFile({ filePath: path, content, base: hash });
    expect(readFileSync(path)).toEqual(bytes);
  });

  it('writes no text that stands there already: a server may be adding to its log', async () => {
    const path = write('api.log', 'started\n');
    // One that is written is parted from its other name.
    linkSync(path, at('other.log'));
    const { content, hash } = await desktopIDE.readFile(path);
    // One second after the epoch, which is 1,000 ms. A later time in the answer shows that the
    // save renewed it, even though it wrote no bytes.
    utimesSync(path, 1, 1);
    const saved = await desktopIDE.saveFile({ filePath: path, content, base: hash });
    expect(saved.mtimeMs).toBeGreaterThan(1_000);
    // Both names still lead to one file only if the save did not put a new one in its place, so
    // the added line shows up under the first name, too.
    appendFileSync(at('other.log'), 'GET /\n');
    expect(readFileSync(path, 'utf8')).toBe('started\nGET /\n');
  });

  it('refuses what it would damage, and says when nothing is there', async () => {
    const picture = write('a.png', Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0));
    const refused = await desktopIDE.readFile(picture);
    expect(refused).toMatchObject({ ok: false, message: expect.stringContaining('cannot be shown as text') });
    // `missing` tells that nothing stands at the path. For a file that exists but is no text it
    // must be absent, or the page would take it for deleted.
    expect(refused).not.toHaveProperty('missing');
    // Sets the length to 300 MB without writing any data. The limit is 200 MB and is checked
    // against the size before anything is read.
    truncateSync(write('big.log', ''), 300e6);
    expect((await desktopIDE.readFile(at('big.log'))).message).toContain('too large for the editor');
    expect(await desktopIDE.readFile(at('gone'))).toMatchObject({ ok: false, missing: true });
    expect(await desktopIDE.readFile(folder)).toMatchObject({
      ok: false,
      message: '"w" is a folder.',
    });
  });

  it('keeps the mode, writes through a link, and takes a missing text for an empty one', async () => {
    const script = write('run.sh', 'old');
    chmodSync(script, 0o755);
    symlinkSync(script, at('link.sh'));
    // Saving through a link without a target has to create the target, not put a file in place of
    // the link.
    symlinkSync(at('later.txt'), at('dangling'));
    await desktopIDE.saveFile({ filePath: at('link.sh'), content: 'new' });
    await desktopIDE.saveFile({ filePath: at('dangling') });
    expect(readFileSync(script, 'utf8')).toBe('new');
    // The mask leaves the permission bits and drops those that tell the kind of file.
    expect(statSync(script).mode & 0o777).toBe(0o755);
    expect(readFileSync(at('later.txt'), 'utf8')).toBe('');
  });

  it('leaves alone what was changed after the page had read it, and brings back what has gone only with something new', async () => {
    const path = write('a.txt', 'theirs');
    // `base` is the hash of what the page last knew of the file. Any other content on the disk
    // means that someone else has written since.
    const save = (base: string) => desktopIDE.saveFile({ filePath: path, content: 'mine', base });
    expect(await save('another')).toMatchObject({ ok: false, changed: true });
    // An empty `base` says that the page knew of no file there, which is just as wrong here.
    expect(await save('')).toMatchObject({ ok: false, changed: true });
    expect(readFileSync(path, 'utf8')).toBe('theirs');
    const known = await desktopIDE.readFile(path);
    const saved = await save(known.hash as string);
    expect(saved).toMatchObject({ ok: true, mtimeMs: statSync(path).mtimeMs });
    expect(saved.hash).toBe((await desktopIDE.readFile(path)).hash);
    rmSync(path);
    // The hash of `mine` is `saved.hash`, so this save holds nothing that the deleted file did
    // not. With the hash of `theirs` as its base the same text is a real change, and the file
    // comes back.
    expect((await save(saved.hash as string)).message).toMatch(/was deleted/);
    expect((await save(known.hash as string)).ok).toBe(true);
  });

  it('writes outside the folder only where the save dialog of the same window pointed', async () => {
    const save = (filePath: string, window = desktopIDE) =>
      window.saveFile({ filePath, content: 'x', allowOutsideWorkspace: true });
    const picked = join(home, 'picked.txt');
    // The dialog refuses this path and asks again, `choose` then closes it, and so the path is
    // never granted; the flag in the request alone opens nothing.
    choose(picked);
    expect((await desktopIDE.pickSaveFile({})).ok).toBe(false);
    expect(problem).toContain('Path outside active workspace');
    expect((await save(picked)).ok).toBe(false);
    choose(at('inside.txt'));
    await desktopIDE.pickSaveFile({});
    const other = join(home, 'other');
    mkdirSync(other);
    // With another folder open, `inside.txt` now lies outside. From here on only the earlier
    // choice in the dialog can allow it.
    openWorkspace(other);
    // The choice counts for one window and one path: the other window is refused, and so is a
    // neighbouring file in the same window.
    expect((await save(at('inside.txt'), otherWindow)).ok).toBe(false);
    expect((await save(at('inside.txt'))).ok).toBe(true);
    expect((await save(at('elsewhere.txt'))).ok).toBe(false);
  });
});

describe('entries', () => {
  // Turns a tree into something short to compare: a file becomes its name, a folder a pair of its
  // name and its children, as in `['z', ['y']]`.
  const names = (nodes: readonly WorkspaceTreeNode[] = []): unknown[] =>
    nodes.map((node) => (node.children ? [node.name, names(node.children)] : node.name));

  it('lists the tree with folders first and names as people count, without what is ours', async () => {
    for (const path of ['b', 'A', 'file10', 'file2', '.git/x', 'z/y', '.kuv_ide/draft']) write(path);
    // The link leads to `home`, which holds `w`, which holds the link again. It is listed among
    // the folders but stays empty, since following it would not end.
    symlinkSync(home, at('loop'));
    const { tree } = await desktopIDE.listFolderTree(folder);
    expect(names(tree)).toEqual([['loop', []], ['z', ['y']], 'A', 'b', 'file2', 'file10']);
  });

  it('says that the open folder has gone', async () => {
    rmSync(folder, { recursive: true });
    const { message } = await desktopIDE.listFolderTree(folder);
    expect(message).toMatch(/^The folder "w" is no longer there\./);
    // Nor does it begin a second time, with a file of the agent's: its own disk may come back.
    const change = { batch: '', path: join(folder, 'new.txt'), content: 'new' };
    expect((await desktopIDE.changeByAgent(change)).ok).toBe(false);
    expect(existsSync(folder)).toBe(false);
  });

  it('creates entries with the folders on the way, and nothing in place of another', async () => {
    const create = (name: string, type: 'file' | 'folder' = 'file') => desktopIDE.createEntry({ name, type });
    // A backslash parts folders on every system, so this makes `c.txt` in `a/b` and not a file
    // called `b\c.txt`.
    expect(await create('a/b\\c.txt')).toEqual({ ok: true, fullPath: at('a/b/c.txt') });
    expect(readFileSync(at('a/b/c.txt'), 'utf8')).toBe('');
    expect(await create('a/b', 'folder')).toMatchObject({ message: 'Entry already exists' });
    // `c.txt` is a file and cannot hold `d`; the answer has to be words for the person, not the
    // error of the system.
    expect((await create('a/b/c.txt/d')).message).toContain('Choose another name');
    for (const name of ['../x', './x', '/x', 'C:/x', '//']) {
      expect(await create(name), name).toMatchObject({ ok: false, message: 'Invalid name' });
    }
  });

  it('takes no file for missing whose drive tells no time', async () => {
    write('a.txt', 'a');
    // A time of 0 is also the answer for a file that is not there, so one that exists has to be
    // given another.
    utimesSync(at('a.txt'), 0, 0);
    expect((await desktopIDE.getFileTime(at('a.txt'))).mtimeMs).not.toBe(0);
    expect((await desktopIDE.getFileTime(at('b.txt'))).mtimeMs).toBe(0);
  });

  it('renames an entry where it stands', async () => {
    write('a.txt', 'a');
    write('b.txt', 'b');
    const rename = (newName: string) => desktopIDE.renameEntry({ targetPath: at('a.txt'), newName });
    // Refused attempts leave `a.txt` in place for the next one. Blanks around a new name are cut,
    // and after the first success the old name is gone.
    expect(await rename('b.txt')).toMatchObject({ message: 'Destination already exists' });
    expect(await rename('x/a.txt')).toMatchObject({ message: 'Invalid name' });
    expect(await rename(' c.txt ')).toEqual({ ok: true, fullPath: at('c.txt') });
    expect(await rename('d.txt')).toMatchObject({ message: 'Target does not exist' });
  });

  it('copies and moves entries into the open folder alone, and over no other', async () => {
    write('a.txt', 'a');
    write('sub/deep/b.txt', 'b');
    const copy = async (name: string, parentPath: string) => {
      await desktopIDE.copyEntry({ targetPath: at(name) });
      return desktopIDE.pasteEntry({ parentPath });
    };
    expect(await copy('a.txt', at('sub'))).toEqual({ ok: true, fullPath: at('sub/a.txt') });
    // The number of the copy goes before the extension of a file: `a copy.txt`. A folder has none,
    // so `v1.2` becomes `v1.2 copy` and not `v1 copy.2`.
    expect(await copy('a.txt', at('sub'))).toEqual({ ok: true, fullPath: at('sub/a copy.txt') });
    write('v1.2/deep/b.txt', 'b');
    expect(await copy('v1.2', folder)).toEqual({ ok: true, fullPath: at('v1.2 copy') });
    expect(readFileSync(at('v1.2 copy/deep/b.txt'), 'utf8')).toBe('b');
    expect((await copy('a.txt', home)).ok).toBe(false);
    expect((await desktopIDE.copyEntry({ targetPath: join(home, 'outside.txt') })).ok).toBe(false);
    // Moving is renaming to the same name under another parent. In `sub` the copy from above is in
    // the way, while `sub/deep` is free.
    const move = (parentPath: string) =>
      desktopIDE.renameEntry({ targetPath: at('a.txt'), newName: 'a.txt', parentPath });
    expect(await move(at('sub'))).toMatchObject({ message: 'Destination already exists' });
    expect((await move(home)).ok).toBe(false);
    expect((await move(at('sub/deep'))).ok).toBe(true);
    expect(existsSync(at('a.txt'))).toBe(false);
    // A name that was there already keeps its blanks when moved, though a newly typed one loses
    // them.
    write(' blanks ', 'a');
    const request = { targetPath: at(' blanks '), newName: ' blanks ', parentPath: at('sub') };
    expect(await desktopIDE.renameEntry(request)).toEqual({ ok: true, fullPath: at('sub/ blanks ') });
    // Who takes a file along into the next project copies it first.
    await desktopIDE.copyEntry({ targetPath: at('v1.2') });
    // The source is checked when it is copied, while its folder is still open. On pasting it lies
    // outside the open folder and must not be refused for that.
    const next = join(home, 'next');
    mkdirSync(next);
    await desktopIDE.openWorkspace({ folderPath: next });
    expect(await desktopIDE.pasteEntry({ parentPath: next })).toMatchObject({ fullPath: join(next, 'v1.2') });
    expect(readFileSync(join(next, 'v1.2/deep/b.txt'), 'utf8')).toBe('b');
  });

  it('deletes a folder with everything in it, and a link without what it points to', async () => {
    write('deep/er/a.txt');
    symlinkSync(home, at('out'));
    const remove = (targetPath: string) => desktopIDE.deleteEntry({ targetPath });
    // With a slash at the end, the system would follow the link to `home`. The link itself has to
    // go, and `outside.txt` must survive.
    expect((await remove(`${at('out')}/`)).ok).toBe(true);
    expect((await remove(at('deep'))).ok).toBe(true);
    expect(existsSync(at('deep')) || existsSync(at('out'))).toBe(false);
    expect(existsSync(join(home, 'outside.txt'))).toBe(true);
    expect(await remove(folder)).toMatchObject({ message: 'Operation not allowed at workspace root' });
  });
});

describe('opening folders', () => {
  const recent = async () => (await desktopIDE.getRecentWorkspaces()).items;

  it('tells every window but the one that has switched by itself', async () => {
    await desktopIDE.openWorkspace({ folderPath: home });
    // Opening tells both windows; `isElsewhere` is false for the one that asked. With
    // `setWorkspace` the asking window has its answer already, so only the other is told.
    expect(told).toEqual([
      [1, { folderPath: home, isElsewhere: false }],
      [2, { folderPath: home, isElsewhere: true }],
    ]);
    told.length = 0;
    expect(await desktopIDE.setWorkspace({ folderPath: folder })).toMatchObject({
      folderPath: folder,
    });
    expect(told.map(([window]) => window)).toEqual([2]);
    expect(activeWorkspace()).toBe(folder);
  });

  it('refuses what is no folder, and forgets one that has gone', async () => {
    const gone = join(home, 'gone');
    mkdirSync(gone);
    // Tests before this one have opened folders, too; cleared, the list holds just the two opened
    // here, the newest first.
    await desktopIDE.clearRecentWorkspaces();
    await desktopIDE.openWorkspace({ folderPath: gone });
    await desktopIDE.openWorkspace({ folderPath: folder });
    expect(await recent()).toEqual([folder, gone]);
    rmSync(gone, { recursive: true });
    expect(await desktopIDE.openWorkspace({ folderPath: gone })).toMatchObject({
      message: 'Workspace folder no longer exists',
    });
    // Read from the stored file itself: the answer of `getRecentWorkspaces` leaves out folders
    // that have gone and would hide an entry that was never removed.
    expect(userData.readJson('recent-workspaces.json', [])).toEqual([folder]);
    const before = activeWorkspace();
    expect(await desktopIDE.setWorkspace({ folderPath: '/etc' })).toMatchObject({
      message: 'Access to system paths is blocked.',
    });
    // A refused switch must leave the open folder as it is.
    expect(activeWorkspace()).toBe(before);
    expect(await desktopIDE.setWorkspace({ folderPath: write('a.txt') })).toMatchObject({
      message: 'Workspace path is invalid',
    });
  });

  it('keeps the ten newest folders that are still there, whatever the file holds', async () => {
    // The paths run from `p0` to `p11`, and the first two are never made, which leaves exactly
    // ten.
    const folders = Array.from({ length: 12 }, (_, number) => join(home, `p${number}`));
    for (const path of folders.slice(2)) mkdirSync(path);
    // What is unusable must go before the list is cut to ten. Cut first, these 14 entries would
    // keep 7, the blank and `p0` to `p7`, and just six folders would remain.
    userData.writeJson('recent-workspaces.json', [7, ' ', ...folders]);
    expect(await recent()).toEqual(folders.slice(2));
    // A stored value of another shape counts as an empty list and does not fail the request.
    userData.writeJson('recent-workspaces.json', { not: 'a list' });
    expect(await recent()).toEqual([]);
  });

  it('creates a project under a free name and opens it', async () => {
    const create = (name = 'My App!') =>
      desktopIDE.createNewProjectWorkspace({
        name,
        parentPath: join(home, 'new/projects'),
      });
    // Signs that do not suit a folder name become one hyphen between words and vanish at the end.
    // The parent folders do not exist yet and are made on the way.
    expect(await create()).toMatchObject({ folderName: 'My-App' });
    expect(await create()).toMatchObject({ folderPath: join(home, 'new/projects/My-App-2') });
    expect(activeWorkspace()).toBe(join(home, 'new/projects/My-App-2'));
    expect(readFileSync(join(activeWorkspace(), 'README.md'), 'utf8')).toMatch(
      /^# My-App-2\n\nCreated with [\s\S]*web page\n$/,
    );
    // Letters of any script stay; the colon and the blank after it give a single hyphen.
    expect(await create('Übung 6: Грамматика')).toMatchObject({ folderName: 'Übung-6-Грамматика' });
  });

  it('copies the open folder beside itself, but never into itself', async () => {
    write('src/a.txt', 'a');
    symlinkSync('src/a.txt', at('link'));
    // Takes the first free name, so the copy has to become `w-copy-2`.
    mkdirSync(`${folder}-copy`);
    await desktopIDE.duplicateWorkspace();
    expect(basename(activeWorkspace())).toBe('w-copy-2');
    // The link is relative and has to be copied as a link: in the copy it then leads to the copy's
    // own file, not back to the original.
    expect(realpathSync(join(activeWorkspace(), 'link'))).toBe(join(activeWorkspace(), 'src/a.txt'));
    // Duplicating has opened the copy; the next step needs the original again, with a target
    // inside it.
    openWorkspace(folder);
    choose(at('src/copy'));
    expect(await desktopIDE.saveWorkspaceAs()).toMatchObject({
      ok: false,
      message: expect.stringContaining('copied into itself'),
    });
    expect(activeWorkspace()).toBe(folder);
  });

  it.skipIf(process.platform === 'win32')('leaves nothing of a copy that fails', async () => {
    write('a.txt', 'a');
    // Reading a pipe into which nobody writes would wait without end, so the copy leaves it out
    // and still succeeds.
    execFileSync('mkfifo', [at('pipe')]);
    await desktopIDE.duplicateWorkspace();
    expect(readdirSync(activeWorkspace())).toEqual(['a.txt']);
    openWorkspace(folder);
    // So deep that its place in the copy has too long a name for the system.
    const longest = process.platform === 'darwin' ? 1023 : 4095;
    // Fills the path up to the longest that is allowed. With a folder path of 44 letters and a
    // limit of 4095, `room` is 4050: twenty parts of 200, the slash included, and a last one of
    // 50. In `w-copy-2` each path is seven letters longer, so the deepest folder cannot be made.
    const room = longest - folder.length - 1;
    const names = `${'d'.repeat(199)}/`.repeat(room / 200);
    mkdirSync(at(names + 'd'.repeat(room % 200)), { recursive: true });
    expect(await desktopIDE.duplicateWorkspace()).toMatchObject({ ok: false });
    // The first duplicate took `w-copy`, so this is the name the failed one was to have; the part
    // already copied has to be gone.
    expect(existsSync(`${folder}-copy-2`)).toBe(false);
  });
});

// The list names what has been chosen: a drive folder and one share. Another folder on that share
// is fine, and the case of the server's name does not matter; slashes and the `\\?\UNC\` form lead
// to a server just as well. With `win32` handed in, these cases run on any system.
it.each([
  ['\\\\evil\\share\\a.js', true],
  ['//evil/share/a.js', true],
  ['\\\\?\\UNC\\evil\\share\\a.js', true],
  ['\\\\NAS\\work\\a.js', false],
  ['C:\\w\\a.js', false],
  ['D:/a.js', false],
])('on Windows %s leads to a server that nobody has chosen: %s', (path, isOther) =>
  expect(leadsToServer(path, () => ['C:\\w', '\\\\nas\\work\\shop'], win32)).toBe(isOther),
);

// After the drive letter, a colon names a stream of a file, so `.env::$DATA` is `.env` by a name
// that a check for `.env` would not notice. The question mark is forbidden in names but belongs to
// the prefix `\\?\`, which therefore has to be set aside first.
it.each([
  ['C:\\w\\.env::$DATA', true],
  ['C:/w/.git::$INDEX_ALLOCATION/config', true],
  ['\\\\?\\C:\\w\\notes.txt:more', true],
  ['\\\\?\\C:\\w\\notes.txt', false],
  ['C:\\w\\what now?.md', true],
  ['\\\\nas\\work\\a.js', false],
  ['C:\\w\\a.js', false],
])('on Windows %s can name no file: %s', (path, isNone) => {
  expect(isNoName(path, win32)).toBe(isNone);
  // Elsewhere colons and question marks are ordinary letters of a name, so none of these may be
  // refused there.
  expect(isNoName(path, posix)).toBe(false);
});
