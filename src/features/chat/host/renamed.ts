/** The chats of a folder go along when it is renamed or moved, whatever program does that. */
import { existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';

/** Whose private folder it is. */
interface Owner {
  readonly path: string;
  readonly identity: string;
}
const OWNER = 'folder.json';
const CHATS = 'chat-tabs.json';
const KEPT = ['chat-tabs.changes', 'ai-history.json', CHATS];

/** A folder keeps it under another name, and no other one ever has the same. Empty where the system does not tell when a folder was made. */
function identityOf(folder: string): string {
  const { ino, birthtimeNs } = statSync(folder, { bigint: true, throwIfNoEntry: false }) ?? {};
  return birthtimeNs ? `${ino}-${birthtimeNs}` : '';
}

export function nameOwner(privateFolder: string, path: string): void {
  writeJsonFile(join(privateFolder, OWNER), { path, identity: identityOf(path) } satisfies Owner);
}

/** Brings what was kept for a folder while it had another name into its private folder, unless something is there. */
export function takeAlongChats(privateFolder: string, path: string): void {
  const all = dirname(privateFolder);
  const identity = identityOf(path);
  if (!identity || !existsSync(all) || existsSync(join(privateFolder, CHATS))) return;
  const before = readdirSync(all).find((name) => {
    if (!existsSync(join(all, name, CHATS))) return false;
    const owner = readJsonFile<Owner | null>(join(all, name, OWNER), null);
    return owner?.identity === identity && identityOf(owner.path) !== identity;
  });
  if (!before) return;
  mkdirSync(privateFolder, { recursive: true, mode: 0o700 });
  for (const name of KEPT) {
    const from = join(all, before, name);
    if (existsSync(from)) renameSync(from, join(privateFolder, name));
  }
  nameOwner(privateFolder, path);
}
