/** The first zone: what is read now, and the books that the author picks from it. */

import type { HotListEntry } from "../../market/hot-list/hot-list-reply.ts";
import { html, type Markup } from "../../text/markup.ts";
import { actionButton, badge, buttonRow, failure, field, fold, note, requestButton, verbatim } from "./controls.ts";
import { busy, desk } from "./desk.ts";
import { drawSnapshotHistory } from "./snapshot-history.ts";

const PLATFORMS = ["起点", "番茄", "晋江", "七猫", "飞卢", "知乎盐选"];
const CHANNELS = [
  ["", "不限"],
  ["male", "男频"],
  ["female", "女频"],
] as const;

export function drawFilter(): Markup {
  const { channel, platform, brief, manualTitle } = desk.memory;
  const isFilled = brief.trim() !== "" || manualTitle.trim() !== "";
  const options = (chosen: string, values: readonly (readonly [string, string])[]) =>
    values.map(
      ([value, label]) => html`<option value="${value}"${value === chosen && html` selected`}>${label}</option>`,
    );
  const platforms = [["", "不限"] as const, ...PLATFORMS.map((name) => [name, name] as const)];
  const rest = busy() && html` disabled`;
  return html`<section class="r-filter">
    <div class="r-filterrow">
      <label>频道<select data-choice="channel"${rest}>${options(channel, CHANNELS)}</select></label>
      <label>平台<select data-choice="platform"${rest}>${options(platform, platforms)}</select></label>
      ${field("track", "赛道", "赛道（可选）", 20)}
    </div>
    ${fold(
      "advanced",
      html`手输书名 / 一句话定位 ${isFilled ? badge("已填") : html`<span class="r-hint">可选</span>`}`,
      html`
        <label class="r-label">${desk.isTopic ? "我想写的方向（可选）" : "我这本书的一句话定位"}${field(
          "brief",
          desk.isTopic ? "我想写的方向" : "一句话定位",
          "如：女频 · 规则怪谈 · 密室解谜",
          200,
        )}</label>
        <label class="r-label">榜单漏了某本？手输书名直接拆<span class="r-inline">${field("manualTitle", "书名", "", 60)}${actionButton("直接拆", "tear-down-title")}</span></label>`,
      { open: isFilled },
    )}
  </section>`;
}

export function drawHotList(): Markup[] {
  const { scan, entries, raw, overview, snapshotSaved } = desk.research;
  // An older list stays of use below a scan that failed.
  const hasList = entries.length > 0 && (scan.state === "done" || scan.state === "error");
  const badges = {
    idle: badge("待扫"),
    searching: badge("检索中…", "streaming"),
    streaming: badge("整理中…", "streaming"),
    error: badge("失败", "error"),
    done: html`${badge(`${entries.length} 本热门书`, "done")}${scan.truncated && badge("截断", "truncated")}`,
  };
  const archive =
    hasList &&
    requestButton(
      snapshotSaved ? "快照已存档 ✓" : "存档榜单快照",
      { type: "snapshot-save" },
      {
        disabled: snapshotSaved,
        title: "把本期榜单存进素材箱（全局）",
      },
    );
  const head = html`<header class="r-head" data-anchor="scan"><h2>热门榜单</h2>${badges[scan.state]}<span class="r-space"></span>${archive}</header>`;
  return [
    head,
    drawScanState(),
    html`${hasList && overview && html`<p class="r-overview">${overview}</p>`}`,
    html`${hasList && raw && fold("scan-raw", "榜单速览原文", verbatim(raw))}`,
    ...(hasList ? drawRankList(entries) : []),
    drawSnapshotHistory(),
  ];
}

