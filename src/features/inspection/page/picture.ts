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

/** A file as it is, or drawn anew where it is too large or lies on its side. Fails for what shows no picture. */
export async function readPicture(file: File): Promise<RoboticsErFrame> {
  const name = file.name || 'frame';
  const picture = await createImageBitmap(file);
  try {
    const isSmall = Math.ceil(file.size / 3) * 4 <= MAX_FRAME_LENGTH;
    if (isSmall && !(await liesOnItsSide(file))) return await frameOf(file, name, picture);
    return await drawPicture(picture, picture, name);
  } finally {
    picture.close();
  }
}

/** Pictures of phones have more points than a model looks at: the longest side, to begin with. */
const LONGEST_SIDE = 3072;

/** A JPEG of what a file, or the camera, shows. */
export async function drawPicture(
  source: CanvasImageSource,
  { width, height }: Size,
  name: string,
  quality = 0.92,
): Promise<RoboticsErFrame> {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d')!;
  for (let scale = Math.min(1, LONGEST_SIDE / Math.max(width, height)); ; scale *= 0.8) {
    canvas.width = Math.max(1, Math.round(width * scale));
    canvas.height = Math.max(1, Math.round(height * scale));
    context.imageSmoothingQuality = 'high';
    // What is see-through would turn black.
    context.fillStyle = 'white';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(source, 0, 0, canvas.width, canvas.height);
    const drawn = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality));
    if (!drawn) throw new Error('The picture could not be drawn.');
    const frame = await frameOf(drawn, name, canvas);
    if (frame.image_base64.length <= MAX_FRAME_LENGTH) return frame;
  }
}

async function frameOf(file: Blob, name: string, { width, height }: Size): Promise<RoboticsErFrame> {
  const dataUrl = await readAsDataUrl(file);
  const image_mime_type = file.type || 'image/jpeg';
  return { name, dataUrl, image_base64: base64Of(dataUrl), image_mime_type, width, height };
}

/**
 * Cameras store the picture as the sensor saw it, with a note how to turn it. Browsers heed the note, a model may not,
 * and its places would be those of another picture.
 */
async function liesOnItsSide(file: Blob): Promise<boolean> {
  const head = new TextDecoder('latin1').decode(await file.slice(0, 65_536).arrayBuffer());
  return /Exif\0\0/.test(head) && TURNED.test(head);
}

/** The entry "orientation" with any value but 1, in either order of bytes. */
const TURNED = /\x01\x12\0\x03\0{3}\x01\0[\x02-\x08]|\x12\x01\x03\0\x01\0{3}[\x02-\x08]\0/;
