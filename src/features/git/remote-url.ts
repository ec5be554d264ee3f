/** Addresses of repositories, as people paste them and as they may be shown. */
import { decoded } from '../../text.ts';

/** Takes user and password out of every web address in a text; of others only the password, as SSH needs the user. */
export const withoutCredentials = (text: string): string =>
  text
    .replace(/\b(https?:\/\/)[^\s/]*@/gi, '$1')
    .replace(/\b([a-z][a-z+.-]*:\/\/[^\s/:@]*):[^\s/]*@/gi, '$1@');

/** What follows "git clone" in a pasted command; nothing where the text is none. */
const behindClone = (pasted: string): string | undefined =>
  /^git\s+clone\b(.*)/is.exec(pasted.trim())?.[1]?.replace(/["']/g, '');

/** `https://…`, `file://…`, `me@host:…`: what no option of a clone command looks like. */
const ADDRESS = /^(?:[a-z][a-z\d+.-]*:\/\/|[^\s/:@]+@[^\s/:@]+:)/i;
const BRANCH = /\s(?:-b|--branch)[\s=]*(\S+)/;

/** The address in what was pasted: it may stand in a whole clone command. */
export function normalizeGitRemoteUrl(pasted: string): string {
  const command = behindClone(pasted);
  if (command === undefined) return pasted.trim();
  const words = command.replace(BRANCH, '').match(/(?<!\S)[^\s-]\S*/g) ?? [];
  const addresses = words.filter((word) => ADDRESS.test(word));
  // A field may show the second one alone, and Git would bring the first.
  return addresses.length > 1 ? '' : (addresses[0] ?? words[0] ?? '');
}

/** The branch that a pasted clone command asks for, if any. */
export const branchInClone = (pasted: string): string | undefined =>
  BRANCH.exec(behindClone(pasted) ?? '')?.[1];

export const isValidGitRemoteUrl = (url: string): boolean =>
  /^(?:https?:\/\/.|git@.+:.|(?:ssh|git):\/\/.)/i.test(url);

/** The folder that a clone goes to unless the person names another. */
export function suggestRepoFolderName(url: string): string {
  const last = url.replace(/\/+$/, '').split(/[/:]/).at(-1)!;
  return cleanFolderName(last.replace(/\.git$/i, ''));
}

export const cleanFolderName = (name: string): string =>
  name
    .trim()
    .replace(/[^\w.-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    // These two lead to folders that are there already.
    .replace(/^\.{1,2}$/, '') || 'project';

/** Empty for what lies on this machine or beside the repository. */
export const serverOf = (address: string): string =>
  /^[\w+]+:\/\//.test(address)
    ? URL.canParse(address)
      ? new URL(address).hostname
      : address
    : (/^(?:[^@/]*@)?([^/]{2,}?):/.exec(address)?.[1] ?? '');

export type GitProvider = 'github' | 'bitbucket';

/** A repository at one of the services that pull requests can be made with. */
export interface GitHostingRemote {
  readonly provider: GitProvider;
  readonly owner: string;
  readonly repo: string;
}

export const PROVIDERS: Readonly<Record<GitProvider, { readonly name: string; readonly host: string }>> = {
  github: { name: 'GitHub', host: 'github.com' },
  bitbucket: { name: 'Bitbucket', host: 'bitbucket.org' },
};

export function parseGitHostingRemote(address: string): GitHostingRemote | undefined {
  const url = address.trim();
  const [, sshHost, sshPath] = /^git@([^:/]+):(.+)$/i.exec(url) ?? [];
  if (!sshHost && !URL.canParse(url)) return undefined;
  const { hostname, pathname } = sshHost ? { hostname: sshHost, pathname: sshPath! } : new URL(url);
  const host = hostname.toLowerCase();
  const [owner, repo] = pathname
    .replace(/\.git$/i, '')
    .split('/')
    .filter(Boolean);
  const provider = (Object.keys(PROVIDERS) as GitProvider[]).find((name) =>
    `.${host}`.endsWith(`.${PROVIDERS[name].host}`),
  );
  return provider && owner && repo ? { provider, owner, repo } : undefined;
}

const SIGN_IN_MISSING =
  /^fatal: (?:authentication failed for|could not read (?:username|password) for|unable to access(?=.*returned error: 40[13])) '(?:https:\/\/)?([^/']+)/im;

/** Where git's reason for a failure is that a web server wants to know who asks, its host. One may have sent git on to it. */
export const hostToSignInAt = (text: string): string | undefined => SIGN_IN_MISSING.exec(text)?.[1];

export const UNKNOWN_SERVER: readonly [RegExp, string] = [
  /host key verification failed/i,
  'SSH does not know this server. Connect to it once in a terminal, as in "ssh git@example.org", and compare its fingerprint.',
];

const TIPS: readonly (readonly [RegExp, string])[] = [
  UNKNOWN_SERVER,
  [
    /authentication failed|could not read username|invalid username or password|permission denied \(publickey\)/i,
    'Sign in with Git Credential Manager / SSH keys first, or use an HTTPS URL with a personal access token.',
  ],
  [
    /could not resolve host|failed to connect|timed out|network/i,
    'Check internet access and the remote URL.',
  ],
  [/src refspec \S+ does not match any/i, 'Nothing is committed yet. Commit first, then push again.'],
  [/non-fast-forward|fetch first/i, 'Pull (or fetch) first, resolve conflicts, then push again.'],
];

/** Git's own reason, with what to do about it. */
export function humanizeGitRemoteError(text: string): string {
  const reason = text.trim();
  const tip = TIPS.find(([sign]) => sign.test(reason))?.[1];
  if (!reason) return 'Git remote command failed';
  return tip ? `${reason}\n\nTip: ${tip}` : reason;
}

/** User and password that stand in a web address. */
export function credentialsIn(url: string): { readonly user: string; readonly password: string } {
  const [, user = '', password = ''] = /^https?:\/\/([^\s/:@]*)(?::([^\s/]*))?@/i.exec(url) ?? [];
  return { user: decoded(user), password: decoded(password) };
}
