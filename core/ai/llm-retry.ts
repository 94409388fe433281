/** How long a request may take and how long to wait before the next attempt. */
import { cancelledError, LlmError } from "./llm-errors.ts";

/** Longest wait from sending a request to the response headers. */
export const HEADERS_TIMEOUT_MS = 300_000;
/** Longest gap between two reads of a reply. */
export const IDLE_TIMEOUT_MS = 120_000;

export const MAX_RETRIES = 3;
export const RETRY_BASE_DELAY_MS = 1000;
export const RETRY_MAX_DELAY_MS = 8000;

export const RATE_LIMIT_MAX_RETRIES = 5;
export const RATE_LIMIT_BASE_DELAY_MS = 2000;
export const RATE_LIMIT_MAX_DELAY_MS = 30_000;

/**
 * The operation, or an `LlmError` with this message when the time runs out first. A limit that is no finite number
 * above 0 means no limit. The operation itself goes on: the caller ends it.
 */
export async function withTimeout<T>(operation: Promise<T>, ms: number, message: string): Promise<T> {
  if (!Number.isFinite(ms) || ms <= 0) return operation;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const expiry = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new LlmError(message, "network")), ms);
  });
  try {
    return await Promise.race([operation, expiry]);
  } finally {
    clearTimeout(timer);
  }
}

/** Waits; fails as cancelled as soon as the signal aborts. */
export function abortableSleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      reject(cancelledError());
      return;
    }
    const cancel = () => {
      clearTimeout(timer);
      reject(cancelledError());
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", cancel);
      resolve();
    }, ms);
    signal?.addEventListener("abort", cancel, { once: true });
  });
}

/** The delay before a retry (1 is the first): doubled each time up to the cap, its second half random. */
export function backoffDelay(attempt: number, base: number, cap: number): number {
  const full = Math.min(base * 2 ** (attempt - 1), cap);
  return full / 2 + (Math.random() * full) / 2;
}
