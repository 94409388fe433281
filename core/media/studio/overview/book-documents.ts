/** What the author wrote about his book before the book: the premise and a sample of his style. */
import type { PremiseField } from "../../../project/bible/premise.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { countWords } from "../../../text/word-count.ts";
import { DOC_LABELS } from "../doc-table.ts";
import { editorBlock } from "../editing/document-editor.ts";
import type { EditSession } from "../editing/edit-session.ts";
import { actionButton, commandButton } from "../frame/controls.ts";
import { panel } from "../panel.ts";
import type { PremiseValues } from "../premise/premise-fields.ts";

/** The premise beside its summary, in the order in which a reader of the premise asks. */
const MORE_FIELDS: readonly [PremiseField, string][] = [
  ["conflict", "核心冲突"],
  ["hook", "卖点"],
  ["protagonist", "主角"],
  ["tone", "基调"],
  ["audience", "目标读者"],
  ["theme", "主题"],
  ["pov", "叙事人称"],
];

const documentAction = { className: "fm-doc-act" };

export function bookDocuments(premise: PremiseValues): Markup[] {
  return [
    html`<div class="fm-sec"><h3>创作资料</h3><span class="fm-sec-line"></span></div>`,
    premiseRow(premise, panel.docs.get("premise")),
    styleRow(panel.docs.get("style")),
  ];
}

const changedOnDisk = (session: EditSession | undefined) =>
  session?.serverChanged && html`<p class="fm-doc-warn">磁盘已更新</p>`;

const openEditor = (kind: "premise" | "style") =>
  html`<section class="fm-doc is-editing"><h4 class="fm-doc-t">${DOC_LABELS[kind]}</h4><div class="fm-doc-body">${editorBlock(kind, DOC_LABELS[kind])}</div></section>`;

function premiseRow(premise: PremiseValues, session: EditSession | undefined): Markup {
  if (panel.premiseAsText && session?.mode === "edit") return openEditor("premise");
  const summary = premise.summary.trim();
  const filled = MORE_FIELDS.filter(([field]) => premise[field].trim() !== "");
  return html`<section class="fm-doc">
    <h4 class="fm-doc-t">创作要求</h4>
    <div class="fm-doc-body">
      ${changedOnDisk(session)}
      <p class="fm-doc-lead${!summary && " is-empty"}">${summary || "还没有一句话简介——先写下这本书讲什么，大纲与正文都从这里取材。"}</p>
      ${
        filled.length > 0 &&
        html`<details class="fm-doc-more"><summary>其余 ${filled.length} 项设定</summary><dl class="fm-doc-fields">${filled.map(
          ([field, label]) => html`<div class="fm-doc-field"><dt>${label}</dt><dd>${premise[field].trim()}</dd></div>`,
        )}</dl></details>`
      }
    </div>
    <div class="fm-doc-acts">
      ${actionButton("编辑", "edit", { ...documentAction, spokenName: "编辑创作要求", data: { kind: "premise" } })}
      ${actionButton("源文件", "premise-source", documentAction)}
    </div>
  </section>`;
}

function styleRow(session: EditSession | undefined): Markup {
  if (session?.mode === "edit") return openEditor("style");
  const words = countWords(session?.current ?? "");
  return html`<section class="fm-doc">
    <h4 class="fm-doc-t">文风样例</h4>
    <div class="fm-doc-body">
      ${changedOnDisk(session)}
      <p class="fm-doc-lead${words === 0 && " is-empty"}">${words > 0 ? `已设置 ${formatThousands(words)} 字样例` : "未设置 · 留空即停用"}</p>
    </div>
    <div class="fm-doc-acts">
      ${actionButton("编辑", "edit", { ...documentAction, spokenName: "编辑文风样例", data: { kind: "style" } })}
      ${commandButton("用范例", "novel.styleSample", documentAction)}
      ${actionButton("源文件", "edit", { ...documentAction, data: { kind: "style" } })}
    </div>
  </section>`;
}
