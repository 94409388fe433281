/** What happens on which day of the story, chapter by chapter, and where the days contradict each other. */
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { ignoredRows } from "../checks-centre/ignored-findings.ts";
import { chapterJump } from "../checks-centre/issue-card.ts";
import { conflictGroups } from "../checks-centre/timeline-conflicts.ts";
import { DOC_LABELS } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import { PLACEHOLDERS } from "../editing/document-templates.ts";
import type { Feature } from "../feature.ts";
import { foldSection } from "../folds.ts";
import { actionButton, ledgerButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { genRunning, panel } from "../panel.ts";
import { inStoryOrder, type StoryEvent } from "./ledger-order.ts";

function drawTimeline(): Markup | Markup[] {
  const session = panel.docs.get("timeline");
  const timeline = panel.state?.timeline;
  if (!session || !timeline) return LOADING;
  // The editor needs only the session, so it opens even while the chapters are still being read.
  if (session.mode === "edit") return editorBlock("timeline", DOC_LABELS.timeline, PLACEHOLDERS.timeline);
  // Also holds back the empty card, so that nobody is told there is no timeline before the
  // chapters have been read.
  if (!panel.state?.chaptersRead) return LOADING;
  const { events, currentDay, ignored } = timeline;
  if (events.length === 0) return emptyTimeline();
  // Compared with null, so that day 0 is still shown, as D0.
  const day = currentDay === null ? "" : `，当前故事日 D${currentDay}`;
  return [
    html`<p class="fs-hint">共 ${events.length} 个事件${day}。校验完全在本地进行、不消耗 token；结果仅为提示，不会改正文。</p>`,
    ...conflictGroups(timeline),
    drawAxis(events),
    ignored.length > 0
      ? foldSection({
          key: "timeline",
          label: "已忽略",
          meta: ignored.length,
          // A function, so the rows are built when the fold asks for them. An ignored finding has
          // only its id here, which serves as its text too.
          body: () =>
            ignoredRows(
              "timeline page",
              ignored.map((id) => ({ id, text: id })),
            ),
        })
      : html``,
  ];
}

/**
 * Shown when there are no events. Only extraction is barred while a generation runs.
 */
function emptyTimeline(): Markup {
  return html`<section class="empty-card">
    <h2>还没有故事内时间线</h2>
    <p>可从已成章节的正文一次性梳理事件（章、故事日、间隔、季节、人物）作为冷启动，之后本地校验时间倒流、间隔矛盾、季节冲突与年龄漂移；时间线是 Markdown，随时手写修改。</p>
    <div class="btn-row">
      ${ledgerButton("从正文提取", "timeline", { primary: true, disabled: genRunning() })}
      ${actionButton("手写时间线", "edit", { data: { kind: "timeline" } })}
    </div>
  </section>`;
}

/**
 * Groups the events by chapter and draws one block for each group.
 */
function drawAxis(events: readonly StoryEvent[]): Markup {
  const groups: StoryEvent[][] = [];
  // Sorted first, which brings the events of one chapter side by side; comparing with the last
  // group is then enough.
  for (const event of inStoryOrder(events)) {
    const group = groups.at(-1);
    // Before the first group the left side is undefined, which equals neither a number nor null,
    // so a group is opened. Events without a chapter equal each other and share the last one:
    // chapters 3, null, 1, 3 become [1], [3, 3], [null].
    if (group?.[0]?.chapter === event.chapter) group.push(event);
    else groups.push([event]);
  }
  // The list grows by chapters, not by events, so a chapter is never drawn in part.
  const draw = (at: number) => html`${groups[at] && drawChapter(groups[at])}`;
  return html`<div class="tl-axis"${growing("story events", { count: groups.length, draw })}></div>`;
}

function drawChapter(events: readonly StoryEvent[]): Markup {
  // All events of a group have the same chapter, so the first speaks for them.
  const chapter = events[0]?.chapter ?? null;
  return html`<section class="tl-group">
    <h2 class="tl-chapter">${chapter === null ? "未标章" : chapterJump(chapter, `第${chapter}章`, "inline-jump")}</h2>
    ${events.map(drawEvent)}
  </section>`;
}

function drawEvent({ title, day, gapText, season, content, place, people }: StoryEvent): Markup {
  // Absent badges are filtered out as falsy. The day is tested against null and made a string
  // first, so day 0 survives: day 0, no gap and season 春 give D0 and 春.
  const badges = [day !== null && `D${day}`, gapText, season].filter(Boolean) as string[];
  return html`<div class="tl-item"><span class="tl-dot" aria-hidden="true"></span><article class="tl-card">
    <div class="tl-head"><h3 class="tl-title">${title}</h3>${badges.map((badge) => html`<span class="tl-badge">${badge}</span>`)}</div>
    ${content && html`<p class="tl-content">${content}</p>`}
    ${(place || people) && html`<p class="tl-meta">${place && html`<span>📍 ${place}</span>`}${people && html`<span>👤 ${people}</span>`}</p>`}
  </article></div>`;
}

export const timelineView: Feature = { screens: { timeline: { draw: drawTimeline } } };
