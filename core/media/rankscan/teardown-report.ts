/** The second zone: one successful book taken apart, and what the author makes of the report. */

import type { DualTimelineRow } from "../../market/web-teardown/dual-timeline.ts";
import { html, type Markup } from "../../text/markup.ts";
import { growing } from "../shared/growing-list.ts";
import { readMarkdown } from "../shared/markdown.ts";
import {
  actionButton,
  type ButtonOptions,
  badge,
  buttonRow,
  failure,
  note,
  requestButton,
  warning,
} from "./controls.ts";
import { desk } from "./desk.ts";
import { editOf, reportEditOf } from "./page-memory.ts";

/** A long report is drawn in portions. */
const REPORT_PORTION = 200;

/** What the author has made of the report on the screen so far; nothing while he isn't editing it. */
export function editedReport(): string | undefined {
  const { teardown, draft } = desk.research;
  return draft?.saved === false ? reportEditOf(desk.memory, teardown.text) : undefined;
}

/** An edit elsewhere in the report leaves them the same. */
export function ideasOnScreen(): string {
  return desk.research.teardown.inspirations.join("\n");
}

/** Places of the ideas that were handed on. */
export function landedIdeas(): readonly number[] {
  return editOf(desk.memory.landedIdeas, ideasOnScreen()) ?? [];
}

export function drawTeardown(): Markup[] {
  const { teardown, draft } = desk.research;
  if (teardown.state === "idle") return [drawPlaceholder()];
  const { title, truncated, incomplete } = teardown;
  const badges = {
    searching: badge("检索中…", "streaming"),
    streaming: badge("拆解中…", "streaming"),
    error: badge("失败", "error"),
    done: html`${badge(draft?.saved ? "已存入" : "报告就绪", "done")}${truncated && badge("截断", "truncated")}${
      incomplete && badge("格式不完整", "truncated")
    }`,
  };
  const head = html`<header class="r-head" data-anchor="tear"><h2>${title ? `拆书：《${title}》` : "拆书"}</h2>${badges[teardown.state]}</header>`;
  return [head, ...drawBody()];
}

function drawPlaceholder(): Markup {
  return html`<section class="r-empty">
    <h2>拆书</h2>
    <p>还没有在拆的书。去「榜单」挑一本点「拆这本」；榜单没收录的书，可以在榜单页的「手输书名」直接拆。拆完的报告会先留在这里，存不存进素材箱由你决定。</p>
    ${buttonRow(actionButton("去榜单挑一本", "zone", { subject: "scan", primary: true, always: true }))}
  </section>`;
}

function drawBody(): Markup[] {
  const { state, cancelled, error, title } = desk.research.teardown;
  switch (state) {
    case "idle":
      return [];
    case "searching":
      return [html`<p class="r-note" data-progress="teardown" role="status">联网检索中，按组关键词并发搜索…</p>`];
    case "streaming":
      return [html`<pre class="r-stream" data-stream="teardown"></pre>`];
    case "error":
      return [
        cancelled ? note(error || "已取消。") : failure(`拆书失败：${error || "未知错误"}`),
        buttonRow(title !== "" && onceMore(), toNextBook()),
      ];
    case "done":
      return drawReport();
  }
}

function onceMore(): Markup {
  const { teardown, entries } = desk.research;
  const { title } = teardown;
  const place = entries.findIndex((entry) => entry.title === title);
  return place < 0
    ? requestButton("重拆一次", { type: "teardown-manual", title })
    : actionButton("重拆一次", "tear-down", { subject: place });
}

const toNextBook = () =>
  desk.research.entries.length > 0 && actionButton("继续拆下一本", "next-book", { always: true });
const toTopic = (options: ButtonOptions = {}) =>
  desk.research.reports.length > 0 &&
  actionButton("去选题开发", "zone", { subject: "stitch", always: true, ...options });

