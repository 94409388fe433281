/** Chooses the reports that story engines are made from, and how thoroughly the book is developed. */

import type { PoolReportRow } from "../../market/desk/research-protocol.ts";
import { html, type Markup } from "../../text/markup.ts";
import { actionButton, badge, buttonRow, field, note, requestButton } from "./controls.ts";
import { busy, desk, picks } from "./desk.ts";
import { newEnginesQuestion } from "./zones.ts";

const importButton = () =>
  requestButton(
    "从素材箱导入已存拆书报告",
    { type: "stitch-import" },
    {
      title: "把素材箱里已存的拆书报告带进这里，不用重拆",
    },
  );

export function drawReportPicker(): Markup {
  const { reports } = desk.research;
  if (reports.length === 0) {
    const hint =
      "先拆至少一本书：报告会自动进入这里，未存入素材箱也能用于选题开发。之前拆过并已存进素材箱的书，可以直接导回来。";
    return html`<section class="r-part">${note(hint)}${buttonRow(importButton())}</section>`;
  }
  const unsaved = reports.filter(({ saved }) => !saved).length;
  const { primary } = picks();
  const generate =
    desk.stitch.candidates.length === 0
      ? actionButton("生成 3 个故事引擎", "generate", { primary: true, disabled: !primary })
      : actionButton("按当前参考换一批", "reroll", {
          title: "按当前主参考/辅参考重新生成；改完辅参考直接点这里",
          confirm: newEnginesQuestion(desk),
        });
  return html`<section class="r-part">
    <p class="r-meta">已拆 ${reports.length} 本${unsaved > 0 && `（${unsaved} 份未存入）`}：选 1 份主参考，最多再勾 2 份辅参考。</p>
    ${reports.map(drawReport)}
    <label class="r-label">作者补充约束${field("constraints", "作者补充约束", "可选，≤200 字，如：女频、规则怪谈、不要系统", 200)}</label>
    ${buttonRow(generate, importButton())}
  </section>`;
}

function drawReport({ id, title, saved }: PoolReportRow): Markup {
  const { primary, secondaries } = picks();
  const [isPrimary, isSecondary] = [id === primary, secondaries.includes(id)];
  const rest = busy();
  const isFull = secondaries.length >= 2 && !isSecondary;
  return html`<div class="r-pick${isPrimary && " chosen"}">
    <span class="r-picktitle">《${title}》${saved && badge("已存入", "done")}</span>
    <label><input type="radio" name="primary" data-choice="primary" value="${id}"${isPrimary && html` checked`}${rest && html` disabled`}>主参考</label>
    <label><input type="checkbox" data-choice="secondary" value="${id}"${isSecondary && html` checked`}${(rest || isPrimary || isFull) && html` disabled`}>辅参考</label>
    ${!saved && requestButton("查看 / 存入", { type: "report-open", id })}
  </div>`;
}

export function drawModeSwitch(): Markup {
  const { mode } = desk;
  const choice = (value: string, label: string) =>
    html`<button type="button" class="seg-item${value === mode && " active"}" data-action="mode" data-subject="${value}" aria-pressed="${String(value === mode)}">${label}</button>`;
  return html`<section class="r-part r-mode">
    <span>模式</span>
    <span class="seg" role="group" aria-label="选题开发模式">${choice("quality", "质量优先")}${choice("standard", "标准")}</span>
    ${note(
      mode === "quality"
        ? "开发包 + 绿灯 + 质量校验，约 10~12 次策划调用（默认）。"
        : "只生成引擎与创作要求，约 3 次策划调用；不写开发包、不跑绿灯/试写。",
    )}
  </section>`;
}
