/** The lists that were archived, each beside the one before it, and what they say together. */

import type { SnapshotDigest, SnapshotTrend } from "../../market/hot-list/snapshot-trend.ts";
import { html, type Markup } from "../../text/markup.ts";
import { fold } from "./controls.ts";
import { desk } from "./desk.ts";

const titles = (names: readonly string[]) => names.map((name) => `《${name}》`).join("、");

export function drawSnapshotHistory(): Markup {
  const { snapshotHistory: snapshots, snapshotTrend: trend } = desk.research;
  if (snapshots.length === 0) return html``;
  const head = `历史快照 · 最近 ${snapshots.length} 份（零 token）`;
  return fold("snapshot-history", head, html`${snapshots.map(drawSnapshot)}${trend && drawTrend(trend)}`);
}

function drawSnapshot({ date, count, added, dropped, comparedWith, scopeLabel }: SnapshotDigest): Markup {
  const change = comparedWith ? `比 ${comparedWith}：新进 ${added.length} / 掉榜 ${dropped.length}` : "无可比基准";
  const isSame = comparedWith && added.length === 0 && dropped.length === 0;
  return html`<div class="r-snapshot">
    <p><b>${date}</b> ${count} 本 · ${change}${scopeLabel && ` · 口径：${scopeLabel}`}</p>
    ${added.length > 0 && html`<p class="r-added">新进：${titles(added)}</p>`}
    ${dropped.length > 0 && html`<p class="r-dropped">掉榜：${titles(dropped)}</p>`}
    ${isSame && html`<p class="r-meta">书目与上一份一致，没有换血。</p>`}
  </div>`;
}

function drawTrend(trend: SnapshotTrend): Markup {
  const { scopeLabel, comparable, snapshots, ignoredSnapshots: others } = trend;
  const scope = comparable ? `${snapshots} 份可比` : "只有 1 份，暂不比较";
  const finding = (lead: string, rest: string) => html`<p><b>${lead}</b> · ${rest}</p>`;
  return html`<div class="r-trend">
    ${
      scopeLabel &&
      html`<p class="r-meta">口径：${scopeLabel}（${scope}）${others > 0 && `；另有 ${others} 份别的口径不参与`}</p>`
    }
    <p>${trend.headline}</p>
    ${trend.validatedGenres.map(({ genre, streak, latest }) =>
      finding("市场验证", `${genre} 连续 ${streak} 期在榜（最新一期 ${latest} 本）`),
    )}
    ${trend.heatedGenres.map(({ genre, latest, latestShare }) =>
      finding("可能过热", `${genre} 最新一期 ${latest} 本、占比 ${Math.round(latestShare * 100)}%`),
    )}
    ${trend.coolingGenres.map(({ genre, counts }) =>
      finding("降温", `${genre} 已连续 ${counts.length - 1 - counts.findLastIndex((count) => count > 0)} 期清零`),
    )}
    ${trend.validatedBooks.map(({ title, streak, genre }) =>
      finding(`在榜 ${streak} 期`, `《${title}》${genre ? `（${genre}）` : ""}`),
    )}
    ${trend.flashBooks.map(({ title }) => finding("只上榜 1 次", `《${title}》`))}
  </div>`;
}
