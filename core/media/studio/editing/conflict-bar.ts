/** Asks what to do when a text was saved that somebody else had changed meanwhile. */
import { html, type Markup } from "../../../text/markup.ts";
import { actionButton } from "../frame/controls.ts";

export function conflictBar(): Markup {
  return html`<span role="alert">这篇内容在你编辑期间被外部改动过（AI 生成或在源文件里修改）。</span><span class="spacer"></span>${[
    actionButton("用我的版本覆盖", "conflict", { primary: true, data: { choice: "overwrite" } }),
    actionButton("放弃修改，用磁盘版", "conflict", { data: { choice: "reload" } }),
    actionButton("取消", "conflict", { data: { choice: "dismiss" } }),
  ]}`;
}
