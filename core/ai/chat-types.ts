/** The records of one call to a chat-completions service. */
import type { HttpFetch } from "../../src/platform/platform-adapter.ts";
import type { ModelWebSearchKind, ThinkingField } from "./provider-presets.ts";

export interface ChatMessage {
  role: "system" | "user" | "assistant";
  content: string;
}

export interface ChatRequest {
  apiKey: string;
  messages: readonly ChatMessage[];
  baseUrl?: string;
  model?: string;
  temperature?: number;
  maxTokens?: number;
  signal?: AbortSignal;
  /** Each piece of the reply's text, in order of arrival. */
  onDelta?: (piece: string) => void;
  fetchImpl?: HttpFetch;
  /** Longest wait for the response headers in ms; a value that is no finite number above 0 means no limit. */
  headersTimeoutMs?: number;
  /** Longest gap between two reads of the reply in ms; likewise. */
  readTimeoutMs?: number;
  disableThinking?: ThinkingField;
  promptCacheTtl?: string;
  webSearch?: ModelWebSearchKind;
  maxRetries?: number;
  retryDelayMs?: number;
}

/** Token counts as the provider reports them, all whole numbers of at least 0. */
export interface LlmUsage {
  promptTokens: number;
  completionTokens: number;
  totalTokens: number;
  cachedTokens: number;
  reasoningTokens: number;
}

/** What one event stream gave. */
export interface StreamResult {
  text: string;
  finishReason?: string;
  usage?: LlmUsage;
}

export interface ChatResult extends StreamResult {
  estimatedPromptTokens: number;
  estimatedSystemTokens: number;
  /** The request that succeeded still asked the provider to search the web. */
  webSearchUsed: boolean;
}
