/*
 * Checks the state card at two levels. Some tests hand ready input to the assembler, to look at
 * placeholders and byte limits alone; others build a card from a parsed outline and a set of
 * written chapters, to see what is derived from them. Expected lines are compared in full, so
 * wording and order are part of what is fixed here.
 */
import { expect, test } from "vitest";
import { utf8Length } from "../../text/word-count.ts";
import { parseOutline } from "../outline/outline-document.ts";
import { parseForeshadowLedger } from "./foreshadow-ledger.ts";
import {
  assembleStateCard,
  buildStateCard,
  STATE_CARD_MAX_BYTES,
  type StateCard,
  type StateCardInput,
  type StateCardSlotKey,
  type StateCardSources,
} from "./state-card.ts";
import { parseVolumeSummaries } from "./volume-summaries.ts";

/**
 * Tests spread this and override the few fields they are about.
 */
const NOTHING: StateCardInput = {
  nextChapter: null,
  totalChapters: 0,
  writtenChapters: 0,
  lastWrittenChapter: 0,
  volumeTitle: "",
  constraints: [],
  foreshadow: [],
  risks: [],
};

const NO_RISKS = { consistency: 0, timeline: 0, knowledge: 0, degenerationBlocking: 0, ledgerDrift: 0 };

function slot(card: StateCard, key: StateCardSlotKey) {
  return card.slots.find((candidate) => candidate.key === key);
}

/** A book of eight chapters in two volumes. */
function book(written: number[], sources: Partial<StateCardSources> = {}): StateCard {
  // The beat line in each chapter is there to show that it stays out of the promise slot.
  const chapters = (from: number) =>
    [0, 1, 2, 3].map((i) => `### 第${from + i}章 夜${from + i}\n\n林远进城。\n- 节拍：进城`).join("\n\n");
  const outline = parseOutline(`# 书\n\n## 第一卷 风起\n\n${chapters(1)}\n\n## 第二卷 云涌\n\n${chapters(5)}`);
  return buildStateCard({
    project: { outline, foreshadow: [], volumeSummaries: [] },
    config: { canonTriggerAlwaysInclude: "", targetWordsPerChapter: 0 },
    premise: "",
    writtenIndexes: new Set(written),
    counts: NO_RISKS,
    ...sources,
  });
}

// The limit is the sum of the slots: 512 + 3072 + 6144 + 1024 + 1536 = 12288. Each slot holds one
// line here, so joining without a separator gives the same byte count.
test("a book without an outline shows what each slot waits for", () => {
  const card = assembleStateCard(NOTHING);
  expect(card).toMatchObject({ chapterIndex: 1, maxBytes: 12288, trimmed: false });
  expect(card.slots.map(({ lines }) => lines)).toEqual([
    ["还没有章节：大纲为空，或还没有生成大纲。"],
    ["（还没有长期约束）"],
    ["（没有未回收的伏笔）"],
    ["（大纲里还没有下一章）"],
    ["（本地未发现可判定的连贯性风险；不代表没有问题）"],
  ]);
  expect(card.bytes).toBe(utf8Length(card.slots.flatMap(({ lines }) => lines).join("")));
});

// One of eight chapters is 12.5%, which rounds to 13.
test("the card is for the first chapter that isn't written", () => {
  const card = book([1]);
  expect(card.chapterIndex).toBe(2);
  expect(slot(card, "position")?.lines).toEqual([
    "第2章 / 共8章 · 已写 1 章（最新第 1 章）",
    "本卷：第一卷 风起",
    "进度：13%，下一章待写",
  ]);
  expect(slot(card, "promise")?.lines).toEqual(["第2章《夜2》", "林远进城。"]);
  // A gap comes first: chapter 3 is next although chapter 5 is written already.
  expect(slot(book([1, 2, 4, 5]), "position")?.lines[0]).toBe("第3章 / 共8章 · 已写 4 章（最新第 5 章）");
});

