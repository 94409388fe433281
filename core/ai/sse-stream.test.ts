import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { formatLlmError } from "./llm-errors.ts";
import { parseSseChunk, readSseStream, toTokenCount } from "./sse-stream.ts";

const delta = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}`;
const END = 'data: {"choices":[{"delta":{},"finish_reason":"stop"}]}';

function streamOf(text: string, chunkBytes = Number.POSITIVE_INFINITY): ReadableStream<Uint8Array> {
  const bytes = new TextEncoder().encode(text);
  let start = 0;
  return new ReadableStream({
    pull(controller) {
      if (start >= bytes.length) controller.close();
      else controller.enqueue(bytes.subarray(start, Math.min(bytes.length, start + chunkBytes)));
      start += chunkBytes;
    },
  });
}

test.each([
  ["ends with its reason and no end frame", [delta("夜"), delta("雨"), END], "夜雨", "stop"],
  ["ends with an end frame and no reason", [delta("夜"), "data: [DONE]"], "夜", undefined],
  ["says nothing that counts after the end frame", [delta("夜"), "data: [DONE]", delta("雨")], "夜", undefined],
  [
    "has CR LF, comments, event names and broken payloads between",
    [`: ping\r\nevent: message\r\n${delta("夜")}\r`, "data: {oops", "data:[]", END],
    "夜",
    "stop",
  ],
  ["has no blank after the colon", [delta("夜").replace("data: ", "data:"), END], "夜", "stop"],
  [
    "is no stream, but the whole answer at once",
    ['{ "choices": [', '{"message": {"content": "夜雨"}, "finish_reason": "stop"}], "usage": {"total_tokens": 3} }'],
    "夜雨",
    "stop",
  ],
  ["thinks aloud first", ['data: {"choices":[{"delta":{"reasoning_content":"想"}}]}', delta("夜"), END], "夜", "stop"],
  [
    "thinks aloud within its reply",
    [delta("\n<th"), delta("ink>先想想"), delta("：夜？</thi"), delta("nk>\n\n夜"), delta("雨"), END],
    "夜雨",
    "stop",
  ],
  ["thinks until its room is used up", [delta("<think>先想想"), END.replace("stop", "length")], "", "length"],
  ["only seems to think", [delta("<"), END], "<", "stop"],
])("a stream that %s", async (_, lines, text, finishReason) => {
  const pieces: string[] = [];
  const result = await readSseStream(streamOf(lines.join("\n")), (piece) => pieces.push(piece));
  expect(result).toMatchObject({ text, finishReason });
  expect(pieces.join("")).toBe(text);
});

test("thoughts without a beginning are no part of the reply", async () => {
  const stream = streamOf([delta("先想想</think>"), delta("\n夜雨"), END].join("\n"));
  expect((await readSseStream(stream)).text).toBe("夜雨");
});

test("characters and lines survive being cut at any byte", async () => {
  const text = `${delta("𠮷野家，")}\r\n\r\n${delta("夜雨。")}\n\n${END}`;
  for (const size of [1, 2, 3, 5, 7]) {
    expect((await readSseStream(streamOf(text, size))).text).toBe("𠮷野家，夜雨。");
  }
});

test.each([
  ["a reply", `${delta("夜".repeat(10_000))}\n`],
  ["a line", "x".repeat(10_000)],
])("%s without end is given up, however fast it comes", async (_, piece) => {
  const bytes = new TextEncoder().encode(piece);
  const endless = new ReadableStream<Uint8Array>({ pull: (controller) => controller.enqueue(bytes) });
  await expect(readSseStream(endless)).rejects.toMatchObject({
    kind: "server",
    message: "响应中断：服务端发来的内容远远超出一次回复，已停止接收",
  });
});

test("a connection that closes early is a failure, also where every piece carries an empty reason", async () => {
  const piece = 'data: {"choices":[{"delta":{"content":"半句"},"finish_reason":""}]}\n';
  await expect(readSseStream(streamOf(piece))).rejects.toMatchObject({
    kind: "network",
    message: "响应中断：连接在生成结束前关闭（未收到结束帧），已接收 2 字",
  });
});

const PAGE = "<!doctype html>\n<script>\n  new Vue({\n    data: {},\n  });\n</script>";
const BROKEN = "响应中断：连接在生成结束前关闭（未收到结束帧），已接收 0 字，请检查网络连接后重试";

test.each([
  ["a web page", PAGE, "服务端返回的不是模型的回复，请检查设置页的 baseUrl 与模型名"],
  ["plain text", "It works!", "服务端返回的不是模型的回复，请检查设置页的 baseUrl 与模型名"],
  [
    "a proxy's error",
    '{"code":500,"msg":"模型繁忙"}',
    '服务端返回的不是模型的回复。 服务端信息：{"code":500,"msg":"模型繁忙"}，服务端暂时不可用，请稍后重试',
  ],
  [
    "a proxy's refusal",
    '{"code":401,"message":"令牌已过期"}',
    "服务端返回的不是模型的回复。 服务端信息：令牌已过期，请到设置页检查 API Key",
  ],
  [
    "JSON of something else",
    '{"code":0,"data":[]}',
    '服务端返回的不是模型的回复。 服务端信息：{"code":0,"data":[]}，请检查设置页的 baseUrl 与模型名',
  ],
  ["nothing", " \n", BROKEN],
  ["half an answer", '{"choices":[{"mess', BROKEN],
  ["an answer without an end", '{"choices":[{"message":{"content":""}}]}', BROKEN],
  ["a stream that never begins", ": ping\n\n: ping\n", BROKEN],
])("what comes with a good status and is no reply is named: %s", async (_, body, told) => {
  for (const chunkBytes of [3, 10_000]) {
    const failure = await readSseStream(streamOf(body, chunkBytes)).catch(formatLlmError);
    expect(failure).toBe(told);
  }
});

test.each(["breaks", "falls silent"])(
  "a text that has come to its end is whole, though the connection %s",
  async (how) => {
    const usage = 'data: {"choices":[],"usage":{"total_tokens":3}}';
    const chunks = [`${[delta("夜雨"), END, usage].join("\n")}\n`];
    const body = new ReadableStream<Uint8Array>({
      pull(controller) {
        const chunk = chunks.pop();
        if (chunk) controller.enqueue(new TextEncoder().encode(chunk));
        else if (how === "breaks") controller.error(new TypeError("terminated"));
      },
    });
    expect(await readSseStream(body, undefined, 20)).toMatchObject({
      text: "夜雨",
      finishReason: "stop",
      usage: { totalTokens: 3 },
    });
  },
);

test.each([
  ["in words", 'data: {"error":{"code":"data_inspection_failed","message":"内容不合规"}}\ndata: [DONE]', "内容不合规"],
  ["behind its end", `${END}\ndata: {"error":{"message":"内容不合规"}}`, "内容不合规"],
  ["by its reason", 'data: {"choices":[{"delta":{},"finish_reason":"content_filter"}]}', "content_filter"],
])("a reply that the server gives up %s is no whole reply, and the author hears why", async (_, ending, words) => {
  await expect(readSseStream(streamOf(`${delta("半句")}\n${ending}`))).rejects.toMatchObject({
    kind: "server",
    message: `响应中断：服务端中止了生成，已接收 2 字。 服务端信息：${words}`,
  });
});

test("an error that is none harms nothing", async () => {
  const harmless = `${delta("夜").replace("{", '{"error":null,')}\n${END}`;
  expect((await readSseStream(streamOf(harmless))).text).toBe("夜");
});

test("silence ends the reading and closes the connection", async () => {
  let closed = false;
  const body = new ReadableStream<Uint8Array>({
    cancel() {
      closed = true;
    },
  });
  await expect(readSseStream(body, undefined, 20)).rejects.toMatchObject({
    kind: "network",
    message: "响应中断：0 秒内没有收到新数据",
  });
  expect(closed).toBe(true);
});

test.each([
  ["a final piece without choices", { prompt_tokens: 10, completion_tokens: 5 }, [10, 5, 15, 0]],
  ["fractions and negative counts", { prompt_tokens: 10.9, completion_tokens: -1, total_tokens: 11 }, [10, 0, 11, 0]],
  [
    "cached tokens",
    { prompt_tokens: 10, total_tokens: 10, prompt_tokens_details: { cached_tokens: 8 } },
    [10, 0, 10, 8],
  ],
])("usage with %s", (_, usage, [promptTokens, completionTokens, totalTokens, cachedTokens]) => {
  const chunk = parseSseChunk(JSON.stringify({ choices: [], usage }));
  expect(chunk?.usage).toEqual({ promptTokens, completionTokens, totalTokens, cachedTokens, reasoningTokens: 0 });
});

test("only a number that can count tokens is a token count", () => {
  const others = [-1, Number.NaN, "12", undefined, null, 1e300];
  expect([...others, 12.7].map(toTokenCount)).toEqual([...others.map(() => undefined), 12]);
});

test("a whole reply in one chunk of 2 MB is read in less than a second", async () => {
  const line = `${delta("雨夜来客，灯下无人。")}\n\n`;
  const text = line.repeat(Math.ceil(2_000_000 / new TextEncoder().encode(line).length)) + END;
  expect(await cpuTime(() => readSseStream(streamOf(text)))).toBeLessThan(1000);
});
