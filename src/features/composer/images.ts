/** Which images may be attached to a prompt, and the form in which they travel. */

const MAX_DIMENSION = 1024; // pixels on the longest side
/** For an attached image, and for all of them together. */
export const MAX_BYTES = 2 * 1024 * 1024;
export const MAX_ATTACHED = 4;
export const FALLBACK_OUTPUT_MIME = 'image/png';

const MIN_BYTES = 32;
const MIN_BASE64_LENGTH = 64;
const MAX_NAME_LENGTH = 120;

/** An attached image as a request carries it: plain base64, without white space or a data URL's prefix. */
export interface AttachedImage {
  mime_type: string;
  data_base64: string;
  name: string;
}

/** How a file of each accepted type begins, its bytes read as characters. */
const SIGNATURES = new Map([
  ['image/png', /^\x89PNG/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]);

export const ALLOWED_MIME_TYPES: readonly string[] = [...SIGNATURES.keys()];

function normalizeMime(type: unknown): string {
  const mime = typeof type === 'string' ? type.trim().toLowerCase() : '';
  return mime === 'image/jpg' ? 'image/jpeg' : mime;
}

export const isAllowedInputMime = (type: unknown): boolean =>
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

const withoutSpace = (data: unknown): string => (typeof data === 'string' ? data.replace(/\s+/g, '') : '');

const nameOf = (name: unknown): string =>
  (typeof name === 'string' ? name.slice(0, MAX_NAME_LENGTH) : '') || 'image';

/** Reads a data URL; null unless it holds an accepted image within the size limit. */
export function dataUrlToParts(dataUrl: unknown, name?: string): AttachedImage | null {
  if (typeof dataUrl !== 'string') return null;
  const url = dataUrl.trim();
  const comma = url.indexOf(',');
  const type = /^data:([^;,]+);base64$/i.exec(url.slice(0, Math.max(comma, 0)))?.[1];
  const data = withoutSpace(url.slice(comma + 1));
  if (!isAllowedInputMime(type) || !data || base64Size(data) > MAX_BYTES) return null;
  return { mime_type: normalizeMime(type), data_base64: data, name: name?.trim() || 'image' };
}

/** The data URL that shows an image; empty when there is nothing to show. */
export function aiAttachedImageDataUrl(image: Pick<AttachedImage, 'mime_type' | 'data_base64'>): string {
  const mime = normalizeMime(image.mime_type);
  const data = withoutSpace(image.data_base64);
  return mime && data.length >= MIN_BASE64_LENGTH ? `data:${mime};base64,${data}` : '';
}

/** Whether the leading bytes of a file, at least twelve, are those of its type. */
function aiAttachedImageMagicMatches(type: string, bytes: Uint8Array): boolean {
  if (bytes.length < 12) return false;
  return SIGNATURES.get(normalizeMime(type))?.test(String.fromCharCode(...bytes.subarray(0, 12))) ?? false;
}

/** Whether an image is whole enough to be sent: type, size and signature fit. */
export function isValidAiAttachedImagePayload(image: unknown): image is AttachedImage {
  if (typeof image !== 'object' || image === null) return false;
  const { mime_type, data_base64 } = image as Partial<AttachedImage>;
  const data = withoutSpace(data_base64);
  const size = base64Size(data);
  if (!isAllowedInputMime(mime_type) || data.length < MIN_BASE64_LENGTH) return false;
  if (size < MIN_BYTES || size > MAX_BYTES) return false;
  const head = decodeBase64(data.slice(0, 256));
  return head !== null && aiAttachedImageMagicMatches(normalizeMime(mime_type), head);
}

const BASE64 = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

/** By hand, because these rules run where neither the browser's nor the host's decoder is known. */
function decodeBase64(data: string): Uint8Array | null {
  const digits = data.replace(/={1,2}$/, '');
  if (digits.length % 4 === 1 || /[^A-Za-z0-9+/]/.test(digits)) return null;
  const bytes = new Uint8Array(base64Size(digits));
  let bits = 0;
  let held = 0;
  let at = 0;
  for (const digit of digits) {
    held = ((held << 6) | BASE64.indexOf(digit)) & 0xffff;
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      bytes[at++] = held >> bits;
    }
  }
  return bytes;
}

/** Brings an image to the form that is sent; the caller has tested it or needs only its type and size. */
export const toAttachedImage = (image: AttachedImage): AttachedImage => ({
  mime_type: normalizeMime(image.mime_type),
  data_base64: withoutSpace(image.data_base64),
  name: nameOf(image.name),
});
