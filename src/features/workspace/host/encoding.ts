/**
 * How texts stand in files: in UTF-8, in UTF-16 with its mark, as programs of Windows export them, or in the letters that older
 * programs of the person's country write, one byte each. A file is saved in the same letters: the programs that it is for may know
 * no others.
 */

const WESTERN = 'windows-1252';
/** What older programs write where the system speaks one of these languages. */
const ENCODINGS = {
  'windows-1250': 'bs cs hr hu pl ro sk sl sq',
  'windows-1251': 'be bg kk mk ru sr uk',
  'windows-1253': 'el',
  'windows-1254': 'az tr',
  'windows-1255': 'he',
  'windows-1256': 'ar fa ur',
  'windows-1257': 'et lt lv',
  'windows-874': 'th',
  big5: 'zh-HK zh-TW',
  gb18030: 'zh',
  shift_jis: 'ja',
  'euc-kr': 'ko',
};

const { locale } = Intl.DateTimeFormat().resolvedOptions();
const encodingOf = (language: string) =>
  Object.entries(ENCODINGS).find(([, all]) => all.split(' ').includes(language))?.[0];
export const localEncoding = encodingOf(locale) ?? encodingOf(locale.split('-')[0]!) ?? WESTERN;
export const isWestern = localEncoding === WESTERN;

/** The letter of each byte; where a letter may take more of them, no such file is read. */
const letters = readLocal(Uint8Array.from({ length: 256 }, (_, byte) => byte));
const bytesOf =
  letters.length === 256 ? new Map([...letters].map((letter, byte) => [letter, byte])) : undefined;
bytesOf?.delete('\ufffd');

/** Old texts have no others than these among the signs that control a device. */
const NO_TEXT = /[^\t-\r\x1a\x1b -\uffff]/;

type Wide = 'utf-16le' | 'utf-16be';
const createDecoder = (letters: Wide | 'utf-8' = 'utf-8') =>
  new TextDecoder(letters, { fatal: true, ignoreBOM: true });
const utf8 = createDecoder();

/** The text, a byte order mark included; undefined for what is none. `isCut`: the bytes may end within a character. */
export function decodeText(bytes: Uint8Array, { isCut = false } = {}): string | undefined {
  const wide = wideLetters(bytes);
  if (wide) return decodeWith(createDecoder(wide), bytes, isCut);
  return decodeUtf8(bytes, isCut) ?? decodeLocal(bytes);
}

/** Which UTF-16 a text is in, as its mark says; undefined for others. */
export function wideLetters(bytes: Uint8Array): Wide | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  return bytes[0] === 0xfe && bytes[1] === 0xff ? 'utf-16be' : undefined;
}

const decodeUtf8 = (bytes: Uint8Array, isCut = false) =>
  decodeWith(isCut ? createDecoder() : utf8, bytes, isCut);

function decodeWith(decoder: typeof utf8, bytes: Uint8Array, isCut: boolean): string | undefined {
  try {
    return decoder.decode(bytes, { stream: isCut });
  } catch {
    return undefined;
  }
}

function decodeLocal(bytes: Uint8Array): string | undefined {
  if (!bytesOf || bytes.includes(0)) return undefined;
  const text = readLocal(bytes);
  return NO_TEXT.test(text) || text.includes('\ufffd') ? undefined : text;
}

/** As a stream: all at once, Node.js 20 reads a "€" of Windows as a sign without a shape. */
function readLocal(bytes: Uint8Array): string {
  return new TextDecoder(localEncoding).decode(bytes, { stream: true });
}

/** Whether a file is text in the letters of older programs. */
export const isLocal = (bytes: Uint8Array): boolean =>
  decodeUtf8(bytes) === undefined && decodeLocal(bytes) !== undefined;

/** A text in the letters of older programs; undefined where they lack one of its own. */
export function encodeLocal(text: string): Buffer | undefined {
  const bytes = Buffer.allocUnsafe(text.length);
  for (let at = 0; at < text.length; at++) {
    const byte = bytesOf?.get(text[at]!);
    if (byte === undefined) return undefined;
    bytes[at] = byte;
  }
  return bytes;
}

/** A text in UTF-16. Without its mark nobody could read it. */
export function encodeWide(text: string, letters: Wide): Buffer {
  const bytes = Buffer.from(text.startsWith('\ufeff') ? text : `\ufeff${text}`, 'utf16le');
  return letters === 'utf-16le' ? bytes : bytes.swap16();
}
