/** Everything that was found in the book on one page: what a model judged, and what the device found by itself. */
import type { DocKind, StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { CHECKS_DOCS, DOC_LABELS } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import { PLACEHOLDERS } from "../editing/document-templates.ts";
import type { Feature } from "../feature.ts";
import { commandButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { panel } from "../panel.ts";
import { deviationSection } from "./canon-deviation.ts";
import { chapterReviewsSection } from "./chapter-reviews.ts";
import { hint } from "./checks-section.ts";
import { consistencySection } from "./consistency.ts";
import { continuitySection } from "./continuity-card.ts";
import { blockingNote } from "./finding-texts.ts";
import { ignoredFindings } from "./ignored-findings.ts";
import { knowledgeSection } from "./knowledge-checks.ts";
import { canonInjectionSection, expectationsSection, ledgerSyncSection } from "./ledger-checks.ts";
import { outlineWriteBackSection, writeBackHistory } from "./outline-write-back.ts";
import { degenerationSection, lintSection, pacingSection, phraseSection } from "./prose-checks.ts";
import { reportReviewSections } from "./report-reviews.ts";
import { timelineSection } from "./timeline-conflicts.ts";
import { clicheSection, profanitySection } from "./word-lists.ts";

function drawChecks(): Markup | Markup[] {
  const { state } = panel;
  if (!state) return html``;
  const kind = editedKind();
  if (kind) return editorBlock(kind, DOC_LABELS[kind], PLACEHOLDERS[kind]);
  if (!state.chaptersRead) return LOADING;
  return [
    proofreadingEntry(),
    html`<nav class="checks-jump" aria-label="跳到">${jumpTo("ai", "AI 评审", "按次计费")}${jumpTo("local", "本地检查", "0 token")}</nav>`,
    state.continuityCard.slots.length > 0 ? continuitySection(state.continuityCard) : html``,
    band("ai", "AI 体检（消耗调用）", "这些卡来自模型调用，给的是判断、不是判决——报告可手改、可逐条忽略。"),
    chapterReviewsSection(state),
    ...reportReviewSections(state),
    deviationSection(state),
    outlineWriteBackSection(state),
    writeBackHistory(state),
    band(
      "local",
      "本地规则扫描（零 token）",
      `只查能机械判定的问题：零命中不代表逻辑、人设、节奏没问题——那些要靠 AI 体检和你自己读。${blockingNote(state.checkPolicy)}`,
    ),
    ...(state.chaptersChecked ? localSections(state) : [hint(STILL_CHECKING)]),
  ];
}

function proofreadingEntry(): Markup {
  return html`<section class="pf-entry"><div class="pf-entry__text"><h2 class="pf-entry__title">校对与排版<span class="pf-entry__badge">零 token</span></h2><p class="pf-entry__hint">错别字、标点、空格与平台字数一次看清；排版先预览差异，确认后再写回。</p></div>${commandButton("打开", "novel.openProofread", { className: "primary pf-entry__btn" })}</section>`;
}

const STILL_CHECKING = "正在逐章检查，结果很快就来。长书第一次打开要久一点，以后只看改过的章节；你可以先去写。";

function localSections(state: StudioState): Markup[] {
  return [
    canonInjectionSection(state),
    knowledgeSection(state),
    ledgerSyncSection(state),
    expectationsSection(state),
    consistencySection(state),
    timelineSection(state.timeline),
    profanitySection(state),
    clicheSection(state),
    degenerationSection(state),
    phraseSection(state),
    lintSection(state),
    pacingSection(state),
    ignoredFindings(state),
  ];
}

/** Of several that are open, the one that the author opened last. */
function editedKind(): DocKind | undefined {
  const isEdited = (kind: DocKind) => panel.docs.get(kind)?.mode === "edit";
  const latest = CHECKS_DOCS.find((kind) => kind === panel.editedDoc && isEdited(kind));
  return latest ?? CHECKS_DOCS.find(isEdited);
}

function jumpTo(target: string, label: string, note: string): Markup {
  return html`<button type="button" data-action="checks-jump" data-target="${target}"><span class="checks-jump-dot ${target}"></span>${label}<small>${note}</small></button>`;
}

function band(target: string, title: string, note: string): Markup {
  return html`<header class="checks-band" id="checks-band-${target}"><h2>${title}</h2><p class="cs-hint">${note}</p></header>`;
}

export const checksPage: Feature = {
  screens: { checks: { draw: drawChecks } },
  actions: {
    "checks-jump": ({ dataset }) =>
      document.getElementById(`checks-band-${dataset.target}`)?.scrollIntoView({ block: "start" }),
  },
};
