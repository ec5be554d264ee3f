/**
 * What the person signs in with where repositories are: tokens for GitHub and Bitbucket, which stand in the system's
 * keychain, and what they have entered. Git finds it in its environment when a server wants it: never as an argument, in a
 * file or in a log, and each for its own host alone, wherever a server sends git on to.
 */
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import { gitChannels } from '../channels.ts';
import { type GitProvider, PROVIDERS } from '../remote-url.ts';
import { asEnvironment } from './settings.ts';

export interface Tokens {
  /** Uses for the host of this address what the person has entered; it is kept in memory only. */
  enter(address: string, user: string, password: string): void;
  /** What was entered for this host was wrong. */
  forget(address: string): void;
  token(provider: GitProvider): Promise<string>;
  /** Empty for a Bitbucket token that needs none. */
  bitbucketUser(): Promise<string>;
}

interface SignIn {
  readonly user: string;
  readonly password: string;
}

let signIns = async (): Promise<ReadonlyMap<string, SignIn>> => new Map();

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
  const entered = new Map<string, SignIn>();
  const enter = (address: string, user: string, password: string) => {
    entered.set(new URL(address).origin, { user, password });
  };
  bridge.handle(gitChannels.gitSignIn, ({ address, username, password }) => {
    if (!isSecure(address)) throw new Refusal('Credentials can only be used with HTTPS repository URLs.');
    if (!username?.trim() || !password) throw new Refusal('Enter a username and a token');
    enter(address, username.trim(), password);
    return {};
  });

  const token = async (provider: GitProvider) => (await secrets.get(`git.${provider}.token`)).trim();
  const bitbucketUser = async () => (await secrets.get('git.bitbucket.username')).trim();
  signIns = async () => {
    const stored = [
      ['github', 'x-access-token'],
      ['bitbucket', (await bitbucketUser()) || 'x-token-auth'],
    ] as const;
    const found = new Map<string, SignIn>();
    for (const [provider, user] of stored) {
      const password = await token(provider);
      if (password) found.set(`https://${PROVIDERS[provider]}`, { user, password });
    }
    return new Map([...found, ...entered]);
  };
  return { token, bitbucketUser, enter, forget: (address) => void entered.delete(new URL(address).origin) };
}

export const isSecure = (address: string): boolean => /^https:/i.test(address) && URL.canParse(address);

export const basic = (user: string, password: string): string =>
  `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;

/** The environment in which git finds them. For the same hosts it then asks no other program. */
export async function signedIn(): Promise<Record<string, string>> {
  const all = [...(await signIns())];
  const settings = all.flatMap(([origin], at) => {
    const answer = `printf 'username=%s\\npassword=%s\\n' "$KUV_IDE_USER_${at}" "$KUV_IDE_PASSWORD_${at}"`;
    const helper = `!f() { test "$1" != get || ${answer}; }; f`;
    return ['', helper].map((value) => [`credential.${origin}.helper`, value] as const);
  });
  const values = all.flatMap(([, { user, password }], at) => [
    [`KUV_IDE_USER_${at}`, user],
    [`KUV_IDE_PASSWORD_${at}`, password],
  ]);
  return { ...asEnvironment(settings), ...Object.fromEntries(values) };
}

function knownProvider(name: string | undefined): GitProvider {
  const provider = name?.trim().toLowerCase();
  if (provider === 'github' || provider === 'bitbucket') return provider;
  throw new Refusal('provider must be github or bitbucket');
}
