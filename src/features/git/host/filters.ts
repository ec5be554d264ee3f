/**
 * Files whose filter does not run for a look. Git cannot tell what they would be in a commit, and takes them for changed
 * when it is unsure; here they are untouched as long as they stand as git has last seen them.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitChangedFile } from '../channels.ts';
import { read } from './git.ts';
import { waysIn } from './looking.ts';

/** Of the files that git takes for changed since they were staged, those without their filter; true: untouched. */
export async function findUnfiltered(
  files: readonly GitChangedFile[],
  folder: string,
): Promise<Map<string, boolean>> {
  const { silenced } = await waysIn(folder);
  const written = files.filter(({ status }) => status[1] === 'M').map(({ filePath }) => filePath);
  if (!silenced.length || !written.length) return new Map();
  const [filters, index] = await Promise.all([
    read(['check-attr', '-z', '--stdin', 'filter'], { folder, input: written.join('\0') }),
    read(['ls-files', '--debug', '-z', '--', '.', ':(exclude,attr:!filter)'], { folder }),
  ]);
  const seen = new Map([...index.matchAll(SEEN)].map(([, path, ...state]) => [path, state]));
  const unfiltered = [...filters.matchAll(FILTERS)].filter(([, , name]) => silenced.includes(name!));
  const looks = unfiltered.map(async ([, path = '']) => {
    const [seconds = '', rest = '', size] = seen.get(path) ?? [];
    const now = await lstat(join(folder, path), { bigint: true }).catch(() => undefined);
    return [path, `${now?.mtimeNs} ${now?.size}` === `${seconds}${rest.padStart(9, '0')} ${size}`] as const;
  });
  return new Map(await Promise.all(looks));
}

const FILTERS = /([^\0]+)\0filter\0([^\0]*)\0/g;
/** What the index keeps of each file. */
const SEEN = /([^\0]+)\0 {2}ctime: .*\n {2}mtime: (\d+):(\d+)\n.*\n.*\n {2}size: (\d+)\t.*\n/g;
