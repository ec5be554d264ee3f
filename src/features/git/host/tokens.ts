/**
 * Tokens for GitHub and Bitbucket. They stand in the system's keychain, and git gets one in its environment: never as
 * an argument, in a file or in a log, and only for the host that it belongs to.
 */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import { gitChannels } from '../channels.ts';
import { type GitProvider, parseGitHostingRemote } from '../remote-url.ts';

type Environment = Readonly<Record<string, string>>;

export interface Tokens {
  /** What git needs to sign in at an address; nothing where no token belongs to it. */
  environmentFor(address: string): Promise<Environment>;
  /** Uses for the host of this address what the person has entered; it is kept in memory only. */
  enter(address: string, user: string, password: string): void;
  /** What was entered for this host was wrong. */
  forget(address: string): void;
  token(provider: GitProvider): Promise<string>;
  /** Empty for a Bitbucket token that needs none. */
  bitbucketUser(): Promise<string>;
}

export function registerTokens(bridge: Bridge, secrets: Secrets): Tokens {
  bridge.handle(gitChannels.gitTokenState, async () => {
    const { secureStorageAvailable, keys } = await secrets.state();
    return {
      secureStorageAvailable,
      github: keys['git.github.token'],
      bitbucket: keys['git.bitbucket.token'],
      bitbucketUsername: keys['git.bitbucket.username'],
    };
  });

  bridge.handle(gitChannels.gitTokenSet, async (request) => {
    const provider = knownProvider(request.provider);
    const token = request.token?.trim();
    const username = request.username?.trim();
    if (!(await secrets.state()).secureStorageAvailable) {
      throw new Refusal('OS secure storage is unavailable on this system.');
    }
    if (!token) throw new Refusal('Token is required');
    await secrets.set(`git.${provider}.token`, token).catch(() => {
      throw new Refusal('Could not store token in OS secure storage.');
    });
    if (provider === 'bitbucket' && username) {
      await secrets.set('git.bitbucket.username', username).catch(() => {});
    }
    return { provider, stored: true };
  });

  bridge.handle(gitChannels.gitTokenClear, (request) => {
    const provider = knownProvider(request.provider);
    secrets.remove(`git.${provider}.token`);
    if (provider === 'bitbucket') secrets.remove('git.bitbucket.username');
    return { provider };
  });

  /** By origin. */
  const entered = new Map<string, string>();
  const enter = (address: string, user: string, password: string) => {
    entered.set(new URL(address).origin, basic(user, password));
  };
  bridge.handle(gitChannels.gitSignIn, ({ address, username, password }) => {
    if (!isSecure(address)) throw new Refusal('Credentials can only be used with HTTPS repository URLs.');
    if (!username?.trim() || !password) throw new Refusal('Enter a username and a token');
    enter(address, username.trim(), password);
    return {};
  });

  const token = async (provider: GitProvider) => (await secrets.get(`git.${provider}.token`)).trim();
  const bitbucketUser = async () => (await secrets.get('git.bitbucket.username')).trim();
  return {
    token,
    bitbucketUser,
    enter,
    forget: (address) => void entered.delete(new URL(address).origin),
    async environmentFor(address) {
      if (!isSecure(address)) return {};
      const own = entered.get(new URL(address).origin);
      if (own) return signIn(address, own);
      const provider = parseGitHostingRemote(address)?.provider;
      const secret = provider ? await token(provider) : '';
      if (!secret) return {};
      return provider === 'github'
        ? signIn(address, `bearer ${secret}`)
        : signIn(address, basic((await bitbucketUser()) || 'x-token-auth', secret));
    },
  };
}

export const isSecure = (address: string): boolean => /^https:/i.test(address) && URL.canParse(address);

export const basic = (user: string, password: string): string =>
  `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;

/** The environment in which git sends this authorization to the host of an address, and to no other. */
const signIn = (address: string, authorization: string): Environment => ({
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: `http.${new URL(address).origin}/.extraHeader`,
  GIT_CONFIG_VALUE_0: `AUTHORIZATION: ${authorization}`,
});

function knownProvider(name: string | undefined): GitProvider {
  const provider = name?.trim().toLowerCase();
  if (provider === 'github' || provider === 'bitbucket') return provider;
  throw new Refusal('provider must be github or bitbucket');
}
