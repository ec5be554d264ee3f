/** Small images that open in full size: those of the composer and those in the transcript. */
import './image-preview.css';
import { signal } from '@preact/signals';
import { X } from 'lucide-preact';
import { useEffect, useRef } from 'preact/hooks';
import { IconButton } from '../../../ui/controls.tsx';

interface Picture {
  readonly address: string;
  /** May be empty. */
  readonly name: string;
}

/**
 * Holds the one picture on show; undefined means that no preview is mounted. A click on a
 * thumbnail sets it, and the dialog's close event clears it.
 */
const shown = signal<Picture | undefined>(undefined);

export function ImageThumb({ address, name }: Picture) {
  const label = `Preview ${name || 'Image'}`;
  return (
    <button
      type="button"
      class="image-thumb"
      aria-label={label}
      data-tip="Click to preview"
      onClick={() => {
        shown.value = { address, name };
      }}
    >
      <img src={address} alt={name || 'Image'} width={56} height={56} loading="lazy" draggable={false} />
      <span aria-hidden="true">Preview</span>
    </button>
  );
}

export const ImagePreview = () => shown.value && <Preview {...shown.value} />;

function Preview({ address, name }: Picture) {
  const dialog = useRef<HTMLDialogElement>(null);
  // Runs once per mount, since a dialog element stays hidden until it is opened. As a modal it
  // also closes on Escape.
  useEffect(() => dialog.current?.showModal(), []);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes it by keyboard
    <dialog
      ref={dialog}
      class="image-preview"
      aria-label={name || 'Image'}
      onClose={() => {
        // Escape, the button and a click on the backdrop all end in the close event, so clearing
        // here covers the three. Were it left set, the closed dialog would stay mounted, and the
        // next thumbnail would not open it, as the effect above does not run again.
        shown.value = undefined;
      }}
      onClick={(event) => event.target === event.currentTarget && event.currentTarget.close()}
    >
      <header class="row">
        <h2 class="cut">{name || 'Image'}</h2>
        <IconButton icon={X} label="Close preview" onClick={() => dialog.current?.close()} />
      </header>
      <img src={address} alt={name || 'Attached image'} />
    </dialog>
  );
}
