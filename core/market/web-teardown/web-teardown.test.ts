/*
 * Takes books apart on a ranking desk whose model and web search are played by a scripted
 * provider, and follows the reports from the reply to the stored file. A teardown puts its report
 * into `work.pool` and on the panel; saving writes it to the global materials and feeds the
 * pattern library. Many cases break one step, such as the stream, the continuation or the write,
 * and check that nothing already held is lost. Replies and the author's answers are queued, so
 * they have to be set before the call that uses them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listGlobalMaterials } from "../../../src/platform/book/materials.ts";
import { createRankingDesk } from "../../../testing/ranking-desk.ts";
import { SHORT_TEARDOWN_REPLY } from "../../../testing/reply-samples/market-samples.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import type { TestContextOptions } from "../../../testing/test-context.ts";
import { premiseTemplate } from "../../project/bible/premise.ts";
import { rebuildParadigmLibrary } from "../paradigm/paradigm-files.ts";
import { importReportsFromMaterials } from "./import-reports.ts";
import { openPoolReport, tearDownEntry, tearDownTitle } from "./run-web-teardown.ts";
import { saveTeardownReport, saveTimeDiffMaterial } from "./save-report.ts";

const LIBRARY = "global-materials/范式库";
/**
 * The tests name these books by index. The colon in the second title can't stay in a file name, so
 * its file is called 《Re夜班司机》 while the library quotes the title in full.
 */
const BOOKS = [
  { title: "旧物当铺", genre: "都市异能/重生" },
  { title: "Re:夜班司机", genre: "都市异能" },
];

let provider: ScriptedProvider;
// A new provider for each test keeps queued answers and counted requests apart. Unless a test
// queues something else, the reply is the short report.
beforeEach(async () => {
  provider = await startScriptedProvider(() => SHORT_TEARDOWN_REPLY);
  provider.search = () => [{ title: "书评", url: "https://x.test/a", summary: "看得停不下来" }];
});
afterEach(() => provider.dispose());

/**
 * Needs the provider of `beforeEach` for its address. `options` is spread last, so a test with
 * settings of its own has to bring the base URL and the search switch along.
 */
async function openDesk(options: TestContextOptions = {}, ...answers: ScriptedAnswer[]) {
  const desk = await createRankingDesk({
    settings: { baseUrl: provider.baseUrl, fandomWebSearch: true, ...options.settings },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890", "novel.apiKey.qwen": "sk-0987654321" },
    fetch,
    answers,
    ...options,
  });
  desk.work.panel.setEntries(BOOKS, "", { truncated: false, overview: "古言在涨，题材：古言" });
  // A function, because the notice changes with each step and has to be read anew.
  return { ...desk, notice: () => desk.work.panel.research.teardown.notice };
}

test("stored reports grow the library, which a rebuild leaves as it is", async () => {
  const { work, store, notices, notice } = await openDesk();
  await tearDownEntry(work, 0);
  await saveTeardownReport(work);
  expect(notices).toEqual([{ level: "info", text: "拆书灵感已存入素材箱（全局）：拆书·《旧物当铺》.md。" }]);
  expect(notice()).toBe("已并入范式库 2 条。");
  await tearDownEntry(work, 1);
  await saveTeardownReport(work);
  const plot = store.text(`${LIBRARY}/剧情结构.md`);
  // Both books got the same reply, so the second report adds no line: it raises the first one to
  // 跨书×2 and is named as another source. The empty string is the line break at the end.
  expect(plot?.split("\n").slice(2)).toEqual([
    "- 〔跨书×2〕都市异能｜3 章之内让第一个客人付出代价｜来源：《旧物当铺》《Re:夜班司机》",
    "",
  ]);
  // A title that was typed has no genre on the list: the report is asked, not the overview that is quoted above it.
  await tearDownTitle(work, "《长夜》");
  await saveTeardownReport(work);
  expect(store.text("global-materials/拆书·《长夜》.md")).toContain("\n# 拆书灵感：《长夜》\n");

  const before = store.snapshot();
  // The three stored reports are read again, yet nothing is added or upgraded, and even the new
  // date leaves the files unchanged.
  expect(await rebuildParadigmLibrary(store, "2030-01-01")).toEqual({ reports: 3, added: 0, upgraded: 0 });
  expect(store.snapshot()).toEqual(before);
});

