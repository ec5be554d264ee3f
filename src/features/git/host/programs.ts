/**
 * What a repository brings along that git would start, or that leads git elsewhere than one expects: its hooks, and
 * some settings of its own configuration, also of the repositories inside it. Looking starts nothing of it.
 */
import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { isFolder, realPath } from '../../../real-path.ts';
import type { Program } from '../../consent/channels.ts';
import { findWorkingTree } from '../../workspace/host/repository.ts';
import { textAt } from '../../workspace/host/text.ts';
import { withoutCredentials } from '../remote-url.ts';
import { LOOKING, linesOf, look, settingsIn, waysIn } from './looking.ts';
import { entriesOf, gitFoldersIn, known, LAZYGIT, linksIn, remotesIn, repositoriesAt } from './nearby.ts';
import { askGit, type GitOptions } from './run-git.ts';
import { LIST_SETTINGS, readSettings, type Setting } from './settings.ts';

/** The data of a repository. */
interface Data {
  readonly gitFolder: string;
  /** For what its working trees share. */
  readonly shared: string;
  readonly settings: readonly Setting[];
}

export interface Place extends Data {
  /** The folder with the repository's ".git", or a bare repository itself. */
  readonly folder: string;
}

/** The repository that git finds from a folder; undefined where it would find none. */
export async function placeOf(folder: string): Promise<Place | undefined> {
  const data = (await dataKnown(folder)) ?? (await dataFrom(folder));
  if (!data) return undefined;
  let at = realpathSync.native(folder);
  while (at !== data.gitFolder && !existsSync(join(at, '.git')) && dirname(at) !== at) at = dirname(at);
  return { folder: at, ...data };
}

const LOOKS = 'When Git looks at your files or shows them';
const STEPS = 'When you commit, merge, push or change branches';
const SERVERS = 'On the way to servers, with your commits and your sign-in';
const ELSEWHERE = 'Places elsewhere, where files are read, replaced and deleted';
const INSIDE = 'In repositories inside this one';
const LARGE_FILES = 'Your large files go there, and not to the address that shows';
/** The workbench's own steps never come to these. */
export const ENTERED = 'When somebody enters Git commands';