/** An older list stays in view below a scan that failed: nothing has taken its place. */
function drawScanState(): Markup {
  const { scan, entries, raw } = desk.research;
  switch (scan.state) {
    case "idle":
      return note("点底部「扫热榜」，联网搜当下热门小说并整理成清单；挑一本拆灵感。");
    case "searching":
      return html`<p class="r-note" data-progress="scan" role="status">联网检索中，按组关键词并发搜索…</p>`;
    case "streaming":
      return html`<pre class="r-stream" data-stream="scan"></pre>`;
    case "error":
      return scan.cancelled ? note(scan.error || "已取消。") : failure(`扫榜失败：${scan.error || "未知错误"}`);
    case "done":
      if (entries.length > 0) return html``;
      return html`${failure("未能解析出书目清单，原样展示；可重扫。")}${verbatim(raw)}`;
  }
}

/** Once a book is being taken apart, the list makes room for its report. */
function drawRankList(entries: readonly HotListEntry[]): Markup[] {
  const cards = entries.map(drawEntry);
  if (desk.research.teardown.state === "idle") return cards;
  const summary = html`${entries.length} 本热门书 <span class="r-hint">收起看报告 · 点开换一本</span>`;
  return [fold("ranklist", summary, html`${cards}`)];
}

function drawEntry(entry: HotListEntry, index: number): Markup {
  const { title, author, platform, genre, hook, source, unverified } = entry;
  const { draft, reports } = desk.research;
  const facts = [author && `作者：${author}`, platform && `平台：${platform}`, genre && `题材：${genre}`];
  const report = reports.find((known) => known.title === title);
  const action = () => {
    if (report?.saved) return badge("已存入 ✓", "done");
    if (draft?.index === index) return actionButton("看报告", "zone", { subject: "tear", always: true });
    // What was paid for is not offered for the same price again.
    return report
      ? requestButton("看报告", { type: "report-open", id: report.id })
      : actionButton("拆这本", "tear-down", { subject: index });
  };
  return html`<article class="r-card r-entry">
    <div class="r-entryhead"><h3>《${title}》</h3>${
      unverified && badge("资料未出现", "truncated", "检索资料里没有出现这本书，可能是模型补的，谨慎采信")
    }<span class="r-space"></span>${action()}</div>
    <p class="r-meta">${facts.filter(Boolean).join(" · ")}</p>
    ${hook && html`<p>${hook}</p>`}
    ${source && html`<p class="r-meta">来源：${source}</p>`}
  </article>`;
}

/** Before anything is there. */
export function drawEmptyState(): Markup {
  const { isTopic } = desk;
  const steps = isTopic
    ? [
        ["扫榜", "联网搜当下热门，整理 10~15 本可对标的新书"],
        ["拆书", "挑几本拆题材定位、金手指、黄金三章与可借鉴灵感"],
        ["选题", "用拆书报告生成 3 个故事引擎，展开创作要求"],
        ["开书", "定稿后点「就开这本书」：书名、创作要求、开发包一起落地"],
      ]
    : [
        ["扫榜", "联网搜当下热门，整理 10~15 本可对标的新书"],
        ["拆书", "挑一本，拆题材定位、金手指、黄金三章与可借鉴灵感"],
        ["存素材", "报告存入素材箱，之后可反复引用、对比"],
        ["选题", "用报告生成 3 个故事引擎，再展开创作要求"],
      ];
  return html`<section class="r-empty">
    <h2>${isTopic ? "先扫榜，再拆书，最后开书" : "先看榜，再拆书"}</h2>
    <p>${
      isTopic
        ? "还没有书：先把市场跑得动的方向拆出来，定好创作要求，再决定开哪本。"
        : "把「市场在火什么」变成「我这本书怎么写」。"
    }</p>
    ${fold(
      "steps",
      "这四步各做什么",
      html`<ol>${steps.map(([name, text]) => html`<li><b>${name}</b>${text}</li>`)}</ol>`,
    )}
    ${buttonRow(requestButton("从素材箱导入已存拆书报告", { type: "stitch-import" }))}
    ${note("检索按次计费：扫榜约 6 次、每拆一本约 6 次。存进素材箱的拆书报告，点上面的按钮就能带回来，不花检索调用。")}
  </section>`;
}
