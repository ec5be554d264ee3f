/*
 * Builds real repositories in the home folder of a newly opened host and asks about them through
 * the calls that the page uses. Wherever a configuration can name a program there stands one that
 * writes its name into a log, so an empty log after `askAll` shows that the look has started
 * nothing. Plain git in the same home plays the person's terminal: it lays the scene, and in
 * several tests it shows at the end that the same programs do start there. Laying the scene can
 * start them as well, so the log has to be empty again before the look begins.
 */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { openHost } from '../../../../test/in-process.ts';
import type { MayAsk } from '../../consent/channels.ts';

// What the machine itself sets for git, such as Git LFS, has no part in this.
process.env.GIT_CONFIG_NOSYSTEM = '1';

/**
 * Commits need a name and an address, and one test switches to `main`. Git by default refuses to
 * clone a submodule from a neighbouring folder, so without the last entry `submodule add ../part`
 * would fail.
 */
const ADA = `
[user]
	name = Ada
	email = ada@example.com
[init]
	defaultBranch = main
[protocol "file"]
	allow = always
`;

/** `trap(name)` is a program that writes its name down and passes on what it gets; `started` tells what has run. */
async function openPerson() {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { home } = host;
  const log = join(home.folder, 'started');
  // The script has to serve in many roles. Given a file, as for a text conversion, it prints that.
  // Without a word `cat ""` fails and the second `cat` passes on its input, as a filter must. A
  // folder is not read at all, and `exit 0` keeps git from taking the run for a failure.
  const trap = (name: string) => {
    const path = home.write(
      `traps/${name}`,
      `#!/bin/sh\necho '${name}' >> '${log}'\n[ -d "$1" ] || cat "$1" || cat\nexit 0\n`,
    );
    chmodSync(path, 0o755);
    return path;
  };
  // An empty folder means the home itself, which is how repositories are cloned or made beside the
  // others.
  const gitIn = (folder: string, ...args: string[]) => gitAt(join(home.folder, folder), home.env)(...args);
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  return {
    home,
    ide,
    gitIn,
    trap,
    // Git may start one program many times and in changing order, so each name counts once and
    // they are sorted. No log yet means that nothing has run.
    started: () => (existsSync(log) ? [...new Set(readFileSync(log, 'utf8').trim().split('\n'))].sort() : []),
    forget: () => rmSync(log, { force: true }),
    open: (folder: string) => ide.openWorkspace({ folderPath: join(home.folder, folder) }),
    /** All that the page asks the host about a repository. */
    async askAll() {
      // The files come first, because the differences are asked for by their paths. Where the host
      // refuses, `files` is missing and there are no differences to ask for.
      const { files } = await ide.getGitFiles();
      return {
        status: await ide.getGitStatus(),
        files: files && Object.fromEntries(files.map(({ filePath, status }) => [filePath, status])),
        differences: await Promise.all((files ?? []).map(({ filePath }) => ide.gitDiffFile({ filePath }))),
        branches: await ide.getGitBranches(),
        history: await ide.getGitHistory(),
        remotes: await ide.gitGetRemotes(),
        sync: await ide.gitSyncStatus(),
        merge: await ide.gitMergeStatus(),
        context: await ide.gitCommitContext({}),
      };
    },
  };
}

type Person = Awaited<ReturnType<typeof openPerson>>;

/** A repository with one commit. */
function makeRepository({ home, gitIn }: Person, folder: string, files: Record<string, string>) {
  mkdirSync(join(home.folder, folder), { recursive: true });
  for (const [name, text] of Object.entries(files)) home.write(join(folder, name), text);
  gitIn(folder, 'init', '-q');
  // Files are there before `add`, so a `.gitattributes` among them already sends the others
  // through their filters into this first commit.
  gitIn(folder, 'add', '.');
  gitIn(folder, 'commit', '-qm', 'Begin');
}

/** As an archive leaves them: git knows none of the times. */
function touch({ home }: Person, folder: string, ...names: string[]) {
  // A time other than the one in the index makes git read the file again, and so start its filter,
  // even where the text is the same.
  for (const name of names) utimesSync(join(home.folder, folder, name), 1_000_000_000, 1_000_000_000);
}

