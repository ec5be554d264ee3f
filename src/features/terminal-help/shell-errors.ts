/** Reads in a terminal's output what went wrong, and which files it speaks of. */
import { joinWorkspacePath } from '../workspace/action-paths.ts';

export type ShellError = 'permission' | 'not_found';

const SCANNED = 8000;

const PHRASES: Readonly<Record<ShellError, RegExp>> = {
  permission: /(?<!\w)(?:permission denied|operation not permitted)(?!\w)/i,
  not_found:
    /(?<!\w)(?:command not found(?!\w)|not found:|not recognized as an internal or external command(?!\w))/i,
};

/** What the last lines of an output complain about. */
export function shellErrorIn(output: string): ShellError | undefined {
  const recent = output.slice(-SCANNED);
  if (PHRASES.permission.test(recent)) return 'permission';
  return PHRASES.not_found.test(recent) ? 'not_found' : undefined;
}

const ABSOLUTE = /\/[^\s"'`:<>()[\]]*\.[A-Za-z0-9]{1,8}/g;
const RELATIVE = /(?<=^|[\s"'`(])[A-Za-z0-9_./-]+\.[A-Za-z0-9]{1,8}(?=$|[\s"'`:),\]])/g;
const MOST_FILES = 4;

export function extractLikelyFilePathsFromText(text: string, workspace: string): string[] {
  const absolute = text.match(ABSOLUTE) ?? [];
  const relative = (text.match(RELATIVE) ?? []).flatMap((path) => {
    if (path.startsWith('/')) return path;
    return workspace ? joinWorkspacePath(workspace, path) : [];
  });
  return [...new Set([...absolute, ...relative])].slice(0, MOST_FILES);
}
