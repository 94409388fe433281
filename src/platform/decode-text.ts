/**
 * Chinese texts from elsewhere are UTF-8 or, from older Windows programs, GBK. What these programs call "Unicode" is
 * UTF-16, which begins with a byte-order mark. The mark is dropped.
 */
export function decodeTextBytes(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  return decodeUtf8(bytes) ?? decodeDamagedUtf8(bytes) ?? new TextDecoder("gbk").decode(bytes);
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

/**
 * One damaged byte makes no other encoding of a text. GBK read as UTF-8 consists of broken characters, and the few that
 * come of it by chance are mostly below U+0800.
 */
function decodeDamagedUtf8(bytes: Uint8Array): string | undefined {
  const text = new TextDecoder().decode(bytes);
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf) return text;
  let broken = 0;
  let whole = 0;
  for (const character of text) {
    if (character === "\ufffd") broken++;
    else if (character >= "\u0800") whole++;
  }
  return whole > broken ? text : undefined;
}