/** What a configuration can name for git to run, by its key. */
const PROGRAMS = `
core.fsmonitor core.sshCommand core.gitProxy core.askPass core.editor core.pager core.alternateRefsCommand
pager.status pager.diff pager.log sequence.editor interactive.diffFilter credential.helper gpg.program gpg.ssh.program
gpg.ssh.defaultKeyCommand diff.external diff.odd.command diff.odd.textconv merge.odd.driver uploadpack.packObjectsHook
remote.origin.uploadpack remote.origin.receivepack alias.status alias.diff alias.log alias.rev-parse alias.config
trailer.odd.command filter.odd.clean filter.odd.smudge filter.odd2.process filter.odd.2.clean`
  .trim()
  .split(/\s+/);

function setTraps({ home, gitIn, trap }: Person, folder: string) {
  for (const key of PROGRAMS) {
    // An alias runs a program only with "!" in front; without it git takes the value for one of
    // its own commands. Git ignores aliases named like its own commands, so `config` goes on
    // working here.
    gitIn(folder, 'config', key, key.startsWith('alias.') ? `!${trap(key)}` : trap(key));
  }
  // These make plain commands do more, and so reach more programs: `log` checks signatures, and
  // `diff` goes into submodules. Colours that are always on would also put codes into what the
  // host has to parse.
  const settings = {
    'filter.odd.required': 'true',
    'log.showSignature': 'true',
    'diff.submodule': 'diff',
    'diff.ignoreSubmodules': 'none',
    'status.submoduleSummary': 'true',
    'color.ui': 'always',
  };
  for (const [key, value] of Object.entries(settings)) gitIn(folder, 'config', key, value);
  // In a submodule ".git" is a file that leads elsewhere, so git is asked where the hooks belong.
  const place = gitIn(folder, 'rev-parse', '--absolute-git-dir').trim();
  for (const name of ['post-index-change', 'reference-transaction', 'pre-auto-gc', 'fsmonitor-watchman']) {
    mkdirSync(join(place, 'hooks'), { recursive: true });
    // The trap gets no word from the hook and would read its input. The empty input lets it end at
    // once.
    writeFileSync(join(place, 'hooks', name), `#!/bin/sh\n${trap(name)} </dev/null\n`, { mode: 0o755 });
  }
  // Three kinds of filter: a plain one, a `process`, and one with a dot in its name. In
  // `filter.odd.2.clean` the name is all between the first and the last dot, "odd.2".
  home.write(
    join(folder, '.gitattributes'),
    '*.txt filter=odd diff=odd merge=odd\n*.two filter=odd2\n*.three filter=odd.2\n',
  );
}

