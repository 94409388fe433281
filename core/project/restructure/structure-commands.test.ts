import { afterEach, expect, test } from "vitest";
import { writeChapterFile } from "../../../src/platform/book/chapter-store.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { writeProjectFile } from "../../../src/platform/book/text-files.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import {
  BOOK,
  backupsIn,
  bookFiles,
  contentsOf,
  type OpenTestBook,
  openTestBook,
  ROOT,
  textsByChapter,
} from "../../../testing/written-book.ts";
import { isTaskLockHeld } from "../../ai/task-lock.ts";
import { mergeTimelinePatch } from "../canon/ledger-patches.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../outline/outline-model.ts";
import type { StructureOp } from "../outline/structure-ops.ts";
import { deviationProposalId } from "../review/issue-numbers.ts";
import { setBatchRunningProbe } from "./batch-probe.ts";
import { followOutlineText } from "./follow-outline-text.ts";
import { applyStructureOp, saveVolumeInspiration } from "./structure-commands.ts";

const apply = ({ context, project }: OpenTestBook, op: StructureOp) => applyStructureOp(context, project, op);
const insertFirst = (title = "楔子"): StructureOp => ({ kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title });

afterEach(() => {
  setBatchRunningProbe(() => false);
  expect(isTaskLockHeld()).toBe(false);
});

test("a chapter in front moves every text, ledger entry and cursor along", async () => {
  const book = await openTestBook(bookFiles(), "继续");
  const summary = await apply(book, insertFirst());
  const { author, project, read } = book;
  expect(author.questions.map(({ text }) => text)).toEqual([
    [
      "本次调整将：",
      "重命名 3 个章节文件（按新序位与标题对齐）。",
      "前情提要：2 条重编号。",
      "伏笔台账：1 处章号重定向。",
      "设定回流游标：3 → 0（新序位下连续已写章节的最长前缀）。",
    ].join("\n"),
  ]);
  expect(contentsOf(book.store)).toMatchObject({
    "chapters/002-开端.md": BOOK["chapters/001-开端.md"],
    "chapters/003-追兵.md": BOOK["chapters/002-追兵.md"],
    "chapters/004-翻墙.md": BOOK["chapters/003-翻墙.md"],
    "recap.md": "# 前情提要\n\n## 第2章 开端 ★★\n\n进城。\n\n## 第4章 翻墙 ★★★\n\n出城。\n",
    "foreshadowing.md": "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：4\n",
    "novel.json": expect.stringContaining('"canonSyncedThrough": 0'),
  });
  expect(Object.keys(contentsOf(book.store)).filter((path) => path.startsWith("chapters/"))).toHaveLength(3);
  expect(summary).toMatchObject({
    moved: [{ id: "aaaaaaaa", oldIndex: 1, newIndex: 2 }, { newIndex: 3 }, { newIndex: 4 }],
    inserted: [{ index: 1 }],
    cursor: { from: 3, to: 0 },
  });
  // Everybody works on this record: it must say what the files say.
  expect(project.outline.volumes[0]?.chapters.map(({ title }) => title)).toEqual(["楔子", "开端", "追兵", "翻墙"]);
  expect([project.recap[1]?.index, project.foreshadow[0]?.plantedAt, project.meta.canonSyncedThrough]).toEqual([
    4, 4, 0,
  ]);
  expect(project.rawDocs.outline).toBe(read("outline.md"));
});

