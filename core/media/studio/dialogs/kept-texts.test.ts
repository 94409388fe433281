import { expect, test } from "vitest";
import { keepText, recallText } from "./kept-texts.ts";

test.each([
  ["an empty dialog gets its text back", "", "改短些", "", "改短些"],
  ["so does one that begins as it did", "追读：高", "追读：高｜好评：关系", "追读：高", "追读：高｜好评：关系"],
  ["a note that was saved since counts more", "旧笔记", "旧笔记，新想法", "新笔记", "新笔记"],
  ["nothing typed is nothing kept", "旧笔记", "旧笔记", "", ""],
])("%s", (key, initial, typed, next, expected) => {
  keepText(key, initial, typed);
  expect(recallText(key, next)).toBe(expected);
});
