import { html, type Markup } from "../../text/markup.ts";
import { buttonRow, requestButton, warning } from "./controls.ts";
import { desk } from "./desk.ts";

/** Below a verdict that speaks against going on. */
export function drawRevertBlock(): Markup {
  return html`${warning("这一版还没过关时不要直接往前写：带着问题写正文，会把开篇硬伤带进全书。")}${buttonRow(
    desk.stitch.premiseText !== "" && requestButton("回退到创作要求", { type: "stitch-revert", target: "premise" }),
    requestButton("回退到结构", { type: "stitch-revert", target: "structure" }),
  )}`;
}
