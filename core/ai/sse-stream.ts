/** Reads the event stream of a chat completion. */
import { failureText } from "../text/failure-text.ts";
import { isRecord, parseJsonRecord } from "../text/json-record.ts";
import type { LlmUsage, StreamResult } from "./chat-types.ts";
import {
  errorKindForBody,
  extractServerMessage,
  foreignAnswerError,
  LlmError,
  type LlmErrorKind,
} from "./llm-errors.ts";
import { IDLE_TIMEOUT_MS, withTimeout } from "./llm-retry.ts";

/** Finish reasons of a reply that the provider gave up: its rules forbid the text, or its machines had no more room. */
const GIVEN_UP_REASONS = ["content_filter", "sensitive", "insufficient_system_resource", "network_error"];

/** A line of an event stream: one of its fields, or a comment. Scripts in web pages have such lines too, but indented. */
const STREAM_LINE_RE = /^(?:data|event|id|retry)?:/;

/** Characters of one reply, or of one line of the stream: far beyond what any model writes. */
const REPLY_MAX_LENGTH = 4_000_000;

/** A reported count as a whole number; anything that is no count gives nothing. */
export function toTokenCount(value: unknown): number | undefined {
  const count = typeof value === "number" ? Math.floor(value) : -1;
  return Number.isSafeInteger(count) && count >= 0 ? count : undefined;
}

interface SseChunk {
  content?: string;
  finishReason?: string;
  usage?: LlmUsage;
  /** The server's refusal, or its words when it gave up in the middle, as with text that its own rules forbid. */
  failure?: { message: string; kind: LlmErrorKind };
}

function fields(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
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
  const data = parseJsonRecord(payload);
  if (!data) return undefined;
  if (data.error) return { failure: { message: extractServerMessage(payload), kind: errorKindForBody(payload) } };
  const choice: unknown = Array.isArray(data.choices) ? data.choices[0] : undefined;
  const usage = parseUsage(data.usage);
  if (choice === undefined && !usage) return undefined;
  // A server that answers in one piece has a message where others have its parts.
  const { delta, message } = fields(choice);
  const { content } = fields(delta ?? message);
  const finishReason = fields(choice).finish_reason;
  return {
    ...(typeof content === "string" && content && { content }),
    // Some servers send an empty reason with every piece; taking it for an end would hide a broken connection.
    ...(typeof finishReason === "string" && finishReason && { finishReason }),
    ...(usage && { usage }),
  };
}

const THOUGHTS_START = "<think>";
const THOUGHTS_END = "</think>";

/** Some servers send a model's thoughts in front of its reply, as if they were a part of it. */
class ThoughtFilter {
  #place: "before" | "within" | "behind" = "before";
  /** What may yet turn out to be a mark. */
  #held = "";

  /** What of the piece belongs to the reply. */
  take(piece: string): string {
    if (this.#place === "behind") return piece;
    this.#held += piece;
    if (this.#place === "before") {
      const start = this.#held.trimStart();
      if (THOUGHTS_START.startsWith(start)) return "";
      if (!start.startsWith(THOUGHTS_START)) return this.rest();
      this.#place = "within";
    }
    const end = this.#held.indexOf(THOUGHTS_END);
    this.#held = this.#held.slice(end < 0 ? -THOUGHTS_END.length : end + THOUGHTS_END.length);
    if (end < 0) return "";
    this.#place = "behind";
    return this.#held.trimStart();
  }

  /** What was held back, and is no thought. */
  rest(): string {
    const text = this.#place === "before" ? this.#held : "";
    this.#place = "behind";
    return text;
  }
}

/** Of thoughts that began before the stream did there is only the end to be seen, when all of them have arrived. */
function withoutThoughts(text: string): string {
  const end = text.indexOf(THOUGHTS_END);
  return end < 0 ? text : text.slice(end + THOUGHTS_END.length).trimStart();
}

/** Collects what the lines of one stream say. */
class StreamReader {
  readonly #onDelta: ((piece: string) => void) | undefined;
  readonly #thoughts = new ThoughtFilter();
  readonly #pieces: string[] = [];
  #finishReason: string | undefined;
  #usage: LlmUsage | undefined;
  #partialLine = "";
  /** Characters of the reply, and of all that came with it. */
  #received = 0;
  #sent = 0;
  #done = false;
  /** The server ignored that we wanted a stream: its whole answer is one JSON text. */
  #isWhole: boolean | undefined;
  /** Something has come, and nothing of it is a line of an event stream. */
  #isForeign: boolean | undefined;