test("reviews, timeline, expectations, knowledge boundaries and dismissed findings follow their chapters", async () => {
  const knowledge = {
    v: 1,
    chapters: { 3: { known: [{ person: "林舟", fact: "密道", keywords: ["密道"] }], unknown: [] } },
  };
  const book = await openTestBook(
    bookFiles({
      "timeline.md": "## 进城\n- 章：1\n## 出城\n- 章：第3章\n",
      "expectations.md": "| # | 期待 | 类型 | 开于 |\n| 1 | 谁开的门 | 悬念 | 3 |\n",
      "review.md": "# 章节审稿\n\n## 第3章 翻墙\n<!-- cid:cccccccc -->\n\n### 太快\n",
      ".novel/knowledge.json": JSON.stringify(knowledge),
      "novel.json": '{"ignoredIssues":["lint:wordCountOver:3:0:0"]}',
    }),
    "继续",
  );
  await apply(book, insertFirst());
  expect(JSON.parse(book.read("novel.json") ?? "").ignoredIssues).toEqual(["lint:wordCountOver:4:0:0"]);
  expect(book.author.questions[0]?.text).toContain("\n时间线：2 处章号重定向。");
  expect(book.read("timeline.md")).toBe("## 进城\n- 章：2\n## 出城\n- 章：第4章\n");
  expect([book.project.review[0]?.index, book.project.expectations?.entries[0]?.openedAt]).toEqual([4, 4]);
  expect(Object.keys(JSON.parse(book.read(".novel/knowledge.json") ?? "").chapters)).toEqual(["4"]);
});

test("reports speak of the same chapters after a move, and what was dismissed in them stays so", async () => {
  const report = (chapter: number) =>
    `## 待处理\n### 渡口夜战\n- 判定：疑似缺失\n- 依据：第${chapter}章没写\n- 涉及章节：第${chapter}章\n`;
  const id = (chapter: number) => deviationProposalId("渡口夜战", "疑似缺失", [chapter]);
  const book = await openTestBook(
    bookFiles({
      "canon-deviation.md": report(2),
      "contract-review.md": "## 修改优先级\n1. 第2章砍掉回忆\n",
      "novel.json": JSON.stringify({ ignoredIssues: [id(2)] }),
    }),
    "继续",
  );
  await apply(book, insertFirst());
  expect(book.read("canon-deviation.md")).toBe(report(3));
  expect(book.read("contract-review.md")).toContain("1. 第3章砍掉回忆");
  expect(JSON.parse(book.read("novel.json") ?? "").ignoredIssues).toEqual([id(3)]);
});

test("events of one name are told apart by the numbers that their chapters have now", async () => {
  const talk = (title: string, chapter: number | "") => `## ${title}\n- 章：${chapter}\n`;
  const timeline = `${talk("夜谈", 1)}${talk("夜谈（第2章）", 2)}${talk("夜谈（第3章）", 3)}`;
  const answers = ["继续", "移入回收目录并删除卡片", "继续"];
  const book = await openTestBook(bookFiles({ "timeline.md": timeline }), ...answers);
  await apply(book, insertFirst());
  const moved = `${talk("夜谈", 2)}${talk("夜谈（第3章）", 3)}${talk("夜谈（第4章）", 4)}`;
  expect(book.read("timeline.md")).toBe(moved);
  // The chapters behind the new one are read again.
  const readAgain = [2, 3, 4].map((chapter) => talk("新增：夜谈", chapter)).join("\n");
  expect(mergeTimelinePatch(moved, readAgain)).toBe(moved);
  await apply(book, { kind: "remove", id: "bbbbbbbb" });
  expect(book.read("timeline.md")).toBe(`${talk("夜谈", 2)}${talk("夜谈（原第3章）", "")}${talk("夜谈（第3章）", 3)}`);
});

test("a volume's summary is good for the same chapters under new numbers, and for no others", async () => {
  const summaries = "# 卷摘要\n\n## 第1卷 起（第1~2章）\n\n进城。\n\n## 第2卷 承（第3~3章）\n\n出城。\n";
  const outline = BOOK["outline.md"].replace("### 第3章", "## 第二卷 承\n\n### 第3章");
  const answers = ["继续", "移入回收目录并删除卡片", "继续"];
  const book = await openTestBook(bookFiles({ "outline.md": outline, "volume-summaries.md": summaries }), ...answers);
  await apply(book, insertFirst());
  expect(book.read("volume-summaries.md")).toBe(summaries.replace("（第1~2章）", "").replace("第3~3章", "第4~4章"));
  // With one chapter less, the volume's numbers are the old ones again, its chapters are not.
  await apply(book, { kind: "remove", id: "bbbbbbbb" });
  expect(book.project.volumeSummaries.map(({ fromChapter }) => fromChapter)).toEqual([null, 3]);
});

