/** An opened ranking-scan desk without its page, for tests of the steps behind it. */

import { createPanelRecord } from "../core/market/desk/panel-record.ts";
import { type RankscanMessage, STITCH_CALL_BUDGET } from "../core/market/desk/rankscan-protocol.ts";
import type { RankscanWork, ReportPoolItem } from "../core/market/desk/rankscan-work.ts";
import { extractTeardownInsight } from "../core/market/web-teardown/teardown-insight.ts";
import { createTestContext, type TestContext, type TestContextOptions } from "./test-context.ts";

interface RankingDesk extends TestContext {
  work: RankscanWork;
  /** What the page was told. */
  messages: RankscanMessage[];
}

/** With `projectRoot` it is the desk of that book, else the topic desk. */
export async function createRankingDesk(
  options: TestContextOptions & { reports?: readonly Pick<ReportPoolItem, "title" | "text">[] } = {},
): Promise<RankingDesk> {
  const test = await createTestContext(options);
  const messages: RankscanMessage[] = [];
  const panel = createPanelRecord({
    post: (message) => void messages.push(message),
    stream: (phase, text) => void messages.push({ type: "delta", phase, text }),
    show: () => {},
    dispose: () => {},
  });
  const pool = (options.reports ?? []).map(({ title, text }, at): ReportPoolItem => {
    const insight = extractTeardownInsight(text, title);
    const flags = { saved: false, truncated: false, incomplete: false };
    return { id: `r${at + 1}`, title, text, entry: { title }, insight, ...flags };
  });
  const work: RankscanWork = {
    ctx: test.context,
    root: options.projectRoot,
    panel,
    pool,
    reportSeq: pool.length,
    scanScope: {},
    enginesRawText: "",
    versions: [],
    premiseVersionSeq: 0,
    payoffReport: "",
    saveSession: () => {},
  };
  panel.setReports(pool);
  panel.setStitchBudget(0, STITCH_CALL_BUDGET);
  return { ...test, work, messages };
}
