/** What is told of the work at hand where a commit is named or the agent asks for it: status, difference, last commits. */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isBlockedPath } from '../../secrets/files.ts';
import { scrubText } from '../../secrets/texts.ts';
import { holdsRows } from '../../workspace/language.ts';
import { isWithin } from '../../workspace/paths.ts';
import { gitChannels } from '../channels.ts';
import { shortStatus } from '../status.ts';
import { requireOwnData } from './consent.ts';
import { openFolder, readAny, refuseWithoutRepository } from './git.ts';
import { repository } from './working-tree.ts';

const MOST_DIFF = 14_000;
const MOST_SUBJECTS = 8;

export function registerCommitContext(bridge: Bridge): void {
  bridge.handle(
    gitChannels.gitCommitContext,
    async ({ inFolder }) => {
      const within = inFolder ? '.' : ':(top)';
      const { branch, root, files, unfiltered } = await repository().catch(
        refuseWithoutRepository('Not a Git repository. Click Init Repo first.'),
      );
      await requireOwnData(openFolder());
      const isSent = (path: string) =>
        !isBlockedPath(path) && (!inFolder || isWithin(openFolder(), join(root, path)));
      const sent = files.filter(({ filePath, oldPath = filePath }) => [filePath, oldPath].every(isSent));
      const [staged, log] = await Promise.all([
        differences(root, within, ['--cached']),
        readAny(['log', '-z', '-n', `${MOST_SUBJECTS}`, '--format=%s', ...(inFolder ? ['--', within] : [])]),
      ]);
      const usedUnstaged = !staged.names;
      const { diff, diffStat } = usedUnstaged ? await differences(root, within, [], unfiltered) : staged;
      if (!sent.length && !diff) throw new Refusal('No changes to summarize. Stage files first.');
      return {
        branch: branch || 'HEAD',
        status: shortStatus(sent),
        diffStat,
        diff: diff.length > MOST_DIFF ? `${diff.slice(0, MOST_DIFF)}\n\n…(diff truncated)` : diff,
        usedUnstaged: usedUnstaged && diff !== '',
        recentMessages: scrubText(log)
          .split('\0')
          .map((line) => line.trim())
          .filter(Boolean),
      };
    },
    'Could not read git changes.',
  );
}

/** Without the files that never leave the machine, without tables, and without secrets in the others. */
async function differences(
  root: string,
  within: string,
  staged: readonly '--cached'[],
  unfiltered: ReadonlySet<string> = new Set(),
) {
  const names = await readAny(['diff', ...staged, '--name-only', '--no-renames', '-z']);
  const isKept = (path: string) => isBlockedPath(path) || unfiltered.has(path) || holdsRows(path);
  const kept = names.split('\0').filter((path) => path && isKept(path));
  const places = ['--', within, ...kept.map((path) => `:(top,literal,exclude)${path}`)];
  const [diff, diffStat] = await Promise.all([
    // Of a file that was deleted its name says enough.
    readAny(['diff', ...staged, '--no-color', '--irreversible-delete', ...places]),
    readAny(['diff', ...staged, '--no-color', '--stat', ...places]),
  ]);
  return { names, diff: scrubText(diff.trim()), diffStat: diffStat.trim() };
}
