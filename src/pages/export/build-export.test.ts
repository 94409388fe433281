/*
 * Takes small books from files in memory through loading and building to the finished bytes, and
 * checks these as a receiver would: by strict UTF-8 decoding, unzipping, an XML parser and
 * EpubCheck. A test lays its changes over a standard book, where `undefined` removes a file. Exact
 * texts are compared where wording and order matter, and failing reads must make the whole export
 * fail.
 */
import { EpubCheck } from "@likecoin/epubcheck-ts";
import { XmlDocument } from "libxml2-wasm";
import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { type BookChanges, bookFiles, ROOT } from "../../../testing/written-book.ts";
import { unpackZip } from "../../../testing/zip-files.ts";
import type { Bytes } from "../../platform/zip/zip-writer.ts";
import { buildExport, type ExportOptions } from "./build-export.ts";
import { loadExportBook } from "./export-book.ts";
import type { ExportFormatId } from "./export-formats.ts";
import { concatBytes } from "./zip-entries.ts";

async function exported(id: Exclude<ExportFormatId, "backup">, changes: BookChanges = {}, options?: ExportOptions) {
  const book = await loadExportBook(new MemoryFileStore(bookFiles(changes)), ROOT);
  const { filename, parts } = await buildExport(book, id, options);
  return { filename, bytes: concatBytes(parts) };
}

/** Byte-order marks stay visible. */
const text = (bytes: Bytes) => new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);

/**
 * Entries keep their order in the zip, which some tests check. Each is decoded strictly, so a part
 * that isn't valid UTF-8 fails the test.
 */
async function filesIn(zip: Bytes): Promise<Record<string, string>> {
  return Object.fromEntries((await unpackZip(zip)).map(({ name, data }) => [name, text(data)]));
}

/** Titles and texts as no program likes them. */
const ODD: BookChanges = {
  "outline.md":
    "# 雨夜\n\n## 卷一 & <起>\n\n### 开端 <!-- cid:aaaaaaaa -->\n\n### 灯 & <灭> <!-- cid:bbbbbbbb -->\n\n## 卷二\n\n### 翻墙 <!-- cid:cccccccc -->\n",
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n",
  "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n甲\ufffe乙\n\n\n<b>'\"]]>&\u000c\n",
};

test("plain text as platforms take it", async () => {
  const { filename, bytes } = await exported("txt-book");
  // The byte-order mark, seen here as bytes and below as the character U+FEFF.
  expect([...bytes.subarray(0, 3)]).toEqual([0xef, 0xbb, 0xbf]);
  const book = "雨夜\n\n第1章 开端\n\n正文一\n\n第2章 追兵\n\n正文二\n\n第3章 翻墙\n\n正文三\n";
  expect([filename, text(bytes)]).toEqual(["雨夜.txt", `\uFEFF${book}`]);
});

test("readers see no id, wherever the author has left it in a file that he worked on elsewhere", async () => {
  // Title line first, id below it, Windows line ends: the title must appear once, and the id must
  // leave no gap.
  const file = "第2章 追兵\r\n<!-- cid:bbbbbbbb -->\r\n正文二\r\n";
  const { bytes } = await exported("txt-book", { "chapters/002-追兵.md": file });
  expect(text(bytes)).toContain("\n\n第2章 追兵\n\n正文二\n\n第3章");
});

test("an e-book that readers accept, always under the same identifier", async () => {
  const plain = await exported("epub");
  const files = await filesIn(plain.bytes);
  // The EPUB container format demands `mimetype` as the first entry.
  expect(Object.entries(files)[0]).toEqual(["mimetype", "application/epub+zip"]);
  // A fixed value, so an identifier made from chance or the time of export would fail here.
  expect(files["OEBPS/content.opf"]).toContain(">urn:uuid:e60df4e5-74bd-4a08-ac59-79acfcec15db<");

  const odd = await exported("epub", ODD);
  for (const { bytes } of [plain, odd]) expect((await EpubCheck.validate(bytes)).messages).toEqual([]);
  // Chapter 1 is blank and left out, yet chapter 2 keeps its number in the file name. U+FFFE
  // between "甲" and "乙" is gone, as XML forbids it.
  const chapter = (await filesIn(odd.bytes))["OEBPS/text/chapter-002.xhtml"];
  // The first written chapter of the volume carries its title.
  expect(chapter).toContain(
    '<h2 class="volume">卷一 &amp; &lt;起&gt;</h2><h1>第2章 灯 &amp; &lt;灭&gt;</h1><p>甲乙</p>',
  );
});

