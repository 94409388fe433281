/** The curves between people, and which of their labels find room without lying on a name or on each other. */
import type { RelationEdge } from "../../../studio/studio-protocol.ts";
import { estimateTextWidth, type Pill, type Point } from "./relation-layout.ts";

/** How far apart the curves of one pair bend. */
const SPREAD = 32;
/**
 * Height of the box that a label reserves, a little more than its font size.
 */
const LABEL_HEIGHT = 14;
const LABEL_FONT_SIZE = 11;
/**
 * In characters, the "…" included.
 */
const LABEL_MAX = 12;
/** Candidate places beside the curve's middle, the nearest first. */
const OFFSETS = [9, 18, -9, -18, 0];

export interface DrawnRelation {
  edge: RelationEdge;
  from: Point;
  /**
   * The control point of the curve. The curve itself gets only half as far from the straight line.
   */
  bend: Point;
  to: Point;
  label: string;
  /** Nothing where it would cover something. */
  labelAt: Point | undefined;
}

/**
 * The result follows the order of the edges, but an edge whose person has no pill is left out.
 * With a focus, only the labels are restricted, not the curves.
 */
export function drawRelations(pills: readonly Pill[], edges: readonly RelationEdge[], focus = ""): DrawnRelation[] {
  const people = new Map(pills.map((pill) => [pill.name, pill]));
  const byPair = new Map<string, RelationEdge[]>();
  // The same key for both directions of a pair. As JSON, two names can't run together into the key
  // of another pair.
  const pairOf = ({ from, to }: RelationEdge) => JSON.stringify([from, to].sort());
  for (const edge of edges) byPair.set(pairOf(edge), [...(byPair.get(pairOf(edge)) ?? []), edge]);
  const curves = edges.flatMap((edge) => {
    const [from, to] = [people.get(edge.from), people.get(edge.to)];
    const pair = byPair.get(pairOf(edge)) ?? [edge];
    if (!from || !to) return [];
    // The place in the fan, balanced around zero: one relation gets 0, two get -0.5 and 0.5, three
    // get -1, 0 and 1.
    return [curve(edge, from, to, pair.indexOf(edge) - (pair.length - 1) / 2, edge.from > edge.to)];
  });
  // Writes `labelAt` into the drawn objects, so it has to run before they are handed out.
  placeLabels(curves, pills, people, focus);
  return curves.map(({ drawn }) => drawn);
}

interface Curve {
  drawn: DrawnRelation;
  normal: Point;
  side: number;
}

/**
 * Of one pair, relations in opposite directions have opposite normals: without turning one of them around, their curves
 * would lie on each other.
 */
function curve(edge: RelationEdge, a: Pill, b: Pill, fan: number, isTurned: boolean): Curve {
  const [from, to] = [rimPoint(a, b), rimPoint(b, a)];
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  // Never zero, so two people at the same place don't lead to a division by zero.
  const length = Math.max(0.01, Math.hypot(dx, dy));
  const normal = { x: -dy / length, y: dx / length };
  // For 甲 → 乙 and 乙 → 甲 the fan is -0.5 and 0.5. The first is turned, so both spread by 0.5 along
  // opposite normals and bend 16 to either side.
  const spread = isTurned ? -fan : fan;
  const bend = {
    x: (from.x + to.x) / 2 + normal.x * spread * SPREAD,
    y: (from.y + to.y) / 2 + normal.y * spread * SPREAD,
  };
  const { label } = edge;
  // A label of 13 characters keeps 11 and gets "…", which makes 12.
  const short = label.length > LABEL_MAX ? `${label.slice(0, LABEL_MAX - 1)}…` : label;
  // A straight curve has no side of its own and takes 1, otherwise its label offsets would all be
  // zero.
  return { drawn: { edge, from, bend, to, label: short, labelAt: undefined }, normal, side: Math.sign(spread) || 1 };
}

/** Where the line to the other person leaves this one's pill. */
function rimPoint(pill: Pill, other: Point): Point {
  const [dx, dy] = [other.x - pill.x, other.y - pill.y];
  const [halfWidth, halfHeight] = [pill.width / 2 + 3, pill.height / 2 + 3];
  // Measures the way in half sizes of the pill, which gives a point on an ellipse 3 wider than the
  // pill on each side. For a pill 60 wide and a person 330 to the right, 330 / 33 = 10, so the
  // line starts 33 from the middle.
  const length = Math.max(0.01, Math.hypot(dx / halfWidth, dy / halfHeight));
  return { x: pill.x + dx / length, y: pill.y + dy / length };
}

interface Rectangle {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

const around = ({ x, y }: Point, width: number, height: number): Rectangle => ({
  left: x - width / 2,
  right: x + width / 2,
  top: y - height / 2,
  bottom: y + height / 2,
});

/**
 * Boxes that merely touch don't overlap.
 */
const overlap = (a: Rectangle, b: Rectangle) =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom;

function placeLabels(
  curves: readonly Curve[],
  pills: readonly Pill[],
  people: ReadonlyMap<string, Pill>,
  focus: string,
) {
  // The people take their room first, with a margin of 3 around each; labels have to fit in
  // between.
  const taken = pills.map((pill) => around(pill, pill.width + 6, pill.height + 6));
  const touches = ({ drawn: { edge } }: Curve) => edge.from === focus || edge.to === focus;
  const weight = ({ drawn: { edge } }: Curve) =>
    (people.get(edge.from)?.degree ?? 0) + (people.get(edge.to)?.degree ?? 0);
  // Whoever comes first gets the better place, so relations of well-connected people lead. The
  // filter gives a new array, and the order of the curves stays.
  const wanted = curves.filter((one) => !focus || touches(one)).sort((a, b) => weight(b) - weight(a));
  for (const { drawn, normal, side } of wanted) {
    const { from, bend, to, label } = drawn;
    // The point halfway along the quadratic curve, (from + 2 * bend + to) / 4. With a bend 32 off
    // the straight line it lies 16 off.
    const middle = { x: (from.x + to.x) / 4 + bend.x / 2, y: (from.y + to.y) / 4 + bend.y / 2 };
    const width = estimateTextWidth(label, LABEL_FONT_SIZE) + 6;
    for (const offset of OFFSETS) {
      // Positive offsets point to the outer side of the bend, away from the other curves of the
      // pair.
      const place = { x: middle.x + normal.x * offset * side, y: middle.y + normal.y * offset * side };
      const box = around(place, width, LABEL_HEIGHT);
      if (taken.some((other) => overlap(box, other))) continue;
      // Later labels must avoid this one, too. If all offsets fail, `labelAt` stays undefined and
      // the relation is drawn without its words.
      taken.push(box);
      drawn.labelAt = place;
      break;
    }
  }
}
