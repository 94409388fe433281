/*
 * Runs generateOutline on a small written book with scripted model replies and scripted author
 * answers, then checks what was sent, said, asked and left in the files. Replies are used up in
 * the order of the requests, so a test's list has to follow the run: the volume plan first, then
 * its review or the units of a volume where those are switched on, then the chapters volume by
 * volume. Answers follow the order of the questions in the same way. Most tests go through plan(),
 * which opens the book and runs the command at once; those that must prepare something in between
 * open the book themselves.
 */
import { expect, test } from "vitest";
import { openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import { BOOK, textsByChapter } from "../../../testing/written-book.ts";
import { getGenerationTrace } from "../../chapters/trace/generation-traces.ts";
import { parseGenreTemplate, templateOpeningInspiration } from "../../project/bible/genre-template.ts";
import { parseOutline, serializeOutline } from "../../project/outline/outline-document.ts";
import { generateOutline } from "./generate-outline.ts";

/**
 * The chapter count has to stay the last thing in the text, because tests swap it with a pattern
 * anchored at the end, such as /4$/ for "10".
 */
const PREMISE = [
  "# 创作要求",
  "## 一句话简介\n逃出城的人",
  "## 题材\n玄幻",
  "## 故事形状\n重生",
  "## 计划章数\n4",
].join("\n\n");

/**
 * The volumes differ on purpose in form: the first labels its direction and gives the phase before
 * the count, the second has bare prose and the two fields the other way round. Their counts, 2 +
 * 2, match the 4 chapters of the premise.
 */
const VOLUMES =
  "## 第一卷 起\n\n卷走向：进城。\n节奏相位：一路走高\n建议章数：2\n\n## 第二卷 落\n\n出城。\n建议章数：2\n节奏相位：高潮";
/**
 * Holds one planted clue, which makes the ledger notice count 1, and an id on the second chapter
 * that belongs to the book's third.
 */
const FIRST = "### 夜\n细度：细纲\n林舟进城。\n- 伏笔：埋铜钥\n\n### 灯 <!-- cid:cccccccc -->\n灯灭了。";
/**
 * Only the first chapter states its level of detail. The other has nothing but a purpose line, so
 * its level must be inferred.
 */
const SECOND = "### 河\n细度：目的\n- 目的：过河\n\n### 岸\n- 目的：上岸";

/**
 * Engine and editor review are off unless a test's own settings, spread last, turn them on. That
 * keeps the default run at one request for the volumes and one for each volume.
 */
async function plan({ settings, files, ...options }: WorkOptions) {
  const book = await openBookAtWork({
    files: { "premise.md": PREMISE, ...files },
    settings: { plotDiversityEngine: false, outlineEditorReview: false, ...settings },
    ...options,
  });
  await generateOutline(book.context, book.openCandidates);
  // Reads the second message of a request. With the default settings 0 is the volume plan, 1 the
  // first volume and 2 the second.
  const sent = (at: number): string => book.requests[at]?.body.messages[1].content;
  return { ...book, sent };
}

// The second answer, after the diff is accepted, confirms what the new structure does to chapters
// that exist already.
test("a whole outline, whose written chapters keep their texts", async () => {
  const { read, told, leftovers, sent, requests } = await plan({
    replies: [VOLUMES, FIRST, SECOND],
    answers: ["accept", "继续"],
  });
  const outline = read("outline.md") ?? "";
  expect(outline).toContain("卷走向：进城。\n\n### 第1章 夜 <!-- cid:aaaaaaaa -->\n\n细度：细纲\n\n林舟进城。");
  // The id in the reply was another chapter's.
  expect(outline).toContain("### 第2章 灯 <!-- cid:bbbbbbbb -->");
  expect(outline).toContain("### 第3章 河 <!-- cid:cccccccc -->\n\n细度：目的\n- 目的：过河");
  expect(read("chapters/001-夜.md")).toContain("正文一");
  expect(read("chapters/003-河.md")).toContain("正文三");
  // The order counts too: the ledger is brought up to date before the closing notice is given.
  expect(told()).toEqual(["伏笔台账已更新：新增埋设 1 条，回收 0 条。", "大纲已更新：2 卷，共 4 章。"]);
  expect(leftovers()).toEqual([]);
  expect(requests[0]?.body.temperature).toBe(0.3);
  // The second volume is planned on the chapters that the reply for the first has just brought,
  // not on the old outline.
  expect(sent(2)).toContain("- 第1章 夜：林舟进城。");
  expect(sent(2)).toContain("最后一章是第 2 章\n");
  // 夜 and 河 state their level; 灯 is inferred as 细纲 from its prose and 岸 as 目的 from its purpose
  // line, which gives 2, 2 and 0.
  expect(read("materials/情节引擎实验.md")).toMatch(
    /引擎：关｜事件：大纲接受｜卷：2｜章：4｜细度：目的2\/细纲2\/成稿0\n$/,
  );
});

// 开端 moves from 1 to 2 and 翻墙 from 3 to 4, both found by title. 追兵 has no namesake in the new
// plan, and its text goes to 夜逃, the chapter between those two.
test("chapters that the new plan puts one place further take their texts along, the one under a new title too", async () => {
  const book = await plan({
    replies: [VOLUMES, "### 序\n下雨。\n\n### 开端\n进城。", "### 夜逃\n被追。\n\n### 翻墙\n出城。"],
    answers: ["accept", "继续"],
  });
  expect(Object.values(textsByChapter(book.store))).toEqual(["", "正文一", "正文二", "正文三"]);
});

// Even with this setting only the first volume is asked for beats; the request for the second has
// no such line.
test("whoever has no beats planned before each chapter has them in the outline", async () => {
  const settings = { beatsRollingGenerate: false };
  const { sent } = await plan({ settings, replies: [VOLUMES, FIRST, SECOND], answers: ["reject"] });
  expect([sent(1), sent(2)].map((text) => text.includes("- 节拍："))).toEqual([true, false]);
});

// The third reply holds no chapter heading, so the run fails with one volume done. That volume,
// already numbered, is in the pending file, and the unreadable reply has a raw file of its own.
test("a list that can't be read ends the run; finished volumes stay beside the book", async () => {
  const { read, told, leftovers } = await plan({ replies: [VOLUMES, FIRST, "好的。"] });
  expect(read("outline.md")).toBe(BOOK["outline.md"]);
  expect(leftovers()).toEqual([expect.stringMatching(/^outline-volume-.*\.raw\.md$/), "pending-生成大纲.raw.md"]);
  expect(read("pending-生成大纲.raw.md")).toContain("### 第1章 夜");
  expect(told().slice(-2)).toEqual([
    "生成大纲中断：展开「第二卷 落」失败：没解析出任何章节。旧大纲保持不变。",
    "已展开的 1 卷仍保留在存档中，下次打开项目可取回或删除。",
  ]);
});

// The premise says 2 but three chapters have texts, so the book is planned as 3. The first reply
// lists three chapters, with 序 ahead, and the second volume must still hear of written chapter 3.
test("chapters that are written are told to whoever lists them again, or their texts would get other titles", async () => {
  const { sent } = await plan({
    files: {
      "premise.md": PREMISE.replace(/4$/, "2"),
      "entities.md": "## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：2\n",
    },
    replies: [VOLUMES, `### 序\n下雨。\n\n${FIRST}`, SECOND],
    answers: ["reject"],
  });
  // Two were planned once, and three are written.
  expect(sent(0)).toContain("计划章数：全书约 3 章");
  // Cuts out the block between its heading and the next blank line; a request without the heading
  // gives undefined and fails the comparison.
  const told = [sent(1), sent(2)].map((text) => text.split("## 本卷已经写成的章（正文已定）\n")[1]?.split("\n\n")[0]);
  expect(told).toEqual(["- 第1章 开端：进城。\n- 第2章 追兵：（按大纲）城门落锁。", "- 第3章 翻墙：出城。"]);
  // Whoever dies in one of them must not live on in the chapters behind it.
  const deaths = [sent(1), sent(2)].map((text) => text.match(/^- 已经死去.*：韩七（第2章）$/gm)?.length);
  // One line in each request: the death in chapter 2 already matters within the first volume,
  // which holds that chapter.
  expect(deaths).toEqual([1, 1]);
});

// 断香 is planted in chapter 4, which has no text, so it is taken out of the ledger that the
// requests show. 玉佩 stays.
test("a new plan is told of its own clues, not of those that only the old one would have planted", async () => {
  const clue = (title: string) => `\n## 伏笔：${title}\n- 状态：埋设\n- 埋设章：4\n`;
  const { sent } = await plan({
    files: {
      "outline.md": `${BOOK["outline.md"]}\n### 第4章 渡口\n\n船没来。\n- 伏笔：埋断香\n`,
      "foreshadowing.md": BOOK["foreshadowing.md"] + clue("断香"),
    },
    replies: [VOLUMES, FIRST, SECOND],
    answers: ["reject"],
  });
  // The look-around leaves just the titles. 铜钥 turns up in the second request because the first
  // volume's reply plants it.
  const clues = [sent(1), sent(2)].map((text) => text.match(/(?<=^- 「).*(?=」（伏笔)/gm));
  expect(clues).toEqual([["玉佩"], ["玉佩", "铜钥"]]);
  // Its chapters have no lines for clues.
  expect(sent(2)).toContain("写进那一章的目的里");
});

// The book is opened by hand here, since the provider must be able to cancel in the middle of the
// run.
test("what the author cancels leaves nothing behind but what an earlier run had kept for him", async () => {
  const book = await openBookAtWork({
    files: { "premise.md": PREMISE, "pending-生成大纲.raw.md": "昨天的大纲" },
    settings: { plotDiversityEngine: false, outlineEditorReview: false },
  });
  // The first two requests are answered normally. The third cancels and holds its headers back for
  // ten seconds, so the cancellation comes before SECOND can complete the outline.
  book.provider.answer((_, at) => {
    if (at < 2) return [VOLUMES, FIRST][at] ?? "";
    book.author.cancel();
    return { text: SECOND, headersAfterMs: 10_000 };
  });
  await generateOutline(book.context, book.openCandidates);
  expect(book.told()).toEqual(["已取消，旧大纲保持不变。"]);
  expect(book.read("outline.md")).toBe(BOOK["outline.md"]);
  expect(book.leftovers().map(book.read)).toEqual(["昨天的大纲"]);
});

// The trace of the volume plan was marked accepted when the plan was adopted; rejecting the
// finished outline must turn it, and those of both volumes, to rejected.
test("a rejected outline changes nothing and counts as given up", async () => {
  const { read, told } = await plan({ replies: [VOLUMES, FIRST, SECOND], answers: ["reject"] });
  expect(read("outline.md")).toBe(BOOK["outline.md"]);
  expect(told()).toEqual(["已放弃本次生成，旧大纲保持不变。"]);
  expect(read("materials/情节引擎实验.md")).toContain("大纲放弃");
  const requests = ["outline", "volume:1", "volume:2"].map((key) => getGenerationTrace("雨夜", key)?.status);
  expect(requests).toEqual(["rejected", "rejected", "rejected"]);
});

// The check comes before the pending archive is written, so the raw file is the only thing left
// and no volume is requested.
test("a plan without volumes is kept as it came", async () => {
  const { told, leftovers, requests } = await plan({ replies: ["先聊聊你的想法？"] });
  expect(requests).toHaveLength(1);
  expect(leftovers()).toEqual([expect.stringMatching(/^outline-skeleton-/)]);
  expect(told()[0]).toContain("AI 输出的卷规划不符合约定格式，已原样保存到");
});

/**
 * The count is a string because the model may write ranges and units of measure, and the tests
 * need such forms.
 */
const unit = (number: number, act: string, count: string) =>
  `### 第${number}单元 ${act}：单元${number}\n- 章数：${count}\n- 目标：甲\n- 冲突：乙\n- 转折：丙\n- 钩子：丁`;

// The ranges count as 4 and 3, so 4 + 2 + 3 + 3 = 12 takes the place of the 10 that the plan
// suggested. The first answer confirms the units, the second turns the outline down.
test("confirmed units set the volume's length", async () => {
  const units = [unit(1, "入卷", "约3-4章"), unit(2, "试错", "2"), unit(3, "转折", "3章"), unit(4, "决战", "2~3")];
  const { sent, told, author } = await plan({
    files: {
      "premise.md": PREMISE.replace(/4$/, "10"),
      "entities.md":
        "## 沈舟\n- 类型：人物\n- 状态：死亡\n- 死亡章：0\n\n## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：2\n",
    },
    settings: { plotDiversityEngine: true },
    replies: ["## 第一卷 起\n\n进城。\n建议章数：10", units.join("\n\n"), FIRST],
    answers: ["accept", "reject"],
  });
  // A death in chapter 0 means before the book begins and is worded so, not as a chapter number.
  expect(sent(1)).toContain("不能再以活人身份出场的人：沈舟（本书开始前）、韩七（第2章）");
  expect(sent(2)).toContain("本卷请写约 12 章");
  expect(sent(2)).toContain("按每个单元标注的章数展开（合计 12 章，可±1 章微调）");
  expect(sent(2)).toContain("## 本卷情节配方");
  expect(sent(2)).not.toContain("## 卷内结构参考");
  expect(told().filter((text) => text.includes("单元章数合计"))).toEqual([]);
  expect(author.unused).toBe(0);
});

test("what the author compares has neither stars nor the model's polite lines", async () => {
  const units = [unit(1, "入卷", "4 章"), unit(2, "试错", "3 章"), unit(3, "决战", "3 章")].join("\n\n");
  // Puts stars around list labels and headings, the way models like to decorate the format that
  // was asked for.
  const bold = (text: string) => text.replace(/^- (.*?)：/gm, "- **$1：** ").replace(/^(#+) (.*)$/gm, "$1 **$2**");
  const { compared, author } = await plan({
    files: { "premise.md": PREMISE.replace(/4$/, "10") },
    settings: { plotDiversityEngine: true },
    replies: [
      "好的，以下是卷规划：\n\n## **第一卷 起**\n\n进城。\n**建议章数：** 10\n\n需要我继续展开各卷章纲吗？",
      `以下是第 1 卷的单元序列：\n\n${bold(units)}`,
      FIRST,
    ],
    answers: ["accept", "reject"],
  });
  // Checks the panel for the volume plan; the question below it checks the diff for the units,
  // which takes another path to the author.
  expect(compared).toEqual(["## 第一卷 起\n\n进城。\n建议章数：10"]);
  expect(author.questions[0]?.diff?.modified.split("\n").slice(0, 2)).toEqual([
    "### 第1单元 入卷：单元1",
    "- 章数：4 章",
  ]);
});

const REVIEW = "## 编辑判定\n- 判定：建议修订\n- 总评：第二卷太短。";
/**
 * Must match the label of the choice word for word, since it serves both as the expected choice
 * and as the answer.
 */
const REVISE = "按评审意见修订卷规划（带着评审意见重新生成，之后照常展开各卷）";

// The requests are plan, review, revised plan, first volume, second volume. Looking at the full
// review and going back costs no request, and 过河 in the last one proves that the revision was
// expanded.
test("the editor's review can change the plan before chapters are paid for", async () => {
  const { sent, author, told } = await plan({
    settings: { outlineEditorReview: true },
    replies: [VOLUMES, REVIEW, VOLUMES.replace("出城。", "过河。"), FIRST, SECOND],
    answers: ["查看完整评审意见", "返回", REVISE, "accept", "reject"],
  });
  expect(author.questions[0]).toMatchObject({
    text: "资深编辑卷规划评审 · 判定：建议修订",
    choices: [REVISE, expect.anything(), expect.anything()],
  });
  expect(sent(2)).toContain(`## 上一版卷规划\n${VOLUMES}\n\n## 资深编辑对上一版卷规划的评审意见\n## 编辑判定`);
  expect(sent(4)).toContain("## 本卷走向\n过河。");
  expect(told()).toEqual(["已放弃本次生成，旧大纲保持不变。"]);
});

const TEMPLATE =
  "# 题材模板：都市\n## 创作要求\n### 核心冲突\n母亲住院。他想守住这个家。\n## 黄金三章\n1. 第 1 章：为一笔小钱低头。\n2. 第 2 章：还钱。";

// The old opening goes only if the premise no longer shares a sentence with the template's
// conflict and the opening still reads as the template has it.
test.each([
  ["goes with the template's story", "翻墙的人。", "为一笔小钱低头", false],
  ["stays with a sentence of it", "母亲住院。", "为一笔小钱低头", true],
  ["stays when the author has changed a word", "翻墙的人。", "为一笔大钱低头", true],
])("a template's opening %s", async (_, conflict, beat, stays) => {
  const template = parseGenreTemplate(TEMPLATE);
  const inspiration = template ? templateOpeningInspiration(template).replace("为一笔小钱低头", beat) : "";
  const { title, volumes } = parseOutline(BOOK["outline.md"]);
  // Every volume gets the opening as its inspiration, as if it had been taken over from the
  // template earlier.
  const outline = {
    title,
    volumes: volumes.map((volume) => ({ ...volume, note: { free: [], brief: "", inspiration } })),
  };
  const book = await openBookAtWork({
    files: {
      "premise.md": `${PREMISE}\n\n## 核心冲突\n${conflict}\n`,
      "outline.md": serializeOutline(outline),
    },
    settings: { plotDiversityEngine: false, outlineEditorReview: false },
    replies: [VOLUMES, FIRST, SECOND],
    answers: ["accept", "继续"],
  });
  await book.store.writeFile(".assets/templates/dushi.md", TEMPLATE);
  await generateOutline(book.context, book.openCandidates);
  // Looks in the volume plan's request and the first volume's; the saved outline is the third
  // place where the opening could survive.
  const told = book.requests.map(({ body }) => JSON.stringify(body).includes(beat));
  expect([told[0], told[1], book.read("outline.md")?.includes(beat)]).toEqual([stays, stays, stays]);
  expect(book.told().filter((text) => text.includes("旧灵感"))).toEqual([]);
});

// The first request is the one for the shape. The second reply is no volume plan and ends the run,
// yet the shape is already saved in the premise.
test("a book without a story shape is offered one, and keeps it", async () => {
  const { read, author, sent } = await plan({
    files: { "premise.md": PREMISE.replace("## 故事形状\n重生\n\n", "") },
    replies: ["**故事形状**：《谜题》。", "好的。"],
    answers: [(question) => question.choices?.find((label) => label.startsWith("谜题（推荐）——"))],
  });
  expect(author.questions).toHaveLength(1);
  expect(read("premise.md")).toContain("## 故事形状\n\n谜题");
  expect(sent(0)).toContain("## 故事主线");
});

// Taking out the three summaries leaves chapters with texts and no plan. The refusal comes before
// any request is made.
test("imported chapters, which have no plan, get none over their texts unless the author insists", async () => {
  const imported = BOOK["outline.md"].replace(/^(?:林舟进城|城门落锁|翻墙而出)。\n/gm, "");
  const { read, requests, author } = await plan({ files: { "outline.md": imported }, answers: ["保持原样"] });
  expect(author.questions[0]?.text).toContain("这里有 3 章是写好了带进来的");
  expect(requests).toEqual([]);
  expect(read("outline.md")).toBe(imported);
});

// The plan has room for two chapters, so the third text finds no place. Its file must stay as it
// was, name included, while the first is renamed after its new title.
test("imported chapters that a new outline has no room for leave it, as he was told, and their files stay", async () => {
  const { read, author } = await plan({
    files: { "outline.md": BOOK["outline.md"].replace(/^(?:林舟进城|城门落锁|翻墙而出)。\n/gm, "") },
    replies: ["## 第一卷 起\n\n进城。\n建议章数：2", FIRST],
    answers: ["仍要重新规划", "accept", "继续"],
  });
  expect(author.questions[0]?.text).toContain("换章名、配梗概，规划里排不下的章会离开目录（正文文件还在）");
  expect(read("chapters/001-夜.md")).toContain("正文一");
  expect([read("outline.md")?.includes("翻墙"), read("chapters/003-翻墙.md")]).toEqual([
    false,
    BOOK["chapters/003-翻墙.md"],
  ]);
});
