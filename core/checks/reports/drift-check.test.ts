import { afterEach, beforeEach, expect, test } from "vitest";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { loadProjectAt } from "../../../src/platform/book/project-loader.ts";
import { defaultProjectMeta, serializeProjectMeta } from "../../../src/platform/book/project-meta.ts";
import {
  type ScriptedProvider,
  type ScriptedReply,
  startScriptedProvider,
} from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { autoDriftCheckAfterChapter, shouldCheckDrift } from "./drift-check.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

const id = (index: number) => `chapter${String.fromCharCode(96 + index)}`;
const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, i) => from + i);
const DISMISSED = ["sync:drift:aaaaaa", "sync:deviation:bbbbbb", "lint:x"];

/** One volume of 26 chapters, ten of them written, nothing checked yet. */
async function openBook(changes: { every?: number; reply?: ScriptedReply; plan?: string } = {}) {
  const written = range(1, 10);
  provider.answer(changes.reply === undefined ? [] : [changes.reply]);
  const device = await createTestContext({
    files: {
      "雨夜/novel.json": serializeProjectMeta({ ...defaultProjectMeta("雨夜"), ignoredIssues: DISMISSED }),
      "雨夜/outline.md": [
        "# 雨夜",
        "## 第一卷 起",
        ...range(1, 26).map(
          (i) => `### 第${i}章 章${i} <!-- cid:${id(i)} -->\n\n${changes.plan ?? "沈清还不知道密信的事。"}`,
        ),
      ].join("\n\n"),
      "雨夜/recap.md": written.map((i) => `## 第${i}章 章${i} ★★\n\n沈清得知密信。`).join("\n\n"),
      "雨夜/outline-drift.md": "旧报告\n",
      ...Object.fromEntries(written.map((i) => [`雨夜/chapters/0${i}-章${i}.md`, `<!-- cid:${id(i)} -->\n正文\n`])),
    },
    projectRoot: "雨夜",
    settings: { baseUrl: provider.baseUrl, driftDetectEvery: changes.every ?? 10 },
    secrets: { "novel.apiKey.deepseek": "sk-test" },
    fetch: fetch,
  });
  const meta = () => JSON.parse(device.store.text("雨夜/novel.json") ?? "{}");
  return { ...device, meta, report: () => device.store.text("雨夜/outline-drift.md") };
}

test("after ten chapters the plan is compared, and the report lists what no longer fits", async () => {
  const reply =
    "1. **第12章**|冲突|沈清已得知密信|建议：改为追查写信人\n| 第11章《夜雨》 | 微调（小） | 称呼变了 | 改称呼 |";
  const book = await openBook({ reply });
  await autoDriftCheckAfterChapter(book.context, 9);
  expect(provider.requests.length).toBe(0);
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(book.report()).toContain(
    "- 第11章｜微调｜称呼变了｜建议：改称呼\n- 第12章｜冲突｜沈清已得知密信｜建议：改为追查写信人\n",
  );
  expect(book.report()).toContain("第 1~10 章已写剧情 × 后续 16 章梗概，未写共 16 章");
  expect(book.meta()).toMatchObject({ driftCheckedThrough: 10, ignoredIssues: ["sync:deviation:bbbbbb", "lint:x"] });
  expect(book.notices.map(({ text }) => text)).toEqual([
    "检测到 2 处正文↔大纲漂移：后续梗概与已写剧情对不上，详见 outline-drift.md（只报不改，请人工微调）。",
  ]);
});

test("the parts of a finding may have labels, below its chapter", async () => {
  const reply = "1. 第12章《夜雨》\n   - 类型：冲突\n   - 说明：沈清已得知密信\n   - 建议：改为追查写信人";
  const book = await openBook({ reply });
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(book.report()).toContain("- 第12章｜冲突｜沈清已得知密信｜建议：改为追查写信人\n");
});

test("a conflict without advice is one, whatever is said of the other chapters", async () => {
  const book = await openBook({ reply: "第12章｜冲突｜沈清已得知密信，梗概作废\n其余章节无漂移" });
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(book.report()).toContain("- 第12章｜冲突｜沈清已得知密信，梗概作废｜建议：照已写剧情改这一章的梗概\n");
});

