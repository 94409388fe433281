import { expect, test } from "vitest";
import { openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import type { ScriptedAuthor } from "../../../testing/scripted-author.ts";
import type { ScriptedReply } from "../../../testing/scripted-provider.ts";
import { BOOK, textsByChapter } from "../../../testing/written-book.ts";
import { getGenerationTrace } from "../../chapters/trace/generation-traces.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../project/outline/outline-model.ts";
import { reviseOutlineVolume, reviseVolumeDiversity } from "./revise-volume.ts";
import { priorChapterLines } from "./volume-frame.ts";
import { extendOutlineRange, regenerateOutlineVolume } from "./volume-operations.ts";

const PREMISE = "# 创作要求\n\n## 一句话简介\n\n逃出城的人\n\n## 题材\n\n玄幻\n";

async function desk({ files, ...options }: WorkOptions) {
  const book = await openBookAtWork({ files: { "premise.md": PREMISE, ...files }, ...options });
  const sent = (at: number): string => book.requests[at]?.body.messages[1].content;
  return { ...book, sent };
}

const TWO_CHAPTERS = "### 渡口\n船没来。\n- 伏笔：收玉佩\n\n### 对岸\n他上了岸。";

test("more chapters are planned while the author goes on working in the outline", async () => {
  const book = await desk({ answers: ["accept"] });
  book.provider.answer(() => {
    // What he saves while the model writes must still be there afterwards.
    void book.store.writeFile("雨夜/outline.md", BOOK["outline.md"].replace("林舟进城。", "林舟进城，丢了马。"));
    return TWO_CHAPTERS;
  });
  await extendOutlineRange(book.context, { volumeIndex: 0, rangeCount: 2 });
  const outline = book.read("outline.md") ?? "";
  expect(outline).toContain("丢了马。");
  expect(outline).toContain("### 第5章 对岸");
  // Nobody has written the payoff yet.
  expect(book.read("foreshadowing.md")).toMatch(/## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：3\n- 回收章：4/);
  expect(book.told()).toEqual(["「第一卷 起」已续排第 4~5 章：本次 2 章，本卷现有 5 章。"]);
  expect(book.sent(0)).toContain("本次只排第 4~5 章（共 2 章）");
  expect(book.sent(0)).toContain("- 第3章 翻墙：翻墙而出。");
  expect(book.read("materials/情节引擎实验.md")).toContain("区间续排｜卷名：第一卷 起｜章：2");
});

test("chapters behind a volume that grows keep their clues, and are told by the numbers that they will have", async () => {
  const files = {
    "outline.md": `${BOOK["outline.md"]}\n## 第二卷 落\n\n### 第4章 过河\n\n水涨了。\n- 伏笔：埋断香\n`,
    "foreshadowing.md": "## 伏笔：断香\n- 状态：埋设\n- 埋设章：4\n",
  };
  const { context, sent } = await desk({ files, replies: [TWO_CHAPTERS], answers: ["reject"] });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(sent(0)).toContain("本次只排第 4~5 章");
  expect(sent(0)).toContain("- 第6章 过河：水涨了。");
  expect(sent(0)).toContain("「断香」");
});

test("planning on from a written chapter, it is told which of them are", async () => {
  const { context, sent } = await desk({ replies: [TWO_CHAPTERS], answers: ["继续续排", "reject"] });
  await extendOutlineRange(context, { volumeIndex: 0, from: 3, rangeCount: 2 });
  expect(sent(0)).toContain("## 本卷已经写成的章（正文已定）\n- 第3章 翻墙：出城。\n\n");
});

test("of an imported book nothing is known but its text: the plan goes on from how its last chapter ends", async () => {
  const { context, sent } = await desk({
    files: {
      "outline.md": BOOK["outline.md"].replace("翻墙而出。\n", ""),
      "recap.md": undefined,
      "chapters/003-翻墙.md": `<!-- cid:cccccccc -->\n${"雨下了一夜。".repeat(100)}\n\n船已经开了。\n`,
    },
    replies: [TWO_CHAPTERS],
    answers: ["reject"],
  });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  const [, ending = ""] = /\n- 第3章 翻墙：（结尾原文）……(.*)\n/.exec(sent(0)) ?? [];
  expect(ending).toMatch(/雨下了一夜。 船已经开了。$/);
  expect(ending.length).toBeLessThanOrEqual(300);
});

test("a list that begins with the chapters before it brings them in once", async () => {
  const replies = [`### 追兵\n城门落锁。\n\n### 翻墙\n他翻了出去。\n\n${TWO_CHAPTERS}`];
  const { context, store } = await desk({ replies, answers: ["accept"] });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(Object.values(textsByChapter(store))).toEqual(["正文一", "正文二", "正文三", "", ""]);
});

test("a new chapter may have the title of an old one", async () => {
  const replies = [TWO_CHAPTERS.replace("渡口", "追兵")];
  const { context, read } = await desk({ replies, answers: ["accept"] });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(read("outline.md")).toMatch(/第4章 追兵[^#]*船没来。[^#]*### 第5章 对岸/);
});

test("a plan that is given up takes its clues along", async () => {
  const clue = TWO_CHAPTERS.replace("收玉佩", "埋断香");
  const book = await desk({
    replies: [clue, "### 渡口\n船没来。\n\n### 对岸\n他上了岸。"],
    answers: ["accept", "accept"],
  });
  await extendOutlineRange(book.context, { volumeIndex: 0, rangeCount: 2 });
  expect(book.read("foreshadowing.md")).toContain("## 伏笔：断香");
  await extendOutlineRange(book.context, { volumeIndex: 0, from: 4, rangeCount: 2 });
  expect(book.read("foreshadowing.md")).toBe(BOOK["foreshadowing.md"]);
  expect(book.author.unused).toBe(0);
});

test("a clue of a written chapter stays, though the plan that named it again is given up", async () => {
  const outline = BOOK["outline.md"]
    .replace("翻墙而出。", "翻墙而出。\n- 伏笔：埋断香")
    .concat("\n### 第4章 渡口\n\n船没来。\n- 伏笔：埋断香\n");
  const ledger = "## 伏笔：断香\n- 状态：埋设\n- 埋设章：3\n";
  const { context, read } = await desk({
    files: { "outline.md": outline, "foreshadowing.md": ledger },
    replies: ["### 开端\n甲\n\n### 追兵\n乙\n\n### 翻墙\n丙"],
    answers: ["accept"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 0 });
  expect(read("outline.md")).not.toContain("断香");
  expect(read("foreshadowing.md")).toBe(ledger);
});

test("a new book's only chapter makes way for the first ones that are planned", async () => {
  const { context, sent, read } = await desk({
    files: {
      ...Object.fromEntries(Object.keys(BOOK).map((path) => [path, undefined])),
      "novel.json": BOOK["novel.json"],
      "outline.md": `# 雨夜\n\n## 第一卷\n\n### 第1章 待生成\n\n${PLACEHOLDER_CHAPTER_SUMMARY}\n`,
    },
    replies: [TWO_CHAPTERS],
    answers: ["accept", "继续"],
  });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(sent(0)).toContain("本次只排第 1~2 章");
  expect(sent(0)).not.toContain(PLACEHOLDER_CHAPTER_SUMMARY);
  expect(read("outline.md")).toMatch(/## 第一卷\n\n### 第1章 渡口[^#]+### 第2章 对岸/);
});

test("an outline that came back without its ids keeps the written texts", async () => {
  const { context, store, author } = await desk({
    files: { "outline.md": BOOK["outline.md"].replace(/ <!--.*-->/g, "") },
    replies: [TWO_CHAPTERS],
    answers: ["accept"],
  });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(textsByChapter(store)).toMatchObject({ aaaaaaaa: "正文一", bbbbbbbb: "正文二", cccccccc: "正文三" });
  expect(author.questions).toHaveLength(1);
});

const REORDERED = "### 翻墙\n甲\n\n### 新\n乙\n\n### 开端\n丙";

test("a rebuilt volume: texts follow their titles, then their order", async () => {
  const { context, store, told } = await desk({ replies: [REORDERED], answers: ["accept", "继续"] });
  await regenerateOutlineVolume(context, { volumeIndex: 0, volumeTitle: "第一卷 起", inspiration: "写雨" });
  expect(textsByChapter(store)).toEqual({ cccccccc: "正文三", bbbbbbbb: "正文二", aaaaaaaa: "正文一" });
  expect(store.text("雨夜/chapters/001-翻墙.md")).toContain("正文三");
  expect(store.text("雨夜/outline.md")).toContain("卷灵感：写雨");
  expect(told()).toEqual(["「第一卷 起」已重生成：3 章。"]);
});

test("a chapter that is dropped leaves its text to nobody, least of all to one that is new elsewhere", async () => {
  const last =
    "\n### 第4章 渡口 <!-- cid:dddddddd -->\n\n船没来。\n\n### 第5章 对岸 <!-- cid:eeeeeeee -->\n\n他上了岸。\n";
  const { context, store, read } = await desk({
    files: {
      "outline.md": BOOK["outline.md"] + last,
      "chapters/004-渡口.md": "<!-- cid:dddddddd -->\n正文四\n",
      "chapters/005-对岸.md": "<!-- cid:eeeeeeee -->\n正文五\n",
    },
    replies: ["进城，出城。", "### 开端\n甲\n\n### 客栈\n乙\n\n### 追兵\n丙\n\n### 翻墙\n丁\n\n### 对岸\n戊"],
    answers: ["accept", "accept", "继续"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "删掉渡口，开端后面加一章" });
  expect(Object.values(textsByChapter(store))).toEqual(["正文一", "", "正文二", "正文三", "正文五"]);
  expect(read("chapters/004-渡口.md")).toContain("正文四");
});

test.each([
  ["the comparison", ["reject"], "已放弃本次重生成，大纲保持不变。", 1],
  ["the change of files", ["accept", undefined], "已取消结构影响确认，大纲保持不变。", 1],
])("declining %s leaves the book as it was", async (_, answers, notice, copies) => {
  const { context, read, told, leftovers } = await desk({ replies: [REORDERED], answers });
  await regenerateOutlineVolume(context, { volumeIndex: 0 });
  expect(read("outline.md")).toBe(BOOK["outline.md"]);
  expect(told()).toEqual([notice]);
  expect(leftovers()).toHaveLength(copies);
  expect(getGenerationTrace("雨夜", "volume:1")?.status).toBe("rejected");
});

test("a chapter that has only a clue below its aim is told by the aim", () => {
  const planned = { index: 45, title: "灯市", purpose: "交换证物", summary: "- 伏笔：埋红绳" };
  expect(priorChapterLines([planned])).toBe("- 第1章 灯市：目的：交换证物");
});

test("a volume of thousands of chapters is told by its last ones", () => {
  const chapters = Array.from({ length: 2000 }, (_, at) => ({ index: at + 1, title: "夜", summary: "雨".repeat(60) }));
  const lines = priorChapterLines(chapters).split("\n");
  expect(lines.at(-1)).toMatch(/^- 第2000章 夜：雨+…$/);
  expect(lines[0]).toBe(`（第 1~${2001 - lines.length} 章略）`);
  expect(lines.length).toBeGreaterThan(100);
  expect(lines.length).toBeLessThan(150);
});

test("the page may end at any moment: what was paid for has a copy until it is in the outline", async () => {
  const book = await desk({ replies: [TWO_CHAPTERS], answers: ["reject"] });
  const copies: number[] = [];
  book.store.beforeCall = ({ path, operation }) => {
    const isPaid = book.requests.length > 0 && !book.author.questions.length;
    if (isPaid && operation === "readFile" && path.endsWith("outline.md")) copies.push(book.leftovers().length);
  };
  await extendOutlineRange(book.context, { volumeIndex: 0, rangeCount: 2 });
  expect(copies.length).toBeGreaterThan(0);
  expect(new Set(copies)).toEqual(new Set([1]));
});

test("an accepted list that can't be written is kept, and he is told where", async () => {
  const { context, store, told, leftovers } = await desk({ replies: [TWO_CHAPTERS], answers: ["accept"] });
  store.beforeCall = ({ path, operation }) => {
    if (operation === "writeFile" && path.endsWith("outline.md")) throw new Error("存储空间不足");
  };
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(leftovers()).toEqual(["pending-续排 · 第一卷 起.raw.md"]);
  expect(told()).toEqual([expect.stringMatching(/存储空间不足.*这一版仍保留在存档中，下次打开项目可取回或删除。$/)]);
});

test("whoever stops a list that goes on behind the output limit compares what is there", async () => {
  const book = await desk({ answers: ["accept"] });
  book.provider.answer((_, at) => {
    if (at === 0) return { text: TWO_CHAPTERS, finishReason: "length" };
    book.author.cancel();
    return { text: "", ending: "silence" };
  });
  await extendOutlineRange(book.context, { volumeIndex: 0, rangeCount: 3 });
  expect(book.told()[0]).toBe("本卷输出被截断，章节列表可能不完整。请在 diff 中确认后再决定是否接受。");
  expect(book.read("outline.md")).toContain("### 第5章 对岸");
  expect(book.leftovers()).toEqual([]);
});

test("a change of the chapters under the model's hands keeps the reply, and the outline", async () => {
  const book = await desk({});
  const edited = BOOK["outline.md"].replace("第2章 追兵", "第2章 追兵到了");
  book.provider.answer(() => {
    void book.store.writeFile("雨夜/outline.md", edited);
    return REORDERED;
  });
  await regenerateOutlineVolume(book.context, { volumeIndex: 0 });
  expect(book.read("outline.md")).toBe(edited);
  expect(book.told()[0]).toBe("无法规划大纲联动：大纲在本次操作期间被外部修改，请重新执行。");
  expect(book.leftovers()).toEqual([expect.stringMatching(/^outline-volume-/)]);
  expect(getGenerationTrace("雨夜", "volume:1")?.status).toBe("failed");
});

test("chapters before any volume: he picks the volume that he means", async () => {
  const { context, told } = await desk({
    files: { "outline.md": "# 雨夜\n\n### 第1章 序\n\n甲\n\n## 第一卷 起\n\n### 第2章 夜\n\n乙\n" },
    replies: ["### 夜\n丙"],
    answers: ["第2卷 第一卷 起（1 章）", "reject"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 0, volumeTitle: "正文" });
  expect(told()).toEqual(["已放弃本次重生成，大纲保持不变。"]);
});

test("a volume that moved while its dialog was open is left alone", async () => {
  const { context, told, requests } = await desk({});
  await regenerateOutlineVolume(context, { volumeIndex: 0, volumeTitle: "第二卷 落" });
  expect(told()).toEqual(["大纲在打开弹窗期间被修改，卷已错位；请刷新工作台后重试。"]);
  expect(requests).toEqual([]);
});

const AIMS = [
  "# 雨夜\n\n## 第一卷 起\n\n卷走向：进城。\n",
  "### 第1章 夜 <!-- cid:aaaaaaaa -->\n\n细度：目的\n- 目的：进城\n- 钩子：悬念未解｜门响了\n",
  "### 第2章 灯 <!-- cid:bbbbbbbb -->\n\n细度：目的\n- 目的：点灯\n\n",
].join("\n");

/** The first `written` chapters have a text. The second volume, from chapter 35 on, stands by its aims. */
function twoVolumes(written: number): WorkOptions["files"] {
  const id = (index: number) => `aaaaaa${String(index).padStart(2, "0")}`;
  const chapter = (index: number, plan: string) => `### 第${index}章 夜${index} <!-- cid:${id(index)} -->\n\n${plan}\n`;
  const numbers = Array.from({ length: 67 }, (_, at) => at + 1);
  const first = numbers.slice(0, 34).map((index) => chapter(index, "雨一直下。"));
  const second = numbers.slice(34).map((index) => chapter(index, `细度：目的\n- 目的：点灯${index}`));
  const files = numbers
    .slice(0, written)
    .map((index) => [`chapters/${String(index).padStart(3, "0")}-夜${index}.md`, `<!-- cid:${id(index)} -->\n正文\n`]);
  return {
    ...Object.fromEntries(Object.keys(BOOK).map((path) => [path, undefined])),
    "novel.json": BOOK["novel.json"],
    "outline.md": ["# 雨夜\n", "## 第一卷 起\n", ...first, "## 第二卷 落\n", ...second].join("\n"),
    ...Object.fromEntries(files),
  };
}

test.each([
  ["within reach of the last written one", 25, "本卷章纲排到「细纲」档"],
  ["far from being written", 20, "本卷章纲只排到「目的」档"],
  ["in part written", 36, "本卷章纲排到「细纲」档"],
])("a volume of aims %s is planned anew", async (_, written, depth) => {
  const { context, sent } = await desk({
    files: twoVolumes(written),
    settings: { outlineFrontierWindow: 10 },
    replies: ["### 灯\n点灯。", "### 灯\n点灯。"],
    answers: ["reject", "reject"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 1 });
  expect(sent(0)).toContain(depth);
  // Behind the volume's end nothing is to be written for a long time.
  await extendOutlineRange(context, { volumeIndex: 1 });
  expect(sent(1)).toContain("本卷章纲只排到「目的」档");
});

test("a written chapter of which only its plan is known keeps it to the letter", async () => {
  const plan = "细度：细纲\n- 目的：落锁\n- 钩子：悬念未解｜门响了\n- 钩子：或者灯灭了\n\n城门落锁。";
  const { context, read } = await desk({
    files: { "outline.md": BOOK["outline.md"].replace("城门落锁。", plan) },
    replies: ["### 开端\n甲\n\n### 追兵\n乙\n\n### 翻墙\n丙"],
    answers: ["accept"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 0 });
  const outline = read("outline.md") ?? "";
  expect(outline).toContain(`### 第2章 追兵 <!-- cid:bbbbbbbb -->\n\n${plan}\n\n### 第3章`);
  expect([outline.includes("甲"), outline.includes("丙")]).toEqual([true, true]);
});

test("chapters planned by their aims are revised as such", async () => {
  const chapters = "### 雨夜\n- 目的：进城\n- 钩子：悬念未解｜门响了\n\n### 灯\n细度：目的\n- 目的：点灯";
  const { context, sent, read, told } = await desk({
    files: { "outline.md": AIMS },
    replies: ["卷走向：进城。", chapters],
    answers: ["accept", "继续"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, volumeTitle: "第一卷 起", instruction: "第一章换个名字" });
  expect(sent(1)).toContain("第1章 夜\n细度：目的\n- 目的：进城\n- 钩子：悬念未解｜门响了");
  expect(sent(1)).toContain("本卷章纲只排到「目的」档");
  expect(read("outline.md")).toBe(AIMS.replace("第1章 夜", "第1章 雨夜"));
  expect(told()).toEqual([
    "AI 认为卷走向无需调整，直接按修改要求展开章节列表。",
    "「第一卷 起」已按修改要求更新：2 章。",
  ]);
});

test("a revision takes nothing away from the chapters that are worked out further than the rest", async () => {
  const worked = "细度：成稿\n- 目的：开门\n\n他推开了门。\n- 伏笔：埋铜钥\n- 节拍：门响 ｜ 目标：进屋";
  const outline = `${AIMS}### 第3章 门 <!-- cid:cccccccc -->\n\n${worked}\n\n`;
  const { context, sent, read } = await desk({
    files: { "outline.md": outline },
    replies: ["进城。", "### 夜\n- 目的：出城\n\n### 灯\n- 目的：点灯\n\n### 门\n- 目的：开门"],
    answers: ["accept", "继续"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "第一章改成出城" });
  expect(sent(1)).toContain("第3章 门\n细度：成稿\n- 目的：开门\n他推开了门。");
  expect(sent(1)).toContain("\n\n第 1~3 章已经写成正文：次序和标题照旧；");
  expect(sent(1)).toContain("本卷各章的细度不一样");
  expect(read("outline.md")).toBe(outline.replace("目的：进城", "目的：出城"));
});

test.each([
  ["says that the others stay", "### 追兵\n有人追来。\n\n（其余章节保持不变）"],
  ["calls each of the others unchanged", "### 开端\n（不变）\n\n### 追兵\n有人追来。\n\n### 翻墙\n同原文"],
  ["says so in their headings", "### 开端（不变）\n\n### 追兵\n有人追来。\n\n### 翻墙（同原大纲）"],
  ["says so before their titles", "### 【不变】开端\n\n### 【修改】追兵\n有人追来。\n\n### 翻墙\n……"],
  ["says nothing of the others", "### 章节列表\n\n#### 追兵\n有人追来。", "留着"],
])("a revision of one chapter that %s leaves them alone", async (_, reply, ...answers) => {
  const outline = BOOK["outline.md"].replace(
    "林舟进城。",
    "林舟进城。\n\n他自己记的：马是借的。\n- 节拍：验身 ｜ 约800字",
  );
  const { context, read, told } = await desk({
    files: { "outline.md": outline.replace("## 第一卷 起\n", "## 第一卷 起\n\n卷走向：出城。\n") },
    replies: ["卷走向保持不变。", reply],
    answers: [...answers, "accept", "继续"],
  });
  const before = read("outline.md");
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "第二章改成有人追来" });
  expect(read("outline.md")?.trim()).toBe(before?.replace("城门落锁。", "有人追来。").trim());
  expect(told().at(-1)).toBe("「第一卷 起」已按修改要求更新：3 章。");
});

test("a chapter that a revision passes over keeps its lines, though most others are worked out less", async () => {
  const outline = `${AIMS}### 第3章 门 <!-- cid:cccccccc -->\n\n他推开了门。\n> 门是借的。\n\n\n`;
  const { context, read } = await desk({
    files: { "outline.md": outline },
    replies: ["进城。", "### 夜\n- 目的：出城\n\n（其余章节保持不变）"],
    answers: ["accept", "继续"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "第一章改成出城" });
  expect(read("outline.md")).toBe(outline.replace("目的：进城", "目的：出城"));
});

test("new chapters without titles go behind others without", async () => {
  const { context, read } = await desk({
    files: { "outline.md": BOOK["outline.md"].replace(/ (?:开端|追兵|翻墙)(?= <)/g, "") },
    replies: ["### 第4章\n船没来。\n\n### 对岸\n他上了岸。"],
    answers: ["accept", "继续"],
  });
  await extendOutlineRange(context, { volumeIndex: 0, rangeCount: 2 });
  expect(read("outline.md")).toMatch(/翻墙而出。\n\n### 第4章 <!-- \S+ -->\n\n船没来。\n\n### 第5章 对岸/);
});

test("what he saves while he is asked about the other chapters stays", async () => {
  const book = await desk({ replies: ["不变", "### 追兵\n有人追来。"] });
  const edited = BOOK["outline.md"].replace("林舟进城。", "林舟骑马进城。");
  const decide = async () => {
    await book.store.writeFile("雨夜/outline.md", edited);
    return "留着";
  };
  book.author.expect(decide, "accept");
  await reviseOutlineVolume(book.context, { volumeIndex: 0, instruction: "第二章改成有人追来" });
  expect(book.read("outline.md")?.trim()).toBe(edited.replace("城门落锁。", "有人追来。").trim());
});

test.each([
  ["beside one that was there", "### 开端（不变）\n\n### 渡口\n起火。\n\n（其余章节保持不变）", "### 第2章 渡口"],
  [
    "behind most of them",
    "### 开端（不变）\n### 追兵（不变）\n### 渡口\n起火。\n（其余章节保持不变）",
    "### 第3章 渡口",
  ],
  ["of which nobody knows where it belongs", "### 渡口\n起火。\n\n（其余章节保持不变）", "### 第4章 渡口"],
  [
    "that comes with others",
    "### 渡口\n起火。\n### 过河\n船漏。\n### 上岸\n天亮。\n（其余章节保持不变）",
    "### 第4章 渡口",
  ],
])("a new chapter %s takes no other one's place", async (_, reply, heading) => {
  const { context, read } = await desk({ replies: ["不变", reply], answers: ["accept", "继续"] });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "加一章渡口起火" });
  const outline = read("outline.md") ?? "";
  for (const cid of ["开端 <!-- cid:aaaaaaaa", "追兵 <!-- cid:bbbbbbbb", "翻墙 <!-- cid:cccccccc"])
    expect(outline).toContain(cid);
  expect(outline).toContain(heading);
});

test.each([
  ["planned anew", ["### 渡口\n船没来。\n\n### 对岸\n他上了岸。"]],
  ["revised", ["不变", "（前三章已写成，保持不变）\n\n### 渡口\n船没来。\n\n### 对岸\n他上了岸。"]],
])("new chapters take no written text, where the list that is %s leaves out whose it is", async (_, replies) => {
  const { context, store, read } = await desk({ replies, answers: ["accept"] });
  const texts = textsByChapter(store);
  if (replies.length === 1) await regenerateOutlineVolume(context, { volumeIndex: 0 });
  else await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "后面走水路" });
  expect(textsByChapter(store)).toMatchObject(texts);
  expect(read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "追兵", "翻墙", "渡口", "对岸"]);
});

test("chapters that are planned anew from the second on leave the written ones among them", async () => {
  const { context, store, read } = await desk({ replies: [TWO_CHAPTERS], answers: ["accept"] });
  const texts = textsByChapter(store);
  await extendOutlineRange(context, { volumeIndex: 0, from: 2, rangeCount: 2 });
  expect(textsByChapter(store)).toMatchObject(texts);
  expect(read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "追兵", "翻墙", "渡口", "对岸"]);
});

test("a chapter that he begins while its volume is planned anew stays, with its text", async () => {
  const path = "chapters/003-翻墙.md";
  const book = await desk({ files: { [path]: undefined }, answers: ["accept"] });
  book.provider.answer(() => {
    void book.store.writeFile(`雨夜/${path}`, BOOK[path]);
    return `### 开端\n他进城。\n\n### 追兵\n有人追来。\n\n${TWO_CHAPTERS}`;
  });
  await regenerateOutlineVolume(book.context, { volumeIndex: 0 });
  expect(textsByChapter(book.store)).toMatchObject({ cccccccc: "正文三" });
  expect(book.read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "追兵", "翻墙", "渡口", "对岸"]);
});

test("a volume in which nobody can tell the chapters apart stays, and the reply is kept", async () => {
  const outline = BOOK["outline.md"].replace(/追兵|翻墙(?= <)/g, "夜");
  const { context, read, told, leftovers } = await desk({
    files: { "outline.md": outline },
    replies: ["不变", "### 夜\n有人追来。"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "改成有人追来" });
  expect(read("outline.md")).toBe(outline);
  expect(leftovers().map(read)).toEqual(["### 夜\n有人追来。"]);
  expect(told().at(-1)).toMatch(/^「第一卷 起」里有几章同名或没有标题，.*保存到 雨夜\/outline-volume-revise-.*。$/);
});

/** As an import leaves them: nothing but titles. */
const IMPORTED = BOOK["outline.md"].replace(/^(?:林舟进城|城门落锁|翻墙而出)。\n/gm, "");

test.each([
  ["重生成后，它们都留在本卷，正文不变，新排的章接在后面", "仍要重生成", regenerateOutlineVolume],
  ["修改后，除了你要去掉的，它们都留在本卷，正文不变", "仍要修改", reviseOutlineVolume],
])("imported chapters are in for what he is told: %s", async (promise, goOn, command) => {
  const book = await desk({ files: { "outline.md": IMPORTED } });
  const texts = textsByChapter(book.store);
  book.provider.answer((request) =>
    request.body.messages[1].content.includes("卷走向（现状）") ? "不变" : TWO_CHAPTERS,
  );
  book.author.expect(goOn, "accept");
  await command(book.context, { volumeIndex: 0, instruction: "后面走水路" });
  expect(book.author.questions[0]?.text).toContain(promise);
  expect(textsByChapter(book.store)).toMatchObject(texts);
  expect(book.read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "追兵", "翻墙", "渡口", "对岸"]);
});

test("an imported chapter without a title gets the one that stands in its place", async () => {
  const chapters = ["开端", "夜追", "翻墙", "渡口"].map((title) => `### ${title}\n另编${title}。`);
  const { context, store, read } = await desk({
    files: { "outline.md": IMPORTED.replace("第2章 追兵", "第2章") },
    replies: [chapters.join("\n")],
    answers: ["仍要重生成", "accept", "继续"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 0 });
  expect(read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "夜追", "翻墙", "渡口"]);
  expect(Object.values(textsByChapter(store))).toEqual(["正文一", "正文二", "正文三", ""]);
});

test("titles alone change nothing else", async () => {
  const replies = ["不变", "### 入城\n### 追兵 → 落锁\n### 出城\n\n（各章梗概保持不变）"];
  const { context, read } = await desk({ replies, answers: ["accept", "继续"] });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "换标题" });
  const renamed = BOOK["outline.md"].replace("开端", "入城").replace("追兵", "落锁").replace("翻墙 <", "出城 <");
  expect(read("outline.md")?.trim()).toBe(renamed.trim());
});

test("a volume without a direction is revised without one", async () => {
  const { context, read } = await desk({ replies: ["不变", REORDERED], answers: ["accept", "继续"] });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "换个次序" });
  expect(read("outline.md")).not.toContain("卷走向");
  expect(read("outline.md")).not.toBe(BOOK["outline.md"]);
});

test("both steps of a revision know who is dead", async () => {
  const { context, sent } = await desk({
    files: { "entities.md": "## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：2\n" },
    replies: ["出城。", REORDERED],
    answers: ["accept", "reject"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "改成出城" });
  const death = "不能再以活人身份出场的人：韩七（第2章）";
  expect([sent(0), sent(1)].map((request) => request.includes(death))).toEqual([true, true]);
});

test("a small volume can be revised however long the replies may be", async () => {
  const { context, requests } = await desk({
    settings: { maxOutputTokens: 65_536 },
    replies: ["出城。"],
    answers: ["reject"],
  });
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "改成出城" });
  expect(requests).toHaveLength(1);
});

