/** One query to the search service that a provider runs beside its models. */
import type { HttpFetch } from "../../../src/platform/platform-adapter.ts";
import { failureText } from "../../text/failure-text.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { mergeSignals } from "../abort-signals.ts";
import { errorKindForStatus, LlmError } from "../llm-errors.ts";
import { withTimeout } from "../llm-retry.ts";
import { DEFAULT_BASE_URL, serviceUrl } from "../provider-presets.ts";
import { readTextUpTo } from "../response-text.ts";
import type { SearchHit } from "./search-material.ts";

export interface SearchQuery {
  query: string;
  /** What the author wants to know; the service ranks its hits by it. */
  oriQuestion?: string;
}

export interface SearchRequest extends SearchQuery {
  apiKey: string;
  baseUrl: string;
  /**
   * Hits asked for, 8 if absent.
   */
  count?: number;
  signal: AbortSignal;
  fetchImpl: HttpFetch;
  /**
   * Covers the request and the reading of its answer, 30 seconds if absent.
   */
  timeoutMs?: number;
}

const ANSWER_MAX_LENGTH = 4_000_000;

/** An answer that is no list of hits counts as a search without any. */
export async function callSearchTool(request: SearchRequest): Promise<SearchHit[]> {
  const { signal, timeoutMs = 30_000 } = request;
  if (signal.aborted) throw cancelled();
  // Gives this query a stop of its own: a timeout ends its request without aborting the caller's
  // signal, which the other queries of a batch share.
  const attempt = new AbortController();
  const either = mergeSignals(signal, attempt.signal);
  try {
    return await withTimeout(search(request, either.signal), timeoutMs, "联网检索超时");
  } catch (error) {
    // Asked first, because an aborted fetch fails like a broken connection and would be reported
    // as a network error.
    if (signal.aborted) throw cancelled();
    // These already carry their kind and text, such as the HTTP status from `search`.
    if (error instanceof LlmError) throw error;
    // The platform's own words may quote the key that went with the request.
    const message = failureText(error, "没有连上服务端").replaceAll(request.apiKey || "\0", "•••");
    // An empty key is replaced by "\0" in the search above, since replacing "" would put dots
    // between all the characters of the message.
    throw new LlmError(`联网检索请求失败：${message}`, "network");
  } finally {
    // What came too late is not waited for.
    attempt.abort();
    either.dispose();
  }
}

async function search(request: SearchRequest, signal: AbortSignal): Promise<SearchHit[]> {
  const { apiKey, query, count = 8, oriQuestion = "", fetchImpl } = request;
  // A blank question is left out of the body, not sent as "".
  const question = oriQuestion.trim();
  const response = await fetchImpl(searchAddress(request.baseUrl), {
    method: "POST",
    headers: { "Content-Type": "application/json", Authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ query, count, ...(question && { ori_question: question }) }),
    signal,
  });
  const { ok, status } = response;
  if (!ok) throw new LlmError(`联网检索请求失败（HTTP ${status}）`, errorKindForStatus(status), status);
  // Text that isn't a JSON object gives undefined here and so an empty list, not an error.
  const results = parseJsonRecord(await readTextUpTo(response, ANSWER_MAX_LENGTH))?.results;
  // Entries that can't be read drop out one by one; the rest keep the order of the service.
  return Array.isArray(results) ? results.flatMap((result) => readHit(result) ?? []) : [];
}

function cancelled(): LlmError {
  return new LlmError("联网检索已取消", "aborted");
}

/**
 * A blank setting means the default provider. A base that ends in "/v1" gets only "/tools/search"
 * added, so the version never appears twice.
 */
function searchAddress(baseUrl: string): string {
  const base = serviceUrl(baseUrl.trim() || DEFAULT_BASE_URL, "");
  return `${base}${base.endsWith("/v1") ? "" : "/v1"}/tools/search`;
}

/**
 * A hit needs a title and an address; everything else may be missing.
 */
function readHit(value: unknown): SearchHit | undefined {
  if (!isRecord(value)) return undefined;
  // Blank text becomes undefined, so that `??` below can move on to the other spelling of a name.
  const text = (member: unknown) => (typeof member === "string" && member.trim()) || undefined;
  // A score sent as text, such as "0.9", is dropped, while a real 0 is kept and not replaced by
  // the other spelling.
  const number = (member: unknown) => (Number.isFinite(member) ? (member as number) : undefined);
  const [title, url] = [text(value.title), text(value.url)];
  if (!title || !url) return undefined;
  return {
    title,
    url,
    snippet: text(value.snippet),
    summary: text(value.summary),
    content: text(value.content),
    siteName: text(value.site_name) ?? text(value.siteName),
    date: text(value.date),
    rerankScore: number(value.rerank_score) ?? number(value.rerankScore),
    authority: number(value.authority),
  };
}
