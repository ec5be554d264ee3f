/** Search and replace through the real host, on real files. */
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { type Host, openHost } from '../../../../test/in-process.ts';
import type { DesktopIDE } from '../../../bridge/table.ts';

let host: Host;
let desktopIDE: DesktopIDE;
let folderPath: string;
const at = (path: string) => join(folderPath, path);
const write = (path: string, data: string | Uint8Array) => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), data);
};
/**
 * Latin-1 gives one character for each byte, so `é` kept as a single byte shows as `\xe9`, and
 * CRLF stays visible.
 */
const read = (path: string) => readFileSync(at(path), 'latin1');

beforeEach(async () => {
  // Every test starts with this file in its folder. Its two lines with `foo` count in totals
  // below, even where a test writes other files alone.
  host = await openHost({ files: { 'w/a.txt': 'Foo and foo\r\nfoo\r\n' } });
  folderPath = join(host.home.folder, 'w');
  ({ desktopIDE } = await host.openWindow(async () => ({})));
});
/**
 * Called once the first files are written; what a test writes later is changed under an open
 * folder.
 */
const open = () => desktopIDE.openWorkspace({ folderPath });

describe('a search', () => {
  test('finds words whatever blanks stand between them', async () => {
    // The query has a blank, so `24h` is no hit, while both kinds of no-break space are. The rows
    // expected below belong to `ancien.txt`, `fr.md` twice, and `wide.log`, whose byte order mark
    // takes column 1 and moves the word to column 2.
    write('fr.md', 'à 24\u00a0h\n24\u202fH\n24h\n');
    writeFileSync(at('ancien.txt'), 'de 24\u00a0h à 25\u00a0h', 'latin1');
    writeFileSync(at('wide.log'), '\ufeff24\u00a0h', 'utf16le');
    await open();
    const { results } = await desktopIDE.searchInFiles({ folderPath, query: '24 h', search: 1 });
    expect(results?.map(({ lineNumber, column }) => [lineNumber, column])).toEqual([
      [1, 4],
      [1, 3],
      [2, 1],
      [1, 2],
    ]);
  });

  test('finds a piece of code that somebody has copied, whatever its line ends and indents', async () => {
    write('ben/stats.py', 'x = 1\r\ndef mean(all):\r\n\treturn sum(all)\r\n');
    write('cleo/stats.py', 'def mean(all):\n    return 0\n');
    await open();
    // As a field holds it.
    const query = 'def mean(all):     return sum(all)';
    const { results } = await desktopIDE.searchInFiles({ folderPath, query, search: 1 });
    expect(results).toEqual([
      { filePath: at('ben/stats.py'), lineNumber: 2, column: 1, preview: 'def mean(all):' },
    ]);
  });

  test('finds lines in any letter case, in what people wrote alone', async () => {
    write('src/deep/er/still/b.js', `x\n  FOO(bar); foo\n${'x'.repeat(400)}foo\n`);
    // From here on come files that must give no hit: by folder, by hidden name, by ending, by
    // size, by a zero byte, and as a link. By name, `long.txt` and `binary` still pass, which with
    // `a.txt` and `b.js` makes the four searched files.
    write('node_modules/m/index.js', 'foo');
    write('.env', 'foo');
    write('photo.PNG', 'foo');
    write('long.txt', `foo${'x'.repeat(1.5 * 1024 * 1024)}`);
    write('binary', 'foo\0');
    symlinkSync('a.txt', at('link.txt'));
    await open();
    const told: string[] = [];
    // Listens before the search begins, or hits told on the way would be missed. All four come in
    // one message that carries the number of their search.
    desktopIDE.onSearchHits(({ search, results }) => told.push(`${search}: ${results.length}`));
    const answer = await desktopIDE.searchInFiles({ folderPath, query: ' fOO ', search: 7 });
    const left = [{ path: at('long.txt'), message: '"long.txt" is too large.' }];
    expect(answer).toMatchObject({ searchedFiles: 4, left, isCut: false });
    expect(
      answer.results?.map(({ filePath, lineNumber, preview }) => [filePath, lineNumber, preview]),
    ).toEqual([
      [at('src/deep/er/still/b.js'), 2, '  FOO(bar); foo'],
      [at('src/deep/er/still/b.js'), 3, `${'x'.repeat(40)}foo`],
      [at('a.txt'), 1, 'Foo and foo'],
      [at('a.txt'), 2, 'foo'],
    ]);
    expect(told).toEqual(['7: 4']);
    // With `evenLong` the large file is read too: its one line joins the four from before, and
    // nothing is left.
    const all = await desktopIDE.searchInFiles({ folderPath, query: 'fOO', search: 8, evenLong: true });
    expect(all).toMatchObject({ left: [], results: { length: 5 } });
  });

  test('leaves out what is built, but no code in a folder of such a name', async () => {
    // Each of these files lies below a folder whose name is in doubt, so without a repository none
    // is found. With one, `out` and `cache` come back, but `*.log` and `out/made.*` still leave
    // out single files in folders that stay.
    write('src/shop/cache/Prices.java', 'bar');
    write('src/shop/build/old.log', 'bar');
    write('target/classes/made.lst', 'bar');
    write('out/made.txt', 'bar');
    write('out/kept.txt', 'bar');
    write('packages/one/cache/own.js', 'bar');
    write('packages/one/target/made.js', 'bar');
    write('.gitignore', 'target/\nout/made.*\n*.log\n');
    write('packages/one/.gitignore', 'target\n');
    const found = async () => {
      const { results } = await desktopIDE.searchInFiles({ folderPath, query: 'bar', search: 1 });
      // Sorted, so that the order in which folders are walked does not matter.
      return results?.map(({ filePath }) => relative(folderPath, filePath)).sort();
    };
    await open();
    // Where git says nothing, the names do.
    expect(await found()).toEqual([]);
    gitAt(folderPath)('init', '-q');
    // A repository inside the other one: its folders are judged by its own `.gitignore`, which
    // names `target` and not `cache`.
    gitAt(at('packages/one'))('init', '-q');
    expect(await found()).toEqual([
      'out/kept.txt',
      'packages/one/cache/own.js',
      'src/shop/cache/Prices.java',
    ]);
  });

  test('stops at 200 lines, and finds words of other scripts', async () => {
    // 300 lines hold the words, 100 more than a search gives. `größe` finds `Größe`, but `GRÖSSE`
    // finds nothing: ignoring case compares character by character, and `ß` never equals two
    // letters.
    write('many.txt', 'Größe ΑΒΓ\n'.repeat(300));
    await open();
    for (const query of ['GRÖSSE', 'größe', 'αβγ']) {
      const { results } = await desktopIDE.searchInFiles({ folderPath, query, search: 1 });
      expect(results).toHaveLength(query === 'GRÖSSE' ? 0 : 200);
    }
  });

  test('for the files that hold a name passes over longer ones, and over another letter case', async () => {
    // Only `a.foo()` counts on the first line, for a dot may stand before a name, but `$` or a
    // further letter makes it another. The 300 lines after it would use up the 200 hits if each
    // counted; `d.ts` is found because a file is told once.
    write('b.js', `foos(); $foo; a.foo()\nFoo\n${'foo\n'.repeat(300)}`);
    // Not one of these is the name: `-`, digits, `_` and letters such as `ß` all belong to a
    // longer one.
    write('c.js', 'foo-bar; foo1; _foo; fooß');
    write('d.ts', 'foo');
    await open();
    const look = { folderPath, query: 'foo', isName: true, search: 1 };
    const found = async (inScripts: boolean) =>
      (await desktopIDE.searchInFiles({ ...look, inScripts })).results?.map(({ filePath }) => filePath);
    expect(await found(false)).toEqual([at('a.txt'), at('b.js'), at('d.ts')]);
    expect(await found(true)).toEqual([at('b.js'), at('d.ts')]);
  });

  test('stays inside the open folder', async () => {
    await open();
    // The home folder is the parent of the one that is open.
    const answer = await desktopIDE.searchInFiles({ folderPath: host.home.folder, query: 'foo', search: 1 });
    expect(answer).toMatchObject({ ok: false, message: 'Path outside active workspace' });
  });
});