test("a volume's summary stays with its chapters when a volume in front comes or goes", async () => {
  const summaries = "# 卷摘要\n\n## 第1卷 起（第1~2章）\n\n进城。\n\n## 第3卷 承（第3~3章）\n\n出城。\n";
  const outline = BOOK["outline.md"].replace("### 第3章", "## 第二卷 空\n\n## 第三卷 承\n\n### 第3章");
  const book = await openTestBook(bookFiles({ "outline.md": outline, "volume-summaries.md": summaries }), "继续");
  const { context, project } = book;
  const numbers = () => project.volumeSummaries.map(({ volumeIndex, fromChapter }) => [volumeIndex, fromChapter]);
  await apply(book, { kind: "removeVolume", volumeIndex: 1 });
  expect(numbers()).toEqual([
    [1, 1],
    [2, 3],
  ]);
  const type = (typed: string) =>
    updateProjectDoc(project, "outline", (text) => text.replace("## 第三卷 承", `${typed}\n\n## 第三卷 承`));
  await type("## 第二卷 新");
  await followOutlineText(context, project);
  expect(numbers()[1]).toEqual([3, 3]);
  await type("### 岔路");
  await followOutlineText(context, project);
  expect(numbers()[1]).toEqual([3, 4]);
  expect(book.read("volume-summaries.md")).toContain("## 第3卷 承（第4~4章）\n\n出城。");
});

test("after a chapter was typed into the outline's text, the ledgers still follow the chapters they mean", async () => {
  const outline = BOOK["outline.md"].replace("### 第3章", "### 岔路\n\n迷路。\n\n### 第3章");
  const book = await openTestBook(bookFiles({ "outline.md": outline }), "继续");
  await apply(book, { kind: "ensureIds" });
  expect(Object.values(textsByChapter(book.store))).toEqual(["正文一", "正文二", "", "正文三"]);
  expect(book.read("recap.md")).toBe(BOOK["recap.md"].replace("第3章", "第4章"));
  expect(book.project.foreshadow[0]?.plantedAt).toBe(4);
  expect(book.project.meta.canonSyncedThrough).toBe(2);
});

test("what chapters brought along for the ledgers follows them until it is merged", async () => {
  const staged = (chapter: string) => `## ${chapter}\n### 人物状态\n- 林舟：位置 渡口\n`;
  const stage = "materials/设定补丁-暂存.md";
  const files = bookFiles({ [stage]: `${staged("第1章 开端")}\n${staged("第3章 翻墙")}` });
  const book = await openTestBook(files, "移入回收目录并删除卡片", "继续");
  book.project.meta.canonPatchThrough = 2;
  await apply(book, { kind: "remove", id: "aaaaaaaa" });
  expect(book.read(stage)).toBe(`${staged("未识别章块")}\n${staged("第2章 翻墙")}`);
  expect(book.project.meta.canonPatchThrough).toBe(1);
});

test("a merge joins texts, recaps and references, whatever the file was called", async () => {
  const files = bookFiles({
    "chapters/002-追兵.md": undefined,
    "chapters/002-旧名.md": "<!-- cid:bbbbbbbb -->\n　　正文二\n\n",
  });
  const book = await openTestBook(files, "继续", "继续");
  await apply(book, { kind: "merge", id: "bbbbbbbb" });
  expect(contentsOf(book.store)).toMatchObject({
    "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n　　正文二\n\n正文三",
    "chapters/trash/003-翻墙.md": BOOK["chapters/003-翻墙.md"],
    "recap.md": "# 前情提要\n\n## 第1章 开端 ★★\n\n进城。\n\n## 第2章 追兵\n\n出城。\n",
    "foreshadowing.md": expect.stringContaining("- 埋设章：2\n"),
    "novel.json": expect.stringContaining('"canonSyncedThrough": 2'),
  });
  expect(book.read("chapters/002-旧名.md")).toBeUndefined();
  // A second file with the same id would refuse every change from now on.
  await apply(book, insertFirst());
  expect(Object.values(textsByChapter(book.store))).toEqual(["", "正文一", "正文二\n\n正文三"]);
});

