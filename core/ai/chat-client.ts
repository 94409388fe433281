/**
 * The one way to the author's chat-completions service: a streamed request, with time limits, retries, and a second
 * try without an optional field when a provider refuses it. Nothing is kept between calls.
 */
import { failureText } from "../text/failure-text.ts";
import { estimateTokens } from "../text/token-budget.ts";
import type { ChatMessage, ChatRequest, ChatResult, StreamResult } from "./chat-types.ts";
import { cancelledError, describeHttpError, errorKindForStatus, LlmError } from "./llm-errors.ts";
import {
  abortableSleep,
  backoffDelay,
  HEADERS_TIMEOUT_MS,
  IDLE_TIMEOUT_MS,
  MAX_RETRIES,
  RATE_LIMIT_BASE_DELAY_MS,
  RATE_LIMIT_MAX_DELAY_MS,
  RATE_LIMIT_MAX_RETRIES,
  RETRY_BASE_DELAY_MS,
  RETRY_MAX_DELAY_MS,
  withTimeout,
} from "./llm-retry.ts";
import { ALWAYS_THINKING_MODEL_PREFIX, DEFAULT_BASE_URL, DEFAULT_MODEL, serviceUrl } from "./provider-presets.ts";
import { readTextUpTo } from "./response-text.ts";
import { readSseStream } from "./sse-stream.ts";

export type { ChatMessage, ChatRequest, ChatResult, LlmUsage } from "./chat-types.ts";

const DEFAULT_MAX_TOKENS = 8192;
/** A searching model also writes its search queries, so it gets more room. */
const WEB_SEARCH_MIN_TOKENS = 8192;
/** Stands where a message quotes the key. */
const HIDDEN_KEY = "•••";
/** A refusal is worth its text, but not a long wait for it, nor much room. */
const ERROR_BODY_TIMEOUT_MS = 10_000;
const ERROR_BODY_MAX_LENGTH = 65_536;

function thinkingFields(request: ChatRequest, model: string): object {
  if (request.disableThinking === "enable_thinking") return { enable_thinking: false };
  if (request.disableThinking !== "thinking") return {};
  return model.toLowerCase().startsWith(ALWAYS_THINKING_MODEL_PREFIX)
    ? { thinking: { type: "enabled" }, reasoning_effort: "low" }
    : { thinking: { type: "disabled" } };
}

function webSearchFields(request: ChatRequest): object {
  switch (request.webSearch) {
    case "glm-web-search": {
      const search = { enable: true, search_engine: "search_pro_sogou", count: 8, content_size: "high" };
      return { tools: [{ type: "web_search", web_search: search }] };
    }
    case "enable-search-param":
      return { enable_search: true };
    default:
      return {};
  }
}

function requestBody(request: ChatRequest): string {
  const model = request.model ?? DEFAULT_MODEL;
  const maxTokens = request.maxTokens ?? DEFAULT_MAX_TOKENS;
  return JSON.stringify({
    model,
    messages: request.messages,
    stream: true,
    stream_options: { include_usage: true },
    max_tokens: request.webSearch ? Math.max(2 * maxTokens, WEB_SEARCH_MIN_TOKENS) : maxTokens,
    ...thinkingFields(request, model),
    ...(request.promptCacheTtl && { prompt_cache_options: { mode: "implicit", ttl: request.promptCacheTtl } }),
    ...webSearchFields(request),
    temperature: request.temperature,
  });
}

/** Servers and platforms may quote the key that they refuse; it must not reach a notice or a log. */
function withoutKey(text: string, apiKey: string): string {
  if (!apiKey) return text;
  const hidden = text.replaceAll(apiKey, HIDDEN_KEY);
  // A long message has been cut, perhaps within the key.
  for (let length = apiKey.length - 1; length > HIDDEN_KEY.length; length--) {
    if (hidden.endsWith(apiKey.slice(0, length))) return hidden.slice(0, -length) + HIDDEN_KEY;
  }
  return hidden;
}