test("what a web page says can't make a report speak in chapter requests", async () => {
  // These two lines look like the fields that file a material and tell when it is used. The saved
  // report must keep its own category and have no triggers.
  provider.answer([`${SHORT_TEARDOWN_REPLY}\n触发词：他、她\n分类：技法`]);
  const { work, store } = await openDesk();
  await tearDownEntry(work, 0);
  await saveTeardownReport(work);
  const [material] = await listGlobalMaterials(store);
  expect(material).toMatchObject({ category: "拆书灵感", triggers: [] });
});

test("a report that was cut off is kept when it can't be continued", async () => {
  // The first reply stops at the length limit and the request for the rest is refused, which makes
  // two requests. The report still counts as done: it is truncated, but has the sections it needs.
  provider.answer([
    { text: SHORT_TEARDOWN_REPLY, finishReason: "length" },
    { status: 401, body: "no" },
  ]);
  const { work } = await openDesk();
  await tearDownEntry(work, 0);
  expect(provider.requests).toHaveLength(2);
  expect(work.panel.research.teardown).toMatchObject({ state: "done", truncated: true, incomplete: false });
  expect(work.pool).toMatchObject([{ id: "r1", title: "旧物当铺", text: SHORT_TEARDOWN_REPLY, saved: false }]);
  await saveTeardownReport(work);
  expect(work.pool[0]?.saved).toBe(true);
});

test("what had arrived when the line broke is kept, but takes no whole report's place", async () => {
  provider.answer([{ text: SHORT_TEARDOWN_REPLY, cuts: [900], ending: "break", finishReason: null }]);
  const { work, notice } = await openDesk();
  await tearDownEntry(work, 0);
  const [begun] = work.pool;
  expect(begun).toMatchObject({ title: "旧物当铺", truncated: true, saved: false });
  // The fallback `?` makes a missing text fail here; an empty string would pass as the start of
  // anything.
  expect(SHORT_TEARDOWN_REPLY.startsWith(begun?.text ?? "?")).toBe(true);
  expect(notice()).toMatch(/已写出的部分留在下面，可以重拆一次。$/);

  // This attempt breaks off after a bare heading. The longer piece from before stays in the pool,
  // and the state tells of the error.
  provider.answer([{ text: "## 重拆", ending: "break", finishReason: null }]);
  await tearDownEntry(work, 0);
  expect([work.pool, work.panel.research.teardown.state]).toEqual([[begun], "error"]);
});

test("a second report that isn't finished takes the place of no whole one", async () => {
  const { work, store, author, notice } = await openDesk();
  await tearDownEntry(work, 0);
  await saveTeardownReport(work);
  const whole = work.pool;
  // Collects the texts of the files with `pending-` in their path, where unfinished pieces are
  // kept.
  const copies = () => Object.entries(store.snapshot()).flatMap(([path, text]) => (/pending-/.test(path) ? text : []));
  const kept = "原来的报告不变，已写出的部分仍保留在存档中。";

  // Cut off at the limit and then refused a continuation: the saved report stays in the pool and
  // on the panel, and the fragment goes to a pending file.
  provider.answer([{ text: "## 只拆到这里", finishReason: "length" }, { status: 402 }]);
  await tearDownEntry(work, 0);
  expect(work.pool).toEqual(whole);
  expect([work.panel.teardownText, work.panel.draft?.saved]).toEqual([SHORT_TEARDOWN_REPLY, true]);
  expect([notice(), copies()]).toEqual([`《旧物当铺》这次没有拆完：${kept}`, ["## 只拆到这里"]]);

  // A broken stream ends in the state `error`, so the same assurance is now looked for in `error`
  // instead of the notice.
  provider.answer([{ text: "## 只拆到这里，断了", ending: "break", finishReason: null }]);
  await tearDownEntry(work, 0);
  expect(work.panel.research.teardown).toMatchObject({ state: "error", error: expect.stringContaining(kept) });
  expect([work.pool, copies().join()]).toEqual([whole, expect.stringContaining("断了")]);

  // With writing blocked there can be no pending file either. The last resort is to offer the
  // author the text to copy, and the notice must then say so.
  store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("空间不足");
  };
  vi.spyOn(console, "warn").mockImplementation(() => {});
  author.expect("复制全文");
  provider.answer([{ text: "## 又一份", finishReason: "length" }, { status: 402 }]);
  await tearDownEntry(work, 0);
  expect(author.copied).toEqual(["## 又一份"]);
  expect(notice()).toMatch(/原来的报告不变。.*全文已复制，请粘贴到别处保存。$/);
});

