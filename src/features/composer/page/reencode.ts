/** Draws an image anew, so that nothing of its file is kept but the picture, small enough to be sent. */
import { FALLBACK_OUTPUT_MIME, isAllowedInputMime, MAX_BYTES, pngName, sizeToKeep } from '../images.ts';

/** Why an image cannot be taken. */
type ImageFault = 'mime' | 'size' | 'decode' | 'dimensions' | 'canvas' | 'encode';

const fail = (fault: ImageFault): never => {
  throw new Error(fault);
};

/** The image as a PNG file; fails with an `ImageFault` as its message. */
export async function sanitizeFile(file: File): Promise<File> {
  if (!isAllowedInputMime(file.type || FALLBACK_OUTPUT_MIME)) fail('mime');
  const address = URL.createObjectURL(file);
  try {
    const image = new Image();
    image.src = address;
    await image.decode().catch(() => fail('decode'));
    if (!image.naturalWidth || !image.naturalHeight) fail('dimensions');
    const canvas = document.createElement('canvas');
    Object.assign(canvas, sizeToKeep(image.naturalWidth, image.naturalHeight));
    const context = canvas.getContext('2d') ?? fail('canvas');
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    const drawn = await new Promise<Blob | null>((done) => canvas.toBlob(done, FALLBACK_OUTPUT_MIME));
    if (!drawn) return fail('encode');
    if (drawn.size > MAX_BYTES) fail('size');
    return new File([drawn], pngName(file.name), { type: FALLBACK_OUTPUT_MIME });
  } finally {
    URL.revokeObjectURL(address);
  }
}
