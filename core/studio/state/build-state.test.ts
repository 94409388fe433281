/*
 * Checks the state that the page gets, by opening a test studio on a book given as files and
 * comparing what its state holds after a "ready" message. Most tests go through `stateOf`, which
 * also waits until the chapters have been checked, because findings arrive later than the first
 * state. The open studio is kept in a variable shared by the tests: some send it further messages
 * or look into its store, and it is disposed after each test. Expected numbers depend on the three
 * short chapters of the base book wherever a test doesn't replace them.
 */
import { afterEach, expect, test } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import { openTestStudio, type TestStudio } from "../../../testing/studio-desk.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import { messagesByChapter } from "../../media/studio/checks-centre/finding-texts.ts";
import { withDeathsOfChapter } from "../../project/bible/entities.ts";
import type { StudioState } from "../state-protocol.ts";

let studio: TestStudio | undefined;
// Ends the studio opened last, since each opening overwrites the variable.
afterEach(() => studio?.controller.dispose());

/**
 * `changes` are laid over the files of the base book; a path with the value undefined is a file
 * that the book lacks.
 */
async function stateOf(changes: Record<string, string | undefined>, settings = {}): Promise<StudioState> {
  studio = await openTestStudio({ files: bookFiles(changes), projectRoot: ROOT, settings });
  // A constant keeps its type inside the closure below, where the shared variable could be
  // undefined again.
  const desk = studio;
  await desk.ask({ type: "ready" });
  await eventually(() => expect(desk.state().chaptersChecked).toBe(true));
  return desk.state() as StudioState;
}

test("files that an older outline left behind are no progress", async () => {
  const { foreshadow, stats, frontier, appearances } = await stateOf({
    "chapters/040-旧章.md": "<!-- cid:zzzzzzzz -->\n旧的正文",
    "entities.md": "## 林舟\n- 类型：人物\n",
  });
  // The outline has three chapters of three characters each, hence 9 words. The stray file
  // numbered 40 adds neither its four characters nor its number.
  expect([foreshadow.currentIndex, stats.completed, stats.totalWords, frontier.written]).toEqual([3, 3, 9, 3]);
  // Nothing is dormant when counted from chapter 3; counted from 40 it would be 37 chapters.
  expect(foreshadow.entries).toMatchObject([{ title: "玉佩", open: true, dormant: 0, overdue: false }]);
  expect(appearances.currentIndex).toBe(3);
});

test("a chapter that the device doesn't give is none that waits to be written", async () => {
  // Opened without `stateOf`, because the store has to be altered before the "ready" message makes
  // the studio read.
  studio = await openTestStudio({ files: bookFiles({ "chapters/003-翻墙.md": undefined }), projectRoot: ROOT });
  const { store, ask, state } = studio;
  const readFile = store.readFile.bind(store);
  // Without the batch read, texts have to come through `readFile`, which is replaced next.
  store.readTextMany = undefined;
  store.readFile = (path) =>
    path.endsWith("002-追兵.md") ? Promise.reject(new Error("EIO (I/O error)")) : readFile(path);
  await ask({ type: "ready" });
  // Chapter 2 has a file that fails to be read and still counts as written; chapter 3 has no file
  // and doesn't.
  expect(state().volumes?.[0]?.chapters.map(({ written }) => written)).toEqual([true, true, false]);
});

test.each([
  ["a death alone is no list of people", "", 0, []],
  ["others of a list are counted beside the dead", "\n## 林舟\n- 类型：人物\n", 2, ["黄伯", "林舟"]],
])("%s", async (_, others, count, named) => {
  // In the first case the file of entities holds nothing but the recorded death, and that counts
  // as 0 entities. One more entry makes it a list, in which the dead man counts too.
  const { consistency, appearances } = await stateOf({
    "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n黄伯走了。林舟没有哭。",
    "entities.md": `${withDeathsOfChapter("", ["黄伯"], 1)}\n${others}`,
  });
  expect(consistency.entityCount).toBe(count);
  expect(appearances.characters.map(({ name }) => name)).toEqual(named);
});

