/**
 * How texts stand in files: in UTF-8, or in the letters that older programs of the person's country write, one byte each.
 * Such a file is saved in the same letters: the programs that it is for know no others.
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

const createDecoder = () => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const utf8 = createDecoder();

/** The text, a byte order mark included; undefined for what is none. `isCut`: the bytes may end within a character. */
export function decodeText(bytes: Uint8Array, { isCut = false } = {}): string | undefined {
  return decodeUtf8(bytes, isCut) ?? decodeLocal(bytes);
}

function decodeUtf8(bytes: Uint8Array, isCut = false): string | undefined {
  try {
    return isCut ? createDecoder().decode(bytes, { stream: true }) : utf8.decode(bytes);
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
