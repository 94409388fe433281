/*
 * Pins down the sentences that an author reads when a model request fails, from the server's raw
 * body to the finished text with its advice, and the timing helpers around a request. The expected
 * texts depend on each other: `formatLlmError` cuts and extends what `describeHttpError` and
 * `emptyReplyError` build, so a change of wording in one can break the rows of another.
 */
import { expect, test } from "vitest";
import { describeHttpError, emptyReplyError, extractServerMessage, formatLlmError, LlmError } from "./llm-errors.ts";
import { abortableSleep, backoffDelay, withTimeout } from "./llm-retry.ts";

// Blank fields and those that are no strings are passed over; in the third row none is left, so
// the whole body is the message.
test.each([
  ['{"error":{"message":" quota "}}', "quota"],
  ['{"error":{"code":1},"message":"no quota"}', "no quota"],
  ['{"error":{"message":" "},"message":"","error_msg":1}', '{"error":{"message":" "},"message":"","error_msg":1}'],
  ['{"error":"closed"}', "closed"],
  ["<html>\n\n  <b>Bad   gateway</b>", "<html> <b>Bad gateway</b>"],
  ["长".repeat(1000), "长".repeat(300)],
  ["  ", ""],
])("the server's message in %j", (body, message) => expect(extractServerMessage(body)).toBe(message));

// The 401 text loses its own "请检查密钥设置" before the hint is added, or the advice would come twice.
// The first row has no status 402 and so still gets the hint about the key.
test.each([
  [new LlmError("余额不足，请充值后重试。", "auth"), "余额不足，请充值后重试，请到设置页检查 API Key"],
  [new LlmError("未配置 API Key", "auth"), "未配置 API Key，请到设置页检查 API Key"],
  [new LlmError(describeHttpError(401, ""), "auth", 401), "API Key 无效或无权限（401），请到设置页检查 API Key"],
  [new LlmError(describeHttpError(408, ""), "network"), "网关等待超时（408），上游响应过慢，请检查网络连接后重试"],
  [
    new LlmError("请求被拒绝（400）。 服务端信息：Content Exists Risk", "bad_request", 400),
    "请求被拒绝（400）。 服务端信息：Content Exists Risk，内容没有通过供应商的审核，请换个写法或换个模型再试",
  ],
  [new LlmError("已取消", "aborted"), "已取消"],
  [new Error("磁盘已满。"), "磁盘已满。"],
  ["坏了", "坏了"],
])("for the author: %s", (error, text) => expect(formatLlmError(error)).toBe(text));

// "```" counts as text after trimming, so the reason is not told there, although it is "length".
test.each([
  ["", "stop", "模型没有返回任何内容，请检查设置页的 baseUrl 与模型名"],
  ["", undefined, "模型没有返回任何内容，请检查设置页的 baseUrl 与模型名"],
  ["\n", "length", "模型没有返回任何内容（输出额度全用在思考上），请检查设置页的 baseUrl 与模型名"],
  ["```", "length", "模型没有返回任何内容，请检查设置页的 baseUrl 与模型名"],
  ["", "content_filter", "模型没有返回任何内容（content_filter），内容没有通过供应商的审核，请换个写法或换个模型再试"],
  [
    "",
    "insufficient_system_resource",
    "模型没有返回任何内容（insufficient_system_resource），服务端暂时不可用，请稍后重试",
  ],
])("why %j, which ended for %s, is no reply", (text, finishReason, told) => {
  expect(formatLlmError(emptyReplyError({ text, finishReason }))).toBe(told);
});

test("a retry waits at least half of its full delay, which doubles up to the cap", () => {
  // Attempt 5 would come to 2000 * 16 = 32000 and is capped at 30000.
  for (const [attempt, full] of [
    [1, 2000],
    [2, 4000],
    [5, 30_000],
    [9, 30_000],
  ] as const) {
    const delay = backoffDelay(attempt, 2000, 30_000);
    expect(delay).toBeGreaterThanOrEqual(full / 2);
    expect(delay).toBeLessThan(full);
  }
});

test("a limit that is no positive number is no limit", async () => {
  // Handed to `setTimeout`, such values would fire almost at once and beat the 10 ms of the
  // operation.
  for (const ms of [0, -5, Number.POSITIVE_INFINITY, Number.NaN]) {
    const slow = new Promise((resolve) => setTimeout(resolve, 10, "好"));
    expect(await withTimeout(slow, ms, "超时")).toBe("好");
  }
});

test("a cancelled wait does not begin", async () => {
  // A signal that has already aborted fires no further event, so a listener alone would wait out
  // the whole minute.
  await expect(abortableSleep(60_000, AbortSignal.abort())).rejects.toMatchObject({ kind: "aborted" });
});
