/** What the rankings say of an idea's chances. Nothing they show speaks against trying: at worst he begins small. */

import type { FeasibilityVerdict } from "../story-engine.ts";

export type MarketTrend = "up" | "down" | "flat" | "unknown";

export interface MarketEvidence {
  /** Books of the same direction on the latest list. */
  sameDirection: number;
  /** There is an earlier list of the same scope. */
  comparable: boolean;
  trend: MarketTrend;
}

/** As many show that readers want it. */
const FEASIBILITY_MIN_SAME_DIRECTION = 15;

const TREND_REASONS: Readonly<Record<MarketTrend, readonly string[]>> = {
  down: ["同口径上一期在跌"],
  up: ["同口径上一期在涨"],
  flat: ["同口径上一期持平"],
  unknown: [],
};

export function marketFeasibility({ sameDirection, comparable, trend }: MarketEvidence): FeasibilityVerdict {
  const count = Math.max(0, Math.trunc(sameDirection)) || 0;
  const isEnough = count >= FEASIBILITY_MIN_SAME_DIRECTION;
  const demand = isEnough
    ? `同方向 ${count} 本`
    : count === 0
      ? "本期榜单里没有同方向的书：需求侧没有证据"
      : `同方向 ${count} 本（<${FEASIBILITY_MIN_SAME_DIRECTION}，样本不够）`;
  const reasons = [demand, ...(comparable ? TREND_REASONS[trend] : ["同口径没有上一期，看不出涨跌"])];
  if (isEnough && comparable && trend !== "down") return { level: "high", reasons };
  return { level: "mid", reasons: [...reasons, "能写，但先验证：小成本试水（先写黄金三章发出去看追读）"] };
}
