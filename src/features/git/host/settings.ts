/** What git's configuration says in a repository, who has said it, and what of it starts programs or leads to other servers. */
import { Refusal } from '../../../bridge/host/bridge.ts';

export interface Setting {
  readonly isOfFolder: boolean;
  readonly key: string;
  readonly value: string;
}

export const LIST_SETTINGS = ['config', '--list', '--show-scope', '-z'];

const OF_PERSON = new Set(['system', 'global']);

/** For one call. */
type OwnSettings = readonly (readonly [key: string, value: string])[];

/** For a mere look. */
export const QUIET: OwnSettings = [
  ['core.fsmonitor', 'false'],
  ['core.hookspath', '/dev/null'],
  // Whoever owns it, it starts nothing.
  ['safe.directory', '*'],
  // Else a difference writes down what it has found, in the way of a terminal.
  ['diff.autorefreshindex', 'false'],
];

/** From what `LIST_SETTINGS` prints, without what holds for the look alone. */
export function readSettings(list: string): Setting[] {
  const fields = list.split('\0');
  const settings: Setting[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [scope, setting] = fields.slice(at, at + 2) as [string, string];
    const [key = '', ...lines] = setting.split('\n');
    if (scope === 'command') continue;
    settings.push({ isOfFolder: !OF_PERSON.has(scope), key, value: lines.join('\n') });
  }
  return settings;
}

export const asArguments = (settings: OwnSettings): string[] =>
  settings.flatMap(([key, value]) => ['-c', `${key}=${value}`]);

export const LOOKS = 'When Git looks at your files or shows them';
export const STEPS = 'When you commit, merge, push or change branches';
export const SERVERS = 'On the way to servers, with your commits and your sign-in';

/** When a setting comes into play, by its key as git lists it; all others do with some step. */
const PURPOSES: readonly (readonly [key: RegExp, purpose: string])[] = [
  [/^(?:core\.fsmonitor$|(?:diff|filter|lfs)\.)/, LOOKS],
  [/^core\.(?:alternaterefscommand|askpass|gitproxy|sshcommand)$/, SERVERS],
  [/^(?:credential|http|protocol|remote|url)\./, SERVERS],
];

/**
 * What git itself, usual tools and people write into a repository, which starts nothing and leads nowhere: whole sections, and keys
 * without the name in their middle. The person is asked about all else, whatever a later git or another tool may make of it.
 */
const ORDINARY = new Set(
  `advice am apply author bash blame checkout color column commit commitgraph committer extensions feature
  format gerrit gitflow gitreview gui hooks i18n include includeif index log maintenance notes oh-my-zsh
  pack pull push rebase receive rerere safe stash status svn-remote tag user versionsort worktree

  core.attributesfile core.autocrlf core.bare core.bigfilethreshold core.checkstat core.commentchar
  core.compression core.deltabasecachelimit core.eol core.excludesfile core.filemode core.fscache
  core.hidedotfiles core.hookspath core.ignorecase core.logallrefupdates core.longpaths core.multipackindex
  core.packedgitlimit core.packedgitwindowsize core.precomposeunicode core.preloadindex
  core.quotepath core.repositoryformatversion core.safecrlf core.sharedrepository core.sparsecheckout
  core.sparsecheckoutcone core.symlinks core.trustctime core.untrackedcache core.whitespace core.worktree
  credential.usehttppath credential.username credential.validate diff.algorithm diff.colormoved diff.guitool
  diff.noprefix diff.renames diff.submodule diff.tool diff.xfuncname difftool.prompt fetch.fsckobjects
  fetch.parallel fetch.prune fetch.prunetags fetch.recursesubmodules fetch.showforcedupdates
  fetch.unpacklimit fetch.writecommitgraph filter.required gc.auto gc.autodetach gc.autopacklimit
  gc.pruneexpire gc.reflogexpire gpg.format http.lowspeedlimit http.lowspeedtime http.maxrequestbuffer
  http.maxrequests http.postbuffer http.version init.defaultbranch lfs.access lfs.activitytimeout
  lfs.allowincompletepush lfs.concurrenttransfers lfs.fetchexclude lfs.fetchinclude lfs.locksverify
  lfs.pushurl lfs.repositoryformatversion lfs.setlockablereadonly lfs.url merge.conflictstyle merge.ff
  merge.guitool merge.log merge.renamelimit merge.renames merge.stat merge.tool mergetool.keepbackup
  mergetool.prompt protocol.version remote.fetch remote.followremotehead remote.gh-resolved
  remote.glab-resolved remote.lfspushurl remote.lfsurl remote.mirror remote.partialclonefilter
  remote.promisor remote.prune remote.push remote.pushdefault remote.puttykeyfile remote.skipfetchall
  remote.tagopt sendemail.to svn.authorsfile transfer.fsckobjects`.split(/\s+/),
);

