/** The people of the book: their cards, and the picture of their relations. */
import { splitLines } from "../../../text/lines.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { DOC_LABELS } from "../doc-table.ts";
import { emptyDocument, unwrittenDocument } from "../documents/document-view.ts";
import { editorBlock } from "../editing/document-editor.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { LOADING } from "../frame/loading.ts";
import { panel, redraw } from "../panel.ts";
import { renderCharactersDoc } from "./appearance-chains.ts";
import { renderRelationsGraph, showGraph } from "./relation-graph.ts";

/**
 * The order of the checks matters. Without session or state there is nothing to draw from; the
 * editor takes the whole view, tabs included; and the graph comes before the test for an empty
 * text, because it is drawn from the state and not from the document.
 */
function renderCharactersView(): Markup | Markup[] {
  const session = panel.docs.get("characters");
  const { state } = panel;
  if (!session || !state) return LOADING;
  if (session.mode === "edit") return editorBlock("characters", DOC_LABELS.characters);
  const tabs = html`<div class="chars-tabs"><div class="seg" role="tablist">${tab("doc", "人物卡")}${tab("graph", "关系图谱")}</div></div>`;
  if (panel.charactersTab === "graph") return [tabs, renderRelationsGraph(state)];
  // A text of nothing but white space counts as empty, too.
  if (!session.current.trim()) {
    const byHand = actionButton("手动列人物", "roster-edit", {
      title: "先手写一份人物清单，再逐人生成设定卡（零 token）",
    });
    return [tabs, emptyDocument("characters", byHand)];
  }
  // The bar stands above both forms of the document. The cards are drawn only when
  // unwrittenDocument gives nothing for this text.
  return [
    tabs,
    rosterBar(state.charactersRoster.length, session.current),
    unwrittenDocument("characters", session.current) ?? renderCharactersDoc(session.current, state.appearances),
  ];
}

function tab(id: "doc" | "graph", label: string): Markup {
  const isActive = panel.charactersTab === id;
  return html`<button type="button" class="seg-item${isActive && " active"}" role="tab" aria-selected="${String(isActive)}" data-action="chars-tab" data-tab="${id}">${label}</button>`;
}

function rosterBar(listed: number, text: string): Markup {
  // The text is searched only while the roster is empty, since rosterBar shows the roster's own
  // number otherwise.
  const named = listed > 0 ? 0 : countNamedPeople(text);
  return html`<div class="roster-bar">
    <span class="roster-count">${
      listed > 0 ? `人物总览 ${listed} 人` : named > 0 ? `总览未登记 · 文档里 ${named} 个角色` : "人物总览空"
    }</span>
    <span class="roster-acts">
      ${actionButton("编辑", "edit", { primary: true, data: { kind: "characters" } })}
      ${actionButton("管理总览", "roster-edit", { title: "直接增删人物总览里的人名；保存只改清单小节，人物卡一字不动" })}
    </span>
  </div>`;
}

function countNamedPeople(text: string): number {
  // Takes the rest of a list line such as "- 姓名：林青", with a Chinese or a plain colon. Other lines
  // give undefined.
  const names = splitLines(text).map((line) => /^[-*]\s*(?:姓名|名字)\s*[：:](.*)$/.exec(line)?.[1]?.trim());
  // Drops lines without a match and names left blank, then counts equal names once: 林青, 林青 and an
  // empty one make 1.
  return new Set(names.filter(Boolean)).size;
}

/**
 * `showGraph` can serve both tabs: it looks for the picture in the content and mounts nothing when
 * the cards are shown.
 */
export const charactersView: Feature = {
  screens: { characters: { draw: renderCharactersView, shown: showGraph } },
  actions: {
    "chars-tab": ({ dataset }) => {
      // Anything but "graph" falls back to the cards, so the tab holds one of the two known
      // values.
      panel.charactersTab = dataset.tab === "graph" ? "graph" : "doc";
      redraw();
    },
  },
};
