/** Holds the written first volume against the development pack that the book began with. */

import type { PayoffReview } from "../../market/payoff/payoff-reply.ts";
import type { PayoffPrecheck } from "../../market/payoff/precheck.ts";
import { html, type Markup } from "../../text/markup.ts";
import {
  type BadgeKind,
  badge,
  buttonRow,
  fold,
  note,
  requestButton,
  verbatim,
  warning,
  warnings,
} from "./controls.ts";
import { desk } from "./desk.ts";
import { isDeveloping, isPayoffShown } from "./zones.ts";

const PAYOFF_VERDICT: Readonly<Record<PayoffReview["verdict"], readonly [string, BadgeKind]>> = {
  kept: ["兑现", "done"],
  partial: ["部分兑现", "pending"],
  drift: ["承诺漂移", "error"],
  unknown: ["待定", "pending"],
};

const PAYOFF_STATUS: Readonly<Record<PayoffReview["items"][number]["status"], readonly [string, BadgeKind]>> = {
  kept: ["已兑现", "done"],
  partial: ["部分兑现", "pending"],
  missed: ["未兑现", "error"],
  unknown: ["待定", "pending"],
};

export function payoffBadge(): Markup {
  const { payoffReview: review, payoffInfo: info } = desk.stitch;
  if (!review) return badge(info?.reportSaved ? "兑现核对已存" : "开发包在盘", "done");
  const [text, kind] = PAYOFF_VERDICT[review.verdict];
  return badge(`兑现核对：${text}`, kind);
}

export function drawPayoffCard(): Markup {
  const { payoffInfo: info, payoffPrecheck: precheck, payoffReview: review, payoffSavedPath: path } = desk.stitch;
  if (!info || !isPayoffShown(desk)) return html``;
  const summary = html`<b>兑现核对 · 承诺是否落地</b> ${payoffBadge()} <span class="r-hint">1 次调用 · 预检 0 调用</span>`;
  const intro =
    "拿盘子上的开发包对第一卷已写正文：承诺兑现了多少、哪条偏了、最该先补哪三件事。只读不写正文，核对结果要不要存进素材箱由你决定。";
  const body = html`${note(intro)}
    ${note(`核对范围：${info.volumeTitle || "第一卷"} · 计划 ${info.planned} 章`)}
    ${precheck && drawPrecheck(precheck)}${review && drawReview(review)}
    ${buttonRow(
      requestButton(
        `${review ? "重新核对" : "开始核对"}（1 次调用）`,
        { type: "stitch-payoff-check" },
        { primary: true },
      ),
      review !== undefined &&
        requestButton(
          path ? "已存入素材箱" : "存入素材箱",
          { type: "stitch-payoff-save" },
          {
            disabled: path !== "" || isDeveloping(desk),
          },
        ),
    )}
    ${path && note(`已存：${path}`)}`;
  return fold("stage-payoff", summary, body, { open: review !== undefined, className: "r-stage" });
}

const figures = (...texts: readonly string[]) =>
  html`<p class="r-figures">${texts.map((text) => html`<span>${text}</span>`)}</p>`;

function drawPrecheck(precheck: PayoffPrecheck): Markup {
  const { written, planned, characterTotal, absentCharacters: absent, beatReached, beatTotal } = precheck;
  const { missingChapters: missing, canCheck, reason } = precheck;
  return html`<h4>确定性预检（0 token）</h4>
    ${figures(
      `已写 ${written}/${planned} 章`,
      `人物出场 ${characterTotal - absent.length}/${characterTotal}`,
      `节拍到位 ${beatReached}/${beatTotal}`,
    )}
    ${missing.length > 0 && warning(`还没写：第 ${missing.join("、")} 章`)}
    ${absent.length > 0 && warning(`还没出场：${absent.join("、")}`)}
    ${!canCheck && warning(reason)}${warnings(desk.stitch.payoffPrecheckWarnings)}`;
}

function drawReview(review: PayoffReview): Markup {
  const { verdict, counts, parsed, items, priorities, raw } = review;
  const lines = items.map(
    ({ no, label, status, promise, evidence, fix }) => html`<div class="r-issue">
      <p><b>${no > 0 && `${no}. `}${label}</b> ${badge(...PAYOFF_STATUS[status])}</p>
      ${promise && html`<p>承诺：${promise}</p>`}${evidence && html`<p>证据：${evidence}</p>`}${fix && html`<p>怎么补：${fix}</p>`}
    </div>`,
  );
  const urgent = html`<h4>最该补的三件事</h4><ol>${priorities.map((item) => html`<li>${item}</li>`)}</ol>`;
  return html`<h4>核对结论 ${badge(...PAYOFF_VERDICT[verdict])}</h4>
    ${figures(`兑现 ${counts.kept}`, `部分 ${counts.partial}`, `未兑现 ${counts.missed}`)}
    ${parsed ? html`${lines}${priorities.length > 0 && urgent}` : html`${note("格式没解析全，下面是模型原文：")}${verbatim(raw)}`}
    ${warnings(desk.stitch.payoffWarnings)}`;
}
