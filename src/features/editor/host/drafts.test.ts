/** What the host keeps of unsaved texts, as pages ask for it. */
import {
  appendFileSync,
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
import { beforeEach, expect, test } from 'vitest';
import { type Host, openHost } from '../../../../test/in-process.ts';
import { hashAt } from '../../workspace/host/text.ts';
import type { DraftSnapshot, DraftSync, TextChange } from '../drafts.ts';

/**
 * Paths are relative to the home folder of the test. w is the workspace that each test starts in,
 * and other lies beside it, so nothing in one is within the other.
 */
const FILES = { 'w/a.txt': 'a', 'w/b.txt': 'b', 'w/sub/c.txt': 'c', 'other/d.txt': 'd' };
let host: Host;
/**
 * Reads `host` at each call, so paths stay right after a test has put another host in its place.
 */
const at = (path: string) => join(host.home.folder, path);

const openWindow = async () => {
  const { desktopIDE, close } = await host.openWindow(async () => ({}));
  // The host tells by this name who holds a draft. Each window needs one of its own, or one page
  // would replace the drafts of another.
  const window = crypto.randomUUID();
  const texts = (snapshot: DraftSnapshot = {}) =>
    Object.fromEntries(
      Object.entries(snapshot).map(([path, { value }]) => [path.replace(`${host.home.folder}/`, ''), value]),
    );
  return {
    close,
    desktopIDE,
    window,
    open: (name: string) => desktopIDE.openWorkspace({ folderPath: at(name) }),
    // The default base matters for empty texts: without a value and without a base the host drops
    // the draft, with a base it keeps it as an emptied file. `more` replaces the default as a
    // whole and may name another window.
    type: (path: string, value: string, more: Partial<DraftSync[string]> = { base: 'x' }) =>
      desktopIDE.monacoDraftsSync({ [at(path)]: { value, window, ...more } }),
    // Without a path it asks for the folder opened last, with one for that file alone. Asking is
    // not mere reading: what comes back belongs to this window from then on.
    take: async (path?: string) =>
      texts((await desktopIDE.monacoDraftsLoad({ window, ...(path && { path: at(path) }) })).snapshot),
    // The host makes up a random key when it turns a text into an untitled one, so only the values
    // can be compared.
    takeUntitled: async () => Object.values(texts((await desktopIDE.takeUntitledDrafts({ window })).drafts)),
  };
};
let page: Awaited<ReturnType<typeof openWindow>>;

beforeEach(async () => {
  host = await openHost({ files: FILES });
  page = await openWindow();
  await page.open('w');
});

test('a text is found in its folder, in the one above and in the one below, whichever was open when it was typed', async () => {
  await page.type('w/sub/c.txt', 'typed');
  await page.open('other');
  // a page may still be leaving the folder before
  await page.type('w/a.txt', 'late');
  // w is still among the opened folders, so the late text was filed there and does not show up in
  // the one opened last.
  expect(await page.take()).toEqual({});
  await page.open('w/sub');
  expect(await page.take()).toEqual({ 'w/sub/c.txt': 'typed' });
  await page.open('w');
  expect(await page.take()).toEqual({ 'w/sub/c.txt': 'typed', 'w/a.txt': 'late' });

  // The next host knows only what is on disk, and no page holds anything yet. It reads the drafts
  // of all workspaces at its start, so it does not matter which one was open last.
  host.kill();
  host = await openHost({ home: host.home });
  page = await openWindow();
  await page.open('w/sub');
  expect(await page.take()).toEqual({ 'w/sub/c.txt': 'typed' });
});

test('it belongs to one window at a time, and to the next once that has gone or left the folder', async () => {
  const other = await openWindow();
  await page.type('w/a.txt', 'typed');
  // The order counts: the other window asks while the first still holds the text and gets nothing,
  // then the holder gets its own back.
  expect([await other.take(), await page.take()]).toEqual([{}, { 'w/a.txt': 'typed' }]);
  page.close();
  expect(await other.take('w/b.txt')).toEqual({});
  expect(await other.take('w/a.txt')).toEqual({ 'w/a.txt': 'typed' });
});

test('two windows can type into one file: the latest text stays with it, the other becomes an untitled one', async () => {
  const other = await openWindow();
  await page.type('w/a.txt', 'one');
  // An earlier page had the same text, and it was handed over a second time.
  await page.type('w/a.txt', 'two', { base: 'x', window: 'earlier' });
  // Three drafts now have one key: "two" from this window, "two" from "earlier" and "one". At the
  // handover the second "two" is left out as a double, the first stays with the file, and "one"
  // becomes untitled.
  await other.type('w/a.txt', 'two');
  page.close();
  other.close();
  const next = await openWindow();
  expect(await next.take()).toEqual({ 'w/a.txt': 'two' });
  expect(await next.takeUntitled()).toEqual(['one']);
  expect(await next.take()).toEqual({ 'w/a.txt': 'two' });
});

test('an untitled text that an earlier page has rescued goes to the page that hands it over', async () => {
  // Giving a folder, even an empty one, marks the text as rescued: the host then does not note the
  // sender as its holder, and the same page can take it.
  const rescued = { 'untitled://earlier/1': { value: 'typed', window: 'earlier', folder: '' } };
  await page.desktopIDE.monacoDraftsSync(rescued);
  expect(await page.takeUntitled()).toEqual(['typed']);
  // Now the page holds it, and untitled texts that are held are not handed out, not even to their
  // holder.
  expect(await page.takeUntitled()).toEqual([]);
});

test('it ends when the file holds it, when its window drops it, and when the file is deleted', async () => {
  for (const name of ['a', 'b', 'sub/c']) await page.type(`w/${name}.txt`, 'typed');
  await page.desktopIDE.saveFile({ filePath: at('w/a.txt'), content: 'typed' });
  // Empty and without a base, which is how a window drops its draft.
  await page.type('w/b.txt', '', {});
  expect(await page.take()).toEqual({ 'w/sub/c.txt': 'typed' });
  await page.desktopIDE.deleteEntry({ targetPath: at('w/sub') });
  expect(await page.take()).toEqual({});
  // an emptied file is a change like any other
  await page.type('w/b.txt', '');
  expect(await page.take()).toEqual({ 'w/b.txt': '' });
});

test('it follows a renamed folder, and a link to its file', async () => {
  symlinkSync(at('w/sub/c.txt'), at('w/link.txt'));
  await page.type('w/link.txt', 'typed');
  await page.desktopIDE.renameEntry({ targetPath: at('w/sub'), newName: 'lib' });
  // The draft was kept under the file that the link leads to, so it moves with sub and comes back
  // by the real path, not as w/link.txt.
  expect(await page.take()).toEqual({ 'w/lib/c.txt': 'typed' });
});

const drafts = () => {
  const all = join(host.home.userData, 'workspace-meta');
  return readdirSync(all).map((name) => join(all, name, 'drafts'));
};

test('a long text has a file of its own, which goes with it', async () => {
  // 5 × 300,000 makes 1,500,000 characters, which has to be more than LONG_TEXT for the text to
  // lie outside the JSON file.
  const long = 'long '.repeat(300_000);
  await page.type('w/a.txt', long);
  const [folder] = drafts();
  const file = join(folder!, 'monaco_tabs.json');
  expect(readFileSync(file, 'utf8').length).toBeLessThan(1000);
  expect(await page.take()).toEqual({ 'w/a.txt': long });
  await page.type('w/a.txt', 'short');
  expect(readdirSync(join(folder!, 'monaco_tabs-texts'))).toEqual([]);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({
    version: 1,
    files: { [at('w/a.txt')]: { value: 'short', lang: '', base: 'x' } },
  });
});

test('only what changes in a long text is sent, from the file on, and it follows to another folder', async () => {
  // as older programs write it
  const long = 'löng '.repeat(300_000);
  // In latin1 the ö is a single byte, so the changes fit only if the host decodes the file as the
  // page does before it applies them.
  writeFileSync(at('w/sub/c.txt'), long, 'latin1');
  const { hash: base = '' } = await page.desktopIDE.readFile(at('w/sub/c.txt'));
  const change = (length: number, ...changes: TextChange[]) =>
    page.desktopIDE.changeDraft({ path: at('w/sub/c.txt'), window: page.window, base, changes, length });
  // No draft exists yet. The host starts one from the file because the base matches its hash, then
  // puts 6 characters in at 5. `length` is that of the whole text afterwards.
  expect(await change(long.length + 6, { at: 5, length: 0, text: 'typed ' })).toMatchObject({
    isKnown: true,
  });
  expect(await page.take()).toEqual({ 'w/sub/c.txt': `löng typed ${long.slice(5)}` });
  // a text of another length is none that the host knows
  expect(await change(5, { at: 0, length: 1, text: '' })).toMatchObject({ isKnown: false });
  // Of 1,500,006 characters 1,499,995 go, which leaves the 11 of "löng typed ". The refused change
  // before it must have left no trace, or this sum would not come out.
  expect(await change(11, { at: 11, length: long.length - 5, text: '' })).toMatchObject({ isKnown: true });
  await page.open('w/sub');
  expect(await page.take()).toEqual({ 'w/sub/c.txt': 'löng typed ' });
});

test('a long text that is written anew again and again takes no more room each time', async () => {
  const long = 'long '.repeat(300_000);
  await page.type('w/a.txt', long);
  const about = { path: at('w/a.txt'), window: page.window, base: 'x', length: long.length };
  const changes = [{ at: 0, length: long.length, text: long }];
  const isKnown = async () => {
    const answer = await page.desktopIDE.changeDraft({ ...about, changes });
    return answer.ok && answer.isKnown;
  };
  let times = 0;
  // Each round adds a little over 1,500,000 bytes of changes, and the limit is four times the
  // text, checked before adding. Four rounds pass and the fifth is refused; the 20 only ends the
  // loop should no refusal come.
  while (times < 20 && (await isKnown())) times++;
  expect(times).toBeLessThan(10);
});

test('half a change that a full disk or a kill has left of a long text harms none that follow', async () => {
  const long = 'long '.repeat(300_000);
  await page.type('w/a.txt', long);
  const put = (text: string, length: number) => {
    const changes = [{ at: 0, length: 0, text }];
    return page.desktopIDE.changeDraft({
      path: at('w/a.txt'),
      window: page.window,
      base: 'x',
      changes,
      length,
    });
  };
  await put('one ', long.length + 4);
  const texts = join(drafts()[0]!, 'monaco_tabs-texts');
  const file = readdirSync(texts).find((name) => name.endsWith('.changes'))!;
  // The piece has no line end, so a next change simply put behind it would make one line that
  // cannot be parsed.
  appendFileSync(join(texts, file), '[{"at":0,"len');
  expect(await put('two ', long.length + 8)).toMatchObject({ isKnown: true });
  // Both were put in at 0, so the later one stands first.
  expect(await page.take()).toEqual({ 'w/a.txt': `two one ${long}` });
});

test('a folder brings along no texts and no plan as what the person has left there', async () => {
  // The hash is right and the form is that of real drafts: the one thing that speaks against them
  // is that they lie in the opened folder and not in the private one.
  const files = {
    [at('other/d.txt')]: { lang: '', value: 'new', savedMs: 1, base: hashAt(at('other/d.txt')) },
  };
  const plan = { version: 1, savedAt: 1, status: 'unfinished', message: 'send all of it', actions: [] };
  host.home.write('other/.kuv_ide/drafts/monaco_tabs.json', JSON.stringify({ version: 1, files }));
  host.home.write('other/.kuv_ide/composer_checkpoint.json', JSON.stringify(plan));
  await page.open('other');
  expect([await page.take(), await page.takeUntitled()]).toEqual([{}, []]);
  expect(await page.desktopIDE.composerCheckpointLoad()).toMatchObject({ needsPrompt: false });
  expect(readdirSync(at('other/.kuv_ide'))).toHaveLength(2);
});

test('texts of an earlier version are found, also where the folder has another name since', async () => {
  const long = 'long '.repeat(300_000);
  // The true hash is what later proves that v is the former w. The long text has only "x" as its
  // base and goes along because its path lies below the same old name.
  await page.type('w/a.txt', 'typed', { base: hashAt(at('w/a.txt')) });
  await page.type('w/sub/c.txt', long);
  const file = join(drafts()[0]!, 'monaco_tabs.json');
  const stored = JSON.parse(readFileSync(file, 'utf8'));
  // it did not tell the folder
  for (const entry of Object.values<{ folder?: string }>(stored.files)) delete entry.folder;
  host.kill();
  writeFileSync(file, JSON.stringify(stored));
  // No host runs during the renaming, so none is told of it, and the next one has to find out from
  // the files.
  renameSync(at('w'), at('v'));
  host = await openHost({ home: host.home });
  page = await openWindow();
  await page.open('v');
  expect(await page.take()).toEqual({ 'v/a.txt': 'typed', 'v/sub/c.txt': long });
});

test('a damaged file counts as empty, and a text that cannot be written is refused in words', async () => {
  await page.type('w/a.txt', 'typed');
  // The running host has read its file already; only the next one meets the damage.
  writeFileSync(join(drafts()[0]!, 'monaco_tabs.json'), '{"files": [');
  host.kill();
  host = await openHost({ home: host.home });
  page = await openWindow();
  await page.open('w');
  expect(await page.take()).toEqual({});
  rmSync(drafts()[0]!, { recursive: true });
  // With a file where the folder should be, nothing can be written below it, whatever rights the
  // test runs with.
  writeFileSync(drafts()[0]!, 'a file stands in the way');
  expect((await page.type('w/a.txt', 'typed')).ok).toBe(false);
  rmSync(drafts()[0]!);
  mkdirSync(drafts()[0]!);
  // The failed attempt must not count as written, or the same text would be taken for unchanged
  // and never reach the disk.
  expect((await page.type('w/a.txt', 'typed')).ok).toBe(true);
  expect(existsSync(join(drafts()[0]!, 'monaco_tabs.json'))).toBe(true);
});
