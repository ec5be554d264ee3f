/**
 * The places in files that a program names on a screen. A click shows them and leaves the keyboard there: who presses into a
 * terminal to type the next command may hit one. With Ctrl, and from where one only reads, it goes along.
 */
import { decoded } from '../../../text.ts';
import { currentDocument } from '../../editor/page/documents.ts';
import { revealLine } from '../../editor/page/go-to.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { isSamePath } from '../../workspace/paths.ts';
import { placesIn } from '../links.ts';
import type { ScreenLink } from './screen.ts';

export const fileLinksIn = (line: string, near = currentDocument.peek()?.path): ScreenLink[] =>
  (folder.peek() ? placesIn(line, folder.peek()) : []).flatMap(({ index, length, path, line, column }) => {
    const file = fileNamed(path, near);
    const open = (andFocus: boolean) => revealLine(file!, line, column, { andFocus });
    return file ? { index, length, open } : [];
  });

/**
 * The file of the open folder that a program means. It may name only the end of its path: where several end so, as in a copy of
 * the folder, it is the one nearest to another file.
 */
function fileNamed(name: string, near = ''): string | undefined {
  const path = decoded(name)
    .replaceAll('\\', '/')
    .replace(/^\/{2,}/, '/')
    .replace(/^\.\//, '');
  const isIt = (file: string) => isSamePath(file, path) || file.replaceAll('\\', '/').endsWith(`/${path}`);
  const files = workspaceFiles.peek().flatMap(({ fullPath }) => (isIt(fullPath) ? fullPath : []));
  return files.sort((a, b) => stepsBetween(near, a) - stepsBetween(near, b))[0];
}

function stepsBetween(one: string, other: string): number {
  const [from, to] = [one, other].map((path) => path.split(/[\\/]/)) as [string[], string[]];
  const parting = to.findIndex((name, at) => name !== from[at]);
  return parting < 0 ? 0 : from.length + to.length - 2 * parting;
}