// With no next chapter there is no current volume either, so the volume line is missing.
test("a finished book looks past its last chapter", () => {
  const card = book([1, 2, 3, 4, 5, 6, 7, 8]);
  expect(card.chapterIndex).toBe(9);
  expect(slot(card, "position")?.lines).toEqual(["全书 8 章都已写完（已写 8 章，最新第 8 章）。", "进度：100%"]);
});

test("a summary of beats alone promises nothing yet", () => {
  const nextChapter = { index: 1, title: "夜", summary: "- 节拍：进城" };
  const card = assembleStateCard({ ...NOTHING, totalChapters: 1, nextChapter });
  expect(slot(card, "promise")?.lines).toEqual(["第1章《夜》", "（大纲里这一章还没有梗概）"]);
});

// Only the second volume summary counts as a risk: it covers chapters 3 to 4 while the outline's
// volume has just chapter 3. The first one fits, the third belongs to a volume without chapters,
// and the fourth to a volume that doesn't exist. Of the two genre lines the first is shown.
test("constraints come from the settings and the premise, risks from the checks and the volume summaries", () => {
  const outline = parseOutline("## 第一卷\n\n### 甲\n\n### 乙\n\n## 第二卷\n\n### 丙\n\n## 第三卷");
  const volumeSummaries = parseVolumeSummaries(
    "## 第1卷 甲（第1~2章）\n对\n## 第2卷 乙（第3~4章）\n多一章\n## 第3卷 丙\n章都删了\n## 第4卷 丁\n没有这一卷",
  );
  const card = book([], {
    project: { outline, foreshadow: [], volumeSummaries },
    config: { canonTriggerAlwaysInclude: "林远, 苏瑶", targetWordsPerChapter: 3000 },
    premise: "## 题材\n\n悬疑\n古代\n\n## 计划章数\n\n120",
    counts: { consistency: 1, timeline: 2, knowledge: 3, degenerationBlocking: 4, ledgerDrift: 5 },
  });
  expect(slot(card, "constraints")?.lines).toEqual([
    "常驻设定：林远、苏瑶",
    "题材：悬疑",
    "计划章数：120",
    "每章目标：约 3000 字",
  ]);
  expect(slot(card, "risks")?.lines).toEqual([
    "一致性：1 处写法漂移或复活（检查中心 → 一致性）",
    "时间线：2 处冲突（检查中心 → 时间线冲突）",
    "知情边界：3 处提前知情（检查中心 → 知情边界）",
    "退化硬伤：4 处（存入正文前会再问一次）",
    "伏笔台账：5 条机器字段落后（检查中心 → 台账同步）",
    "卷摘要：1 份与大纲范围失配，注入时会跳过（重新生成可修复）",
  ]);
});

// The character used for the constraint takes 4 bytes in UTF-8. 767 of them and the 3-byte
// ellipsis make 3071 bytes; one more would go past 3072. The second constraint then finds no room
// and is counted as dropped.
test("a slot never outgrows its limit: lines after it are dropped, a first line that is too long is cut", () => {
  const clues = Array.from(
    { length: 200 },
    (_, i) => `## 伏笔：线索${i}\n- 埋设章：${i + 1}\n- 内容：${"长".repeat(40)}`,
  );
  const foreshadow = parseForeshadowLedger(clues.join("\n"));
  const full = assembleStateCard({
    ...NOTHING,
    lastWrittenChapter: 200,
    foreshadow,
    constraints: ["𠮷".repeat(1000), "后面的"],
  });
  expect(full.trimmed).toBe(true);
  expect(full.bytes).toBeLessThanOrEqual(STATE_CARD_MAX_BYTES);
  const openClues = slot(full, "foreshadow");
  expect(openClues?.lines[0]).toContain("「线索0」");
  // Every clue is accounted for, either shown or counted as dropped.
  expect((openClues?.lines.length ?? 0) + (openClues?.dropped ?? 0)).toBe(200);
  expect(slot(full, "constraints")).toMatchObject({
    lines: [`${"𠮷".repeat(767)}…`],
    bytes: 3071,
    dropped: 1,
    trimmed: true,
  });
});
