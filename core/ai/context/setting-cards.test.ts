/*
 * Checks which setting cards and source-work entries a chapter's text calls up, which of them fit
 * a token budget, and what stays in the skeletons. Small Chinese documents are parsed into cards,
 * matched against sources built for each case, and compared by title and order. The later tests
 * measure the saving as whole document minus skeleton, then the budget suggested for a token
 * count. Expected orders and numbers follow from the fixtures, so an edit to a shared fixture can
 * change several tests.
 */
import { expect, test } from "vitest";
import { fandomSkeleton } from "../../project/bible/fandom-entries.ts";
import { splitDocCards } from "../../project/bible/setting-cards.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { DEFAULT_SETTINGS } from "../settings/settings-model.ts";
import {
  alwaysIncludedTitles,
  characterDocument,
  characterSkeleton,
  packCards,
  packCardsWithinBudget,
  packWorldCards,
  selectTriggeredCharacterCards,
  selectTriggeredFandomEntries,
  selectTriggeredWorldCards,
  type TriggerSources,
  worldSkeleton,
} from "./setting-cards.ts";
import {
  contextTriggerSaving,
  isWorthwhileSaving,
  reportableTriggerSaving,
  suggestContextBudget,
} from "./trigger-saving.ts";

/**
 * The overview section joins the preamble instead of becoming a card. The dotted title and the
 * one-character title are there for the name-matching cases.
 */
const CHARACTERS = `# 人物设定

## 人物总览

- 沈清：守灯人
- 陆沉：船长

## 沈清

- 身份：守灯人

## 陆沉

- 身份：船长

## 船医·白芷

- 身份：船医

## 阿

- 身份：伙计
`;
/**
 * The alias "船" is too short to count as a name. "黑潮" has no character card; the world test needs
 * it as a name inside a card's text.
 */
const ENTITIES = [
  { title: "陆沉", aliases: ["老陆", "船"] },
  { title: "黑潮", aliases: [] },
];

/**
 * Each call returns a new object, and finders are cached by object identity, so no case reuses
 * another's search.
 */
const sources = (chapterSummary: string, ...contextSources: string[]): TriggerSources => ({
  chapterSummary,
  volumeNoteText: "",
  contextSources,
});
const titles = (items: { title: string }[]) => items.map(({ title }) => title);

// In the first case "船医·白芷" stands last among the matching cards but leads, because the summary
// names it. The other two are found only in the context, "陆沉" by its alias "老陆", and keep document
// order.
test.each<[string, TriggerSources, string[]]>([
  ["what the plan names comes first", sources("白芷登船", "沈清点灯，老陆抽烟。"), ["船医·白芷", "沈清", "陆沉"]],
  ["a part of a dotted title is enough", sources("船医来了"), ["船医·白芷"]],
  ["one character is no name", sources("阿船"), []],
  ["full-width letters are other letters", sources("ＡＢ", ""), []],
  ["no name is found where two texts meet", sources("沈", "清"), []],
])("character cards: %s", (_, found, selected) => {
  expect(titles(selectTriggeredCharacterCards(characterDocument(CHARACTERS), ENTITIES, found, []))).toEqual(selected);
});

test("a card that is always there is not added again", () => {
  const document = characterDocument(CHARACTERS);
  expect(selectTriggeredCharacterCards(document, ENTITIES, sources("沈清"), [" 沈清 "])).toEqual([]);
});

test("a world card is called by whatever it speaks of", () => {
  const world = splitDocCards("## 海域\n\n黑潮每夜涨一次。\n\n## 灯塔\n\n灯火不夜。\n");
  expect(titles(selectTriggeredWorldCards(world, ENTITIES, sources("", "黑潮来了"), []))).toEqual(["海域"]);
  expect(titles(selectTriggeredWorldCards(world, ENTITIES, sources("灯塔", "黑潮来了"), []))).toEqual(["灯塔", "海域"]);
});

