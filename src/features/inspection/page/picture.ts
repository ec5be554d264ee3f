/** Makes pictures fit for a request: small enough, and upright whatever way the camera was held. */
import { base64Of, readAsDataUrl } from '../../../ui/data-url.ts';
import type { SentFrame } from '../channels.ts';
import { MAX_FRAME_LENGTH } from '../limits.ts';

/** One picture of those that are looked at together. */
export interface RoboticsErFrame extends SentFrame {
  readonly name: string;
  readonly dataUrl: string;
  /** In px. */
  readonly width: number;
  readonly height: number;
}

type Size = Pick<RoboticsErFrame, 'width' | 'height'>;

/**
 * A file, drawn anew: upright, and without what cameras note in it, like the place and a preview of what was cut off. Fails
 * for what shows no picture.
 */
export async function readPicture(file: File): Promise<RoboticsErFrame> {
  const picture = await createImageBitmap(file);
  try {
    return await drawPicture(picture, picture, file.name || 'frame');
  } finally {
    picture.close();
  }
}

/** Pictures of phones have more points than a model looks at: the longest side, to begin with. */
const LONGEST_SIDE = 3072;

/** A JPEG of what a file, or the camera, shows. */
export async function drawPicture(
  source: CanvasImageSource,
  size: Size,
  name: string,
  quality = 0.92,
): Promise<RoboticsErFrame> {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  for (let scale = Math.min(1, LONGEST_SIDE / Math.max(size.width, size.height)); ; scale *= 0.8) {
    canvas.width = Math.max(1, Math.round(size.width * scale));
    canvas.height = Math.max(1, Math.round(size.height * scale));
    context.imageSmoothingQuality = 'high';
    // What is see-through would turn black.
    context.fillStyle = 'white';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(source, 0, 0, canvas.width, canvas.height);
    const drawn = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality));
    if (!drawn) throw new Error('The picture could not be drawn.');
    const dataUrl = await readAsDataUrl(drawn);
    const image_base64 = base64Of(dataUrl);
    if (image_base64.length > MAX_FRAME_LENGTH) continue;
    const { width, height } = canvas;
    return { name, dataUrl, image_base64, image_mime_type: drawn.type, width, height };
  }
}