test.each<[string, (author: ScriptedAuthor) => ScriptedReply]>([
  ["fail", () => ({ status: 401, body: "no" })],
  [
    "are cancelled",
    (author) => {
      author.cancel();
      return { text: "", ending: "silence" };
    },
  ],
])("an accepted direction is kept when its chapters %s", async (_, reply) => {
  const { context, read, leftovers, provider, author } = await desk({
    answers: [({ diff }) => (diff?.modified === "出城。" ? "accept" : "reject")],
  });
  provider.answer((_request, at) => (at === 0 ? "本卷走向：出城。\n节奏相位：攀升" : reply(author)));
  await reviseOutlineVolume(context, { volumeIndex: 0, instruction: "改成出城" });
  expect(read("outline.md")).toBe(BOOK["outline.md"]);
  expect(leftovers()).toEqual([expect.stringMatching(/^pending-AI 修改本卷 · 卷走向/)]);
});

test("a volume without a finding is not rearranged", async () => {
  const { context, told, requests } = await desk({});
  await reviseVolumeDiversity(context, { volumeIndex: 0 });
  expect(told()).toEqual(["「第一卷 起」情节多样性体检通过（覆盖 0/8 类，最长连续同型 3 章），无需重排。"]);
  expect(requests).toEqual([]);
});

