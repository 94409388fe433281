/** The verdicts on the opening, the outline and the story line, with the scores behind them and what to do first. */
import type { CommandId, DimensionState, PlanReviewState, StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { actionButton, commandButton } from "../frame/controls.ts";
import { checksSection, nothingFound } from "./checks-section.ts";
import { issueCard } from "./issue-card.ts";

/**
 * One set serves all three reports, each of which has its own words for a good verdict. The match
 * is exact, so a verdict with so much as a full stop added is no longer found.
 */
const GOOD_VERDICTS: ReadonlySet<string> = new Set(["建议提交", "结构可行", "主线成立"]);
const BAD_VERDICTS: ReadonlySet<string> = new Set(["大概率拒签", "推倒重来"]);

/**
 * Any verdict in neither set is "medium", which covers the middle grades as well as wording that
 * the sets don't know.
 */
function verdictLevel(verdict: string): "good" | "medium" | "high" {
  return GOOD_VERDICTS.has(verdict) ? "good" : BAD_VERDICTS.has(verdict) ? "high" : "medium";
}

/**
 * What the three reports differ in, so that `reportSection` can draw them all. `vetoes` and
 * `notes` arrive as finished markup, since only one report has each.
 */
interface ReportReview {
  title: string;
  /**
   * Goes into the data of the copy and edit buttons, where it tells which document is meant.
   */
  kind: "contractReview" | "outlineReview" | "synopsisReview";
  review: PlanReviewState;
  /** What the report has beside verdict, scores and priorities. */
  vetoes?: Markup;
  notes?: Markup;
  /**
   * Offered only once there is a report to work from; `start` takes its place until then.
   */
  mend: readonly [label: string, command: CommandId];
  start: readonly [label: string, command: CommandId];
  missing: string;
}

/**
 * The veto and volume groups are built before anyone asks whether a report exists, so both lists
 * must be arrays even in a state without reports. Empty ones come back as empty markup.
 */
export function reportReviewSections({ contractReview, outlineReview, synopsisReview }: StudioState): Markup[] {
  return [
    reportSection({
      title: "签约评估",
      kind: "contractReview",
      review: contractReview,
      vetoes: vetoGroup(contractReview.vetoes),
      mend: ["按评估重写前三章", "novel.fixOpeningByContract"],
      start: ["开始评估", "novel.contractReview"],
      missing:
        "还没有签约评估报告。点顶栏「签约评估…」，AI 会以签约编辑视角通读开篇正文：三档判定、否决项核查与维度评分，评分≤6 的维度必须给引文。结果写入 contract-review.md，可手改。",
    }),
    reportSection({
      title: "大纲评审",
      kind: "outlineReview",
      review: outlineReview,
      notes: volumeNotes(outlineReview.volumeNotes),
      mend: ["按评审修订大纲", "novel.reviseOutlineByReview"],
      start: ["评审大纲", "novel.outlineReview"],
      missing:
        "还没有大纲评审报告。点顶栏「评审大纲…」，AI 会以资深主编视角审结构：三档判定、维度评分与逐卷意见（点名到卷内具体章）。结果写入 outline-review.md，可手改。",
    }),
    reportSection({
      title: "主线评审",
      kind: "synopsisReview",
      review: synopsisReview,
      mend: ["按评审修订主线", "novel.reviseSynopsisByReview"],
      start: ["评审主线", "novel.synopsisReview"],
      missing:
        "还没有主线评审报告。点顶栏「评审主线…」，AI 会以资深主编视角审故事脊柱：一句话钩子、冲突升级链、弧光落点、反派阻力、结局兑现与转折可排布性。结果写入 synopsis-review.md，可手改。",
    }),
  ];
}

/**
 * Without a report only the start button and the explanation are shown, and the other fields are
 * not used. With one, each part appears only if it has content, so a report that was read in part
 * still gives a tidy section.
 */
function reportSection({ title, kind, review, vetoes, notes, mend, start, missing }: ReportReview): Markup {
  const { hasReport, verdict, summary, dimensions, priorities } = review;
  if (!hasReport) return checksSection({ title, start, body: nothingFound(missing) });
  return checksSection({
    title,
    count: priorities.length,
    extras: [...reportButtons(kind), commandButton(...mend, { className: "mini" })],
    body: html`
      ${verdict && html`<p class="verdict ${verdictLevel(verdict)}">${verdict}</p>`}
      ${summary && html`<p class="cs-message">${summary}</p>`}
      ${vetoes}
      ${dimensions.length > 0 && html`<div class="cs-group"><h4 class="cs-group-title">维度评分</h4>${dimensions.map(scoreRow)}</div>`}
      ${notes}
      ${priorities.length > 0 && html`<div class="cs-group">${groupTitle("优先级", priorities.length)}<ol class="cs-priorities">${priorities.map((text) => html`<li>${text}</li>`)}</ol></div>`}`,
  });
}

/** For every report that is a document of the book. */
export function reportButtons(kind: ReportReview["kind"] | "canonDeviation"): Markup[] {
  // The two buttons name the report differently in their data, `reportKind` for the command and
  // `kind` for the edit action. The names are not interchangeable.
  return [
    commandButton("复制全文", "novel.copyReport", { className: "mini", data: { reportKind: kind } }),
    actionButton("编辑", "edit", { className: "mini", data: { kind } }),
  ];
}

/**
 * A count of 0 is left out, so the title then stands alone.
 */
const groupTitle = (label: string, count: number) =>
  html`<h4 class="cs-group-title">${label}${count > 0 && html`<span>${count}</span>`}</h4>`;

function vetoGroup(vetoes: StudioState["contractReview"]["vetoes"]): Markup {
  if (vetoes.length === 0) return html``;
  // Suspected vetoes count along with certain ones: 命中, 疑似, 无 and an empty string make 2. All four
  // are still drawn as cards, the empty one with the badge 无.
  const hits = vetoes.filter(({ hit }) => hit && hit !== "无").length;
  return html`<div class="cs-group">${groupTitle("否决项核查", hits)}${vetoes.map(({ name, hit, basis }) =>
    issueCard({
      level: hit === "命中" ? "high" : hit === "疑似" ? "medium" : "low",
      badge: hit || "无",
      title: name,
      message: basis,
    }),
  )}</div>`;
}

/**
 * These cards have no level and therefore no colour of their own, which is why they are written
 * out here and don't go through `issueCard`.
 */
function volumeNotes(notes: StudioState["outlineReview"]["volumeNotes"]): Markup {
  if (notes.length === 0) return html``;
  return html`<div class="cs-group">${groupTitle("逐卷意见", notes.length)}${notes.map(
    ({ name, problem, advice }) =>
      html`<article class="cs-card"><h4 class="cs-title">${name}</h4>${problem && html`<p class="cs-message">${problem}</p>`}${advice && html`<p class="cs-advice">建议：${advice}</p>`}</article>`,
  )}</div>`;
}

function scoreRow({ name, score: given, problem, advice }: DimensionState): Markup {
  // The score sets the width of the bar, so it is forced into 0 to 10: 12 becomes 10, -3 becomes
  // 0, and text that is no number also becomes 0. A score of 7.5 fills 75% of the bar.
  const score = Math.min(10, Math.max(0, Number(given) || 0));
  // The bounds belong to the better grade: 8 is good, 7.9 and 6 are medium, 5.9 is high, which
  // here means high concern and not a high score.
  const level = score >= 8 ? "good" : score >= 6 ? "medium" : "high";
  return html`<div class="score"><div class="score-row ${level}"><span>${name}</span><span class="score-bar"><i style="width: ${score * 10}%"></i></span><span class="score-num">${score}</span></div>${problem && html`<p class="cs-message">${problem}</p>`}${advice && html`<p class="cs-advice">建议：${advice}</p>`}</div>`;
}
