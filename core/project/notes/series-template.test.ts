import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { deathTime, listDeadCharacters, parseEntities } from "../bible/entities.ts";
import { charactersTemplate, worldTemplate } from "../bible/new-book-documents.ts";
import { ledgerEditedSinceSnapshot, writeLedgerSnapshot } from "../ledgers/ledger-tracking-file.ts";
import {
  normalizeSeriesTemplateName,
  parseSeriesTemplate,
  renderSeriesTemplate,
  SERIES_DOC_KINDS,
  seriesTemplateNameFromFile,
} from "./series-template.ts";
import {
  compareSeriesTemplate,
  importSeriesTemplate,
  listSeriesTemplates,
  saveSeriesTemplate,
  seriesDocStatus,
} from "./series-template-file.ts";

test.each([
  [" 系列·系列· 天城 ", "天城"],
  ["Re:归来?", "Re归来"],
  ["甲".repeat(40), "甲".repeat(40)],
])("series name %j is %j", (text, name) => expect(normalizeSeriesTemplateName(text)).toBe(name));

test.each([
  ["系列·:", "系列模板名称不能为空。"],
  ["../天城", "系列模板名称不能带路径分隔符或以点开头。"],
  [".天城", "系列模板名称不能带路径分隔符或以点开头。"],
  ["甲".repeat(41), "系列模板名称太长了（40 字以内）。"],
])("series name %j is refused", (text, reason) => expect(() => normalizeSeriesTemplateName(text)).toThrow(reason));

test("only files with the prefix and a name are series templates", () => {
  const names = ["系列·天城.md", "系列·.md", "天城.md", "系列·天城.txt"].map(seriesTemplateNameFromFile);
  expect(names).toEqual(["天城", undefined, undefined, undefined]);
});

test("a template gives back its documents; of two markers the second counts, an unknown one is text", () => {
  const rendered = renderSeriesTemplate({ entities: "## 林青\n\n", world: "# 世界\r\n天城", timeline: " " });
  expect(rendered).toBe(
    "分类：系列圣经\n\n<!-- 系列档案:world -->\n# 世界\r\n天城\n\n<!-- 系列档案:entities -->\n## 林青\n",
  );
  const text = `${rendered}<!-- 系列档案:style -->\n尾\n<!--系列档案:world  --> \n新\n`;
  expect(parseSeriesTemplate(text)).toEqual({ world: "新\n", entities: "## 林青\n<!-- 系列档案:style -->\n尾\n" });
});

const BOOK = { "书/novel.json": "{}", "书/world.md": "# 世界\r\n天城在云上\r\n", "书/characters.md": "林青" };

test("settings saved from one book arrive in another, and only those that were asked for", async () => {
  const files = { ...BOOK, "新书/novel.json": "{}", "新书/entities.md": "旧实体", "新书/characters.md": "旧人物" };
  const { context, store } = await createTestContext({ files, projectRoot: "书" });
  expect(await saveSeriesTemplate(context, "书", "系列·系列·天城", ["world", "characters"])).toBe(
    "global-materials/系列·天城.md",
  );
  expect(await listSeriesTemplates(store)).toMatchObject([{ name: "天城", words: expect.any(Number), mtime: 0 }]);

  expect((await compareSeriesTemplate(context, "书", "天城"))[0]).toMatchObject({ kind: "world", same: true });
  const compared = await compareSeriesTemplate(context, "新书", "天城");
  expect(compared.map(({ hasProject, hasSeries, same }) => [hasProject, hasSeries, same])).toEqual([
    [false, true, false],
    [true, true, false],
    [true, false, false],
    [false, false, false],
    [false, false, false],
  ]);
  expect(await importSeriesTemplate(context, "新书", "天城", ["world", "entities"])).toEqual(["world"]);
  expect(store.text("新书/world.md")).toBe("# 世界\n天城在云上\n");
  expect([store.text("新书/characters.md"), store.text("新书/entities.md")]).toEqual(["旧人物", "旧实体"]);
  await expect(importSeriesTemplate(context, "新书", "没有")).rejects.toThrow(
    "系列模板《没有》读不出来，可能已被删除。",
  );
});