// "白苇荡" is named, so it goes first. "地理" no longer fits after two long cards, yet the short "禁忌"
// behind it does. The blank section, the placeholder and the always-included card are left out
// before packing.
test("of the world comes what is named, then whatever else has a text, while there is room", () => {
  const section = (title: string, text: string) => `## ${title}\n\n${text}\n`;
  const filler = "风".repeat(600);
  const world = splitDocCards(
    [
      section("时代背景", filler),
      section("力量体系", ""),
      section("主要势力", "（写下各方势力）"),
      section("地理", filler),
      section("禁忌", "夜里不能点灯。"),
      section("常驻", "一直都在。"),
      section("白苇荡", filler),
    ].join("\n"),
  );
  const trigger = { entities: [], alwaysInclude: [], maxTokens: 0, worldAlwaysInclude: ["常驻"], worldMaxTokens: 1500 };
  const text = packWorldCards(world, trigger, sources("他们进了白苇荡。"));
  expect(text.match(/^### .*$/gm)).toEqual(["### 白苇荡", "### 时代背景", "### 禁忌"]);
  expect(estimateTokens(text)).toBeLessThanOrEqual(1500);
});

test("a card too large for the room is skipped, and smaller ones after it still go in", () => {
  const cards = [
    { title: "大", section: `## 大\n${"字".repeat(100)}` },
    { title: "小", section: "## 小\n### 甲\n\n" },
  ];
  expect(titles(packCardsWithinBudget(cards, 50))).toEqual(["小"]);
  // Only the card's own heading steps down a level; the "###" inside it stays as it is.
  expect(packCards(cards, 50)).toBe("### 小\n### 甲");
});

test.each([
  ["a name finds the card that gives it", ["许南乔"], ["许南乔", "女主"]],
  ["the first card stays where nobody chosen has one", ["原作人物"], ["原作人物", "主角"]],
])("cards that always stay: %s", (_, chosen, titles) => {
  const document = characterDocument("## 主角\n- 姓名：骆平\n\n## 女主\n- 姓名：许南乔\n");
  expect(alwaysIncludedTitles(document, chosen)).toEqual(titles);
});

test("skeletons keep what names everyone and everything", () => {
  const document = characterDocument(CHARACTERS);
  // The first card is "沈清" because the overview has already been moved out of the cards.
  expect(alwaysIncludedTitles(document, [])).toEqual(["沈清"]);
  expect(characterSkeleton(document, ["沈清", "无此人"])).toBe(
    "# 人物设定\n\n## 人物总览\n\n- 沈清：守灯人\n- 陆沉：船长\n\n## 沈清\n\n- 身份：守灯人",
  );
  const world = splitDocCards("前言\n\n## 海域\n\n黑潮\n\n## 灯塔\n\n灯火");
  expect(worldSkeleton(world, ["灯塔"])).toBe("前言\n\n世界观纲要：海域 / 灯塔\n\n## 灯塔\n\n灯火");
  expect(worldSkeleton(splitDocCards("只有前言"), [])).toBe("只有前言");
});

const FANDOM = `# 原作档案

## 原作关键设定

- 灯契（守灯契）：点灯者不得离岛
- 设定：

## 原作关键事件

- 首夜：沈清第一次点灯

## 原作红线

- 不得熄灯
`;

test("of the source work only the names stay, and its entries are called like cards", () => {
  const { text, settings, events } = fandomSkeleton(FANDOM);
  expect(text).toContain("不要杜撰）\n- 灯契（守灯契）\n\n## 原作关键事件");
  expect(text).not.toContain("不得离岛");
  expect(text).toContain("- 不得熄灯");
  expect(titles(selectTriggeredFandomEntries(settings, ENTITIES, sources("守灯契"), []))).toEqual(["灯契"]);
  // "沈清" is not among the entities, so the event is found only when the name is passed as an extra
  // one.
  expect(titles(selectTriggeredFandomEntries(events, ENTITIES, sources("沈清来了"), ["沈清"]))).toEqual(["首夜"]);
  expect(selectTriggeredFandomEntries(events, ENTITIES, sources("沈清来了"), [])).toEqual([]);
});

test("the saving is told from a thousand tokens on", () => {
  const characters = (words: number) => `## 沈清\n甲\n\n## 陆沉\n${"字".repeat(words)}`;
  const saving = reportableTriggerSaving({ characters: characters(2000), world: "没有小节" });
  expect(saving?.saved).toBeGreaterThan(1990);
  expect(reportableTriggerSaving({ characters: characters(900), world: "" })).toBeUndefined();
  // An overview alone leaves no cards, so nothing counts as saved, however long it is.
  expect(reportableTriggerSaving({ characters: `## 人物总览\n${"字".repeat(2000)}`, world: "" })).toBeUndefined();

  const context = { injected: { charactersText: characters(2000), worldText: "", fandomText: "" } };
  const off = { ...DEFAULT_SETTINGS, canonTriggerInjection: false };
  expect(contextTriggerSaving(context, off, 0.5)?.saved).toBe(Math.round((saving?.saved ?? 0) / 2));
  // Choosing "陆沉" keeps the long card and drops only the tiny one, which saves far less than 1000
  // tokens.
  expect(contextTriggerSaving(context, { ...off, canonTriggerAlwaysInclude: "陆沉" })).toBeUndefined();
  expect(contextTriggerSaving(context, DEFAULT_SETTINGS)).toBeUndefined();
  expect([isWorthwhileSaving(4000, 40_000), isWorthwhileSaving(3999, 40_000), isWorthwhileSaving(1200, 8000)]).toEqual([
    true,
    false,
    true,
  ]);
});

// 41,000 × 1.25 = 51,250, rounded up to 52,000 in steps of 4000. 150,000 would need 188,000, more
// than the window, so half the window applies, rounded down to 64,000. Zero tokens still get a
// third of the window, 40,000.
test.each([
  [41_000, 131_072, 52_000],
  [150_000, 131_072, 64_000],
  [0, 131_072, 40_000],
  [41_000, undefined, 52_000],
])("for %i tokens and a window of %i the budget is %i", (tokens, window, budget) => {
  expect(suggestContextBudget(tokens, window)).toBe(budget);
});
