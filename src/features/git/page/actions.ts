/** What the buttons of the panel do with changed files, and the commit. */
import { signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { documents } from '../../editor/page/documents.ts';
import { saveDocument, showNotSaved } from '../../editor/page/saving.ts';
import { askFor } from '../../status/page/status.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { readForFolder, writeForFolder } from '../../workspace/page/storage.ts';
import { isWithin } from '../../workspace/paths.ts';
import type { GitChangedFile } from '../channels.ts';
import { isStaged } from '../status.ts';
import { act, namesOf } from './act.ts';
import { changedFiles, repository } from './state.ts';

const rootOfRepository = () => repository.peek()?.root ?? folder.peek();

const typedIn = (places: readonly string[]) =>
  documents
    .peek()
    .filter(
      ({ isDirty, isUntitled, path }) => isDirty && !isUntitled && places.some((at) => isWithin(at, path)),
    );

/** Git sees what is on disk: text that was typed into these files goes there first. */
export async function saveTyped(files: readonly Pick<GitChangedFile, 'filePath'>[]): Promise<boolean> {
  const root = rootOfRepository();
  const places = files.map(({ filePath }) => joinWorkspacePath(root, filePath.replace(/\/$/, '')));
  for (const document of typedIn(places)) {
    if (await saveDocument(document)) continue;
    showNotSaved(`${document.name} was not saved`, document);
    return false;
  }
  return true;
}

/** What belongs to the next commit. */
export const saveStaged = (): Promise<boolean> => saveTyped(changedFiles.peek().filter(isStaged));

export async function initialise(): Promise<void> {
  await act(
    {
      doing: 'Initializing Git repository…',
      done: ({ already }) => (already ? 'Already a Git repository' : 'Git repository initialized'),
      failed: 'Git init failed',
    },
    () => desktopIDE.gitInit(),
  );
}

export async function stageAll(): Promise<void> {
  // A file that only holds unsaved text is not in the list, and stays out of the commit.
  if (!(await saveTyped(changedFiles.peek()))) return;
  await act(
    {
      only: 'files',
      done: ({ left, within }) =>
        `Staged all ${left ? 'other ' : ''}changes${within ? ` in ${within}, and none of your other files` : ''}`,
      failed: 'Git stage failed',
    },
    () => desktopIDE.gitStageAll(),
  );
}

export async function unstageAll(): Promise<void> {
  await act(
    {
      only: 'files',
      done: ({ areBound }) => `Unstaged all changes${areBound ? ' but those of the merge' : ''}`,
      failed: 'Git unstage failed',
    },
    () => desktopIDE.gitUnstageAll(),
  );
}

export async function stage(file: GitChangedFile): Promise<void> {
  if (!(await saveTyped([file]))) return;
  await act({ only: 'files', done: `Staged ${file.filePath}`, failed: 'Stage failed' }, () =>
    desktopIDE.gitStageFile(file),
  );
}

export async function unstage(file: GitChangedFile): Promise<void> {
  await act({ only: 'files', done: `Unstaged ${file.filePath}`, failed: 'Unstage failed' }, () =>
    desktopIDE.gitUnstageFile(file),
  );
}

const DRAFT = 'kuv_ide_git_commit_message_';

/** What the person has written so far; it stays with the folder until it is committed. */
export const commitMessage = signal('');
folder.subscribe(() => {
  commitMessage.value = String(readForFolder(DRAFT) ?? '');
});

export function writeCommitMessage(text: string): void {
  commitMessage.value = text;
  writeForFolder(DRAFT, text);
}

/** Who has forgotten to save a file, or to stage it again, believes that it went along. */
function sayCommitted({ changed }: { readonly changed: readonly string[] }): string {
  const unsaved = typedIn([rootOfRepository()]).map(({ name }) => name);
  const lacks = [
    unsaved.length && `${namesOf(unsaved)}: not saved yet`,
    changed.length && `what is new in ${namesOf(changed)}: not staged yet`,
  ].filter(Boolean);
  return `Commit created${lacks.length ? ` without ${lacks.join(', and without ')}` : ''}`;
}

export async function commit(): Promise<void> {
  const message = commitMessage.peek().trim();
  if (!message) return askFor('Enter commit message', '#gitCommitMessage');
  if (!(await saveStaged())) return;
  const answer = await act(
    { only: 'files', doing: 'Committing…', done: sayCommitted, failed: 'Git commit failed' },
    () => desktopIDE.gitCommit({ message }),
  );
  const now = commitMessage.peek().trimStart();
  // What was typed behind it while git worked belongs to the next one.
  if (answer?.ok && now.startsWith(message)) writeCommitMessage(now.slice(message.length).trimStart());
}
