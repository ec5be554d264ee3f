/**
 * Keeps the drafts of unsaved text: one file for each workspace, in its private folder, and one for all untitled
 * texts. The page files what it holds for a folder while it leaves it, when the host has the next one open
 * already.
 */
import { join } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { isJsonObject } from '../../../json.ts';
import { readJsonFile, writeJsonFile } from '../../userdata/host/atomic-write.ts';
import { normalizeGuardPath, type UserData } from '../../userdata/host/userdata.ts';
import { activeWorkspace, onWorkspaceChange } from '../../workspace/host/active.ts';
import { onFileSaved } from '../../workspace/host/file-handlers.ts';
import { isWithin } from '../../workspace/paths.ts';
import { editorChannels } from '../channels.ts';
import { type DraftSync, type EditorDraftEntry, isUntitledPath } from '../drafts.ts';

const UNTITLED_FILE = 'untitled-drafts.json';

interface EditorDraftsFile {
  version: 1;
  savedAt: number;
  files: Record<string, EditorDraftEntry>;
}

export interface Drafts {
  /** Forgets the draft of a file that was written to disk. */
  remove(path: string): void;
}

export function registerDrafts({ bridge, userData }: { bridge: Bridge; userData: UserData }): Drafts {
  /** Folders opened since the start, the newest first: a page may still be leaving any of them. */
  let opened: string[] = [];
  onWorkspaceChange(({ to }) => {
    opened = [to, ...opened.filter((folder) => folder !== to)];
  });

  const fileOf = (workspace: string) =>
    join(userData.workspaceFolder(workspace), 'drafts', 'monaco_tabs.json');

  function read(workspace: string): EditorDraftsFile {
    const stored = readJsonFile<Partial<EditorDraftsFile> | null>(fileOf(workspace), null);
    const files = stored?.files && isJsonObject(stored.files) ? stored.files : {};
    return { version: 1, savedAt: Number(stored?.savedAt) || 0, files };
  }

  const write = (workspace: string, { files }: EditorDraftsFile) =>
    writeJsonFile(fileOf(workspace), { version: 1, savedAt: Date.now(), files });

  /** The folder under which a path's draft is filed: as the path is written, or as its links lead. */
  const workspaceOf = (path: string, realPath: string) =>
    opened.find(
      (workspace) => isWithin(workspace, path) || isWithin(normalizeGuardPath(workspace), realPath),
    );

  /** The window that sent an untitled text last, for as long as it is open. */
  const owners = new Map<string, PageWindow>();
  const readUntitled = () => userData.readJson<Record<string, { value: string }>>(UNTITLED_FILE, {});

  function syncUntitled(drafts: [string, DraftSync[string]][], from: PageWindow): void {
    const stored = readUntitled();
    for (const [path, { value }] of drafts) {
      owners.set(path, from);
      if (value.trim()) stored[path] = { value };
      else delete stored[path];
    }
    userData.writeJson(UNTITLED_FILE, stored);
  }

  bridge.handle(editorChannels.takeUntitledDrafts, (_, from) => {
    const left = Object.entries(readUntitled()).filter(([path]) => !owners.get(path)?.isOpen);
    for (const [path] of left) owners.set(path, from);
    return { drafts: Object.fromEntries(left) };
  });

  bridge.handle(editorChannels.monacoDraftsSync, (sync: DraftSync, from) => {
    const drafts = Object.entries(isJsonObject(sync) ? sync : {});
    const untitled = drafts.filter(
      ([path, draft]) => isUntitledPath(path) && typeof draft?.value === 'string',
    );
    if (untitled.length) syncUntitled(untitled, from);
    else if (!activeWorkspace()) throw new Refusal('No workspace loaded');
    const changed = new Map<string, EditorDraftsFile>();
    for (const [path, draft] of drafts) {
      if (isUntitledPath(path)) continue;
      const realPath = normalizeGuardPath(path);
      const workspace = workspaceOf(path, realPath);
      if (!workspace || typeof draft?.value !== 'string') continue;
      const stored = changed.get(workspace) ?? read(workspace);
      changed.set(workspace, stored);
      if (draft.value.trim()) {
        stored.files[realPath] = {
          lang: typeof draft.language === 'string' ? draft.language : '',
          value: draft.value,
          savedMs: typeof draft.savedMs === 'number' ? draft.savedMs : Date.now(),
        };
      } else delete stored.files[realPath];
    }
    for (const [workspace, stored] of changed) write(workspace, stored);
    return {};
  });

  bridge.handle(editorChannels.monacoDraftsLoad, () => {
    const workspace = activeWorkspace();
    if (!workspace) return { snapshot: {} };
    const { savedAt, files } = read(workspace);
    return { savedAt, snapshot: files };
  });

  function remove(path: string): void {
    const realPath = normalizeGuardPath(path);
    const workspace = workspaceOf(path, realPath);
    if (!workspace) return;
    const stored = read(workspace);
    if (!Object.hasOwn(stored.files, realPath)) return;
    delete stored.files[realPath];
    try {
      write(workspace, stored);
    } catch {
      // A draft that outlives its file's save equals the file and is never offered.
    }
  }
  onFileSaved(({ path }) => remove(path));

  return { remove };
}
