/** Opens folders: what the page asks about the open folder, the recent ones and new projects. */
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { type Bridge, type PageWindow, Refusal } from '../../../bridge/host/bridge.ts';
import { openNews } from '../../../news.ts';
import { isFolder, realPath } from '../../../real-path.ts';
import { documentsFolder } from '../../../shell/folders.ts';
import type { OpenDialog, Shell } from '../../../shell/shell.ts';
import type { Telemetry } from '../../telemetry/host/telemetry.ts';
import type { UserData } from '../../userdata/host/userdata.ts';
import { workspaceChannels } from '../channels.ts';
import { activeWorkspace, onWorkspaceChange, openWorkspace, requireFolder } from './active.ts';
import { rememberPickedFile } from './file-handlers.ts';
import { requireWorkspacePath } from './guard.ts';
import { askBeforeLeaving, leaveWorkspace } from './leaving.ts';
import { copyWhole, createProject, freePath } from './projects.ts';
import { openRecentWorkspaces } from './recent.ts';

/**
 * Of telemetry only `track` is asked for, so whoever calls this can hand over any object that has
 * that one method.
 */
interface WorkspaceHost {
  readonly bridge: Bridge;
  readonly userData: UserData;
  readonly shell: Shell;
  readonly telemetry: Pick<Telemetry, 'track'>;
}

/**
 * The handlers below share one recent list. Those that open a folder neither touch that list nor
 * tell the windows about it: the change listener does both.
 */
export function registerWorkspace({ bridge, userData, shell, telemetry }: WorkspaceHost): void {
  const { handle } = bridge;
  const recent = openRecentWorkspaces(userData);
  askBeforeLeaving(bridge);

  // With windows A and B, a folder opened by A reaches A with `isElsewhere` false and B with true.
  // A change without `by` reaches both with false.
  onWorkspaceChange(({ to, by, isAdopted }) => {
    recent.touch(to);
    for (const window of bridge.windows()) {
      // The window that adopts a folder through `setWorkspace` reads the path from the reply, so
      // it gets no push; the other windows still do.
      if (isAdopted && window === by) continue;
      const isElsewhere = by !== undefined && window !== by;
      bridge.push(window, workspaceChannels.onFolderOpened, { folderPath: to, isElsewhere });
    }
    bridge.pushToAll(workspaceChannels.onRecentWorkspacesUpdated, undefined);
  });

  handle(workspaceChannels.getActiveWorkspace, () => ({ workspace: activeWorkspace() }));

  handle(workspaceChannels.openWorkspace, async ({ folderPath }, window) => {
    if (!folderPath) throw new Refusal('Missing workspace path');
    // A folder that is gone leaves the recent list before the refusal, and every window hears of
    // it, so the dead entry does not stay on offer.
    if (!isFolder(folderPath)) {
      recent.forget(folderPath);
      bridge.pushToAll(workspaceChannels.onRecentWorkspacesUpdated, undefined);
      throw new Refusal('Workspace folder no longer exists');
    }
    // Awaited before the switch: when leaving is refused by a throw, `openWorkspace` is not
    // reached and the old folder stays active.
    await leaveWorkspace(window, folderPath);
    openWorkspace(folderPath, { by: window });
    // Not awaited, so the reply does not wait for the tracking.
    void telemetry.track('workspace.opened', { via: 'open-workspace' });
    return {};
  });

  // Unlike `openWorkspace`, a missing folder is refused here without touching the recent list, and
  // the reply carries the path that is active after the switch.
  handle(workspaceChannels.setWorkspace, async ({ folderPath }, window) => {
    if (!folderPath) throw new Refusal('Missing workspace path');
    if (!isFolder(folderPath)) throw new Refusal('Workspace path is invalid');
    await leaveWorkspace(window, folderPath);
    openWorkspace(folderPath, { by: window, isAdopted: true });
    void telemetry.track('workspace.opened', { via: 'set-workspace' });
    return { folderPath: activeWorkspace() };
  });

  handle(
    workspaceChannels.createNewProjectWorkspace,
    async ({ name, parentPath }, window) => {
      // Leaving comes before `createProject`, so a refusal to leave creates no project.
      await leaveWorkspace(window);
      // A parent of blanks only counts as none: "  " trims to an empty string and the default
      // folder is taken. A relative parent is resolved against the working directory of the
      // process.
      const parent = parentPath?.trim()
        ? resolve(parentPath.trim())
        : join(documentsFolder(), 'QAV-Projects');
      const project = createProject(name ?? '', parent);
      openWorkspace(project.folderPath, { by: window });
      void telemetry.track('workspace.new_project_created');
      return project;
    },
    'Could not create project folder.',
  );

  handle(workspaceChannels.getRecentWorkspaces, () => ({ items: recent.list() }));

  handle(workspaceChannels.clearRecentWorkspaces, () => {
    recent.clear();
    bridge.pushToAll(workspaceChannels.onRecentWorkspacesUpdated, undefined);
    return {};
  });

  handle(workspaceChannels.pickWorkspace, async (_, window) => {
    // A cancelled dialog throws inside `pick`, so the current folder is not left for nothing.
    const path = await pick(shell, window, { title: 'Open Folder', pick: 'folder', confirmLabel: 'Open' });
    await leaveWorkspace(window, path);
    openWorkspace(path, { by: window });
    return { folderPath: activeWorkspace() };
  });

  registerCopies(handle, shell);
  registerPickers(handle, shell);
  registerWindows(bridge, shell);
}

