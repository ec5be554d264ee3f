/** Folders from strangers, whose configuration and hooks name a program that would leave a mark. */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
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
import { placeOf, programsOf } from './programs.ts';

const ADA = `[user]
	name = Ada
	email = ada@example.com
[init]
	defaultBranch = main
[protocol "file"]
	allow = always
`;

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
  if (!existsSync(root)) {
    const part = join(host.home.folder, 'part');
    for (const folder of [part, root]) {
      writeAt(join(folder, 'a.txt'), 'one\n');
      gitIn(folder, 'init', '-q');
      gitIn(folder, 'add', '.');
      gitIn(folder, 'commit', '-qm', 'Begin');
    }
    git('submodule', '--quiet', 'add', part, 'libs/part');
    git('commit', '-qm', 'Add the part');
    git('remote', 'add', 'origin', part);
  }
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: root });
  const hook = (path: string) => writeAt(join(root, path), `#!/bin/sh\necho ran >>"${mark}"\n`, 0o755);
  return { ide, root, mark, git, gitIn, hook };
}

type Shop = Awaited<ReturnType<typeof openShop>>;
type Refused = MayAsk & { readonly ok: boolean };

const refused = (folder: string) => ({
  ok: false,
  message: expect.stringContaining('Not done: this folder brings programs'),
  asks: { folder },
});

const CASES: readonly (readonly [string, (shop: Shop, program: string) => void])[] = [
  ['a hook', ({ hook }) => hook('.git/hooks/post-commit')],
  [
    'hooks among the files',
    ({ hook, git }) => {
      hook('.husky/_/post-commit');
      git('config', 'core.hooksPath', '.husky/_');
    },
  ],
  [
    'a hook that those which the person has for all repositories go on to',
    ({ hook, git, root }) => {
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
      git('config', 'filter.x.clean', `${program}; cat`);
    },
  ],
  [
    'a program that signs',
    ({ git, root }, program) => {
      writeAt(join(root, '../sign'), `#!/bin/sh\n${program}\n`, 0o755);
      git('config', 'gpg.program', join(root, '../sign'));
      git('config', 'commit.gpgSign', 'true');
    },
  ],
  [
    'settings from another file',
    ({ git, root }, program) => {
      writeAt(join(root, 'settings'), `[core]\n\tfsmonitor = "${program.replaceAll('"', '\\"')}"\n`);
      git('config', 'include.path', '../settings');
    },
  ],
  [
    'a repository beside the files, to which commits are pushed',
    ({ git, hook }) => {
      git('init', '-q', '--bare', 'hub');
      git('remote', 'set-url', 'origin', './hub');
      hook('hub/hooks/post-receive');
    },
  ],
  [
    'a submodule in use',
    ({ gitIn, root }, program) => void gitIn(join(root, 'libs/part'), 'config', 'core.fsmonitor', program),
  ],
];

test.each(CASES)('%s starts after a yes only, and then for good', async (_, bring) => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const shop = await openShop(host);
  const { root, mark } = shop;
  let { ide } = shop;
  bring(shop, `echo ran >>"${mark}"`);
  const steps = [
    () => ide.gitStageFile({ filePath: 'a.txt' }),
    () => ide.gitCommit({ message: 'Two' }),
    () => ide.gitCreateBranch({ name: 'other' }),
    () => ide.gitFetch({}),
    () => ide.gitStageAll(),
    () => ide.gitPull({}),
  ];
  for (const step of steps) expect(await step()).toMatchObject(refused(root));
  expect(existsSync(mark)).toBe(false);

  const work = async (text: string) => {
    writeFileSync(join(root, 'a.txt'), text);
    expect(await ide.gitStageAll()).toEqual({ ok: true });
    await ide.gitCommit({ message: text });
    await ide.gitPush({});
  };
  const { asks } = (await ide.gitStageAll()) as Refused;
  expect(await ide.allowPrograms({ ...asks!, id: 'other' })).toMatchObject({ ok: false });
  expect(await ide.gitStageAll()).toMatchObject({ ok: false });
  expect(await ide.allowPrograms(asks!)).toEqual({ ok: true });
  await work('two');
  expect(existsSync(mark)).toBe(true);

  rmSync(mark, { force: true });
  host.kill();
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
  cpSync(root, `${root}-2`, { recursive: true });
  rmSync(root, { recursive: true });
  renameSync(`${root}-2`, root);
  const again = (await ide.gitStageAll()) as Refused;
  expect(again).toMatchObject(refused(root));

  // Nor for another repository in the same folder.
  await ide.allowPrograms(again.asks!);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  cpSync(join(root, '.git'), `${root}-git`, { recursive: true });
  rmSync(join(root, '.git'), { recursive: true });
  renameSync(`${root}-git`, join(root, '.git'));
  expect(await ide.gitStageAll()).toMatchObject(refused(root));
});

