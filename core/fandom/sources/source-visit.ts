/** Asks outside databases, and keeps away for a while from addresses that have just failed. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { mergeSignals } from "../../ai/abort-signals.ts";
import { withTimeout } from "../../ai/llm-retry.ts";
import { readTextUpTo } from "../../ai/response-text.ts";
import type { LookupRequest } from "../../ai/settings/lookup-sources.ts";
import { recordSourceFailure } from "./source-record.ts";

/** One look-up. */
export interface SourceVisit {
  ctx: ProjectContext;
  signal: AbortSignal;
  /** When each address failed last; the look-up adds what it meets. */
  failed: Record<string, number>;
}

/** The service has answered that it has no such thing, or shows it to nobody: its address is not to blame. */
export class SourceRefusal extends Error {}

export const REQUEST_TIMEOUT_MS = 8000;
const SHORTEST_TIMEOUT_MS = 1200;
const ANSWER_MAX_LENGTH = 4_000_000;

/** How long a request may take that has to be done by the deadline. */
export function timeoutWithin(deadline: number, message: string): number {
  const left = deadline - Date.now();
  if (left <= 0) throw new Error(message);
  return Math.max(SHORTEST_TIMEOUT_MS, Math.min(REQUEST_TIMEOUT_MS, left));
}

interface SourceRequestOptions {
  timeoutMs: number;
  maxLength?: number;
  /** Statuses by which the service says that it has no such thing. */
  refusals?: readonly number[];
}

/** The parsed JSON of the answer. */
export async function askSource(
  { ctx, signal }: SourceVisit,
  { url, headers }: LookupRequest,
  { timeoutMs, maxLength = ANSWER_MAX_LENGTH, refusals = [] }: SourceRequestOptions,
): Promise<unknown> {
  const attempt = new AbortController();
  const either = mergeSignals(signal, attempt.signal);
  const ask = async () => {
    const response = await ctx.adapter.http.fetch(url, { headers, signal: either.signal });
    const { ok, status } = response;
    if (ok) return JSON.parse(await readTextUpTo(response, maxLength));
    throw new (refusals.includes(status) ? SourceRefusal : Error)(`HTTP ${status}`);
  };
  try {
    return await withTimeout(ask(), timeoutMs, "资料站超时");
  } finally {
    attempt.abort();
    either.dispose();
  }
}

/** What the author cancelled has not failed. */
export async function noteFailure({ ctx, signal, failed }: SourceVisit, address: string): Promise<void> {
  if (signal.aborted) return;
  failed[address] = Date.now();
  await recordSourceFailure(ctx, address);
}