/** Keys as git lists them, when they come into play, and values that do no harm. The first that fits a key counts. */
const SETTINGS: readonly (readonly [key: RegExp, purpose: string, harmless?: RegExp])[] = [
  // Values by which git watches files itself, or not at all.
  [/^core\.fsmonitor$/, LOOKS, /^(?:true|false|yes|no|on|off|[01]?)$/i],
  // The person's own Git LFS, as that sets itself up.
  [
    /^filter\..*\.(?:clean|smudge|process)$/s,
    LOOKS,
    /^git-lfs (?:(?:clean|smudge)(?: --skip)? -- %f|filter-process(?: --skip)?)$/,
  ],
  [/^lfs\.(?:customtransfer|extension)\..*\.(?:path|clean|smudge)$/s, LOOKS],
  [/^(?:diff\.external|diff\..*\.(?:command|textconv))$/s, LOOKS],
  // That of "delta" starts one of its own.
  [
    /^(?:core\.pager|pager\..*|delta\..*pager)$/s,
    LOOKS,
    /^(?:true|false|cat|delta|(?:less|more)(?: -[FRSXin]+)*)?$/,
  ],
  // In "tig" any key may start a program.
  [/^tig\.bind\./, LOOKS, /^[^!]*$/],
  // "git commit --help" only shows something, too.
  [/^(?:(?:man|browser)\..*\.(?:cmd|path)|(?:help|web)\.browser)$/s, LOOKS],
  // So does a log with signatures.
  [/^gpg\.(?:.*\.)?(?:program|defaultkeycommand)$/s, LOOKS, /^gpg2?$/],
  [/^merge\..*\.driver$/s, STEPS],
  // Some take a file, which then stands in the commit.
  [/^branch\..*\.mergeoptions$/s, STEPS, /^(?:\s*--[a-z-]+)*\s*$/],
  [/^submodule\..*\.update$/s, STEPS, /^(?!!)/],
  // A fetch may replace one's own branches.
  [/^remote\..*\.fetch$/s, STEPS, /^[^:]*$|:refs\/(?!heads\/|\*)/],
  // What stands there may change.
  [/^include(?:if\..*)?\.path$/s, STEPS],
  // Git takes it for a helper or a strategy that is not installed, also for one that the person names.
  [/^alias\.(?:credential|merge)-/, STEPS],
  [/^core\.askpass$/, SERVERS, /^$/],
  // A bare name is one of git's own helpers, or one that the person has installed. "store" writes down what the others know.
  [/^credential\.(?:.*\.)?helper$/s, SERVERS, /^(?!store$)[a-z-]*$/],
  [/^core\.(?:sshcommand|gitproxy|alternaterefscommand)$/, SERVERS],
  [/^remote\..*\.(?:uploadpack|receivepack|vcs)$/s, SERVERS],
  // An address like "name::address" is one for a program of that name; the others lead to a folder in a roundabout way.
  [/^(?:remote|branch|submodule)\..*\.(?:url|pushurl|remote)$/s, SERVERS, /^(?!file:|~|[\w+.-]+::)/i],
  // These only say how much and how fast.
  [/^http\.(?:.*\.)?(?:postbuffer|lowspeed\w+|version|maxrequests|minsessions)$/s, ''],
  [/^(?:http|url)\./, SERVERS],
  [/^remote\..*\.proxy$/s, SERVERS, /^$/],
  [/^protocol\.(?:.*\.)?allow$/s, SERVERS],
  // These have git work also in repositories that no commit names yet.
  [/^(?:submodule|push)\.recurse(?:submodules)?$/, INSIDE, /^(?:false|no|off|0)$/i],
  // Short names for what people enter all day.
  [
    /^alias\./,
    ENTERED,
    /^(?:branch|checkout|commit|pull|switch|(?:diff|log|status)(?: -(?:[a-z]+|-(?:all|cached|decorate|graph|oneline|short|staged|stat)))*)$/,
  ],
  [/^(?:.*\.(?:\w*cmd|difffilter|browser|httpd|smtpserver)|\w+tool\..*\.path)$/s, ENTERED],
  [/\.editor$/, ENTERED, /^(?:vim?|nvim|nano|emacs|micro|code|subl|notepad)(?: --?w(?:ait)?)?$/],
  // A mere "git push" takes along what these name: all branches, or what was stashed.
  [/^remote\..*\.(?:push|mirror)$/s, ENTERED, /^(?:false|\+?HEAD(?::[^*]*)?)$/],
  // Whatever else git runs, or a later one may.
  [/\.\w*(?:command|hook|program|helper)$/s, STEPS],
];

/** When a mere look in a shell, also with `git log` or `git diff`, starts or follows something. */
function purposesOfLook(settings: readonly Setting[], hooks: readonly string[]): readonly string[] {
  // Only a partial clone fetches for it what is missing.
  const isPartial = settings.some(({ key }) =>
    /^(?:extensions\.partialclone|remote\..*\.promisor)$/s.test(key),
  );
  const hasHook = hooks.some((path) => basename(path) === 'post-index-change');
  return [LOOKS, ELSEWHERE, ...(isPartial ? [SERVERS] : []), ...(hasHook ? [STEPS] : [])];
}