function drawReport(): Markup[] {
  const { text, incomplete, notice, dualTimeline, inspirations } = desk.research.teardown;
  const isEditing = editedReport() !== undefined;
  return [
    drawReportActions(),
    html`${
      incomplete && warning("报告小节不齐全（可能被截断或输出跑偏）；确认内容可用后再保存，或重拆一次。")
    }${notice && warning(notice)}`,
    isEditing
      ? html`${note("手改不套 AI 格式闸；保存仍会问「同名覆盖」。")}<textarea data-field="report" rows="16" spellcheck="false" aria-label="编辑拆书报告"></textarea>`
      : drawText(text),
    html`${!isEditing && dualTimeline.length > 0 && drawTimeline(dualTimeline)}`,
    html`${!isEditing && !desk.isTopic && inspirations.length > 0 && drawIdeas(inspirations)}`,
    buttonRow(toNextBook(), toTopic()),
    html`${!desk.research.draft?.saved && note("未存入的报告留在本机工作区，重扫会清空。保存后可在素材箱「全局」分组查看、编辑。")}`,
  ];
}

function drawText(text: string): Markup {
  const { blocks, draw } = readMarkdown(text, undefined, "-*·");
  return html`<div class="r-prose r-report"${growing("report", { count: blocks.length, draw, portion: REPORT_PORTION })}></div>`;
}

function drawReportActions(): Markup {
  const { draft, teardown } = desk.research;
  const copy = requestButton("复制全文", { type: "copy" }, { always: true });
  if (editedReport() !== undefined) {
    const save = actionButton("保存修改", "save-report", { primary: true, always: true });
    return buttonRow(save, actionButton("取消编辑", "end-edit", { always: true }));
  }
  if (draft?.saved) {
    const saved = "已存入素材箱（全局）· 素材箱 → 全局 可查看、编辑";
    return html`${buttonRow(toTopic({ primary: true }), copy, toNextBook())}${note(saved)}`;
  }
  const label = teardown.incomplete ? "仍要保存（格式不完整）" : "存入素材箱（全局）";
  return buttonRow(
    actionButton(label, "save-report", { primary: true, always: true }),
    copy,
    actionButton("编辑", "edit-report", { always: true }),
    (teardown.truncated || teardown.incomplete) && onceMore(),
    requestButton("放弃", { type: "discard" }, { confirm: "再点一次放弃", always: true }),
  );
}

function drawTimeline(secrets: readonly DualTimelineRow[]): Markup {
  const place = (label: string, value: string) => html`<span>${label} <b>${value || "—"}</b></span>`;
  return html`<section class="r-part">
    <h3>读者知道的和角色知道的</h3>
    ${note("同一个秘密在三条时间轴上的位置：实际发生在第几章、读者第几章知道、角色第几章知道。这个差就是悬念或爽感的来源。")}
    ${secrets.map(
      ({ secret, actual, reader, character, effect }) => html`<div class="r-secret">
        <p>${secret}</p>
        <p class="r-places">${place("实际", actual)}${place("读者", reader)}${place("角色", character)}</p>
        ${effect && html`<p class="r-meta">效果：${effect}</p>`}
      </div>`,
    )}
    ${buttonRow(
      requestButton("存为素材", { type: "timeline-save" }, { title: "存到素材箱（全局），以后写知情边界时可以对照" }),
    )}
  </section>`;
}

function drawIdeas(ideas: readonly string[]): Markup {
  const landed = landedIdeas();
  return html`<section class="r-part">
    <h3>可借鉴灵感 · 一键落地</h3>
    ${ideas.map(
      (idea, i) => html`<div class="r-idea">
        <p>${idea}</p>
        ${
          landed.includes(i)
            ? badge("已落地 ✓", "done")
            : buttonRow(
                actionButton("存入灵感速记", "inspiration-save", { subject: i }),
                actionButton("注入头脑风暴", "inspiration-inject", { subject: i }),
              )
        }
      </div>`,
    )}
  </section>`;
}