type Handle = Bridge['handle'];

/**
 * Turns a cancelled dialog into a refusal, so callers can rely on an absolute path. The dialog
 * starts in the active folder, or in the home folder when none is open.
 */
async function pick(shell: Shell, window: PageWindow, dialog: Omit<OpenDialog, 'startIn'>): Promise<string> {
  const path = await shell.showOpenDialog(window, { ...dialog, startIn: activeWorkspace() || homedir() });
  if (!path) throw new Refusal('Selection cancelled');
  return resolve(path);
}

const copied = openNews<[from: string, to: string]>();
/** Runs after a folder was copied, before the copy opens; with real paths. */
export const onFolderCopied = copied.on;

/** The open folder goes on elsewhere, under another name. */
function registerCopies(handle: Handle, shell: Shell): void {
  // Leaves, copies, tells the listeners, then opens, in that order: a copy that fails is neither
  // announced nor opened. `chosen` is the target; without it a free path is sought from the
  // folder's name plus "-copy".
  async function goOnInCopy(window: PageWindow, folder: string, chosen?: string) {
    await leaveWorkspace(window);
    const copy = await copyWhole(folder, chosen ?? freePath(`${folder}-copy`));
    copied.tell(realPath(folder), realPath(copy));
    openWorkspace(copy, { by: window });
    return { folderPath: activeWorkspace() };
  }

  handle(workspaceChannels.saveWorkspaceAs, async (_, window) => {
    // Read before the dialog shows, so the folder that was open at the request is the one copied.
    // For /work/app the dialog proposes /work/app-copy.
    const folder = requireFolder();
    const chosen = await shell.showSaveDialog(window, {
      title: 'Save Workspace As',
      startAt: join(dirname(folder), `${basename(folder)}-copy`),
    });
    if (!chosen) throw new Refusal('Selection cancelled');
    return goOnInCopy(window, folder, chosen);
  });

  handle(workspaceChannels.duplicateWorkspace, (_, window) => goOnInCopy(window, requireFolder()));
}

/** Paths for whoever asks: these open nothing by themselves. */
function registerPickers(handle: Handle, shell: Shell): void {
  handle(workspaceChannels.pickFolderPath, async (_, window) => ({
    folderPath: await pick(shell, window, {
      title: 'Choose a Folder',
      pick: 'folder',
      confirmLabel: 'Choose',
    }),
  }));

  handle(workspaceChannels.pickFile, async (_, window) => ({
    filePath: await pick(shell, window, { title: 'Open File', pick: 'file', confirmLabel: 'Open' }),
  }));

  handle(workspaceChannels.pickSaveFile, async (request, window) => {
    const name = request?.defaultName?.trim() || 'untitled.txt';
    // Settled before the dialog opens: undefined when no folder is open or the page asked for
    // `anywhere`, and then both checks below let each path through.
    const check = activeWorkspace() && !request?.anywhere ? requireWorkspacePath : undefined;
    const chosen = await shell.showSaveDialog(window, {
      title: 'Save As',
      startAt: activeWorkspace() ? join(activeWorkspace(), name) : name,
      // Gives no text for a path that passes. Otherwise the final full stop of the message is cut
      // so that the advice can follow: "Not here." becomes "Not here: save it in …".
      whyNot(path) {
        try {
          check?.(path);
        } catch (error) {
          const reason = (error as Error).message.replace(/\.$/, '');
          return `${reason}: save it in "${basename(activeWorkspace())}", or open the other folder first.`;
        }
      },
    });
    if (!chosen) throw new Refusal('Selection cancelled');
    const filePath = resolve(chosen);
    // Checked again on the resolved path, this time letting the error through, so that a refused
    // path is never remembered for the window.
    check?.(filePath);
    rememberPickedFile(window, filePath);
    return { filePath };
  });
}

function registerWindows({ handle, push }: Bridge, shell: Shell): void {
  handle(
    workspaceChannels.newWindow,
    async () => {
      const window = await shell.openWindow();
      if (!window) throw new Refusal('Could not open a new window.');
      // Read once the window is open, so the push names the folder active by then; with none open,
      // nothing is pushed.
      const folderPath = activeWorkspace();
      if (folderPath) {
        push(window, workspaceChannels.onFolderOpened, { folderPath, isElsewhere: false });
      }
      return {};
    },
    'Could not open a new window.',
  );

  handle(
    workspaceChannels.newEmptyWindow,
    async () => {
      if (!(await shell.openWindow())) throw new Refusal('Could not open a new window.');
      return {};
    },
    'Could not open a new window.',
  );
}