test('a look at a repository starts none of the programs that its configuration names', async () => {
  const person = await openPerson();
  const { home, ide, gitIn, started, forget, trap } = person;
  const texts = {
    'a.txt': 'one\n',
    'b.two': 'one\n',
    'c.three': 'one\n',
    'd.four': 'one\n',
    'e.txt': 'one\n',
  };
  makeRepository(person, 'part', texts);
  makeRepository(person, 'shop', texts);
  gitIn('shop', 'submodule', '--quiet', 'add', '../part', 'part');
  gitIn('shop', 'commit', '-qm', 'Add the part');
  // The first empty line ends the headers of a commit, so the signature goes in just before it.
  // Its further lines begin with a space, or git would take them for new headers. With
  // `log.showSignature` this gives `log` something to check with `gpg.program`.
  const commit = gitIn('shop', 'cat-file', 'commit', 'HEAD').replace(
    '\n\n',
    '\ngpgsig -----BEGIN PGP SIGNATURE-----\n \n x\n -----END PGP SIGNATURE-----\n\n',
  );
  home.write('commit', commit);
  // The changed text becomes a commit of its own with the same parent and files, and the branch
  // moves to it. History therefore still has two commits.
  gitIn('shop', 'reset', '-q', gitIn('shop', 'hash-object', '-t', 'commit', '-w', '../commit').trim());
  gitIn('shop', 'remote', 'add', 'origin', `ext::${trap('remote')}`);

  home.write('shop/part/a.txt', 'new\n');
  // This commit is made before the traps are set. It leaves the submodule at another commit than
  // `shop` has recorded, so a look at `shop` has a reason to go into it.
  gitIn('shop/part', 'commit', '-qam', 'Change the part');

  for (const folder of ['shop', 'shop/part']) {
    setTraps(person, folder);
    for (const name of Object.keys(texts)) {
      // `e.txt` keeps its text and only gets another time, so git must filter it to find out that
      // nothing has changed.
      if (name !== 'e.txt') home.write(join(folder, name), 'two\n');
    }
    touch(person, folder, 'e.txt');
  }
  gitIn('shop/part', 'config', 'filter.inner.clean', trap('inner'));
  appendFileSync(join(home.folder, 'shop/part/.gitattributes'), '*.four filter=inner\n');
  // The configuration goes on in other files.
  gitIn('shop', 'config', 'extensions.worktreeConfig', 'true');
  // Only with the extension set above does this go into a file of its own; otherwise it would land
  // in the ordinary configuration.
  gitIn('shop', 'config', '--worktree', 'filter.three.process', trap('worktree'));
  // The path counts from `.git`, so it means `shop/more`. That does not exist yet, and git passes
  // over a missing one.
  gitIn('shop', 'config', 'include.path', '../more');
  appendFileSync(join(home.folder, 'shop/.gitattributes'), '*.four filter=four\n*.five filter=three\n');
  home.write('shop/f.five', 'one\n');
  // Settings given with `-c` win over those in files. The empty `process` lets the file be staged
  // without the trap, which could not answer in the way git expects of such a filter.
  gitIn('shop', '-c', 'core.fsmonitor=false', '-c', 'filter.three.process=', 'add', 'f.five');
  home.write('shop/f.five', 'two\n');
  // Staging writes the index, which starts the `post-index-change` hook.
  forget();

  await person.open('shop');
  const seen = await person.askAll();
  // The first letter stands for the index, the second for the working tree: " M" is changed but
  // not staged, "AM" is newly staged and changed since.
  expect(seen.files).toMatchObject({
    'a.txt': ' M',
    'b.two': ' M',
    'c.three': ' M',
    'd.four': ' M',
    'f.five': 'AM',
  });
  expect(seen.history.commits).toMatchObject([{ message: 'Add the part' }, { message: 'Begin' }]);
  // Only now does the filter "four" of `d.four` exist. Settings remembered from the first look
  // would not know it, and it would start in the second.
  home.write('shop/more', `[filter "four"]\n\tclean = "${trap('included')}"\n`);
  await person.askAll();
  // It looks at the submodules before it asks.
  expect(await ide.gitSwitchBranch({ name: 'main' })).toMatchObject({ ok: false, asks: {} });
  await person.open('shop/part');
  await person.askAll();
  expect(started()).toEqual([]);

  // In a terminal they do start.
  gitIn('shop', 'status');
  gitIn('shop', '-c', 'core.fsmonitor=false', 'diff');
  gitIn('shop', 'log', '-1');
  // This gives the empty list above its meaning: the traps work, also the one for the signature
  // and the one from the included file.
  expect(started()).toEqual(
    expect.arrayContaining([
      'core.fsmonitor',
      'diff.external',
      'filter.odd.clean',
      'gpg.program',
      'included',
    ]),
  );
});

test('no word of others is an option for a mere look: it would write files elsewhere, or start programs', async () => {
  const person = await openPerson();
  const { home, ide, gitIn, trap, started, open } = person;
  makeRepository(person, 'shop', { 'a.txt': 'one' });
  gitIn('shop', 'config', 'diff.external', trap('external'));
  await open('shop');
  const notes = home.write('notes.txt', 'mine');
  // In what `git push` is given, "+" means force and the source ends at the colon. What remains of
  // `+--output=…:x` is a word that `log` or `diff` would take for an option and write over the
  // notes.
  for (const words of [
    `+--output=${notes}:x`,
    `origin +--output=${notes}:x`,
    'origin HEAD +--ext-diff:x +-p:x',
  ])
    await ide.agentPublishes({ command: `git push ${words}`, ruledOut: [] });
  expect(readFileSync(notes, 'utf8')).toBe('mine');

  home.write('shop/.git/rebase-merge/onto', 'HEAD');
  home.write('shop/.git/rebase-merge/orig-head', `--output=${notes}`);
  await ide.gitMergeAbort({});
  // Joined into a range, the word would become `--output=…/notes.txt...HEAD`, and git would take
  // all of that for the name of the file to write.
  expect(existsSync(`${notes}...HEAD`)).toBe(false);
  expect(started()).toEqual([]);
});

