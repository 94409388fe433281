import { expect, test } from "vitest";
import {
  findMentionedNames,
  personNameForms,
  sameCharacterName,
  splitCastName,
  splitNameParts,
} from "./person-names.ts";

test("brackets of either width hold aliases or mark a form of the person", () => {
  expect(splitNameParts("林青（阿青)（前世）")).toEqual({
    base: "林青",
    aliases: ["阿青"],
    hasParens: true,
    qualified: true,
  });
  expect(splitCastName("（前世）")).toEqual({ base: "（前世）", aliases: ["前世"] });
});

test.each([
  ["艾伦•维克", "艾伦·维克", true],
  ["诸葛青", "葛青", true],
  ["维克", "艾伦・维克", true],
  ["艾伦", "艾伦·维克", true],
  ["艾伦·维克", "小艾伦·维克", false],
  ["林青（阿青）", "阿青", true],
  ["诺顿（龙王）", "芬里厄（龙王）", false],
  ["林青（前世）", "林青", false],
  ["林青（第二分身）", "林青", false],
  ["林青（阿青）", "青", false],
  ["青", "林青", false],
  ["林青", "苏青", false],
])("%s and %s are one person: %s", (a, b, same) => {
  expect([sameCharacterName(a, b), sameCharacterName(b, a)]).toEqual([same, same]);
});

test("a text mentions a person by his given name, but not by one character", () => {
  expect(personNameForms("欧阳青（阿青）")).toEqual(["欧阳青（阿青）", "欧阳青", "阿青", "阳青"]);
  expect(findMentionedNames(["欧阳青", "青", "苏瑶"], "阳青推门。青天。")).toEqual(["欧阳青"]);
  expect(findMentionedNames(["艾伦·维克", "罗·维克"], "艾伦推门。罗列。")).toEqual(["艾伦·维克"]);
  expect(findMentionedNames(["欧阳青"], " ")).toEqual([]);
});