/**
 * Three findings on chapter 1: a low one without a source whose quote has a stray space, a high
 * one with a replacement, and a high one that quotes a name the chapter doesn't contain.
 */
const REVIEW = `# 体检报告

## 第1章 开端

### 开头太慢
- 类型：章节体检
- 维度：开篇钩子
- 严重度：低
- 引文：正 文一
- 问题：慢
- 建议：快

### 人名写法
- 类型：一致性体检
- 维度：人设
- 严重度：高
- 引文：正文
- 问题：写法不一
- 建议：统一
- 来源：本地规则
- 替换为：正篇

### 已经改掉
- 类型：一致性体检
- 维度：人设
- 严重度：高
- 引文：林州
- 问题：写法不一
- 建议：统一
- 来源：本地规则
`;

test("of a review, what still stands in the text is shown, the worst first", async () => {
  const { review } = await stateOf({
    "review.md": REVIEW,
    "novel.json": JSON.stringify({ title: ROOT, ignoredIssues: ["health:9:视角:abcdef"] }),
  });
  // The third finding is gone from the counts as well, or `high` would be 2.
  expect([review.total, review.totals]).toEqual([2, { high: 1, medium: 0, low: 1 }]);
  // The high finding comes first although the report lists it second. The quote with the space is
  // still located, and its length of 3 is that of the chapter's text, not the 4 characters quoted.
  expect(review.chapters).toMatchObject([
    {
      index: 1,
      stale: false,
      issues: [
        { title: "人名写法", source: "rule", replaceFrom: "正文", replaceTo: "正篇" },
        { title: "开头太慢", source: "ai", location: { line: 0, character: 0, length: 3 } },
      ],
    },
  ]);
  // Chapter 9 isn't in the report, so the label is put together from the parts of the id.
  expect(review.ignored).toEqual([{ id: "health:9:视角:abcdef", label: "第9章 视角（已不在报告中）" }]);
});

test("who has a card of his own is no misspelling of his brother", async () => {
  const found = (name: string) =>
    `### 人名写法：${name}\n- 类型：一致性体检\n- 严重度：中\n- 引文：${name}\n- 来源：本地规则\n- 替换为：顾长风\n`;
  // Both names differ from 顾长风 by one character, but 顾长亭 heads a card of his own, with a remark in
  // brackets. The review reports both, so it has to be filtered just as the consistency check is.
  const { consistency, review } = await stateOf({
    "characters.md": "# 人物设定\n\n## 顾长风\n\n## 顾长亭（顾长风之弟）\n",
    "entities.md": "## 顾长风\n- 类型：人物\n",
    "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n顾长亭来了，顾长凤也来了。",
    "review.md": `# 体检报告\n\n## 第1章 开端\n\n${found("顾长亭")}\n${found("顾长凤")}`,
  });
  expect(consistency.issues.map(({ title }) => title)).toEqual(["顾长凤"]);
  expect(review.chapters.flatMap(({ issues }) => issues.map(({ quote }) => quote))).toEqual(["顾长凤"]);
});

/**
 * Pads to eight characters: `idOf(20)` is "aaaa0020". Outline, files and metadata must use the
 * same id to mean the same chapter.
 */
const idOf = (number: number) => `aaaa${String(number).padStart(4, "0")}`;

/** The outline of a book whose chapters are all written, and their files. */
function writtenChapters(count: number, text: string): Record<string, string> {
  const numbers = Array.from({ length: count }, (_, at) => at + 1);
  const outline = numbers.map((number) => `### 第${number}章 夜 <!-- cid:${idOf(number)} -->\n`).join("\n");
  const files = numbers.map((number) => [
    `chapters/${String(number).padStart(3, "0")}-夜.md`,
    `<!-- cid:${idOf(number)} -->\n${text}`,
  ]);
  return { "outline.md": `# 书\n\n## 第一卷\n\n${outline}`, ...Object.fromEntries(files) };
}