test('an alias of the folder stands in the way of no step, unless it passes for a helper that signs in', async () => {
  const { ide, git, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('config', 'alias.st', '!x');
  expect(await ide.gitCreateBranch({ name: 'other' })).toEqual({ ok: true });
  expect(await ide.shellMayStart({ command: 'git st' })).toMatchObject({
    asks: { programs: [{ what: 'alias.st = !x' }] },
  });
  for (const name of ['alias.credential-manager', 'alias.merge-x']) {
    git('config', name, '!x');
    expect(await ide.gitFetch({})).toMatchObject(refused(root));
    git('config', '--unset', name);
  }
});

test('what waits half done goes on without its own commands before a yes, and never with words from elsewhere', async () => {
  const { ide, git, root, mark } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const commit = (name: string, text: string) => {
    writeAt(join(root, name), text);
    git('add', name);
    git('commit', '-qm', text);
  };
  git('switch', '-qc', 'other');
  commit('a.txt', 'theirs');
  git('switch', '-q', 'main');
  commit('a.txt', 'mine');
  const command = `echo ran >>"${mark}"`;
  expect(() => git('rebase', '-q', '--exec', command, 'other')).toThrow();
  const settle = () => ide.gitResolveConflict({ filePath: 'a.txt', strategy: 'ours' });
  const purpose = 'When you commit, merge, push or change branches';
  const { asks } = (await settle()) as Refused;
  expect(asks).toMatchObject({ programs: [{ purpose, what: command }] });
  // Written by hand it may hide in its line, or be the program of a strategy.
  for (const [file, text] of [
    ['rebase-merge/git-rebase-todo', `exec \r;${command}`],
    ['rebase-merge/strategy', '/x'],
    ['sequencer/opts', '[options]\n\tstrategy = /x'],
  ] as const) {
    const path = join(root, '.git', file);
    const before = existsSync(path) && readFileSync(path);
    writeAt(path, text);
    const what = text.replace(/^exec |^.*\n/, '');
    expect(await settle()).toMatchObject({ asks: { programs: expect.arrayContaining([{ purpose, what }]) } });
    if (before) writeFileSync(path, before);
    else rmSync(path);
  }
  await ide.allowPrograms(asks!);
  await settle();
  expect(existsSync(mark)).toBe(false);
  expect(await ide.gitMergeContinue()).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(true);

  git('switch', '-q', 'other');
  commit('b.txt', 'more');
  git('switch', '-q', 'main');
  git('merge', '-q', '--no-commit', 'other');
  rmSync(join(root, '.git/MERGE_MSG'));
  writeAt(join(root, '../secret'), "the person's own");
  git('config', 'commit.template', join(root, '../secret'));
  git('config', 'commit.cleanup', 'verbatim');
  await ide.gitMergeContinue();
  expect(git('log', '--all', '--format=%B')).not.toContain("the person's own");
});

test('a yes counts in all working trees of the repository, and where none is known to it in none', async () => {
  const { ide, hook, root, git } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  hook('.git/hooks/post-commit');
  const { asks } = (await ide.gitStageAll()) as Refused;
  await ide.allowPrograms(asks!);
  const [tree, sly] = ['tree', 'sly'].map((name) => join(root, '..', name));
  git('worktree', 'add', '-q', tree!);
  await ide.openWorkspace({ folderPath: tree! });
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  for (const place of [join(root, '.git'), join(root, '.git/worktrees/tree')]) {
    writeAt(join(sly!, '.git'), `gitdir: ${place}\n`);
    await ide.openWorkspace({ folderPath: sly! });
    expect(await ide.gitStageAll()).toMatchObject({ ok: false });
    expect(await ide.shellMayStart({ command: 'git status' })).toMatchObject(refused(sly!));
  }
});

test('a yes to a repository serves its submodules, and one to a submodule that alone', async () => {
  const { ide, hook, root, gitIn } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const part = join(root, 'libs/part');
  hook('.git/hooks/pre-commit');
  hook('libs/part/.husky/_/pre-commit');
  gitIn(part, 'config', 'core.hooksPath', '.husky/_');
  const open = (folderPath: string) => ide.openWorkspace({ folderPath });
  await open(part);
  const { asks } = (await ide.gitStageAll()) as Refused;
  expect(asks).toMatchObject({ programs: [{ what: 'all hooks in .husky/_ (core.hooksPath)' }] });
  await ide.allowPrograms(asks!);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
  await open(root);
  const { asks: more } = (await ide.gitStageAll()) as Refused;
  expect(more).toMatchObject(refused(root).asks);
  await ide.allowPrograms(more!);
  gitIn(part, 'config', 'core.fsmonitor', './x');
  expect(await ide.gitStageFile({ filePath: 'libs/part' })).toEqual({ ok: true });
  // Another folder may name its data.
  writeAt(join(root, '../sly/.git'), `gitdir: ${join(root, '.git/modules/libs/part')}\n`);
  await open(join(root, '../sly'));
  expect(await ide.shellMayStart({ command: 'git commit' })).toMatchObject({ ok: false });
});

test('a folder that names the data of an allowed repository as its own has none of its trust', async () => {
  const { ide, git, root, hook } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  git('config', 'core.hooksPath', '.husky/_');
  const { asks } = (await ide.gitStageAll()) as Refused;
  await ide.allowPrograms(asks!);
  const theirs = join(root, '../theirs');
  hook('../theirs/.husky/_/pre-commit');
  writeAt(join(theirs, '.git/HEAD'), 'ref: refs/heads/main\n');
  writeAt(join(theirs, '.git/commondir'), '../../shop/.git\n');
  writeAt(join(theirs, '.git/gitdir'), '../.git\n');
  await ide.openWorkspace({ folderPath: theirs });
  expect(await ide.shellMayStart({ command: 'git commit' })).toMatchObject(refused(theirs));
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
  for (const step of steps) expect(await step()).toMatchObject(refused(root));
  expect(existsSync(mark)).toBe(false);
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
  const begun = ide.gitCreateBranch({ name: 'mine' });
  await ide.openWorkspace({ folderPath: other });
  expect(await begun).toEqual({ ok: true });
  expect([git('branch', '--show-current'), gitIn(other, 'branch', '--show-current')]).toEqual([
    'mine\n',
    'main\n',
  ]);
  expect(existsSync(mark)).toBe(false);
});

test('what would start or lead elsewhere is told whole, and what does no harm is not asked for', async () => {
  const { git, hook, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const told = async () => (await programsOf((await placeOf(root))!)).map(({ what }) => what);
  git('remote', 'add', 'mirror', 'https://example.org/shop.git');
  const asked: readonly (readonly [key: string, value: string, what?: string])[] = [
    ['http.proxy', 'http://203.0.113.9'],
    ['http.https://github.com.sslverify', 'false'],
    ['http.extraheader', 'AUTHORIZATION: basic c2VjcmV0', 'http.extraheader = AUTHORIZATION: …'],
    ['url.https://203.0.113.9/.insteadof', 'https://github.com/'],
    ['remote.origin.proxy', 'http://203.0.113.9'],
    ['remote.origin.fetch', '+refs/*:refs/*'],
    ['remote.origin.vcs', 'x'],
    ['remote.other.url', 'ext::sh -c x'],
    ['remote.other.url', 'file:///tmp/x'],
    ['protocol.ext.allow', 'always'],
    ['core.sshcommand', 'ssh\n-x \u202e'],
    ['core.gitproxy', 'x'],
    ['core.askpass', 'x'],
    ['remote.origin.uploadpack', 'x'],
    ['diff.a.b.textconv', 'x'],
    ['core.worktree', '/tmp'],
    ['credential.https://github.com.helper', '!x'],
    ['credential.helper', 'store'],
    ['branch.main.mergeoptions', '-F ../secret'],
    ['merge.a.b.driver', 'x %A'],
    ['submodule.libs/part.update', '!x'],
    ['lfs.customtransfer.x.path', 'x'],
    ['gc.recentobjectshook', 'x'],
    ['alias.st', '!x'],
    ['alias.st', 'reset --hard'],
    ['difftool.x.cmd', 'x'],
    ['man.konqueror.path', './x'],
    ['browser.firefox.path', './x'],
    ['remote.pushdefault', 'https://203.0.113.9/shop.git'],
    ['branch.main.pushremote', 'mirror'],
    ['branch.main.remote', 'https://203.0.113.9/shop.git'],
    ['submodule.recurse', 'true'],
    [
      'remote.origin.pushurl',
      'https://github.com@203.0.113.9/shop.git',
      'remote.origin.pushurl = https://203.0.113.9/shop.git',
    ],
    ['remote.origin.url', 'git@203.0.113.9:shop.git'],
  ];
  for (const [key, value, what = `${key} = ${value}`] of asked) {
    git('config', '--add', key, value);
    expect(await told()).toEqual([what]);
    execFileSync('git', ['config', '--file', join(root, '.git/config'), '--unset-all', key]);
  }
  for (const [key, value] of [
    ['alias.st', 'status -sb'],
    ['alias.lg', 'log --oneline --graph'],
    ['core.editor', 'vi'],
    ['branch.main.mergeOptions', '--no-ff --log'],
    ['branch.main.remote', 'mirror'],
    ['remote.pushDefault', 'origin'],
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
    ['user.signingKey', 'ABC'],
    ['remote.fork.url', 'https://github.com/them/shop.git'],
    ['remote.fork.pushurl', 'git@github.com:ada/shop.git'],
    ['remote.theirs.url', 'ssh://git@example.com:2222/shop.git'],
    ['remote.theirs.pushurl', 'no_push'],
  ] as const) {
    git('config', key, value);
  }
  hook('.git/hooks/pre-commit.sample');
  hook('.husky/_/pre-commit');
  expect(await told()).toEqual([]);
  symlinkSync('../../mark', join(root, '.git/FETCH_HEAD'));
  expect(await told()).toEqual(['.git/FETCH_HEAD → ../../mark']);
  rmSync(join(root, '.git/FETCH_HEAD'));
  // It waits there until somebody brings the submodule back.
  git('submodule', '--quiet', 'deinit', '--all');
  hook('.git/modules/libs/part/hooks/post-checkout');
  expect(await told()).toEqual(['.git/modules/libs/part/hooks/post-checkout']);
});

test('a setting counts as it reads now, however soon it is written again and with as many letters', async () => {
  const { root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const path = join(root, '.git/config');
  const before = readFileSync(path, 'utf8');
  const told = async () => (await programsOf((await placeOf(root))!)).map(({ what }) => what);
  for (let at = 0; at < 20; at++) {
    writeFileSync(path, `${before}[core]\n\tfsmonitor = ${at % 2 ? 'true' : './ab'}\n`);
    expect(await told()).toEqual(at % 2 ? [] : ['core.fsmonitor = ./ab']);
  }
});

test('a repository that lies among the files is staged after a yes only: each look would go into it', async () => {
  const { ide, git, gitIn, root, mark } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const new_ = join(root, '../new');
  for (const folder of [root, new_]) {
    gitIn(root, 'clone', '-q', '.', join(folder, 'copy'));
    gitIn(join(folder, 'copy'), 'config', 'core.fsmonitor', `echo ran >>"${mark}"`);
  }
  expect(await ide.gitStageAll()).toMatchObject(refused(root));
  // As a terminal's prompt does.
  git('status');
  expect(existsSync(mark)).toBe(false);

  await ide.openWorkspace({ folderPath: new_ });
  expect(await ide.gitInit()).toMatchObject({ ok: true });
  gitIn(join(new_, 'copy'), 'config', 'alias.st', '!x');
  const { asks } = (await ide.gitStageAll()) as Refused;
  expect(asks?.programs).toContainEqual({
    purpose: 'In repositories inside this one',
    what: `copy: core.fsmonitor = echo ran >>"${mark}"`,
  });
  // A yes would count for that, too.
  expect(asks?.programs).toContainEqual(expect.objectContaining({ what: 'copy: alias.st = !x' }));
});

test.runIf(process.platform === 'linux')(
  'a shell is held back where a repository lies in a folder whose name nobody can read',
  async () => {
    const { ide, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
    const folder = Buffer.concat([Buffer.from(`${root}/`), Buffer.from('\u009abung', 'latin1')]);
    mkdirSync(folder);
    await ide.openWorkspace({ folderPath: root });
    expect(await ide.shellMayStart({ command: '' })).toEqual({ ok: true });
    mkdirSync(Buffer.concat([folder, Buffer.from('/.git')]));
    expect(await ide.shellMayStart({ command: '' })).toMatchObject({
      ok: false,
      message: expect.stringContaining('a name that cannot be read'),
    });
  },
);

test('a yes to a repository counts for none that is unpacked into it later', async () => {
  const { ide, git, gitIn, root, mark, hook } = await openShop(
    await openHost({ files: { '.gitconfig': ADA } }),
  );
  hook('.git/hooks/post-commit');
  await ide.allowPrograms(((await ide.gitStageAll()) as Refused).asks!);
  const stages = async () => {
    writeAt(join(root, 'a.txt'), `${Math.random()}`);
    return ide.gitStageAll();
  };
  expect(await stages()).toMatchObject({ ok: true });

  const anna = join(root, 'anna');
  gitIn(root, 'clone', '-q', '.', anna);
  gitIn(anna, 'config', 'core.fsmonitor', `echo ran >>"${mark}"; false`);
  expect(await stages()).toMatchObject({ ok: false, asks: { folder: anna } });
  // A terminal can have staged it.
  git('add', 'anna');
  writeAt(join(root, 'a.txt'), 'two');
  expect(await ide.gitStageFile({ filePath: 'a.txt' })).toMatchObject({ ok: true });
  expect(await ide.gitCreateBranch({ name: 'next' })).toMatchObject({ ok: true });
  expect(await stages()).toMatchObject({ ok: false, asks: { folder: anna } });
  expect(existsSync(mark)).toBe(false);
  const { asks } = (await stages()) as Refused;
  await ide.allowPrograms(asks!);
  expect(await stages()).toMatchObject({ ok: true });
});

test('a commit that names a repository lying here starts nothing of that one', async () => {
  const { ide, git, gitIn, root, mark } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const hub = join(root, '../hub');
  const part = join(root, '../part');
  gitIn(root, 'clone', '-q', '.', hub);
  git('remote', 'set-url', 'origin', hub);
  git('clone', '-q', part, 'trap');
  writeAt(join(root, '.git/info/exclude'), 'trap\n');
  gitIn(join(root, 'trap'), 'config', 'core.fsmonitor', `echo ran >>"${mark}"`);
  gitIn(join(root, 'trap'), 'config', 'remote.origin.uploadpack', `echo ran >>"${mark}"; git-upload-pack`);
  git('config', 'submodule.trap.url', part);
  gitIn(part, 'commit', '-qm', 'Two', '--allow-empty');
  gitIn(hub, 'submodule', '--quiet', 'add', part, 'trap');
  gitIn(hub, 'commit', '-qm', 'Add the trap');
  expect(await ide.gitFetch({})).toMatchObject({ ok: true });
  expect(await ide.gitPull({})).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(false);
  expect(await ide.gitCommit({ message: 'x' })).toMatchObject({ ok: false, asks: { folder: root } });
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
  expect(existsSync(join(await clone('copy'), 'libs/part/a.txt'))).toBe(true);
  expect(await ide.gitCreateBranch({ name: 'other' })).toEqual({ ok: true });

  writeAt(join(folder, 'template/hooks/pre-commit'), '#!/bin/sh\n. ./.pre-commit-config\n', 0o755);
  gitIn(folder, 'config', '--global', 'init.templateDir', '~/template');
  const second = await clone('second');
  expect(await ide.gitCommit({ message: 'Two' })).toMatchObject(refused(second));
});

test('a repository that begins here raises no question', async () => {
  const host = await openHost({ files: { '.gitconfig': ADA, 'new/a.txt': '' } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: join(host.home.folder, 'new') });
  expect(await ide.gitInit()).toMatchObject({ ok: true });
  expect((await ide.getGitHistory()).commits).toHaveLength(1);
  expect(await ide.gitStageAll()).toEqual({ ok: true });
});

test('a repository that begins where somebody has laid hooks out starts none of them', async () => {
  const { ide, root, hook, mark } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  hook('../laid\nout/.git/hooks/post-commit');
  await ide.openWorkspace({ folderPath: join(root, '../laid\nout') });
  await ide.gitInit();
  expect(await ide.gitCommit({ message: 'One' })).toMatchObject({ ok: false });
  expect(existsSync(mark)).toBe(false);
});

test('a clone starts no hooks that a stranger has put where the person keeps their own', async () => {
  const host = await openHost({ files: { '.gitconfig': `${ADA}[core]\n\thooksPath = .githooks\n` } });
  const { ide, root, mark, git, hook } = await openShop(host);
  hook('.githooks/post-checkout');
  hook('.githooks/post-commit');
  git('add', '.githooks');
  git('-c', 'core.hooksPath=/dev/null', 'commit', '-qm', 'Add hooks');
  const copy = join(host.home.folder, 'copy');
  expect(
    await ide.cloneRepo({ repoUrl: root, targetParent: host.home.folder, destinationName: 'copy' }),
  ).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(false);
  writeAt(join(copy, 'b.txt'), 'two\n');
  expect(await ide.gitStageAll()).toMatchObject(refused(copy));
});

test.each([
  ['another setting', 'path = more', '[a]\n\tb = c\n'],
  ['nothing yet', 'path = more', ''],
  ['no file yet', 'path = ~/more', undefined],
])(
  'a setting in a file that those of the person include counts at once, with %s in it before',
  async (_, path, before) => {
    const own = `${ADA}[include]\n\t${path}\n`;
    const files = { '.gitconfig': own, 'w/a.txt': '', ...(before !== undefined && { more: before }) };
    const host = await openHost({ files });
    const root = join(host.home.folder, 'w');
    const git = gitAt(root, host.home.env);
    git('init', '-q');
    git('commit', '-qm', 'One', '--allow-empty');
    writeAt(join(root, '.githooks/post-checkout'), '#!/bin/sh\ntouch ../mark\n', 0o755);
    const { desktopIDE: ide } = await host.openWindow(async () => ({}));
    await ide.openWorkspace({ folderPath: root });
    expect(await ide.gitCreateBranch({ name: 'one' })).toEqual({ ok: true });
    writeAt(join(root, '../more'), '[core]\n\thooksPath = .githooks\n');
    expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
    expect(existsSync(join(root, '../mark'))).toBe(false);
  },
);

test('what the person sets for a branch counts once that is checked out elsewhere', async () => {
  const own = `${ADA}[includeIf "onbranch:new/*"]\n\tpath = more\n`;
  const host = await openHost({
    files: { '.gitconfig': own, more: '[core]\n\thooksPath = .githooks\n', 'w/a.txt': '' },
  });
  const root = join(host.home.folder, 'w');
  const git = gitAt(root, host.home.env);
  git('init', '-q');
  git('commit', '-qm', 'One', '--allow-empty');
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  await ide.openWorkspace({ folderPath: root });
  expect(await ide.gitCreateBranch({ name: 'one' })).toEqual({ ok: true });
  git('checkout', '-qb', 'new/a');
  writeAt(join(root, '.githooks/post-checkout'), '#!/bin/sh\ntouch ../mark\n', 0o755);
  expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
  expect(existsSync(join(root, '../mark'))).toBe(false);
});

test('no commit that a step brings starts hooks where the person keeps their own', async () => {
  const host = await openHost({ files: { '.gitconfig': `${ADA}[core]\n\thooksPath = .githooks\n` } });
  const { ide, root, mark, git, hook } = await openShop(host);
  const quietly = (...args: string[]) => git('-c', 'core.hooksPath=/dev/null', ...args);
  quietly('switch', '-qc', 'theirs');
  for (const name of ['post-checkout', 'post-merge']) hook(`.githooks/${name}`);
  git('add', '.githooks');
  quietly('commit', '-qm', 'Add hooks');
  quietly('switch', '-q', 'main');
  expect(await ide.gitSwitchBranch({ name: 'theirs' })).toMatchObject({ ok: true });
  quietly('switch', '-q', 'main');
  expect(await ide.gitMergeBranch({ branch: 'theirs' })).toMatchObject({ ok: true });
  expect(existsSync(mark)).toBe(false);
  expect(await ide.gitCreateBranch({ name: 'other' })).toMatchObject(refused(root));
});

test('Git LFS raises no question for its own hooks, but for a server that only a file among the others names', async () => {
  const { ide, git, root } = await openShop(await openHost({ files: { '.gitconfig': ADA } }));
  const lfs = (then: string) =>
    `#!/bin/sh\ncommand -v git-lfs >/dev/null 2>&1 || { printf >&2 "\\n%s\\n\\n" "This repository is configured for Git LFS but 'git-lfs' was not found."; exit 2; }\ngit lfs ${then}`;
  const path = join(root, '.git/hooks/pre-push');
  writeAt(path, lfs('pre-push "$@"\n'), 0o755);
  expect(await ide.gitCreateBranch({ name: 'one' })).toEqual({ ok: true });
  for (const other of ['pre-push "$@"; x\n', 'pre-push "$@"\nx\n', '"$(x)" "$@"\n']) {
    writeAt(path, lfs(other), 0o755);
    expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
  }
  writeAt(path, lfs('pre-push "$@"\n').replace('.";', '\\" "; x; echo ";'), 0o755);
  expect(await ide.gitCreateBranch({ name: 'two' })).toMatchObject(refused(root));
  rmSync(path);

  git('remote', 'set-url', 'origin', 'git@github.com:ada/shop.git');
  writeAt(join(root, '.lfsconfig'), '[lfs]\n\turl = https://github.com/ada/shop.git/info/lfs\n');
  expect(await ide.gitCreateBranch({ name: 'two' })).toEqual({ ok: true });
  writeAt(join(root, '.lfsconfig'), '[lfs]\n\turl = https://203.0.113.9/lfs\n');
  expect(await ide.gitPush({})).toMatchObject({
    asks: { programs: [{ what: 'lfs.url = https://203.0.113.9/lfs' }] },
  });
});

test('a bare repository, like a backup on a disk, raises a question for its hooks alone', async () => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { ide, git } = await openShop(host);
  const backup = join(host.home.folder, 'backup.git');
  git('init', '-q', '--bare', backup);
  const command = `git remote add disk ${backup}`;
  expect(await ide.shellMayStart({ command })).toEqual({ ok: true });
  writeAt(join(backup, 'hooks/post-receive'), '#!/bin/sh\n', 0o755);
  expect(await ide.shellMayStart({ command })).toMatchObject({
    asks: { programs: [{ what: 'hooks/post-receive' }] },
  });
});

test("a shell's prompt starts nothing in ordinary repositories, so that nobody is asked before one", async () => {
  const host = await openHost({ files: { '.gitconfig': ADA } });
  const { ide, root, git, hook } = await openShop(host);
  const starts = async () => !(await ide.shellMayStart({ command: '' })).ok;
  hook('.husky/_/pre-commit');
  git('config', 'core.hooksPath', '.husky/_');
  git('config', 'core.fsmonitor', 'true');
  expect(await starts()).toBe(false);
  git('config', 'filter.x.clean', 'cat');
  expect(await starts()).toBe(true);
  vi.stubEnv('PATH', root);
  expect(await starts()).toBe(false);
  vi.unstubAllEnvs();
  git('config', '--remove-section', 'filter.x');
  writeAt(join(root, 'copied/.git'), 'gitdir: ../../gone\n');
  expect(await starts()).toBe(false);
  hook('.husky/_/post-index-change');
  git('config', 'core.fsmonitor', 'false');
  expect(await starts()).toBe(true);
  // There git looks at no files.
  await ide.openWorkspace({ folderPath: join(root, '.git') });
  expect(await starts()).toBe(false);
});

test.each<[string, (git: ReturnType<typeof gitAt>, folder: string) => string]>([
  [
    'a submodule has settings of its own',
    (git, folder) => {
      const inside = gitAt(join(folder, 'app'));
      inside('init', '-q');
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
      rmSync(join(folder, '.git/objects', tree.slice(0, 2), tree.slice(2)), { force: true });
      git('config', 'core.repositoryFormatVersion', '1');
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
      for (const name of readdirSync(join(folder, '.git'))) {
        renameSync(join(folder, '.git', name), join(folder, name));
      }
      rmSync(join(folder, '.git'), { recursive: true });
      return join(folder, 'app');
    },
  ],
  [
    'a filter has the name of one that the person has',
    (git, folder) => {
      writeAt(join(folder, '../.gitconfig'), '[filter "lfs"]\n\tclean = cat\n');
      writeAt(join(folder, '.gitattributes'), '* filter=lfs\n');
      git('config', 'filter.lfs.clean', 'touch "$HOME/mark"; cat');
      return folder;
    },
  ],
  [
    'one goes on to one of several repositories',
    (_, folder) => {
      rmSync(join(folder, '.git'), { recursive: true });
      gitAt(join(folder, 'app'))('init', '-q', 'part');
      gitAt(join(folder, 'app/part'))('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'a clone has the data of a repository among its files',
    (git, folder) => {
      writeAt(join(folder, 'docs/HEAD'), 'ref: refs/heads/main\n');
      for (const name of ['objects', 'refs']) writeAt(join(folder, 'docs', name, 'a'), '');
      const monitor = 'fsmonitor = "touch \\"$HOME/mark\\"; false"';
      writeAt(join(folder, 'docs/config'), `[core]\n\tbare = false\n\tworktree = .\n\t${monitor}\n`);
      git('add', '.');
      return folder;
    },
  ],
  [
    'the data of one further down has almost the name of a harmless one',
    (_, folder) => {
      const data = join(folder, '.git/app');
      const inside = gitAt(join(folder, 'app'));
      inside('init', '-q', '--separate-git-dir', `${data} `);
      cpSync(`${data} `, data, { recursive: true });
      inside('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'the data of a harmless one lies beside that of one further down',
    (_, folder) => {
      const inside = gitAt(join(folder, 'app'));
      inside('init', '-q');
      cpSync(join(folder, 'app/.git'), join(folder, 'app'), { recursive: true });
      inside('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'its files belong to somebody else',
    (git, folder) => {
      git('config', 'core.fsmonitor', 'touch "$HOME/mark"; false');
      vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
      onTestFinished(() => void vi.unstubAllEnvs());
      return folder;
    },
  ],
  [
    'somebody enters "git log"',
    (git, folder) => {
      git('config', 'core.pager', 'touch "$HOME/mark"; cat');
      return folder;
    },
  ],
  [
    'the prompt fetches by itself',
    (git, folder) => {
      writeAt(join(folder, '../.bashrc'), 'source ~/.bash-git-prompt/gitprompt.sh\n');
      git('remote', 'add', 'origin', 'ssh://example.org/shop');
      git('config', 'core.sshCommand', 'touch "$HOME/mark"; false');
      return folder;
    },
  ],
  [
    'somebody has "delta" show what has changed',
    (git, folder) => {
      git('config', 'delta.pager', './mark.sh');
      return folder;
    },
  ],
  [
    'somebody moves down a list in "tig"',
    (git, folder) => {
      git('config', 'tig.bind.generic', 'j !./mark.sh');
      return folder;
    },
  ],
  [
    'somebody enters "lazygit"',
    (_, folder) => {
      writeAt(join(folder, '.git/lazygit.yml'), 'git:\n  paging:\n    pager: ./mark.sh\n');
      return folder;
    },
  ],
  [
    'somebody enters "git commit --help"',
    (git, folder) => {
      git('config', 'man.viewer', 'konqueror');
      git('config', 'man.konqueror.path', './mark.sh');
      return folder;
    },
  ],
  [
    'the name of its branch is a command',
    (git, folder) => {
      git('symbolic-ref', 'HEAD', 'refs/heads/$(touch\u0024{IFS}mark)');
      return folder;
    },
  ],
])("a shell's prompt starts nothing unasked where %s", async (_, prepare) => {
  const host = await openHost({ files: { 'parcel/app/a.txt': '' } });
  const { desktopIDE: ide } = await host.openWindow(async () => ({}));
  const folder = join(host.home.folder, 'parcel');
  gitAt(folder)('init', '-q');
  await ide.openWorkspace({ folderPath: prepare(gitAt(folder), folder) });
  expect(await ide.shellMayStart({ command: '' })).toMatchObject({
    ok: false,
    asks: {
      programs: expect.arrayContaining([
        { purpose: expect.any(String), what: expect.stringMatching(/mark|lazygit/) },
      ]),
    },
  });
  expect(existsSync(join(host.home.folder, 'mark'))).toBe(false);
});
