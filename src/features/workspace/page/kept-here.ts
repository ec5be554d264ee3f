/** Texts that somebody has told the agent not to read: that holds in their folder, in all chats, until a prompt speaks of them again. */
import { isText } from '../../../ui/stored-list.ts';
import { joinWorkspacePath } from '../action-paths.ts';
import { relativePath } from '../paths.ts';
import { folder } from './folder.ts';
import { openForFolder } from './storage.ts';

/** As seen from the folder. */
const kept = openForFolder('kuv_ide_kept_here_', (stored) =>
  Array.isArray(stored) ? stored.filter(isText) : [],
);

/** By absolute path. */
export const keptHere = (): string[] => kept.now.peek().map((name) => joinWorkspacePath(folder.peek(), name));

export function keepHere(paths: Iterable<string>): void {
  const names = Array.from(paths, (path) => relativePath(folder.peek(), path));
  if (names.join('\n') !== kept.now.peek().join('\n')) kept.change(() => names);
}
