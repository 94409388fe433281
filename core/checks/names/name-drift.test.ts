import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { isLocalRuleIssue } from "../../project/review/review-issues.ts";
import { canonNameForms } from "./known-names.ts";
import { checkChapterNameDrift, warnBatchNameDrift } from "./name-drift.ts";
import { fixNameDriftAll } from "./replace-name.ts";

const files = {
  "characters.md": "# 人物设定\n\n## 人物总览\n- 林青\n\n## 林青\n\n## 林青云\n\n## 沈清秋\n",
  "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n林青说走。沈青秋没动。\n",
};
const chapter = { id: "cccccccc", index: 3, title: "翻墙" };

test("a misspelt name is found, told, and mended in one go, the old text kept", async () => {
  const book = await openBookAtWork({ files, answers: ["全部替换"] });
  await checkChapterNameDrift(book.context, book.project, chapter, "林青说走。沈青秋没动。");
  expect(book.project.review.flatMap(({ issues }) => issues.map(({ title }) => title))).toEqual([
    "人名写法疑似不一致：沈青秋",
  ]);
  expect(book.told()[0]).toMatch(
    /^第3章出现疑似与设定\/原作档案不一致的写法：「沈青秋」（档案写作「沈清秋」，1 处）。/,
  );

  await fixNameDriftAll(book.context, { replaceFrom: "沈青秋", replaceTo: "沈清秋" });
  expect(book.author.questions[0]?.text).toMatch(/^将在第 3 章把「沈青秋」全部替换为「沈清秋」（共 1 处）。/);
  expect(book.read("chapters/003-翻墙.md")).toBe("<!-- cid:cccccccc -->\n林青说走。沈清秋没动。\n");
  expect(book.project.review.flatMap(({ issues }) => issues)).toEqual([]);
  const versions = Object.entries(book.store.snapshot()).filter(([path]) => path.includes("chapter-history"));
  expect(versions.map(([, text]) => text)).toEqual([files["chapters/003-翻墙.md"]]);
});

test("the notes that later chapters are written from take the new spelling, too", async () => {
  const note = { person: "沈青秋", fact: "沈青秋、密道", keywords: ["沈青秋", "密道"] };
  const book = await openBookAtWork({
    files: {
      ...files,
      "recap.md": "# 前情提要\n\n## 第3章 沈青秋 ★★\n\n沈青秋没动。\n",
      "volume-summaries.md": "# 卷摘要\n\n## 第1卷 起（第1~3章）\n\n沈青秋守城。\n",
      ".novel/knowledge.json": JSON.stringify({ v: 1, chapters: { 3: { known: [note], unknown: [] } } }),
      ".novel/canon-injection.json": JSON.stringify({ v: 1, chapters: { 3: { at: "", always: [], hit: ["沈青秋"] } } }),
    },
    answers: ["全部替换"],
  });
  await fixNameDriftAll(book.context, { replaceFrom: "沈青秋", replaceTo: "沈清秋" });
  // The outline's title is the author's.
  expect(book.project.recap).toEqual([{ index: 3, title: "沈青秋", summary: "沈清秋没动。", weight: 2 }]);
  expect(book.project.volumeSummaries[0]?.summary).toBe("沈清秋守城。");
  const machineNotes = ["knowledge", "canon-injection"].map((name) => book.read(`.novel/${name}.json`));
  expect(machineNotes.join("")).not.toContain("沈青秋");
  expect(machineNotes[0]).toContain('"keywords":["沈清秋","密道"]');
});

test("notes that a full disk or the program's end left behind follow when the name is replaced again", async () => {
  const recap = "# 前情提要\n\n## 第3章 翻墙 ★★\n\n沈青秋没动。\n";
  const book = await openBookAtWork({ files: { ...files, "recap.md": recap }, answers: ["全部替换"] });
  const replace = () => fixNameDriftAll(book.context, { replaceFrom: "沈青秋", replaceTo: "沈清秋" });
  book.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path.endsWith("recap.md")) throw new Error("磁盘已满");
  };
  await replace();
  expect(book.told()[0]).toBe("各章提要里的「沈青秋」没能一起替换（磁盘已满）：再替换一次「沈青秋」就会补上。");
  book.store.beforeCall = undefined;
  await replace();
  expect(book.read("recap.md")).toBe(recap.replace("沈青秋", "沈清秋"));
  expect(book.told().at(-1)).toBe("正文里已经没有「沈青秋」；各章提要里的也替换为「沈清秋」了。");
});

test("however many chapters change, the report is written once", async () => {
  const chapters = Object.fromEntries(
    ["001-开端.md", "002-追兵.md", "003-翻墙.md"].map((name) => [`chapters/${name}`, "沈青秋没动。"]),
  );
  const book = await openBookAtWork({ files: { ...files, ...chapters }, answers: ["全部替换"] });
  await checkChapterNameDrift(book.context, book.project, chapter, "沈青秋没动。", { warn: false });
  const writes = () =>
    book.store.calls.filter(({ operation, path }) => operation === "writeFile" && path === "雨夜/review.md");
  const before = writes().length;
  await fixNameDriftAll(book.context, { replaceFrom: "沈青秋", replaceTo: "沈清秋" });
  expect(writes()).toHaveLength(before + 1);
});

