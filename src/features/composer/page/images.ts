/** The images that go with the next prompt. They belong to its chat, like its text. */
import { computed, type Signal, signal } from '@preact/signals';
import { oneByOne } from '../../../in-turn.ts';
import { readAsDataUrl } from '../../../ui/data-url.ts';
import { showStatus } from '../../status/page/status.ts';
import {
  type AttachedImage,
  base64Size,
  dataUrlToParts,
  isAllowedInputMime,
  isValidAiAttachedImagePayload,
  MAX_ATTACHED,
  MAX_BYTES,
} from '../images.ts';
import { sanitizeFile } from './reencode.ts';

export type Images = Signal<readonly AttachedImage[]>;

/** Those of the chat on show. */
const shown = signal<Images>(signal([]));
/** Brings another chat's images to the prompt box. */
export const showImages = (images: Images): void => void (shown.value = images);

/** In the order they were added. */
export const attachedImages = computed(() => shown.value.value);

const inTurn = oneByOne();
let reading: Promise<void> | undefined;
/** Until those are attached that somebody has chosen. */
export const imagesBeingRead = (): Promise<void> | undefined => reading;

/** How long the status line says why an image was refused, in ms. */
const REFUSAL_HOLD = 8_000;

/**
 * Attaches files one after another, also those of an earlier paste or drop that is still at work: each is
 * held against the limits with all before it in the list.
 */
export function attachImages(files: readonly File[]): Promise<void> {
  const images = shown.peek();
  const own = inTurn(async () => {
    const refusals: string[] = [];
    for (const file of files) {
      const refusal = await addAiAttachedImageFromFile(file, images);
      if (refusal) refusals.push(refusal);
    }
    const added = files.length - refusals.length;
    const done = added > 0 && (added === 1 ? 'Image added to context' : `${added} images added to context`);
    const said = [done, refusals.at(-1)].filter(Boolean).join('. ');
    if (said) showStatus(said, refusals.length ? REFUSAL_HOLD : undefined);
    if (reading === own) reading = undefined;
  });
  reading = own;
  return own;
}

/** Gives the reason when the file is refused. */
async function addAiAttachedImageFromFile(file: File, images: Images): Promise<string | undefined> {
  if (!isAllowedInputMime(file.type)) return 'Only PNG, JPEG, GIF, and WebP images are supported';
  if (images.peek().length >= MAX_ATTACHED) return `You can attach up to ${MAX_ATTACHED} images`;
  const image = await sanitizeFile(file).catch((fault: Error) => fault);
  if (!(image instanceof File)) {
    return image.message === 'size'
      ? 'Image is too large (max 2 MB)'
      : 'Image failed security check — use a valid PNG, JPEG, GIF, or WebP under 2 MB';
  }
  const dataUrl = await readAsDataUrl(image).catch(() => undefined);
  if (!dataUrl) return 'Could not read image file';
  const parts = dataUrlToParts(dataUrl, image.name);
  if (!parts) return 'Could not attach image';
  const total = [...images.peek(), parts].reduce((sum, { data_base64 }) => sum + base64Size(data_base64), 0);
  if (total > MAX_BYTES) return 'Attached images exceed 2 MB total — remove an image or use a smaller file';
  images.value = [...images.peek(), parts];
  return undefined;
}

export function removeAiAttachedImage(image: AttachedImage): void {
  const images = shown.peek();
  images.value = images.peek().filter((other) => other !== image);
}

export const clearAiAttachedImages = (): void => void (shown.peek().value = []);

/** The images as a request carries them; they stay listed. */
export const collectAiAttachedImagesForContext = (): readonly AttachedImage[] =>
  attachedImages.peek().filter(isValidAiAttachedImagePayload);
