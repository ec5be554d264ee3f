/**
 * What the person signs in with where repositories are: tokens for GitHub and Bitbucket, which stand in the system's
 * keychain, and what they have entered. Git asks the host for it when a server wants it: it is never an argument, in a file
 * or in a log, nor in the environment, which hooks and all that they start can read. Each is for its own host alone,
 * wherever a server sends git on to.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { openOwnFolder } from '../../processes/host/own-folder.ts';
import type { Secrets } from '../../secrets/host/secrets.ts';
import { gitChannels } from '../channels.ts';
import { type GitProvider, PROVIDERS } from '../remote-url.ts';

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
      if (password) found.set(`https://${PROVIDERS[provider].host}`, { user, password });
    }
    return new Map([...found, ...entered]);
  };
  return { token, bitbucketUser, enter, forget: (address) => void entered.delete(new URL(address).origin) };
}

export const isSecure = (address: string): boolean => /^https:/i.test(address) && URL.canParse(address);

export const basic = (user: string, password: string): string =>
  `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;

const ownFolder = openOwnFolder('git');
let counter: Promise<string> | undefined;

/** Where git asks, in its own words. Opened with the first step that may need it. */
async function openCounter(): Promise<string> {
  const place =
    process.platform === 'win32' ? `\\\\.\\pipe\\kuv-ide-git-${randomUUID()}` : join(ownFolder(), 'sign-in');
  const server = createServer((asked) => {
    let question = '';
    asked.on('error', () => {});
    asked.setEncoding('utf8').on('data', async (text: string) => {
      question += text;
      if (question.endsWith('\n\n')) asked.end(await answerTo(question));
    });
  }).unref();
  await once(server.listen(place), 'listening');
  return place;
}

async function answerTo(question: string): Promise<string> {
  const partOf = (name: string) => new RegExp(`^${name}=(.*)$`, 'm').exec(question)?.[1];
  const address = `${partOf('protocol')}://${partOf('host')}`;
  const found = URL.canParse(address) && (await signIns()).get(new URL(address).origin);
  return found ? `username=${found.user}\npassword=${found.password}\n` : '';
}

/** An empty line ends the question: whoever closes their half of a line on Windows hears no answer. */
const ASK = [
  'process.stdin.on("end", () => line.write("\\n"))',
  'pipe(line = require("net").connect(process.env.KUV_IDE_SIGN_IN), { end: false })',
  'pipe(process.stdout)',
].join('.');
const HELPER = `!f() { test "$1" != get || "$KUV_IDE_NODE" -e '${ASK}'; }; f`;

/** The environment in which git can sign in. For the same hosts it then asks no other program. */
export async function signedIn(): Promise<Record<string, string>> {
  const origins = [...(await signIns()).keys()];
  if (!origins.length) return {};
  counter ??= openCounter();
  const settings = origins.flatMap((origin) =>
    ['', HELPER].map((value) => [`credential.${origin}.helper`, value] as const),
  );
  // There no list of programs shows them.
  const named = settings.flatMap(([key, value], at) => [
    [`GIT_CONFIG_KEY_${at}`, key],
    [`GIT_CONFIG_VALUE_${at}`, value],
  ]);
  return {
    GIT_CONFIG_COUNT: `${settings.length}`,
    ...Object.fromEntries(named),
    KUV_IDE_SIGN_IN: await counter,
    KUV_IDE_NODE: process.execPath,
  };
}

function knownProvider(name: string | undefined): GitProvider {
  const provider = name?.trim().toLowerCase();
  if (provider === 'github' || provider === 'bitbucket') return provider;
  throw new Refusal('provider must be github or bitbucket');
}
