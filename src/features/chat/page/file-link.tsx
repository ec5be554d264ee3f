/** Files that a reply names: a click opens them, and while Alt is held they show where they lie. */
import { signal } from '@preact/signals';
import { openPicked } from '../../editor/page/go-to.ts';
import { resolveActionFilePath } from '../../workspace/action-paths.ts';
import { folder } from '../../workspace/page/folder.ts';
import { basename, relativePath } from '../../workspace/paths.ts';

const altHeld = signal(false);

/** Follows the Alt key for as long as the page lives. */
export function followAltKey(): void {
  const follow = (event: KeyboardEvent) => {
    if (event.key === 'Alt') altHeld.value = event.type === 'keydown';
  };
  window.addEventListener('keydown', follow, true);
  window.addEventListener('keyup', follow, true);
  // Alt+Tab takes the key's release to another window.
  window.addEventListener('blur', () => {
    altHeld.value = false;
  });
}

export function FileLink({ path }: { path: string }) {
  const full = resolveActionFilePath(path, folder.value) || path;
  const within = relativePath(folder.value, full);
  return (
    <button type="button" class="file-link" data-tip={within} onClick={() => openPicked(full)}>
      {altHeld.value ? within : basename(path) || path}
    </button>
  );
}
