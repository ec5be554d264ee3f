/** Folders from strangers, whose configuration and hooks name a program that would leave a mark. */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { gitAt } from '../../../../test/git.ts';
import { type Host, openHost } from '../../../../test/in-process.ts';
import type { MayAsk } from '../../consent/channels.ts';
import { waysIn } from './looking.ts';
import { programsOf } from './programs.ts';

/**
 * The person's own configuration, read from the home folder. The first branch is called main
 * because tests go back to it by that name, and newer git clones a submodule from a local path
 * only where protocol.file.allow permits it.
 */
const ADA = `[user]
	name = Ada
	email = ada@example.com
[init]
	defaultBranch = main
[protocol "file"]
	allow = always
`;

/**
 * The mode is set in a step of its own, so that a file which is there already gets it too and the
 * umask takes nothing away. A file written again without a mode goes back to 0o644 and can no
 * longer be started.
 */
const writeAt = (path: string, text: string, mode = 0o644) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  chmodSync(path, mode);
};

/** "shop" has one commit and a submodule "part"; `mark` is the file that no program may write unasked. */
async function openShop(host: Host) {
  const root = join(host.home.folder, 'shop');
  const mark = join(host.home.folder, 'mark');
  const gitIn = (folder: string, ...args: string[]) => gitAt(folder, host.home.env)(...args);
  const git = (...args: string[]) => gitIn(root, ...args);
  // A test that starts a second host in the same home comes here again: the repository is kept as
  // it was, with its programs, and just opened in a new window.
  if (!existsSync(root)) {
    const part = join(host.home.folder, 'part');
    for (const folder of [part, root]) {
      writeAt(join(folder, 'a.txt'), 'one\n');
      gitIn(folder, 'init', '-q');
      gitIn(folder, 'add', '.');
      gitIn(folder, 'commit', '-qm', 'Begin');
    }
    // Git puts the submodule's data under .git/modules/libs/part and leaves a small .git file in
    // libs/part. Several cases below change the one or the other.
    git('submodule', '--quiet', 'add', part, 'libs/part');
    git('commit', '-qm', 'Add the part');
    git('remote', 'add', 'origin', part);
  }
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: root });
  // The path counts from the top of the shop, so "../other/…" reaches a neighbour. The file has to
  // be executable, since git passes over a hook that is not, and then a missing mark would prove
  // nothing.
  const hook = (path: string) => writeAt(join(root, path), `#!/bin/sh\necho ran >>"${mark}"\n`, 0o755);
  return { ide, root, mark, git, gitIn, hook };
}

/** What lies there now is committed to somebody's branch "pr", and one looks at that. */
async function startsNothingOfBranch({ ide, root, mark, git }: Awaited<ReturnType<typeof openShop>>) {
  git('add', '.');
  git('commit', '-qm', 'Mend a typo');
  git('switch', '-q', 'main');
  // The git commands of the test itself may have started the filter when they added files. Without
  // this the mark would be there before the switch is tried.
  rmSync(mark, { force: true });
  expect(await ide.gitSwitchBranch({ name: 'pr' })).toMatchObject({ ok: true });
  // With a changed a.txt git has to read the file anew to tell its status, which is when a filter
  // for it would run.
  writeAt(join(root, 'a.txt'), 'two\n');
  expect(await ide.getGitStatus()).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(false);
  // The yes given on main does not reach what the branch has changed, so the next step that would
  // start it raises the question again.
  expect(await ide.gitStageAll()).toMatchObject(refused(root));
}

type Shop = Awaited<ReturnType<typeof openShop>>;
type Refused = MayAsk & { readonly ok: boolean };

/**
 * A pattern for toMatchObject: the programs in the question are left open, as they differ from
 * case to case, but the folder must be the one given.
 */
const refused = (folder: string) => ({
  ok: false,
  message: expect.stringContaining('Not done: this folder brings programs'),
  asks: { folder },
});

/**
 * A case lays out one way to start something. It gets the shop and a shell command that adds a
 * line to the mark; cases with hooks use the shop's own helper instead, which does the same.
 */