test("volume 31 can be planned, without a recipe", async () => {
  const volumes = Array.from({ length: 31 }, (_, at) => `## 第${at + 1}卷 甲\n\n### 第${at + 1}章 乙${at}\n\n丙\n`);
  const { context, sent, told } = await desk({
    files: { "outline.md": `# 雨夜\n\n${volumes.join("\n")}` },
    replies: ["### 终\n完。"],
    answers: ["reject"],
  });
  await regenerateOutlineVolume(context, { volumeIndex: 30 });
  expect(sent(0)).toContain("第31卷「第31卷 甲」");
  expect(sent(0)).not.toContain("本卷情节配方");
  expect(told()).toEqual(["已放弃本次重生成，大纲保持不变。"]);
});

const SCENES = "- 节拍：阴九放毒 ｜ 目标：废掉他\n- 节拍：林舟险胜阴九\n";
/** With all that authors have below a plot. */
const NOTED = BOOK["outline.md"]
  .replace("## 第一卷 起\n", "## 第一卷 起\n\n卷走向：他要出城。\n\n> 不写京城\n")
  .replace("林舟进城。\n", "细度：细纲\n- 钩子：马丢了\n\n林舟进城。\n- 视角：林舟\n- 伏笔：埋 铜钥\n> 马是借的\n")
  .replace("翻墙而出。\n", `林舟在墙下对阵阴九，险胜。\n${SCENES}备注：雨别停\n`);
