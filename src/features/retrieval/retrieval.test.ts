/** The search index through the real host, with the local platform's vectors. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { held, json } from '../../../dev/platform/answers.ts';
import { type Platform, startPlatform } from '../../../dev/platform/platform.ts';
import { eventually } from '../../../test/eventually.ts';
import { type Host, openHost } from '../../../test/in-process.ts';
import type { DesktopIDE } from '../../bridge/table.ts';
import type { RagIndexStatus } from '../composer/index-chip.ts';

const EMBED = 'sorvik/rag/embed';
let platform: Platform;
let host: Host | undefined;
/** Each start has its own: hosts of earlier ones go on in this process. */
let user = 0;
let desktopIDE: DesktopIDE;
let folderPath: string;

/**
 * Paths count from the open folder, and missing folders are made. A path that begins with `../`
 * lands in the home folder beside it, which some tests use for what lies outside.
 */
function write(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folderPath, path)), { recursive: true });
    writeFileSync(join(folderPath, path), text);
  }
}

/** Starts the host, again over the same home if there is one, and opens the folder with these files in it. */
async function start(files: Record<string, string> = {}, { isSignedIn = true } = {}): Promise<void> {
  // Raised before the host opens, since both its environment and the filter in `embedded` are
  // built from this number.
  user += 1;
  host = await openHost({
    ...(host && { home: host.home }),
    env: { KUV_IDE_APP_URL: platform.url, KUV_IDE_USER_UUID: isSignedIn ? `user-${user}` : '' },
  });
  ({ desktopIDE } = await host.openWindow(async () => ({})));
  folderPath = join(host.home.folder, 'w');
  // Unless a test gives its own `shop.css`, this one adds a chunk to the counts below: two
  // functions in one file make three chunks, not two.
  write({ 'shop.css': 'A shop.', ...files });
  await desktopIDE.openWorkspace({ folderPath });
}

/** The texts that went to the platform since the last look, of the host that was started last. */
function embedded(): string[] {
  const texts = platform
    .requests(EMBED)
    .filter(({ headers }) => headers['x-kuv-ide-user-uuid'] === `user-${user}`)
    .flatMap(({ body }) => (body as { texts: string[] }).texts);
  // Empties the log for the hosts of earlier tests, too. Where two checks need the same texts,
  // keep the result: a second call returns only what has come in between.
  platform.reset();
  return texts;
}

/**
 * Brings hits down to `path name`, so that a test can compare them as strings; the other fields of
 * the answer stay as they are. Without `topK` the host chooses how many.
 */
const search = async (query: string, topK?: number, unsaved: string[] = []) => {
  const { hits = [], ...answer } = await desktopIDE.ragSearch({ query, unsaved, ...(topK && { topK }) });
  return { ...answer, found: hits.map(({ path, name }) => `${path} ${name}`) };
};

// Hosts of earlier tests go on in this process, and still ask theirs.
beforeEach(async () => {
  host = undefined;
  platform = await startPlatform();
});
afterEach(() => platform.close());

test('what speaks of the same thing is found, in texts that may leave the machine alone', async () => {
  await start({
    'src/money.js': 'export function roundPrice(price) {\n  return Math.round(price);\n}\nfunction open() {}',
    'src/door.js': '// password: hunter22\nlock();',
    'server.pem': 'price price price',
    'photo.js': 'price\0',
  });
  // Four chunks: `roundPrice`, `open`, `door.js` as a whole and `shop.css`. The key file and the
  // one with a NUL byte add none, and just the two functions count as symbols.
  expect(await desktopIDE.ragRebuild({})).toMatchObject({ chunkCount: 4, symbolCount: 2, building: false });
  const texts = embedded().join('\n');
  expect(texts).toContain('Symbol: roundPrice (function)');
  expect(texts).not.toMatch(/hunter22|server\.pem/);

  const { found, symbolMap } = await search('where do we round prices?', 1);
  expect(found).toEqual(['src/money.js roundPrice']);
  expect(symbolMap).toContain('src/money.js | function | roundPrice | 1-3');
  // The log was emptied above, so it now holds two queries, and the last is this one. With the
  // index complete, a search sends its query and no chunks.
  await search('where is password: hunter22');
  expect(embedded().at(-1)).toBe('Search query: where is password: [REDACTED]');
});