test("Word documents are made of XML that opens, with headings by volume and chapter", async () => {
  const { bytes } = await exported("docx-book", ODD);
  const files = await filesIn(bytes);
  // Parsing throws on malformed XML, and `name` tells which part it was. `dispose` frees memory
  // that lives in WebAssembly.
  for (const [name, part] of Object.entries(files))
    expect(() => XmlDocument.fromString(part).dispose(), name).not.toThrow();
  const paragraphs = [
    ...(files["word/document.xml"] ?? "").matchAll(/<w:pStyle w:val="(\w+)"\/><\/w:pPr>(.*?)<\/w:p>/g),
  ];
  // Tags are stripped but entities stay, so escaping is checked too. An empty paragraph leaves
  // only its style name.
  expect(paragraphs.map(([, style, run = ""]) => `${style} ${run.replace(/<[^>]*>/g, "")}`.trim())).toEqual([
    "Title 雨夜",
    "Subtitle 共 2 章 · 约 15 字",
    "Heading1 目录",
    "TOCVolume 卷一 &amp; &lt;起&gt;",
    "TOCEntry 第2章 灯 &amp; &lt;灭&gt;",
    "TOCVolume 卷二",
    "TOCEntry 第3章 翻墙",
    "Heading1 卷一 &amp; &lt;起&gt;",
    "Heading2 第2章 灯 &amp; &lt;灭&gt;",
    "BodyText 甲乙",
    "BodyText",
    "BodyText &lt;b&gt;&apos;&quot;]]&gt;&amp;",
    "Heading1 卷二",
    "Heading2 第3章 翻墙",
    "BodyText 正文三",
  ]);
  // The slash is dropped from the given name; otherwise it would open another folder inside the
  // zip.
  const chapters = await filesIn((await exported("txt-chapters", {}, { fileStem: "剑/灯" })).bytes);
  expect(Object.keys(chapters)[1]).toBe("剑灯-TXT分章/第002章-追兵.txt");
});

test("a paragraph that its author indented is not indented twice", async () => {
  const indented = { "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n　　进城。\n落锁。\n" };
  const word = (await filesIn((await exported("docx-book", indented)).bytes))["word/document.xml"];
  // The paragraph brings two full-width spaces of its own, so the style's first-line indent is set
  // to zero for it. The next paragraph has none and keeps the style as it is.
  expect(word).toContain(
    '<w:ind w:firstLineChars="0" w:firstLine="0"/></w:pPr><w:r><w:t xml:space="preserve">　　进城。',
  );
  expect(word).toContain('<w:pStyle w:val="BodyText"/></w:pPr><w:r><w:t xml:space="preserve">落锁。');
  const book = await exported("epub", indented);
  const page = (await filesIn(book.bytes))["OEBPS/text/chapter-001.xhtml"];
  expect(page).toContain('<p class="indented">　　进城。</p>\n<p>落锁。</p>');
  expect((await EpubCheck.validate(book.bytes)).messages).toEqual([]);
});

const SUBMISSION: BookChanges = {
  "premise.md": "# 设定\n\n## 题材\n\n都市（系统流，重生）/ 爽文\n\n## 基调\n\n轻松\n",
  "chapters/004-四.md": "第四章的正文",
  ".novel/usage.json": JSON.stringify({
    models: {
      "deepseek-flash": { promptTokens: 1e5, completionTokens: 2000, totalTokens: 102e3, cachedTokens: 8e4, calls: 1 },
    },
  }),
  ".novel/stats.json": JSON.stringify({
    days: { "2031-03-02": { net: 0, events: 0 }, "2031-03-04": { net: 12, events: 2, ai: 10, manual: 2 } },
  }),
};

