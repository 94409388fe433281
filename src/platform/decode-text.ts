/**
 * Chinese texts from elsewhere are UTF-8 or, from older Windows programs, GBK. What these programs call "Unicode" is
 * UTF-16, which begins with a byte-order mark. The mark is dropped.
 */
export function decodeTextBytes(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  return decodeUtf8(bytes) ?? new TextDecoder("gbk").decode(bytes);
}

const strictUtf8 = new TextDecoder("utf-8", { fatal: true });

/** Undefined for bytes that are no UTF-8. */
export function decodeUtf8(bytes: Uint8Array): string | undefined {
  try {
    return strictUtf8.decode(bytes);
  } catch {
    return undefined;
  }
}
