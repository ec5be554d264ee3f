const createDecoder = () => new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
const utf8 = createDecoder();

/** The text, a byte order mark included; undefined when the bytes are not UTF-8. `isCut`: they may end within a character. */
export function decodeUtf8(bytes: Uint8Array, { isCut = false } = {}): string | undefined {
  try {
    return isCut ? createDecoder().decode(bytes, { stream: true }) : utf8.decode(bytes);
  } catch {
    return undefined;
  }
}
