/** Asks the provider's search service several things at once and makes one text for a prompt of what it found. */
import type { HttpFetch, ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../api-key-dialog.ts";
import { toLlmError } from "../llm-errors.ts";
import { getSettings } from "../settings/settings-model.ts";
import { renderSearchMaterial } from "./search-material.ts";
import { callSearchTool, type SearchQuery } from "./search-tool.ts";

export type { SearchQuery } from "./search-tool.ts";

/** A large site where readers answer each other's questions. */
export const QUESTION_SITE = "zhihu.com";

/** Several queries that serve one question. */
export function askAll(oriQuestion: string, queries: readonly string[]): SearchQuery[] {
  return queries.map((query) => ({ query, oriQuestion }));
}

export interface SearchBatch {
  /** "" when nothing usable came back. */
  material: string;
  /** Queries that found something: the provider charges for each. */
  calls: number;
  aborted: boolean;
  /** Why there is no material, where it isn't simply that nothing was found. For `formatLlmError`. */
  error?: unknown;
}

export async function runWebSearchBatch(
  ctx: ProjectContext,
  options: { queries: readonly SearchQuery[]; signal: AbortSignal; onProgress(text: string): void },
): Promise<SearchBatch> {
  const { queries, signal, onProgress } = options;
  const nothing = { material: "", calls: 0, aborted: false };
  let apiKey: string | undefined;
  try {
    apiKey = await requireApiKey(ctx);
  } catch (error) {
    return { ...nothing, error: toLlmError(error) };
  }
  if (!apiKey) return { ...nothing, error: "未配置 API Key" };

  const { http } = ctx.adapter;
  const fetchImpl: HttpFetch = (url, init) => http.fetch(url, init);
  // Read after the key: the author may have entered that of another provider just now.
  const connection = { apiKey, baseUrl: getSettings(ctx).baseUrl, signal, fetchImpl };
  let done = 0;
  const searches = queries.map(async (query) => {
    const hits = await callSearchTool({ ...query, ...connection });
    done += 1;
    onProgress(`联网检索：已完成 ${done}/${queries.length} 组关键词`);
    return hits;
  });
  const results = await Promise.allSettled(searches);
  if (signal.aborted) return { ...nothing, aborted: true };
  const found = results.flatMap((result) => (result.status === "fulfilled" ? [result.value] : []));
  const material = renderSearchMaterial(found.flat());
  const calls = found.filter((hits) => hits.length > 0).length;
  const failure = results.find((result) => result.status === "rejected");
  return { material, calls, aborted: false, ...(!material && failure && { error: toLlmError(failure.reason) }) };
}
