/** Whether readers want the kind of book that an idea would become, as far as the stored lists show it. */

import type { FeasibilityVerdict, StoryEngine } from "../story-engine.ts";
import { type MarketTrend, marketFeasibility } from "../topic/market-feasibility.ts";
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

function direction(counts: readonly number[]): MarketTrend {
  const [before, latest] = counts.slice(-2);
  if (before === undefined || latest === undefined) return "unknown";
  if (before === latest) return "flat";
  return latest > before ? "up" : "down";
}
