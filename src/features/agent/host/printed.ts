/**
 * What the agent hears of a command's output. A search and a comparison print lines of all files, letters and lists too: of
 * those that go along with no prompt by themselves they stay here, unless the command names the file or the agent has it already.
 */
import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { foldersIn, treesIn } from '../../git/host/consent.ts';
import { stripAnsiSequences } from '../../processes/output.ts';
import { isBlockedPath, isSecretFile } from '../../secrets/files.ts';
import { activeWorkspace } from '../../workspace/host/active.ts';
import { goingAlong } from '../../workspace/host/unasked.ts';
import { filesNamedIn } from '../../workspace/named.ts';
import { isWithin, relativePath } from '../../workspace/paths.ts';

interface Sendable {
  readonly text: string;
  /** Files of which lines are left out, by their places in the open folder. */
  readonly keptBack: readonly string[];
}

/** `known` are the files whose texts the agent has, by absolute path. */
export function sendablePart(output: string, command: string, known: readonly string[] = []): Sendable {
  const isSearch = /(?:^|\s)grep\s/.test(command);
  if (!isSearch && !/^(?:\x1b\S*)?diff --/m.test(output)) return { text: output, keptBack: [] };
  const folder = activeWorkspace();
  const places = foldersIn(command);
  const lines = stripAnsiSequences(output).split('\n');
  const files = isSearch
    ? filesInSearch(lines, finderIn([...places]))
    : filesInDiff(lines, finderIn([...new Set([...treesIn(command), ...places])]));

  const all = [...new Set(files)].filter((path) => path !== undefined);
  const free = new Set([
    ...known,
    ...filesNamedIn(command, folder, all),
    ...goingAlong(all.filter((path) => isWithin(folder, path) && !isSecretFile(relativePath(folder, path)))),
  ]);
  // "grep -r price docs" says where it looks.
  const named = isSearch ? [...places].filter((place) => !isWithin(place, folder)) : [];
  const isOfPackage = (path: string) => {
    const place = relativePath(folder, path);
    return isBlockedPath(place) && !isSecretFile(place);
  };
  const isFree = (path: string) =>
    free.has(path) || isOfPackage(path) || named.some((place) => isWithin(place, path));
  const keptBack = new Set(all.filter((path) => !isFree(path)));
  return {
    text: lines.filter((_, at) => !keptBack.has(files[at] ?? '')).join('\n'),
    keptBack: [...keptBack].map((path) => relativePath(folder, path)),
  };
}

type Find = (name: string) => string | undefined;

/** Finds files by the names that programs give them, which begin at any of these folders. */
function finderIn(folders: readonly string[]): Find {
  const known = new Map<string, string | undefined>();
  const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile();
  return (name) => {
    if (!known.has(name)) known.set(name, folders.map((folder) => resolve(folder, name)).find(isFile));
    return known.get(name);
  };
}

const LONGEST_NAME = 500;

/** Each line begins with the name of its file: `notes/june.txt:12:Dear Hilde`, or with "-" around what was found. */
function filesInSearch(lines: readonly string[], find: Find): (string | undefined)[] {
  let last = '';
  return lines.map((line) => {
    if (!last || !line.startsWith(last) || !/^[:-]/.test(line.slice(last.length))) {
      const ends = line.slice(0, LONGEST_NAME).matchAll(/(?<=.)[:-]/g);
      last = Array.from(ends, ({ index }) => line.slice(0, index)).find(find) ?? '';
    }
    return last ? find(last) : undefined;
  });
}

/** The lines of a file follow its name, up to the next file or commit. One that was deleted is found no more. */
function filesInDiff(lines: readonly string[], find: Find): (string | undefined)[] {
  let file: string | undefined;
  let isInText = false;
  return lines.map((line) => {
    if (/^(?:diff --|commit [\da-f]{7})/.test(line)) isInText = false;
    else if (line.startsWith('@@')) isInText = true;
    const [, name] = (!isInText && /^(?:---|\+\+\+) "?(?:\w\/)?([^\t"]+)/.exec(line)) || [];
    if (name && name !== '/dev/null') file = find(name) ?? resolve(activeWorkspace(), name);
    return isInText ? file : undefined;
  });
}
