/** Finds the books that are read now. What an earlier list has brought stays until a new one is there. */

import { requireApiKey } from "../../ai/api-key-dialog.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { failureClause } from "../../text/failure-text.ts";
import { tidyReply } from "../../text/generated-document.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { withoutTables } from "../../text/reply-tables.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import { keepingStream, type RankscanWork, runLocked, startNewRound } from "../desk/rankscan-work.ts";
import { askAnalyst, canSearchWeb, findWebMaterial, stepFailure } from "../market-call.ts";
import { hotNovelRankingQueries } from "../search-queries.ts";
import { type HotListEntry, markUnverifiedEntries, parseRankScanReport } from "./hot-list-reply.ts";
import { buildRankScanPrompt } from "./scan-prompt.ts";
import { type HotListScope, scanFocusText } from "./scan-scope.ts";

const SCAN_MAX_TOKENS = 2048;
const REPLY_QUOTE_LENGTH = 80;

export async function scanHotList(work: RankscanWork, scope: HotListScope = {}): Promise<void> {
  const { ctx, panel } = work;
  const { notify } = ctx.adapter;
  // The panel would show a failure in the place of the list.
  const fail = (message: string) => {
    if (panel.entries.length > 0) notify.warn(message);
    else panel.scanFailed(message);
  };
  if (!canSearchWeb(ctx)) {
    if (panel.entries.length === 0) panel.scanFailed("扫热榜需要联网检索：请到设置打开「联网检索」，再回来扫。");
    notify.warn("扫热榜需要联网检索：请到设置打开「联网检索」。");
    return;
  }
  try {
    const step = (signal: AbortSignal) => keepingStream(work, () => scan(work, scope, signal));
    if (await requireApiKey(ctx)) await runLocked(work, step, fail);
    else notify.warn("先在设置里配置 API Key，再扫热榜。");
  } catch (error) {
    fail(formatLlmError(error));
  }
}

async function scan(work: RankscanWork, scope: HotListScope, signal: AbortSignal): Promise<void> {
  const { ctx, panel, scanScope } = work;
  try {
    const year = new Date().getFullYear();
    const material = await findWebMaterial(ctx, hotNovelRankingQueries(year, scope), signal, {
      onSearching: () => panel.setScanSearching(),
      onProgress: (text) => panel.scanProgress(text),
      nothingFound: "联网检索没有返回可用资料，请稍后重扫。",
    });
    if (panel.entries.length === 0) work.scanScope = scope;
    panel.setScanStreaming();
    const { search, text, calls } = material;
    const reply = await askAnalyst(
      ctx,
      buildRankScanPrompt({ material: text, year, search, focus: scanFocusText(scope) }),
      {
        maxTokens: SCAN_MAX_TOKENS,
        signal,
        onDelta: (piece) => panel.appendScanDelta(piece),
        webSearchCalls: calls,
      },
    );
    if (!reply.text.trim()) {
      work.scanScope = scanScope;
      panel.scanFailed("生成结果为空，请重扫。");
      return;
    }
    const truncated = isCutOff(reply);
    const { entries, overview, rawText } = parseRankScanReport(hotListReply(reply.text), { truncated });
    if (entries.length > 0) {
      startNewRound(work);
      work.scanScope = scope;
    } else if (panel.entries.length > 0) {
      // An apology of the model is no new list.
      const said = truncateWithEllipsis(collapseBlanks(rawText), REPLY_QUOTE_LENGTH);
      panel.scanFailed(`没能从回复里读出书目，上一份榜单还在，可以重扫。模型回的是：「${said}」`);
      return;
    }
    const checked = search === "host" ? markUnverifiedEntries(entries, text) : markedIf(!reply.webSearchUsed, entries);
    panel.setEntries(checked, rawText, { truncated, overview });
  } catch (error) {
    const [message, isCancelled] = stepFailure(error, signal);
    const { state, text } = panel.research.scan;
    // The books that had arrived are paid for. An earlier list, and what was made from it, is worth more.
    const begun = !isCancelled && state === "streaming" && panel.entries.length === 0;
    const { entries, overview, rawText } = parseRankScanReport(begun ? text : "", { truncated: true });
    if (entries.length === 0) {
      work.scanScope = scanScope;
      panel.scanFailed(message, isCancelled);
      return;
    }
    panel.setEntries(entries, rawText, { truncated: true, overview });
    ctx.adapter.notify.warn(`${failureClause(message)}。先列出已收到的 ${entries.length} 本，可以重扫。`);
  }
}

/** Searching models like to make a table of the books. */
export function hotListReply(reply: string): string {
  return withoutTables(tidyReply(reply), ([book, ...fields]) => [
    `- ${[book?.value, ...fields.map(({ label, value }) => `${label}：${value}`)].join("｜")}`,
  ]);
}

/** A provider that refuses to search is asked without, and the model then lists what it remembers. */
function markedIf(isFromMemory: boolean, entries: readonly HotListEntry[]): readonly HotListEntry[] {
  return isFromMemory ? entries.map((entry) => ({ ...entry, unverified: true })) : entries;
}