test.each<[string, StructureOp, (book: OpenTestBook) => Promise<unknown>, string]>([
  [
    "a merged chapter",
    { kind: "merge", id: "bbbbbbbb" },
    ({ project }) => writeChapterFile(project, 3, "翻墙", "正文三，又添一句"),
    "chapters/003-翻墙.md",
  ],
  [
    "a recap",
    insertFirst(),
    ({ project }) => writeProjectFile(project, "recap.md", "## 第1章 开端\n\n改过"),
    "recap.md",
  ],
])("what is written while the question is open is not written over: %s", async (_, op, write, path) => {
  const book: OpenTestBook = await openTestBook(bookFiles(), async () => {
    await write(book);
    return "继续";
  });
  const { [path]: old, ...others } = contentsOf(book.store);
  await expect(apply(book, op)).rejects.toThrow("书里的内容在确认期间有改动，本次调整没有执行，请重新操作。");
  const { [path]: now, ...left } = contentsOf(book.store);
  expect(now).not.toBe(old);
  expect(left).toEqual(others);
});

test("a document saved while the chapters move is not written over", async () => {
  const book = await openTestBook(bookFiles(), "继续");
  const files = contentsOf(book.store);
  book.store.beforeCall = async ({ operation }) => {
    if (operation !== "moveFiles") return;
    book.store.beforeCall = undefined;
    await writeProjectFile(book.project, "foreshadowing.md", "## 伏笔：玉佩\n作者刚补的一句\n");
  };
  await expect(apply(book, insertFirst())).rejects.toThrow("「foreshadowing.md」在调整期间有改动");
  expect(contentsOf(book.store)).toEqual({ ...files, "foreshadowing.md": "## 伏笔：玉佩\n作者刚补的一句\n" });
});

test("a chapter's first text, written while it is being merged, is not left behind", async () => {
  // Nothing to tell, so nothing is asked.
  const absent = ["chapters/002-追兵.md", "chapters/003-翻墙.md", "recap.md", "foreshadowing.md"];
  const changes = Object.fromEntries(absent.map((path) => [path, undefined]));
  const book = await openTestBook(bookFiles({ ...changes, "novel.json": "{}" }));
  book.store.beforeCall = async ({ path }) => {
    if (path !== `${ROOT}/recap.md`) return;
    book.store.beforeCall = undefined;
    await writeChapterFile(book.project, 3, "翻墙", "正文三");
  };
  await expect(apply(book, { kind: "merge", id: "bbbbbbbb" })).rejects.toThrow("请重新操作");
  expect(textsByChapter(book.store)).toMatchObject({ cccccccc: "正文三" });
});

/** Its third chapter has this plan and no text, and nothing else knows of it. */
function bookWithPlan(plan: string): Promise<OpenTestBook> {
  const absent = ["chapters/003-翻墙.md", "recap.md", "foreshadowing.md"].map((path) => [path, undefined]);
  const outline = BOOK["outline.md"].replace(/(?<=cccccccc -->\n\n).*/s, `${plan}\n`);
  return openTestBook(bookFiles({ ...Object.fromEntries(absent), "novel.json": "{}", "outline.md": outline }));
}

test.each([
  ["a summary", "翻墙出城。"],
  ["an aim alone", "细度：目的\n- 目的：让他出城"],
  ["a scene alone", "- 节拍：翻墙"],
])("a chapter that is only planned takes its plan along when the author says so: %s", async (_, plan) => {
  const remove: StructureOp = { kind: "remove", id: "cccccccc" };
  const book = await bookWithPlan(plan);
  const before = book.store.snapshot();
  book.author.expect(undefined);
  expect(await apply(book, remove)).toBeUndefined();
  expect(book.store.snapshot()).toEqual(before);
  book.author.expect("删除本章");
  expect(await apply(book, remove)).toMatchObject({ droppedIds: ["cccccccc"] });
  const question = "「第3章 翻墙」还没有正文，但大纲里已经有它的情节安排，会和这一章一起删除。确定继续？";
  expect(book.author.questions.map(({ text }) => text)).toEqual([question, question]);
});

test("an empty card goes without a question", async () => {
  const book = await bookWithPlan(PLACEHOLDER_CHAPTER_SUMMARY);
  expect(await apply(book, { kind: "remove", id: "cccccccc" })).toMatchObject({ droppedIds: ["cccccccc"] });
});

