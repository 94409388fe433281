/*
 * Drives the renaming of a book on the shelf with scripted answers and a scripted provider.
 * `openShelf` lays out two books, opens 长夜 and queues the answers; the tests then mostly rename 雨夜
 * and look at its files, the notices and the provider's requests. The last tests call the helpers
 * for outlines, titles and replies directly. The provider and the task lock outlive a single test,
 * so both are reset after each one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { loadProjectCached } from "../../platform/book/project-loader.ts";
import type { ToastStack } from "../feedback/toast-stack.ts";
import { askNewTitle, cleanTitle } from "./book-title.ts";
import { renameProject, replaceOutlineTitle } from "./rename-book.ts";
import { parseTitleSuggestions } from "./title-suggestions.ts";

/**
 * Copies of the two choices in `renameProject`, which doesn't export them. They must match word
 * for word, because the way is chosen by comparing the text.
 */
const SUGGEST = "AI 推荐（番茄风 · 按当前创作情况起名）";
const MANUAL = "自定义输入";
const FILES = {
  "雨夜/novel.json": '{"title":"雨夜","canonSyncedThrough":3}',
  "雨夜/outline.md": "# 雨夜\n\n## 第一卷\n",
  "长夜/novel.json": '{"title":"长夜"}',
};

let provider: ScriptedProvider | undefined;

afterEach(async () => {
  await provider?.dispose();
  provider = undefined;
  // Some tests take the lock and leave it taken; the next one would find a task running.
  releaseTaskLock();
});

async function openShelf(...answers: ScriptedAnswer[]) {
  const usage = { prompt: 800, completion: 40 };
  // The first reply leaves one choice: its third title repeats the first once the blank is gone,
  // and 雨夜 is the book's own. The second reply serves the next batch.
  provider = await startScriptedProvider([
    { text: "1. 《井中 来信》\n2. 雨夜\n3. 井中来信", usage },
    { text: "1. 死者寄来的信\n2. 灯下客", usage },
  ]);
  return createTestContext({
    files: FILES,
    projectRoot: "长夜",
    answers,
    fetch,
    settings: { baseUrl: provider.baseUrl, temperatureCreative: 0.9 },
    secrets: { "novel.apiKey.deepseek": "sk-0123456789" },
  });
}

test("a rename keeps what a batch wrote while the question stood open", async () => {
  // This answer runs only when the question is put, by which time `store` is set. It writes after
  // the rename has loaded the book, so 9 must survive although 3 was read at first.
  const { context, store, notices } = await openShelf(MANUAL, async () => {
    await store.writeFile("雨夜/novel.json", '{"title":"雨夜","canonSyncedThrough":9}');
    await store.writeFile("雨夜/outline.md", "# 雨夜\n\n## 第一卷\n\n## 第二卷\n");
    return " 《井中来信》 ";
  });
  expect(await renameProject(context, "雨夜")).toBe("井中来信");
  expect(JSON.parse(store.text("雨夜/novel.json") ?? "")).toMatchObject({ title: "井中来信", canonSyncedThrough: 9 });
  expect(store.text("雨夜/outline.md")).toBe("# 井中来信\n\n## 第一卷\n\n## 第二卷\n");
  expect(notices.at(-1)?.text).toBe("书名已改为《井中来信》（目录名不变）。");
});

