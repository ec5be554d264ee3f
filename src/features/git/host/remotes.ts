/** Other copies of the repository: where they are, and the way of the commits there and back. */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { together } from '../../../in-turn.ts';
import { readText } from '../../../real-path.ts';
import { type Doubt, type GitRemote, gitChannels } from '../channels.ts';
import {
  hostToSignInAt,
  humanizeGitRemoteError,
  isValidGitRemoteUrl,
  normalizeGitRemoteUrl,
  withoutCredentials,
} from '../remote-url.ts';
import { nameOf } from '../status.ts';
import { existingBranch } from './branches.ts';
import { git, gitOnline, openFolder, read, readAny, refuseWithoutRepository, reword } from './git.ts';
import { waysIn } from './looking.ts';
import { merge, stillUnderway } from './merge.ts';
import { type Repository, repository } from './repository.ts';
import { withSubmodules } from './submodules.ts';
import { isSecure, type Tokens } from './tokens.ts';

const NETWORK_LIMIT_MS = 120_000;
const ADDRESS = '[/:]';

export function registerRemotes(bridge: Bridge, tokens: Tokens): void {
  const overNetwork = (address: string, args: readonly string[]) =>
    gitOnline(args, { limitMs: NETWORK_LIMIT_MS }).catch((error) => {
      const host = error instanceof Refusal && isSecure(address) && hostToSignInAt(error.message);
      if (!host) throw error;
      const signInAt = `https://${host}`;
      tokens.forget(signInAt);
      throw new Refusal(error.message, { signInAt });
    });

  bridge.handle(gitChannels.gitGetRemotes, async () => {
    const remotes = await listRemotes().catch(refuseWithoutRepository());
    const origin = remotes.find(({ name }) => name === 'origin') ?? remotes[0];
    return { remotes, originUrl: origin?.url ?? '' };
  });

  bridge.handle(gitChannels.gitSetRemote, async (request) => {
    const name = request.name?.trim() || 'origin';
    if (!/^(?!-)[\w.-]+$/.test(name)) throw new Refusal('Invalid remote name');
    const url = withoutCredentials(normalizeGitRemoteUrl(request.url ?? ''));
    if (!isValidGitRemoteUrl(url)) throw new Refusal('Enter a valid GitHub/Bitbucket HTTPS or SSH URL');
    const before = await addressOf(name);
    // What somebody has stored with a password stays as it is until they give another address.
    if (!before) await git(['remote', 'add', name, url]).catch(explain);
    else if (withoutCredentials(before) !== url) {
      await git(['config', '--replace-all', `remote.${name}.url`, url]).catch(explain);
      // Commits would go on to where they went before. What is no address, like "no_push", keeps them here.
      const others = await readAny(['config', '--get-all', `remote.${name}.pushurl`, ADDRESS]);
      if (others) await git(['config', '--unset-all', `remote.${name}.pushurl`, ADDRESS]).catch(explain);
    }
    return { name, url, updated: before !== '' };
  });

  bridge.handle(gitChannels.gitFetch, async (request) => {
    const remote = existingRemote(request.remote);
    const ways = await readAny(['config', '--get-all', `remote.${remote}.fetch`]);
    // A mirror has the branches of its server as its own: those that the server lacks would go with all their commits.
    const prune = /:(?!refs\/remotes\/)/.test(ways) ? '--no-prune' : '--prune';
    const output = await overNetwork(await addressOf(remote), ['fetch', remote, prune]).catch(explain);
    return { output: output || 'Fetch complete' };
  });

  bridge.handle(gitChannels.gitPull, async (request) => {
    const remote = existingRemote(request.remote);
    const branch = request.branch?.trim() ? existingBranch(request.branch, '') : await branchToPull(remote);
    const address = await addressOf(remote);
    const pull = async () => {
      await overNetwork(address, ['fetch', remote, ...(branch ? [`refs/heads/${branch}`] : [])]);
      // Git would merge nothing, and say that all is up to date.
      const { place } = await waysIn(openFolder());
      if (!/^\w+\t\t/m.test(readText(join(place, 'FETCH_HEAD'))))
        throw new Refusal(`The branch that this one follows is gone from ${remote}.`);
      return merge('FETCH_HEAD', ...(request.sure ? ['--allow-unrelated-histories'] : []));
    };
    const output = await withSubmodules(() => pull().catch((error) => explainPull(error, remote, branch)));
    return { output: output || 'Pull complete' };
  });

  bridge.handle(gitChannels.gitPush, async (request) => {
    const remote = existingRemote(request.remote);
    const now = await repository();
    const branch = request.branch?.trim() ? existingBranch(request.branch, '') : now.branch;
    if (!branch) throw new Refusal(onNoBranch(now, 'pushing'));
    // Where it follows the one of its name, it goes on to, also when it goes to another copy as well.
    const isFollowing = now.upstream.slice(now.upstream.indexOf('/') + 1) === branch;
    const follow = request.setUpstream === false || isFollowing ? [] : ['--set-upstream'];
    const args = ['push', ...follow, remote, await sourceOf(branch, request.tip)];
    const output = await overNetwork(await addressOf(remote, '--push'), args).catch(async (error) => {
      if (!(error instanceof Refusal) || !(await isRewritten(remote, branch))) return explain(error);
      throw new Refusal(`${error.message}\n\nTip: ${PUSH_REWRITTEN}`);
    });
    return { output: output || `Pushed ${branch} to ${remote}`, branch, remote };
  });

  bridge.handle(gitChannels.gitSyncStatus, async () => {
    const [now, remotes] = await Promise.all([
      repository().catch(() => undefined),
      listRemotes().catch(() => []),
    ]);
    const originUrl = remotes.find(({ name }) => name === 'origin')?.url;
    const { branch = '', upstream = '', ahead = 0, behind = 0, underway } = now ?? {};
    const counts = `${ahead} ahead · ${behind} behind ${upstream}`;
    const state = ahead || behind ? counts : `In sync with ${upstream}`;
    const published = upstream ? state : `Remote set · push to publish ${branch || 'branch'}`;
    const summary = underway
      ? `${nameOf(underway)} in progress — resolve conflicts, then Continue or Abort`
      : remotes.length
        ? published
        : 'No remote yet — set a GitHub/Bitbucket URL';
    return {
      branch: branch || null,
      upstream: upstream || null,
      ahead,
      behind,
      originUrl: originUrl || null,
      mergeInProgress: underway !== undefined,
      summary,
    };
  });
}