test('a repository counts only where its files lie beside its ".git"', async () => {
  const person = await openPerson();
  const { home, ide, gitIn } = person;
  makeRepository(person, 'private', { 'diary.txt': 'Secret\n' });
  home.write('private/diary.txt', 'Secret too\n');
  const leads: Record<string, (folder: string) => void> = {
    'files elsewhere': (folder) => gitIn(folder, 'config', 'core.worktree', join(home.folder, 'private')),
    'files above': (folder) => gitIn(folder, 'config', 'core.worktree', home.folder),
    "another's data": (folder) => {
      rmSync(join(home.folder, folder, '.git'), { recursive: true });
      home.write(join(folder, '.git'), 'gitdir: ../private/.git\n');
    },
    "a link to another's data": (folder) => {
      rmSync(join(home.folder, folder, '.git'), { recursive: true });
      symlinkSync('../private/.git', join(home.folder, folder, '.git'));
    },
    "another's commits": (folder) => {
      // The path counts from the folder's own `.git`. Index and HEAD stay here, while commits and
      // objects come from `private`.
      home.write(join(folder, '.git/commondir'), '../../private/.git\n');
    },
    "another's working tree": (folder) => {
      gitIn('private', 'worktree', 'add', '-q', '--detach', '../side');
      rmSync(join(home.folder, folder, '.git'), { recursive: true });
      home.write(join(folder, '.git'), 'gitdir: ../private/.git/worktrees/side\n');
    },
  };
  for (const [name, lead] of Object.entries(leads)) {
    makeRepository(person, name, { 'a.txt': 'one\n' });
    await person.open(name);
    // The folder is accepted first and stays open while `lead` changes it, so the refusal cannot
    // come from an earlier answer.
    expect(await ide.getGitStatus(), name).toMatchObject({ ok: true });
    lead(name);
    const { status, ...others } = await person.askAll();
    const refused = { ok: false, message: expect.stringContaining('lie elsewhere') };
    expect(status, name).toMatchObject(refused);
    // "Begin" is the message of each first commit made here, so not even the history of the folder
    // itself may show.
    expect(JSON.stringify(others)).not.toMatch(/diary|Secret|Begin/);
    expect(await ide.gitStageFile({ filePath: 'a.txt' }), name).toMatchObject(refused);
    expect(await ide.gitCommit({ message: 'Take it' }), name).toMatchObject(refused);
    expect(await ide.gitInit(), name).toMatchObject(refused);
  }
  // The data of a repository among the files make them none.
  gitIn('', 'init', '-q', '--bare', 'bare');
  await person.open('bare');
  expect(await ide.getGitStatus()).toMatchObject({
    ok: false,
    message: expect.stringContaining('lie elsewhere'),
  });
  expect(await ide.gitInit()).toMatchObject({ ok: false });
});

test('a look fetches nothing of what is still with the server', async () => {
  const person = await openPerson();
  const { home, gitIn, started, trap } = person;
  makeRepository(person, 'hub', { 'a.txt': 'one\n' });
  gitIn('hub', 'config', 'uploadpack.allowFilter', 'true');
  gitIn(
    '',
    'clone',
    '-q',
    '--filter=blob:none',
    '--no-checkout',
    `file://${join(home.folder, 'hub')}`,
    'shop',
  );
  // Set after the clone, which needs the real program. From here on, fetching anything starts the
  // trap.
  gitIn('shop', 'config', 'remote.origin.uploadpack', trap('uploadpack'));
  // Fills the index without writing files or needing their contents. Git can then tell that
  // `a.txt` differs by hashing it, without the old text.
  gitIn('shop', 'read-tree', 'HEAD');
  home.write('shop/a.txt', 'two\n');
  await person.open('shop');
  const { files, history, differences, context } = await person.askAll();
  expect(files).toEqual({ 'a.txt': ' M' });
  // These need the old text and have to say that it is missing; the files and the history need
  // only commits and folders.
  for (const answer of [...differences, context]) {
    expect(answer).toMatchObject({ ok: false, message: expect.stringContaining('still on its server') });
  }
  expect(history.commits).toHaveLength(1);
  expect(started()).toEqual([]);
  // Here git does try to fetch, and fails because the trap does not answer like a server.
  expect(() => gitIn('shop', 'diff')).toThrow();
  expect(started()).toEqual(['uploadpack']);
});

