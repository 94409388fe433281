import { expect, test } from "vitest";
import { cpuTime } from "../../../../testing/cpu-time.ts";
import { createTestContext } from "../../../../testing/test-context.ts";
import { listChapters } from "../../../platform/book/chapter-store.ts";
import { loadProject } from "../../../platform/book/project-loader.ts";
import type { ToastStack } from "../../feedback/toast-stack.ts";
import { listBookFolders } from "../known-books.ts";
import { inNumberedOrder } from "./file-order.ts";
import { importWrittenChapters } from "./import-chapters.ts";
import { buildChapterImportPlan, renderChapterImportSummary } from "./import-plan.ts";

const plan = (...texts: string[]) =>
  buildChapterImportPlan(texts.map((text, at) => ({ name: `${String.fromCharCode(97 + at)}.txt`, text })));
const titles = (text: string) => plan(text).chapters.map(({ title }) => title);

test.each([
  [
    "numerals, digits and any of the three words",
    "第1章：开端\n甲\n## 第 ２０ 回 夜雨\n乙\n第三节\n丙",
    ["开端", "夜雨", ""],
  ],
  ["a sentence about a chapter is no heading", "第一章 初到\n第三章的内容我们下次再讲。\n甲", ["初到"]],
  [
    "a title may ask or exclaim",
    "第一章 你是谁？\n甲\n第二章：快走！\n乙\n第三章他走了吗？\n第一回，他输了！\n丙",
    ["你是谁？", "快走！"],
  ],
  ["nor is a round of a fight, nor a lesson", "第一章 初到\n第二回合\n第三节课\n甲", ["初到"]],
  ["nor is a long line", `第一章 初到\n甲\n第二章${"长".repeat(60)}`, ["初到"]],
  ["English chapters need a blank before the number", "Chapter 12 - The Storm\n甲\nChapter12 乙", ["The Storm"]],
  [
    "the volume may stand on the chapter's line",
    "正文 第一章 初到\n甲\n第一卷 少年游 第2章 重逢\n乙\n卷二第三章：离城\n丙\n正文里提到第三章\n丁",
    ["初到", "重逢", "离城"],
  ],
  [
    "what comes before and after the numbered ones",
    "楔子\n甲\n第一章 初到\n尾声渐渐远了\n乙\n番外一：她\n丙",
    ["楔子", "初到", "番外一：她"],
  ],
  [
    "headings in bold or in brackets",
    "**第一章 初到**\n甲\n【第二章】重逢\n乙\n【尾声】\n丙",
    ["初到", "重逢", "尾声"],
  ],
  ["without numbered ones that is no heading", "甲\n尾声\n乙", ["a"]],
  ["volumes stay in the text", "第一章 初到\n甲\n第一卷 风起\n第二章 重逢\n乙", ["初到", "重逢"]],
  ["Markdown headings split where no chapter is numbered", "前言\n# 一\n甲\n### 二 \n乙\n#### 三\n丙", ["一", "二"]],
  ["a single heading is the title of the whole", "# 旧稿\n甲", ["a"]],
  ["a file without headings is a chapter", "\n\n　　甲\n乙\n", ["a"]],
  ["a file of another book brings no mark along", "<!-- cid:abcd1234 -->\n　　甲", ["a"]],
])("chapters: %s", (_, text, expected) => expect(titles(text)).toEqual(expected));

const CONTENTS = "目录\n第一卷 檐下\n第一章 初到\n第二章 再来\n第二卷 河上\n第三章 上船\n第四章 靠岸\n";
const BOOK = CONTENTS.replace("目录\n", "").replace(/^第.章.*$/gm, "$&\n　　雨下了一夜");

test.each(["", "正文\n", "正文卷\n", "------\n", "**正文**\n\n　　＊ ＊ ＊\n"])(
  "a table of contents with volumes is no row of chapters, with %j below it",
  (between) => {
    const { chapters, skippedEmpty } = plan(CONTENTS + between + BOOK);
    expect(chapters.map(({ title }) => title)).toEqual(["初到", "再来", "上船", "靠岸"]);
    expect(chapters[1]?.body).toBe("　　雨下了一夜\n第二卷 河上");
    expect(skippedEmpty).toBe(4);
  },
);

test("a chapter may consist of a single short line", () => {
  expect(titles("第一章 甲\n……\n第二章 乙\n第一部电影散场了。\n第三章 丙\n他走了")).toEqual(["甲", "乙", "丙"]);
});

test("the number in a file's name is no part of the chapter's title", () => {
  const { chapters } = buildChapterImportPlan([{ name: "第3章 雨夜.txt", text: "甲" }]);
  expect(chapters[0]?.title).toBe("雨夜");
});

test("files count on in the order in which they were picked", () => {
  const { chapters, mode, fileCount } = plan("第一章 甲\n一", " \n", "二");
  expect(chapters.map(({ index, title, body }) => [index, title, body])).toEqual([
    [1, "甲", "一"],
    [2, "c", "二"],
  ]);
  expect([mode, fileCount]).toEqual(["chapter", 2]);
});

