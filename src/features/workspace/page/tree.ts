/**
 * The names of everything in the open folder, as the host's list has them. Whoever needs them calls `refreshTree`
 * first: it costs nothing while they are up to date.
 */
import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import { desktopIDE } from '../../../bridge/page/bridge.ts';
import { showStatus } from '../../status/page/status.ts';
import { asFolder } from '../asked.ts';
import { flattenDirTree, flattenFileTree, type Tree } from '../tree.ts';
import { folder } from './folder.ts';

const tree = signal<Tree>([]);
export const latestTree: ReadonlySignal<Tree> = tree;
/** Its files, in its order. */
export const workspaceFiles = computed(() => flattenFileTree(tree.value));
/** All that lies there, by absolute path; folders end as in `Asked`. */
export const places = computed((): ReadonlySet<string> => {
  const folders = flattenDirTree(tree.value).map(({ fullPath }) => asFolder(fullPath));
  return new Set([...folders, ...workspaceFiles.value.map(({ fullPath }) => fullPath)]);
});

/** Whether no program lies in the folder, but a person's own files. */
export let isPersonal = false;

/** The folder of which it was said last that its list is cut. */
let cutFolder = '';

/** The question whose answer is, or will be, up to date. */
let asked: Promise<void> | undefined;

export const refreshTree = (): Promise<void> =>
  (asked ??= ask().catch(() => {
    asked = undefined;
  }));

async function ask(): Promise<void> {
  const root = folder.peek();
  if (!root) return;
  const answer = await desktopIDE.listFolderTree(root);
  if (folder.peek() !== root) return;
  if (answer.ok) ({ isPersonal } = answer);
  if (answer.ok) tree.value = answer.tree;
  if (!answer.isComplete) asked = undefined;
  if (answer.isCut && cutFolder !== root) {
    cutFolder = root;
    showStatus('This folder is so large that not all of its files are offered by name', 8_000);
  }
}

/** For when something else than the files has changed what is said of them. */
export const lookAgain = (): void => {
  asked = undefined;
};

desktopIDE.onFilesChanged(({ listings }) => {
  if (listings.length) lookAgain();
});

/** What a folder that was just opened needs first comes first. */
const SETTLED = 1000;

effect(() => {
  const root = folder.value;
  asked = undefined;
  tree.value = [];
  setTimeout(() => root === folder.peek() && void refreshTree(), SETTLED);
});
