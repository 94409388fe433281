/*
 * Runs `createNewProject` against a test device and looks at what is left behind: the files in the
 * store, the open project and the notices. Template files put into the store decide which
 * questions come up, and queued answers, or callbacks that act while a question is open, stand in
 * for the author. The cases that create nothing also check that the store is as it was before. The
 * task lock is shared by all tests here, so it is released after each one.
 */
import { afterEach, expect, test } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { parseOutline } from "../../../core/project/outline/outline-document.ts";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { makeBook } from "../../platform/book/new-book-folder.ts";
import { sanitizeFolderName, uniquePath } from "../../platform/store-paths.ts";
import { createNewProject } from "./new-book.ts";

// The last tests take the lock and never give it back; left held, it would make `createNewProject`
// refuse in whatever test came next.
afterEach(releaseTaskLock);

/**
 * Repeats the label from new-book.ts word for word, because a choice is matched by its label and
 * the offered choices are compared with it.
 */
const BLANK = "从空白开始（设定留空，自己填）";
const GUYAN = [
  "# 题材模板：古代言情",
  "> 架空王朝，深宅里求生",
  "## 创作要求",
  "### 卖点（核心卖点）",
  "嫁妆账本",
  "## 世界观",
  "### 朝代背景",
  "大梁",
  "### 地理",
  "京城",
  "## 黄金三章",
  "1. 第 1 章：退婚",
  "2. 第 2 章：查账",
].join("\n");

/** The shelf's part of it: a free folder for the title. */
async function create(title: string, options: TestContextOptions = {}) {
  // Each call builds a new device, but passing an earlier `store` as `files` carries its books
  // over, which is how a second book of the same title meets a taken folder.
  const device = await createTestContext(options);
  const root = await uniquePath(device.store, sanitizeFolderName(title));
  const created = await createNewProject(device.context, root, title);
  const text = (name: string) => device.store.text(`${root}/${name}`);
  return { ...device, root, created, text };
}

test("a blank book has the documents that every book starts with", async () => {
  const { store, root, created, text, context, notices, author } = await create("雨夜来客");
  // With no genre or series templates in the store there is nothing to choose from, so the author
  // is asked no question at all.
  expect([created, context.projectRoot, author.questions]).toEqual([true, "雨夜来客", []]);
  expect((await store.readDir(root)).map(({ name }) => name).sort()).toEqual([
    "chapters",
    "characters.md",
    "fandom.md",
    "materials",
    "novel.json",
    "outline.md",
    "premise.md",
    "synopsis.md",
    "world.md",
  ]);
  expect(text("world.md")).toBe("# 世界观设定\n\n## 时代背景\n\n## 力量体系\n\n## 主要势力\n\n## 地理\n");
  expect(parseOutline(text("outline.md") ?? "").volumes).toMatchObject([
    { title: "第一卷", chapters: [{ index: 1, title: "待生成", id: expect.stringMatching(/^[a-z0-9]{8}$/) }] },
  ]);
  expect(notices[0]?.text).toMatch(/^项目已创建。请先填写创作要求/);
  // The folder 雨夜来客 is taken in the store handed over, so the same title gets the next free name,
  // with "-2" at its end.
  expect((await create("雨夜来客", { files: store })).root).toBe("雨夜来客-2");
});

test("a genre template fills premise, world and the first volume's note", async () => {
  // `zz.md` has no template heading and so no name: it must not show up among the choices. The
  // label of the other one is its name and a shortened form of its quoted description line.
  const files = { ".assets/templates/zz.md": "没有名字", ".assets/templates/guyan.md": GUYAN };
  const { text, author, notices } = await create("长门", { files, answers: ["古代言情 · 架空王朝，深宅里…"] });
  expect(author.questions[0]?.choices).toEqual([BLANK, "古代言情 · 架空王朝，深宅里…"]);
  expect(text("premise.md")).toContain("## 卖点（核心卖点）\n\n嫁妆账本\n");
  // The template brings its own 卖点 heading, which has to take the place of the default one instead
  // of standing beside it.
  expect(text("premise.md")).not.toContain("卖点（金手指）");
  expect(text("world.md")).toBe("# 世界观设定\n\n## 朝代背景\n\n大梁\n\n## 地理\n\n京城\n");
  // The numbered lines under 黄金三章 come back as a bulleted note on the first volume: "1. 第 1 章：退婚"
  // turns into "- 第 1 章：退婚".
  expect(parseOutline(text("outline.md") ?? "").volumes[0]?.note?.inspiration).toBe(
    "参考题材模板《古代言情》的黄金三章结构：\n- 第 1 章：退婚\n- 第 2 章：查账",
  );
  expect(notices[0]?.text).toMatch(/^项目已按题材模板《古代言情》创建：/);
});

