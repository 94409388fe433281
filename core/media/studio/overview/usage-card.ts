/** What the book's AI work has cost, and how it could cost less. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { confirmButton } from "../../shared/confirm-button.ts";
import { commandButton } from "../frame/controls.ts";
import { genRunning, post } from "../panel.ts";
import { shortTokens } from "./steps.ts";

/**
 * Taken from the protocol's state, so a change of the fields there shows up here as a type error.
 */
type Usage = StudioState["stats"]["usage"];

/** Amounts below a cent matter here: most requests cost less. */
function formatCost(cost: number): string {
  // The trip through Number drops trailing zeros: 1.5 becomes "1.50" and then "1.5", while 0.0034
  // keeps its four places. An amount below 0.00005 comes out as "0".
  return String(Number(cost.toFixed(cost < 0.01 ? 4 : 2)));
}

/** Nothing for a book that no model has worked on. */
export function usageFold({ stats: { usage }, canon }: StudioState): Markup {
  // A budget alone is enough to show the fold, so that the month's line can be read against it
  // before the first call.
  if (usage.calls === 0 && usage.budget <= 0) return html``;
  // The reset button carries no data-action; bindReset finds it by its class and has to run after
  // this markup is in the page.
  return html`<details class="fm-usage">
    <summary class="fm-usage-sum"><span class="fm-usage-t">用量与花费 · 累计 ¥${formatCost(usage.cost)} · ${formatThousands(usage.calls)} 次调用</span><span class="fm-chev" aria-hidden="true">▾</span></summary>
    <section class="usage-card">
      <div class="usage-head"><h2>用量与花费</h2><button type="button" class="usage-reset">重置</button></div>
      <p>累计估算 ¥${formatCost(usage.cost)}</p>
      <p class="usage-note">${totals(usage)}</p>
      ${monthLine(usage)}
      ${usage.labels.length > 0 && html`<details class="usage-labels"><summary>按命令分列</summary>${labelTable(usage)}</details>`}
      ${canonGuide(canon)}
      ${usage.models.length > 0 ? modelTable(usage) : html`<p class="usage-note">还没有用量记录。</p>`}
      <p class="usage-note">花费按内置估算单价计算：缓存命中已按收录折扣折算（DeepSeek/Kimi 约 0.1×），未收录折扣的端点按全价保守估算；联网检索按次计费，次数单列（端点不回报检索量，按客户端实际发起计）。</p>
    </section>
  </details>`;
}

function totals(usage: Usage): string {
  const { calls, totalTokens, promptTokens, completionTokens, cachedTokens, cacheRate, webSearchCalls } = usage;
  // Parts that don't apply are false and are filtered out before joining, so no separator is left
  // without text. The cache rate is a fraction: 0.256 reads as 26%.
  return [
    `${formatThousands(calls)} 次调用`,
    `共 ${formatThousands(totalTokens)} token（输入 ${formatThousands(promptTokens)} / 输出 ${formatThousands(completionTokens)}）`,
    cachedTokens > 0 && `缓存命中 ${formatThousands(cachedTokens)}（${Math.round(cacheRate * 100)}%）`,
    webSearchCalls > 0 && `联网检索 ${formatThousands(webSearchCalls)} 次`,
  ]
    .filter(Boolean)
    .join(" · ");
}

function monthLine({ month, budget }: Usage): Markup | false {
  // With a budget set the line stays even in a month without calls, and shows the cost as 0.
  if (month.calls === 0 && budget <= 0) return false;
  // Spending exactly the budget already counts as over. A budget of 0 or less means that none is
  // set, and can't be exceeded.
  const over = budget > 0 && month.cost >= budget;
  return html`<p class="usage-month${over && " over"}">本月 ¥${formatCost(month.cost)}（${formatThousands(month.calls)} 次调用）${
    budget > 0 && ` / 预算 ¥${formatCost(budget)}`
  }${over && "，已超预算"}</p>`;
}

const cells = (tag: "th" | "td", texts: readonly (string | Markup)[]) =>
  texts.map((text) => (tag === "th" ? html`<th scope="col">${text}</th>` : html`<td>${text}</td>`));

