/** The images that go with the next prompt. */
import { computed, signal } from '@preact/signals';
import { type AttachedImage, isValidAiAttachedImagePayload, toAttachedImage } from '../images.ts';

export interface ListedImage extends AttachedImage {
  readonly id: string;
  /** Address of the image within this page, for as long as it is listed. */
  readonly previewUrl: string;
}

const listed = signal<readonly ListedImage[]>([]);
/** In the order they were added. */
export const attachedImages = computed(() => listed.value);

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
