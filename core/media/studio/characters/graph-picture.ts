/**
 * The picture of the people and their relations. A tap changes a few of its elements and leaves hundreds alone: whoever has
 * nothing to do with the person in focus is dimmed by the picture as a whole.
 */
import type { RelationEdge, RelationsGraph } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { parts } from "../../shared/growing-list.ts";
import { type DrawnRelation, drawRelations } from "./relation-labels.ts";
import { boundsOf, layoutRelations, type Pill } from "./relation-layout.ts";

/**
 * On each side of the people, in units of the viewBox.
 */
const PADDING = 40;
const MIN_WIDTH = 320;
const MIN_HEIGHT = 300;
const CORE_DEGREE = 6;

interface PlacedRelations {
  pills: readonly Pill[];
  /** As they are while nobody is in focus. */
  curves: readonly DrawnRelation[];
}

/** Moving people apart takes a third of a second in a large cast, and the author taps one after the other. */
const placed = new WeakMap<RelationsGraph, PlacedRelations>();

/**
 * Keyed by the graph object itself: the same object gives the finished places back, a new one is
 * laid out anew. The window's shape is asked only at that first time, so turning the device leaves
 * a graph already placed as it is.
 */
export function placeRelations(relations: RelationsGraph): PlacedRelations {
  let result = placed.get(relations);
  if (!result) {
    const pills = layoutRelations(relations, window.innerWidth < window.innerHeight);
    result = { pills, curves: drawRelations(pills, relations.edges) };
    placed.set(relations, result);
  }
  return result;
}

/**
 * One decimal is enough for the picture and keeps the attributes short: 12.345 becomes 12.3.
 */
const round = (value: number) => Math.round(value * 10) / 10;

export function graphPicture({ pills, curves }: PlacedRelations, focus: string): Markup {
  const bounds = boundsOf(pills);
  // A small graph is widened to the minimum and stays centred: people 200 wide need 280 with
  // padding, get 320, and `left` lies 60 before the first of them.
  const width = Math.max(MIN_WIDTH, bounds.width + 2 * PADDING);
  const height = Math.max(MIN_HEIGHT, bounds.height + 2 * PADDING);
  const left = bounds.x - (width - bounds.width) / 2;
  const top = bounds.y - (height - bounds.height) / 2;
  // Up to 24 people the limit is 120 curves, beyond that five for each person: with 40 people a
  // picture is dense from 201 curves.
  const isDense = curves.length > Math.max(120, 5 * pills.length);
  // Leaves the focus out on purpose: mountRelationsGraph compares signatures, and a tap on a
  // person must not throw the camera back to the whole picture.
  const signature = `${pills.map(({ name }) => name).join("|")}#${curves.length}`;
  const touches = ({ from, to }: RelationEdge) => focus !== "" && (from === focus || to === focus);
  const hotEdges = curves.map(({ edge }) => edge).filter(touches);
  // Holds the person in focus, too; drawing a person tests for the focus first.
  const near = new Set(hotEdges.flatMap(({ from, to }) => [from, to]));
  // The others make room for their labels.
  const hot = new Map(drawRelations(pills, hotEdges, focus).map((relation) => [relation.edge, relation]));
  // SVG paints later elements over earlier ones, hence curves, then labels, then people. Each
  // curve gives one part and one label part, each person one, so their number and order don't
  // depend on the focus. A hot relation takes only its label from the second placing; its curve
  // stays where it was.
  return html`<svg class="rg-svg${isDense && " is-dense"}" viewBox="${[left, top, width, height].map(round).join(" ")}" data-signature="${signature}" data-action="rg-clear" role="group" aria-label="人物关系图谱">
    <defs>${["rg-arrow", "rg-arrow-hot"].map((id) => html`<marker id="${id}" viewBox="0 0 8 8" refX="7" refY="4" markerWidth="7" markerHeight="7" orient="auto-start-reverse"><path d="M0 0.8 7.4 4 0 7.2z" /></marker>`)}</defs>
    <g class="rg-scene"${parts("relations", [
      ...curves.map((relation) => drawCurve(relation, hot.has(relation.edge))),
      ...curves.map((relation) => drawLabel(hot.get(relation.edge) ?? relation, hot.has(relation.edge))),
      ...pills.map((pill) => drawPerson(pill, pill.name === focus ? " focus" : near.has(pill.name) ? " near" : "")),
    ])}></g>
  </svg>`;
}

const edgeClass = ({ mutual }: RelationEdge, isHot: boolean) =>
  `rg-edge${mutual ? " mutual" : ""}${isHot ? " hot" : ""}`;

function drawCurve({ edge, from, bend, to }: DrawnRelation, isHot: boolean): Markup {
  const marker = isHot ? "rg-arrow-hot" : "rg-arrow";
  // A quadratic curve: `bend` pulls it but doesn't lie on it.
  const path = `M${round(from.x)} ${round(from.y)}Q${round(bend.x)} ${round(bend.y)} ${round(to.x)} ${round(to.y)}`;
  // The marker's orientation is "auto-start-reverse", so the same arrowhead points outwards at
  // both ends of a mutual relation.
  return html`<g class="${edgeClass(edge, isHot)}"><title>${edge.from} ${edge.mutual ? "↔" : "→"} ${edge.to}：${edge.label}</title><path d="${path}" marker-end="url(#${marker})"${edge.mutual && html` marker-start="url(#${marker})"`} /></g>`;
}

/** Above all curves: none may run through a word. */
function drawLabel({ edge, label, labelAt }: DrawnRelation, isHot: boolean): Markup {
  // An empty piece instead of none keeps the place of this relation among the parts.
  if (!labelAt) return html``;
  return html`<g class="${edgeClass(edge, isHot)}"><text x="${round(labelAt.x)}" y="${round(labelAt.y)}" dy="0.35em">${label}</text></g>`;
}

function drawPerson(pill: Pill, state: "" | " focus" | " near"): Markup {
  const { name, hasCard, degree, x, y, width, height, fontSize, isBold } = pill;
  // Tells what the next tap does, as the "rg-node" action decides it: focus first, then the card
  // if there is one.
  const title = state !== " focus" ? "点一下看他的关系" : hasCard ? "再点一次打开人物卡" : "还没有人物卡小节";
  // x and y are the middle of the pill, while a rect starts at its upper left corner. A radius of
  // half the height makes the ends round.
  return html`<g class="rg-node ${hasCard ? "linked" : "ghost"}${degree >= CORE_DEGREE && " core"}${state}" role="button" tabindex="0" data-action="rg-node" data-name="${name}" aria-label="${name}，${degree} 条关系${!hasCard && "，没有人物卡小节"}"><title>${title}</title><rect x="${round(x - width / 2)}" y="${round(y - height / 2)}" width="${width}" height="${height}" rx="${height / 2}" /><text x="${round(x)}" y="${round(y)}" font-size="${fontSize}"${isBold && html` font-weight="600"`}>${name}</text></g>`;
}