/** `isLook`: only what starts with `git status` and the like, as the prompts of many shells have it. */
export async function programsOf(
  { folder: root, ...data }: Place,
  { isLook = false } = {},
): Promise<Program[]> {
  const seen = new Set<string>();
  const shown = (path: string) => relative(root, path) || path;

  /** What may be none: a folder inside this one, or one that commits are pushed to. */
  async function visit(path: string, folder?: string): Promise<Program[] | undefined> {
    const data = (folder && (await dataKnown(folder))) || (await dataFrom(root, { GIT_DIR: path }));
    return data && namedBy(data, folder);
  }

  /** `folder` is missing where its files are not in use. */
  async function namedBy({ gitFolder: own, shared: common, settings }: Data, folder?: string) {
    if (seen.has(own)) return [];
    seen.add(own);
    const at = { GIT_DIR: own };
    // It lies among the files, and need not be there. No look starts anything of it.
    const hasLfs = folder && !isLook && existsSync(join(folder, '.lfsconfig'));
    const [ofLfs, index] = await Promise.all([
      hasLfs ? look([...LIST_SETTINGS, '--file', '.lfsconfig'], { folder, env: at }).catch(() => '') : '',
      // To find those that are not staged takes long where there are many.
      folder ? entriesIn(folder, at, isLook ? LIST_STAGED : LIST_ENTRIES) : '',
    ]);
    const brought = settings.filter(({ isOfFolder }) => isOfFolder);
    const where = folder === root ? '' : `${shown(folder ?? own)}: `;
    const found = [
      ...brought.flatMap(purposeOf),
      ...pushedElsewhere([...brought, ...readSettings(ofLfs).filter(isOfLfs)]),
      ...(folder ? filesElsewhere(settings, own, folder) : []),
      ...stepsLeft(own),
      ...branchLikeCommand(own),
      ...settingsForLook(own),
    ].map(({ purpose, what }): Program => ({ purpose, what: where + what }));
    const { all, each } = hooksOf(settings, common, folder ?? root);
    found.push(...(all ? [where + all] : each.map(shown)).map((what) => ({ purpose: STEPS, what })));
    for (const [path, target] of linksIn(own).concat(own === common ? [] : linksIn(common))) {
      found.push({ purpose: ELSEWHERE, what: `${shown(path)} → ${target}` });
    }

    const visitAll = async (paths: readonly string[]) => {
      const places = paths.flatMap((path) => repositoriesAt(join(folder!, known(path))));
      const found = await Promise.all(places.map((place) => visit(join(place, '.git'), place)));
      return found.flatMap((programs) => programs ?? []);
    };
    const entries = index.split('\0');
    const used = entries.filter((entry) => entry.startsWith('160000 '));
    const inside = await visitAll(used.map((entry) => entry.slice(entry.indexOf('\t') + 1)));
    if (isLook) {
      const purposes = purposesOfLook(brought, each);
      return [...found.filter(({ purpose }) => purposes.includes(purpose)), ...inside];
    }
    // Once one is staged, each look at this repository starts what it names. A working tree of this one brings nothing new.
    const beside = (await visitAll(entries.filter((entry) => entry.endsWith('/'))))
      .filter(({ what }) => !found.some((one) => one.what === what))
      .map(({ purpose, what }) => ({ purpose: purpose === ENTERED ? ENTERED : INSIDE, what }));
    const remotes = folder ? remotesIn(folder, brought, common) : [];
    const reached = await Promise.all(remotes.map((path) => visit(path)));
    const kept = [own, common].flatMap((path) => gitFoldersIn(join(path, 'modules')));
    const waiting = await Promise.all(
      // What is no repository yet may become one with all that lies there.
      kept.map(async (path) =>
        seen.has(path) ? [] : ((await visit(path)) ?? [{ purpose: INSIDE, what: shown(path) }]),
      ),
    );
    return [
      ...found,
      ...beside,
      ...inside,
      ...[...reached, ...waiting].flatMap((programs) => programs ?? []),
    ];
  }

  return namedBy(data, root);
}

/** Repositories that lie among the files of another one, with data of their own: somebody has put them there. */
export async function repositoriesAmong({ folder, gitFolder }: Place): Promise<string[]> {
  const entries = await entriesIn(folder, { GIT_DIR: gitFolder });
  return entries
    .split('\0')
    .filter((entry) => entry.startsWith('160000 ') || entry.endsWith('/'))
    .map((entry) => join(folder, entry.slice(entry.indexOf('\t') + 1)))
    .filter((path) => isFolder(join(path, '.git')));
}