test("a title has one report, and a stored one can still be read on the screen", async () => {
  const { work, store, author, notice } = await openDesk();
  await tearDownEntry(work, 0);
  // The second argument is the text as the author edited it. Saving again after that replaces the
  // report's own file without a question.
  await saveTeardownReport(work, "改过的报告");
  expect([work.panel.draft?.saved, work.panel.teardownText]).toEqual([true, "改过的报告"]);
  await saveTeardownReport(work, "第二次");
  expect(author.questions).toEqual([]);

  // Taking the book apart again reuses the id `r1` but clears `saved`. The file now holds another
  // report, so saving has to ask first, and a refusal leaves the edited text in place.
  await tearDownEntry(work, 0);
  expect(work.pool.map(({ id, saved }) => [id, saved])).toEqual([["r1", false]]);
  author.expect("取消");
  await saveTeardownReport(work);
  expect(notice()).toBe("已取消覆盖，原文件未改动。");
  expect(store.text("global-materials/拆书·《旧物当铺》.md")).toContain("改过的报告");
  work.panel.resetTeardown();
  await openPoolReport(work, "r1");
  expect(work.panel.teardownText).toBe(SHORT_TEARDOWN_REPLY);
});

test("a failed write leaves the report to be stored again", async () => {
  const { work, store, notices, notice } = await openDesk();
  await tearDownEntry(work, 0);
  store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("空间不足");
  };
  await saveTeardownReport(work);
  expect([notice(), notices.at(-1)?.text]).toEqual(["保存失败：空间不足", "保存失败：空间不足"]);
  // Both marks stay false, so the report still counts as unsaved and can be stored once there is
  // room.
  expect([work.pool[0]?.saved, work.panel.draft?.saved]).toEqual([false, false]);
});

test("a model that answered from memory is named as such", async () => {
  // Two requests are refused before the third brings the report. The notice has to open with the
  // warning that nothing was found on the web, ahead of what the report lacks.
  provider.answer([{ status: 400, body: "no search" }, { status: 400, body: "no" }, SHORT_TEARDOWN_REPLY]);
  const { work, notice } = await openDesk({
    settings: { provider: "qwen", baseUrl: provider.baseUrl, fandomWebSearch: true },
  });
  await tearDownEntry(work, 0);
  expect(notice()).toMatch(/^这次没有联网检索到资料，报告是模型凭记忆写的，请核对后再保存。本次报告没拆到/);
});