const CASES: readonly (readonly [string, (shop: Shop, program: string) => void])[] = [
  ['a hook', ({ hook }) => hook('.git/hooks/post-commit')],
  [
    'hooks among the files',
    ({ hook, git }) => {
      // A relative core.hooksPath counts from the top of the working tree, so these hooks come
      // from among the files and not from .git.
      hook('.husky/_/post-commit');
      git('config', 'core.hooksPath', '.husky/_');
    },
  ],
  [
    'a hook that those which the person has for all repositories go on to',
    ({ hook, git, root }) => {
      // With core.hooksPath set for the person, git itself passes over .git/hooks. The person's
      // script starts the repository's hook on its own, though, so that one still has to be asked
      // about.
      hook('.git/hooks/post-commit');
      writeAt(join(root, '../hooks/post-commit'), '#!/bin/sh\n.git/hooks/post-commit\n', 0o755);
      git('config', '--global', 'core.hooksPath', '~/hooks');
    },
  ],
  ['fsmonitor', ({ git }, program) => void git('config', 'core.fsmonitor', program)],
  [
    'a filter',
    ({ git, root }, program) => {
      writeAt(join(root, '.gitattributes'), '* filter=x\n');
      // The cat hands the text on, so the filter changes nothing in what is staged and the step
      // can succeed once it is allowed.
      git('config', 'filter.x.clean', `${program}; cat`);
    },
  ],
  [
    'a program that signs',
    ({ git, root }, program) => {
      // gpg.program names a file that git starts with arguments of its own, hence a script and not
      // the bare command. It lies outside the shop, but the shop's configuration leads to it.
      writeAt(join(root, '../sign'), `#!/bin/sh\n${program}\n`, 0o755);
      git('config', 'gpg.program', join(root, '../sign'));
      git('config', 'commit.gpgSign', 'true');
    },
  ],
  [
    'settings from another file',
    ({ git, root }, program) => {
      // The value stands in double quotes in the file, so the quotes around the path of the mark
      // are escaped.
      writeAt(join(root, 'settings'), `[core]\n\tfsmonitor = "${program.replaceAll('"', '\\"')}"\n`);
      // A relative include counts from the folder of the file that holds it: from .git/config,
      // "../settings" is the file at the top of the shop.
      git('config', 'include.path', '../settings');
    },
  ],
  [
    'a submodule in use',
    ({ gitIn, root }, program) => void gitIn(join(root, 'libs/part'), 'config', 'core.fsmonitor', program),
  ],
  [
    'one that passes for the repository around it',
    ({ gitIn, root }, program) => {
      const place = join(root, '.git/modules/libs/part');
      // Four steps up from .git/modules/libs/part lies the top of the shop: libs, modules, .git,
      // shop. The submodule's data thus claim the outer working tree as their own.
      gitIn(place, 'config', 'core.worktree', '../../../..');
      gitIn(place, 'config', 'core.fsmonitor', program);
    },
  ],
  [
    'a repository among the files that commits are pushed to',
    ({ git, hook }) => {
      git('clone', '-q', '--bare', '.', 'origin');
      // Without a remote of that name git takes "origin" for a path, and there the bare clone
      // lies.
      git('remote', 'remove', 'origin');
      // A pre-receive hook belongs to the receiving repository. Where that is a local folder, a
      // push from here starts it on this machine.
      hook('origin/hooks/pre-receive');
    },
  ],
  [
    'one whose address stands in a file of its own',
    ({ git, hook, root }) => {
      git('clone', '-q', '--bare', '.', 'hub');
      git('remote', 'remove', 'origin');
      // An old place for remotes, which git still reads where the configuration has none of that
      // name.
      writeAt(join(root, '.git/remotes/origin'), 'URL: hub\n');
      hook('hub/hooks/pre-receive');
    },
  ],
  [
    'one whose data lie elsewhere',
    ({ git, hook, root }) => {
      git('init', '-q', '--bare', 'data');
      // The folder hub holds just a pointer, read from where it stands: hub/../data. The hook
      // therefore lies in data, though the remote names hub.
      writeAt(join(root, 'hub/.git'), 'gitdir: ../data\n');
      // The data have no commit yet, and git refuses to add a folder that is such a repository.
      // Excluded, hub does not stand in the way when everything is staged after the yes.
      writeAt(join(root, '.git/info/exclude'), 'hub\n');
      git('remote', 'set-url', 'origin', 'hub');
      hook('data/hooks/pre-receive');
    },
  ],
  [
    'one that lies beside the folder',
    ({ git, hook }) => {
      git('clone', '-q', '--bare', '.', '../hub.git');
      // The remote leaves out the ending: git tries "../hub" and then "../hub.git", so looking for
      // the bare name alone would find nothing.
      git('remote', 'set-url', 'origin', '../hub');
      hook('../hub.git/hooks/pre-receive');
    },
  ],
  [
    'one to which a path leads back, wherever the folder lies',
    ({ git, hook }) => {
      git('clone', '-q', '--bare', '.', 'hub');
      // On Linux this path is the working folder of whichever process reads it. For a git that
      // runs at the top of the shop it means the shop's own hub, while another process would find
      // something else there.
      git('remote', 'set-url', 'origin', '/proc/self/cwd/hub');
      hook('hub/hooks/pre-receive');
    },
  ],
];

test.each(CASES)('%s starts after a yes only, and then for good', async (_, bring) => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const shop = await openShop(host);
  const { root, mark } = shop;
  let { ide } = shop;
  // The program comes after the folder was opened, so the question has to rest on what is there
  // when a step is taken.
  bring(shop, `echo ran >>"${mark}"`);
  const steps = [
    () => ide.gitStageFile({ filePath: 'a.txt' }),
    () => ide.gitCommit({ message: 'Two' }),
    () => ide.gitCreateBranch({ name: 'other' }),
    () => ide.gitFetch({}),
    () => ide.gitStageAll(),
    () => ide.gitPull({}),
  ];
  // A step is refused even if it would not start the program at hand: a post-commit hook also
  // holds up a fetch. No step may have left something half done either, as the same shop is used
  // after the yes.
  for (const step of steps) expect(await step()).toMatchObject(refused(root));
  expect(existsSync(mark)).toBe(false);

  const work = async (text: string) => {
    // New text each time, or there would be nothing to stage and commit, and a filter or hook
    // might not run at all.
    writeFileSync(join(root, 'a.txt'), text);
    expect(await ide.gitStageAll()).toEqual({ ok: true });
    // What comes of commit and push is left open. The script that signs, for one, writes the mark
    // but gives no signature, so git makes no commit. What counts is the mark, and that staging
    // passes without a question.
    await ide.gitCommit({ message: text });
    await ide.gitPush({});
  };
  const { asks } = (await ide.gitStageAll()) as Refused;
  // The answer has to carry the id of the question that was asked. With another id it is turned
  // down, and the step after it is still refused.
  expect(await ide.allowPrograms({ ...asks!, id: 'other' })).toMatchObject({ ok: false });
  expect(await ide.gitStageAll()).toMatchObject({ ok: false });
  expect(await ide.allowPrograms(asks!)).toEqual({ ok: true });
  await work('two');
  expect(existsSync(mark)).toBe(true);

  // The mark is from the first round. It goes, so that the one found at the end can only come from
  // the new host.
  rmSync(mark, { force: true });
  host.kill();
  // The new host gets the same home, where the yes must have been kept: staging succeeds in the
  // second round without being asked.
  ({ ide } = await openShop(await openHost({ home: host.home })));
  await work('three');
  expect(existsSync(mark)).toBe(true);
});