test('what git leaves out stays here, unless the open folder itself lies in such a place', async () => {
  await start({
    '.gitignore': 'customers/\n*.local.js\n',
    'customers/2026/march.js': 'Ada,Vienna',
    'src/a.local.js': 'seat("Vienna");',
    'src/a.js': 'shop();',
    // A repository of its own.
    'parts/till/.gitignore': '/notes.js\n',
    'parts/till/notes.js': 'Vienna',
  });
  // Two repositories, one within the other: the rule in `parts/till` has to count although the
  // outer repository does not look into the inner one.
  const repository = (folder: string) => execFileSync('git', ['init', '--quiet', folder]);
  repository(folderPath);
  repository(join(folderPath, 'parts/till'));
  await desktopIDE.ragRebuild({});
  const { text: bundle } = await desktopIDE.buildComposerBundle({});
  // Texts leave by two ways, the index and the bundle, and both have to keep to the same rules.
  // The check for `shop();` shows that something was sent at all.
  for (const sent of [embedded().join(), bundle]) {
    expect(sent).toContain('shop();');
    expect(sent).not.toContain('Vienna');
  }
  // Its names, too.
  const { text: names = '' } = await desktopIDE.getProjectIndex();
  // The names follow the last line that ends in `#`. Comparing the whole rest shows that no name
  // of an ignored file or folder has slipped in.
  expect(names.split('#\n').at(-1)).toBe('shop.css\nsrc/a.js');

  // Also where git cannot read it: after a crash, and in a working tree whose repository has gone elsewhere.
  writeFileSync(join(folderPath, '.git/index'), 'half an index, since the power went off');
  const { text: afterCrash } = await desktopIDE.buildComposerBundle({});
  // The repository gives way to a file that points to a place that does not exist, as in a working
  // tree that was left behind.
  rmSync(join(folderPath, '.git'), { recursive: true });
  writeFileSync(join(folderPath, '.git'), 'gitdir: /gone/.git/worktrees/w\n');
  const { text: afterMove } = await desktopIDE.buildComposerBundle({});
  rmSync(join(folderPath, '.git'));
  // Now there is no `.git` at all in the open folder, as after unpacking an archive, and the
  // `.gitignore` files are still expected to count.
  const { text: unpacked } = await desktopIDE.buildComposerBundle({});
  for (const sent of [afterCrash, afterMove, unpacked]) {
    expect(sent).toContain('shop();');
    expect(sent).not.toContain('Vienna');
  }

  // The home folder becomes a repository that ignores whatever is in it, the open folder included.
  // Taken at its word, that would leave nothing to send. "Vienna" stands only in files that a
  // `.gitignore` names, so finding it shows that the rules have given way.
  write({ '../.gitignore': '*' });
  repository(host!.home.folder);
  await desktopIDE.ragRebuild({});
  expect(embedded().join()).toContain('Vienna');
});