test("a removed chapter's text goes to the trash after two questions", async () => {
  const warning =
    "这一章已有正文。删除后正文文件会移入 chapters/trash/ 可恢复（导出项目备份后可从中取回），但不会直接删除。确定继续？";
  const remove: StructureOp = { kind: "remove", id: "cccccccc" };
  const book = await openTestBook(bookFiles({ "chapters/trash/003-翻墙.md": "更早的正文" }));
  const before = book.store.snapshot();
  book.author.expect(undefined);
  expect(await apply(book, remove)).toBeUndefined();
  book.author.expect("移入回收目录并删除卡片", undefined);
  expect(await apply(book, remove)).toBeUndefined();
  expect(book.store.snapshot()).toEqual(before);

  book.author.expect("移入回收目录并删除卡片", "继续");
  expect(await apply(book, remove)).toMatchObject({ droppedIds: ["cccccccc"] });
  expect(book.author.questions.slice(-2).map(({ text }) => text)).toEqual([
    warning,
    [
      "本次调整将：",
      "删除第3章《翻墙》：文件移入 chapters/trash/003-翻墙-cccccccc.md（可恢复，不会直接删除）。",
      "前情提要：0 条重编号，1 条移除。",
      "伏笔台账：0 处章号重定向，1 处因章节删除置空。",
      "设定回流游标：3 → 2（新序位下连续已写章节的最长前缀）。",
      " ",
      "需要你留意：",
      "- 伏笔 「玉佩」 的章号引用已置空，将退出自动注入，请人工确认台账。",
    ].join("\n"),
  ]);
  expect(contentsOf(book.store)).toMatchObject({
    "foreshadowing.md": "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：\n",
    "chapters/trash/003-翻墙.md": "更早的正文",
    "chapters/trash/003-翻墙-cccccccc.md": BOOK["chapters/003-翻墙.md"],
  });
});

test("what the author wrote below a dropped chapter's review stays, and no other chapter inherits it", async () => {
  const note = "## 第2章 追兵\n<!-- cid:bbbbbbbb -->\n\n我的话：这段以后用在回忆里\n";
  const book = await openTestBook(bookFiles({ "review.md": `# 体检报告\n\n${note}` }));
  book.author.expect("移入回收目录并删除卡片", "继续");
  await apply(book, { kind: "remove", id: "bbbbbbbb" });
  expect(book.read("review.md")).toBe(`# 体检报告\n\n${note.replace("第2章 ", "")}`);
  expect(book.project.review.map(({ index }) => index)).toEqual([0]);
});

test("chapters without a title of their own are numbered by their place", async () => {
  const outline = "# 雨夜\n\n## 卷\n\n### 第1章 <!-- cid:aaaaaaaa -->\n\n### 第2章 <!-- cid:bbbbbbbb -->\n";
  const book = await openTestBook(bookFiles({ "outline.md": outline, "chapters/003-翻墙.md": undefined }), "继续");
  await apply(book, insertFirst());
  expect(book.project.outline.volumes[0]?.chapters.map(({ title }) => title)).toEqual(["楔子", "第2章", "第3章"]);
  expect(Object.values(textsByChapter(book.store))).toEqual(["", "正文一", "正文二"]);
});

test("chapters with one title keep their texts when both move", async () => {
  const files = bookFiles({
    "outline.md": BOOK["outline.md"].replace(/开端|追兵/g, "夜"),
    "chapters/001-开端.md": undefined,
    "chapters/002-追兵.md": undefined,
    "chapters/001-夜.md": BOOK["chapters/001-开端.md"],
    "chapters/002-夜.md": BOOK["chapters/002-追兵.md"],
  });
  const book = await openTestBook(files, "继续");
  await apply(book, insertFirst());
  expect([book.read("chapters/002-夜.md"), book.read("chapters/003-夜.md")]).toEqual([
    BOOK["chapters/001-开端.md"],
    BOOK["chapters/002-追兵.md"],
  ]);
  const journal = JSON.parse(book.read(`.novel/${backupsIn(book.store)[0]}/journal.json`) ?? "");
  expect(journal.renames[0]).toEqual({ from: "001-夜.md", to: "002-夜.md", tmp: ".sid-tmp-1.md" });
});

