/**
 * Creating, renaming, moving, copying and deleting in the explorer: ask, let the host do it, then bring tree and tabs up to date at
 * once.
 */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { copyText, readClipboard } from '../../../ui/clipboard.ts';
import { askText } from '../../dialogs/page/dialogs.tsx';
import { confirmWithRemember } from '../../dialogs/page/remembered.tsx';
import { deleteWithTexts } from '../../editor/page/closing.ts';
import {
  createUntitledFileTab,
  documentsUnder,
  repointOpenTabsAfterRename,
} from '../../editor/page/documents.ts';
import { openPicked } from '../../editor/page/go-to.ts';
import { saveDocument, withoutSaving } from '../../editor/page/saving.ts';
import { tellOfMoved } from '../../search/page/old-name.tsx';
import { showFailure, showStatus } from '../../status/page/status.ts';
import type { FolderEntry } from '../../workspace/channels.ts';
import { adoptFolder, folder } from '../../workspace/page/folder.ts';
import { keepAlike } from '../../workspace/page/kept-here.ts';
import { basename, dirname, isSamePath, isWithin, relativePath } from '../../workspace/paths.ts';
import { type NewName, newNameOf, stemLength, validateEntryNameValue } from '../names.ts';
import { chosenPlace, folderOf, followRename, isListed, listAround, reveal, rows } from './tree.ts';

type Kind = NewName['kind'];

/** Beside a file, in a folder, or without a base in the open folder: there the name begins with the chosen one. */
export async function createEntryFlow(kind: Kind, base?: FolderEntry): Promise<void> {
  if (!folder.peek() && kind === 'file' && !base) return void createUntitledFileTab();
  if (!folder.peek() && !(await pickFolder())) return;
  const parentPath = base ? folderOf(base) : folder.peek();
  const name = await askEntryName(kind, parentPath, { start: base ? '' : chosenPlace() });
  if (!name) return showStatus(`Create ${kind} cancelled`);
  const path = createEntry(kind, parentPath, name);
  await (kind === 'file' ? openPicked(path) : path);
}

/** Gives back its path; empty when that failed. */
async function createEntry(type: Kind, parentPath: string, name: string): Promise<string> {
  const answer = await desktopIDE.createEntry({ parentPath, name, type });
  if (!answer.ok) {
    showFailure(answer.message, 'Create failed');
    return '';
  }
  showStatus(`${type} created`);
  await listAround(answer.fullPath);
  await reveal(answer.fullPath);
  return answer.fullPath;
}

async function pickFolder(): Promise<boolean> {
  const answer = await desktopIDE.pickWorkspace();
  if (answer.ok && answer.folderPath) await adoptFolder(answer.folderPath);
  else showFailure(answer.message, 'Open a folder first');
  return folder.peek() !== '';
}

export async function renameEntryFlow(entry: FolderEntry): Promise<void> {
  const from = entry.fullPath;
  const newName = await askEntryName(entry.isDirectory ? 'folder' : 'file', dirname(from), {
    oldName: entry.name,
  });
  if (newName && newName !== entry.name) await moveEntry(entry, { newName }, 'Rename');
}

/** Where something will lie that still gets there, by the path that the tree shows: who opens it at once means it. */
const underWay = new Map<string, Promise<string>>();
export const nextPathOf = ({ fullPath }: FolderEntry) => underWay.get(fullPath) ?? fullPath;

async function moveEntry(
  entry: FolderEntry,
  to: { readonly newName: string; readonly parentPath?: string },
  what: 'Rename' | 'Move',
): Promise<void> {
  const from = entry.fullPath;
  // Who gives new names to many files is at the next one before the host is done.
  const isStillThere = rows.goTo(rows.current.peek()?.fullPath ?? from);
  let isNext = false;
  const moving = withoutSaving(from, async () => {
    const moved = await desktopIDE.renameEntry({ targetPath: from, ...to });
    // An open file that moves along with its folder would take that one's place.
    isNext = isStillThere();
    if (moved.ok) repointOpenTabsAfterRename(from, moved.fullPath);
    return moved;
  });
  const next = moving.then((moved) => (moved.ok ? moved.fullPath : from));
  underWay.set(
    from,
    next.catch(() => from),
  );
  const shown = moving.then(async (moved) => {
    if (moved.ok) await followRename(from, moved.fullPath);
    return moved;
  });
  const answer = await shown.finally(() => underWay.delete(from));
  if (!answer.ok) return showFailure(answer.message, `${what} failed`);
  if (isNext) await reveal(answer.fullPath);
  showStatus(`${what}d`);
  const rowOf = () => document.querySelector(`#${rows.id} [data-row="${rows.at.peek()}"]`);
  void tellOfMoved(from, { ...entry, fullPath: answer.fullPath }, rowOf).catch(() => {});
}

// ---- cut, copy and paste

/** What was cut or copied in the tree last. */
const held = signal<
  { readonly entry: FolderEntry; readonly isCut: boolean; readonly text: string } | undefined
>(undefined);
export const canPaste = (): boolean => held.peek() !== undefined;
export const isCut = (path: string): boolean =>
  held.value?.isCut === true && held.value.entry.fullPath === path;