test('only code goes along by itself, all texts once somebody has let them', async () => {
  // Data and saved pages carry the name Hilde, and pages of the program have a `<p>` of their own,
  // so that two checks decide about the whole list. The stylesheets are there, though empty, so
  // that links to them lead somewhere. A new case needs one of these two marks.
  await start({
    'patients.csv': 'Hilde Brandt;dementia',
    'export.json': '{"name":"Hilde"}',
    'staff.yaml': 'name: Hilde',
    'backup/dump': 'Hilde',
    'ideas.mm': '<map><node TEXT="Hilde"/></map>',
    'wards.ipynb': '{"cells":["Hilde"]}',
    'reports/may.html': '<td>Hilde</td>',
    'package.json': '{"name":"ward"}',
    'site/index.html': '<p>Ward</p><link rel=stylesheet href=site.css><a href=pages/about.html>',
    'site/site.css': '',
    'site/pages/about.html': '<!doctype html><link rel="stylesheet" href="../site.css"><p>About</p>',
    'site/pages/foot.html': '<p>Foot</p><a href=about.html>About</a>',
    'site/invoices/may.html':
      '<?xml version="1.0"?><html><a href="https://bank.example/pay.html">Hilde, 480 EUR</a>',
    'site/mail.htm': '<html><link rel=File-List href="mail-Dateien/filelist.xml">Hilde',
    'site/beds.htm': '<html><script>tabs()</script>Hilde',
    'site/beds_files/sheet001.htm': '<html><link rel=Stylesheet href=stylesheet.css><td>Hilde',
    'site/beds_files/stylesheet.css': '.hilde {}',
    'site/table.html': '<table><td>Hilde</td></table>',
    'site/account.html': '<html><link href="/static/bank.css"><script>user()</script>Hilde',
    'chat/messages.html': '<html><link href="css/chat.css"><a href="messages2.html">Hilde',
    'chat/messages2.html': '<html><link href="css/chat.css">Hilde',
    'chat/css/chat.css': '',
    'letters/hilde.html': '<!doctype html><link rel="stylesheet" href="print.css"><p>Dear Hilde</p>',
    'letters/print.css': '',
    // Put into the folder of a site.
    'site/chat/messages.html': '<html><link href="css/chat.css"><a href="messages2.html">Hilde',
    'site/chat/messages2.html': '<html><link href="css/chat.css">Hilde',
    'site/chat/css/chat.css': '',
    'templates/bed.html': '<p>Bed</p>{{ number }}',
    'views/wards.jsp': '<p>Wards</p><% list(); %>',
    'exports/may.aspx': '<table><td>Hilde</td></table>',
    'views/menu.html': '<p>Menu</p><a th:href="@{/bed}"></a>',
    'public/board.html': '<html><link href="/css/board.css"><p>Board</p>',
    'public/css/board.css': '',
    'web/base.html': '<!doctype html><p>Base</p>{{template "main"}}',
    'web/plot.html': '<!doctype html><script>label = "{{name}}"</script>Hilde',
    'popup/popup.html': '<!doctype html><p>Popup</p><script src="popup.js"></script>',
    'popup/popup.js': '',
    'ward.py': 'ward()',
  });
  await desktopIDE.ragRebuild({});
  const { text = '' } = await desktopIDE.buildComposerBundle({});
  for (const sent of [embedded().join(), text]) {
    const pages = ['Ward', 'About', 'Foot', 'Bed', 'Wards', 'Menu', 'Base', 'Board', 'Popup'];
    const ofProgram = ['"ward"', 'ward()', ...pages.map((name) => `<p>${name}</p>`)];
    // Filtering for what is missing, instead of checking for true, makes a failure name the pages
    // that were not sent.
    expect(ofProgram.filter((each) => !sent.includes(each))).toEqual([]);
    expect(sent).not.toContain('Hilde');
  }
  // The same file that was held back above goes along once it is named in `shown`, though it is no
  // code.
  const { text: named } = await desktopIDE.buildComposerBundle({ shown: [join(folderPath, 'patients.csv')] });
  expect(named).toContain('Hilde Brandt');

  await desktopIDE.sendAllTexts({ isOn: true });
  await desktopIDE.ragRebuild({});
  expect(embedded().join()).toContain('name: Hilde');
  // No rebuild follows here: the bundle has to obey the switch at once, whatever the index still
  // holds.
  await desktopIDE.sendAllTexts({ isOn: false });
  expect((await desktopIDE.buildComposerBundle({})).text).not.toContain('Hilde');
});

