/**
 * The author writes in every document of his book, and programs write in the same files. Whatever a change is about, the
 * lines that he wrote there himself, marked ※ here, must be in the file afterwards.
 */
import { expect, test } from "vitest";
import { withBeats } from "../chapters/beats/beats-in-outline.ts";
import { mergeOutlinePatch, parseOutlinePatch } from "../checks/revision/outline-patch.ts";
import { addWhitelistTerm } from "../checks/words/term-list.ts";
import { appendCustomPreset } from "../craft/rewrite/custom-presets.ts";
import { CANON_PATCH_DOC_ORDER } from "../planning/canon/patch-merge.ts";
import { splitLines } from "../text/lines.ts";
import { parseCastOverview, setCastOverview } from "./bible/cast-overview.ts";
import { addMissingCastEntries, upsertCharacterCard } from "./bible/character-cards.ts";
import { addEntityAlias } from "./bible/entities.ts";
import { replaceFandomSections } from "./bible/fandom-archive.ts";
import { setPremiseSection } from "./bible/premise.ts";
import { mergeForeshadowPatch, mergeTimelinePatch } from "./canon/ledger-patches.ts";
import { dropMergedBlocks, stageBlock } from "./canon/staged-patches.ts";
import { applyStateChanges, parseStateChanges } from "./ledgers/character-state.ts";
import { reconcileLedgerWithOutline } from "./ledgers/foreshadow-edits.ts";
import { withRecapEntry } from "./ledgers/recap.ts";
import { withVolumeSummary } from "./ledgers/volume-summaries.ts";
import { appendInboxLine, removeInboxItem, setInboxItemDone } from "./notes/inbox.ts";
import { replaceChapterSummary, splitChapterFidelity } from "./outline/chapter-header.ts";
import {
  chapterIndexList,
  findChapterBlock,
  type OutlineBlocks,
  parseOutlineBlocks,
  serializeOutlineBlocks,
} from "./outline/outline-blocks.ts";
import { parseOutline } from "./outline/outline-document.ts";
import { reviseOutline } from "./outline/outline-revision.ts";
import { applyOutlineOp, type StructureOp, setVolumeNote } from "./outline/structure-ops.ts";
import {
  type ChapterMoves,
  remapEntityChapters,
  remapRecap,
  remapTimelineChapters,
} from "./restructure/ledger-remap.ts";
import { parseReviewDoc, serializeReviewDoc } from "./review/review-document.ts";
import { makeLocalRuleIssue, upsertReviewChapter } from "./review/review-issues.ts";

const OWN_SECTION = "## ※ 我的小节\n\n※ 闲话\n\n### ※ 待查\n- ※ 马是谁的\n\n| ※ 表 | 格 |\n| --- | --- |\n";
const NOTES = "※ 随手一记\n* ※ 圆点: 也算\n> ※ 批注\n\n<!-- ※ 别删 -->\n";

/** With notes above the first entry and behind the last one, and a section of his own behind each. */
const document = (...entries: string[]) =>
  `# ※ 我起的题目\n\n> ※ 每条三句话\n\n${entries.map((entry) => `${entry}\n${OWN_SECTION}`).join("\n")}\n---\n※ 附录\n`;
/** With notes in the entries, too. */
const ledger = (...entries: string[]) => document(...entries.map((entry) => `${entry}\n${NOTES}`));
/** A loose line right below one of a person's fields is part of it. */
const person = (name: string, fields = "") =>
  `## ${name}\n※ 随手一记\n\n${fields}* ※ 圆点: 也算\n> ※ 批注\n\n※ 另记\n<!-- ※ 别删 -->\n`;

