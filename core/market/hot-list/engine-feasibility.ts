/**
 * Whether readers want the kind of book that an idea would become, as far as the stored lists show it. Nothing they show
 * speaks against trying: at worst the author begins small.
 */

import type { FeasibilityVerdict, StoryEngine } from "../story-engine.ts";
import type { SnapshotGenreTrend, SnapshotTrend } from "./snapshot-trend.ts";

/** Nothing while no list names a genre. */
export function engineFeasibility(
  { genre, promise }: Pick<StoryEngine, "genre" | "promise">,
  trend: SnapshotTrend | undefined,
): FeasibilityVerdict | undefined {
  if (!trend?.genres.length) return undefined;
  const wanted = genre + promise;
  // An idea for 都市异能 is no idea for any 都市.
  const matching = trend.genres
    .filter((row) => wanted.includes(row.genre))
    .reduce<SnapshotGenreTrend | undefined>(
      (longest, row) => (longest && longest.genre.length >= row.genre.length ? longest : row),
      undefined,
    );
  return marketFeasibility({
    sameDirection: matching?.latest ?? 0,
    comparable: trend.comparable,
    trend: direction(matching?.counts ?? []),
  });
}

type MarketTrend = "up" | "down" | "flat" | "unknown";

function direction(counts: readonly number[]): MarketTrend {
  const [before, latest] = counts.slice(-2);
  if (before === undefined || latest === undefined) return "unknown";
  if (before === latest) return "flat";
  return latest > before ? "up" : "down";
}

interface MarketEvidence {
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

export function marketFeasibility({ sameDirection: count, comparable, trend }: MarketEvidence): FeasibilityVerdict {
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