test.each([
  [
    "<!-- 系列档案:world -->\n天城\n<!-- 系列档案:characters -->\n林青",
    "天城\n",
    "已带入 2 份设定（单向拷贝，之后各书各改）。",
  ],
  ["还没有内容", undefined, "里没有可带入的设定。"],
])("settings of a series come along: %j", async (template, world, note) => {
  // The part of the file name after "系列·" is the name offered, so the answer is 天城. No genre
  // template is stored, which leaves the series question as the only one.
  const files = { "global-materials/系列·天城.md": template };
  const { text, notices } = await create("续篇", { files, answers: ["天城"] });
  if (world) expect(text("world.md")).toBe(world);
  // The template holds world and characters only, hence the count of 2 in the notice; a document
  // it lacks must not be created.
  expect(text("entities.md")).toBeUndefined();
  expect(notices[0]?.text.endsWith(` 系列模板《天城》${note}`)).toBe(true);
});

test("a series template that vanished while the author chose leaves a blank book", async () => {
  const path = "global-materials/系列·天城.md";
  const device = await createTestContext({ files: { [path]: "分类：系列圣经" } });
  // The file goes away after the names were listed and before the chosen one is read. Reading it
  // then fails, but the book's own files are written by that time, so the result is still true and
  // only the notice tells of it.
  device.author.expect(async () => {
    await device.store.delete(path);
    return "天城";
  });
  expect(await createNewProject(device.context, "续篇", "续篇")).toBe(true);
  expect(device.notices[0]?.text).toMatch(/ 系列模板读不出来，新书先从空白开始。$/);
});

test.each([
  ["the author backs out of the question", BLANK, true],
  ["another view closes it", undefined, false],
])("a template question without a choice: %s", async (_, answer, created) => {
  const { context, store, notices } = await createTestContext({
    files: { ".assets/templates/guyan.md": GUYAN },
    answers: [answer],
  });
  // `makeBook` gets false from its callback in the interrupted case and then gives no book, and no
  // folder may remain. Backing out arrives as the `BLANK` label, the question's dismissal value,
  // and so creates a book like a deliberate choice.
  const made = await makeBook(context.adapter, "长门", (root) => createNewProject(context, root, "长门"));
  expect(made).toEqual(created ? { root: "长门", result: true } : undefined);
  expect(await store.exists("长门")).toBe(created);
  if (!created) expect(notices[0]?.text).toBe("选模板时被打断了，《长门》还没有创建，请再新建一次。");
});

test("an existing book is never created over, even when the device calls its place free", async () => {
  const { context, store, notices } = await createTestContext({ files: { "书/novel.json": "{}" } });
  // `exists` now answers false for everything, so the refusal can't rest on it: the record itself
  // has to be found.
  store.exists = async () => false;
  expect(await createNewProject(context, "书", "书")).toBe(false);
  expect(notices).toEqual([
    { level: "warn", text: "该文件夹已是小说项目（存在 novel.json），为避免覆盖已有内容，未创建新项目。" },
  ]);
  // A title of spaces is empty once trimmed, and the call ends without a notice. The snapshot then
  // shows that neither call wrote anything.
  expect(await createNewProject(context, "新书", " ")).toBe(false);
  expect(store.snapshot()).toEqual({ "书/novel.json": "{}" });
});

test.each(["before the first question", "while the questions stand open"])(
  "the open book stays open when a task started %s",
  async (moment) => {
    const files = { ".assets/templates/guyan.md": GUYAN };
    const { context, store, author, notices } = await createTestContext({ files, projectRoot: "甲" });
    // Taken before the call, the lock stops it at the first check and no answer needs queuing.
    // Otherwise the answer itself takes the lock, so only the second check, after the questions,
    // can refuse.
    if (moment === "before the first question") tryAcquireTaskLock();
    else author.expect(() => (tryAcquireTaskLock() ? BLANK : undefined));
    expect(await createNewProject(context, "乙", "乙")).toBe(false);
    expect([context.projectRoot, store.snapshot()]).toEqual(["甲", files]);
    expect(notices.map(({ text }) => text)).toEqual([
      "有任务正在进行中（生成/批量/问答），请等它结束（或先停止）再切换项目。",
    ]);
    // Shows that the queued answer was used, so the second case really got as far as the question.
    expect(author.unused).toBe(0);
  },
);
