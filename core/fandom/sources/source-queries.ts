/** What the web is asked about a source work. */
import { askAll, QUESTION_SITE, runWebSearchBatch, type SearchQuery } from "../../ai/web-search/search-batch.ts";
import { MOEGIRL_HOST } from "./wiki-sites.ts";

function sourceWorkQueries(sourceWork: string): SearchQuery[] {
  const title = sourceWork.trim();
  // Six searches serve one question; the last two are each bound to a single site.
  return askAll(`《${title}》同人创作资料整理：需要原作人物、势力阵营、关键设定与关键剧情节点`, [
    `${title} 人物 角色 介绍`,
    `${title} 势力 阵营 组织`,
    `${title} 设定 力量体系`,
    `${title} 剧情 名场面 时间线`,
    `${title} 角色 site:${MOEGIRL_HOST}`,
    `${title} 人物 设定 site:${QUESTION_SITE}`,
  ]);
}

/**
 * Derived from the function itself, so that the wrapper follows its signature.
 */
type BatchArguments = Parameters<typeof runWebSearchBatch>;

/**
 * Takes the batch's options with the work in place of the queries; the other options pass through
 * unchanged.
 */
export function searchSourceWork(
  ctx: BatchArguments[0],
  { sourceWork, ...options }: Omit<BatchArguments[1], "queries"> & { sourceWork: string },
): ReturnType<typeof runWebSearchBatch> {
  return runWebSearchBatch(ctx, { ...options, queries: sourceWorkQueries(sourceWork) });
}
