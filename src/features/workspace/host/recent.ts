/** The folders that were opened last, newest first, kept across starts. */
import { join } from 'node:path';
import { isFolder } from '../../../real-path.ts';
import { keepJsonFile } from '../../userdata/host/atomic-write.ts';
import type { UserData } from '../../userdata/host/userdata.ts';

const FILE = 'recent-workspaces.json';
const LONGEST = 10;

export function openRecentWorkspaces(userData: UserData) {
  // The cut happens here, so an eleventh folder pushes out the oldest.
  const save = (folders: readonly string[]) =>
    keepJsonFile(join(userData.folder, FILE), folders.slice(0, LONGEST));

  /** Drops folders that have gone since. */
  function list(): string[] {
    const stored = userData.readJson<unknown>(FILE, []);
    const entries = Array.isArray(stored) ? stored : [];
    const folders = entries
      .filter((entry): entry is string => typeof entry === 'string')
      .map((entry) => entry.trim())
      .filter((entry) => entry && isFolder(entry))
      .slice(0, LONGEST);
    // Writes only if the clean-up changed something. The lengths show dropped entries, the
    // comparison shows trimmed ones: `[" /a"]` becomes `["/a"]`, still one entry but another text.
    if (folders.length !== entries.length || folders.some((path, at) => path !== entries[at])) save(folders);
    return folders;
  }

  const forget = (path: string) => save(list().filter((entry) => entry !== path));
  // The path is taken out before it goes in front, so it stands there once: touching `/b` in `/a`,
  // `/b` gives `/b`, `/a`.
  const touch = (path: string) => save([path, ...list().filter((entry) => entry !== path)]);
  return { list, touch, forget, clear: () => save([]) };
}
