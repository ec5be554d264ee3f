/**
 * The one way to run git. `git` changes something and gives back all that git says; `read` only looks, gives back
 * what git prints as data, starts nothing that the folder brings along, and never stands in the way of a git in a
 * terminal. Both fail with git's own words.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { requireFolder } from '../../workspace/host/active.ts';
import type { Doubt, GitRefusal } from '../channels.ts';
import { isAllowed, requireConsent } from './consent.ts';
import { hooksAmongFiles, WITHOUT_HOOKS } from './hooks.ts';
import { look, waysIn } from './looking.ts';
import { type GitOptions, runGit } from './run-git.ts';
import { LIST_SETTINGS, readSettings, type Setting, withoutFilters } from './settings.ts';
import { signedIn } from './tokens.ts';

/** Without a folder it is the open one. */
type Options = Partial<GitOptions>;

const begunIn = new AsyncLocalStorage<string>();

export const openFolder = (): string => begunIn.getStore() ?? requireFolder('Open a workspace first');

/** What is asked on it needs an open folder, and goes on in that also when somebody opens another one meanwhile. */
export const stayingInFolder = (bridge: Bridge): Bridge => ({
  ...bridge,
  handle: (channel, handler, failure) =>
    bridge.handle(channel, (...asked) => begunIn.run(openFolder(), handler, ...asked), failure),
});

export async function git(args: readonly string[], options: Options = {}): Promise<string> {
  const { folder = openFolder() } = options;
  // A step may need no repository.
  const ways = await waysIn(folder).catch(() => undefined);
  if (ways?.isElsewhere) throw new Refusal(ELSEWHERE);
  await requireConsent(folder);
  // Where nobody had to be asked, hooks may still come with this very step.
  const quietly = ways && !isAllowed(ways) ? withoutNewHooks(ways.settings) : [];
  return (await runGit([...quietly, ...args], { ...options, folder })).text;
}

/** Those that others have laid out among the files. */
const withoutNewHooks = (settings: readonly Setting[]): readonly string[] =>
  hooksAmongFiles(settings) ? WITHOUT_HOOKS : [];

/** Makes a repository: there is none yet that could bring something along but hooks among the files that come. */
export async function begin(args: readonly string[], options: Options = {}): Promise<string> {
  const { folder = openFolder() } = options;
  const quietly = withoutNewHooks(readSettings(await look(LIST_SETTINGS, { folder })));
  return (await runGit([...quietly, ...args], { ...options, folder, env: await signedIn() })).text;
}

/** For a step that may want something from a server, if only the large files of another branch: it can sign in there. */
export const gitOnline = async (args: readonly string[], options: Options = {}): Promise<string> =>
  git(args, { ...options, env: await signedIn() });

export async function read(args: readonly string[], options: Looking = {}): Promise<string> {
  const { folder = openFolder() } = options;
  const ways = await waysIn(folder);
  if (ways.isElsewhere) throw new Refusal(ELSEWHERE);
  const filters = isAllowed(ways) ? [] : withoutFilters(ways.settings);
  return look(args, { ...options, folder }, filters).catch(
    reword((said) => (/promisor remote/.test(said) ? INCOMPLETE : said)),
  );
}

const ELSEWHERE = 'The files of this git repository lie elsewhere, so it is not used here.';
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

type ChangeOfIndex = (places: readonly string[], except?: readonly string[]) => Promise<unknown>;
const changeIndex =
  (...command: readonly string[]): ChangeOfIndex =>
  (places, except = []) => {
    const paths = [...places, ...except.map((path) => `:(top,literal,exclude)${path}`)];
    return git([...command, '--pathspec-from-file=-', '--pathspec-file-nul'], { input: paths.join('\0') });
  };

/** Puts what has changed at such places, or is gone there, into the next commit. `except` are paths. */
export const stage = changeIndex('add', '--all');
/** Takes it out again. */
export const unstage = changeIndex('reset', '--quiet');

/** Fails until the person has agreed to just this. */
export function requireSure(sure: string | undefined, doubt: Doubt): void {
  if (sure !== doubt.message) throw new Refusal('Not done, and nothing is lost', { doubt });
}

export const isNoRepository = (error: unknown): boolean =>
  error instanceof Refusal && /not a git repository/i.test(error.message);

/** For a failure: says so where the folder belongs to no repository, and passes on all else. */
export const refuseWithoutRepository =
  (words = 'Not a Git repository. Click Init Repo first.', more: () => GitRefusal = () => ({})) =>
  (error: unknown): never => {
    throw isNoRepository(error) ? new Refusal(words, { notRepo: true, ...more() }) : error;
  };

/** For a failure: what git has said, in other words. */
export const reword =
  (wordsFor: (said: string) => string) =>
  (error: unknown): never => {
    throw error instanceof Refusal ? new Refusal(wordsFor(error.message), error.fields) : error;
  };
