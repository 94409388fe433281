/*
 * Feeds raw bytes to decodeTextBytes: first one character in five encodings, then damaged or very
 * short texts.
 */
import { expect, test } from "vitest";
import { decodeTextBytes } from "./decode-text.ts";

test.each([
  ["UTF-8", [0xe9, 0x9b, 0xa8]],
  ["UTF-8 with its mark", [0xef, 0xbb, 0xbf, 0xe9, 0x9b, 0xa8]],
  ["GBK", [0xd3, 0xea]],
  ["UTF-16", [0xff, 0xfe, 0xe8, 0x96]],
  ["UTF-16 the other way round", [0xfe, 0xff, 0x96, 0xe8]],
])("a text saved as %s is read", (_, bytes) => expect(decodeTextBytes(Uint8Array.from(bytes))).toBe("雨"));

const utf8 = (text: string) => [...new TextEncoder().encode(text)];

// In the third row only the mark speaks for UTF-8. In the last, D2 BB happens to be valid UTF-8,
// but for U+04BB, below U+0800, so no whole character outweighs the broken ones.
test.each([
  ["a stray byte", [...utf8("第一章 夜雨\n雨"), 0xff, ...utf8("下了一夜。")], "第一章 夜雨\n雨\ufffd下了一夜。"],
  ["an end that is cut off", utf8("雨下了一夜。").slice(0, -1), "雨下了一夜\ufffd"],
  ["a mark and little else", [0xef, 0xbb, 0xbf, 0xff, 0x41], "\ufffdA"],
  ["a short text in GBK", [0xb5, 0xda, 0xd2, 0xbb, 0xd5, 0xc2], "第一章"],
])("one wrong byte doesn't make another encoding of a text: %s", (_, bytes, text) =>
  expect(decodeTextBytes(Uint8Array.from(bytes))).toBe(text),
);