test('what git cannot compare does not pass for unchanged', async () => {
  const person = await openPerson();
  const { home, gitIn } = person;
  makeRepository(person, 'shop', { 'a.txt': 'one\n' });
  const blob = gitIn('shop', 'rev-parse', 'HEAD:a.txt').trim();
  // Git keeps a loose object under the first two digits of its id, so one that begins "abcd" lies
  // in `ab/cd…`. Without it the old text is gone, though the index still names it.
  rmSync(join(home.folder, 'shop/.git/objects', blob.slice(0, 2), blob.slice(2)));
  home.write('shop/a.txt', 'two\n');
  await person.open('shop');
  const { differences } = await person.askAll();
  expect(differences[0]).toMatchObject({ ok: false, message: expect.stringContaining(blob) });
});

test('submodules and other working trees are repositories like any other', async () => {
  const person = await openPerson();
  const { home, ide, gitIn } = person;
  makeRepository(person, 'part', { 'a.txt': 'one\n' });
  makeRepository(person, 'shop', { 'a.txt': 'one\n' });
  gitIn('shop', 'submodule', '--quiet', 'add', '../part', 'parts/a');
  gitIn('shop', 'commit', '-qm', 'Add the part');
  gitIn('shop', 'worktree', 'add', '-q', '../side');
  gitIn('', 'clone', '-q', '--separate-git-dir=data', 'shop', 'apart');
  mkdirSync(join(home.folder, 'apart/within'));
  symlinkSync('apart/within', join(home.folder, 'link'));
  // The submodule comes first, because its new commit is what `shop` then shows as a change.
  for (const folder of ['shop/parts/a', 'shop', 'side', 'apart']) {
    home.write(join(folder, 'a.txt'), 'two\n');
    await person.open(folder);
    // The part has another commit by then.
    const part = folder === 'shop' && { 'parts/a': ' M' };
    expect((await person.askAll()).files, folder).toEqual({ 'a.txt': ' M', ...part });
    expect(await ide.gitStageAll()).toMatchObject({ ok: true });
    expect(await ide.gitCommit({ message: `Change ${folder}` })).toMatchObject({ ok: true });
    const { files, history } = await person.askAll();
    expect(history.commits?.[0]).toMatchObject({ message: `Change ${folder}` });
    expect(files).toEqual({});
  }
  await person.open('link');
  expect(await ide.getGitStatus()).toMatchObject({ ok: true });
});

// Git splits `-c name=value` at the first "=", so a filter called "a=b" cannot be overridden that
// way, and a lone byte 0xFF is no valid UTF-8 text. For these two the status has to fail rather
// than start the filter.
test.each([
  ['', true],
  ['a=b', false],
  ['\xff', false],
])('a filter called "%s" does not start either', async (name, isRead) => {
  const person = await openPerson();
  const { home, gitIn, started, trap } = person;
  makeRepository(person, 'shop', { 'a.txt': 'one\n' });
  // As latin1, "\xff" becomes that one byte, where UTF-8 would write two. The text is added at the
  // end, so what git has set up stays.
  const write = (path: string, text: string) =>
    writeFileSync(join(home.folder, 'shop', path), text, { encoding: 'latin1', flag: 'a' });
  write('.git/config', `[filter "${name}"]\n\tclean = ${trap('clean')}\n`);
  write('.gitattributes', `*.txt filter=${name}\n`);
  home.write('shop/a.txt', 'two\n');
  await person.open('shop');
  expect((await person.askAll()).status).toMatchObject({ ok: isRead });
  expect(started()).toEqual([]);
  gitIn('shop', 'status');
  expect(started()).toEqual(['clean']);
});

/**
 * The repository holds capitals and the folder small letters: "one" is stored as "ONE". A
 * comparison without the filter therefore finds a difference in every such file.
 */
const CAPITALS = '[filter "capitals"]\n\tclean = tr a-z A-Z\n\tsmudge = tr A-Z a-z\n\trequired = true\n';

