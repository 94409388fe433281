/** What stays in view: where the author stands, what is going on, and the step that comes next. */

import { html, type Markup } from "../../text/markup.ts";
import { actionButton, requestButton } from "./controls.ts";
import { busy, desk, shownZone, stage } from "./desk.ts";
import { startBookButton } from "./premise-stage.ts";
import {
  hasFlow,
  hasTopicWork,
  isDeveloping,
  isScanning,
  isTearingDown,
  newEnginesQuestion,
  type Zone,
} from "./zones.ts";

export function drawHeader(): Markup {
  const { label = "扫榜拆书", providerName = "", deepseekSearch } = desk.info ?? {};
  // The flag has three states: undefined says nothing about searching, while true and false each
  // name a way of doing it.
  const search = deepseekSearch === undefined ? "" : ` 联网 · ${deepseekSearch ? "独立搜索" : "行内检索"}`;
  return html`<div class="r-names"><h1>${label}</h1><p>经 ${providerName}${search}</p></div>
    <button type="button" class="secondary r-library" data-request="${JSON.stringify({ type: "paradigm-open" })}" title="范式库（拆书沉淀的机制与结构）">范式库</button>
    ${closeButton()}`;
}

/**
 * Neither this nor the library button looks at `busy()`, so both can be pressed while the host is
 * at work.
 */
export function closeButton(): Markup {
  return html`<button type="button" class="secondary r-close" data-request="${JSON.stringify({ type: "close" })}" aria-label="关闭面板" title="关闭（Esc）">✕</button>`;
}

// The three zones

interface Tab {
  label: string;
  meta: string;
  /**
   * The two marks are independent: a zone that already holds something can be lit while new work
   * is running in it.
   */
  isLit: boolean;
  isAtWork: boolean;
}

function tabOf(zone: Zone): Tab {
  const { entries, scan, teardown, draft, reports } = desk.research;
  switch (zone) {
    case "scan": {
      const state = { idle: "未开始", error: "失败" }[scan.state as string] ?? "进行中";
      // Entries come before the state. With 30 of them the tab reads "30 本", even while another
      // scan is running or after one has failed.
      const meta = entries.length > 0 ? `${entries.length} 本` : state;
      return { label: "榜单", meta, isLit: entries.length > 0, isAtWork: isScanning(desk) };
    }
    case "tear": {
      const states = {
        idle: reports.length > 0 ? `${reports.length} 份` : "未开始",
        error: "失败",
        done: draft?.saved ? "已存" : "待存",
      };
      // States missing from the table, such as "searching" and "streaming", read as work in
      // progress.
      const meta = states[teardown.state as keyof typeof states] ?? "进行中";
      return { label: "拆书", meta, isLit: teardown.state === "done", isAtWork: isTearingDown(desk) };
    }
    case "stitch": {
      const steps = desk.mode === "standard" ? 3 : 4;
      const meta = hasTopicWork(desk) ? `第 ${stage()} 步 / 共 ${steps} 步` : "未开始";
      return { label: "选题", meta, isLit: desk.stitch.candidates.length > 0, isAtWork: isDeveloping(desk) };
    }
  }
}

export function drawTabs(): Markup[] {
  if (!hasFlow(desk)) return [];
  return (["scan", "tear", "stitch"] as const).map((zone) => {
    const { label, meta, isLit, isAtWork } = tabOf(zone);
    const isActive = zone === shownZone();
    return html`<button type="button" role="tab" class="r-tab${isActive && " active"}" aria-selected="${String(isActive)}" data-action="zone" data-subject="${zone}">
      <span class="r-dot${isLit && " lit"}${isAtWork && " working"}"></span><span>${label}</span><span class="r-tabmeta">${meta}</span>
    </button>`;
  });
}

// The dock

function statusText(): string {
  // The order decides what is said. Running work comes first, with topic work ahead of scanning
  // and scanning ahead of a teardown; what has been gathered is told only when none of these is
  // going on.
  const { research, stitch, isTopic } = desk;
  const { scan, teardown, entries, reports, draft } = research;
  if (stitch.busy) return "选题开发进行中…";
  if (stitch.stageRun > 0) return `阶段 ${stitch.stageRun} 执行中…`;
  if (scan.state === "searching") return "正在联网检索榜单…";
  if (scan.state === "streaming") return "正在整理榜单…";
  if (teardown.state === "searching") return `正在检索《${teardown.title}》…`;
  if (teardown.state === "streaming") return `正在拆解《${teardown.title}》…`;
  // The bits stand in order of importance and the first two are shown. An unsaved report, a first
  // premise and 3 engines give "报告待存 · 创作要求 v1", and the engines go unmentioned. The strict
  // comparison with false keeps quiet when there is no draft at all.
  const bits = [
    teardown.state === "done" && draft?.saved === false && "报告待存",
    stitch.premiseText && `创作要求 ${stitch.revision ? "v2" : "v1"}`,
    stitch.candidates.length > 0 && `引擎 ${stitch.candidates.length}`,
    entries.length > 0 && `榜单 ${entries.length} 本`,
    entries.length === 0 && reports.length > 0 && `参考报告 ${reports.length} 份`,
  ].filter(Boolean);
  return bits.slice(0, 2).join(" · ") || (isTopic ? "扫榜 → 拆书 → 选题 → 开书" : "扫榜 → 拆书 → 选题");
}

export function drawDock(): Markup[] {
  const { scan, entries, reports } = desk.research;
  // A failed scan counts as well, so the button then offers to scan again.
  const isDone = entries.length > 0 || scan.state === "done" || scan.state === "error";
  const canStart = desk.isTopic && desk.stitch.premiseText !== "";
  // The button stands out only before any work exists, when scanning is the natural first step.
  // `newEnginesQuestion` decides here whether topic work would be lost, but its own wording isn't
  // used. Otherwise the plain question is asked as soon as there is a list, a report or a
  // candidate.
  const scanButton = actionButton(isScanning(desk) ? "检索中…" : isDone ? "重新扫榜" : "扫热榜", "scan", {
    primary: !busy() && !hasFlow(desk),
    // A new list takes the place of everything that was made from the old one. There is no room to name it all.
    confirm: newEnginesQuestion(desk)
      ? "再点一次确认（选题会清空）"
      : isDone || reports.length > 0 || desk.stitch.candidates.length > 0,
  });
  const cancel = requestButton("取消", { type: "cancel" }, { always: true, title: "中断在途的检索/生成" });
  // Four parts come back in every state. One with nothing to show is empty markup and isn't left
  // out, so the others keep their places.
  return [
    html`<span class="r-status" role="status">${statusText()}</span>`,
    html`${busy() && cancel}`,
    scanButton,
    html`${canStart && startBookButton()}`,
  ];
}