test.each([
  ["无漂移", 10],
  ["第11~26章均未发现失效、冲突或微调，无漂移。", 10],
  ["第12章冲突：沈清已得知密信。\n其余章节无漂移。", 0],
])("of %j the check is done with the chapters up to %i", async (reply, cursor) => {
  const book = await openBook({ reply });
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(book.meta().driftCheckedThrough).toBe(cursor);
});

test.each<[string, ScriptedReply, number, string]>([
  [
    "talk",
    "后面的章节都写得很好。",
    0,
    "漂移检测输出无法解析（既无条目也未声明「无漂移」），本次不更新报告与游标，下轮再检。",
  ],
  [
    "a refusal",
    { status: 400, body: "no" },
    10,
    "漂移检测失败：请求被拒绝（400）。 服务端信息：no（不影响写作，下一轮再检）。",
  ],
])("%s leaves the last report as it is", async (_, reply, cursor, notice) => {
  const book = await openBook();
  provider.answer(() => reply);
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(book.report()).toBe("旧报告\n");
  expect(book.meta()).toMatchObject({ driftCheckedThrough: cursor, ignoredIssues: DISMISSED });
  expect(book.notices.map(({ text }) => text)).toEqual([notice]);
});

/** The author goes on while the model reads. */
async function beginCheck(reply: ScriptedReply) {
  const book = await openBook({ reply });
  const check = autoDriftCheckAfterChapter(book.context, 10);
  await expect.poll(() => provider.requests.length).toBe(1);
  return { book, check };
}

test("the next chapter has nothing compared that a model is reading already", async () => {
  const { book } = await beginCheck({ text: "", finishReason: null, ending: "silence" });
  await autoDriftCheckAfterChapter(book.context, 11);
  expect([provider.requests.length, book.notices]).toEqual([1, []]);
});

test("no finding goes to another chapter that got its number meanwhile", async () => {
  const { book, check } = await beginCheck({ text: "第12章｜冲突｜沈清已得知密信", headersAfterMs: 50 });
  const project = await loadProjectAt(book.context, "雨夜");
  await updateProjectDoc(project, "outline", (text) => text.replace("### 第12章", "### 夜宿\n\n### 第12章"));
  await check;
  expect([book.report(), book.meta().driftCheckedThrough, book.notices]).toEqual(["旧报告\n", 0, []]);
});

test("a book that is deleted while the model reads does not come back", async () => {
  const { book, check } = await beginCheck({ text: "无漂移", headersAfterMs: 50 });
  await book.store.delete("雨夜");
  await check;
  expect(Object.keys(book.store.snapshot()).filter((path) => !path.includes("usage"))).toEqual([]);
});

test("chapters that are planned by their aims are compared by them", async () => {
  const book = await openBook({ plan: "细度：目的\n- 目的：裴照川当堂验锁", reply: "无漂移" });
  await autoDriftCheckAfterChapter(book.context, 10);
  expect(provider.requests[0]?.body.messages[1].content).toContain("\n第11章《章11》：目的：裴照川当堂验锁\n");
});

test("titles alone are no plan: nobody pays for a comparison with them, or hears that all is well", async () => {
  const book = await openBook({ plan: "" });
  await autoDriftCheckAfterChapter(book.context, 10);
  expect([book.meta().driftCheckedThrough, provider.requests.length, book.report()]).toEqual([10, 0, "旧报告\n"]);
  expect(book.notices).toEqual([]);
});

test("nothing left to write: the check moves on without a request", async () => {
  const book = await openBook();
  for (const i of range(11, 26)) {
    await book.store.writeFile(`雨夜/chapters/0${i}-章${i}.md`, `<!-- cid:${id(i)} -->\n正文\n`);
  }
  await autoDriftCheckAfterChapter(book.context, 10);
  expect([book.meta().driftCheckedThrough, provider.requests.length, book.report()]).toEqual([10, 0, "旧报告\n"]);
});

test.each([
  [0, 9, false, false],
  [0, 10, false, true],
  [0, 6, true, true],
  [6, 15, false, false],
  [6, 16, false, true],
  [10, 5, true, false],
])("checked through %i, written %i, end of a volume %s", (cursor, writtenIndex, volumeEnd, isDue) => {
  expect(shouldCheckDrift({ cursor, writtenIndex, every: 10, volumeEnd })).toBe(isDue);
});
