/** The files opened last. One list serves all folders; each shows what lies in it. */
import { computed } from '@preact/signals';
import { isText, openStoredList, pushUniqueHistory } from '../../../ui/stored-list.ts';
import { onMoved, onOpened } from '../../editor/page/events.ts';
import { folder } from '../../workspace/page/folder.ts';
import { isWithin, movedPath } from '../../workspace/paths.ts';

/** Enough for work in several folders by turns. */
const KEPT = 64;

const opened = openStoredList('kuv_ide_quick_open_recent', isText);

/** Paths in the open folder, the newest first. */
export const recentFiles = computed(() => opened.now.value.filter((path) => isWithin(folder.value, path)));

export function followOpenedFiles(): void {
  onOpened(({ path, isUntitled }) => {
    if (!isUntitled) pushUniqueHistory(opened, path, KEPT);
  });
  onMoved(({ from, to }) => {
    opened.change((paths) => paths.map((path) => movedPath(path, from, to)));
  });
}
