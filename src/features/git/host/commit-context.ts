/** What is told of the work at hand where a commit is named or the agent asks for it: status, difference, last commits. */
import { join } from 'node:path';
import { type Bridge, Refusal } from '../../../bridge/host/bridge.ts';
import { isBlockedPath } from '../../secrets/files.ts';
import { scrubText } from '../../secrets/texts.ts';
import { isRuledOut } from '../../workspace/asked.ts';
import { goingAlong } from '../../workspace/host/unasked.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';
import { gitChannels } from '../channels.ts';
import { shortStatus } from '../status.ts';
import { openFolder, readAny, refuseWithoutRepository } from './git.ts';
import { repository } from './repository.ts';

const MOST_DIFF = 14_000;
const MOST_SUBJECTS = 8;
/** Of more the text would be cut anyway. */
const MOST_FILES = 500;

export function registerCommitContext(bridge: Bridge): void {
  bridge.handle(
    gitChannels.gitCommitContext,
    async ({ inFolder, unsaved = [], ruledOut = [] }) => {
      const within = inFolder ? '.' : ':(top)';
      const { branch, root, files } = await repository().catch(refuseWithoutRepository());
      const kept = new Set(ruledOut);
      const isSent = (path: string) =>
        !isBlockedPath(path) &&
        !isRuledOut(join(root, path), kept) &&
        (!inFolder || isWithin(openFolder(), join(root, path)));
      const sent = files.filter(({ filePath, oldPath = filePath }) => [filePath, oldPath].every(isSent));
      const [staged, log] = await Promise.all([
        differences({ root, within, isSent }, '--cached'),
        readAny(['log', '-z', '-n', `${MOST_SUBJECTS}`, '--format=%s', ...(inFolder ? ['--', within] : [])]),
      ]);
      const usedUnstaged = !staged.names;
      const isRead = (path: string) => isSent(path) && !unsaved.includes(join(root, path));
      const { diff, diffStat } = usedUnstaged ? await differences({ root, within, isSent: isRead }) : staged;
      if (!sent.length && !diff) throw new Refusal('No changes to summarize. Stage files first.');
      return {
        branch: branch || 'HEAD',
        status: shortStatus(sent),
        diffStat,
        diff: diff.length > MOST_DIFF ? `${diff.slice(0, MOST_DIFF)}\n\n…(diff truncated)` : diff,
        usedUnstaged,
        recentMessages: scrubText(log)
          .split('\0')
          .map((line) => line.trim())
          .filter(Boolean),
      };
    },
    'Could not read git changes.',
  );
}

/** So many lines around a change are told, and so many are looked at: the head of a table tells what is a password in its rows. */
const [NEAR, AROUND] = [3, 200];

function nearChanges(diff: string): string {
  const lines = diff.split('\n');
  const isChange = (line: string) => /^[+-](?!--|\+\+)/.test(line);
  const isNear = (at: number) => lines.slice(Math.max(0, at - NEAR), at + NEAR + 1).some(isChange);
  // What lies between gives way to a mark like git's.
  const told = lines.map((line, at) => (!line.startsWith(' ') || isNear(at) ? line : '@@'));
  return told.filter((line, at) => line !== '@@' || told[at - 1] !== '@@').join('\n');
}

interface Told {
  readonly root: string;
  readonly within: string;
  readonly isSent: (path: string) => boolean;
}

/** Without the files that never leave the machine; of all but code only how much has changed. */
async function differences({ root, within, isSent }: Told, ...staged: readonly '--cached'[]) {
  const names = await readAny(['diff', ...staged, '--name-only', '--no-renames', '-z']);
  const all = names.split('\0').filter(Boolean);
  const kept = all.filter((path) => !isSent(path)).map((path) => `:(top,literal,exclude)${path}`);
  const code = goingAlong(all.filter(isSent).map((path) => join(root, path))).slice(0, MOST_FILES);
  const [diff, diffStat] = await Promise.all([
    // Of a file that was deleted its name says enough.
    code.length
      ? readAny([
          ...['diff', ...staged, '--no-color', `-U${AROUND}`, '--irreversible-delete', '--'],
          ...code.map((path) => `:(top,literal)${relativePath(root, path)}`),
        ])
      : '',
    readAny(['diff', ...staged, '--no-color', '--stat', '--', within, ...kept]),
  ]);
  return { names, diff: nearChanges(scrubText(diff.trim())), diffStat: diffStat.trim() };
}