test("a rename changes one line of the outline, byte for byte", async () => {
  const outline = `\uFEFF${BOOK["outline.md"].replace("\n\n", "\n> 作者按\n\n").trimEnd().replaceAll("\n", "\r\n")}`;
  const book = await openTestBook(bookFiles({ "outline.md": outline }), "继续");
  await apply(book, { kind: "rename", id: "bbbbbbbb", title: " 夜探 " });
  expect(book.read("outline.md")).toBe(outline.replace("追兵", "夜探"));
  expect(book.read("chapters/002-夜探.md")).toBe(BOOK["chapters/002-追兵.md"]);
});

test("what a copied chapter block brings along does not take the original's text", async () => {
  const copied = "### 第4章 开端 <!-- cid:aaaaaaaa -->\n";
  const book = await openTestBook(bookFiles({ "outline.md": BOOK["outline.md"] + copied }), "继续");
  await apply(book, insertFirst());
  expect(Object.values(textsByChapter(book.store))).toEqual(["", "正文一", "正文二", "正文三", ""]);
});

test.each<[string, StructureOp, string]>([
  ["a flat outline", { kind: "addVolume", title: "尾卷" }, "大纲缺少三级章节结构（只有卷级 ## 标题），请先在源文件里"],
  ["the last chapter", { kind: "merge", id: "cccccccc" }, "这已经是最后一章，没有下一章可合并。"],
])("refused without a trace: %s", async (name, op, message) => {
  const outline = name === "a flat outline" ? "# 雨夜\n## 甲\n## 乙\n" : BOOK["outline.md"];
  const book = await openTestBook(bookFiles({ "outline.md": outline }));
  const before = book.store.snapshot();
  await expect(apply(book, op)).rejects.toThrow(message);
  expect(book.store.snapshot()).toEqual(before);
});

test("nothing moves while a batch writes", async () => {
  const book = await openTestBook(bookFiles());
  setBatchRunningProbe(() => true);
  await expect(apply(book, insertFirst())).rejects.toThrow("批量生成正在进行中，请先停止批量任务再调整结构。");
});

test.each([
  ["a chapter", "chapters/002-追兵.md", "读取章节目录失败（chapters/）："],
  ["the recaps", "recap.md", "存储故障"],
  ["the chapter folder", "chapters", "读取章节目录失败（chapters/）："],
])("what can't be read is not taken for empty: %s", async (_, path, message) => {
  const book = await openTestBook(bookFiles());
  const before = book.store.snapshot();
  book.store.beforeCall = (call) => {
    if (`${call.path},`.includes(`${path},`)) throw new Error("存储故障");
  };
  await expect(apply(book, insertFirst())).rejects.toThrow(message);
  expect(book.store.snapshot()).toEqual(before);
});

test("the five newest backups stay, and a change that changes nothing makes none", async () => {
  // By a clock that ran ahead, or out of a stranger's zip.
  const ahead = "structure-backup-99990101-000000-000";
  const files = bookFiles({ [`.novel/${ahead}/journal.json`]: "{}" });
  const book = await openTestBook(files, ...Array(6).fill("继续"));
  const seen = new Set<string>();
  for (const title of ["一", "二", "三", "四", "五", "六"]) {
    await apply(book, { kind: "rename", id: "aaaaaaaa", title });
    for (const name of backupsIn(book.store)) seen.add(name);
  }
  seen.delete(ahead);
  expect(seen.size).toBe(6);
  expect(backupsIn(book.store)).toEqual([...seen].sort().slice(1));
  await apply(book, { kind: "ensureIds" });
  expect(book.notices).toEqual([{ level: "info", text: "结构没有变化。" }]);
  expect(backupsIn(book.store)).toHaveLength(5);
});

