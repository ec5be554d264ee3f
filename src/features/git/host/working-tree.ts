/** What has changed, what is staged, and what was committed. */
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { entryAt } from '../../../real-path.ts';
import { isForEverything } from '../../workspace/host/projects.ts';
import { gitChannels } from '../channels.ts';
import { isStaged, shortStatus } from '../status.ts';
import { boundToCommit, stageSettled } from './conflicts.ts';
import { diffOf } from './differences.ts';
import {
  begin,
  exactly,
  git,
  isNoRepository,
  openFolder,
  read,
  readAny,
  refuseWithoutRepository,
  reword,
  stage,
  unstage,
} from './git.ts';
import { newFilesIn, notMeantIn } from './new-files.ts';
import { repository } from './repository.ts';

/** Makes the first, empty commit where git does not know the person. Before their own commits they are asked. */
const NOBODY = { email: 'quorvia@quorvia.invalid', name: 'QAV IDE' };

const MOST_COMMITS = 30;

/**
 * Looks one level down and no deeper, and passes over names that begin with a dot. A symbolic link
 * does not count as a directory here, so a linked repository is not found.
 */
const repositoriesIn = (folder: string): string[] =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => join(folder, name))
    .filter((path) => entryAt(join(path, '.git')));

/**
 * The fields that these handlers return are read by name in the page: `left` and `inner` by
 * `sayLeft`, `within`, `areBound`, `already` and `changed` by the `done` of their steps. Rename
 * them on both sides together.
 */