test("of very many chapters the author is told how many, and he can stop in the middle", async () => {
  const names = Array.from({ length: 12 }, (_, at) => `chapters/${String(at + 1).padStart(3, "0")}-甲.md`);
  const chapters = Object.fromEntries(names.map((name) => [name, "沈青秋没动。"]));
  const book = await openBookAtWork({ files: { ...chapters }, answers: ["全部替换"] });
  const write = book.store.writeFile.bind(book.store);
  book.store.writeFile = (path, text) => {
    if (path.endsWith(names[1] ?? "")) book.author.cancel();
    return write(path, text);
  };
  await fixNameDriftAll(book.context, { replaceFrom: "沈青秋", replaceTo: "沈清秋" });
  expect(book.author.questions[0]?.text).toMatch(
    /^将在第 1、2、3、4、5、6、7、8、9、10 等 12 章把「沈青秋」全部替换为「沈清秋」（共 12 处）。/,
  );
  expect(names.map((name) => book.read(name)?.includes("沈清秋"))).toEqual(names.map((_, at) => at < 2));
  expect(book.told()).toEqual(["已把第 1、2 章里的「沈青秋」替换为「沈清秋」（共 2 处）。"]);
});

test("a longer name that only begins like the misspelt one is somebody else's", async () => {
  const text = "沈青说走。沈青秋没动。沈青叹气。";
  const book = await openBookAtWork({
    files: {
      "characters.md": "# 人物设定\n\n## 沈清\n\n## 沈青秋\n",
      "chapters/003-翻墙.md": text,
      "recap.md": `# 前情提要\n\n## 第3章 翻墙 ★★\n\n${text}\n`,
    },
    answers: ["全部替换"],
  });
  await fixNameDriftAll(book.context, { replaceFrom: "沈青", replaceTo: "沈清" });
  expect(book.author.questions[0]?.text).toContain("（共 2 处）");
  expect(book.read("chapters/003-翻墙.md")).toContain("沈清说走。沈青秋没动。沈清叹气。");
  expect(book.project.recap[0]?.summary).toBe("沈清说走。沈青秋没动。沈清叹气。");
});

test("a name is a text, also one with signs that mean something in a replacement", async () => {
  const book = await openBookAtWork({ files, answers: ["全部替换"] });
  await fixNameDriftAll(book.context, { replaceFrom: "林青", replaceTo: "$&.*" });
  expect(book.read("chapters/003-翻墙.md")).toContain("$&.*说走。");
});

test("what a model found in the chapter stays when the names are checked again", async () => {
  const issue = (title: string, source = "") =>
    `### ${title}\n- 类型：一致性体检\n- 维度：人设\n- 严重度：高\n- 问题：乱${source}\n`;
  const report = `# 体检报告\n\n## 第3章 翻墙\n\n${issue("旧伤")}\n${issue("旧名", "\n- 来源：本地规则")}`;
  const book = await openBookAtWork({ files: { ...files, "review.md": report } });
  await checkChapterNameDrift(book.context, book.project, chapter, "林青说走。", { warn: false });
  const left = book.project.review.flatMap(({ issues }) => issues);
  expect(left.map((found) => [found.title, isLocalRuleIssue(found)])).toEqual([["旧伤", false]]);
  expect(book.told()).toEqual([]);
});

test("a report that can't be read is no empty report, and no obstacle", async () => {
  const book = await openBookAtWork({ files: { ...files, "review.md": "# 体检报告\n\n## 第1章\n" } });
  const readFile = book.store.readFile.bind(book.store);
  book.store.readFile = async (path) => {
    if (path.endsWith("review.md")) throw new Error("设备忙");
    return readFile(path);
  };
  expect((await checkChapterNameDrift(book.context, book.project, chapter, "沈青秋没动。"))?.hits).toHaveLength(1);
  expect(book.told()[0]).toBe("人名漂移核对结果未能写入体检报告（设备忙），不影响本章正文。");
  expect(book.read("review.md")).toBe("# 体检报告\n\n## 第1章\n");
});

test("a batch is told of once", async () => {
  const book = await openBookAtWork({ files });
  const hits = [{ expected: "沈清秋", found: "沈青秋", count: 2 }];
  warnBatchNameDrift(book.context, []);
  warnBatchNameDrift(
    book.context,
    [3, 5].map((index) => ({ index, title: "", hits })),
  );
  expect(book.told()).toEqual([
    expect.stringMatching(
      /^第 3、5 章出现疑似与设定\/原作档案不一致的人名写法：第3章「沈青秋」（档案写作「沈清秋」）、第5章「沈青秋」/,
    ),
  ]);
  expect(canonNameForms(book.project)).toEqual(["林青", "林青云", "沈清秋"]);
});
