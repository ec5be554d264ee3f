/** How a changed file differs from what git has of it. */
import { lstat, readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import { decodeText } from '../../workspace/host/encoding.ts';
import type { GitTexts } from '../channels.ts';
import { exactly, read } from './git.ts';

const PATCH = ['diff', '--no-color'];

/** What of a file is not staged yet, and what is: as git tells it, and both texts of each where it is one. */
export async function diffOf(path: string, oldPath = path) {
  const places = [...new Set([path, oldPath])].map(exactly);
  const [unstaged, cached, untracked, top] = await Promise.all([
    read([...PATCH, '--', exactly(path)]),
    read([...PATCH, '--cached', '-M', '--', ...places]),
    read(['ls-files', '--others', '--exclude-standard', '-z', '--full-name', '--', exactly(path)]),
    read(['rev-parse', '--show-toplevel']),
  ]);
  // Of a file in conflict nothing is staged: the index holds several texts, "2" is that of the current branch.
  const staged = cached.startsWith('* Unmerged path') ? '' : cached;
  const index = async () => (await textAt(`:0:${path}`)) ?? textAt(`:2:${path}`);
  // Git has found something there, so the path does not lead out of the repository.
  const now = () => textOnDisk(join(top.trim(), path)).catch(() => undefined);
  const [unstagedTexts, stagedTexts] = await Promise.all([
    (unstaged || untracked === `${path}\0`) && textsOf(untracked ? undefined : index(), now()),
    staged && textsOf(textAt(`HEAD:${oldPath}`), index()),
  ]);
  return {
    // Of a new folder there are only the names of its files.
    unstaged: unstaged || (path.endsWith('/') ? untracked.split('\0').join('\n') : ''),
    staged,
    ...(unstagedTexts && { unstagedTexts }),
    ...(stagedTexts && { stagedTexts }),
  };
}

/** Of a link, git keeps where it leads. */
const textOnDisk = async (path: string): Promise<string> =>
  (await lstat(path)).isSymbolicLink() ? readlink(path) : lettersOf(await readFile(path));

const textAt = (name: string): Promise<string | undefined> =>
  read(['cat-file', 'blob', name], { encoding: 'latin1' })
    .then((bytes) => lettersOf(Buffer.from(bytes, 'latin1')))
    .catch(() => undefined);

const lettersOf = (bytes: Buffer): string => decodeText(bytes) ?? bytes.toString();

/** Undefined for what is no text, and for what is no file: a repository inside this one, say. */
async function textsOf(...sides: (Promise<string | undefined> | undefined)[]): Promise<GitTexts | undefined> {
  const [before, after] = await Promise.all(sides);
  if ((before ?? after) === undefined || `${before}${after}`.includes('\0')) return undefined;
  return { ...(before !== undefined && { before }), ...(after !== undefined && { after }) };
}