test("a submission package has samples, the whole book and a true statement on AI", async () => {
  // The range limits the samples to three chapters, while "全书.txt" still holds the fourth.
  const { filename, bytes } = await exported("submission", SUBMISSION, { range: "first3" });
  expect(filename).toBe("雨夜-投稿包.zip");
  const files = await filesIn(bytes);
  const read = (name: string) => files[`雨夜-投稿包/${name}`] ?? "";
  expect(Object.keys(files).map((name) => name.slice("雨夜-投稿包/".length))).toEqual([
    "01-投稿信息.txt",
    "02-简介.txt",
    "03-标签.txt",
    "04-大纲.md",
    "正文/第001章-开端.txt",
    "正文/第002章-追兵.txt",
    "正文/第003章-翻墙.txt",
    "全书.txt",
    "AI使用说明.md",
    "投稿须知.txt",
  ]);
  // Three chapters of 3 characters and one of 6 make 15. The outline plans 3 chapters, but 4 are
  // written, as the added file isn't in it. The words in brackets don't become tags.
  expect(read("01-投稿信息.txt")).toBe(
    "\uFEFF书名：雨夜\n题材：都市（系统流，重生）/ 爽文\n基调：轻松\n计划章数：3\n已成章：4 章（约 15 字）\n标签（候选）：都市、爽文、轻松\n",
  );
  expect(read("02-简介.txt")).toContain("尚未填写简介");
  expect(read("04-大纲.md")).not.toContain("cid:");
  expect(read("全书.txt")).toContain("第四章的正文");
  expect(read("AI使用说明.md")).toContain("使用了 AI 辅助");
  // 100,000 prompt and 2,000 completion tokens make the total of 102,000.
  expect(read("AI使用说明.md")).toContain(
    "| deepseek-flash | 1 | 100,000 | 2,000 |\n\n合计：1 次调用、102,000 tokens；按工具内置单价估算约 ¥0.02（仅供参考）。",
  );
  // The day without events doesn't count, so there is 1 day and the later date is the earliest. 10
  // by AI and 2 by hand make 12.
  expect(read("AI使用说明.md")).toContain(
    "1 天（最早 2031-03-04）；\n- 工具统计净增字数：12 字（其中 AI 产出 10 字、手写 2 字）。",
  );
});

test("a book written by hand declares no AI, and a chapter without a title has only its number", async () => {
  const byHand = {
    "outline.md": "# 雨夜\n\n## 第一卷\n\n### 第1章 未命名 <!-- cid:aaaaaaaa -->\n",
    "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n正文一\n",
    "chapters/002-追兵.md": undefined,
    "chapters/003-翻墙.md": undefined,
  };
  const files = await filesIn((await exported("submission", byHand)).bytes);
  expect(files["雨夜-投稿包/AI使用说明.md"]).not.toContain("使用了 AI 辅助");
  // The placeholder title "未命名" appears neither in the file name nor in the heading.
  expect(files["雨夜-投稿包/正文/第001章.txt"]).toBe("\uFEFF第1章\n\n正文一\n");
});

test.each(["chapters/002-追兵.md", ".novel/usage.json"])(
  "nothing leaves the device while %s can't be read",
  async (file) => {
    const fs = new MemoryFileStore(bookFiles(SUBMISSION));
    // Bulk reads fail whatever they ask for, single ones only for the file under test.
    fs.beforeCall = ({ operation, path }) => {
      if (operation === "readTextMany" || path.endsWith(file)) throw new Error("设备暂时读不出来");
    };
    // Loading and building share one promise, so it doesn't matter which of them meets the error.
    const run = async () => buildExport(await loadExportBook(fs, ROOT), "submission");
    await expect(run()).rejects.toThrow("设备暂时读不出来");
  },
);

test("a second copy of a chapter's file is not a second chapter", async () => {
  const copy = { "chapters/002-追兵 (1).md": "<!-- cid:bbbbbbbb -->\n旧正文二\n" };
  expect(text((await exported("txt-book", copy)).bytes).match(/第2章/g)).toHaveLength(1);
  expect((await EpubCheck.validate((await exported("epub", copy)).bytes)).valid).toBe(true);
});

test("a book without a written chapter says so", async () => {
  // A file with nothing but white space counts as unwritten, just like a missing one.
  const blank = { "chapters/001-开端.md": " \n", "chapters/002-追兵.md": undefined, "chapters/003-翻墙.md": undefined };
  await expect(exported("epub", blank)).rejects.toThrow("这本书还没有已成章的正文");
});