test('what somebody has taken back is found no more, also while the index still has it', async () => {
  await start({ 'staff.yaml': 'name: Hilde', 'ward.py': 'ward()' });
  // The whole answer as one string, so that a name is noticed in a preview, in the content or in
  // the symbol map alike.
  const hits = async () => JSON.stringify(await desktopIDE.ragSearch({ query: 'Who is Hilde in the ward?' }));
  await desktopIDE.ragRebuild({});
  await desktopIDE.sendAllTexts({ isOn: true });
  expect(await hits()).toContain('name: Hilde');
  await desktopIDE.sendAllTexts({ isOn: false });
  // It cannot follow.
  platform.script(EMBED, json({ error: 'Busy' }, 503));
  write({ 'late.py': 'late()' });
  const listed = async () => JSON.stringify(await desktopIDE.listFolderTree(folderPath));
  // The host's listing may lag behind the disk. Without this wait the search could run before the
  // host has noticed the change.
  await eventually(async () => (await listed()).includes('late.py'), 'the new file');
  const told = await hits();
  // Shows that the search still answers; otherwise the next check would pass on an empty result.
  expect(told).toContain('ward()');
  expect(told).not.toContain('name: Hilde');
});

test('what somebody has deleted leaves no more, though it is not saved yet, or the index cannot follow', async () => {
  await start({ 'ward.js': 'function ward() {\n  // Hilde\n}', 'door.js': 'function door() {}' });
  const unsaved = [join(folderPath, 'ward.js')];
  // Joins what came back with what went to the platform, so that one check covers both. It also
  // empties the log, and each call is therefore judged by itself.
  const sent = async (asked = {}) => {
    const answer = await desktopIDE.ragSearch({ query: 'Who opens the door of the ward?', ...asked });
    return JSON.stringify(answer) + embedded().join();
  };
  // There is no index yet, so this covers the files read on the spot; the next lines cover the
  // index itself. `ward.js` still has its old text on the disk in both cases.
  expect(await sent({ unsaved })).toContain('door()');
  await desktopIDE.ragRebuild({ unsaved });
  expect(await sent({ unsaved })).not.toContain('Hilde');
  // Closed as it was.
  await eventually(async () => (await sent()).includes('Hilde'), 'the text of the file');

  platform.script(EMBED, json({ error: 'Busy' }, 503));
  // The name goes from the file while the platform refuses new vectors. The chunk that the index
  // learned earlier still has it, and must not be given out.
  write({ 'ward.js': 'function ward() {}', 'late.js': 'late()' });
  const listed = async () => JSON.stringify(await desktopIDE.listFolderTree(folderPath));
  await eventually(async () => (await listed()).includes('late.js'), 'the new file');
  const told = await sent();
  expect(told).toContain('door()');
  expect(told).not.toContain('Hilde');
});

test('of letters, and of all that lies among the documents of a person, nothing is sent before they want it', async () => {
  // `../` puts these into the home folder, beside the one that `start` opens. `menu.js` is code by
  // its ending, but belongs to a saved page.
  await start({
    '../Documents/diary.js': 'dear();',
    '../letters/june.txt': 'Dear Hilde',
    '../letters/Bank.html': '<p>Rent</p>',
    '../letters/Bank_files/menu.js': 'menu();',
  });
  // For folders that hold everything of a person. The search there returns without hits and sets
  // `needsClick`, which is what this waits for.
  const opened = async (folder: string) => {
    await desktopIDE.openWorkspace({ folderPath: folder });
    await search('what have I written today?');
    await eventually(async () => (await desktopIDE.ragGetStatus()).needsClick, 'what waits for a click');
  };
  await desktopIDE.openWorkspace({ folderPath: join(host!.home.folder, 'letters') });
  await search('what have I written today?');
  expect(await desktopIDE.getProjectIndex()).toMatchObject({ text: '' });
  await opened(host!.home.folder);
  await opened(host!.home.documents);
  // Not even the queries went out: `search` returns before it asks for vectors, both where no
  // files are left and where a click is awaited.
  expect(embedded()).toEqual([]);
  expect(await desktopIDE.buildComposerBundle({})).toMatchObject({ ok: false });
  expect(await desktopIDE.getProjectIndex()).toMatchObject({ text: '' });
  // Stands for the click. `rebuild` does not ask whether the folder is for everything, so the
  // documents, opened last, are now sent.
  await desktopIDE.ragRebuild({});
  expect(embedded().join()).toContain('dear();');
});