/** What a push sends of a branch: not what was committed since somebody has pressed. */
async function sourceOf(branch: string, tip = ''): Promise<string> {
  const whole = `refs/heads/${branch}`;
  if (!/^[\da-f]{40,}$/.test(tip) || (await readAny(['rev-parse', whole])).trim() === tip) return whole;
  if ((await readAny(['merge-base', tip, whole])).trim() === tip) return `${tip}:${whole}`;
  throw new Refusal(`Not pushed: ${branch} has been rewritten since you pressed`);
}

/** The address that git uses for a remote; empty when there is no such remote. */
export const addressOf = async (remote: string, ...options: '--push'[]): Promise<string> =>
  (await readAny(['remote', 'get-url', ...options, remote])).split('\n')[0]!.trim();

export function existingRemote(name: string | undefined): string {
  const remote = name?.trim() || 'origin';
  if (remote.startsWith('-')) throw new Refusal('Invalid remote name');
  return remote;
}

const PUSH_REWRITTEN =
  'You have rewritten commits that are there, by a rebase for example. A pull would bring the old ones back. To replace them, run "git push --force-with-lease" in a terminal.';

/** All that a branch has there was here once, and is no part of it any more. */
async function isRewritten(remote: string, branch: string): Promise<boolean> {
  const [own, there] = [`refs/heads/${branch}`, `refs/remotes/${remote}/${branch}`];
  const [newest] = (await readAny(['rev-list', '-1', there, '--not', own])).split('\n');
  return !!newest && (await readAny(['reflog', 'show', '--format=%H', own])).split('\n').includes(newest);
}

/** Git knows by itself what to pull where the branch follows one of this remote; else it is the one of the same name. */
async function branchToPull(remote: string): Promise<string | undefined> {
  const now = await repository();
  const { branch, upstream } = now;
  if (!branch) throw new Refusal(onNoBranch(now, 'pulling'));
  return upstream.startsWith(`${remote}/`) ? undefined : branch;
}

/** During a rebase git is on none: the branch moves at its end. */
const onNoBranch = ({ underway }: Repository, step: string): string =>
  underway ? stillUnderway(underway) : `Checkout a named branch before ${step}`;

function explainPull(error: unknown, remote: string, branch: string | undefined): never {
  if (!(error instanceof Refusal)) throw error;
  if (/couldn't find remote ref/i.test(error.message)) {
    throw new Refusal(`${remote} has no branch ${branch} yet. Push to publish it.`);
  }
  if (!/refusing to merge unrelated histories/i.test(error.message)) return explain(error);
  // So it is when the repository was begun here and also on the server, with a first file there.
  const doubt: Doubt = {
    title: 'Join the two histories?',
    message: `This repository and ${remote} were begun apart and have no commit in common. Their files can be merged into one project.`,
    confirmLabel: 'Join',
  };
  throw new Refusal(error.message, { doubt });
}

const listRemotes = together(async (): Promise<GitRemote[]> => {
  const remotes = new Map<string, GitRemote>();
  for (const line of (await read(['remote', '-v'])).split('\n')) {
    const [, name, url, use] = /^(.+?)\t(.*) \((fetch|push)\)/.exec(line) ?? [];
    if (name && (use === 'fetch' || !remotes.has(name))) {
      remotes.set(name, { name, url: withoutCredentials(url!) });
    }
  }
  return [...remotes.values()];
});

const explain = reword(humanizeGitRemoteError);
