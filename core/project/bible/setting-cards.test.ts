import { expect, test } from "vitest";
import { characterCardTriggerTerms, splitDocCards, worldCardTriggerTerms } from "./setting-cards.ts";

const entities = [
  { title: "艾伦·维克", aliases: ["小艾", "维克·老"] },
  { title: "北境", aliases: ["北"] },
];

test("a card is called by every name of its character, and by the parts between the dots", () => {
  expect(characterCardTriggerTerms({ title: "小艾", section: "" }, entities)).toEqual([
    "小艾",
    "艾伦·维克",
    "艾伦",
    "维克",
    "维克·老",
  ]);
});

test("a card headed by a part in the story is called by whom it names", () => {
  const section =
    "## 主要配角\n\n- 姓名：许南乔（小许）\n- 身份：护士\n\n- 姓名：小艾\n- 与主角关系：姓名不详\n\n- 姓名：\n";
  expect(characterCardTriggerTerms({ title: "主要配角", section }, entities)).toEqual([
    "主要配角",
    "许南乔",
    "小许",
    "小艾",
    "艾伦·维克",
    "艾伦",
    "维克",
    "维克·老",
  ]);
});

test("a card of the world is called by whoever it speaks of, but never by a single character", () => {
  const { preamble, cards } = splitDocCards("# 世界观\n\n## 地理\n北境，小艾的故乡。\n##　势力\n");
  expect(preamble).toBe("# 世界观\n\n");
  expect(cards.map(({ section }) => section).join("")).toBe("## 地理\n北境，小艾的故乡。\n##　势力\n");
  expect(cards.map((card) => worldCardTriggerTerms(card, entities))).toEqual([["地理", "小艾", "北境"], ["势力"]]);
});