/** None in a bare repository, like a backup on a disk: git refuses to list them there. */
async function entriesIn(
  folder: string,
  at: GitOptions['env'],
  list: readonly string[] = LIST_ENTRIES,
): Promise<string> {
  return look(list, { folder, env: at }).catch(async (failure) => {
    const isBare = await look(['rev-parse', '--is-bare-repository'], { folder, env: at });
    if (isBare.trim() === 'true') return '';
    throw failure;
  });
}

const LIST_STAGED = ['ls-files', '--stage', '--full-name', '-z'];
const LIST_ENTRIES = [...LIST_STAGED, '--others', '--exclude-standard'];

function purposeOf(setting: Setting): Program[] {
  const [, purpose, harmless] = SETTINGS.find(([key]) => key.test(setting.key)) ?? [];
  return purpose && !harmless?.test(setting.value) ? [{ purpose, what: line(setting) }] : [];
}

/** Where Git LFS brings large files. It takes these also from a file that comes with the others. */
const isOfLfs = ({ key }: Setting) => /^(?:lfs|remote\..*\.lfs)\.?(?:push)?url$/s.test(key);

/**
 * Of the addresses of a remote people see the first, and a push goes to others. A mere `git push` goes to yet another remote
 * where the folder says so, or to an address that belongs to none.
 */
function pushedElsewhere(settings: readonly Setting[]): Program[] {
  const shown = new Map<string, string>();
  const beside = settings.filter(({ key, value }) => {
    const [, remote, field] = /^remote\.(.*)\.(push)?url$/s.exec(key) ?? [];
    if (remote === undefined) return false;
    const host = hostOf(value);
    if (!field && !shown.has(remote)) shown.set(remote, host);
    return host && host !== shown.get(remote);
  });
  const usual = shown.get('origin') ?? [...shown.values()][0];
  const entered = settings.filter(({ key, value }) => {
    if (!/^(?:remote\.pushdefault|branch\..*\.(?:push)?remote)$/s.test(key)) return false;
    // Where a branch comes from shows beside it.
    const host = hostOf(value) || (!key.endsWith('.remote') && shown.get(value));
    return host && host !== usual;
  });
  const large = settings.filter((setting) => usual && isOfLfs(setting) && hostOf(setting.value) !== usual);
  return [
    ...beside.map((setting) => ({ purpose: SERVERS, what: line(setting) })),
    ...entered.map((setting) => ({ purpose: ENTERED, what: line(setting) })),
    ...large.map((setting) => ({ purpose: LARGE_FILES, what: line(setting) })),
  ];
}

/** Empty for a folder. What is written in an unusual way is like no other host. */
function hostOf(address: string): string {
  const usual =
    /^(?:\w+:\/\/(?:[\w.%~-]*(?::[\w.%~-]*)?@)?([\w.-]+)(?::\d+)?\/|(?:[\w.-]+@)?([\w.-]{2,}):(?!\/\/))/;
  const [, web, ssh] = usual.exec(address) ?? [];
  return (web ?? ssh ?? (/:\/\/|^[^/]*@/.test(address) ? address : '')).toLowerCase();
}

/**
 * What has stopped half way keeps how it goes on: there may be commands between the commits, and git takes a strategy with a slash
 * in its name for a program among the files.
 */
const STEPS_LEFT = [
  ['rebase-merge/git-rebase-todo', /^[ \t]*(?:x|exec)[ \t]+([^\n]+)/gm],
  ['rebase-merge/strategy', /^(.*[\\/].*)/gm],
  ['sequencer/opts', /^(.*[\\/].*)/gm],
] as const;

const stepsLeft = (gitFolder: string): Program[] =>
  STEPS_LEFT.flatMap(([file, step]) =>
    Array.from((textAt(join(gitFolder, file)) ?? '').matchAll(step), ([, what]) => ({
      purpose: STEPS,
      what: what!,
    })),
  );