test('nothing is sent because a folder opens; the first prompt finds what it speaks of, and begins the index', async () => {
  await start({ 'src/money.js': 'function roundPrice() {}', 'src/door.js': 'function lock() {}' });
  // Written after the opening, so that the host has a change to react to; the pause that follows
  // gives it time to do so.
  write({ 'src/late.js': 'function late() {}' });
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  expect(embedded()).toEqual([]);
  const { found } = await search('where do we round prices?');
  // Four chunks, from three functions and `shop.css`, come back without any index, the nearest
  // first.
  expect([found.length, found[0]]).toEqual([4, 'src/money.js roundPrice']);
  // The search has begun a rebuild without waiting for it, hence the polling.
  await eventually(async () => (await desktopIDE.ragGetStatus()).chunkCount === 4, 'the index');
  // Each text once, and the query.
  expect(embedded()).toHaveLength(5);
  // The same once there is an index: a change on the disk waits for the next prompt. `search`
  // hands its vectors to `learn` before it starts the rebuild, which is why the count above is 4 +
  // 1 and not 8 + 1.
  write({ 'src/later.js': 'function later() {}' });
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  expect(embedded().join()).not.toContain('later');
  expect((await search('what comes later?')).found).toContain('src/later.js later');
});

test('a first prompt without any word of the project finds what says most of it', async () => {
  // Forty files that look alike compete for fifteen places, and the German question shares no word
  // with them. Both the README and the package file have to get in, in either order.
  const parts = Array.from({ length: 40 }, (_, at) => [`lib/${at}.js`, `round(${at});`]);
  await start({ 'README.md': 'A shop.', 'package.json': '{ "name": "shop" }', ...Object.fromEntries(parts) });
  const { found } = await search('Worum geht es hier?', 15);
  expect(found).toHaveLength(15);
  expect(found.join()).toMatch(/README.*package|package.*README/);
});

test('once somebody has pressed Stop, or opened another folder, nothing more is sent for the index', async () => {
  // With `shop.css` these are 91 chunks. At 16 a batch that makes six requests, so a stop during
  // the first leaves five that must not follow.
  await start(Object.fromEntries(Array.from({ length: 90 }, (_, at) => [`${at}.js`, `round(${at});`])));
  const asked = () => platform.requests(EMBED).length;
  // The delay keeps the first batch on its way long enough for the test to step in, and its 16
  // vectors match the size of the batch.
  const slow = { ...json({ embeddings: Array(16).fill([1, 2]) }), delay: 500 };
  const begin = async () => {
    platform.script(EMBED, slow);
    const before = asked();
    void desktopIDE.ragRebuild({});
    // Waits until the first batch has reached the platform, so that the build is surely under way
    // when the next call comes.
    await expect.poll(asked).toBe(before + 1);
    // It waits for its turn.
    void desktopIDE.ragRebuild({});
  };
  // The pause is three times the delay of the answer: a build that went on would have sent its
  // next batch by then.
  const isOver = async () => {
    const before = asked();
    await new Promise((resolve) => setTimeout(resolve, 1_500));
    expect(asked()).toBe(before);
  };
  await begin();
  // Has to call off two things: the batch on its way, and the rebuild that waits in `next`.
  desktopIDE.ragStop();
  await isOver();
  expect(await desktopIDE.ragGetStatus()).toMatchObject({ building: false });

  await begin();
  // The other folder has code of its own, so the count would also rise if opening it began an
  // index.
  host!.home.write('other/own.js', 'round();');
  await desktopIDE.openWorkspace({ folderPath: join(host!.home.folder, 'other') });
  await isOver();
});

