import { expect, test } from "vitest";
import { countWords, cutToBytes, cutToLength, cutToTail, truncateToBytes, utf8Length } from "./word-count.ts";

test("words are all characters but white space, exactly what \\s means", () => {
  const everything = Array.from({ length: 0x10000 }, (_, code) => String.fromCharCode(code)).join("");
  expect(countWords(everything)).toBe(everything.replace(/\s/g, "").length);
  expect(countWords("　　他说：“走。”\r\n")).toBe(7);
});

test("bytes are those of the encoded text", () => {
  for (const text of ["a", "é", "字", "𠮷", "a字𠮷é"])
    expect(utf8Length(text)).toBe(new TextEncoder().encode(text).length);
});

test("cuts keep whole characters", () => {
  expect([cutToLength("a𠮷b", 2), cutToLength("a𠮷b", 3), cutToLength("ab", -1)]).toEqual(["a", "a𠮷", ""]);
  expect([cutToTail("a𠮷b", 2), cutToTail("a𠮷b", 3), cutToTail("ab", 0)]).toEqual(["b", "𠮷b", ""]);
  expect([cutToBytes("a𠮷b", 4), cutToBytes("a𠮷b", 5)]).toEqual(["a", "a𠮷"]);
  expect(["一二三", "一二三四", "一二"].map((text) => truncateToBytes(text, 9))).toEqual(["一二三", "一二…", "一二"]);
});
