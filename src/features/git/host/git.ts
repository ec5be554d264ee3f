/**
 * The one way to run git. `git` changes something and gives back all that git says; `read` only looks, gives back
 * what git prints as data, starts nothing that the folder brings along, and never stands in the way of a git in a
 * terminal. Both fail with git's own words.
 */
import { existsSync } from 'node:fs';
import { Refusal } from '../../../bridge/host/bridge.ts';
import { runProgram } from '../../processes/host/program.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { withoutCredentials } from '../remote-url.ts';
import { requireConsent } from './consent.ts';
import { LOOKING, lookingOnly, type Ways, waysOf } from './looking.ts';

interface GitOptions {
  /** Default: the open folder. */
  readonly folder?: string;
  readonly env?: Readonly<Record<string, string>>;
  /** What git gets to read. */
  readonly input?: string;
  readonly limitMs?: number;
  readonly onOutput?: (text: string) => void;
}

/** It speaks English, asks nobody anything, and opens no editor. */
const ENV = {
  LC_ALL: 'C.UTF-8',
  LANGUAGE: '',
  GIT_TERMINAL_PROMPT: '0',
  GIT_EDITOR: ':',
};

export const openFolder = (): string => {
  if (!activeWorkspace()) throw new Refusal('Open a workspace first');
  return activeWorkspace();
};

export async function git(args: readonly string[], options: GitOptions = {}): Promise<string> {
  // A step may need no repository.
  const ways = await waysIn(options.folder).catch(() => undefined);
  if (ways?.isElsewhere) throw new Refusal(ELSEWHERE);
  const isAllowed = await requireConsent(options.folder ?? openFolder());
  return (await run(isAllowed || args[0] === 'push' ? args : [...NO_FURTHER, ...args], options)).text;
}

/** A commit that comes may name a repository that lies here and that nobody has looked at. `withSubmodules` brings those. */
const NO_FURTHER = ['-c', 'submodule.recurse=false', '-c', 'fetch.recurseSubmodules=false'];

/** Makes a repository: nothing that a folder brings along has a say in that, also where the person's own hooks would lie. */
export const begin = async (args: readonly string[], options?: GitOptions): Promise<string> =>
  (await run(['-c', 'core.hooksPath=/dev/null', ...args], options)).text;

export async function read(args: readonly string[], options: Where = {}): Promise<string> {
  const ways = await waysIn(options.folder);
  if (ways.isElsewhere) throw new Refusal(ELSEWHERE);
  return look([...ways.settings, ...lookingOnly(args)], options);
}

const ELSEWHERE = 'The git configuration of this folder leads to files elsewhere, so it is not used.';

const BARE = 'This folder holds the data of a git repository and none of its files.';

/** How git may look at a folder. */
export const waysIn = (folder = openFolder()): Promise<Ways> =>
  waysOf(folder, (args) => look(lookingOnly(args), { folder }));

type Where = Pick<GitOptions, 'folder' | 'input'>;

const look = async (args: readonly string[], where: Where): Promise<string> =>
  (await run(args, { ...where, env: LOOKING })).stdout;

/** Where git has nothing to say, because there is no commit yet for example: the empty text. */
export const readAny = (args: readonly string[]): Promise<string> =>
  read(args).catch((error: Error) => {
    if (!/promisor remote/.test(error.message)) return '';
    throw new Refusal(
      'Parts of this repository are still on its server. "git diff" in a terminal fetches them.',
    );
  });

/** A path is never taken for a pattern, wherever in the repository the open folder lies. */
export const exactly = (path: string): string => `:(top,literal)${path}`;

async function run(args: readonly string[], options: GitOptions = {}) {
  const { folder = openFolder(), env, input, limitMs = 0, onOutput } = options;
  let text = '';
  const { code, failure, hasTimedOut, stdout } = await runProgram(['git', ...args], {
    folder,
    env: { ...ENV, ...env },
    limitMs,
    ...(input !== undefined && { input }),
    onOutput(piece) {
      text += piece;
      onOutput?.(piece);
    },
  });
  if (failure?.code === 'ENOENT') {
    throw new Refusal(existsSync(folder) ? 'Git is not available on this machine' : `${folder} is gone`);
  }
  if (failure) throw failure;
  if (hasTimedOut) throw new Refusal(`Git timed out after ${Math.round(limitMs / 1000)}s`);
  if (/^fatal: cannot use bare repository/m.test(text)) throw new Refusal(BARE);
  if (code !== 0) {
    const hasNoAuthor = /tell me who you are|empty ident name|auto-detect email/i.test(text);
    throw new Refusal(reasonIn(text) || 'Git command failed', { ...(hasNoAuthor && { hasNoAuthor }) });
  }
  return { stdout, text: text.trim() };
}

/**
 * Without git's hints, which name commands for a terminal, and without the scheme of web addresses: the page keeps
 * technical texts from people, and those count as such.
 */
const reasonIn = (text: string) =>
  withoutCredentials(text)
    .replaceAll(/^hint:.*(?:\n|$)/gm, '')
    .replaceAll(/https?:\/\//gi, '')
    .trim();

export const isNoRepository = (error: unknown): boolean =>
  error instanceof Refusal && /not a git repository/i.test(error.message);
