/**
 * The one way to run git. `git` changes something and gives back all that git says; `read` only looks, gives back
 * what git prints as data, starts nothing that the folder brings along, and never stands in the way of a git in a
 * terminal. Both fail with git's own words.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { activeWorkspace, requireFolder } from '../../workspace/host/active.ts';
import { foldersIn, requireConsent } from './consent.ts';
import { look, OWN_MODULES, waysIn } from './looking.ts';
import { type GitOptions, runGit } from './run-git.ts';
import { asArguments, asEnvironment, type OwnSettings } from './settings.ts';
import { signedIn } from './tokens.ts';

/** Without a folder it is the open one. */
type Options = Partial<GitOptions>;

const begunIn = new AsyncLocalStorage<string>();

export const openFolder = (): string => begunIn.getStore() || requireFolder('Open a workspace first');

/** What is asked on it goes on in the folder where it began, also when somebody opens another one meanwhile. */
export const stayingInFolder = (bridge: Bridge): Bridge => ({
  ...bridge,
  handle: (channel, handler, failure) =>
    bridge.handle(channel, (...asked) => begunIn.run(activeWorkspace(), handler, ...asked), failure),
});

export async function git(args: readonly string[], options: Options = {}): Promise<string> {
  const limits = await limitsIn(options.folder ?? openFolder());
  if (!limits || args[0] === 'push')
    return (await run([...asArguments(LOOKS_INTO_NONE), ...args], options)).text;
  return runAlone(limits, args, options);
}

/** A yes counts for no repository that has come to lie among the files since: of these only their commits matter here. */
const LOOKS_INTO_NONE: OwnSettings = [['diff.ignoreSubmodules', 'dirty']];

/**
 * A commit that comes may name a repository that lies here and that nobody has looked at. `withSubmodules` brings those. Or
 * its files may themselves pass for the data of one, with an address of its own.
 */
const NO_FURTHER: OwnSettings = [
  ['submodule.recurse', 'false'],
  ['fetch.recurseSubmodules', 'false'],
  ['safe.bareRepository', 'explicit'],
];
const NO_HOOKS: OwnSettings = [['core.hooksPath', '/dev/null']];

/** Settings for a step where nobody has let git start anything of the folder's; undefined where somebody has. */
async function limitsIn(folder: string): Promise<OwnSettings | undefined> {
  // A step may need no repository.
  const ways = await waysIn(folder).catch(() => undefined);
  if (ways?.isElsewhere) throw new Refusal(ELSEWHERE);
  if (await requireConsent(folder)) return undefined;
  return ways?.hasHooksInFiles ? [...NO_FURTHER, ...NO_HOOKS] : NO_FURTHER;
}

/** The same for a command of the agent's, which git gets as it is written. The person has been asked by then. */
export async function limitsForAgent(command: string): Promise<Record<string, string>> {
  const found = [...foldersIn(command)].map((folder) =>
    limitsIn(folder).catch(() => [...NO_FURTHER, ...NO_HOOKS]),
  );
  const limits = (await Promise.all(found)).flatMap((ofOne) => ofOne ?? []);
  return limits.length ? { ...OWN_MODULES, ...asEnvironment(limits) } : {};
}

/** Makes a repository: nothing that a folder brings along has a say in that, also where the person's own hooks would lie. */
export const begin = async (args: readonly string[], options: Options = {}): Promise<string> =>
  runAlone(NO_HOOKS, args, { ...options, env: await signedIn() });

/** For a step that may want something from a server, if only the large files of another branch: it can sign in there. */
export const gitOnline = async (args: readonly string[], options: Options = {}): Promise<string> =>
  git(args, { ...options, env: await signedIn() });

const runAlone = async (limits: OwnSettings, args: readonly string[], options: Options) => {
  const env = { ...options.env, ...OWN_MODULES };
  return (await run([...asArguments(limits), ...args], { ...options, env })).text;
};

export async function read(args: readonly string[], options: Looking = {}): Promise<string> {
  const { folder = openFolder() } = options;
  const ways = await waysIn(folder);
  if (ways.isElsewhere) throw new Refusal(ELSEWHERE);
  return look(args, { ...options, folder }, ways.filters).catch(
    reword((said) => (/promisor remote/.test(said) ? INCOMPLETE : said)),
  );
}

const ELSEWHERE = 'The git configuration of this folder leads to files elsewhere, so it is not used.';
const INCOMPLETE = 'Parts of this repository are still on its server. "git diff" in a terminal fetches them.';

type Looking = Pick<Options, 'folder' | 'input' | 'encoding'>;

/** Where git has nothing to say, because there is no commit yet for example: the empty text. */
export const readAny = (args: readonly string[], options: Looking = {}): Promise<string> =>
  read(args, options).catch((error: Error) => {
    if (error.message === INCOMPLETE) throw error;
    return '';
  });

/** A path is never taken for a pattern, wherever in the repository the open folder lies. */
export const exactly = (path: string): string => `:(top,literal)${path}`;

const run = (args: readonly string[], { folder = openFolder(), ...options }: Options) =>
  runGit(args, { folder, ...options });

export const isNoRepository = (error: unknown): boolean =>
  error instanceof Refusal && /not a git repository/i.test(error.message);

/** For a failure: says so where the folder belongs to no repository, and passes on all else. */
export const refuseWithoutRepository =
  (words: string) =>
  (error: unknown): never => {
    throw isNoRepository(error) ? new Refusal(words, { notRepo: true }) : error;
  };

/** For a failure: what git has said, in other words. */
export const reword =
  (wordsFor: (said: string) => string) =>
  (error: unknown): never => {
    throw error instanceof Refusal ? new Refusal(wordsFor(error.message), error.fields) : error;
  };