const RECAP = document("## 第1章 开端 ★★\n\n进城。\n", "## 第2章 追兵\n\n被追。\n", "## 第3章 翻墙\n\n出城。\n");
const VOLUMES = document("## 第1卷 起（第1~2章）\n\n进城。\n", "## 第2卷 承\n\n旧稿。\n", "## 第2卷 承\n\n出城。\n");
const STATE = document(
  person("林舟", "- 位置：城里\n> ※ 城东\n- 伤势：左臂\n"),
  person("苏瑶"),
  person("赵四", "- 位置：城外\n"),
);
const CLUES = ledger("## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：1", "## 伏笔：断剑\n- 状态：铺垫\n- 埋设章：1");
const TIMELINE = ledger("## 入城\n- 章：1\n- 时间：故事日 1", "## 追兵\n- 章：第二章");
const ENTITIES = ledger("## 林舟\n- 类型：人物\n- 首现章：1", "## 渡口\n- 类型：地点\n- 首现章：2");
const CAST = ledger("## 人物总览\n- 林舟：守夜人（主角）\n- 赵四：守军", "## 林舟\n守夜人。", "## 苏瑶\n医女。");
const PREMISE = ledger("## 题材\n\n玄幻", "## 计划章数\n\n60");
const ARCHIVE = document("## 原著名称\n- 名称：旧城", "## 原作人物名单\n\n- 甲：旧识\n");
const REPORT = document("## 第1章 开端\n\n※ 这章改过三遍了\n\n### 太慢\n- 问题：写天气\n※ 已改\n", "## 第2章 追兵\n");
const STAGE = document(
  "## 第1章 开端\n- 采集：2026-05-01 08:30\n※ 这条别并\n### 伏笔\n- 玉佩：提及\n### ※ 想法\n- ※ 该受伤\n",
);
const INBOX = "# ※ 速记\n※ 闲话\n- [ ] 甲\n  ※ 详细\n- [x] ※ 旧的\n\n## ※ 分类\n* [ ] ※ 星号\n";
const WORDS = "# ※ 词表\n\n## 必改\n※ 词\n\n## ※ 说明\n\n※ 闲话\n";
const OUTLINE = `# ※ 雨夜
> ※ 每卷十章

## ※ 第一卷
※ 这卷要冷
卷走向：※ 逃
- ※ 要有马

### 第1章：※ 开端 <!-- cid:aaaaaaaa -->
细度：细纲 ｜ ※ 让人记住他
- 目的：※ 进城
- 目的：※ 顺便交代城门
- 钩子：※ 谁在追他
- 钩子：※ 玉佩碎了
※ 进城。

#### ※ 小节
| ※ 时辰 | 事 |
- 伏笔：埋※ 玉佩

### 第2章 追兵 <!-- cid:bbbbbbbb -->

## ※ 备忘
※ 还没想好

### 第3章 ※ 翻墙 <!-- cid:cccccccc -->
※ 出城。

---
# ※ 附录
`;

const moves: ChapterMoves = new Map([
  [1, { kind: "removed" }],
  [2, { kind: "kept", chapter: { index: 1, title: "追兵" } }],
  [3, { kind: "kept", chapter: { index: 2, title: "翻墙" } }],
]);
const recap = (index: number, title: string) => (text: string) =>
  withRecapEntry(text, { index, title, summary: "新提要。", weight: 2 });
const volume = (volumeIndex: number) => (text: string) =>
  withVolumeSummary(text, { volumeIndex, title: "新", fromChapter: 1, toChapter: 2, summary: "新摘要。" });
const state = (reply: string) => (text: string) => applyStateChanges(text, parseStateChanges(reply));
const canonPatch = (kind: string) => (text: string) => {
  const sections = {
    people: ["王五：位置 城外"],
    entities: ["王五：人物"],
    timeline: ["次日：出城"],
    foreshadow: ["玉佩：回收"],
  };
  return CANON_PATCH_DOC_ORDER.find((entry) => entry.kind === kind)?.merge(text, [{ chapter: 9, sections }], []) ?? "";
};
const reviewed = (text: string) => {
  const chapters = parseReviewDoc(text);
  const found = makeLocalRuleIssue({ title: "人名", dimension: "人设", severity: "中", problem: "林州", advice: "" });
  const issues = [...(chapters[0]?.issues ?? []), found];
  return serializeReviewDoc(upsertReviewChapter(chapters, { index: 1, title: "开端", id: "" }, issues), text);
};
const staged = { title: "开端", at: "", auto: true, manualText: "" };
const outline = (change: (blocks: OutlineBlocks) => unknown) => (text: string) => {
  const blocks = parseOutlineBlocks(text);
  change(blocks);
  return serializeOutlineBlocks(blocks);
};
const structure = (op: StructureOp) => outline((blocks) => applyOutlineOp(blocks, op));
const beats = outline((blocks) => {
  const chapter = findChapterBlock(blocks, { id: "aaaaaaaa", index: 1, title: "" });
  if (!chapter) throw new Error("no chapter");
  const summary = withBeats(splitChapterFidelity(chapter.body).body.join("\n"), ["- 节拍：进城"]);
  chapter.body = replaceChapterSummary(chapter.body, summary, { upgradeTo: "ready" });
});
const revision = (reply: string) => (text: string) => {
  const blocks = parseOutlineBlocks(text);
  const merged = mergeOutlinePatch(parseOutline(text), parseOutlinePatch(reply, text) ?? { title: "", volumes: [] });
  merged.settleIds(chapterIndexList(blocks));
  return serializeOutlineBlocks(reviseOutline(blocks, merged.outline));
};

