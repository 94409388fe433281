/** Chinese texts from elsewhere are UTF-8 or, from older Windows programs, GBK. A leading byte-order mark is dropped. */
export function decodeTextBytes(bytes: Uint8Array): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("gbk").decode(bytes);
  }
}
