import { expect, test } from "vitest";
import { decodeTextBytes } from "./decode-text.ts";

test.each([
  ["UTF-8", [0xe9, 0x9b, 0xa8]],
  ["UTF-8 with its mark", [0xef, 0xbb, 0xbf, 0xe9, 0x9b, 0xa8]],
  ["GBK", [0xd3, 0xea]],
  ["UTF-16", [0xff, 0xfe, 0xe8, 0x96]],
  ["UTF-16 the other way round", [0xfe, 0xff, 0x96, 0xe8]],
])("a text saved as %s is read", (_, bytes) => expect(decodeTextBytes(Uint8Array.from(bytes))).toBe("雨"));
