/** The file whose difference stands in the editors' place. */
import { computed, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { newest } from '../../../bridge/page/newest.ts';
import { focusEditor } from '../../editor/page/go-to.ts';
import { report } from '../../status/page/status.ts';
import { uncoverDocumentView } from '../../workbench/page/places.ts';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import type { GitChangedFile, GitFileDiff } from '../channels.ts';
import { repository } from './state.ts';

export interface ShownDiff extends GitFileDiff {
  readonly file: GitChangedFile;
}

const shown = signal<ShownDiff | undefined>();
export const shownDiff: ReadonlySignal<ShownDiff | undefined> = shown;
export const isDiffOpen = computed(() => shown.value !== undefined);
/** Where its file is, or was. */
export const diffPath = computed(() =>
  shown.value ? joinWorkspacePath(repository.value?.root ?? '', shown.value.file.filePath) : '',
);

const ask = newest((signal, file: GitChangedFile) => desktopIDE.gitDiffFile(file, signal));

/** The file that is wanted: an answer that comes after the person has gone on shows nothing. */
let wanted = '';

export function showDiff(file: GitChangedFile): Promise<void> {
  uncoverDocumentView('git-diff');
  return look(file);
}

async function look(file: GitChangedFile): Promise<void> {
  wanted = file.filePath;
  const answer = await ask(file);
  if (!answer || wanted !== file.filePath) return;
  if (report(answer, { failed: 'Unable to load diff' })) {
    shown.value = { unstaged: '', staged: '', ...answer, file };
  } else wanted = shown.peek()?.file.filePath ?? '';
}

export function closeDiff(): void {
  wanted = '';
  shown.value = undefined;
}

/** Leaves the difference for the text below it. */
export function leaveDiff(): void {
  closeDiff();
  focusEditor('primary');
}

// What is on show follows the disk like everything else.
repository.subscribe((now) => {
  const file = shown.peek()?.file;
  // Another one may be on its way that somebody has just pressed.
  if (!file || file.filePath !== wanted) return;
  const there = now?.files.find(({ filePath }) => filePath === file.filePath);
  if (there) void look(there);
  else closeDiff();
});