test("an old book gets its markers when the author agrees, and not otherwise", async () => {
  const plain = (path: keyof typeof BOOK) => BOOK[path].replace(/^<!--.*\n/, "");
  const files = bookFiles({
    "novel.json": "{}",
    "outline.md": BOOK["outline.md"].replace(/ <!--.*-->/g, ""),
    "chapters/001-开端.md": plain("chapters/001-开端.md"),
    "chapters/002-追兵.md": plain("chapters/002-追兵.md"),
    "chapters/003-翻墙.md": undefined,
  });
  const book = await openTestBook(files, undefined, "继续");
  const before = book.store.snapshot();
  const save = () =>
    saveVolumeInspiration(book.context, book.project, 0, { inspiration: "黄金三章" }, { title: "第一卷 起" });
  await expect(save()).rejects.toThrow("已取消，卷灵感没有写入。");
  expect(book.store.snapshot()).toEqual(before);
  expect(book.notices).toEqual([]);
  expect(book.author.questions[0]?.text).toContain("\n给 2 个旧章节文件补写章节标记（正文不变）。");
  await save();
  expect(book.project.outline.volumes[0]?.note?.inspiration).toBe("黄金三章");
  expect(Object.values(textsByChapter(book.store))).toEqual(["正文一", "正文二", ""]);
});

test("versions from before the chapters had ids stay with them, and don't go to the next owner of the number", async () => {
  const version = (at: number) => `${1_700_000_000_000 + at}-0123456789abcdef-save-3.md`;
  const old = [1, 2, 3].map((index) => [`.novel/chapter-history/i${index}/${version(index)}`, `旧${index}`]);
  const book = await openTestBook(
    bookFiles(Object.fromEntries(old)),
    ...Array(3).fill(({ choices }: Question) => choices?.[0]),
  );
  await apply(book, { kind: "move", id: "cccccccc", volumeIndex: 0, beforeId: "aaaaaaaa" });
  await apply(book, { kind: "remove", id: "aaaaaaaa" });
  const histories = ["cccccccc", "aaaaaaaa", "bbbbbbbb"].map((id) => `.novel/chapter-history/${id}`);
  expect([3, 1, 2].map((index, at) => book.read(`${histories[at]}/${version(index)}`))).toEqual(["旧3", "旧1", "旧2"]);
  expect(Object.keys(book.store.snapshot()).filter((path) => /history\/i\d/.test(path))).toEqual([]);
});

test("an inspiration finds the volume that the author saw", async () => {
  const book = await openTestBook(bookFiles({ "outline.md": "# 雨夜\n### 第1章 开端 <!-- cid:aaaaaaaa -->\n" }));
  const save = (index: number, title: string) =>
    saveVolumeInspiration(book.context, book.project, index, { inspiration: "黄金三章" }, { title });
  await expect(save(0, "正文")).rejects.toThrow("这个卷没有卷标题");
  await expect(save(1, "第二卷")).rejects.toThrow("大纲在打开弹窗期间被修改，卷已错位；请刷新工作台后重试。");
});

test("an inspiration that the author has changed elsewhere meanwhile is not replaced", async () => {
  const outline = BOOK["outline.md"].replace("## 第一卷 起\n", "## 第一卷 起\n\n卷灵感：下雨，要有马\n");
  const book = await openTestBook(bookFiles({ "outline.md": outline }));
  const save = (inspiration: string) =>
    saveVolumeInspiration(book.context, book.project, 0, { inspiration: "夜奔" }, { title: "第一卷 起", inspiration });
  await expect(save("下雨")).rejects.toThrow("这一卷的灵感在打开弹窗期间改过");
  expect(book.read("outline.md")).toBe(outline);
  await save("下雨，要有马");
  expect(book.read("outline.md")).toContain("卷灵感：夜奔");
});

test("an empty volume goes at once, one with notes only when the author says so", async () => {
  const outline = `${BOOK["outline.md"].trimEnd()}\n\n## 尾卷\n\n## 备忘\n\n还没想好。\n`;
  const book = await openTestBook(bookFiles({ "outline.md": outline }), undefined, "连同手记删除");
  const last = book.project.outline.volumes.length - 1;
  const remove = (volumeIndex: number) => apply(book, { kind: "removeVolume", volumeIndex });
  await remove(last);
  expect(book.read("outline.md")).toBe(outline);
  await remove(last - 1);
  expect(book.read("outline.md")).toBe(outline.replace("## 尾卷\n\n", ""));
  await remove(last - 1);
  expect(book.read("outline.md")).not.toContain("还没想好。");
});
