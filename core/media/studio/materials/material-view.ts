/** One material, to be read or edited. */
import { html, type Markup } from "../../../text/markup.ts";
import { editorBar } from "../editing/document-editor.ts";
import { type MaterialKeyParts, materialKey } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { panel, persist, post, requestText } from "../panel.ts";
import { paper } from "../text-paper.ts";

function drawMaterial(): Markup | Markup[] {
  const { material } = panel;
  if (!material) return html`<p class="loading">请从素材箱选择一个文件。</p>`;
  if (!material.loaded) return LOADING;
  const { name, mode, found, readOnly, current } = material;
  if (mode === "edit") {
    return html`<section class="doc-editor">${editorBar("material")}<textarea class="paper doc-paper" data-editor="material" aria-label="${name}" spellcheck="false" autocomplete="off"></textarea></section>`;
  }
  if (!found) {
    return html`<section class="empty-card"><h2>文件不存在</h2><p>「${name}」可能已被外部删除或移动。</p><div class="btn-row">${actionButton("返回素材箱", "nav", { data: { view: "materials" } })}</div></section>`;
  }
  return [
    readOnly
      ? html`<p class="cs-hint">拆书报告是拆书对标的产物（只读）：重跑拆书会整份重写；想把某段借鉴进创作，请复制到灵感弹窗或素材。</p>`
      : html``,
    paper(materialKey(material), withoutComments(current)),
  ];
}

/** The program's own notes, and examples of what to fill in, are for whoever edits the text. */
function withoutComments(text: string): string {
  return text.includes("<!--") ? text.replace(/^<!--(?:(?!-->).)*-->$/gm, "") : text;
}

const about = ({ dataset: { name = "", scope } }: HTMLElement) =>
  ({ name, ...(scope === "global" && { scope }) }) as const;

const isOwn = (name: string) => (listed: MaterialKeyParts) => materialKey(listed) === materialKey({ name });

/** The shared material of which a copy for this book is being made. */
let copied: string | undefined;

/** He is told that what he changes from now on is this book's alone. Edits that aren't saved yet go along. */
function goOnInCopy(): void {
  const { material } = panel;
  if (material && materialKey(material) === materialKey({ name: copied ?? "", scope: "global" })) {
    panel.materials.delete(materialKey(material));
    material.scope = "";
    panel.materials.set(materialKey(material), material);
    persist();
    requestText();
  }
  copied = undefined;
}

export const materialView: Feature = {
  screens: { material: { draw: drawMaterial } },
  messages: {
    notice: ({ level }) => {
      if (level === "error") copied = undefined;
    },
  },
  stateCame({ materials }) {
    if (copied && materials?.some(isOwn(copied))) goOnInCopy();
  },
  actions: {
    "material-copy": ({ dataset: { name = "" } }) => {
      copied = panel.state?.materials.some(isOwn(name)) ? undefined : name;
      post({ type: "materialCopyToProject", name });
    },
    "material-promote": ({ dataset: { name = "" } }) => post({ type: "materialPromote", name }),
  },
  inputs: {
    "material-injection": (box) =>
      post({ type: "materialSetInjection", enabled: (box as HTMLInputElement).checked, ...about(box) }),
  },
};