// Two ways to keep files here during a build: a prompt that lists the folder `pay/` among the
// unsaved ones, and the switch for all texts, turned off through the page's own function.
test.each<[string, () => Promise<unknown>]>([
  ['a prompt', () => search('shop', 1, [join(folderPath, 'pay/')])],
  [
    'a click',
    async () => {
      const { sendAllTexts } = await host!.openWindow(() => import('../context/page/all-texts.ts'));
      await sendAllTexts(false);
      await eventually(async () => !(await desktopIDE.ragGetStatus()).building, 'the end');
    },
  ],
])('what %s keeps here while the index is being sent goes no more', async (_, keep) => {
  const june = Array.from({ length: 90 }, (_, at) => [`pay/${at}.txt`, `june: ${at}`]);
  await start(Object.fromEntries(june));
  await desktopIDE.sendAllTexts({ isOn: true });
  // Unlike a delay, this answer stays away until `release`, so that `keep` is sure to happen in
  // the middle of the first batch.
  const slow = held(json({ embeddings: Array(16).fill([1, 2]) }));
  platform.script(EMBED, slow);
  const isOver = desktopIDE.ragRebuild({});
  await eventually(() => platform.requests(EMBED).length, 'the first texts');
  // Drops the first batch from the log. It went out before anything was ruled out, and may name
  // June.
  embedded();
  await keep();
  // In the case of the prompt, `build` now sees that `unsaved` is another set than at the start.
  // It prepares anew, without `pay/`, instead of going on with the old list.
  slow.release();
  await isOver;
  await search('shop');
  // With the `s` flag the dot also passes line breaks: no "june" may stand anywhere in the texts,
  // and "shop" has to.
  expect(embedded().join()).toMatch(/^(?!.*june).*shop/s);
});

test('only what has changed is sent again, also after a restart', async () => {
  await start({ 'a.js': 'function one() {}\nfunction two() {}', 'b.js': 'function three() {}' });
  await desktopIDE.ragRebuild({});
  // The functions `one`, `two` and `three`, and `shop.css`.
  expect(embedded()).toHaveLength(4);
  rmSync(join(folderPath, 'b.js'));
  // A second host over the same home finds the index file of the first. `one` and `shop.css` read
  // as before and keep their vectors, so just `two` is sent.
  await start({ 'a.js': 'function one() {}\nfunction two() { three(); }' });
  await desktopIDE.ragRebuild({});
  expect(embedded()).toEqual([expect.stringContaining('Symbol: two')]);
  // Nine is more than there is, so this lists the whole index: `three` has gone with its file.
  // Sorting takes the scores out of the comparison.
  expect((await search('three', 9)).found.sort()).toEqual(['a.js one', 'a.js two', 'shop.css shop.css']);
});

test('nothing goes along from where a link leads that a pull has put in the place of a folder', async () => {
  await start({ 'lib/a.js': 'one();', '../diary/today.md': 'Dear diary' });
  await desktopIDE.ragRebuild({});
  rmSync(join(folderPath, 'lib'), { recursive: true });
  // The target counts from where the link lies, so `lib` now leads out of the open folder to the
  // diary beside it.
  symlinkSync('../diary', join(folderPath, 'lib'));
  const { text } = await desktopIDE.getProjectIndex();
  await desktopIDE.ragRebuild({});
  // The log goes back to the start and covers both builds, before the link and after it.
  expect(embedded().join()).not.toContain('diary');
  expect(text).not.toContain('today.md');
});

test('of the folders opened long ago none keeps an index', async () => {
  await start();
  const folder = join(host!.home.userData, 'rag-index');
  const old = Array.from({ length: 30 }, (_, at) => `old${at}.json`);
  for (const [at, name] of old.entries()) {
    host!.home.write(relative(host!.home.folder, join(folder, name)), '{}');
    // Sets the times to 1 up to 30 seconds after the epoch: `old0` is the oldest, `old29` the
    // latest, and the index built below is newer than them all.
    utimesSync(join(folder, name), at + 1, at + 1);
  }
  await desktopIDE.ragRebuild({});
  const left = readdirSync(folder);
  // Twenty stay: the new index and the 19 latest of the old ones, `old11` to `old29`. That makes
  // `old10` the last one to go, which the next check looks at.
  expect(left).toHaveLength(20);
  expect(left).not.toContain('old10.json');
  expect(left.filter((name) => !old.includes(name))).toHaveLength(1);
});