test("a misspelling is known of every chapter that has it, however often", async () => {
  const { consistency } = await stateOf({
    ...writtenChapters(30, "林清来了。\n林清走了。"),
    "entities.md": "## 林青\n- 类型：人物\n",
  });
  // Two in each of 30 chapters make 60, of which 50 are kept. Taking simply the first 50 would end
  // at chapter 25, so the next line checks that all 30 chapters are still named.
  expect(consistency.issues[0]?.occurrences).toHaveLength(50);
  expect([...messagesByChapter(consistency.issues).keys()]).toEqual(Array.from({ length: 30 }, (_, at) => at + 1));
});

// With 40 chapters written: read through 20 leaves 21 to 40, which is 20; patches merged through
// 35 leave 36 to 40, which is 5. In the third case 20 fits chapters 11 to 30, between the last
// extraction and the entry first seen in 31. Without a record, the latest entry, of chapter 12,
// leaves 28.
test.each([
  ["those behind the last extraction", { ledgersReadThrough: { entities: idOf(20) } }, 0, 20],
  ["not those whose patches were merged", { ledgersReadThrough: { entities: idOf(20) }, canonPatchThrough: 35 }, 0, 5],
  ["those before the first patch", { ledgersReadThrough: { entities: idOf(10) }, canonPatchThrough: 40 }, 31, 20],
  ["those behind its entries where nobody kept a record", {}, 12, 28],
])("chapters that the list of entities lacks: %s", async (_, meta, lastNamed, unread) => {
  const { stats } = await stateOf({
    ...writtenChapters(40, "雨。"),
    "novel.json": JSON.stringify({
      title: ROOT,
      canonSyncedThrough: 40,
      canonPassedOver: [idOf(3), idOf(99)],
      ...meta,
    }),
    "entities.md": `## 林青\n- 首现章：1\n${lastNamed ? `\n## 灯\n- 首现章：${lastNamed}\n` : ""}`,
  });
  // Two ids were passed over, but `idOf(99)` belongs to no chapter of this book, so 1 is counted.
  expect([stats.entitiesUnread, stats.canonPassedOver]).toEqual([unread, 1]);
});

test("a first chapter that holds the others up is among what may stop the author", async () => {
  // Cuts off the first three entries, so that only what the gate adds after them is compared.
  const blocking = async (files: Record<string, string>, firstChapterGate: string) =>
    (await stateOf(files, { firstChapterGate })).checkPolicy.blocking.slice(3);
  // The review has a high consistency finding on chapter 1. The gate needs both that and the
  // "block" setting, as the next two lines show by taking away one at a time.
  expect(await blocking({ "review.md": REVIEW }, "block")).toEqual(["第 1 章设定硬伤（拦第 2 章起的新章）"]);
  expect(await blocking({ "review.md": REVIEW }, "warn")).toEqual([]);
  expect(await blocking({}, "block")).toEqual([]);
});

test("a word that dates the book is found until the author allows it", async () => {
  const files = {
    "materials/hotspots.md": "## 全职儿女\n时效词：啃老新解、梗、正文二\n",
    "cliche.md": "## 提示\n正文二\n",
    "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n啃老新解是个梗。\n\n啃老新解。",
  };
  const { cliche } = await stateOf(files);
  // 梗 is registered and stands in the chapter, yet gets no finding of its own. 正文二 is on both
  // lists and is reported once, as a cliché. Lines count from 0 after the id comment, blank ones
  // included.
  expect(cliche.issues).toMatchObject([
    {
      level: "warn",
      message: "「啃老新解」是登记过的时效词，全书出现 2 处，请换成抽象的说法",
      occurrences: [{ line: 0 }, { line: 2 }],
    },
    { message: "「正文二」属于套话/AI 腔提示词，全书出现 1 处，请人工确认语境是否合适" },
  ]);
  // Who has written down nothing else has no list of clichés yet.
  expect(cliche.counts).toMatchObject({ mustFix: 0, warn: 1, whitelist: 0 });
  await studio?.ask({ type: "clicheWhitelist", word: "啃老新解" });
  expect(studio?.state().cliche?.issues).toMatchObject([{ title: "正文二" }]);
  // The permission is kept elsewhere: the author's own file of hotspots stays as it was.
  expect(studio?.store.text(`${ROOT}/materials/hotspots.md`)).toBe(files["materials/hotspots.md"]);
});

