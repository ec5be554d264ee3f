/** The chats of a folder go along when it is renamed or moved, whatever program does that. */
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs';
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

/** Where another folder had the place before, that one finds a copy of its chats, whatever it is called by now. */
export function nameOwner(privateFolder: string, path: string): void {
  const identity = identityOf(path);
  const { path: last, identity: before } = ownerOf(privateFolder) ?? {};
  if (last === path && before === identity) return;
  // On some disks files get other numbers with each start, but not another birthday.
  if (before && identity && bornAt(before) !== bornAt(identity))
    bring(copyFileSync, privateFolder, `${privateFolder}-${before}`, [...KEPT, OWNER]);
  writeJsonFile(join(privateFolder, OWNER), { path, identity } satisfies Owner);
}

const ownerOf = (privateFolder: string) => readJsonFile<Owner | null>(join(privateFolder, OWNER), null);
const bornAt = (identity: string) => identity.split('-')[1];

function bring(how: (from: string, to: string) => void, from: string, to: string, names = KEPT): void {
  mkdirSync(to, { recursive: true, mode: 0o700 });
  for (const name of names) if (existsSync(join(from, name))) how(join(from, name), join(to, name));
}

/** Brings what was kept for a folder while it had another name into its private folder, unless something is there. */
export function takeAlongChats(privateFolder: string, path: string): void {
  const all = dirname(privateFolder);
  const identity = identityOf(path);
  if (!identity || !existsSync(all) || existsSync(join(privateFolder, CHATS))) return;
  const before = readdirSync(all).find((name) => {
    if (!existsSync(join(all, name, CHATS))) return false;
    const owner = ownerOf(join(all, name));
    return owner?.identity === identity && identityOf(owner.path) !== identity;
  });
  if (!before) return;
  bring(renameSync, join(all, before), privateFolder);
  nameOwner(privateFolder, path);
}