/**
 * Heads and cells are matched by position alone. Whoever adds a column has to add it at the same
 * place in the heads and in each row.
 */
function table(heads: readonly string[], rows: readonly (readonly (string | Markup)[])[]): Markup {
  return html`<table class="usage-table"><thead><tr>${cells("th", heads)}</tr></thead><tbody>${rows.map((row) => html`<tr>${cells("td", row)}</tr>`)}</tbody></table>`;
}

function labelTable({ labels }: Usage): Markup {
  // Labels are judged by the amount, so one that cost nothing gets a dash.
  return table(
    ["命令", "次数", "合计 token", "花费"],
    labels.map(({ label, calls, totalTokens, cost }) => [
      label,
      formatThousands(calls),
      formatThousands(totalTokens),
      cost > 0 ? `¥${formatCost(cost)}` : "—",
    ]),
  );
}

function modelTable({ models }: Usage): Markup {
  // Here the dash depends on priced, not on the amount: a priced model that cost nothing shows ¥0,
  // while an unpriced one gets a dash and a remark beside its name.
  return table(
    ["模型", "次数", "输入", "输出", "合计 token", "花费"],
    models.map(({ model, calls, promptTokens, completionTokens, totalTokens, cost, priced }) => [
      priced ? model : html`${model} <small>单价未收录</small>`,
      ...[calls, promptTokens, completionTokens, totalTokens].map(formatThousands),
      priced ? `¥${formatCost(cost)}` : "—",
    ]),
  );
}

/**
 * The order matters, as the entries become a numbered list: the first two tell what to keep
 * resident, the last how to compare before going on to batches.
 */
const STEPS: readonly [lead: string, text: string][] = [
  ["主角常驻", "设置页「设定按需注入」组把主角名填入「常驻人物名」（留空时自动取人物卡第一个条目兜底，通常即主角）。"],
  [
    "力量体系常驻",
    "「常驻世界观小节」填「力量体系」（与 world.md 的 ## 小节同名）——这类正文很少点名标题的小节不点名常驻就会漏注入。",
  ],
  ["对照再放量", "开启后先用同一本书生成/续写一章，与开启前对照确认没有设定遗忘（触发漏检=设定遗忘），再放去批量。"],
];

/**
 * Advice for those who haven't switched the trigger on. Without savings there are no figures to
 * argue with, so nothing is shown then either.
 */
function canonGuide({ triggerEnabled, savings }: StudioState["canon"]): Markup | false {
  if (triggerEnabled || !savings) return false;
  const { before, after, saved } = savings;
  // The three figures are shortened one by one, so they may seem a tenth off from each other.
  // Whether the button is disabled is settled when the markup is built, and changes with the next
  // rendering.
  return html`<details class="usage-guide">
    <summary>设定按需注入未开启：开启后常驻设定约可从 ${shortTokens(before)} 降到 ${shortTokens(after)} token/次生成（省 ${shortTokens(saved)}）</summary>
    <p class="usage-note">按本书人物/世界观/原作档案的常驻骨架测算；本章命中的卡与设定仍会注入 user，实际降幅略小。</p>
    <ol>${STEPS.map(([lead, text]) => html`<li><strong>${lead}</strong>：${text}</li>`)}</ol>
    ${commandButton("一键开启（可到设置页调整）", "novel.enableCanonTrigger", { disabled: genRunning() })}
  </details>`;
}

/**
 * Buttons that are already bound. Held weakly, so that those replaced by a new rendering can be
 * collected.
 */
const asking = new WeakSet<HTMLButtonElement>();

/** What was reset is gone, so the button asks once more. */
export function bindReset(content: HTMLElement): void {
  const button = content.querySelector<HTMLButtonElement>(".usage-reset");
  // This may be called after every rendering: a missing button is skipped, and one that survived
  // isn't bound twice. A newly created button isn't in the set and gets its own question.
  if (!button || asking.has(button)) return;
  asking.add(button);
  confirmButton(button, "确认重置？", () => post({ type: "resetUsage" }));
}