/** The same for what also depends on the value. */
const ORDINARY_VALUES: readonly (readonly [key: RegExp, value: RegExp])[] = [
  // What merely looks. All else may run a file or throw changes away, and git starts helpers of its own, with a hyphen in their names.
  [/^alias\.\w+$/, /^(?:diff|log|show|status)(?: --?[a-z-]+)*$/],
  // Editors and services note much of their own here. One setting has the words for a commit come from any file.
  [/^branch\.(?!mergeoptions$)/, /^/],
  [/^branch\.mergeoptions$/, /^--[a-z-]+$/],
  [/^(?:core\.(?:editor|pager)$|pager\.)/, /^(?:[a-z]+ --wait|cat|emacs|false|less|nano|n?vim?|true)?$/],
  // By these git watches files itself, or not at all.
  [/^core\.fsmonitor$/, /^(?:true|false|yes|no|on|off|[01]?)$/i],
  // Else a branch may hold files that Windows puts among git's own, as hooks.
  [/^core\.protectntfs$/, /^true$/i],
  // A bare name is one of git's own helpers, or one that the person has installed. "store" writes down what the others know.
  [/^credential\.helper$/, /^(?!store$)[a-z-]*$/],
  // The person's own Git LFS, as that sets itself up.
  [
    /^filter\.(?:clean|smudge|process)$/,
    /^git-lfs (?:(?:clean|smudge)(?: --skip)? -- %f|filter-process(?: --skip)?)$/,
  ],
  [/^gpg\.program$/, /^gpg2?$/],
  // "name::address" is one for a program of that name.
  [/^remote\.(?:push)?url$/, /^(?![\w+.-]+::)/],
  [/^submodule\./, /^(?!!)/],
];

function isOrdinary({ key, value }: Setting): boolean {
  const name = key.replace(/\..*\./s, '.');
  return (
    [name, name.split('.')[0]!].some((one) => ORDINARY.has(one)) ||
    ORDINARY_VALUES.some(([known, values]) => known.test(name) && values.test(value))
  );
}

/** What a folder itself has git start or follow. */
export const broughtSettings = (settings: readonly Setting[]): (Setting & { readonly purpose: string })[] =>
  settings
    .filter((setting) => setting.isOfFolder && !isOrdinary(setting))
    .map((setting) => ({
      ...setting,
      purpose: PURPOSES.find(([key]) => key.test(setting.key))?.[1] ?? STEPS,
    }));

/** Arguments that keep a look from starting the filters of a folder. */
export function withoutFilters(settings: readonly Setting[]): string[] {
  const brought = broughtSettings(settings);
  const names = new Set(brought.flatMap(({ key }) => /^filter\.(.*)\.\w+$/s.exec(key)?.[1] ?? []));
  // The person's own Git LFS would start what the folder adds to it.
  if (brought.some(({ key }) => key.startsWith('lfs.extension.'))) names.add('lfs');
  return [...names].flatMap((name) => {
    // From the command line git would read another name.
    if (/[=\uFFFD]/.test(name))
      throw new Refusal(`This folder names a git filter "${name}", so git is not used here.`);
    return asArguments([
      [`filter.${name}.clean`, ''],
      [`filter.${name}.smudge`, ''],
      [`filter.${name}.process`, ''],
      [`filter.${name}.required`, 'false'],
    ]);
  });
}
