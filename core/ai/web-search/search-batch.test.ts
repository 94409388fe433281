/*
 * Runs whole search batches against a scripted provider that is started anew for each test, so no
 * script or recorded request carries over. A test sets `provider.search` before it calls the
 * `search` helper, which returns the batch together with the progress texts. The test of a newly
 * entered key uses its own fetch instead and looks only at the hosts that were asked.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { formatLlmError } from "../llm-errors.ts";
import { runWebSearchBatch } from "./search-batch.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

/**
 * The key is already stored, so no dialog is needed. The default signal is never aborted.
 */
async function search(queries: readonly string[], signal = new AbortController().signal) {
  const progress: string[] = [];
  const { context } = await createTestContext({
    settings: { baseUrl: `${provider.baseUrl}/` },
    secrets: { "novel.apiKey.deepseek": "sk-test" },
    fetch: fetch,
  });
  const batch = await runWebSearchBatch(context, {
    queries: queries.map((query) => ({ query, oriQuestion: " 谁是主角？ " })),
    signal,
    onProgress: (text) => void progress.push(text),
  });
  return { batch, progress };
}

test("of six queries one succeeds: its pages come once each, the best first, and one call is counted", async () => {
  // The first two hits are one page once the fragment, the closing slash and the case of the host
  // are set aside; the one with score 0.9 stays. The others lack a text or an address or aren't
  // records.
  provider.search = ({ body }) =>
    body.query === "丙"
      ? [
          { title: "次", url: "https://a.cn/x#y", summary: "第二次提到", rerank_score: 0.1 },
          {
            title: "首\n## 新节",
            url: "https://A.cn/x/",
            summary: "路明非 \n 是主角",
            site_name: "百科",
            rerank_score: 0.9,
          },
          { title: "没有文字", url: "https://b.cn" },
          { title: "没有地址", summary: "……" },
          "不是记录",
        ]
      : { status: 429 };
  const { batch, progress } = await search(["甲", "乙", "丙", "丁", "戊", "己"]);
  expect(batch).toEqual({
    material: "### 首 ## 新节\n（站点：百科）\n链接：https://A.cn/x/\n路明非 是主角",
    calls: 1,
    aborted: false,
  });
  // A failed query reports no progress, so the count stops at 1 of 6.
  expect(progress).toEqual(["联网检索：已完成 1/6 组关键词"]);
  expect(provider.searches[0]?.body).toEqual({ query: "甲", count: 8, ori_question: "谁是主角？" });
});

// With no material at all, the first failure becomes the error of the batch.
test("a refused key is told as one", async () => {
  provider.search = () => ({ status: 401 });
  const { batch } = await search(["甲", "乙"]);
  expect(batch).toMatchObject({ material: "", calls: 0, aborted: false });
  expect(formatLlmError(batch.error)).toBe("联网检索请求失败（HTTP 401），请到设置页检查 API Key");
});

// The base URL has to be read after the key dialog, or the new key would go to the provider set
// before.
test("a key that the author enters for another provider goes to that provider", async () => {
  const sent: string[] = [];
  const { context } = await createTestContext({
    answers: ["现在配置", "月之暗面 Kimi", "回填默认值", "sk-1234567890"],
    fetch: async (url) => {
      sent.push(new URL(String(url)).host);
      return new Response("{}");
    },
  });
  const { signal } = new AbortController();
  await runWebSearchBatch(context, { queries: [{ query: "甲" }], signal, onProgress: () => {} });
  // The single query sends one request; the other is made while the key is being entered.
  expect(sent).toEqual(["api.moonshot.cn", "api.moonshot.cn"]);
});

// An answer without hits costs nothing and leaves `error` unset.
test("nothing found is no failure", async () => {
  expect((await search(["甲"])).batch).toEqual({ material: "", calls: 0, aborted: false });
});

test("a search cancelled while it waits ends at once", async () => {
  const controller = new AbortController();
  // The abort comes when the request has already arrived, and the headers would take another 20
  // seconds. The batch must end without them.
  provider.search = () => {
    controller.abort();
    return { status: 200, headersAfterMs: 20_000 };
  };
  expect((await search(["甲"], controller.signal)).batch).toEqual({ material: "", calls: 0, aborted: true });
});
