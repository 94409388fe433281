/** Reads the event stream of a chat completion. */
import type { LlmUsage, StreamResult } from "./chat-types.ts";
import { errorMessage, extractServerMessage, LlmError } from "./llm-errors.ts";
import { IDLE_TIMEOUT_MS, withTimeout } from "./llm-retry.ts";

/** A reported count as a whole number; anything that is no count gives nothing. */
export function toTokenCount(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? Math.floor(value) : undefined;
}

interface SseChunk {
  content?: string;
  finishReason?: string;
  usage?: LlmUsage;
  /** The server's words when it gave up in the middle, as with text that its own rules forbid. */
  failure?: string;
}

type Fields = Record<string, unknown>;

function fields(value: unknown): Fields {
  return typeof value === "object" && value !== null ? (value as Fields) : {};
}

function parseUsage(value: unknown): LlmUsage | undefined {
  const usage = fields(value);
  const prompt = toTokenCount(usage.prompt_tokens);
  const completion = toTokenCount(usage.completion_tokens);
  const total = toTokenCount(usage.total_tokens);
  if (prompt === undefined && completion === undefined && total === undefined) return undefined;
  return {
    promptTokens: prompt ?? 0,
    completionTokens: completion ?? 0,
    totalTokens: total ?? (prompt ?? 0) + (completion ?? 0),
    cachedTokens: toTokenCount(fields(usage.prompt_tokens_details).cached_tokens) ?? 0,
    reasoningTokens: toTokenCount(fields(usage.completion_tokens_details).reasoning_tokens) ?? 0,
  };
}

/** One payload of the stream; nothing when it is not JSON or says nothing of the reply. */
export function parseSseChunk(payload: string): SseChunk | undefined {
  let data: Fields;
  try {
    data = fields(JSON.parse(payload));
  } catch {
    return undefined;
  }
  if (data.error) return { failure: extractServerMessage(payload) };
  const choice: unknown = Array.isArray(data.choices) ? data.choices[0] : undefined;
  const usage = parseUsage(data.usage);
  if (choice === undefined && !usage) return undefined;
  const content = fields(fields(choice).delta).content;
  const finishReason = fields(choice).finish_reason;
  return {
    ...(typeof content === "string" && content && { content }),
    // Some servers send an empty reason with every piece; taking it for an end would hide a broken connection.
    ...(typeof finishReason === "string" && finishReason && { finishReason }),
    ...(usage && { usage }),
  };
}

/** Collects what the lines of one stream say. */
class StreamReader {
  readonly #onDelta: ((piece: string) => void) | undefined;
  readonly #pieces: string[] = [];
  #finishReason: string | undefined;
  #usage: LlmUsage | undefined;
  #partialLine = "";
  #done = false;

  constructor(onDelta?: (piece: string) => void) {
    this.#onDelta = onDelta;
  }

  /** Takes every line that the chunk completes; true once the stream has said that it is over. */
  take(chunk: string): boolean {
    let start = 0;
    for (let end = chunk.indexOf("\n"); end >= 0 && !this.#done; end = chunk.indexOf("\n", start)) {
      this.#takeLine(this.#partialLine + chunk.slice(start, end));
      this.#partialLine = "";
      start = end + 1;
    }
    this.#partialLine += chunk.slice(start);
    return this.#done;
  }

  /** The result once the connection has closed; fails when the reply had not come to its end. */
  finish(): StreamResult {
    if (!this.#done) this.#takeLine(this.#partialLine);
    const text = this.#pieces.join("");
    if (!this.#done && this.#finishReason === undefined) {
      const message = `响应中断：连接在生成结束前关闭（未收到结束帧），已接收 ${text.length} 字`;
      throw new LlmError(message, "network");
    }
    return { text, finishReason: this.#finishReason, usage: this.#usage };
  }

  #takeLine(raw: string): void {
    const line = raw.trim();
    if (!line.startsWith("data:")) return;
    const payload = line.slice("data:".length).trim();
    if (payload === "[DONE]") {
      this.#done = true;
      return;
    }
    const chunk = parseSseChunk(payload);
    if (chunk?.failure) {
      const received = this.#pieces.join("").length;
      const message = `响应中断：服务端中止了生成，已接收 ${received} 字。 服务端信息：${chunk.failure}`;
      throw new LlmError(message, "network");
    }
    this.#finishReason = chunk?.finishReason ?? this.#finishReason;
    this.#usage = chunk?.usage ?? this.#usage;
    if (chunk?.content) {
      this.#pieces.push(chunk.content);
      this.#onDelta?.(chunk.content);
    }
  }
}

/** Reads one reply to its end, handing on each piece of text as it arrives. The stream is closed whatever happens. */
export async function readSseStream(
  body: ReadableStream<Uint8Array>,
  onDelta?: (piece: string) => void,
  idleMs = IDLE_TIMEOUT_MS,
): Promise<StreamResult> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  const stream = new StreamReader(onDelta);
  const silence = `响应中断：${Math.round(idleMs / 1000)} 秒内没有收到新数据`;
  try {
    for (let over = false; !over; ) {
      const { done, value } = await withTimeout(reader.read(), idleMs, silence);
      over = stream.take(done ? decoder.decode() : decoder.decode(value, { stream: true })) || done;
    }
    return stream.finish();
  } catch (error) {
    if (error instanceof LlmError) throw error;
    throw new LlmError(`读取响应流失败：${errorMessage(error)}`, "network");
  } finally {
    void reader.cancel().catch(() => {});
  }
}
