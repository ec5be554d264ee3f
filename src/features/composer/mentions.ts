/** What the words behind an "@" in a prompt point at. */
import { isReservedAtMentionToken, mentionsIn } from '../prompt/mentions.ts';
import type { WorkspaceTreeNode } from '../workspace/channels.ts';
import { nearest } from '../workspace/named.ts';
import { basename, relativePath } from '../workspace/paths.ts';

/** Each list without repeats, in the order of the prompt; paths with forward slashes. */
export interface PromptMentions {
  /** Kinds of context asked for by name, such as "web" or "git". */
  readonly reserved: ReadonlySet<string>;
  readonly files: readonly string[];
  readonly folders: readonly string[];
  readonly symbols: readonly string[];
}

/**
 * Reads the mentions of a prompt. `folderNamed` gives the path of the folder that a word names, seen from the
 * open folder, and undefined when it names none.
 */
export function parseComposerAtMentions(
  prompt: string,
  folderNamed: (word: string) => string | undefined = () => undefined,
  oddPaths: readonly string[] = [],
): PromptMentions {
  const reserved = new Set<string>();
  const files = new Set<string>();
  const folders = new Set<string>();
  const symbols = new Set<string>();

  for (const { token } of mentionsIn(prompt, oddPaths)) {
    // A sentence may go on right behind one.
    const asked = token.replace(/[.,;:!?]+$/, '');
    const symbol = /^symbol(?::(.*))?$/i.exec(asked);
    if (symbol) {
      reserved.add('symbol');
      if (symbol[1]) symbols.add(symbol[1]);
    } else if (isReservedAtMentionToken(asked)) {
      const word = asked.toLowerCase().replace(/(?<!\/)\/+$/, '');
      reserved.add(word === 'memory' ? 'memories' : word);
    } else {
      const path = asked.replaceAll('\\', '/');
      const folder = path.endsWith('/') ? path.replace(/(?<!\/)\/+$/, '') : folderNamed(path);
      if (folder === undefined) files.add(token.replaceAll('\\', '/'));
      else if (folder) folders.add(folder);
    }
  }
  return { reserved, files: [...files], folders: [...folders], symbols: [...symbols] };
}

/**
 * The folder that a word names: by its path from the open folder, else by the end of that path or its name. Of several it is the
 * one nearest to the file `at` which somebody works, or none.
 */
export function findWorkspaceDirectory(
  folders: readonly WorkspaceTreeNode[],
  root: string,
  word: string,
  at = '',
): WorkspaceTreeNode | undefined {
  const wanted = word
    .trim()
    .replaceAll('\\', '/')
    .replace(/(?<!\/)\/+$/, '')
    .toLowerCase();
  if (!wanted) return undefined;
  const placeOf = ({ fullPath }: WorkspaceTreeNode) => relativePath(root, fullPath).toLowerCase();
  const { length } = basename(wanted);
  const found = folders.filter(
    // A pasted log has hundreds of words: most folders are told apart by how long their names are.
    (folder) => folder.name.length === length && `/${placeOf(folder)}`.endsWith(`/${wanted}`),
  );
  const exact = found.find((folder) => placeOf(folder) === wanted);
  return exact ?? nearest(found, at, ({ fullPath }) => fullPath);
}
