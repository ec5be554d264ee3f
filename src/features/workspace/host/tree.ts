/** Lists folders, one level or the whole tree, without holding up what else the host is asked. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { KUV_IDE_META_DIR_NAME } from '../../userdata/host/userdata.ts';
import type { FolderEntry, WorkspaceTreeNode } from '../channels.ts';

/** Folders read at the same time: more would keep other requests from the disk. */
const AT_ONCE = 4;

type Node = WorkspaceTreeNode & { children?: WorkspaceTreeNode[] };

/** What older versions kept inside projects; never shown, never searched. */
export const isIdeInternalWorkspaceEntry = (name: string): boolean => name === KUV_IDE_META_DIR_NAME;

/** The file with which the health check tries whether the open folder can be written to; it goes at once. */
export const HEALTH_PROBE = `.kuv_ide_health_probe_${process.pid}.tmp`;

/** The entries of one folder, in the order in which the file system gives them. */
export async function listEntries(folder: string): Promise<FolderEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter(({ name }) => !isIdeInternalWorkspaceEntry(name) && name !== HEALTH_PROBE)
    .map((entry) => ({
      name: entry.name,
      isDirectory: entry.isDirectory(),
      fullPath: join(folder, entry.name),
    }));
}

/**
 * Everything in a folder down to `maxDepth` folders below it: folders first, then by name as people count
 * (file2 before file10). A folder that cannot be listed is empty.
 */
export async function walkDirectory(folder: string, maxDepth = 8): Promise<WorkspaceTreeNode[]> {
  const top: WorkspaceTreeNode[] = [];
  let level = [{ path: folder, children: top }];
  for (let depth = 0; depth <= maxDepth; depth++) {
    const below: typeof level = [];
    for (let at = 0; at < level.length; at += AT_ONCE) {
      const lists = level.slice(at, at + AT_ONCE).map(async ({ path, children }) => {
        const entries: Node[] = await listEntries(path).catch(() => []);
        for (const entry of entries.sort(byKindAndName)) {
          children.push(entry);
          if (entry.isDirectory) below.push({ path: entry.fullPath, children: (entry.children = []) });
        }
      });
      await Promise.all(lists);
    }
    level = below;
  }
  return top;
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

const byKindAndName = (a: FolderEntry, b: FolderEntry) =>
  Number(b.isDirectory) - Number(a.isDirectory) || names.compare(a.name, b.name);
