import { focusPrompt } from './composer.ts';
import { attachImages } from './images.ts';

const isImage = ({ type }: { readonly type: string }) => type.startsWith('image/');

function carriesImages({ dataTransfer }: DragEvent): boolean {
  if (!dataTransfer) return false;
  const { types, items } = dataTransfer;
  return types.includes('Files') || [...items].some((item) => item.kind === 'file' && isImage(item));
}

/** Lets images be dropped anywhere onto the panel, which shows it while they are over it; gives back the end. */
export function acceptDroppedImages(panel: HTMLElement): () => void {
  /** Entered and not yet left, of the panel and all that lies in it. */
  let depth = 0;
  const setDepth = (to: number) => {
    depth = Math.max(0, to);
    panel.toggleAttribute('data-drop', depth > 0);
  };
  const off = new AbortController();
  const on = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', act: (event: DragEvent) => void) =>
    panel.addEventListener(
      type,
      (event) => {
        if (!carriesImages(event)) return;
        event.preventDefault();
        act(event);
      },
      { signal: off.signal },
    );

  on('dragenter', () => setDepth(depth + 1));
  on('dragover', (event) => {
    event.dataTransfer!.dropEffect = 'copy';
  });
  on('dragleave', () => setDepth(depth - 1));
  on('drop', (event) => {
    setDepth(0);
    void attachImages([...event.dataTransfer!.files]);
    // What one types next goes with it.
    focusPrompt();
  });
  window.addEventListener('dragend', () => setDepth(0), { signal: off.signal });
  return () => off.abort();
}
