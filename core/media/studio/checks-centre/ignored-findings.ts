/** What the author wants to hear no more of, so that he can take it back. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { foldSection } from "../folds.ts";
import { readableIssueLabel } from "./finding-texts.ts";
import { unignoreButton } from "./issue-card.ts";

/**
 * The one shape to which all ignored findings are brought, so that a single row layout serves
 * lists whose states differ. A `badge` left undefined draws no severity mark.
 */
interface IgnoredFinding {
  id: string;
  text: string;
  badge?: string | undefined;
}

/** The key names the list among all on the page. */
export function ignoredRows(key: string, findings: readonly IgnoredFinding[]): Markup {
  // Rows are drawn by position. A position without a finding gives empty markup, so the
  // destructuring below it never meets undefined.
  const draw = (at: number) => {
    const finding = findings[at];
    if (!finding) return html``;
    const { id, text, badge } = finding;
    return html`<div class="checks-ignored-row"><span>${badge && html`<span class="cs-sev">${badge}</span> `}${text}</span>${unignoreButton(id)}</div>`;
  };
  return html`<div${growing(`ignored ${key}`, { count: findings.length, draw })}></div>`;
}

const labelled = (ignored: readonly { id: string; label: string }[]): IgnoredFinding[] =>
  ignored.map(({ id, label }) => ({ id, text: label }));

/**
 * A level of null means no badge, "error" gives 必改 and any other level 提示. The word is set in 「」
 * to stand out from the badge before it.
 */
const words = ({ ignored }: StudioState["profanity"]): IgnoredFinding[] =>
  ignored.map(({ id, word, level }) => ({
    id,
    text: `「${word}」`,
    badge: level === null ? undefined : level === "error" ? "必改" : "提示",
  }));

export function ignoredFindings(state: StudioState): Markup {
  // Each heading is also the key of its growing list, so no two groups may bear the same one.
  // Consistency and timeline keep bare ids: the first are made readable, the second are shown as
  // they are.
  const groups: [kind: string, findings: IgnoredFinding[]][] = [
    ["体检意见", labelled(state.review.ignored)],
    ["主线偏差", labelled(state.deviation.ignored)],
    ["大纲回写", labelled(state.outlineSync.ignored)],
    ["一致性", state.consistency.ignored.map((id) => ({ id, text: readableIssueLabel(id) }))],
    ["时间线冲突", state.timeline.ignored.map((id) => ({ id, text: id }))],
    ["敏感词", words(state.profanity)],
    ["套话/AI 腔", words(state.cliche)],
    ["行文 lint", labelled(state.lint.ignored)],
    ["退化检测", labelled(state.degeneration.ignored)],
    ["句式模板", labelled(state.phrase.ignored)],
    ["知情边界", labelled(state.knowledge.ignored)],
    ["情绪曲线 lint", labelled(state.pacing.ignored)],
  ];
  // With nothing ignored in any group, not even the folded section is drawn.
  const count = groups.reduce((total, [, findings]) => total + findings.length, 0);
  if (count === 0) return html``;
  return foldSection({
    key: "checks",
    label: "已忽略",
    meta: count,
    // Groups without findings are dropped here, so no heading stands without rows beneath it.
    body: () =>
      html`${groups
        .filter(([, findings]) => findings.length > 0)
        .map(([kind, findings]) => html`<h4 class="checks-ignored-kind">${kind}</h4>${ignoredRows(kind, findings)}`)}`,
  });
}