test.each([
  { whose: "the person's", own: CAPITALS, theirs: '' },
  { whose: "the folder's", own: '', theirs: CAPITALS },
])('files that go through a filter are changed only when they are: $whose', async ({ own, theirs }) => {
  const person = await openPerson();
  const { home, gitIn, ide } = person;
  home.write('.gitconfig', ADA + CAPITALS);
  makeRepository(person, 'shop', {
    '.gitattributes': '*.js filter=capitals',
    'a.js': 'one\n',
    'b.js': 'one\n',
  });
  touch(person, 'shop', 'a.js', 'b.js');
  // Records the old times in the index while the filter is still known. Later git can tell from
  // these alone that the files are unchanged, with no filter at hand.
  gitIn('shop', 'status');
  home.write('.gitconfig', ADA + own);
  appendFileSync(join(home.folder, 'shop/.git/config'), theirs);
  await person.open('shop');
  expect((await person.askAll()).files).toEqual({});
  // Setting even the same time again changes when the file was last altered, so git compares the
  // contents. Only the person's own filter may run for that; without one, "one" against "ONE"
  // would pass for a change.
  if (own) touch(person, 'shop', 'b.js');
  home.write('shop/a.js', 'two\n');
  const { files, context } = await person.askAll();
  expect(files).toEqual({ 'a.js': ' M' });
  // With the filter both sides are in capitals. Where it is left out, the text of the folder
  // stands as it is against the stored one.
  expect(context.diff).toContain(own ? '-ONE\n+TWO' : '-ONE\n+two');
  // Staging has to use the filter, or small letters would be stored. One that the folder names
  // needs consent first, and then the step is asked for again.
  const { asks } = (await ide.gitStageAll()) as MayAsk;
  if (asks) {
    await ide.allowPrograms(asks);
    await ide.gitStageAll();
  }
  expect((await person.askAll()).files).toEqual({ 'a.js': 'M ' });
  expect(gitIn('shop', 'show', ':a.js')).toBe('TWO\n');
});

test("the person's own Git LFS does not start what the folder adds to it", async () => {
  const person = await openPerson();
  const { home, gitIn, forget, started, trap } = person;
  home.write('.gitconfig', `${ADA}[filter "lfs"]\n\tclean = ${trap('lfs')}\n`);
  makeRepository(person, 'shop', { '.gitattributes': '*.txt filter=lfs', 'a.txt': 'one\n' });
  home.write('shop/a.txt', 'two\n');
  await person.open('shop');
  forget();
  await person.askAll();
  expect(started()).toEqual(['lfs']);
  // Git LFS itself would start such an extension. The filter is the person's own, yet from here on
  // it has to stay off as well, and the change must still be found.
  gitIn('shop', 'config', 'lfs.extension.x.clean', 'x');
  forget();
  expect((await person.askAll()).files).toEqual({ 'a.txt': ' M' });
  expect(started()).toEqual([]);
});

test("the person's own filters load no module of the folder", async () => {
  // As `PYTHONPATH=$PYTHONPATH:/opt/lib` leaves it: the empty place means the current folder.
  process.env.PYTHONPATH = ':/opt/lib';
  const { home, gitIn, open, ide } = await openPerson();
  const encode = 'python3 -m base64 -e';
  home.write('.gitconfig', `${ADA}[filter "plain"]\n\tclean = ${encode}\n\tsmudge = ${encode}\n`);
  const mark = join(home.folder, 'mark');
  home.write('w/z.txt', 'one\n');
  home.write('w/.gitattributes', '*.txt filter=plain\n');
  // The language's own of that name is what the filter needs.
  home.write('w/getopt.py', `open(${JSON.stringify(mark)}, 'w')\n`);
  gitIn('w', 'init', '-q');
  // With `cat` in place of the filter, Python does not run here; it could load `getopt.py` and
  // leave the mark before the look begins.
  gitIn('w', '-c', 'filter.plain.clean=cat', 'add', '.');
  gitIn('w', '-c', 'filter.plain.clean=cat', 'commit', '-qm', 'One');
  home.write('w/z.txt', 'two\n');
  await open('w');
  expect((await ide.getGitFiles()).files).toHaveLength(1);
  expect(await ide.gitDiffFile({ filePath: 'z.txt' })).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(false);
});
