/** Which file a prompt is about: the one it names, else the one that the person looks at. */
import { pathsMentionedIn } from '../prompt/mentions.ts';
import { joinWorkspacePath } from '../workspace/action-paths.ts';
import { basename, relativePath } from '../workspace/paths.ts';

export interface KnownFiles {
  /** The open folder; empty while there is none. */
  readonly folder: string;
  /** Absolute paths, in the tree's order. */
  readonly files: readonly string[];
  /** The paths of the open tabs, in their order. */
  readonly open: readonly string[];
  /** The path of the active tab; empty without one. */
  readonly current: string;
}

/** Absolute path of a file, which need not exist when the prompt names it; empty when nothing tells. */
export function resolvePromptTargetFilePath(prompt: string, known: KnownFiles): string {
  const named = pathsNamedIn(prompt);
  for (const path of named) {
    const found = findFile(path, known);
    if (found) return found;
  }
  const [first] = named;
  if (first) {
    const isWhole = !known.folder || /^(?:[a-z]:)?[\\/]/i.test(first);
    return isWhole ? first : joinWorkspacePath(known.folder, first);
  }
  return known.current;
}

/** What may be a path, the most telling first: a mention, a label, a quoted path, a file's name. */
function pathsNamedIn(prompt: string): string[] {
  const quoted = prompt.split(/["'`]/).slice(1, -1);
  const words = (prompt.match(/[\w./\\-]+/g) ?? []).map((word) => word.replace(/^\W+/, ''));
  return [
    pathsMentionedIn(prompt)[0],
    /(?:in|for)\s+file\s+["'`]?([^\r\n"'`]+)/i.exec(prompt)?.[1],
    quoted.find((text) => /[\\/]./.test(text)),
    words.flatMap((word) => /^.+\.\w{1,12}(?!\w)/.exec(word) ?? [])[0],
  ].flatMap((path) => path?.trim() || []);
}

/** The file at just this path, else one whose path ends so, else one of the same name; an open one first. */
function findFile(path: string, { folder, files, open }: KnownFiles): string | undefined {
  const plain = path.replaceAll('\\', '/').replace(/^(?:\.\/)+/, '');
  const wanted = relativePath(folder, plain).replace(/^\/+/, '');
  const exact = joinWorkspacePath(folder, wanted);
  const ends = [`/${wanted}`, `\\${wanted.replaceAll('/', '\\')}`];
  const endsSo = (file: string) => ends.some((end) => file.endsWith(end));
  const name = basename(wanted).toLowerCase();
  const isNamedSo = (file: string) =>
    /^[\\/]/.test(file.slice(-name.length - 1)) && file.slice(-name.length).toLowerCase() === name;
  const found = files.find((file) => file === exact) ?? open.find(endsSo) ?? files.find(endsSo);
  // Who types a folder means no file of that name elsewhere.
  return found ?? (wanted.includes('/') ? undefined : (open.find(isNamedSo) ?? files.find(isNamedSo)));
}