export function hold(entry: FolderEntry, isCut: boolean): void {
  // On the clipboard its path stands for it, also in a text.
  const text = relativePath(folder.peek(), entry.fullPath);
  held.value = { entry, isCut, text };
  if (!isCut) void desktopIDE.copyEntry({ targetPath: entry.fullPath });
  void copyText(text);
  showStatus(`${isCut ? 'Cut' : 'Copied'}: ${entry.name}`);
}

/** What was cut stays where it is once another folder opens. */
export const forgetCut = () => folder.subscribe(() => void (held.peek()?.isCut && (held.value = undefined)));

/** Into a folder, or beside a file. */
export async function paste(at: FolderEntry): Promise<void> {
  const { entry, isCut, text } = held.peek() ?? {};
  // Whoever has copied something else since, in whatever program, means no file any more. Each window knows its own.
  if (!entry || (await readClipboard()) !== text) {
    held.value = undefined;
    return showStatus('There is no file to paste');
  }
  const { fullPath: from, name } = entry;
  // A folder does not fit into itself: who copies it where it stands wants another one beside it.
  const parentPath = isWithin(from, folderOf(at)) ? dirname(from) : folderOf(at);
  if (isCut) {
    held.value = undefined;
    if (!isSamePath(parentPath, dirname(from))) await moveEntry(entry, { newName: name, parentPath }, 'Move');
    return;
  }
  // What one sees is what one copies.
  const saves = documentsUnder(from)
    .filter(({ isDirty }) => isDirty)
    .map(saveDocument);
  await Promise.all(saves);
  showStatus(`Copying ${name}…`, 0);
  const isStillThere = rows.goTo(rows.current.peek()?.fullPath ?? at.fullPath);
  const answer = await desktopIDE.pasteEntry({ parentPath });
  if (!answer.ok) return showFailure(answer.message, 'Copy failed');
  keepAlike(from, answer.fullPath);
  await listAround(answer.fullPath);
  if (isStillThere()) await reveal(answer.fullPath);
  showStatus(`Copied as ${basename(answer.fullPath)}`);
}

/** Who has clicked a file and presses a key may mean its text: that is asked also where others are answered from memory. */
export async function deleteEntryFlow(
  { name, fullPath }: Pick<FolderEntry, 'name' | 'fullPath'>,
  { isByKey = false } = {},
): Promise<void> {
  const isMeant = async (unsaved: readonly string[]) => {
    const found = await desktopIDE.findOriginal(fullPath);
    if (!found.ok) {
      showFailure(found.message, 'Delete failed');
      return false;
    }
    // Whoever made the project may have put a link to the person's own files into it, which looks like any folder.
    const elsewhere =
      found.original && ` It does not lie in this project: a link leads to ${found.original}.`;
    const files = unsaved.map((path) => `"${basename(path)}"`).join(', ');
    const warning = files && ` Unsaved text in ${files} goes with it.`;
    const question = `Delete "${name}"?${elsewhere}${warning} This cannot be undone.`;
    const key = files || elsewhere || isByKey ? '' : 'explorer_delete_confirm';
    return confirmWithRemember('Delete item', question, key, { danger: true });
  };
  const isGone = await deleteWithTexts(fullPath, isMeant, async () => {
    const answer = await desktopIDE.deleteEntry({ targetPath: fullPath });
    if (!answer.ok) showFailure(answer.message, 'Delete failed');
    return answer.ok;
  });
  if (!isGone) return;
  await listAround(fullPath);
  showStatus('Deleted');
}

/** The trimmed name; empty when the question was dismissed. */
async function askEntryName(
  kind: Kind,
  parent: string,
  { oldName, start = '' }: { readonly oldName?: string; readonly start?: string },
): Promise<string> {
  const what = kind === 'folder' ? 'Folder' : 'File';
  const isRename = oldName !== undefined;
  const rules = { kind, mode: isRename ? 'rename' : 'create' } as const;
  const taken = `${isRename ? 'Destination' : 'Entry'} already exists`;
  const nameOf = (value: string) =>
    isRename && kind === 'file' ? newNameOf(value.trim(), oldName) : value.trim().replace(/\/+$/, '');
  const isTaken = (name: string) => !isSamePath(name, oldName ?? '') && isListed(`${parent}/${name}`);
  const answer = await askText({
    id: 'entryName',
    fieldId: 'entryNameInput',
    title: isRename ? `Rename ${what}` : `Create New ${what}`,
    label: isRename ? 'Enter a new name.' : `Enter a ${kind} name.`,
    value: oldName ?? start,
    selected: !isRename ? 0 : kind === 'file' ? stemLength(oldName) : undefined,
    placeholder: kind === 'folder' ? 'new-folder' : isRename ? 'name.txt' : 'name.txt or .qav/rules.md',
    hint: isRename ? RENAME_HINT : createHint(basename(parent)),
    confirmLabel: isRename ? 'Rename' : 'Create',
    check: (value) => validateEntryNameValue(value, rules) || (isTaken(nameOf(value)) ? taken : ''),
  });
  return nameOf(answer ?? '');
}

const RENAME_HINT = (
  <>
    Allowed: letters, numbers, spaces, <code>-</code>, <code>_</code> and <code>.</code> Not allowed:{' '}
    <code>/</code>, <code>\</code> and <code>..</code>
  </>
);

const createHint = (place: string) => (
  <>
    It goes into "{place}". You can type a simple name (<code>notes.md</code>) or a relative path (
    <code>.qav/rules.md</code>). Not allowed: <code>..</code> or absolute paths.
  </>
);
