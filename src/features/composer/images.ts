/** Which images may be attached to a prompt, and the form in which they travel. */

const MAX_DIMENSION = 1024; // pixels on the longest side
/** For an attached image, and for all of them together. */
export const MAX_BYTES = 2 * 1024 * 1024;
export const MAX_ATTACHED = 4;
export const FALLBACK_OUTPUT_MIME = 'image/png';

const MAX_NAME_LENGTH = 120;

/** An attached image as a request carries it: plain base64, without white space or a data URL's prefix. */
export interface AttachedImage {
  mime_type: string;
  data_base64: string;
  name: string;
}

/** How the base64 text of each accepted type begins. */
const SIGNATURES: Readonly<Record<string, RegExp>> = {
  'image/png': /^iVBORw/,
  'image/jpeg': /^\/9j\//,
  'image/gif': /^R0lGOD(?:dh|lh)/,
  'image/webp': /^UklGR.{6}XRUJQ/,
};

export const ALLOWED_MIME_TYPES: readonly string[] = Object.keys(SIGNATURES);

const normalizeMime = (type = ''): string => type.toLowerCase().replace(/^image\/jpg$/, 'image/jpeg');

export const isAllowedInputMime = (type?: string): boolean =>
  ALLOWED_MIME_TYPES.includes(normalizeMime(type));

/** The size of the bytes that a base64 text without white space stands for, good to two bytes. */
export const base64Size = (data: string): number => Math.floor((data.length * 3) / 4);

/** The size at which an image is kept: shrunk to the limit, never enlarged. */
export function sizeToKeep(width: number, height: number): { width: number; height: number } {
  const scale = Math.min(1, MAX_DIMENSION / Math.max(width, height));
  const scaled = (side: number) => Math.max(1, Math.round(side * scale));
  return { width: scaled(width), height: scaled(height) };
}

/** The name of an image once it is kept as PNG. */
export function pngName(name: string): string {
  const plain = (name || 'image').replace(/[^A-Za-z0-9_.-]+/g, '_').replace(/\.[^.]*$/, '');
  return `${plain || 'image'}.png`;
}

/** Reads a data URL; null unless it holds an accepted image within the size limit. */
export function dataUrlToParts(dataUrl: string, name = ''): AttachedImage | null {
  const [, type, data = ''] = /^data:([^;,]+);base64,(.+)$/is.exec(dataUrl) ?? [];
  if (!isAllowedInputMime(type) || base64Size(data) > MAX_BYTES) return null;
  const shown = name.trim().slice(0, MAX_NAME_LENGTH) || 'image';
  return { mime_type: normalizeMime(type), data_base64: data, name: shown };
}

/** The data URL that shows an image. */
export const aiAttachedImageDataUrl = ({
  mime_type,
  data_base64,
}: Pick<AttachedImage, 'mime_type' | 'data_base64'>): string => `data:${mime_type};base64,${data_base64}`;

const aiAttachedImageMagicMatches = ({ mime_type, data_base64 }: AttachedImage): boolean =>
  SIGNATURES[normalizeMime(mime_type)]?.test(data_base64) ?? false;

const MIN_BASE64_LENGTH = 64;

/** Whether an image is whole enough to be sent. */
export const isValidAiAttachedImagePayload = (image: AttachedImage): boolean =>
  image.data_base64.length >= MIN_BASE64_LENGTH &&
  base64Size(image.data_base64) <= MAX_BYTES &&
  aiAttachedImageMagicMatches(image);