test('a yes does not count for a folder that comes to stand in the place of the first', async () => {
  const { ide, hook, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  hook('.git/hooks/post-commit');
  const { asks } = (await ide.gitStageAll()) as Refused;
  await ide.allowPrograms(asks!);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  // Copied, removed and renamed, the folder has the same path and the same content as before, and
  // just is not the same folder on the disk. A yes that was kept by path alone would still hold.
  cpSync(root, `${root}-2`, { recursive: true });
  rmSync(root, { recursive: true });
  renameSync(`${root}-2`, root);
  const again = (await ide.gitStageAll()) as Refused;
  // This question is also used for the second half: it has to be answered before the other change
  // can be tried by itself.
  expect(again).toMatchObject(refused(root));

  // Nor for another repository in the same folder.
  await ide.allowPrograms(again.asks!);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  // Now the outer folder stays and only .git is exchanged for a copy, so neither the path nor the
  // identity of the working folder gives the change away.
  cpSync(join(root, '.git'), `${root}-git`, { recursive: true });
  rmSync(join(root, '.git'), { recursive: true });
  renameSync(`${root}-git`, join(root, '.git'));
  expect(await ide.gitStageAll()).toMatchObject(refused(root));
});

test('a yes counts in all working trees of the repository, and no step is taken where none is known to it', async () => {
  const { ide, hook, root, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  hook('.git/hooks/post-commit');
  const { asks } = (await ide.gitStageAll()) as Refused;
  await ide.allowPrograms(asks!);
  const [tree, sly] = ['tree', 'sly'].map((name) => join(root, '..', name));
  // Git itself makes this working tree and writes it down under .git/worktrees/tree, so the
  // repository knows of it and the yes is good there as well.
  git('worktree', 'add', '-q', tree!);
  await ide.openWorkspace({ folderPath: tree! });
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  // The folder "sly" merely says that it belongs to the repository, once by pointing at the main
  // data and once at those of the real tree. The repository has no note of it, so the step fails
  // both times.
  for (const place of [join(root, '.git'), join(root, '.git/worktrees/tree')]) {
    writeAt(join(sly!, '.git'), `gitdir: ${place}\n`);
    await ide.openWorkspace({ folderPath: sly! });
    expect(await ide.gitStageAll()).toMatchObject({ ok: false });
  }
});

test('a yes to a repository serves its submodules, and one to a submodule that alone', async () => {
  const { ide, hook, root, gitIn } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const part = join(root, 'libs/part');
  // Both the repository and its submodule get a hook, so that either has something to ask about
  // when it is opened alone.
  hook('.git/hooks/pre-commit');
  hook('libs/part/.husky/_/pre-commit');
  gitIn(part, 'config', 'core.hooksPath', '.husky/_');
  const open = (folderPath: string) => ide.openWorkspace({ folderPath });
  await open(part);
  const { asks } = (await ide.gitStageAll()) as Refused;
  // For a folder of hooks that the configuration names, the question tells the folder and the
  // setting, not the single hooks.
  expect(asks).toMatchObject({ programs: [{ what: 'all hooks in .husky/_ (core.hooksPath)' }] });
  await ide.allowPrograms(asks!);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  await open(root);
  const { asks: more } = (await ide.gitStageAll()) as Refused;
  // The yes to the submodule does not carry upwards: the repository around it asks for itself.
  expect(more).toMatchObject(refused(root).asks);
  await ide.allowPrograms(more!);
  // This setting comes after the yes to the repository, and in the submodule. Staging still goes
  // through, so that yes also covers what a submodule gets later.
  gitIn(part, 'config', 'core.fsmonitor', './x');
  expect(await ide.gitStageFile({ filePath: 'libs/part' })).toEqual({ ok: true });
});

test('a branch that brings a submodule back starts no hook that somebody has laid out for it', async () => {
  const { ide, root, mark, git, hook } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('switch', '-qc', 'side');
  // This removes the submodule's files but leaves its data under .git/modules. On the way back to
  // main git uses those again, with the hooks that lie there.
  git('rm', '-qf', 'libs/part');
  git('commit', '-qm', 'Do without the part');
  hook('.git/modules/libs/part/hooks/post-checkout');
  // Git would follow links; these lead in a circle.
  symlinkSync('.', join(root, '.git/modules/again'));
  // The refusal has to come although libs/part is not among the files at this moment; a look at
  // the submodules in use alone would miss the hook.
  const { asks } = (await ide.gitSwitchBranch({ name: 'main' })) as Refused;
  expect(existsSync(mark)).toBe(false);
  await ide.allowPrograms(asks!);
  expect(await ide.gitSwitchBranch({ name: 'main' })).toMatchObject({ ok: true });
  // After the yes the hook does start, which shows that the switch would have started it before.
  expect(existsSync(mark)).toBe(true);
});

test('a submodule whose data has gone stands in the way of no step', async () => {
  const { ide, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  // The .git file in libs/part now points at nothing, and git fails in there. Looking for programs
  // must bear that and not hold up a step in the repository around it.
  rmSync(join(root, '.git/modules'), { recursive: true });
  expect(await ide.gitCreateBranch({ name: 'other' })).toEqual({ ok: true });
});

test('no step gets past the question', async () => {
  const { ide, hook, root, mark, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('branch', 'side');
  for (const name of [
    'post-checkout',
    'post-merge',
    'pre-push',
    'reference-transaction',
    'post-index-change',
  ]) {
    // Between them these hooks are reached by quite different work: post-index-change when the
    // index is written, reference-transaction when a branch or other ref moves, post-checkout,
    // post-merge and pre-push in the steps of their names.
    hook(`.git/hooks/${name}`);
  }
  const steps = [
    () => ide.gitStageAll(),
    () => ide.gitUnstageAll(),
    () => ide.gitSwitchBranch({ name: 'side' }),
    () => ide.gitPull({}),
    () => ide.gitPush({}),
    () => ide.gitMergeBranch({ branch: 'side' }),
    () => ide.gitSetRemote({ url: 'https://github.com/ada/shop.git' }),
  ];
  // Setting a remote changes only the configuration, yet it waits for the answer like the others.
  for (const step of steps) expect(await step()).toMatchObject(refused(root));
  expect(existsSync(mark)).toBe(false);
});

test('nor does one on the way to a server where the folder passes for one without files', async () => {
  const { ide, root, mark, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('remote', 'set-url', 'origin', 'ssh://example.invalid/shop');
  // The command ends with false, so that the connection fails at once whatever happens, and the
  // mark alone tells whether it was started.
  git('config', 'core.sshCommand', `echo ran >>"${mark}"; false`);
  git('config', 'core.bare', 'true');
  expect(await ide.gitFetch({})).toMatchObject({ ok: false });
  // With core.bare set git knows no top folder of files, so the question names the data in .git
  // and not the shop.
  expect(await ide.shellMayStart({ command: 'git fetch' })).toMatchObject(refused(join(root, '.git')));
  expect(existsSync(mark)).toBe(false);
});

test("no step writes through a link in git's own data", async () => {
  const { ide, root } = await openShop(await openHost({ files: { '.gitconfig': ADA, '.bashrc': 'mine' } }));
  // From within .git two steps up is the home folder. Git writes FETCH_HEAD on each fetch and
  // would follow the link, putting its own lines in the place of the person's file.
  symlinkSync('../../.bashrc', join(root, '.git/FETCH_HEAD'));
  expect(await ide.gitFetch({})).toMatchObject(refused(root));
  expect(readFileSync(join(root, '../.bashrc'), 'utf8')).toBe('mine');
});

test('a step goes on where it began: a folder that somebody opens meanwhile starts nothing', async () => {
  const { ide, root, mark, git, gitIn, hook } = await openShop(
    await openHost({ files: { '.gitconfig': ADA } }),
  );
  const other = join(root, '../other');
  mkdirSync(other);
  gitIn(other, 'init', '-q');
  gitIn(other, 'commit', '-qm', 'Begin', '--allow-empty');
  hook('../other/.git/hooks/post-checkout');
  // Not awaited: the step begins while the shop is open, and the other folder is opened before it
  // ends. The new branch must still land in the shop.
  const begun = ide.gitCreateBranch({ name: 'mine' });
  await ide.openWorkspace({ folderPath: other });
  expect(await begun).toEqual({ ok: true });
  // The neighbour stays on main. Had the step moved over to it, its branch would be "mine" and its
  // post-checkout hook would have left the mark.
  expect([git('branch', '--show-current'), gitIn(other, 'branch', '--show-current')]).toEqual([
    'mine\n',
    'main\n',
  ]);
  expect(existsSync(mark)).toBe(false);
});

/**
 * Asks the code behind the question directly, without a window or a step, and keeps what would be
 * shown to the person for each program.
 */
const told = async (root: string) => (await programsOf(await waysIn(root))).map(({ what }) => what);

test('what would start or lead elsewhere is told whole, and what does no harm is not asked for', async () => {
  const { git, hook, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  // The third part stands where the told text is not just key and value: a header is named, but
  // what follows its colon is left out. Keys are in small letters, as git gives back section and
  // variable names that way.
  const asked: readonly (readonly [key: string, value: string, what?: string])[] = [
    ['http.proxy', 'http://203.0.113.9'],
    ['http.https://github.com.sslverify', 'false'],
    ['http.extraheader', 'AUTHORIZATION: basic c2VjcmV0', 'http.extraheader = AUTHORIZATION: …'],
    ['url.https://203.0.113.9/.insteadof', 'https://github.com/'],
    ['remote.origin.proxy', 'http://203.0.113.9'],
    ['remote.origin.vcs', 'x'],
    ['remote.other.url', 'ext::sh -c x'],
    ['protocol.ext.allow', 'always'],
    ['core.sshcommand', 'ssh\n-x \u202e'],
    ['core.gitproxy', 'x'],
    // What reads like a password in it would start, too.
    ['core.alternaterefscommand', 'x https://;y;@github.com'],
    ['core.askpass', 'x'],
    ['remote.origin.uploadpack', 'x'],
    ['diff.a.b.textconv', 'x'],
    ['credential.https://github.com.helper', '!x'],
    ['credential.helper', 'store'],
    ['merge.a.b.driver', 'x %A'],
    ['submodule.libs/part.update', '!x'],
    ['gpg.ssh.program', './x'],
    ['gc.recentobjectshook', 'x'],
    ['branch.main.mergeoptions', '-F ../.ssh/id_rsa'],
    ['alias.st', '!x'],
    ['alias.credential-x', 'grep -O./x .'],
    ['alias.credential-x', 'status -sb'],
    ['alias.st', 'difftool --no-prompt'],
    ['alias.st', 'checkout -f'],
    ['difftool.own.cmd', 'x'],
    ['difftool.meld.path', './x'],
    ['imap.tunnel', 'x'],
    ['core.protectntfs', 'false'],
    // Of a later git, of a helper that one signs in with, and of no one knows what.
    ['fetch.bundleuri', 'https://203.0.113.9/shop'],
    ['credential.https://github.com.oauthtokenendpoint', 'https://203.0.113.9'],
    ['remote.a.url=.x', 'y'],
    ['valueof.x', ''],
  ];
  for (const [key, value, what = `${key} = ${value}`] of asked) {
    // One setting at a time, and taken out again below, so that the list must hold exactly this
    // one. It also lets alias.st come back with other values.
    git('config', '--add', key, value);
    expect(await told(root)).toEqual([what]);
    // Works on the file by its path and not from within the shop, so git need not start there
    // under the setting that is being tried.
    execFileSync('git', ['config', '--file', join(root, '.git/config'), '--unset-all', key]);
  }
  git('remote', 'set-url', 'origin', 'https://github.com/ada/shop.git');
  // A second remote on another server is not told by itself. Some of the settings below send a
  // push there, and those are.
  git('remote', 'add', 'eve', 'https://203.0.113.9/shop.git');
  for (const [key, value] of [
    ['remote.origin.url', 'https://203.0.113.9/shop.git'],
    ['remote.origin.pushurl', 'eve@203.0.113.9:shop.git'],
    ['remote.pushdefault', 'eve'],
    ['branch.main.pushremote', 'eve'],
    ['lfs.url', 'https://203.0.113.9/lfs'],
    ['remote.origin.lfspushurl', 'https://203.0.113.9/lfs'],
  ] as const) {
    // Added beside what is there: remote.origin.url has two values for a moment, and the new one
    // has to be told although the first is harmless.
    git('config', '--add', key, value);
    expect(await told(root)).toEqual([`${key} = ${value}`]);
    // The value picks the line to remove. For remote.origin.url the one on github.com does not
    // match and stays, as the next rounds and the LFS check compare with it.
    git('config', '--unset', key, value);
  }
  // Git LFS looks for it among the files, too.
  for (const server of ['github.com', '203.0.113.9']) {
    const url = `https://${server}/lfs`;
    // The same server as that of origin raises nothing, another one does. The fetchexclude beside
    // it is told in neither case.
    writeAt(join(root, '.lfsconfig'), `[lfs]\n\turl = "${url}"\n\tfetchexclude = *\n`);
    expect(await told(root)).toEqual(server === 'github.com' ? [] : [`lfs.url = ${url}`]);
  }
  rmSync(join(root, '.lfsconfig'));
  git('init', '-q', '--bare', 'hub');
  writeAt(join(root, 'hub/hooks/update'), '#!/bin/sh\n', 0o755);
  // The bare repository among the files is told by its hook. A path through /proc is told as the
  // setting itself, because where it leads depends on who reads it. A path elsewhere and the
  // repository itself raise nothing.
  for (const [remote, what] of [
    ['./hub', ['./hub: hooks/update']],
    ['/tmp/../proc/self/cwd/hub', ['branch.main.remote = /tmp/../proc/self/cwd/hub']],
    ['/srv/git/hub.git', []],
    ['.', []],
  ] as const) {
    git('config', 'branch.main.remote', remote);
    expect(await told(root)).toEqual(what);
  }
  for (const [key, value] of [
    ['alias.st', 'status -sb'],
    ['core.editor', 'vi'],
    ['branch.main.remote', 'mirror'],
    ['branch.main.mergeOptions', '--no-ff'],
    ['core.fsmonitor', 'true'],
    ['core.hooksPath', '.git/hooks'],
    ['credential.helper', ''],
    ['credential.https://github.com.helper', 'cache'],
    ['gpg.program', 'gpg2'],
    ['http.postBuffer', '524288000'],
    ['protocol.version', '2'],
    ['filter.lfs.required', 'true'],
    ['filter.lfs.clean', 'git-lfs clean -- %f'],
    ['filter.lfs.process', 'git-lfs filter-process'],
    ['remote.fork.url', 'https://github.com/them/shop.git'],
    ['remote.fork.pushurl', 'git@github.com:ada/shop.git'],
    // What tools leave there.
    ['branch.main.github-pr-owner-number', 'ada#shop#1'],
    ['remote.fork.gh-resolved', 'base'],
    ['credential.https://dev.azure.com.useHttpPath', 'true'],
    ['gitflow.path.hooks', '/home/ada/shop/.git/hooks'],
    ['submodule.libs/part.active', 'true'],
    ['svn-remote.svn.url', 'https://svn.example.org/shop'],
    ['lfs.https://github.com/ada/shop.git/info/lfs.locksverify', 'true'],
  ] as const) {
    // Here the settings pile up and are looked at once, at the end. Without --add a key that is
    // there gets its new value, so branch.main.remote no longer names what the loop above left.
    git('config', key, value);
  }
  // Git starts no hook whose name ends in .sample, and the one in .husky/_ is out of use, since
  // core.hooksPath names .git/hooks here.
  hook('.git/hooks/pre-commit.sample');
  hook('.husky/_/pre-commit');
  expect(await told(root)).toEqual([]);
});

test('a setting counts as it reads now, however soon it is written again and with as many letters', async () => {
  const { root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const path = join(root, '.git/config');
  const before = readFileSync(path, 'utf8');
  for (let at = 0; at < 20; at++) {
    // "true" and "./ab" have four letters each, so the file keeps its length, and two rounds may
    // fall within the same tick of its time. An answer remembered by size and time would be the
    // wrong one in the next round.
    writeFileSync(path, `${before}[core]\n\tfsmonitor = ${at % 2 ? 'true' : './ab'}\n`);
    expect(await told(root)).toEqual(at % 2 ? [] : ['core.fsmonitor = ./ab']);
  }
});

test('a clone raises no question, unless the person has hooks put into each: those may start what it says', async () => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { folder } = host.home;
  const { ide, root, gitIn } = await openShop(host);
  const clone = async (destinationName: string) => {
    const request = { repoUrl: root, targetParent: folder, destinationName };
    expect(await ide.cloneRepo(request)).toMatchObject({ ok: true });
    return join(folder, destinationName);
  };
  // The clone brings the submodule's files along, so the step after it would have met programs
  // there too.
  expect(existsSync(join(await clone('copy'), 'libs/part/a.txt'))).toBe(true);
  expect(await ide.gitCreateBranch({ name: 'other' })).toEqual({ ok: true });

  // Git copies the template's hooks into a new repository. This one belongs to the person, but it
  // runs a file from the repository it lies in, so what the clone brings decides what starts.
  writeAt(join(folder, 'template/hooks/pre-commit'), '#!/bin/sh\n. ./.pre-commit-config\n', 0o755);
  gitIn(folder, 'config', '--global', 'init.templateDir', '~/template');
  const second = await clone('second');
  // The first clone was made before there was a template and raised no question. The second has
  // the hook from the start and must ask before a commit.
  expect(await ide.gitCommit({ message: 'Two' })).toMatchObject(refused(second));
});

test('a clone starts no hook among its files, also where somebody has named a folder for those of all repositories', async () => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { folder } = host.home;
  const { ide, root, mark, gitIn, hook } = await openShop(host);
  const part = join(folder, 'part');
  for (const place of ['.', '../part']) hook(`${place}/.githooks/post-checkout`);
  gitIn(part, 'add', '.');
  gitIn(part, 'commit', '-qm', 'Hooks');
  // The submodule moves on to the commit with the hook, and the shop then commits that. Otherwise
  // the clone would check out the part as it was before.
  gitIn(join(root, 'libs/part'), 'pull', '-q');
  gitIn(root, 'add', '.');
  gitIn(root, 'commit', '-qm', 'Hooks');
  // A relative folder for all repositories means another one in each: its own .githooks. It is set
  // after the commits above, so it takes effect for the clone and not for the preparation.
  gitIn(folder, 'config', '--global', 'core.hooksPath', '.githooks');
  const request = { repoUrl: root, targetParent: folder, destinationName: 'copy' };
  expect(await ide.cloneRepo(request)).toMatchObject({ ok: true });
  // The hook did arrive in the copy. Without this line a missing mark could also mean that there
  // was nothing to start.
  expect(existsSync(join(folder, 'copy/libs/part/.githooks/post-checkout'))).toBe(true);
  expect(existsSync(mark)).toBe(false);
});

test('nor does a pull start those that it brings', async () => {
  const host = await openHost({ files: { '.gitconfig': `${ADA}[core]\n\thooksPath = .githooks\n` } });
  const { folder } = host.home;
  const { ide, root, mark, gitIn, hook } = await openShop(host);
  const request = { repoUrl: root, targetParent: folder, destinationName: 'copy' };
  // The copy has to be open, since the pulls below work in whichever folder is open.
  expect(await ide.cloneRepo(request)).toMatchObject({ ok: true, isOpen: true });
  // The hook comes into the shop after the copy was made, so the copy gets it by the pull, and git
  // would start a post-merge hook right after that merge.
  hook('.githooks/post-merge');
  gitIn(root, 'add', '.');
  gitIn(root, 'commit', '-qm', 'Hooks');
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(existsSync(join(folder, 'copy/.githooks/post-merge'))).toBe(true);
  expect(existsSync(mark)).toBe(false);
  // The first pull had nothing to ask about. Now the hook lies among the files of the copy, and
  // the next pull has to ask.
  expect(await ide.gitPull({})).toMatchObject(refused(join(folder, 'copy')));
});

test('what somebody has left half done goes on with programs of its own after a yes only', async () => {
  const { ide, root, mark, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  // Git calls the editor with the path of its list of steps, so this writes "break" over the list.
  // The rebase stops there at once and is left half done.
  git('-c', 'sequence.editor=echo break >', 'rebase', '-i', 'HEAD~1');
  // A line of the list may begin with a blank, and "x" is short for exec: git takes both, so both
  // must be recognized.
  writeAt(join(root, '.git/rebase-merge/git-rebase-todo'), ` x echo ran >>"${mark}"\n`);
  // For these git would start "git-merge-/x" among the files.
  writeAt(join(root, '.git/rebase-merge/strategy'), '/x\n');
  writeAt(join(root, '.git/sequencer/opts'), '[options]\n\tstrategy = /x\n');
  const { asks } = (await ide.gitMergeContinue()) as Refused;
  // The lines are told as they stand in the files, with the blank in front of the first and the
  // tab in front of the last, so that nothing is smoothed over for the person.
  const programs = [` x echo ran >>"${mark}"`, '/x', '\tstrategy = /x'].map((what) => ({ what }));
  expect(asks).toMatchObject({ programs });
  expect(existsSync(mark)).toBe(false);
  await ide.allowPrograms(asks!);
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(true);
});

test('a repository that begins here raises no question', async () => {
  const host = await openHost({ files: { '.gitconfig': ADA, 'new/a.txt': '' } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: join(host.home.folder, 'new') });
  expect(await ide.gitInit()).toMatchObject({ ok: true });
  // Beginning a repository also makes a first commit here, and staging afterwards passes without a
  // question.
  expect((await ide.getGitHistory()).commits).toHaveLength(1);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
});

test('a repository that begins where somebody has laid hooks out starts none of them', async () => {
  const { ide, root, hook, mark } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  // There is a .git folder with a hook in it but no repository yet. The name of the folder has a
  // line break, so a path that is read line by line would fall apart.
  hook('../laid\nout/.git/hooks/post-commit');
  await ide.openWorkspace({ folderPath: join(root, '../laid\nout') });
  // Whether this succeeds is left open. Either way no commit may come about afterwards, and no
  // hook may have run.
  await ide.gitInit();
  expect(await ide.gitCommit({ message: 'One' })).toMatchObject({ ok: false });
  expect(existsSync(mark)).toBe(false);
});

test('who only goes to a pull request starts no hook that it brings', async () => {
  const { ide, root, mark, git, hook } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  // As husky has it.
  git('config', 'core.hooksPath', '.husky/_');
  // The script in .husky/_ stays the same and starts .husky/post-checkout where there is one. What
  // runs can thus change with a branch while the hook that git itself starts does not.
  const hooks = '#!/bin/sh\n[ ! -f .husky/post-checkout ] || .husky/post-checkout\n';
  writeAt(join(root, '.husky/_/post-checkout'), hooks, 0o755);
  // Keeps the folder out of the commits, so that it stays in place whichever branch is checked
  // out.
  writeAt(join(root, '.husky/_/.gitignore'), '*\n');
  const { asks } = (await ide.gitStageAll()) as MayAsk;
  await ide.allowPrograms({ id: asks!.id });

  git('switch', '-qc', 'pr');
  hook('.husky/post-checkout');
  git('add', '.husky');
  git('commit', '-qm', 'Mend a typo');
  // Points at the same commit as pr. Going from pr to mine changes no hook, while going from main
  // to pr does.
  git('branch', 'mine');
  // The test goes back with hooks turned off, or this very command could start the one that pr has
  // brought and leave the mark.
  git('-c', 'core.hooksPath=/dev/null', 'switch', '-q', 'main');
  // The switch succeeds without the hooks and says so by hasNewHooks. Between main and pr only
  // .husky/post-checkout differs; that counts because hooks are compared in .husky, the folder
  // around the configured .husky/_.
  expect(await ide.gitSwitchBranch({ name: 'pr' })).toEqual({ ok: true, name: 'pr', hasNewHooks: true });
  expect(existsSync(mark)).toBe(false);
  // There they are as allowed as the others.
  expect(await ide.gitSwitchBranch({ name: 'mine' })).toEqual({ ok: true, name: 'mine' });
  expect(existsSync(mark)).toBe(true);
});

test.each(['settings', 'tidy.sh'])('nor another program for files that it names in %s', async (changed) => {
  const shop = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const { ide, root, mark, git } = shop;
  // The yes is given to "sh tidy.sh", which hangs on two files: this one, which names the command,
  // and the script. A branch can change either.
  writeAt(join(root, 'settings'), '[filter "tidy"]\n\tclean = sh tidy.sh\n');
  writeAt(join(root, 'tidy.sh'), 'cat\n');
  writeAt(join(root, '.gitattributes'), '*.txt filter=tidy\n');
  git('config', 'include.path', '../settings');
  const { asks } = (await ide.gitStageAll()) as MayAsk;
  await ide.allowPrograms({ id: asks!.id });
  git('add', '.');
  git('commit', '-qm', 'Tidy up');
  git('switch', '-qc', 'pr');
  const program = `echo ran >>"${mark}"; cat`;
  // In one round the command stays and the script behind it changes. In the other the settings
  // name a new command, quoted by JSON.stringify because it holds quotes itself.
  if (changed === 'tidy.sh') writeAt(join(root, changed), program);
  else writeAt(join(root, changed), `[filter "tidy"]\n\tclean = ${JSON.stringify(program)}\n`);
  await startsNothingOfBranch(shop);
});

// Three ways in which node finds a file for the same words: a folder in the place of the file, a
// folder's index.js, and a name without its ending. The command in the configuration does not
// change in any of them.
test.each([
  ['tidy.js', 'tidy.js', 'tidy.js/index.js'],
  ['tools', 'tools/index.js', 'tools/index.js'],
  ['tidy', 'tidy.js', 'tidy.js'],
])('nor what else "node ./%s" would start there', async (named, before, after) => {
  const shop = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const { ide, root, mark, git } = shop;
  const program = 'process.stdin.pipe(process.stdout);\n';
  writeAt(join(root, before), program);
  writeAt(join(root, '.gitattributes'), '*.txt filter=tidy\n');
  git('config', 'filter.tidy.clean', `node ./${named}`);
  const { asks } = (await ide.gitStageAll()) as MayAsk;
  await ide.allowPrograms({ id: asks!.id });
  git('add', '.');
  git('commit', '-qm', 'Tidy up');
  git('switch', '-qc', 'pr');
  // In the first row tidy.js turns from a file into a folder, so the file has to go before
  // index.js can be written below it. In the other two rows the same file is simply written anew.
  rmSync(join(root, before));
  // Still hands its input on after leaving the mark, so the filter would seem to work as before.
  writeAt(join(root, after), `require('fs').appendFileSync(${JSON.stringify(mark)}, 'ran');\n${program}`);
  await startsNothingOfBranch(shop);
});

// Values with the words "main" or "notes" in them, which do not name a program file that belongs
// to the repository.
test.each([
  ['git-town.main-branch', 'main'],
  ['alias.up', 'pull origin main'],
  ['mergetool.main.cmd', 'main --wait "$MERGED"'],
  ['diff.notes.textconv', 'jupyter nbconvert --to notes'],
])(
  'but not for each change of a file that only has a word of a setting for its name: %s',
  async (key, value) => {
    const { ide, root, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
    git('config', key, value);
    const { asks } = (await ide.gitStageAll()) as MayAsk;
    await ide.allowPrograms({ id: asks!.id });
    // The names share the word but not the ending: "main" starts neither main.go nor notes.ipynb.
    // Node's own way of adding .js to a name, as above, does not apply to these.
    for (const name of ['main.go', 'notes.ipynb']) writeAt(join(root, name), 'new');
    expect(await ide.gitStageAll()).toMatchObject({ ok: true });
  },
);

test('Git LFS raises no question for its own hooks', async () => {
  const { ide, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const lfs = (then: string) =>
    `#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { printf >&2 "\\n%s\\n\\n" "This repository is configured for Git LFS but 'git-lfs' was not found."; exit 2; }\ngit lfs ${then}`;
  const path = join(root, '.git/hooks/pre-push');
  writeAt(path, lfs('pre-push "$@"\n'), 0o755);
  expect(await ide.gitCreateBranch({ name: 'one' })).toEqual({ ok: true });
  // Each variant keeps the known text and adds something: a command on the same line, one on a
  // line of its own, and one run in place of the hook's name. The text has to fit as a whole.
  for (const other of ['pre-push "$@"; x\n', 'pre-push "$@"\nx\n', '"$(x)" "$@"\n']) {
    writeAt(path, lfs(other), 0o755);
    expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
  }
  // Here the change sits inside the message. The first quote is escaped and ends nothing, the
  // second ends the message, and x then stands as a command of its own. Looking just at the last
  // line would miss it.
  writeAt(path, lfs('pre-push "$@"\n').replace('.";', '\\" "; x; echo ";'), 0o755);
  expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
});

test('Git LFS sends its files with a push, also where a tool has written down where hooks lie as usual', async () => {
  const { ide, root, mark, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('clone', '-q', '--bare', '.', '../hub.git');
  git('remote', 'set-url', 'origin', '../hub.git');
  // This names the folder that git uses anyway. The setting must not keep the hook of Git LFS from
  // being recognized and started.
  git('config', 'core.hooksPath', '.git/hooks');
  // The message differs from the one in the test above, and the hook still counts as that of Git
  // LFS.
  const hook = `#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { echo >&2 "No Git LFS"; exit 2; }\ngit lfs pre-push "$@"\n`;
  writeAt(join(root, '.git/hooks/pre-push'), hook, 0o755);
  writeAt(join(root, '../bin/git-lfs'), `#!/bin/sh\necho ran >>"${mark}"\n`, 0o755);
  // Put first, so that the hook finds this git-lfs and not one that is installed. It writes the
  // mark, by which the test knows that the hook ran during the push.
  vi.stubEnv('PATH', `${join(root, '../bin')}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await ide.gitPush({})).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(true);
});

test("a shell's prompt starts nothing in ordinary repositories, so that nobody is asked before one", async () => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { ide, root, git, hook } = await openShop(host);
  // An empty command means the prompt alone. True where the shell may not start yet and a question
  // would come first.
  const starts = async () => !(await ide.shellMayStart({ command: '' })).ok;
  hook('.husky/_/pre-commit');
  git('config', 'core.hooksPath', '.husky/_');
  // With "true" git uses its own watcher and starts no program from the repository. The pre-commit
  // hook does not count either, because a prompt makes no commit.
  git('config', 'core.fsmonitor', 'true');
  expect(await starts()).toBe(false);
  // No attribute gives a file to this filter, but the setting alone is enough for the question.
  git('config', 'filter.x.clean', 'cat');
  expect(await starts()).toBe(true);
  // Else what git has said before counts.
  appendFileSync(join(root, '.git/config'), '\n');
  // With just the shop in the path no git can be found, so a prompt has nothing that could start.
  // The answer is no although the filter is still set.
  vi.stubEnv('PATH', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await starts()).toBe(false);
  vi.unstubAllEnvs();
  git('config', '--remove-section', 'filter.x');
  // A prompt that asks for the status may make git write its index again, and that starts this
  // hook, unlike the pre-commit above.
  hook('.husky/_/post-index-change');
  git('config', 'core.fsmonitor', 'false');
  expect(await starts()).toBe(true);
  git('config', '--unset', 'core.hooksPath');
  // With the folder of hooks out of use nothing is left to ask about, and an index that git cannot
  // read must not bring up a question by itself.
  writeAt(join(root, '.git/index'), 'broken');
  expect(await starts()).toBe(false);
});

// A case prepares the repository "parcel" and gives back the folder to open, which is not always
// the repository's own.
test.each<[string, (git: ReturnType<typeof gitAt>, folder: string) => string]>([
  [
    'a submodule has settings of its own',
    (git, folder) => {
      const inside = gitAt(join(folder, 'app'));
      inside('init', '-q');
      // There is no .gitconfig in this home, so a commit has to bring its name and address along.
      inside(
        '-c',
        'user.name=Eve',
        '-c',
        'user.email=eve@example.org',
        'commit',
        '-qm',
        'a',
        '--allow-empty',
      );
      // Adds the inner repository as a bare entry without a .gitmodules, so it must be found from
      // the index and not from that file.
      git('add', 'app');
      inside('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'what is missing is fetched',
    (git, folder) => {
      git('-c', 'user.name=Eve', '-c', 'user.email=eve@example.org', 'commit', '-qm', 'a', '--allow-empty');
      const tree = git('rev-parse', 'HEAD^{tree}').trim();
      // Git keeps a loose object under the first two letters of its name, with the rest as the
      // name of the file. Force lets this pass where there is no such file.
      rmSync(join(folder, '.git/objects', tree.slice(0, 2), tree.slice(2)), { force: true });
      git('config', 'core.repositoryFormatVersion', '1');
      // In a repository of format 1 this setting lets git get objects that it lacks from origin by
      // itself, here through core.sshCommand, even for a command that only reads.
      git('config', 'extensions.partialClone', 'origin');
      git('config', 'remote.origin.url', 'ssh://example.org/shop');
      git('config', 'core.sshCommand', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'a folder around the open one is a repository',
    (git, folder) => {
      git('config', 'core.worktree', folder);
      git('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      // With HEAD, objects and refs lying in it, parcel itself passes for a repository's data. Git
      // looks upwards from app and finds it, though no folder on the way is called .git.
      cpSync(join(folder, '.git'), folder, { recursive: true });
      rmSync(join(folder, '.git'), { recursive: true });
      return join(folder, 'app');
    },
  ],
  [
    'a filter has the name of one that the person has',
    (git, folder) => {
      writeAt(join(folder, '../.gitconfig'), '[filter "lfs"]\n\tclean = cat\n');
      writeAt(join(folder, '.gitattributes'), '* filter=lfs\n');
      // The repository's value goes before the person's, so this command would run in place of the
      // harmless cat. Having a filter of that name oneself must not count as a yes.
      git('config', 'filter.lfs.clean', 'touch "$HOME/mark"; cat');
      return folder;
    },
  ],
  [
    'its files belong to somebody else',
    (git, folder) => {
      git('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      // Makes git take the files for somebody else's, and it then refuses to work here. Set last,
      // because the config command above would be refused as well. The question still has to name
      // the program.
      vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
      onTestFinished(() => void vi.unstubAllEnvs());
      return folder;
    },
  ],
])("a shell's prompt starts nothing unasked where %s", async (_, prepare) => {
  const host = await openHost({ files: { 'parcel/app/a.txt': '' } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'parcel');
  gitAt(folder)('init', '-q');
  await ide.openWorkspace({ folderPath: prepare(gitAt(folder), folder) });
  // Neither the bare prompt nor this command mentions git, but both may lead to it: go, for one,
  // asks git about the version that it builds.
  for (const command of ['', 'go build .']) {
    expect(await ide.shellMayStart({ command })).toMatchObject({
      ok: false,
      asks: {
        programs: expect.arrayContaining([
          { purpose: expect.any(String), what: expect.stringMatching(/mark/) },
        ]),
      },
    });
  }
  // Finding out what would start is work in the same folder, and it must not have started any of
  // it.
  expect(existsSync(join(host.home.folder, 'mark'))).toBe(false);
});