/** Who writes a prompt themselves often puts the name into a line that the shell reads once more. */
function branchLikeCommand(gitFolder: string): Program[] {
  const name = (textAt(join(gitFolder, 'HEAD')) ?? '').trim().replace('ref: refs/heads/', '');
  return /`|\$[({]/.test(name) ? [{ purpose: LOOKS, what: `the branch's name: ${name}` }] : [];
}

const settingsForLook = (gitFolder: string): Program[] =>
  existsSync(join(gitFolder, LAZYGIT)) ? [{ purpose: LOOKS, what: `${basename(gitFolder)}/${LAZYGIT}` }] : [];

function filesElsewhere(settings: readonly Setting[], gitFolder: string, folder: string): Program[] {
  const other = settings.findLast(({ key }) => key === 'core.worktree');
  if (!other?.isOfFolder || isSame(resolve(gitFolder, other.value), folder)) return [];
  return [{ purpose: ELSEWHERE, what: line(other) }];
}

/** Each by its path; `all` names them together in a place that the settings name. */
function hooksOf(
  settings: readonly Setting[],
  gitFolder: string,
  folder: string,
): { readonly all?: string; readonly each: readonly string[] } {
  const usual = join(gitFolder, 'hooks');
  const other = settings.findLast(({ key }) => key === 'core.hookspath');
  const place = other && resolve(folder, other.value);
  if (!place || isSame(place, usual)) return { each: hooksIn(usual) };
  if (other.value === '/dev/null') return { each: [] };
  // The person's own setting may still mean a folder among the project's files.
  const isTheirs = other.isOfFolder || (!isAbsolute(other.value) && existsSync(place));
  if (isTheirs) return { all: `all hooks in ${other.value} (core.hooksPath)`, each: hooksIn(place) };
  // Those that somebody has for all repositories often go on to those of each.
  return { each: hooksIn(usual) };
}

/** Whole, but for what signs somebody in. */
const line = ({ key, value }: Setting): string =>
  `${key} = ${/\.extraheader$/.test(key) ? value.replace(/:.*/s, ': …') : withoutCredentials(value)}`;

/** What Git LFS, which is the person's own, writes into each repository that it comes to. It starts nothing else. */
const LFS_HOOK =
  /^#!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2(?: "(?:[^"$`\\]|\\n)*")+; exit 2; \}\ngit lfs [a-z-]+ "\$@"\n*$/;

/** Git starts those that may run, and knows none with a dot in its name. */
const hooksIn = (folder: string): string[] =>
  entriesOf(folder)
    .filter((name) => !name.replace(/\.exe$/i, '').includes('.'))
    .map((name) => join(folder, name))
    .filter((path) => {
      const file = statSync(path, { throwIfNoEntry: false });
      const mayRun = file?.isFile() && (process.platform === 'win32' || file.mode & 0o111);
      return mayRun && !LFS_HOOK.test(readFileSync(path, 'latin1'));
    });

const isSame = (one: string, other: string): boolean => realPath(one) === realPath(other);

/** Where the files lie beside it, no look is needed: git has told all of it. */
const dataKnown = async (folder: string): Promise<Data | undefined> =>
  findWorkingTree(realPath(folder)) &&
  waysIn(folder).then(
    ({ isElsewhere, place, shared, settings }) =>
      isElsewhere ? undefined : { gitFolder: place, shared, settings },
    () => undefined,
  );

/** Undefined where there is none. */
async function dataFrom(folder: string, env?: { readonly GIT_DIR: string }): Promise<Data | undefined> {
  // Whoever owns it: git itself says how to go on there, and a shell that is open by then does.
  const { isDone, stdout } = await askGit(
    ['-c', 'safe.directory=*', 'rev-parse', '--absolute-git-dir', '--git-common-dir'],
    { folder, env: { ...LOOKING, ...env } },
  );
  if (!isDone) return undefined;
  const [gitFolder = '', shared = ''] = linesOf(stdout, 2).map((path) =>
    realPath(resolve(folder, known(path))),
  );
  return {
    gitFolder,
    shared,
    settings: await settingsIn({ folder, env: { GIT_DIR: gitFolder } }),
  };
}
