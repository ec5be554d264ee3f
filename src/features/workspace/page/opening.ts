/** The ways in which a person opens a folder. The host opens it; every window hears of it and adopts it. */
import { computed, signal } from '@preact/signals';
import { desktopIDE, onQuestion } from '../../../bridge/page/bridge.ts';
import { typeAhead } from '../../../ui/early-keys.ts';
import { confirm, withdrawQuestions } from '../../dialogs/page/dialogs.tsx';
import { report, showStatus } from '../../status/page/status.ts';
import { MAY_LEAVE } from '../channels.ts';
import { basename, dirname, isWithin } from '../paths.ts';
import { adoptFolderOf } from './adopt.ts';
import { adoptFolder, folder, folderSettled } from './folder.ts';

const opened = signal<readonly string[] | undefined>(undefined);
/** Folders opened last but for the one that is open, newest first; undefined until the host has told them. */
export const recentFolders = computed(() => opened.value?.filter((path) => path !== folder.value));

export async function loadRecentWorkspaces(): Promise<readonly string[]> {
  const { items } = await desktopIDE.getRecentWorkspaces();
  opened.value = items ?? [];
  return recentFolders.value!;
}

export async function openProject(): Promise<boolean> {
  const answer = await typeAhead(desktopIDE.pickWorkspace());
  return report(answer, { done: 'Workspace opened', failed: 'Unable to open project' });
}

/** A folder that has gone leaves the list. */
export async function openRecent(folderPath: string): Promise<void> {
  const answer = await desktopIDE.openWorkspace({ folderPath });
  if (!report(answer, { done: 'Workspace opened', failed: 'Unable to open workspace' }))
    await loadRecentWorkspaces();
}

/** Opens the folder that holds a file of the person's choice. */
export async function openFolderOfFile(): Promise<void> {
  const picked = await desktopIDE.pickFile();
  if (!report(picked, { failed: 'Unable to open workspace' }) || !picked.filePath) return;
  await openRecent(dirname(picked.filePath));
}

export async function pickFile(): Promise<string | undefined> {
  const picked = await typeAhead(desktopIDE.pickFile());
  return report(picked, { failed: 'Unable to open file' }) ? picked.filePath : undefined;
}

/** Whether a file can be opened now: one outside the open folder brings its own folder with it, once the person knows. */
export async function bringFolderOf(filePath: string): Promise<boolean> {
  const open = folder.peek();
  if (open && isWithin(open, filePath)) return true;
  return (!open || (await mayReplace(open, filePath))) && adoptFolderOf(filePath);
}

const mayReplace = (open: string, filePath: string) =>
  confirm({
    title: `Open the folder of "${basename(filePath)}"?`,
    message: `It lies outside ${basename(open)}. ${dirname(filePath)} opens instead, and ${basename(open)} closes as it is.`,
    confirmLabel: 'Open',
  });

export async function createProject(name: string): Promise<void> {
  const answer = await desktopIDE.createNewProjectWorkspace({ name });
  report(answer, {
    done: `Project created and opened: ${basename(answer.folderPath ?? '')}`,
    failed: 'Could not create project',
  });
}

/** The host keeps its folder open for other windows; this one shows the welcome screen. `stops` says what ends with that. */
export async function closeFolder(stops: readonly string[] = []): Promise<void> {
  if (stops.length && !(await mayStop('Close the folder?', stops, 'Close'))) return;
  await adoptFolder('');
  showStatus('Closed folder');
}

// From the first moment: the host tells a new window its folder as soon as the page has connected.
desktopIDE.onFolderOpened(async ({ folderPath, isElsewhere }) => {
  const before = folder.peek();
  if (before && before !== folderPath) withdrawQuestions();
  await adoptFolder(folderPath);
  // Who comes back to this window finds their files closed.
  if (isElsewhere && before && before !== folderPath) {
    const way = `"Open Recent" leads back to ${basename(before)}.`;
    showStatus(`All windows share one folder: ${basename(folderPath)} was opened elsewhere. ${way}`, 0);
  }
});
desktopIDE.onRecentWorkspacesUpdated(() => loadRecentWorkspaces().catch(() => {}));

onQuestion(MAY_LEAVE, ({ sentences, isElsewhere }) =>
  isElsewhere
    ? mayStop('Open another folder in all windows?', [SHARED, ...sentences], 'Open')
    : mayStop('Open another folder?', sentences, 'Open'),
);

const SHARED = 'All windows share one folder. In the others its files would close.';
const mayStop = (title: string, sentences: readonly string[], confirmLabel: string) =>
  confirm({ title, message: sentences.join('\n'), confirmLabel, danger: true, unasked: true });

const KEPT = 'kuv_ide_open_folder';

/** Takes up the folder that this window showed before its page was reloaded, or that the host has told it already. */
export async function takeUpFolder(): Promise<void> {
  // The host answers after it has told a new window its folder.
  await loadRecentWorkspaces().catch(() => {});
  const before = sessionStorage.getItem(KEPT);
  if (before && (await desktopIDE.getActiveWorkspace()).workspace === before) await adoptFolder(before);
  await folderSettled();
  folder.subscribe((path) => sessionStorage.setItem(KEPT, path));
}
