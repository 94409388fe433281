/** The people of the book and what they are to each other, as far as their cards say it in a form that can be drawn. */
import { splitCastName } from "../../../project/bible/person-names.ts";
import type { RelationEdge, StudioState } from "../../../studio/studio-protocol.ts";
import { compareChinese } from "../../../text/collation.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { parts } from "../../shared/growing-list.ts";
import { docHasSection, openGraphCard } from "../documents/section-jump.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, redraw } from "../panel.ts";
import { BUTTON_STEP, mountRelationsGraph, showAll, wasDragged, zoom } from "./graph-camera.ts";
import { graphPicture, placeRelations } from "./graph-picture.ts";
import type { Pill } from "./relation-layout.ts";

const UNLINKED_SHOWN = 8;

/**
 * The name of the person in focus, empty for nobody. It is kept between drawings; both the markup
 * and showGraph read it.
 */
let focus = "";

export function renderRelationsGraph(state: StudioState): Markup {
  const { relations } = state;
  const { edges, nodes } = relations;
  // Without edges there is nothing to place, and a focus left over from an earlier graph would
  // point at nobody.
  if (edges.length === 0) {
    focus = "";
    return noRelations();
  }
  const placed = placeRelations(relations);
  const focused = placed.pills.find(({ name }) => name === focus);
  // The person may have gone from the graph since the last drawing. The focus must be cleared
  // before graphPicture gets it.
  if (!focused) focus = "";
  // The hint is drawn empty: the camera writes its text when the picture is mounted, depending on
  // the zoom.
  return html`<section class="rg"${parts("relation graph", [
    html`<h2 class="section-title">人物关系图谱</h2><p class="rg-hint"></p>`,
    html`<div class="rg-tools">
      <span>${nodes.length} 人 · ${edges.length} 条关系</span><span class="spacer"></span>
      ${tool("＋", "in", "放大")}${tool("－", "out", "缩小")}${tool("全图", "fit", "显示全图")}
    </div>`,
    html`<div class="rg-view">${graphPicture(placed, focus)}</div>`,
    focused ? focusCard(focused, edges) : html``,
    html`<p class="rg-legend"><span class="rg-key one"></span>单向<span class="rg-key two"></span>双向<span class="rg-key ghost"></span>无人物卡</p>`,
    unlinkedLine(state, new Set(nodes.map(({ name }) => name))),
  ])}></section>`;
}

function noRelations(): Markup {
  return html`<section class="empty-card">
    <h2>还没有可绘制的关系</h2>
    <p>图谱只识别人物卡里可机读的关系行（自由文本不画，宁缺勿滥）。在人物卡（每人一个 <code>## 姓名</code> 小节）里按下面的格式一行写一条，保存后图谱自动更新：</p>
    <pre class="rg-sample">- 林青 → 沈舟：师父
- 林青 ↔ 苏叶：旧友（双向用 ↔）
- → 顾宁：债主（来源省略 = 本卡主人）</pre>
    <p>实体词表里的别名会自动并到主名；「甲 → 乙」与「乙 → 甲」同标签会合并成一条双向边。</p>
  </section>`;
}

const tool = (label: string, data: string, title: string) =>
  actionButton(label, "rg-zoom", { className: "rg-tool", title, spokenName: title, data: { zoom: data } });

function focusCard({ name, degree, hasCard }: Pill, edges: readonly RelationEdge[]): Markup {
  // Mapping makes a new array, so the sorting leaves the edges of the state in their order. Rows
  // go by label, and those with the same label by the other person.
  const rows = edges
    .filter(({ from, to }) => from === name || to === name)
    .map(({ from, to, label, mutual }) => {
      const isSource = from === name;
      // The arrow is seen from the person in focus: 林青 → 沈舟 reads "→ 沈舟" on the card of 林青 and "←
      // 林青" on that of 沈舟. A mutual relation looks the same from both sides.
      return { other: isSource ? to : from, arrow: mutual ? "↔" : isSource ? "→" : "←", label };
    })
    .sort((a, b) => compareChinese(a.label, b.label) || compareChinese(a.other, b.other));
  return html`<section class="rg-focus">
    <div class="rg-focus-head"><h3>${name}</h3><span>${degree} 条关系</span><span class="spacer"></span>${
      hasCard
        ? actionButton("人物卡", "rg-card", {
            className: "card-link",
            title: "打开人物卡",
            spokenName: "打开人物卡",
            data: { name },
          })
        : html`<span>没有人物卡小节</span>`
    }${actionButton("×", "rg-clear", { className: "rg-close", spokenName: "取消聚焦" })}</div>
    ${
      rows.length > 0
        ? html`<div class="rg-focus-list">${rows.map(({ other, arrow, label }) =>
            actionButton(
              html`<span class="rg-other">${other}</span><span class="rg-way">${arrow}</span><span>${label}</span>`,
              "rg-focus",
              {
                className: "rg-focus-row",
                title: `${other}：${label}`,
                data: { name: other },
              },
            ),
          )}</div>`
        : html`<p>这个人还没有可机读的关系行。</p>`
    }
  </section>`;
}