test("a report with a verdict of its own making judges nothing", async () => {
  // 还行 is no verdict that the review knows, so the report counts as absent although its file
  // exists.
  const { contractReview, ready } = await stateOf({ "contract-review.md": "## 编辑判定\n\n- 判定：还行\n" });
  expect([contractReview.hasReport, contractReview.verdict, ready.contractReview]).toEqual([false, "", false]);
});

test("what the story's days, the word list and the outline say", async () => {
  const { timeline, profanity, outlineSync, volumes, ready } = await stateOf({
    "timeline.md":
      "## 甲\n- 章：1\n- 时间：故事日 5\n\n## 乙\n- 章：2\n- 时间：故事日 3\n\n## 丙\n- 章：9\n- 时间：故事日 30\n",
    "profanity.md": "## 必改\n\n正文\n",
    "outline-drift.md": "已写至第 3 章\n- 第4章｜冲突｜已知密信｜建议：改\n- 第5章｜微调｜称呼｜建议：改\n",
    "volume-summaries.md": "# 卷摘要\n\n## 第1卷 起（第1~3章）\n\n林舟出城。\n",
  });
  // Chapter 2 goes back from day 5 to day 3, which is the one warning. Day 30 belongs to chapter
  // 9, which isn't written, so the current day remains 5.
  expect(timeline).toMatchObject({ currentDay: 5, total: 1, totals: { warning: 1, info: 0 } });
  expect(profanity).toMatchObject({ totals: { error: 1, warn: 0 }, counts: { mustFix: 1 } });
  expect(profanity.issues[0]?.occurrences).toHaveLength(3);
  expect(outlineSync).toMatchObject({
    checkedThrough: 3,
    total: 2,
    proposals: [{ severity: "high" }, { kind: "微调" }],
  });
  // The summary covers chapters 1 to 3, all that the volume has.
  expect(volumes[0]).toMatchObject({ title: "第一卷 起", summarized: true });
  expect([ready.outline, ready.timeline, ready.world]).toEqual([true, true, false]);
});

test("thousands of findings are counted, but not all sent", async () => {
  // Makes 700 different words of two characters, each found once in the chapter.
  const lines = Array.from({ length: 700 }, (_, i) => `甲${String.fromCodePoint(0x4e00 + i)}`);
  const { cliche } = await stateOf({
    "cliche.md": `## 提示\n\n${lines.slice(1).join("\n")}\n\n## 必改\n\n${lines[0]}\n`,
    "chapters/001-开端.md": `<!-- cid:aaaaaaaa -->\n${lines.join("，")}。`,
  });
  // The list stops at `FINDINGS_MAX` while the totals count all 700. The only error stands last in
  // the word list but must come first here, or the cut would drop it.
  expect([cliche.issues.length, cliche.total, cliche.totals, cliche.issues[0]?.level]).toEqual([
    500,
    700,
    { error: 1, warn: 699 },
    "error",
  ]);
});

test("without a book there is the same shape", async () => {
  const full = await stateOf({});
  // The variable is about to be overwritten, and `afterEach` would then no longer reach this
  // studio.
  studio?.controller.dispose();
  studio = await openTestStudio();
  await studio.ask({ type: "ready" });
  const empty = studio.state();
  expect(empty).toMatchObject({ hasProject: false, frontier: { line: "还没有大纲章节。" } });
  // Compares the names of all members, so one that is filled in only for an open book would fail
  // here.
  expect(Object.keys(empty).sort()).toEqual(Object.keys(full).sort());
});
