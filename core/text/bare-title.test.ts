/*
 * Checks that 《》 go only where one pair encloses the whole title.
 */
import { expect, test } from "vitest";
import { bareTitle } from "./bare-title.ts";

test.each([
  [" 《 长夜 》 ", "长夜"],
  ["《我在《西游》当差》", "我在《西游》当差"],
  ["《甲》与《乙》", "《甲》与《乙》"],
  ["《长夜》番外", "《长夜》番外"],
])("the title in %j", (text, title) => expect(bareTitle(text)).toBe(title));