/** People of the roster whom no relation mentions under any of their names. */
function unlinkedLine({ charactersRoster, entityIndex, docs }: StudioState, drawn: ReadonlySet<string>): Markup {
  // From a name in the index to the title it belongs to, since the graph's people are compared by
  // title here.
  const titles = new Map(entityIndex.map(({ name, title }) => [name, title]));
  const names = new Set<string>();
  for (const { name } of charactersRoster) {
    const { base } = splitCastName(name);
    // Tries the roster's name as a whole, then its base, and takes the base itself if the index
    // knows neither.
    const person = titles.get(name.trim()) ?? titles.get(base) ?? base;
    // Collects the base, not the title, because that is what the line shows. The set counts roster
    // entries with the same base once.
    if (person && !drawn.has(person)) names.add(base);
  }
  if (names.size === 0) return html``;
  // Only the first few are named; the line still gives the full number and ends with "…" if some
  // are left out.
  const shown = [...names].slice(0, UNLINKED_SHOWN).map((name, at) => {
    // A name without a section of its own stays plain text, as there is nothing to jump to.
    const card = docHasSection(docs.characters, name);
    const drawnName = card
      ? actionButton(name, "rg-card", { className: "inline-jump", title: `打开「${name}」的人物卡`, data: { name } })
      : html`${name}`;
    return html`${at > 0 && "、"}${drawnName}`;
  });
  return html`<p class="rg-unlinked">另有 ${names.size} 人还没有关系行：${shown}${names.size > UNLINKED_SHOWN && "…"}</p>`;
}

function focusOn(name: string): void {
  focus = name;
  redraw();
  // Looked up after the redraw, since elements found before it may have been replaced. Comparing
  // the dataset spares the name from being escaped in a selector. The keyboard focus moves along
  // without scrolling the page.
  const nodes = document.querySelectorAll<SVGGElement>(".rg-node");
  [...nodes].find(({ dataset }) => dataset.name === name)?.focus({ preventScroll: true });
}

export function showGraph(content: HTMLElement): void {
  const svg = content.querySelector<SVGSVGElement>(".rg-svg");
  // One class on the whole picture is enough for dimming, so the people and curves outside the
  // focus need no change of their own.
  svg?.classList.toggle("has-focus", focus !== "");
  if (svg) mountRelationsGraph(svg);
}

export const relationsView: Feature = {
  actions: {
    "rg-node": ({ dataset: { name = "" } }) => {
      // A click can follow a drag or a pinch; it must not change the focus.
      if (wasDragged()) return;
      const person = panel.state?.relations.nodes.find((node) => node.name === name);
      // The first tap focuses, the second on the same person opens the card. Without a card the
      // second tap does nothing.
      if (name !== focus) focusOn(name);
      else if (person?.hasCard) openGraphCard(name);
    },
    "rg-focus": ({ dataset: { name = "" } }) => focusOn(name),
    "rg-clear": (control) => {
      // The empty part of the picture ends the focus, too, but not when it was only moved.
      if (!focus || (control.matches(".rg-svg") && wasDragged())) return;
      focus = "";
      redraw();
    },
    "rg-card": ({ dataset: { name = "" } }) => openGraphCard(name),
    "rg-zoom": ({ dataset }) => {
      // The buttons give no place, so the zoom keeps to the middle of the view.
      if (dataset.zoom === "fit") showAll();
      else zoom(dataset.zoom === "in" ? BUTTON_STEP : 1 / BUTTON_STEP);
    },
  },
};