test("a clue ledger that came with the settings doesn't pass for one that the author edited", async () => {
  const ledger = (clue: string) => `# 伏笔账本\n\n- [进行中] ${clue}（埋于第1章）\n`;
  const files = {
    "书/novel.json": "{}",
    "书/foreshadowing.md": ledger("断剑"),
    "global-materials/系列·天城.md": renderSeriesTemplate({ foreshadowing: ledger("玉佩") }),
  };
  const { context, store } = await createTestContext({ files, projectRoot: "书" });
  const book = { fs: store, root: "书" };
  await writeLedgerSnapshot(book);
  await importSeriesTemplate(context, "书", "天城");
  expect(store.text("书/foreshadowing.md")).toContain("玉佩");
  expect(await ledgerEditedSinceSnapshot(book, store.text("书/foreshadowing.md") ?? "")).toBe(false);
});

test("a new book takes nothing that happened in the first one for its own; one that is begun gets the texts as they are", async () => {
  const docs = {
    world: "- 章：3\n",
    entities: "## 沈舟\n- 状态：死亡\n- 首现章：2\n- 死亡章：59\n",
    timeline: "## 入城\n- 章：第十二章\n- 时间：故事日 100\n",
    foreshadowing: "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：1\n- 回收章：120\n",
  };
  const { context, store } = await createTestContext({
    files: {
      "新书/novel.json": "{}",
      "新书/outline.md": "### 第1章 甲",
      "旧书/novel.json": "{}",
      "旧书/outline.md": "### 第1章 甲",
      "旧书/chapters/001-甲.md": "正文",
      "global-materials/系列·天城.md": renderSeriesTemplate(docs),
    },
  });
  for (const book of ["新书", "旧书"]) await importSeriesTemplate(context, book, "天城");
  const read = (book: string) => Object.keys(docs).map((kind) => store.text(`${book}/${kind}.md`));
  expect(read("旧书")).toEqual(Object.values(docs));
  expect(read("新书")).toEqual([
    "- 章：3\n",
    "## 沈舟\n- 状态：死亡\n- 首现章：\n- 死亡章：0\n",
    "## 入城\n- 章：\n- 时间：故事日 100\n",
    "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：\n- 回收章：\n",
  ]);
  const [dead] = listDeadCharacters(parseEntities(read("新书")[1] ?? ""), 1);
  expect([dead?.name, deathTime(dead?.deathChapter ?? 1)]).toEqual(["沈舟", "本书开始前"]);
});

test("an existing template is replaced only when the author says so, and never by what can't be read", async () => {
  const files = { ...BOOK, "global-materials/系列·天城.md": "原来的" };
  const { context, store, author } = await createTestContext({ files, answers: ["取消"] });
  const save = (kinds = SERIES_DOC_KINDS) => saveSeriesTemplate(context, "书", "天城", kinds);
  await expect(save()).rejects.toThrow("已取消，未写入。");
  await expect(save([])).rejects.toThrow("没有选择要存入的设定文档。");
  await expect(save(["timeline"])).rejects.toThrow("所选文档都还没有内容，先把设定填一填再存。");
  store.beforeCall = ({ path }) => {
    if (path === "书/world.md") throw new Error("磁盘忙");
  };
  await expect(save()).rejects.toThrow();
  expect(store.text("global-materials/系列·天城.md")).toBe("原来的");
  store.beforeCall = undefined;
  author.expect("覆盖重写");
  await save();
  expect(store.text("global-materials/系列·天城.md")).toContain("天城在云上");
});

test("documents that hold only what every book starts with count as not filled", async () => {
  const files = {
    "书/world.md": `${worldTemplate()}\n`,
    "书/characters.md": charactersTemplate(),
    "书/entities.md": "甲",
  };
  const { context } = await createTestContext({ files });
  const filled = (await seriesDocStatus(context, "书")).filter((status) => status.filled);
  expect(filled).toEqual([{ kind: "entities", label: "实体词表", words: 1, filled: true }]);
});
