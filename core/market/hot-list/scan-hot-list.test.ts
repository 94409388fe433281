import { afterEach, beforeEach, expect, test } from "vitest";
import { createRankingDesk } from "../../../testing/ranking-desk.ts";
import { HOT_LIST_REPLY } from "../../../testing/reply-samples/market-samples.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import type { Settings } from "../../ai/settings/settings-model.ts";
import { withTaskLock } from "../../ai/task-lock.ts";
import { localDayKey } from "../../text/dates.ts";
import { parseRankScanReport } from "./hot-list-reply.ts";
import { hotListReply, scanHotList } from "./scan-hot-list.ts";
import { saveHotListSnapshot } from "./snapshot-files.ts";

const FANQIE = { platform: "番茄", channel: "female" } as const;
const HITS = [{ title: "番茄热榜", url: "https://x.test/a", summary: "《甲书》连着三周第一" }];
const today = () => localDayKey(Date.now());
const snapshotPath = (suffix = "") => `global-materials/榜单快照·${today()}${suffix}.md`;

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider([HOT_LIST_REPLY]);
  provider.search = () => HITS;
});
afterEach(() => provider.dispose());

function openDesk(settings: Partial<Settings> = {}, answers: readonly ScriptedAnswer[] = []) {
  return createRankingDesk({
    settings: { baseUrl: provider.baseUrl, fandomWebSearch: true, ...settings },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890", "novel.apiKey.qwen": "sk-0987654321" },
    fetch,
    answers,
    reports: [{ title: "旧书", text: "## 黄金三章与卖点\n好看" }],
  });
}

test("a scan lists the books, marks those that no page names, and is kept by its scope", async () => {
  const { work, store, notices, author } = await openDesk();
  await scanHotList(work, FANQIE);
  expect(work.panel.entries).toEqual([
    { title: "甲书", genre: "古言", hook: "退婚当天反手验货", source: "https://x.test/a" },
    { title: "乙书", author: "阿丙", platform: "番茄", genre: "悬疑", unverified: true },
  ]);
  expect(provider.requests[0]?.body.messages[1].content).toContain("频道：女频 · 平台：番茄");
  expect(work.pool).toEqual([]);

  await saveHotListSnapshot(work);
  const text = store.text(snapshotPath()) ?? "";
  expect(text).toContain("\n口径：平台=番茄｜频道=女频｜赛道=不限\n");
  expect(text.trimEnd().split("\n").at(-1)).toBe("- 《乙书》｜作者：阿丙｜平台：番茄｜题材：悬疑");

  work.scanScope = { platform: "起点" };
  await saveHotListSnapshot(work);
  expect(notices.map((notice) => notice.text)).toContain(
    `同一天已有一份别的口径的榜单快照；本次另存为「榜单快照·${today()}-2.md」，两份都保留。`,
  );
  // In the evening the same scope again: it takes the place of the noon's list.
  author.expect("覆盖重写");
  await saveHotListSnapshot(work);
  expect(author.questions[0]?.text).toBe(`全局素材区已有「榜单快照·${today()}-2.md」，覆盖重写？`);
  expect(Object.keys(store.snapshot()).sort()).toEqual([snapshotPath("-2"), snapshotPath()]);
  expect(work.panel.research.snapshotHistory).toHaveLength(2);
});

test.each<[string, { found?: [] | { status: number }; reply?: string }, string]>([
  ["finds nothing", { found: [] }, "联网检索没有返回可用资料，请稍后重扫。"],
  ["has no credit", { found: { status: 402 } }, "联网检索请求失败（HTTP 402），账户余额不足，请充值后重试"],
  ["gets no answer", { reply: "  " }, "生成结果为空，请重扫。"],
])("a scan that %s leaves the reports of the last round", async (_, { found = HITS, reply = "" }, message) => {
  provider.search = () => found;
  provider.answer([reply]);
  const { work } = await openDesk();
  await scanHotList(work, FANQIE);
  expect(work.panel.research.scan).toMatchObject({ state: "error", error: message });
  expect(work.pool.map(({ title }) => title)).toEqual(["旧书"]);
  expect(work.scanScope).toEqual({});
});

test("a refusal doesn't take the place of the list", async () => {
  const { work, context, notices } = await openDesk();
  await scanHotList(work);
  await withTaskLock("成章", () => scanHotList(work));
  await context.adapter.config.update({ fandomWebSearch: false });
  await scanHotList(work);
  expect(notices.map(({ text }) => text)).toEqual([
    "另一个任务正在进行中，请等它结束再操作。",
    "扫热榜需要联网检索：请到设置打开「联网检索」。",
  ]);
  expect(work.panel.research.scan.state).toBe("done");
  expect(provider.requests).toHaveLength(1);
});

test("an apology doesn't take the place of the list, nor of what was made from it", async () => {
  const sorry = "抱歉，我无法访问实时榜单。";
  provider.answer([HOT_LIST_REPLY, sorry]);
  const { work } = await openDesk();
  await scanHotList(work, FANQIE);
  await scanHotList(work);
  const { entries, scan } = work.panel.research;
  expect(entries.map(({ title }) => title)).toEqual(["甲书", "乙书"]);
  expect(scan).toMatchObject({ state: "error", error: expect.stringContaining(sorry) });
  expect(work.scanScope).toEqual(FANQIE);
});

test("what the model remembers doesn't pass for today's market", async () => {
  provider.answer([
    { status: 400, body: "enable_search is not supported" },
    { status: 400, body: "no" },
    HOT_LIST_REPLY,
  ]);
  const { work } = await openDesk({ provider: "qwen" });
  await scanHotList(work);
  expect(work.panel.entries.map(({ unverified }) => unverified)).toEqual([true, true]);
  expect(provider.searches).toHaveLength(0);
});

test("a table is a list, too", () => {
  const table =
    "## 热门书目\n| 排名 | 书名 | 题材 | 来源 |\n|---|---|---|---|\n| 1 | 《甲书》 | 古言 | https://x.test/a |";
  const { entries } = parseRankScanReport(hotListReply(table));
  expect(entries).toEqual([{ title: "甲书", genre: "古言", source: "https://x.test/a" }]);
});

test("the last book of a list that was cut off is left out", async () => {
  provider.answer([{ text: `${HOT_LIST_REPLY}\n- 《诡`, finishReason: "length" }]);
  const { work } = await openDesk();
  await scanHotList(work);
  expect(work.panel.entries.map(({ title }) => title)).toEqual(["甲书", "乙书"]);
  expect(work.panel.research.scan.truncated).toBe(true);
});

test("books are read below the name of their platform, and fields below their book", () => {
  const reply =
    "## 热门书目\n- 番茄：\n  - 《甲书》｜题材：古言\n  - 《乙书》（菜包子）\n    - 题材：悬疑\n- **起点**\n  - 丙书：\n    - 作者：阿丁\n### 2. 《丁书》\n- **题材**：仙侠";
  expect(parseRankScanReport(hotListReply(reply)).entries).toEqual([
    { title: "甲书", genre: "古言" },
    { title: "乙书", genre: "悬疑" },
    { title: "丙书", author: "阿丁" },
    { title: "丁书", genre: "仙侠" },
  ]);
});

test("an author behind the title is no part of it, and a link has an address", () => {
  const reply = "## 热门书目\n- 《甲书》 - 阿丙｜来源：[热榜](https://x.test/a)";
  expect(parseRankScanReport(hotListReply(reply)).entries).toEqual([{ title: "甲书", source: "https://x.test/a" }]);
});
