/** How the repository sees each file of the open folder, for whoever lists files. */
import { computed } from '@preact/signals';
import { joinWorkspacePath } from '../../workspace/action-paths.ts';
import { dirname } from '../../workspace/paths.ts';
import { statusWord } from '../status.ts';
import { repository } from './state.ts';

export interface FileMark {
  readonly letter: string;
  readonly word: string;
}

const WITHIN: FileMark = { letter: '•', word: 'Holds changes' };

const NEW = 'Untracked';

/** By absolute path. Folders are marked too when something in them has changed. */
const marks = computed(() => {
  const all = new Map<string, FileMark>();
  const { root, files = [] } = repository.value ?? {};
  if (!root) return all;
  for (const file of files) {
    const path = joinWorkspacePath(root, file.filePath.replace(/\/$/, ''));
    const word = statusWord(file);
    all.set(path, { letter: word === 'Conflict' ? '!' : word[0]!, word });
    for (let above = dirname(path); above.length > root.length && !all.has(above); above = dirname(above)) {
      all.set(above, WITHIN);
    }
  }
  return all;
});

/** Undefined for what is as it was committed. */
export function fileMark(path: string): FileMark | undefined {
  const all = marks.value;
  if (!all.size || all.has(path)) return all.get(path);
  // Of a new folder git names nothing but the folder.
  const root = repository.value!.root!;
  for (let above = dirname(path); above.length > root.length; above = dirname(above)) {
    if (all.has(above)) return all.get(above)!.word === NEW ? all.get(above) : undefined;
  }
  return undefined;
}