export function registerWorkingTree(bridge: Bridge): void {
  bridge.handle(gitChannels.getGitStatus, async () => {
    const { root, branch, upstream, files } = await repository().catch(
      refuseWithoutRepository(
        'This folder is not a Git repository. Click Init Repo, then create a branch.',
        () => ({ inner: repositoriesIn(openFolder()) }),
      ),
    );
    // Branch main with upstream origin/main gives "## main...origin/main"; without a branch it is
    // "## HEAD (no branch)". The trim below can only touch the end, where a newline is left over
    // if no file has changed.
    const head = `## ${branch || 'HEAD (no branch)'}${upstream ? `...${upstream}` : ''}`;
    return { status: `${head}\n${shortStatus(files)}`.trim(), root };
  });
  bridge.handle(gitChannels.getGitFiles, async () => ({ files: [...(await repository()).files] }));
  bridge.handle(gitChannels.gitInit, initialise);
  bridge.handle(gitChannels.gitStageFile, async ({ filePath, oldPath }) => {
    const path = given(filePath);
    // The old name of a file is staged with the new one, unless it has been already.
    const isOldKnown = oldPath && (await read(['ls-files', '-z', '--', exactly(oldPath)]));
    const { secrets, inner, others } = await newFilesIn(exactly(path));
    if (inner.length && !others) {
      throw new Refusal(`${path} is a repository of its own: others would get an empty folder`);
    }
    // Who stages the file itself, or a folder of nothing else, wants it there.
    const left = others ? secrets : [];
    // Without others the second list, of what stays out, is empty: `left` is then [], and an
    // `inner` with entries has been refused above. With others it holds the secrets and the inner
    // repositories.
    await stage([path, ...(isOldKnown ? [oldPath] : [])].map(exactly), [...left, ...inner]);
    return { ...(left.length && { left }), ...(inner.length && { inner }) };
  });
  bridge.handle(gitChannels.gitStageAll, async () => {
    // What is in conflict is settled file by file: staged as it stands, its marks would be committed.
    const { conflicts, root } = await repository();
    if (isForEverything(openFolder())) {
      throw new Refusal('All of your files lie here. Stage those that belong to the commit one by one.');
    }
    // One that was begun there by mistake goes around them all: only those of the project are meant.
    const place = isForEverything(root) ? '.' : ':(top)';
    // Must look through the same place that is staged below, or something that should stay out
    // would go in unnoticed.
    const { left, inner } = await notMeantIn(place);
    await stage([place], [...conflicts, ...left, ...inner]);
    // An empty list gives 0 here, and spreading 0 adds no key. The page relies on that: it tests
    // `left` for truth, and an empty array would count as true.
    return {
      ...(left.length && { left }),
      ...(inner.length && { inner }),
      ...(place === '.' && { within: basename(openFolder()) }),
    };
  });
  bridge.handle(gitChannels.gitUnstageFile, async ({ filePath, oldPath }) => {
    const path = given(filePath);
    if ((await boundToCommit()).includes(path)) {
      throw new Refusal(
        `${path} came with the merge: without it the commit would undo what others have changed`,
      );
    }
    // A renamed file is unstaged under both names. Without an old one the empty array is flattened
    // away, and [path] remains.
    await unstage([path, oldPath ?? []].flat().map(exactly));
    return {};
  });
  bridge.handle(gitChannels.gitUnstageAll, async () => {
    // Read first, as these paths are what `unstage` has to leave alone.
    const staying = await boundToCommit();
    await unstage([':(top)'], staying);
    return { areBound: staying.length > 0 };
  });
  bridge.handle(gitChannels.gitDiffFile, ({ filePath, oldPath }) => diffOf(given(filePath), oldPath));

  bridge.handle(gitChannels.gitCommit, async ({ message }) => {
    const words = message?.trim();
    if (!words) throw new Refusal('Commit message is required');
    const conflicts = await stageSettled().catch(refuseWithoutRepository());
    if (conflicts.length) throw new Refusal('Settle the conflicts first', { conflict: true, conflicts });
    // Both must be over before the commit. Afterwards the files would no longer count as staged,
    // and `changed` below would miss them. If either fails, nothing is committed.
    const [{ files }] = await Promise.all([
      repository(),
      // Who has nothing to commit need not say who they are.
      git(['commit', '--dry-run']).catch(explainNothingStaged),
    ]);
    // Finds what was staged and then changed again: MM or AD ends in the letter for the file on
    // disk. The commit takes the staged text, and the page names these files as lacking their
    // newest.
    const changed = files.filter((file) => isStaged(file) && /[MD]$/.test(file.status));
    return {
      output: await git(['commit', '-m', words]),
      changed: changed.map(({ filePath }) => filePath),
    };
  });
  bridge.handle(gitChannels.gitSetAuthor, async ({ name, email }) => {
    // Both are checked before either is written, so a missing address does not leave a name behind
    // on its own.
    if (!name?.trim() || !email?.trim()) throw new Refusal('Enter a name and an e-mail address');
    await git(['config', '--global', 'user.name', name.trim()]);
    await git(['config', '--global', 'user.email', email.trim()]);
    return {};
  });
  bridge.handle(gitChannels.getGitHistory, async () => {
    const log = await read(['log', '-z', '-n', `${MOST_COMMITS}`, '--format=%h %s']);
    // Commits are parted by a NUL, and the empty piece that the split may leave is dropped.
    // "a1b2c3 Fix the login" is cut at its first space into the hash a1b2c3 and the message "Fix
    // the login".
    const commits = log
      .split('\0')
      .filter(Boolean)
      .map((line) => ({ hash: line.split(' ', 1)[0]!, message: line.slice(line.indexOf(' ') + 1) }));
    return { commits };
  });
}

/**
 * A blank path is refused, but a good one is returned untrimmed, since a file name may begin or
 * end with a space.
 */
function given(path: string | undefined): string {
  if (!path?.trim()) throw new Refusal('Missing file path');
  return path;
}

async function initialise() {
  // Undefined comes out only where there is no repository. Any other failure is thrown on, so that
  // `init` does not run on a guess.
  const isOne = await repository().catch((error) => {
    if (!isNoRepository(error)) throw error;
  });
  if (isOne) {
    return { already: true, message: 'Already a Git repository' };
  }
  await begin(['init']);
  const who: string[] = [];
  for (const field of ['email', 'name'] as const) {
    // Only what is missing is filled in: with an e-mail address set but no name, `who` becomes -c
    // and user.name. As -c holds for one command, nothing is written to the configuration, and the
    // person's own commits do not go under this name.
    if (!(await readAny(['config', '--get', `user.${field}`]))) {
      who.push('-c', `user.${field}=${NOBODY[field]}`);
    }
  }
  // The repository stands by now, so a failure of this commit does not turn the answer into one.
  await git([...who, 'commit', '--allow-empty', '-m', 'Initial commit']).catch(() => {});
  return { message: 'Initialized Git repository' };
}

/** Git lists every changed file before it comes to the point. */
const explainNothingStaged = reword((said) =>
  /^no(?:thing| changes) added to commit/m.test(said)
    ? 'Nothing is staged. Stage the files that belong to the commit first.'
    : said,
);
