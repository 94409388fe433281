import { afterEach, beforeEach, expect, test } from "vitest";
import { eventually } from "../../testing/eventually.ts";
import { type ScriptedProvider, type ScriptedReply, startScriptedProvider } from "../../testing/scripted-provider.ts";
import { chatWithRetry } from "./chat-client.ts";
import type { ChatRequest } from "./chat-types.ts";
import { formatLlmError } from "./llm-errors.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

const KEY = "sk-secret-0123456789";

function ask(options: Partial<ChatRequest> = {}) {
  const messages = [
    { role: "system", content: "你是编辑" },
    { role: "user", content: "写" },
  ] as const;
  return chatWithRetry({ apiKey: KEY, baseUrl: provider.baseUrl, messages, retryDelayMs: 1, ...options });
}

const bodies = () => provider.requests.map((request) => request.body);

test("a reply arrives piece by piece, with its usage and our own estimates", async () => {
  provider.answer([{ text: "雨夜来客，灯下无人。", usage: { prompt: 20, completion: 9, cached: 16 } }]);
  const pieces: string[] = [];
  const result = await ask({ onDelta: (piece) => pieces.push(piece), temperature: 0.9, model: "some-model" });
  expect(result).toMatchObject({
    text: "雨夜来客，灯下无人。",
    finishReason: "stop",
    usage: { promptTokens: 20, completionTokens: 9, totalTokens: 29, cachedTokens: 16 },
    estimatedPromptTokens: 5,
    estimatedSystemTokens: 4,
    webSearchUsed: false,
  });
  expect(pieces.length).toBeGreaterThan(1);
  expect(provider.requests[0]?.headers.authorization).toBe(`Bearer ${KEY}`);
  expect(bodies()[0]).toMatchObject({ model: "some-model", max_tokens: 8192, temperature: 0.9, stream: true });
});

test("a base address may end with a slash", async () => {
  provider.answer(["好"]);
  await ask({ baseUrl: `${provider.baseUrl}/` });
  expect(provider.requests[0]?.path).toBe("/v1/chat/completions");
});

test.each<[string, Partial<ChatRequest>, object]>([
  ["thinking off", { disableThinking: "thinking" }, { thinking: { type: "disabled" } }],
  [
    "thinking that cannot be off",
    { disableThinking: "thinking", model: "GLM-5-turbo" },
    { thinking: { type: "enabled" }, reasoning_effort: "low" },
  ],
  ["the other switch", { disableThinking: "enable_thinking" }, { enable_thinking: false }],
  ["a prompt cache", { promptCacheTtl: "1h" }, { prompt_cache_options: { mode: "implicit", ttl: "1h" } }],
  ["web search", { webSearch: "enable-search-param", maxTokens: 3000 }, { enable_search: true, max_tokens: 8192 }],
  ["more room to search", { webSearch: "glm-web-search", maxTokens: 5000 }, { max_tokens: 10000 }],
])("the request asks for %s", async (_, options, fields) => {
  provider.answer(["好"]);
  await ask(options);
  expect(bodies()[0]).toMatchObject(fields);
});

test("an optional field that the provider refuses is left out, one after the other", async () => {
  const answer = (request: { body: object }): ScriptedReply =>
    "thinking" in request.body || "prompt_cache_options" in request.body ? { status: 400 } : "好";
  provider.answer(answer);
  expect((await ask({ disableThinking: "thinking", promptCacheTtl: "1h" })).text).toBe("好");
  expect(bodies().map((body) => [Boolean(body.thinking), Boolean(body.prompt_cache_options)])).toEqual([
    [true, true],
    [false, true],
    [false, false],
  ]);
});

test("a search that brings nothing back is asked again without searching", async () => {
  provider.answer([" ", "好"]);
  expect(await ask({ webSearch: "enable-search-param" })).toMatchObject({ text: "好", webSearchUsed: false });
  expect(bodies()[1]).not.toHaveProperty("enable_search");
});

test.each<[string, ScriptedReply[], string]>([
  ["the provider's faults", [{ status: 500 }, { status: 503 }, { status: 408 }, "好"], "好"],
  ["throttling, five times", [...Array(5).fill({ status: 429 }), "好"], "好"],
  ["throttling after three faults", [...Array(3).fill({ status: 500 }), { status: 429 }, "好"], "好"],
  ["a connection that dies before the first word", [{ text: "", finishReason: null, ending: "break" }, "好"], "好"],
])("retries after %s", async (_, script, text) => {
  provider.answer(script);
  expect((await ask()).text).toBe(text);
  expect(provider.requests).toHaveLength(script.length);
});

test.each<[string, ScriptedReply, object, number]>([
  [
    "no money",
    { status: 402, body: { error: { message: "Insufficient Balance" } } },
    { kind: "auth", status: 402, message: "账户余额不足（402），请充值后重试。 服务端信息：Insufficient Balance" },
    1,
  ],
  ["a wrong model", { status: 404 }, { kind: "bad_request", message: "请求被拒绝（404）。" }, 1],
  ["lasting faults", { status: 500 }, { kind: "server", message: "供应商服务端错误（500）。" }, 4],
  ["lasting throttling", { status: 429 }, { kind: "rate_limit" }, 6],
  [
    "a refused key that the server quotes",
    { status: 401, body: `bad key ${KEY}` },
    { kind: "auth", message: "API Key 无效或无权限（401），请检查密钥设置。 服务端信息：bad key •••" },
    1,
  ],
])("gives up on %s", async (_, reply, error, attempts) => {
  provider.answer(() => reply);
  await expect(ask()).rejects.toMatchObject(error);
  expect(provider.requests).toHaveLength(attempts);
});

