/** The story engines to choose from, with what an editor says of them. */

import { ENGINE_TEXT_MAX, ENGINE_TITLE_MAX } from "../../market/desk/rankscan-protocol.ts";
import type { StoryEngine } from "../../market/story-engine.ts";
import type { CandidateNote, EditorReview } from "../../market/topic/engine-review.ts";
import { html, type Markup } from "../../text/markup.ts";
import { actionButton, badge, fold, joined, note, rawFold, requestButton, row, rows, warnings } from "./controls.ts";
import { busy, desk } from "./desk.ts";
import type { EngineFields } from "./page-memory.ts";
import { paidWorkQuestion } from "./zones.ts";

/** The editor's opinion, unless the author has put it aside. */
function shownReview(): EditorReview | undefined {
  const { engineReview } = desk.stitch;
  // Compared by identity: putting one review aside doesn't hide the next, which is another object.
  return engineReview === desk.skippedReview ? undefined : engineReview;
}

/**
 * The editor's order may name candidates that are not in the list, and those are dropped. Without
 * a readable review on show the order is empty, which leaves every engine unranked.
 */
function ranking(): readonly number[] {
  const review = shownReview();
  const indexes = desk.stitch.candidates.map(({ index }) => index);
  return review?.parsed ? review.order.filter((index) => indexes.includes(index)) : [];
}

/**
 * A review needs at least two candidates and the quality mode. After that there are three cases: a
 * review on show is drawn, one that was put aside leaves nothing, and where there is none yet the
 * button offers it. The second check keeps a skipped review from being offered again at once.
 */
export function drawEngineReview(): Markup | false {
  const { candidates, engineReview } = desk.stitch;
  if (candidates.length < 2 || desk.mode !== "quality") return false;
  const review = shownReview();
  if (review) return drawReview(review);
  if (engineReview) return false;
  return html`${note("三个候选拿不准？让编辑给一个推荐序与风险清单（+1 次策划调用，计入 14 次上限）。")}${requestButton("编辑评审（约 1 次调用）", { type: "stitch-engine-review" })}`;
}

function drawReview(review: EditorReview): Markup {
  const order = ranking();
  // `order` holds just the candidates that exist, so the headline can't recommend one that isn't
  // on the page.
  const headline =
    order.length > 0
      ? `编辑推荐：候选 ${order[0]} 排第一（共 ${order.length} 个排序）`
      : "编辑评审：没有可解析的推荐顺序（不排序）";
  return html`<div class="r-review">
    <h4>${headline}</h4>
    ${review.notes.map((opinion) => drawOpinion(opinion, order))}
    ${warnings(desk.stitch.engineReviewWarnings)}
    ${rawFold("engine-review-raw", "编辑评审原文", review)}
    ${actionButton("跳过评审（自己选）", "skip-review")}
  </div>`;
}

function drawOpinion(
  { index, strengths, risks, fit, reason, question }: CandidateNote,
  order: readonly number[],
): Markup {
  // A candidate outside the order gives -1 + 1 = 0, which means no rank and no badge. With the
  // order [2, 1], candidate 2 gets 1 and candidate 3 gets 0.
  const rank = order.indexOf(index) + 1;
  return html`<div class="r-opinion">
    <p><b>候选 ${index}</b> ${rank > 0 && badge(`第 ${rank} 顺位`, rank === 1 ? "done" : "pending")}</p>
    ${rows(
      row("强项", joined(strengths)),
      row("风险", joined(risks)),
      row("适配", fit),
      row("理由", reason),
      row("追问", question),
    )}
  </div>`;
}

export function drawEngines(): Markup[] {
  const order = ranking();
  const { candidates } = desk.stitch;
  const ranked = order.flatMap((index) => candidates.find((engine) => engine.index === index) ?? []);
  // Ranked engines come first and the rest follow in their own order, so none disappears for want
  // of a rank. Candidates 1, 2, 3 with the order [3, 1] are drawn as 3, 1, 2.
  return [...ranked, ...candidates.filter((engine) => !ranked.includes(engine))].map((engine) =>
    drawEngine(engine, order.indexOf(engine.index) + 1),
  );
}

