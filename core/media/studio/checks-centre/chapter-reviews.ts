/** What a model made of the written chapters: opinions to be judged, each with its place and a way to act on it. */
import type { ReviewChapterState, ReviewIssueState, StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { openRevise } from "../dialogs/text-dialogs.ts";
import type { Feature } from "../feature.ts";
import { commandButton } from "../frame/controls.ts";
import { panel } from "../panel.ts";
import { checksSection, hint, nothingFound } from "./checks-section.ts";
import { chapterInstruction, issueInstruction } from "./finding-texts.ts";
import { ignoreButton, issueCard, jumpButton, miniButton } from "./issue-card.ts";

const REVIEW_SEV_LABEL: ReadonlyMap<string, string> = new Map([
  ["high", "高"],
  ["medium", "中"],
  ["low", "低"],
]);

export function chapterReviewsSection({ review, ready }: StudioState): Markup {
  const { chapters, total } = review;
  const draw = (at: number) => (chapters[at] ? drawChapter(chapters[at]) : html``);
  const body =
    chapters.length === 0
      ? nothingFound(
          ready.review
            ? "已体检的章节都没有待处理的问题。"
            : "还没有体检报告。点顶栏「AI 体检 ▾」选择节奏或全面模式，用 AI 通读已成文章节给出分级意见：节奏看开篇留人、章末悬念与信息密度；对照设定核对时间线、人设、世界观与伏笔。体检只出意见、不改正文，结果写入 review.md，可手改、可逐条忽略。",
        )
      : html`${hint(`共 ${total} 条待处理意见。体检只出意见、不改正文；「让 AI 按此条修改」会把该条问题与建议预填进 AI 修改弹窗，仍走候选面板确认。`)}<div${growing("reviews", { count: chapters.length, draw, portion: 10 })}></div>`;
  return checksSection({ title: "AI 体检", count: total, start: ["开始体检", "novel.reviewChapter"], body });
}

function drawChapter({ index, id, title, stale, total, issues }: ReviewChapterState): Markup {
  const draw = (at: number) => (issues[at] ? drawIssue(issues[at]) : html``);
  return html`<section class="cs-chapter">
    <div class="cs-chapter-head">
      <h4>第${index}章 ${title}</h4><span class="checks-count">${total}</span>
      ${stale && html`<span class="warn-chip">正文已改，报告可能过期</span>`}
      <span class="cs-acts">
        ${miniButton("按本章意见修改", "cs-revise-chapter", { index })}
        ${commandButton("清除本章体检", "novel.clearReviewChapter", { className: "mini", data: { index, id: id || undefined } })}
      </span>
    </div>
    <div${growing(`review ${index}`, { count: issues.length, draw })}></div>
  </section>`;
}

function drawIssue(issue: ReviewIssueState): Markup {
  const { id, chapter, title, kind, dimension, severity, quote, problem, advice, source, location } = issue;
  const { replaceFrom, replaceTo } = issue;
  const place = location
    ? jumpButton(`定位第${location.line + 1}行`, { chapter, ...location })
    : quote.trim() && html`<span class="cs-lost">引文已定位不到（正文可能已改）</span>`;
  const mend =
    source === "rule" && replaceFrom && replaceTo
      ? miniButton(`一键替换为「${replaceTo}」`, "cs-rule-fix", { from: replaceFrom, to: replaceTo })
      : miniButton("让 AI 按此条修改", "cs-revise-issue", { index: chapter, issue: id });
  return issueCard({
    level: severity,
    badge: REVIEW_SEV_LABEL.get(severity) ?? "中",
    kind: `${kind === "consistency" ? "一致性" : "节奏"} · ${dimension}${source === "rule" ? " · 本地核对" : ""}`,
    actions: [ignoreButton(id)],
    title,
    quote,
    message: problem,
    advice: `建议：${advice}`,
    places: place ? [place, mend] : mend,
  });
}

/** Built when it is wanted: in every button the texts would stand twice. */
function revise(index: number, instructionFor: (chapter: ReviewChapterState) => string | undefined): void {
  const chapter = panel.state?.review.chapters.find((reviewed) => reviewed.index === index);
  const instruction = chapter && instructionFor(chapter);
  if (instruction) openRevise("chapter", { id: chapter.id, index }, instruction);
}

export const chapterReviews: Feature = {
  actions: {
    "cs-revise-chapter": ({ dataset }) => revise(Number(dataset.index), ({ issues }) => chapterInstruction(issues)),
    "cs-revise-issue": ({ dataset }) =>
      revise(Number(dataset.index), ({ issues }) => {
        const issue = issues.find(({ id }) => id === dataset.issue);
        return issue && issueInstruction(issue);
      }),
  },
};