describe('a replacement', () => {
  const replace = (query: string, replaceWith: string, unsaved: string[] = []) =>
    desktopIDE.replaceInFiles({ folderPath, query, replaceWith, unsaved });
  // The batch tells which replacement to take back. The words stay the same here even after
  // replacements with `$&` or `漢`.
  const restore = (batch = '', { evenChanged = {}, unsaved = [] as string[] } = {}) =>
    desktopIDE.restoreFiles({ batch, query: 'foo', replaceWith: 'bar', unsaved, evenChanged });

  test('finds what a search does in an old log that a crash has left other bytes in', async () => {
    // 25,000 bytes of text stand before the zero byte, and the file is still read as text, unlike
    // the short `binary` above. Since `\xe9` is no valid UTF-8, it must be read in the older
    // encoding. The preview counts all 5,000 words, where a search stops at 200.
    writeFileSync(at('old.log'), `${'caf\xe9\n'.repeat(5_000)}\0`, 'latin1');
    await open();
    const asked = { folderPath, query: 'é' };
    expect((await desktopIDE.searchInFiles({ ...asked, search: 1 })).results).not.toEqual([]);
    expect(await desktopIDE.previewReplaceInFiles({ ...asked, unsaved: [] })).toMatchObject({
      totalMatches: 5_000,
    });
  });

  test('changes these very words, and its restore point brings back every byte', async () => {
    // Five of these can be changed: `a.txt` and `mark.js` with two words each, the next three with
    // one, which makes the 7 below. `data.db` is passed over without a word, and `open.js` is told
    // as left.
    const files = {
      'a.txt': Buffer.from('Foo and foo\r\nfoo\r\n'),
      'mark.js': Buffer.from('\uFEFFfoo;\rfoo;\n'),
      'run.sh': Buffer.from('#!/bin/sh\nfoo'),
      'latin.txt': Buffer.from('foo caf\xe9', 'latin1'),
      'wide.txt': Buffer.from('\uFEFFfoo', 'utf16le'),
      'data.db': Buffer.from('foo\0foo'),
      'open.js': Buffer.from('foo'),
    };
    for (const [name, bytes] of Object.entries(files)) write(name, bytes);
    chmodSync(at('run.sh'), 0o755);
    symlinkSync('a.txt', at('link.txt'));
    await open();
    const unsaved = [at('open.js')];

    const preview = await desktopIDE.previewReplaceInFiles({ folderPath, query: 'foo', unsaved });
    expect(preview).toMatchObject({ totalFiles: 5, totalMatches: 7 });
    // `Foo` at column 1 does not count, as a replacement minds the letter case; the first match is
    // at column 9.
    expect(preview.files?.[0]).toEqual({
      filePath: at('a.txt'),
      matches: 2,
      snippets: [
        { lineNumber: 1, column: 9, before: 'Foo and foo' },
        { lineNumber: 2, column: 1, before: 'foo' },
      ],
    });
    const reasons = ['"open.js" has unsaved changes.'];
    expect(preview.left?.map(({ message }) => message).sort()).toEqual(reasons);

    // `$&` would put the found word back if it were taken as a replacement pattern. It has to
    // arrive as these two characters.
    const answer = await replace('foo', '$&', unsaved);
    expect(answer).toMatchObject({ changedFiles: 5, changedMatches: 7, problem: '' });
    expect(answer.left?.map(({ message }) => message).sort()).toEqual(reasons);
    expect(read('a.txt')).toBe('Foo and $&\r\n$&\r\n');
    expect(read('latin.txt')).toBe('$& caf\xe9');
    expect(readFileSync(at('wide.txt'), 'utf16le')).toBe('\uFEFF$&');
    // The link must still be a link, and the script still executable, after their folder's files
    // were written.
    expect(readlinkSync(at('link.txt'))).toBe('a.txt');
    expect(statSync(at('run.sh')).mode & 0o777).toBe(0o755);

    expect(await restore(answer.batch)).toMatchObject({ restoredFiles: 5, kept: [], refused: [] });
    // Compares bytes, so byte order marks, lone `\r` and encodings have to return as they were,
    // also in the files that were never changed.
    for (const [name, bytes] of Object.entries(files)) expect(readFileSync(at(name))).toEqual(bytes);
    expect(lstatSync(at('link.txt')).isSymbolicLink()).toBe(true);
    // A restore point that has brought back everything is used up.
    expect(await restore(answer.batch)).toMatchObject({ ok: false });
  });

  test('that fails for a file says so, and can be taken back for the others', async () => {
    // An older text has no such letter.
    write('b.txt', Buffer.from('caf\xe9 foo', 'latin1'));
    write('c.txt', 'foo');
    await open();
    const answer = await replace('foo', '漢');
    // The two changed files are `a.txt` and `c.txt`. One file that cannot take the letter does not
    // stop the rest, and the answer is still `ok`.
    expect(answer).toMatchObject({ ok: true, changedFiles: 2, left: [{ path: at('b.txt') }] });
    expect(await restore(answer.batch)).toMatchObject({ restoredFiles: 2 });
    expect(read('c.txt')).toBe('foo');
  });

  test('leaves what was changed since until the person has agreed, and unsaved files always', async () => {
    for (const name of ['b.txt', 'c.txt']) write(name, 'foo');
    await open();
    const { batch } = await replace('foo', 'bar');
    write('b.txt', 'later');
    const unsaved = [at('c.txt')];
    const kept = [at('b.txt'), at('c.txt')];
    // What `changed` says of `b.txt` goes back as `evenChanged` below, as the person's consent.
    // Only `a.txt` is restored at first.
    const { changed: evenChanged, ...first } = await restore(batch, { unsaved });
    expect(first).toMatchObject({ restoredFiles: 1, kept });
    expect(read('b.txt')).toBe('later');
    // They have seen another text go.
    write('b.txt', 'later still');
    // The consent holds for the text that was seen, `later`, and not for whatever the file holds
    // by now.
    expect(await restore(batch, { unsaved, evenChanged })).toMatchObject({ restoredFiles: 0, kept });
    write('b.txt', 'later');
    // With the seen text back, the same consent counts again. `c.txt` stays, since no consent
    // covers unsaved changes, and the batch has outlived two restores that kept files.
    expect(await restore(batch, { unsaved, evenChanged })).toMatchObject({
      restoredFiles: 1,
      kept: [at('c.txt')],
    });
    expect([read('b.txt'), read('c.txt')]).toEqual(['foo', 'bar']);
  });

  test('can be taken back when the host was killed in the middle of it', async () => {
    const names = Array.from({ length: 200 }, (_, number) => `many/${number}.txt`);
    for (const name of names) write(name, 'foo');
    await open();
    let batch = '';
    // The first progress message brings the batch, which is needed later, as the killed host never
    // gives its answer.
    desktopIDE.onReplaceProgress((progress) => {
      if (batch) return;
      batch = progress.batch;
      // None has changed before the page knows the way back.
      expect(names.filter((name) => read(name) !== 'foo')).toEqual([]);
    });
    // Not awaited, since the kill comes while it runs; the empty `catch` keeps a rejection from
    // failing the test.
    void replace('foo', 'bar').catch(() => {});
    const isChanged = (name: string) => read(name) === 'bar';
    // Others have their turn after each file.
    while (!names.some(isChanged)) await new Promise((resolve) => setImmediate(resolve));
    host.kill();
    // Makes sure that the kill came in time. Had all files been changed, the rest would prove
    // nothing about a half-done replacement.
    expect(names.every(isChanged)).toBe(false);
    // The same home with a new host: the way back has to be on disk, not in the memory of the
    // first.
    const again = await openHost({ home: host.home });
    ({ desktopIDE } = await again.openWindow(async () => ({})));
    await open();
    // Files that the replacement had not reached are no obstacle: they count neither as kept nor
    // as refused.
    expect(await restore(batch)).toMatchObject({ ok: true, kept: [], refused: [] });
    expect(names.filter((name) => read(name) !== 'foo')).toEqual([]);
  });
});
