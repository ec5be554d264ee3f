/** What is typed for a device, as it goes over the line. */

/** By the name of the choice; the agent asks for one by it, too. */
export const LINE_ENDINGS: Readonly<Record<string, { readonly label: string; readonly text: string }>> = {
  none: { label: 'No line ending', text: '' },
  lf: { label: 'LF (\\n)', text: '\n' },
  crlf: { label: 'CRLF (\\r\\n)', text: '\r\n' },
  cr: { label: 'CR (\\r)', text: '\r' },
};

/**
 * The digits of the bytes that somebody means with "48 65", "4865" or "0x48, 0x65"; undefined when they are not whole
 * bytes, or words: of "SAVE" the device would hear 0xAE.
 */
export function readHex(typed: string): string | undefined {
  const digits = typed
    .replace(/0x([\da-f])(?![\da-f])/gi, '0$1')
    .replace(/0x/gi, '')
    .replace(/[^a-z\d]/gi, '')
    .toLowerCase();
  return /^(?:[\da-f]{2})+$/.test(digits) ? digits : undefined;
}

export const hexOf = (text: string): string =>
  [...text].map((sign) => sign.charCodeAt(0).toString(16).padStart(2, '0')).join('');