test.each<[string, string, (text: string) => string | undefined]>([
  ["a chapter's recap is written anew", RECAP, recap(2, "追兵")],
  ["the last chapter gets its recap", RECAP, recap(4, "北上")],
  ["a chapter goes, and its recap with it", RECAP, (text) => remapRecap(text, moves).text],
  ["a volume is summed up again", VOLUMES, volume(1)],
  ["the next volume is summed up", VOLUMES, volume(3)],
  ["a person moves on", STATE, state("## 更新：林舟\n- 位置：渡口\n- 伤势：\n- 心情：低落")],
  ["a person appears", STATE, state("## 新增：苏瑶\n- 位置：渡口\n## 新增：王五\n- 位置：渡口")],
  ["a person leaves", STATE.replaceAll(/^.*圆点: .*\n/gm, ""), state("## 退场：赵四")],
  ["a chapter takes up a clue", CLUES, (text) => mergeForeshadowPatch(text, "- 回收：断剑\n## 新增伏笔：血书", 9)],
  [
    "the outline plants a clue",
    CLUES,
    (text) => reconcileLedgerWithOutline(text, { plants: [{ title: "血书", chapter: 2 }], resolves: [] }).text,
  ],
  ["an event is dated", TIMELINE, (text) => mergeTimelinePatch(text, "## 更新：入城\n- 时间：故事日 2")],
  ["the timeline follows the outline", TIMELINE, (text) => remapTimelineChapters(text, moves).text],
  ["the entities follow the outline", ENTITIES, (text) => remapEntityChapters(text, moves).text],
  ["somebody gets another name", ENTITIES, (text) => addEntityAlias(text, "林舟", "舟哥")],
  ["patches bring people", STATE, canonPatch("state")],
  ["patches bring entities", ENTITIES, canonPatch("entities")],
  ["patches bring events", TIMELINE, canonPatch("timeline")],
  ["patches resolve clues", CLUES, canonPatch("foreshadowing")],
  ["the cast is edited", CAST, (text) => setCastOverview(text, parseCastOverview(text).toReversed().slice(0, -1))],
  ["the cast is completed", CAST, (text) => addMissingCastEntries(text).doc],
  ["a card is added", CAST, (text) => upsertCharacterCard(text, "## 王五\n\n守将。")],
  ["the book gets its shape", PREMISE, (text) => setPremiseSection(text, "storyShape", "探险寻宝")],
  ["the source work is researched", ARCHIVE, (text) => replaceFandomSections(text, { settings: "- 城墙：三丈" })],
  ["a name in a chapter is off", REPORT, reviewed],
  [
    "a chapter is staged again",
    STAGE,
    (text) => {
      const sections = { people: ["林舟：位置 城里"], entities: [], timeline: [], foreshadow: [] };
      return stageBlock(text, { ...staged, chapter: 1, sections });
    },
  ],
  ["a staged chapter is merged", STAGE, (text) => dropMergedBlocks(text, () => true)],
  ["an idea is noted", INBOX, (text) => appendInboxLine(text, "2026-05-01", "乙")],
  ["an idea is taken", INBOX, (text) => setInboxItemDone(text, 2, true)],
  ["an idea goes", INBOX, (text) => removeInboxItem(text, 2)],
  ["a word is allowed", WORDS, (text) => addWhitelistTerm(text, "杀菌")],
  ["an instruction is kept", WORDS, (text) => appendCustomPreset(text, "动作", "动起来")],
  ["a chapter is added", OUTLINE, structure({ kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "楔子" })],
  ["a chapter goes", OUTLINE, structure({ kind: "remove", id: "bbbbbbbb" })],
  ["a chapter is split", OUTLINE, structure({ kind: "split", id: "aaaaaaaa", title: "下" })],
  ["two chapters are merged", OUTLINE, structure({ kind: "merge", id: "aaaaaaaa" })],
  ["a volume gets an inspiration", OUTLINE, outline((blocks) => setVolumeNote(blocks, 0, { inspiration: "下雨" }))],
  ["a chapter gets its scenes", OUTLINE, beats],
  ["a model writes a new volume", OUTLINE, revision("## 第三卷\n### 北上\n他往北走。")],
  [
    "a model changes a chapter",
    OUTLINE,
    revision("## ※ 备忘\n### ※ 翻墙\n※ 出城。\n\n---\n※ 附录\n### 北上\n他往北走。"),
  ],
])("the author's own lines stay when %s", (_, text, change) => {
  const ownLines = (written: string) => splitLines(written).flatMap((line) => line.match(/※.*/)?.[0] ?? []);
  for (const before of [text, `\uFEFF${text.replaceAll("\n", "\r\n")}`]) {
    const after = change(before) ?? "";
    expect(after).not.toBe(before);
    const left = ownLines(after);
    const lost = ownLines(before).filter((line) => !left.includes(line) || !left.splice(left.indexOf(line), 1));
    expect(lost).toEqual([]);
  }
});
