/** How long a text is, in words as authors count them and in bytes, and cuts that never leave half a character. */

/** The words of a Chinese text are its characters: every UTF-16 code unit that is not white space. */
export function countWords(text: string): number {
  let words = 0;
  for (let i = 0; i < text.length; i++) {
    if (!isWhiteSpaceCode(text.charCodeAt(i))) words++;
  }
  return words;
}

/** The white space of `\s` and `trim()`, by code unit: counting a whole book must not allocate. */
function isWhiteSpaceCode(code: number): boolean {
  if (code <= 0x20) return code === 0x20 || (code >= 0x09 && code <= 0x0d);
  if (code < 0xa0) return false;
  if (code > 0x3000) return code === 0xfeff;
  return (
    code === 0xa0 ||
    code === 0x1680 ||
    (code >= 0x2000 && code <= 0x200a) ||
    code === 0x2028 ||
    code === 0x2029 ||
    code === 0x202f ||
    code === 0x205f ||
    code === 0x3000
  );
}

export function utf8Length(text: string): number {
  let bytes = 0;
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i);
    if (code < 0x80) bytes += 1;
    else if (code < 0x800) bytes += 2;
    else if (isHighSurrogate(code)) {
      bytes += 4;
      i++;
    } else bytes += 3;
  }
  return bytes;
}

/** The longest beginning of whole characters within `limit` UTF-8 bytes. */
export function cutToBytes(text: string, limit: number): string {
  let bytes = 0;
  let end = 0;
  for (const character of text) {
    bytes += utf8Length(character);
    if (bytes > limit) return text.slice(0, end);
    end += character.length;
  }
  return text;
}

/** `cutToBytes` with an ellipsis, within the limit, where something was left out. */
export function truncateToBytes(text: string, limit: number): string {
  if (utf8Length(text) <= limit) return text;
  const ellipsis = "…";
  const room = limit - utf8Length(ellipsis);
  return room < 0 ? "" : cutToBytes(text, room) + ellipsis;
}

/** The first `length` code units, one less where the cut would split a surrogate pair. */
export function cutToLength(text: string, length: number): string {
  const end = Math.max(0, Math.floor(length));
  return text.slice(0, splitsPair(text, end) ? end - 1 : end);
}

/** `cutToLength` with an ellipsis behind it where something was left out. */
export function truncateWithEllipsis(text: string, length: number): string {
  return text.length > length ? `${cutToLength(text, length).trimEnd()}…` : text;
}

/** The last `length` code units, one less where the cut would split a surrogate pair. */
export function cutToTail(text: string, length: number): string {
  const start = Math.max(0, text.length - Math.max(0, Math.floor(length)));
  return text.slice(splitsPair(text, start) ? start + 1 : start);
}

function splitsPair(text: string, index: number): boolean {
  return index > 0 && isHighSurrogate(text.charCodeAt(index - 1)) && isLowSurrogate(text.charCodeAt(index));
}

function isHighSurrogate(code: number): boolean {
  return code >= 0xd800 && code <= 0xdbff;
}

function isLowSurrogate(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff;
}
