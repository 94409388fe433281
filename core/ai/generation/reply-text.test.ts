import { expect, test } from "vitest";
import { readPart } from "./reply-text.ts";

test.each([
  ["a speech in straight marks", '"走吧。"', '"去哪？"', '"走吧。"\n\n"去哪？"'],
  ["the mark that opens one", '他说："', "走吧。", '他说："走吧。'],
  ["half a sentence", "他翻过了", "墙。", "他翻过了墙。"],
])("a text that was cut off behind %s goes on where it should", (_, before, part, whole) => {
  expect(before + readPart(`\n\n${part}`, false, before)).toBe(whole);
});