const COPY =
  "### 开端\n细度：细纲\n林舟进城。\n- 钩子：悬念未解｜马丢了\n- 伏笔：埋铜钥\n\n### 追兵\n细度：细纲\n城门落锁。\n- 钩子：代价逼近｜马蹄近了\n";

test.each([
  ["最后加一章", "\n### 翻墙\n林舟在墙下对阵阴九，险胜。\n\n### 对岸\n他上了岸。", NOTED],
  ["第3章的对手换成秦岳", "\n### 翻墙\n林舟在墙下对阵秦岳，险胜。", NOTED.replace(SCENES, "").replace("阴九", "秦岳")],
])("what a wish doesn't speak of is as it was, to the last line: %s", async (instruction, list, expected) => {
  const replies = ["他要出城。", COPY + list];
  const book = await desk({ files: { "outline.md": NOTED }, replies, answers: Array(2).fill("accept") });
  await reviseOutlineVolume(book.context, { volumeIndex: 0, instruction });
  expect(book.read("outline.md")?.replace(/\n### 第4章.*/s, "")).toBe(expected);
});

test("another opponent under a new title: the old one's scenes go, and the author's notes stay", async () => {
  const scenes = "节拍：\n- 阴九放毒\n- 林舟反杀\n\n";
  const outline = BOOK["outline.md"]
    .replace("## 第一卷 起\n", "## 第一卷 起\n\n卷走向：他要出城。\n\n备注：不写京城\n")
    .replace("城门落锁。\n", "城门落锁。\n\n节拍：\n- 守卫验身\n\n备注：雨别停\n")
    .replace("翻墙而出。\n", `他在墙下对阵阴九。\n\n${scenes}> 对手戏要短\n`);
  const list = "### 开端\n林舟进城。\n\n### 追兵\n城门落锁。\n\n### 算账\n秦岳拦在门口，要他把旧账一笔笔念完。";
  const files = { "outline.md": outline };
  const book = await desk({ files, replies: ["他要出城。", list], answers: ["accept", "继续"] });
  await reviseOutlineVolume(book.context, { volumeIndex: 0, instruction: "第3章的对手换成秦岳，不要阴九" });
  const plot = "秦岳拦在门口，要他把旧账一笔笔念完。";
  const expected = outline.replace("翻墙 <", "算账 <").replace("他在墙下对阵阴九。", plot).replace(scenes, "");
  expect(book.read("outline.md")).toBe(expected);
});
