import { focusPrompt } from './composer.ts';
import { attachImages } from './images.ts';

/** Lets images be dropped anywhere onto the panel, which shows it while they are over it; gives back the end. */
export function acceptDroppedImages(panel: HTMLElement): () => void {
  const show = (isOver: boolean) => panel.toggleAttribute('data-drop', isOver);
  const off = new AbortController();
  const on = (type: 'dragover' | 'dragleave' | 'drop', act: (event: DragEvent) => void) =>
    panel.addEventListener(
      type,
      (event) => {
        if (!event.dataTransfer?.types.includes('Files')) return;
        event.preventDefault();
        act(event);
      },
      { signal: off.signal },
    );

  on('dragover', (event) => {
    event.dataTransfer!.dropEffect = 'copy';
    show(true);
  });
  on('dragleave', ({ relatedTarget }) => show(panel.contains(relatedTarget as Node | null)));
  on('drop', (event) => {
    show(false);
    void attachImages([...event.dataTransfer!.files]);
    // What one types next goes with it.
    focusPrompt();
  });
  return () => off.abort();
}
