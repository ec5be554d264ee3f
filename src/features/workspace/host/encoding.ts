/**
 * How texts stand in files: in UTF-8, in UTF-16, as programs of Windows export them, or in the letters that older
 * programs of the person's country write, of one byte or two. A file is saved in the same letters: the programs that it is for may
 * know no others.
 */

export const WESTERN = 'windows-1252';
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
  // Those of Unix and of Windows: what the latter writes is hardly ever sound in the former.
  'euc-jp shift_jis': 'ja',
  'euc-kr': 'ko',
};

const { locale } = Intl.DateTimeFormat().resolvedOptions();
const encodingsFor = (language: string) =>
  Object.entries(ENCODINGS).find(([, all]) => all.split(' ').includes(language))?.[0];
const encodings = (encodingsFor(locale) ?? encodingsFor(locale.split('-')[0]!) ?? WESTERN).split(' ');
/** The one of Windows. */
export const localEncoding = encodings.at(-1)!;

/** Old texts have no others than these among the signs that control a device. */
const NO_TEXT = /[^\t-\r\x1a\x1b -\uffff]/g;
/** So many of the others a crash or a full disk may leave in a log: one among so many letters. */
const BROKEN = 1_000;
/** Where a file that is no text shows it, in bytes. */
const BEGINNING = 8_000;

const UTF_8 = 'utf-8';

export interface Decoded {
  /** A byte order mark included. */
  readonly text: string;
  readonly encoding: string;
}

/** Undefined for what is no text. `isCut`: the bytes may end within a character. */
export function decodeBytes(bytes: Uint8Array, { isCut = false } = {}): Decoded | undefined {
  const encoding = wideLetters(bytes) ?? UTF_8;
  try {
    const decoder = new TextDecoder(encoding, { fatal: true, ignoreBOM: true });
    return { text: decoder.decode(bytes, { stream: isCut }), encoding };
  } catch {
    return encoding === UTF_8 ? decodeLocal(bytes, isCut) : undefined;
  }
}

export const decodeText = (bytes: Uint8Array, how?: { isCut?: boolean }): string | undefined =>
  decodeBytes(bytes, how)?.text;

/** The mark of UTF-16, which some programs leave out: then letters of this kind begin the text, each beside a zero. */
const LOW_FIRST = /^(?:\xff\xfe|(?:[\t-\r -~]\0){8})/;
const HIGH_FIRST = /^(?:\xfe\xff|(?:\0[\t-\r -~]){8})/;

/** Which UTF-16 a text is in; undefined for others. */
export function wideLetters(bytes: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  const start = String.fromCharCode(...bytes.subarray(0, 16));
  if (LOW_FIRST.test(start)) return 'utf-16le';
  return HIGH_FIRST.test(start) ? 'utf-16be' : undefined;
}

function decodeLocal(bytes: Uint8Array, isCut: boolean): Decoded | undefined {
  for (const encoding of startsBinary(bytes) ? [] : encodings) {
    const text = readAs(encoding, bytes, isCut);
    if (!text.includes('\ufffd') && isMostlyText(text)) return { text, encoding };
  }
  return undefined;
}

export const startsBinary = (bytes: Uint8Array): boolean => bytes.subarray(0, BEGINNING).includes(0);

function isMostlyText(text: string): boolean {
  let room = text.length / BROKEN;
  for (const _ of text.matchAll(NO_TEXT)) if (--room < 0) return false;
  return true;
}

/** As a stream: all at once, Node.js 20 reads a "€" of Windows as a sign without a shape. */
function readAs(encoding: string, bytes: Uint8Array, isCut = false): string {
  const decoder = new TextDecoder(encoding);
  const text = decoder.decode(bytes, { stream: true });
  return isCut ? text : text + decoder.decode();
}

/** Whether it is one of older programs. */
export const isOlder = (encoding: string): boolean => encodings.includes(encoding);

/** A text as bytes; undefined where the encoding lacks one of its letters. */
export function encodeAs(encoding: string, text: string): Buffer | undefined {
  if (encoding === UTF_8) return Buffer.from(text);
  if (!isOlder(encoding)) {
    // Without its mark nobody could read it.
    const bytes = Buffer.from(text.startsWith('\ufeff') ? text : `\ufeff${text}`, 'utf16le');
    return encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  const codes = codesOf(encoding);
  const bytes = Buffer.allocUnsafe(2 * text.length);
  let end = 0;
  for (let at = 0; at < text.length; at++) {
    const code = codes[text.charCodeAt(at)]!;
    if (code < 0) return undefined;
    if (code > 255) bytes[end++] = code >> 8;
    bytes[end++] = code;
  }
  return bytes.subarray(0, end);
}

const known = new Map<string, Int32Array>();

/** What input methods write where Windows has another sign of the same look. */
const TWINS = { '〜': '～', '−': '－', '—': '―', '‖': '∥' };

/** The bytes of each letter as one number; -1 where it has none. */
function codesOf(encoding: string): Int32Array {
  const before = known.get(encoding);
  if (before) return before;
  const codes = new Int32Array(65_536).fill(-1);
  const add = (letter: string, code: number) => {
    const at = letter.charCodeAt(0);
    if (letter.length === 1 && letter !== '\ufffd' && codes[at]! < 0) codes[at] = code;
  };
  for (let byte = 0; byte < 256; byte++) add(readAs(encoding, Uint8Array.of(byte)), byte);
  if (!encoding.startsWith('windows')) {
    // Some letters stand twice in the table of Windows, and it writes none of these two rows.
    const isLast = (first: number) => Number(first === 0xed || first === 0xee);
    const firsts = Array.from({ length: 126 }, (_, at) => at + 0x81).sort((a, b) => isLast(a) - isLast(b));
    const pairs = firsts.flatMap((first) => Array.from({ length: 191 }, (_, at) => [first, at + 0x40]));
    const lines = readAs(encoding, Uint8Array.from(pairs.flatMap((pair) => [...pair, 10]))).split('\n');
    for (const [at, [first, second]] of pairs.entries()) add(lines[at]!, first! * 256 + second!);
  }
  for (const [typed, letter] of Object.entries(TWINS)) add(typed, codes[letter.charCodeAt(0)]!);
  known.set(encoding, codes);
  return codes;
}
