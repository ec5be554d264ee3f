/** The images that go with the next prompt. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { showStatus } from '../../status/page/status.ts';
import {
  type AttachedImage,
  base64Size,
  dataUrlToParts,
  isAllowedInputMime,
  isValidAiAttachedImagePayload,
  MAX_ATTACHED,
  MAX_BYTES,
  toAttachedImage,
} from '../images.ts';
import { sanitizeFile } from './reencode.ts';

export interface ListedImage extends AttachedImage {
  readonly id: string;
  /** Address of the image within this page, for as long as it is listed. */
  readonly previewUrl: string;
}

const listed = signal<readonly ListedImage[]>([]);
/** In the order they were added. */
export const attachedImages: ReadonlySignal<readonly ListedImage[]> = listed;

let attaching: Promise<unknown> = Promise.resolve();

/**
 * Attaches files one after another, also those of an earlier paste or drop that is still at work: each is
 * held against the limits with all before it in the list.
 */
export function attachImages(files: readonly File[]): Promise<void> {
  const run = attaching.then(async () => {
    let added = 0;
    for (const file of files) if (await addAiAttachedImageFromFile(file)) added++;
    if (added > 0) showStatus(added === 1 ? 'Image added to context' : `${added} images added to context`);
  });
  attaching = run.catch(() => {});
  return run;
}

/** Says in the status line why a file is refused. */
async function addAiAttachedImageFromFile(file: File): Promise<boolean> {
  const refuse = (why: string) => {
    showStatus(why);
    return false;
  };
  if (!isAllowedInputMime(file.type)) return refuse('Only PNG, JPEG, GIF, and WebP images are supported');
  if (file.size > MAX_BYTES) return refuse('Image is too large (max 2 MB)');
  if (listed.peek().length >= MAX_ATTACHED) return refuse(`You can attach up to ${MAX_ATTACHED} images`);
  const image = await sanitizeFile(file).catch(() => undefined);
  if (!image) {
    return refuse('Image failed security check — use a valid PNG, JPEG, GIF, or WebP under 2 MB');
  }
  const dataUrl = await readAsDataUrl(image).catch(() => undefined);
  if (!dataUrl) return refuse('Could not read image file');
  const parts = dataUrlToParts(dataUrl, image.name);
  if (!parts) return refuse('Could not attach image');
  const total = [...listed.peek(), parts].reduce((sum, { data_base64 }) => sum + base64Size(data_base64), 0);
  if (total > MAX_BYTES) {
    return refuse('Attached images exceed 2 MB total — remove an image or use a smaller file');
  }
  const id = `img_${Date.now()}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
  listed.value = [...listed.peek(), { ...parts, id, previewUrl: URL.createObjectURL(image) }];
  return true;
}

function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

export function removeAiAttachedImage(id: string): void {
  for (const image of listed.peek()) if (image.id === id) URL.revokeObjectURL(image.previewUrl);
  listed.value = listed.peek().filter((image) => image.id !== id);
}

export function clearAiAttachedImages(): void {
  for (const { id } of listed.peek()) removeAiAttachedImage(id);
}

/** The images as a request carries them; they stay listed. */
export const collectAiAttachedImagesForContext = (): AttachedImage[] =>
  listed.peek().filter(isValidAiAttachedImagePayload).map(toAttachedImage);

/** The images as a request carries them, and off the list: they leave with the prompt. */
export function takeImages(): AttachedImage[] {
  const images = collectAiAttachedImagesForContext();
  clearAiAttachedImages();
  return images;
}
