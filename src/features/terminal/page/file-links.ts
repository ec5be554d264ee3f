/**
 * The places in files that a program names on a screen. A click shows them and leaves the keyboard there: who presses into a
 * terminal to type the next command may hit one. With Ctrl, and from where one only reads, it goes along.
 */
import { revealLine } from '../../editor/page/go-to.ts';
import { folder } from '../../workspace/page/folder.ts';
import { workspaceFiles } from '../../workspace/page/tree.ts';
import { isSamePath } from '../../workspace/paths.ts';
import { placesIn } from '../links.ts';
import type { ScreenLink } from './screen.ts';

export const fileLinksIn = (line: string): ScreenLink[] =>
  placesIn(line, folder.peek()).flatMap(({ index, length, path, line, column }) => {
    const file = fileNamed(path);
    const open = (andFocus: boolean) => revealLine(file!, line, column, { andFocus });
    return file ? { index, length, open } : [];
  });

/** The file of the open folder that a program means: it may name only the end of its path. */
function fileNamed(name: string): string | undefined {
  const path = unescaped(name)
    .replaceAll('\\', '/')
    .replace(/^\/{2,}/, '/')
    .replace(/^\.\//, '');
  const isIt = (file: string) => isSamePath(file, path) || file.replaceAll('\\', '/').endsWith(`/${path}`);
  return workspaceFiles.peek().find(({ fullPath }) => isIt(fullPath))?.fullPath;
}

/** Addresses of files write some signs in their own way. */
function unescaped(path: string): string {
  try {
    return decodeURI(path);
  } catch {
    return path;
  }
}