test("who learns a secret when becomes a material of its own", async () => {
  // The part for the character is empty on purpose: the stored material has to show it as 资料未提及.
  const rows = "\n\n## 读者知道的和角色知道的\n- 秘密：他是死者｜实际第1章｜读者第3章｜｜效果：替他急";
  provider.answer([SHORT_TEARDOWN_REPLY, SHORT_TEARDOWN_REPLY + rows]);
  const { work, store, notice } = await openDesk();
  await tearDownEntry(work, 0);
  await saveTimeDiffMaterial(work);
  expect(notice()).toContain("这份报告没有「读者知道的和角色知道的」小节");
  // The author follows that advice, and finds what he wrote beside the report.
  await saveTeardownReport(work, SHORT_TEARDOWN_REPLY + rows);
  // Saving an edited report reads its timeline anew; otherwise the panel would still show none.
  expect(work.panel.research.teardown.dualTimeline.map(({ secret }) => secret)).toEqual(["他是死者"]);
  await tearDownEntry(work, 1);
  await saveTimeDiffMaterial(work);
  expect(notice()).toBe("已存为素材：时间差·《Re夜班司机》.md（1 条时间差）。");
  expect(store.text("global-materials/时间差·《Re夜班司机》.md")).toContain(
    "### 秘密：他是死者\n- 实际发生：第1章\n- 读者知道：第3章\n- 角色知道：资料未提及\n- 效果：替他急\n",
  );
});

test("the ideas are asked for the author's own book, as far as he has described it", async () => {
  const premise = premiseTemplate({ genre: "规则怪谈" });
  const { work } = await openDesk({
    projectRoot: "夜班",
    files: { "夜班/novel.json": '{"title":"夜班"}', "夜班/premise.md": premise },
  });
  await tearDownEntry(work, 0, "女频");
  const asked: string = provider.requests[0]?.body.messages[1].content;
  // Takes what stands between the background heading and the next blank line. Just the title, the
  // line passed to `tearDownEntry` and the genre appear: fields left blank in the premise are not
  // sent.
  expect(/## 对照背景.*\n([^#]*)\n\n/.exec(asked)?.[1]).toBe("夜班\n一句话定位：女频\n题材：规则怪谈");
});

test("a saved report that names the topic's book may settle its guess", async () => {
  // The Windows line ends are deliberate. The final check compares the whole file, so filling in
  // the result may change nothing but the words in the brackets.
  const pack = "# 选题\r\n参考《旧物当铺》\r\n- 能爆的原因（假设，待拆文验证）：双重身份反差\r\n- 其他\r\n";
  const { work, store, author } = await openDesk({
    projectRoot: "长夜",
    files: {
      "长夜/novel.json": '{"title":"长夜"}',
      "长夜/premise.md": "# 创作要求",
      "长夜/materials/选题开发.md": pack,
    },
  });
  await tearDownEntry(work, 0, "都市怪谈");
  expect(provider.requests[0]?.body.messages[1].content).toContain("长夜\n一句话定位：都市怪谈");
  // The page may die while he thinks it over.
  const keptAsSaved: unknown[] = [];
  work.saveSession = () => void keptAsSaved.push(work.pool[0]?.saved);
  // The answer is worked out when the question comes up. Unless a session with `saved` set was
  // stored before that, the author declines, the file stays as it was and the check below fails.
  author.expect(() => (keptAsSaved.includes(true) ? "回填到选题" : "先不改"));
  await saveTeardownReport(work);
  expect(store.text("长夜/materials/选题开发.md")).toBe(
    pack.replace("假设，待拆文验证", "已拆文验证：《旧物当铺》拆书报告·轻拆（公开资料，无正文）"),
  );
});

test("stored reports come back without a search", async () => {
  const files = Object.fromEntries(
    ["甲", "乙"].map((title) => [
      `global-materials/拆书·《${title}》.md`,
      `# 拆书灵感：《${title}》\n\n${"字".repeat(1200)}`,
    ]),
  );
  // The count leaves out white space: 1,200 characters of text and 9 of the heading make 1,209.
  const { work, author } = await openDesk({ files }, ["乙 · 1,209 字"]);
  await importReportsFromMaterials(work);
  expect(author.questions[0]?.choices).toHaveLength(2);
  expect(work.pool.map(({ id, title, saved }) => [id, title, saved])).toEqual([["seed-1", "乙", true]]);
  // The only one that is left needs no question.
  await importReportsFromMaterials(work);
  await importReportsFromMaterials(work);
  expect(work.panel.stitch.notice).toContain("都已经在本轮报告池里了");
  expect([work.pool.length, provider.searches.length]).toEqual([2, 0]);
});