test.each([
  ["numbered chapters", ["第1章 雨", "第10章 夜", "第2章 灯"], ["第1章 雨", "第2章 灯", "第10章 夜"]],
  ["chapters of volumes", ["第二卷第一章", "第一卷第三章"], ["第一卷第三章", "第二卷第一章"]],
  ["ranges", ["旧稿101-200", "旧稿1-100"], ["旧稿1-100", "旧稿101-200"]],
  ["names without a number", ["乙", "甲"], ["乙", "甲"]],
  ["not all numbered", ["第2章", "番外", "第1章"], ["第2章", "番外", "第1章"]],
])("the order of picked files: %s", (_, picked, ordered) =>
  expect(inNumberedOrder(picked.map((name) => ({ name }))).map(({ name }) => name)).toEqual(ordered),
);

test("headings over 40,000 blanks don't hold up the import", async () => {
  const blanks = " ".repeat(40_000);
  const files = [
    `#${blanks}甲${blanks}乙\n第一章${blanks}\n${"第".repeat(40_000)}`,
    `# 一${"、".repeat(40_000)}\n# 二`,
  ];
  expect(await cpuTime(() => plan(...files))).toBeLessThan(500);
});

const OLD_DRAFT = "内容简介\n第一章 初到\n\n　　他推开门。\n　　没有人。\n\n第二章：重逢\n　　她来了。\n第三章\n";

async function importFile(text: string, ...answers: (string | undefined)[]) {
  const device = await createTestContext({ answers });
  const said: string[] = [];
  const say = (message: string) => void said.push(message);
  const deps = {
    ctx: device.context,
    interaction: device.author,
    toasts: { info: say, warn: say, error: say } as unknown as ToastStack,
    onOpenProject: async () => true,
    onProjectRemoved: async () => {},
  };
  return { ...device, said, run: () => importWrittenChapters(deps, [new File([text], "旧稿.txt")]) };
}

test("what was written elsewhere becomes a book with every text as it was", async () => {
  const { run, store, said, author } = await importFile(OLD_DRAFT, "确认，导入 2 章", " 旧城 ");
  expect(await run()).toBe("旧城");
  expect(author.questions.map(({ text }) => text)).toEqual([
    [
      "将按这个方式建一个新项目（原文一个字都不改，先落盘再逐章核对）：",
      "· 章节：2 章 / 13 字（最短 4 · 中位 9 · 最长 9）",
      "· 认章方式：「第N章」标题行（1 个文件）",
      "· 章序：按出现顺序重排 1~2（「初到」→「重逢」）",
      "· 跳过 1 处有标题但没有正文的片段（多半是目录或占位标题）",
      "· 开头前言 12 字 → 存进素材箱「正文导入-前言.md」",
      "· 设定仍是空的：人物/世界观用概览的「同步设定增量」从正文反向补，实体词表/时间线/伏笔台账走检查中心和设定页的「提取」",
      "  （两处都会逐份 diff 给你确认，拒绝就原文件不变；导入本身不花 token）",
      "共 13 字。确认后输入书名即可建项目。",
    ].join("\n"),
    "导入已有正文：书名",
  ]);
  const project = await loadProject(store, "旧城");
  const chapters = await listChapters(project);
  expect(chapters.map(({ path, content }) => [path, content])).toEqual([
    ["旧城/chapters/001-初到.md", "　　他推开门。\n　　没有人。"],
    ["旧城/chapters/002-重逢.md", "　　她来了。"],
  ]);
  expect(project.outline.volumes[0]?.chapters.map(({ id }) => id)).toEqual(chapters.map(({ id }) => id));
  expect(store.text("旧城/materials/正文导入-前言.md")).toContain(
    "（来源：旧稿.txt）。\n> 原文原样保留，可手动归入设定或删掉。\n\n## 旧稿.txt\n\n内容简介\n",
  );
  expect(said).toEqual([expect.stringMatching(/^已导入 2 章 \/ 13 字到「旧城」。设定还是空的/)]);
});

test("the words above the first chapter can't steer what is written later", async () => {
  const { run, store } = await importFile(`触发词：林舟\n${OLD_DRAFT}`, "确认，导入 2 章", "旧城");
  await run();
  expect(store.text("旧城/materials/正文导入-前言.md")).not.toMatch(/^触发词/m);
});

test.each([
  ["nothing with a text", "第一章\n第二章\n", [], ["没有认出任何有正文的章节。设定文档请改用「txt 设定文档」导入。"]],
  ["declined", "甲", [undefined], []],
  ["no title", "甲", ["确认，导入 1 章", " "], ["书名不能为空。"]],
])("no book comes of an import: %s", async (_, text, answers, notices) => {
  const { run, store, said } = await importFile(text, ...answers);
  expect(await run()).toBeUndefined();
  expect(said).toEqual(notices);
  expect(store.snapshot()).toEqual({});
});

test("an import that dies half-way leaves no book of empty chapters on the shelf", async () => {
  const text = Array.from({ length: 200 }, (_, at) => `第${at + 1}章 夜路\n雨。`).join("\n");
  const { run, store } = await importFile(text, "确认，导入 200 章", "旧城");
  let shelf: unknown;
  store.beforeCall = async ({ path }) => {
    if (!path.includes("150-")) return;
    store.beforeCall = undefined;
    shelf = await listBookFolders(store);
    throw new Error("disk full");
  };
  expect(await run()).toBeUndefined();
  expect(shelf).toEqual([]);
  expect(store.snapshot()).toEqual({});
});

test("the summary names what has no title", () => {
  const text = renderChapterImportSummary(plan("第一章\n甲\n第二章 重逢\n乙"));
  expect(text).toContain("（「未命名」→「重逢」）");
  expect(text).not.toMatch(/跳过|前言/);
});
