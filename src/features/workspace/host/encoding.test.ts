/*
 * Checks that texts in older encodings and in UTF-16 are decoded properly and encoded to the bytes
 * they came from. The module under test picks its local encodings once, while it loads, so each
 * test loads it afresh under a pretended locale.
 */
import { expect, test, vi } from 'vitest';

/** As on a system that speaks a language. */
async function openIn(locale: string) {
  const format = { resolvedOptions: () => ({ locale }) } as Intl.DateTimeFormat;
  const formats = vi.spyOn(Intl, 'DateTimeFormat').mockReturnValue(format);
  // Otherwise the import would return the copy that an earlier test loaded for its own locale.
  vi.resetModules();
  const encodings = await import('./encoding.ts');
  formats.mockRestore();
  return encodings;
}

/** "温度は①", a wave dash, letters of half the width and names with a letter that stands twice in the table of Windows. */
const WINDOWS = Buffer.from('89b7937882cd87408160b6b0d920fbfc0d0a5c7e', 'hex');
/** "# 温度 磁化", as Unix has it. */
const UNIX = Buffer.from('2320b2b9c5d920bca7b2bd0a', 'hex');

// For Japanese euc-jp is tried first, so WINDOWS has to fail there before shift_jis gets its turn.
test.each([
  ['ja-JP', WINDOWS, 'shift_jis', '温度は①～ｶｰﾙ 髙\r\n\\~'],
  ['ja-JP', UNIX, 'euc-jp', '# 温度 磁化\n'],
  ['zh-CN', Buffer.from('c4e3bac3a3ac80', 'hex'), 'gb18030', '你好，€'],
  ['zh-TW', Buffer.from('a741a66ea141', 'hex'), 'big5', '你好，'],
  ['ko-KR', Buffer.from('c7d1b1db2e', 'hex'), 'euc-kr', '한글.'],
  ['de-DE', Buffer.from('80df', 'hex'), 'windows-1252', '€ß'],
])('an old text of %s is read and written as it was', async (locale, bytes, encoding, text) => {
  const { decodeBytes, encodeAs } = await openIn(locale);
  expect(decodeBytes(bytes)).toEqual({ text, encoding });
  expect(encodeAs(encoding, text)?.toString('hex')).toBe(bytes.toString('hex'));
});

test('what cannot be kept in them is no text, or has no bytes; a sign of the same look has', async () => {
  const { decodeText, encodeAs } = await openIn('ja-JP');
  // One whole letter of two bytes and the first half of the next, which `isCut` leaves out of the
  // text.
  const cut = WINDOWS.subarray(0, 3);
  expect(decodeText(cut)).toBeUndefined();
  expect(decodeText(cut, { isCut: true })).toBe('温');
  expect(encodeAs('shift_jis', 'é')).toBeUndefined();
  expect(encodeAs('shift_jis', '1〜2')).toEqual(encodeAs('shift_jis', '1～2'));
});

test.each(['utf-16le', 'utf-16be'])(
  '%s is read without its mark, too, and written with it',
  async (encoding) => {
    const { decodeBytes, encodeAs } = await openIn('de-DE');
    const marked = encodeAs(encoding, 'Pump 2: 31 °C\r\n')!;
    // Without the two bytes of the mark, the eight plain characters "Pump 2: " give the byte order
    // away.
    expect(decodeBytes(marked.subarray(2))).toEqual({ text: 'Pump 2: 31 °C\r\n', encoding });
    expect(decodeBytes(marked)).toEqual({ text: '\ufeffPump 2: 31 °C\r\n', encoding });
  },
);