test('a new file is found by the next prompt', async () => {
  await start();
  await desktopIDE.ragRebuild({});
  write({ 'late.js': 'function lateGuest() {}' });
  // Each try is a prompt of its own, since it may take the host a moment to notice the file.
  const isFound = async () => (await search('late guest', 1)).found[0] === 'late.js lateGuest';
  await eventually(isFound, 'the new file');
});

test('another folder never answers, and nothing leaves the machine before a sign-in', async () => {
  await start();
  await desktopIDE.ragRebuild({});
  const other = join(folderPath, '..', 'other');
  mkdirSync(other);
  await desktopIDE.openWorkspace({ folderPath: other });
  expect((await search('shop')).found).toEqual([]);
  embedded();
  await start({}, { isSignedIn: false });
  // The home is the same, so the index from before still lies on the disk. Without an account
  // `build` returns before it looks there, hence the 0.
  expect(await desktopIDE.ragRebuild({})).toMatchObject({ needsSignIn: true, chunkCount: 0 });
  expect((await search('shop')).found).toEqual([]);
  expect(embedded()).toEqual([]);
});

test('a failed build says why, and the earlier index goes on', async () => {
  await start({ 'a.js': 'function one() {}' });
  await desktopIDE.ragRebuild({});
  const told: RagIndexStatus[] = [];
  // Gathers each status as it comes, because a later one could take the place of the failure
  // before the test looks.
  desktopIDE.onRagStatus((status) => told.push(status));
  const lastError = 'The quota is used up.';
  write({ 'shop.css': 'A shop for books.' });
  // This answer has no `embeddings`, so `vectorsFor` throws with the text of `error`, which ends
  // up in `lastError`.
  platform.script(EMBED, json({ error: lastError }));
  await desktopIDE.ragRebuild({});
  await eventually(() => told.find((status) => status.lastError), 'the failure');
  // The failed build keeps the counts from before: two chunks, `one` and `shop.css`.
  expect(told).toContainEqual(expect.objectContaining({ lastError, building: false, chunkCount: 2 }));
  expect((await search('one', 1)).found).toEqual(['a.js one']);
});

test('vectors of another kind take the place of the earlier ones', async () => {
  await start({ 'a.js': 'function one() {}' });
  await desktopIDE.ragRebuild({});
  write({ 'a.js': 'function two() {}' });
  const vectors = (...embeddings: number[][]) => json({ embeddings });
  // In the order of the requests: the changed function, then `shop.css`, whose text is the same
  // but whose old vector no longer fits, then the query. `toUnit` brings [0, 3] to [0, 1], so the
  // query and `shop.css` have a cosine of 1.
  platform.script(EMBED, vectors([1, 0]), vectors([0, 3]), vectors([0, 1]));
  expect(await desktopIDE.ragRebuild({})).toMatchObject({ ok: true, chunkCount: 2 });
  expect((await search('anything', 1)).found).toHaveLength(1);
});

test('in a project larger than its index, a function in any file is found', async () => {
  const files = Array.from({ length: 700 }, (_, at) => [`lib/part-${at}.js`, `function part${at}() {}`]);
  await start({ 'src/money.js': 'function roundPrice() {}', ...Object.fromEntries(files) });
  // Makes this the oldest of 702 files, so that it is among those for which the index of 600 has
  // no room.
  utimesSync(join(folderPath, 'src/money.js'), 1, 1);
  expect(await desktopIDE.ragRebuild({})).toMatchObject({ pathsCount: 600, chunkCount: 600 });
  expect((await search('where do we round prices?', 1)).found).toEqual(['src/money.js roundPrice']);
  // The 600 chunks of the index, the query, and `roundPrice`, which the search read from beyond
  // the index because it shares words with the query.
  expect(embedded()).toHaveLength(600 + 2);
});