  constructor(onDelta?: (piece: string) => void) {
    this.#onDelta = onDelta;
  }

  /** The model has come to its end: what follows is the count of what that took, and the end frame. */
  get isWritten(): boolean {
    return this.#finishReason !== undefined;
  }

  /** Takes every line that the chunk completes; true once the stream has said that it is over. */
  take(chunk: string): boolean {
    if (chunk.trim()) this.#isWhole ??= chunk.trimStart().startsWith("{");
    let start = 0;
    for (let end = chunk.indexOf("\n"); end >= 0 && !this.#done && !this.#isWhole; end = chunk.indexOf("\n", start)) {
      this.#takeLine(this.#partialLine + chunk.slice(start, end));
      this.#partialLine = "";
      start = end + 1;
    }
    this.#partialLine += chunk.slice(start);
    if (Math.max(this.#sent, this.#partialLine.length) > REPLY_MAX_LENGTH) {
      throw new LlmError("响应中断：服务端发来的内容远远超出一次回复，已停止接收", "server");
    }
    return this.#done;
  }

  /** The result once the connection has closed; fails when the reply had not come to its end. */
  finish(): StreamResult {
    if (this.#isWhole) this.#takeWhole();
    else if (!this.#done) this.#takeLine(this.#partialLine);
    this.#takeText(this.#thoughts.rest());
    const text = withoutThoughts(this.#pieces.join(""));
    const finishReason = this.#finishReason;
    if (!this.#done && finishReason === undefined) {
      if (this.#isForeign) throw foreignAnswerError(this.#partialLine);
      const message = `响应中断：连接在生成结束前关闭（未收到结束帧），已接收 ${text.length} 字`;
      throw new LlmError(message, "network");
    }
    // Half a chapter must not pass for a whole one.
    if (text && finishReason && GIVEN_UP_REASONS.includes(finishReason))
      throw this.#givenUp({ message: finishReason, kind: "server" });
    return { text, finishReason, usage: this.#usage };
  }

  #givenUp({ message, kind }: Required<SseChunk>["failure"]): LlmError {
    const isRefused = kind !== "server" && this.#received === 0;
    const what = isRefused ? "请求被拒绝。" : `响应中断：服务端中止了生成，已接收 ${this.#received} 字。`;
    return new LlmError(`${what} 服务端信息：${message}`, kind);
  }

  /** Cut short, it can't be read; then the answer counts as broken off, like that of a stream. */
  #takeWhole(): void {
    this.#takePayload(this.#partialLine);
    this.#done = this.#received > 0;
    const answer = parseJsonRecord(this.#partialLine);
    this.#isForeign = answer !== null && !("choices" in answer);
  }

  #takeLine(raw: string): void {
    const line = raw.trim();
    if (line) this.#isForeign = this.#isForeign !== false && !STREAM_LINE_RE.test(raw);
    if (!line.startsWith("data:")) return;
    const payload = line.slice("data:".length).trim();
    if (payload === "[DONE]") {
      this.#done = true;
      return;
    }
    this.#takePayload(payload);
  }

  #takePayload(payload: string): void {
    const chunk = parseSseChunk(payload);
    if (chunk?.failure) throw this.#givenUp(chunk.failure);
    this.#finishReason = chunk?.finishReason ?? this.#finishReason;
    this.#usage = chunk?.usage ?? this.#usage;
    this.#sent += chunk?.content?.length ?? 0;
    if (chunk?.content) this.#takeText(this.#thoughts.take(chunk.content));
  }

  #takeText(text: string): void {
    if (!text) return;
    this.#pieces.push(text);
    this.#received += text.length;
    this.#onDelta?.(text);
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
  const next = () =>
    withTimeout(reader.read(), idleMs, silence).catch((error: unknown) => {
      if (stream.isWritten) return { done: true as const, value: undefined };
      throw error;
    });
  try {
    for (let over = false; !over; ) {
      const { done, value } = await next();
      over = stream.take(done ? decoder.decode() : decoder.decode(value, { stream: true })) || done;
    }
    return stream.finish();
  } catch (error) {
    if (error instanceof LlmError) throw error;
    throw new LlmError(`读取响应流失败：${failureText(error, "连接中断")}`, "network");
  } finally {
    void reader.cancel().catch(() => {});
  }
}
