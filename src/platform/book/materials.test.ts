import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { listBenchmarkBooks, readTeardownReport, writeTeardownReport } from "./benchmark-books.ts";
import { isMaterialTemplateKind, materialTemplate } from "./material-skeletons.ts";
import {
  getDisabledMaterials,
  listAllMaterials,
  listMaterialTemplates,
  listProjectMaterials,
  maskMaterialHeaders,
  materialSummary,
  normalizeMaterialScope,
  parseMaterialHeader,
  saveDisabledMaterials,
} from "./materials.ts";
import { updateTextFile, writeProjectFile } from "./text-files.ts";

test("materials of the book come first, then its benchmark reports, then the shared ones", async () => {
  const fs = new MemoryFileStore({
    "书/materials/词表.md": "触发词：刀光、剑影\n分类：词表\n刀光一闪",
    "书/materials/.隐藏.md": "x",
    "书/materials/图.png": "x",
    "书/materials/安排.md": "甲",
    "书/materials/templates/开局.md": "x",
    "书/materials/benchmarks/名作/teardown-report.md": " ",
    "书/materials/benchmarks/名作/快速预览.md": "分类：不算\n节奏很快",
    "书/materials/benchmarks/空书/逐章速记.md": "x",
    "global-materials/词表.md": "乙",
  });
  const items = await listAllMaterials({ fs, root: "书" });
  expect(items.map(({ name }) => name)).toEqual(["安排.md", "词表.md", "拆书预览 · 名作", "词表.md"]);
  expect(items[1]).toMatchObject({ summary: "刀光一闪", words: 18, category: "词表", overridesGlobal: true });
  expect(items[2]).toMatchObject({ benchmark: "名作", benchmarkDoc: "快速预览.md", readOnly: true, category: "" });
  expect(items[3]).toMatchObject({ scope: "global", overriddenByProject: true });
  expect(await listMaterialTemplates({ fs, root: "书" })).toEqual(["开局.md"]);
});

test.each([true, false])("an unchanged listing reads no text; with modification times: %s", async (mtimes) => {
  const fs = new MemoryFileStore({ "书/materials/甲.md": "甲", "global-materials/乙.md": "乙" }, { mtimes });
  const book = { fs, root: "书" };
  await listAllMaterials(book);
  fs.calls.length = 0;
  await listAllMaterials(book);
  expect(new Set(fs.calls.map(({ operation }) => operation))).toEqual(new Set(["readDir"]));
  await writeProjectFile(book, "materials/甲.md", "改");
  expect((await listAllMaterials(book)).map(({ text }) => text)).toEqual(["改", "乙"]);
});

test("a material that can't be read once is back with the next listing", async () => {
  const fs = new MemoryFileStore({ "书/materials/甲.md": "甲" });
  fs.beforeCall = ({ operation }) => {
    if (operation !== "readDir") throw new Error("磁盘忙");
  };
  expect(await listProjectMaterials({ fs, root: "书" })).toMatchObject([{ text: "" }]);
  fs.beforeCall = undefined;
  expect(await listProjectMaterials({ fs, root: "书" })).toMatchObject([{ text: "甲" }]);
});

test("a deleted benchmark report is gone from the listing at once", async () => {
  const fs = new MemoryFileStore({ "书/materials/甲.md": "甲" });
  const book = { fs, root: "书" };
  await writeTeardownReport(book, "名作", "报告");
  expect(await listProjectMaterials(book)).toHaveLength(2);
  await fs.delete("书/materials/benchmarks/名作/teardown-report.md");
  expect(await listProjectMaterials(book)).toHaveLength(1);
  expect(await readTeardownReport(book, "名作")).toBe("");
  await expect(writeTeardownReport(book, "../..", "x")).rejects.toThrow("非法路径：../..");
  expect(await listBenchmarkBooks({ fs, root: "别的书" })).toEqual([]);
});

test.each([
  ["- **粗体** 与 [链接](https://x.test)", "粗体 与 链接"],
  ["# 标题\n> 说明\n触发词：甲\n分类：乙\n\n![图](a.png)\n正文", "图"],
  ["![](a.png)\n*  `代码`  和 _斜体_", "代码 和 斜体"],
  ["字".repeat(70), `${"字".repeat(60)}…`],
  [`${"字".repeat(59)}𠮷。`, `${"字".repeat(59)}…`],
  ["# 只有标题", ""],
  ["<!-- novel-research: {} -->\n\n- 原作者：江南", "原作者：江南"],
])("summary of %j", (text, summary) => expect(materialSummary(text)).toBe(summary));

test.each([
  ["触发词：刀光、剑影，,血", { category: "", triggers: ["刀光", "剑影", "血"] }],
  ["触发词:\n触发词：晚了\n分类：\n分类: 词表 ", { category: "词表", triggers: [] }],
  ["  触发词：缩进的不算", { category: "", triggers: [] }],
])("header of %j", (text, header) => expect(parseMaterialHeader(text)).toEqual(header));

test("a model's text can't make itself part of the chapter prompts", () => {
  const text = "\uFEFF触发词：他\n正文\r触发词:她\r\n分类：技巧\n\n触发词：它\n句中触发词：他";
  const masked = maskMaterialHeaders(text);
  expect(parseMaterialHeader(masked)).toEqual({ category: "", triggers: [] });
  expect(masked.replaceAll("  ", "")).toBe(text);
});

test("a new word list can be filled in as it is", () => {
  expect(["opening", "benchmark", "wordlist", "toString", 1].filter(isMaterialTemplateKind)).toHaveLength(3);
  const text = materialTemplate("wordlist", "打斗.md");
  expect(text.startsWith("# 打斗\n\n> 词表：")).toBe(true);
  expect(text.endsWith("触发词：\n分类：词表\n\n## 词汇\n\n## 句式\n")).toBe(true);
});

test("which materials stay out of prompts is kept without repeats, or not at all", async () => {
  const { context } = await createTestContext();
  await saveDisabledMaterials(context, ["甲.md", "乙.md", "甲.md"]);
  expect(getDisabledMaterials(context)).toEqual(["甲.md", "乙.md"]);
  await saveDisabledMaterials(context, []);
  expect(context.adapter.kv.get("materials.injectionDisabled")).toBeUndefined();
  await context.adapter.kv.set("materials.injectionDisabled", "甲.md");
  expect(getDisabledMaterials(context)).toEqual([]);
  expect([undefined, "project", "global", "all"].map(normalizeMaterialScope)).toEqual([
    "project",
    "project",
    "global",
    undefined,
  ]);
});

test("changes to one file follow each other, and a failed read changes nothing", async () => {
  const fs = new MemoryFileStore({ "书/recap.md": "原" });
  const add = (text: string) => updateTextFile(fs, "书/recap.md", (old) => old + text);
  await Promise.all([add("甲"), add("乙")]);
  expect(fs.text("书/recap.md")).toBe("原甲乙");
  await Promise.all([add("丙"), writeProjectFile({ fs, root: "书" }, "recap.md", "新")]);
  expect(fs.text("书/recap.md")).toBe("新");
  fs.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("磁盘忙");
  };
  await expect(add("丁")).rejects.toThrow("磁盘忙");
  expect(fs.text("书/recap.md")).toBe("新");
});

test.each(["/etc/x", "../别的书/novel.json", "a/../../x", "a\\..\\..\\x"])(
  "no file outside the book: %s",
  async (path) => {
    const fs = new MemoryFileStore();
    await expect(writeProjectFile({ fs, root: "书" }, path, "x")).rejects.toThrow(`非法路径：${path}`);
    expect(fs.calls).toEqual([]);
  },
);