const inStream = (error: object) => ({ text: "", raw: `data: ${JSON.stringify({ error })}\n\n` });

test.each([
  ["auth", { message: "Incorrect key", type: "invalid_request_error", code: "invalid_api_key" }, 1],
  ["auth", { message: "没钱了", code: 402 }, 1],
  ["bad_request", { message: "no such model", type: "invalid_request_error", code: "model_not_found" }, 1],
  ["rate_limit", { message: "slow down", type: "rate_limit_error" }, 6],
  ["server", { message: "oops", code: "1234" }, 4],
])("a refusal that arrives inside the stream is told by its code: %s", async (kind, error, attempts) => {
  provider.answer(() => inStream(error));
  const failure = await ask().catch((reason: unknown) => reason);
  expect(failure).toMatchObject({ kind });
  expect(provider.requests).toHaveLength(attempts);
  if (attempts === 1)
    expect(formatLlmError(failure)).toMatch(
      /^请求被拒绝。 服务端信息：.*，请(到设置页检查 API Key|检查设置页的 baseUrl 与模型名)$/,
    );
});

test("an answer that comes whole instead of streaming is taken, not paid for again", async () => {
  const whole = { choices: [{ message: { role: "assistant", content: "雨夜来客。" }, finish_reason: "stop" }] };
  provider.answer([{ text: "", raw: JSON.stringify(whole, null, 2), cuts: [5, 40] }]);
  const pieces: string[] = [];
  expect((await ask({ onDelta: (piece) => pieces.push(piece) })).text).toBe("雨夜来客。");
  expect([pieces, provider.requests.length]).toEqual([["雨夜来客。"], 1]);
});

test("of a refusal without end only the beginning is read", async () => {
  const bytes = new TextEncoder().encode("不行。");
  const fetchImpl = async () =>
    new Response(new ReadableStream({ pull: (controller) => controller.enqueue(bytes) }), { status: 404 });
  const error = await ask({ fetchImpl }).catch((reason: Error) => reason.message);
  expect(error).toMatch(/^请求被拒绝（404）。 服务端信息：(不行。){100}$/);
});

test.each<[string, ScriptedReply, string]>([
  ["the connection breaks", { text: "写到一半的句子", finishReason: null, ending: "break" }, "network"],
  ["the stream just ends", { text: "写到一半的句子", finishReason: null }, "network"],
  ["the stream falls silent", { text: "写到一半的句子", finishReason: null, ending: "silence" }, "network"],
  ["the provider gives up", { text: "写到一半的句子", finishReason: "insufficient_system_resource" }, "server"],
  [
    "the provider refuses it after all",
    {
      text: "",
      raw: `data: {"choices":[{"delta":{"content":"写到一半的句子"}}]}\n\ndata: {"error":{"code":"invalid_content"}}\n\n`,
    },
    "bad_request",
  ],
])("text that was paid for is kept and not asked for again when %s", async (_, reply, kind) => {
  provider.answer(() => reply);
  const pieces: string[] = [];
  const outcome = ask({ readTimeoutMs: 1000, disableThinking: "thinking", onDelta: (piece) => pieces.push(piece) });
  await expect(outcome).rejects.toMatchObject({ kind });
  expect(pieces.join("")).toBe("写到一半的句子");
  expect(provider.requests).toHaveLength(1);
});

test("a gateway that quotes the whole request in its stream brings not even half a key onto the screen", async () => {
  const quoted = `${"x".repeat(285)} Bearer ${KEY}`;
  provider.answer([{ text: "", raw: `data: ${JSON.stringify({ error: { message: quoted } })}\n\n` }]);
  const message = await ask({ maxRetries: 0 }).catch((error: Error) => error.message);
  expect(message).toMatch(/x{285} Bearer •••$/);
});

test("headers that do not come in time end the attempt and its connection", async () => {
  provider.answer(() => ({ text: "慢", headersAfterMs: 10_000 }));
  // On a busy machine the time may be up before the request has arrived: then it is asked again.
  await eventually(async () => {
    await expect(ask({ headersTimeoutMs: 50, maxRetries: 0 })).rejects.toMatchObject({
      kind: "network",
      message: "等待响应超时：0 秒内端点没有应答",
    });
    expect(provider.requests[0]?.abandoned).toBe(true);
  });
});

test("a server that is not there is a failure of the network", async () => {
  const error = await ask({ baseUrl: "http://127.0.0.1:1/v1", maxRetries: 1 }).catch((reason: unknown) => reason);
  expect(error).toMatchObject({ kind: "network", message: expect.stringMatching(/^网络请求失败：/) });
  expect(formatLlmError(error)).toMatch(/，请检查网络连接后重试$/);
});

test.each<[string, ScriptedReply, number]>([
  ["before the headers", { text: "慢", headersAfterMs: 10_000 }, 1],
  ["while the reply streams", { text: "写到一半的句子", finishReason: null, ending: "silence" }, 1],
  [
    "while only the end frame is missing",
    {
      text: "",
      raw: 'data: {"choices":[{"delta":{"content":"写完了。"},"finish_reason":"stop"}]}\n\n',
      ending: "silence",
    },
    1,
  ],
  ["while waiting to retry", { status: 500 }, 1],
])("cancelling %s ends the call at once", async (_, reply, attempts) => {
  provider.answer(() => reply);
  const controller = new AbortController();
  const outcome = ask({ signal: controller.signal, retryDelayMs: 8000 });
  await eventually(() => expect(provider.requests).toHaveLength(1));
  setTimeout(() => controller.abort(new Error("whatever reason")), 20);
  await expect(outcome).rejects.toMatchObject({ kind: "aborted", message: "已取消" });
  expect(provider.requests).toHaveLength(attempts);
});