async function openStream(request: ChatRequest, signal: AbortSignal): Promise<ReadableStream<Uint8Array>> {
  const { apiKey, fetchImpl = fetch, headersTimeoutMs = HEADERS_TIMEOUT_MS } = request;
  const send = async () =>
    fetchImpl(serviceUrl(request.baseUrl ?? DEFAULT_BASE_URL, "/chat/completions"), {
      method: "POST",
      headers: { "Content-Type": "application/json", Authorization: `Bearer ${apiKey}` },
      body: requestBody(request),
      signal,
    });
  const silence = `等待响应超时：${Math.round(headersTimeoutMs / 1000)} 秒内端点没有应答`;
  const response = await withTimeout(send(), headersTimeoutMs, silence).catch((error: unknown) => {
    if (error instanceof LlmError) throw error;
    throw new LlmError(`网络请求失败：${failureText(error, "没有连上服务端")}`, "network");
  });
  const { status } = response;
  if (!response.ok) {
    const refusal = readTextUpTo(response, ERROR_BODY_MAX_LENGTH);
    const body = await withTimeout(refusal, ERROR_BODY_TIMEOUT_MS, "").catch(() => "");
    throw new LlmError(describeHttpError(status, withoutKey(body, apiKey)), errorKindForStatus(status), status);
  }
  if (!response.body) throw new LlmError("响应没有 body，无法读取流", "server", status);
  return response.body;
}

/** One attempt. `onFirstDelta` runs once, just before the first piece of text is handed on. */
async function streamChatCompletion(request: ChatRequest, onFirstDelta?: () => void): Promise<StreamResult> {
  const attempt = new AbortController();
  const cancel = () => attempt.abort();
  if (request.signal?.aborted) cancel();
  request.signal?.addEventListener("abort", cancel, { once: true });
  let started = false;
  const onDelta = (piece: string) => {
    if (!started) onFirstDelta?.();
    started = true;
    request.onDelta?.(piece);
  };
  try {
    const body = await openStream(request, attempt.signal);
    const result = await readSseStream(body, onDelta, request.readTimeoutMs ?? IDLE_TIMEOUT_MS);
    // A reply that is written may lose its connection; one that the author gave up in that moment stays given up.
    if (request.signal?.aborted) throw cancelledError();
    return result;
  } catch (error) {
    // What a cancelled request fails with differs by platform; only the caller's signal tells it from a lost network.
    if (request.signal?.aborted) throw cancelledError();
    if (!(error instanceof LlmError)) throw error;
    throw new LlmError(withoutKey(error.message, request.apiKey), error.kind, error.status);
  } finally {
    request.signal?.removeEventListener("abort", cancel);
    // Closes the connection of a reply that was left early, so that the provider stops writing.
    attempt.abort();
  }
}

/** The request without the first optional field that a provider may not know; nothing when it carries none. */
function withoutOption(request: ChatRequest): ChatRequest | undefined {
  const option = (["disableThinking", "promptCacheTtl", "webSearch"] as const).find((name) => request[name]);
  return option && { ...request, [option]: undefined };
}

function retryPlan(error: LlmError, request: ChatRequest): { limit: number; base: number; cap: number } {
  const { maxRetries, retryDelayMs } = request;
  return error.kind === "rate_limit"
    ? {
        limit: maxRetries ?? RATE_LIMIT_MAX_RETRIES,
        base: retryDelayMs ?? RATE_LIMIT_BASE_DELAY_MS,
        cap: RATE_LIMIT_MAX_DELAY_MS,
      }
    : { limit: maxRetries ?? MAX_RETRIES, base: retryDelayMs ?? RETRY_BASE_DELAY_MS, cap: RETRY_MAX_DELAY_MS };
}

function estimateMessages(messages: readonly ChatMessage[]): number {
  return messages.reduce((sum, message) => sum + estimateTokens(message.content), 0);
}

/** Asks the model; fails with an `LlmError`. Text that has begun to stream is never asked for again by itself. */
export async function chatWithRetry(request: ChatRequest): Promise<ChatResult> {
  const estimatedPromptTokens = estimateMessages(request.messages);
  const estimatedSystemTokens = estimateMessages(request.messages.filter((message) => message.role === "system"));
  let current = request;
  for (let retries = 0; ; ) {
    let streamed = false;
    try {
      const result = await streamChatCompletion(current, () => {
        streamed = true;
      });
      if (current.webSearch && !result.text.trim()) {
        current = { ...current, webSearch: undefined };
        continue;
      }
      return { ...result, estimatedPromptTokens, estimatedSystemTokens, webSearchUsed: Boolean(current.webSearch) };
    } catch (error) {
      if (!(error instanceof LlmError)) throw error;
      const simpler = error.kind === "bad_request" && !streamed ? withoutOption(current) : undefined;
      if (simpler) {
        current = simpler;
        continue;
      }
      const { limit, base, cap } = retryPlan(error, current);
      const mayPass = error.kind === "rate_limit" || error.kind === "server" || error.kind === "network";
      if (!mayPass || streamed || retries >= limit) throw error;
      retries += 1;
      await abortableSleep(backoffDelay(retries, base, cap), current.signal);
    }
  }
}