function drawEngine(engine: StoryEngine, rank: number): Markup {
  const { index, title, logline, feasibility, mechanismCost: cost, mechanismLimit: limit } = engine;
  const isSelected = index === desk.stitch.selected;
  // `row` gives false for an empty value, and an empty list joins to "". If all of these are
  // false, the fold for the full package isn't drawn.
  const details = [
    row("主角", engine.protagonist),
    row("对手", engine.antagonist),
    row("升级", joined(engine.escalation)),
    row("冲突用法", joined(engine.mechanismUses)),
    row("世界规则", joined(engine.worldRules)),
    row("可持续性", joined(engine.sustainability)),
    row("最大风险", engine.risk),
  ];
  // The chosen engine has its select button disabled and gets the edit fields. On the others the
  // button asks first when `paidWorkQuestion` has something to ask. Cost and limit share one row,
  // so a cost without a limit reads as the cost followed by " / —".
  return html`<article class="r-card r-engine${isSelected && " selected"}">
    <div class="r-entryhead">
      ${rank > 0 && badge(rank === 1 ? "编辑推荐 #1" : `编辑 #${rank}`, rank === 1 ? "done" : "pending")}
      <h4>候选 ${index}${title && ` · ${title}`}</h4>${isSelected && badge("已选中", "done")}
    </div>
    ${logline && html`<p class="r-logline">${logline}</p>`}
    ${
      feasibility &&
      html`<p class="r-feasibility">市场可行性 <b class="${feasibility.level}">${feasibility.level === "high" ? "高" : "中"}</b> ${joined(feasibility.reasons)}</p>`
    }
    ${rows(
      row("机制", engine.mechanism),
      row("形态", engine.mechanismForm),
      row("代价/边界", (cost || limit) && `${cost || "—"} / ${limit || "—"}`),
      row("差异化", engine.differentiation),
      row("主题", engine.theme),
      row("形状", engine.structure.shape),
    )}
    ${details.some(Boolean) && fold(`cand-full-${index}`, "展开完整开发包", rows(...details))}
    ${isSelected && drawEngineFields(index)}
    ${requestButton(
      isSelected ? "已选中" : "选这个引擎",
      { type: "stitch-select", index },
      {
        disabled: isSelected,
        confirm: !isSelected && paidWorkQuestion(desk),
      },
    )}
  </article>`;
}

/**
 * Each name becomes a `data-field` of the form "engine-title", which must have its entry in
 * `TEXT_FIELDS`. Without one, `fillFields` would empty the box and typing in it would go nowhere.
 * The `satisfies` clause ties the names to the keys of `EngineFields`.
 */
const EDITABLE = [
  ["title", "暂定名", ENGINE_TITLE_MAX],
  ["logline", "一句话故事", ENGINE_TEXT_MAX],
  ["differentiation", "差异化变量", ENGINE_TEXT_MAX],
] as const satisfies readonly (readonly [keyof EngineFields, string, number])[];

/**
 * The boxes are drawn empty and get their text from `fillFields`. The apply button carries no text
 * either: its action reads `engineFields()`, which already has what was typed.
 */
function drawEngineFields(index: number): Markup {
  const fields = EDITABLE.map(
    ([name, label, length]) =>
      html`<label class="r-label">${label}<textarea rows="2" data-field="engine-${name}" placeholder="${label}" maxlength="${length}"${busy() && html` disabled`}></textarea></label>`,
  );
  const apply = actionButton("应用修改", "edit-engine", { confirm: paidWorkQuestion(desk) });
  // The index in the key lets each candidate's fold be remembered apart from the others.
  return fold(`cand-edit-${index}`, "微调引擎字段（改完点「应用修改」）", html`${fields}${apply}`);
}