test('a prompt takes along what was found, and goes without it when the platform stalls', async () => {
  await start({ 'src/money.js': 'function roundPrice() {}', 'src/door.js': 'function lock() {}' });
  await desktopIDE.ragRebuild({});
  const { buildContext, adoptFolder, createAudit } = await host!.openWindow(async () => {
    const { installRetrieval } = await import('./page/install.ts');
    installRetrieval();
    return {
      ...(await import('../context/page/context.ts')),
      ...(await import('../context/redact.ts')),
      ...(await import('../workspace/page/folder.ts')),
    };
  });
  await adoptFolder(folderPath);
  // Without a second argument the signal comes from a controller that nobody aborts. Each call has
  // a fresh audit, so nothing ruled out in one prompt carries over to the next.
  const ask = (prompt: string, { signal } = new AbortController()) =>
    buildContext(prompt, {
      mode: 'ask',
      images: [],
      audit: createAudit(),
      signal,
      wanted: [],
      recent: [],
      note() {},
      noteStep() {},
      noteSent() {},
      offer() {},
    });
  const found = { path: 'src/money.js', kind: 'function', name: 'roundPrice', start_line: 1, end_line: 1 };
  // A prompt goes without it where that takes long, as on a busy machine.
  const patience = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(new AbortController().signal);
  const context = await ask('Where do we round prices?');
  expect((context.rag_hits as object[])[0]).toMatchObject(found);
  // A chunk has the place and the content but no score; the score goes with `rag_hits`.
  expect(context.rag_chunks![0]).toEqual({ ...found, content: 'function roundPrice() {}' });
  expect(context.files[0]).toMatchObject({ path: 'src/money.js' });
  expect(context).toMatchObject({
    codebase_symbol_map: expect.stringContaining('roundPrice'),
    project_index: expect.stringContaining('\nsrc/door.js'),
  });
  expect((await ask('Rename roundPrice all over the @codebase')).files[0]).toMatchObject({
    path: 'src/money.js',
  });
  // The search for the symbol keeps what is called `lock` or speaks of it. The search for the
  // prompt itself brings the rest, and a chunk that both have found is listed once.
  const { rag_chunks } = await ask('Explain @symbol:lock and how prices are rounded');
  expect(rag_chunks!.map((chunk) => (chunk as { name: string }).name)).toEqual([
    'lock',
    'roundPrice',
    'shop.css',
  ]);
  expect((await ask('Hello!')).rag_hits).toBeUndefined();
  // The last part depends on real time limits, so the mock has to go first.
  patience.mockRestore();

  embedded();
  const stop = new AbortController();
  // Not awaited, so that the stop comes before the query has left. The second of waiting below
  // would bring to light one that leaves late.
  const stopped = ask('My salary is 41000, is that fair?', stop);
  stop.abort();
  await stopped;
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(embedded()).toEqual([]);

  // The answer takes twice as long as the test allows, so the prompt can pass only by giving up on
  // it.
  platform.script(EMBED, { ...json({}), delay: 60_000 });
  const asked = performance.now();
  expect((await ask('Where do we round prices?')).rag_hits).toBeUndefined();
  expect(performance.now() - asked).toBeLessThan(30_000);
});

test('a build that failed on the way goes on where it stopped', async () => {
  const vectors = json({ embeddings: Array.from({ length: 16 }, () => [1, 0]) });
  // The answers are used in this order: a full batch, a refusal, and one vector for the chunk that
  // is left.
  platform.script(
    EMBED,
    vectors,
    json({ message: 'Too many requests' }, 429),
    json({ embeddings: [[0, 1]] }),
  );
  await start({ 'a.js': Array.from({ length: 16 }, (_, at) => `function f${at}() {}`).join('\n') });
  // The first call fails at its second batch, so this has to ask again. The 17 are sixteen
  // functions and `shop.css`.
  await eventually(async () => (await desktopIDE.ragRebuild({})).chunkCount === 17, 'the index');
  const sizes = platform.requests(EMBED).map(({ body }) => (body as { texts: string[] }).texts.length);
  // The first batch was learned before the second was refused. The next build therefore sends one
  // text again, not 17.
  expect(sizes).toEqual([16, 1, 1]);
});
