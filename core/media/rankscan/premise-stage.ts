/** The third stage: the premise, as it would stand in the book. */

import { html, type Markup } from "../../text/markup.ts";
import { drawComparison } from "./comparison.ts";
import { badge, buttonRow, fold, note, prose, requestButton, warnings } from "./controls.ts";
import { desk } from "./desk.ts";
import { isPremiseInBook, paidWorkQuestion } from "./zones.ts";

export function drawPremiseStage(): Markup {
  const { premiseText, candidates, selected } = desk.stitch;
  return html`${premiseText ? drawPremise() : drawWayThere(candidates.length > 0, selected >= 0)}${drawComparison("premise")}`;
}

function drawWayThere(hasEngines: boolean, isSelected: boolean): Markup {
  if (!hasEngines) return note("先生成 3 个故事引擎，再定稿创作要求。");
  return isSelected
    ? requestButton("用这个引擎生成创作要求", { type: "stitch-premise" }, { primary: true })
    : note("先在阶段 1 选一个引擎，再展开创作要求。");
}

export function startBookButton(): Markup {
  return requestButton("就开这本书", { type: "stitch-start-book" }, { primary: true });
}

function drawPremise(): Markup {
  const { isTopic, stitch } = desk;
  const { premiseText, premiseWarnings, revision, premiseV1Text, premiseFeedback } = stitch;
  const isInBook = isPremiseInBook(desk);
  const write = revision ? "写入修订稿 v2" : "写入创作要求编辑器";
  const startNote =
    "点「就开这本书」会先问书名（默认用选中引擎的暂定名），然后建书并把这份创作要求写进 premise.md；扫榜与拆书报告仍在素材箱（全局）。";
  return html`<div class="r-entryhead"><h4>创作要求预览</h4>${
    isInBook ? badge("已在本书", "done") : badge(isTopic ? "开书时写入" : "未保存")
  }</div>
    ${buttonRow(
      isTopic ? startBookButton() : !isInBook && requestButton(write, { type: "stitch-write" }, { primary: true }),
      revision !== undefined &&
        premiseV1Text !== "" &&
        requestButton("对比 v1 / v2（只读）", { type: "stitch-diff" }, { title: "只读对比，不会写入任何文件" }),
      requestButton("重新生成", { type: "stitch-premise" }, { confirm: true }),
      requestButton("返回候选", { type: "stitch-back" }, { confirm: paidWorkQuestion(desk) }),
    )}
    ${isTopic && note(startNote)}
    ${fold("premise", "完整创作要求", html`${prose(premiseText)}${warnings(premiseWarnings)}`, { open: true })}
    ${premiseFeedback && drawFeedback(premiseFeedback)}`;
}

function drawFeedback(feedback: string): Markup {
  return html`<div class="r-feedback">
    <h4>回退反馈（下一轮修订会逐条回应）</h4>
    ${prose(feedback)}
    ${requestButton("清除反馈", { type: "stitch-clear-feedback" })}
  </div>`;
}
