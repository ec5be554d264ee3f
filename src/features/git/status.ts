/** What `git status --porcelain=v2 --branch -z` says, and how people read it. */
import type { GitChangedFile, Underway } from './channels.ts';

export interface GitStatus {
  /** Empty when detached. */
  readonly branch: string;
  /** The one that is checked out. */
  readonly commit: string;
  /** Short, as in "origin/main"; empty when the branch follows none. */
  readonly upstream: string;
  /** Commits that only the branch has, and those that only its upstream has, as last fetched. */
  readonly ahead: number;
  readonly behind: number;
  readonly files: readonly GitChangedFile[];
  /** Files that a merge could not settle. */
  readonly conflicts: readonly string[];
}

export function readGitStatus(output: string): GitStatus {
  const records = output.split('\0');
  const heads = new Map<string, string>();
  const files: GitChangedFile[] = [];
  const conflicts: string[] = [];
  for (let at = 0; at < records.length; at += 1) {
    const record = records[at]!;
    const head = /^# (\S+) (.*)/s.exec(record);
    if (head) heads.set(head[1]!, head[2]!);
    else if (record.startsWith('? ')) files.push({ status: '??', filePath: record.slice(2) });
    const fields = FIELDS[record[0] as keyof typeof FIELDS];
    if (!fields) continue;
    const filePath = afterBlanks(record, fields);
    const status = record.slice(2, 4).replaceAll('.', ' ');
    if (record[0] === '2') files.push({ status, filePath, oldPath: records[++at]! });
    else files.push({ status, filePath });
    if (record[0] === 'u') conflicts.push(filePath);
  }
  const [, ahead, behind] = /^\+(\d+) -(\d+)$/.exec(heads.get('branch.ab') ?? '') ?? [];
  const branch = heads.get('branch.head') ?? '';
  return {
    branch: branch === '(detached)' ? '' : branch,
    commit: heads.get('branch.oid') ?? '',
    // One that no remote has any more is none.
    upstream: ahead === undefined ? '' : (heads.get('branch.upstream') ?? ''),
    ahead: Number(ahead ?? 0),
    behind: Number(behind ?? 0),
    // By name alone, so that no file moves when it is staged.
    files: files.sort((a, b) => (a.filePath < b.filePath ? -1 : 1)),
    conflicts,
  };
}

/** How many fields stand before the path: of a changed file, a renamed one, and one in conflict. */
const FIELDS = { 1: 8, 2: 9, u: 10 };

function afterBlanks(text: string, count: number): string {
  let at = 0;
  for (let blank = 0; blank < count; blank += 1) at = text.indexOf(' ', at) + 1;
  return text.slice(at);
}

/** The short form that people know from a terminal. */
export const shortStatus = (files: readonly GitChangedFile[]): string =>
  files
    .map(({ status, filePath, oldPath }) => `${status} ${oldPath ? `${oldPath} -> ` : ''}${filePath}`)
    .join('\n');

const WORDS = { A: 'Added', M: 'Modified', D: 'Deleted', R: 'Renamed' };

export function statusWord(file: GitChangedFile): string {
  const { status } = file;
  if (status === '??') return 'Untracked';
  if (isConflict(file)) return 'Conflict';
  const letter = (Object.keys(WORDS) as (keyof typeof WORDS)[]).find((letter) => status.includes(letter));
  return letter ? WORDS[letter] : status.trim() || 'Changed';
}

export const listOf = (names: readonly string[]): string => new Intl.ListFormat('en').format(names);

/** As a sentence begins. */
export const nameOf = (what: Underway): string => what[0]!.toUpperCase() + what.slice(1);

/** At least in part. */
export const isStaged = ({ status }: GitChangedFile): boolean => !/^[ ?]/.test(status);

/** Both sides changed the file, added it or deleted it. */
export const isConflict = ({ status }: GitChangedFile): boolean => /U|AA|DD/.test(status);