test.each(["novel.json", "outline.md"])(
  "a rename that ended before %s was written can be given again",
  async (file) => {
    const { context, store } = await openShelf(MANUAL, "井中来信", MANUAL, "井中来信");
    // The outline is written before the record. If the record fails, it still holds the old title,
    // so the second attempt is not turned away as unchanged; in the reverse order the outline
    // would keep its old title.
    store.beforeCall = ({ operation, path }) => {
      if (operation === "writeFile" && path.endsWith(file)) throw new Error("磁盘已满");
    };
    await expect(renameProject(context, "雨夜")).rejects.toThrow("磁盘已满");
    store.beforeCall = undefined;
    expect(await renameProject(context, "雨夜")).toBe("井中来信");
    expect(JSON.parse(store.text("雨夜/novel.json") ?? "").title).toBe("井中来信");
    expect(store.text("雨夜/outline.md")).toMatch(/^# 井中来信/);
  },
);

test("a task that works on the open book keeps the record that everybody holds", async () => {
  const { context } = await openShelf(MANUAL, "井中来信");
  context.projectRoot = "雨夜";
  const open = await loadProjectCached(context);
  await renameProject(context, "雨夜");
  // Compares identity: whoever holds this object must see the new title without loading again.
  expect(await loadProjectCached(context)).toBe(open);
  expect([open?.meta.title, open?.outline.title]).toEqual(["井中来信", "井中来信"]);
});

test("suggestions come as often as the author likes, and cost the book that is renamed", async () => {
  const { context, store, author } = await openShelf(SUGGEST, "🔄 换一批", "死者寄来的信");
  expect(await renameProject(context, "雨夜")).toBe("死者寄来的信");
  // Question 0 was the choice between the two ways, so 1 is the first list of titles.
  expect(author.questions[1]?.choices).toEqual(["井中来信", "🔄 换一批", "✍️ 自己输入"]);
  expect(provider?.requests.map((request) => request.body.temperature)).toEqual([0.9, 1]);
  // The cost belongs to 雨夜, though 长夜 is the open book.
  expect(Object.keys(store.snapshot()).filter((path) => path.endsWith("usage.json"))).toEqual([
    "雨夜/.novel/usage.json",
  ]);
});

test("an author who gives up waiting for titles ends the request, and hears nothing more of it", async () => {
  const { context, author, notices } = await openShelf(SUGGEST);
  // The author cancels while the request is under way. Ten seconds is longer than vitest gives a
  // test by default, so waiting for the reply would fail.
  provider?.answer(() => {
    author.cancel();
    return { text: "1. 灯下客", headersAfterMs: 10_000 };
  });
  expect(await renameProject(context, "雨夜")).toBeUndefined();
  expect(notices).toEqual([]);
  expect(tryAcquireTaskLock()).toBe(true);
});

test("a running task leaves only the typed title", async () => {
  tryAcquireTaskLock();
  const busy = await openShelf(SUGGEST);
  expect(await renameProject(busy.context, "雨夜")).toBeUndefined();
  expect(busy.notices.at(-1)?.text).toBe("另一个任务正在进行中，请等它结束后再起名。");
  // The first attempt used up the only queued answer.
  busy.author.expect(MANUAL, "井中来信");
  expect(await renameProject(busy.context, "雨夜")).toBe("井中来信");
});

test.each([
  ["", "书名不能为空。"],
  ["长".repeat(31), "书名最长 30 字（当前 31 字）。"],
  ["雨夜", "书名未变化。"],
])("the typed title %s changes nothing", async (typed, notice) => {
  const { context, store, notices } = await openShelf(MANUAL, typed);
  expect(await renameProject(context, "雨夜")).toBeUndefined();
  expect(notices.at(-1)?.text).toBe(notice);
  // Compares the raw text, so a record rewritten with the same title would fail too.
  expect(store.text("雨夜/novel.json")).toBe(FILES["雨夜/novel.json"]);
});

test.each([
  ["with the line ending that it had", "\r\n# 旧名\r\n## 第一卷", "\r\n# 新名\r\n## 第一卷"],
  ["an outline without a title gets none", "## 第一卷\n# 后来的标题", "## 第一卷\n# 后来的标题"],
])("the title in the outline: %s", (_, before, after) => expect(replaceOutlineTitle(before, "新名")).toBe(after));

test("suggested titles are cleaned, and neither repeat each other nor the book's own", () => {
  expect(cleanTitle(" 「我 在 灯下」\n理由")).toBe("我在灯下");
  // The first two are the book's own title, the third is one character over the limit of 30, and
  // the fifth repeats the fourth.
  const reply = ["1. 《雨 夜》", "2. 雨夜", `3. ${"长".repeat(31)}`, "4. 灯下客", "5. 「灯下客」"].join("\n");
  expect(parseTitleSuggestions(reply, "雨夜")).toEqual(["灯下客"]);
  // Remarks after a title go, and so do marks that enclose it; marks around only a part of it
  // stay.
  const talkative =
    "1. 《满城灯火》（身份反差）\n2. **《全城都在找我》**——悬念\n3. “我在《红楼》里修灯”\n4. 《红楼》外的修灯人";
  expect(parseTitleSuggestions(talkative, "")).toEqual([
    "满城灯火",
    "全城都在找我",
    "我在《红楼》里修灯",
    "《红楼》外的修灯人",
  ]);
  expect(parseTitleSuggestions("1. 书名：满城灯火\n2. 《灯下客", "")).toEqual(["满城灯火", "灯下客"]);
});

test.each([
  ["《长灯》", "长灯", 0],
  ["读《长灯》", "读《长灯》", 0],
  ["《 》", undefined, 1],
])("a new book called %j", async (typed, title, warnings) => {
  const { author } = await createTestContext({ answers: [typed] });
  const warn = vi.fn();
  expect(await askNewTitle({ interaction: author, toasts: { warn } as unknown as ToastStack }, "书名")).toBe(title);
  expect(warn).toHaveBeenCalledTimes(warnings);
});
