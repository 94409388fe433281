/** Places people so that those who have to do with each other stand together. The same relations give the same picture. */
import type { RelationEdge, RelationsGraph } from "../../../studio/studio-protocol.ts";

export interface Point {
  x: number;
  y: number;
}

/**
 * x and y are the middle of the pill, unlike those of a Box, which are its upper left corner.
 */
export interface Pill extends Point {
  name: string;
  hasCard: boolean;
  /** How many relations touch the person. */
  degree: number;
  width: number;
  height: number;
  fontSize: number;
  isBold: boolean;
}

/**
 * `room` is added to the estimated width of the name, for both ends together.
 */
const CORE = { fontSize: 18, room: 24, height: 38, isBold: true };
const LINKED = { fontSize: 17, room: 20, height: 36, isBold: true };
const OTHER = { fontSize: 16, room: 16, height: 34, isBold: false };

/** Chinese characters are as wide as they are high, others about half. */
export function estimateTextWidth(text: string, fontSize = 13): number {
  // Spreading goes by code points, so a rare character made of two code units counts once. At size
  // 16, 林青 is 32 wide and "Li" 17.92.
  return [...text].reduce((width, sign) => width + (sign > "\u00ff" ? fontSize : 0.56 * fontSize), 0);
}

/** Between groups of people who have nothing to do with each other. */
const GROUP_GAP = 56;

/** `upright` for a page that is higher than wide: names across it would be too small to read. */
export function layoutRelations({ nodes, edges }: RelationsGraph, upright = false): Pill[] {
  const degrees = new Map<string, number>();
  // Each relation counts for both of its ends.
  for (const name of edges.flatMap(({ from, to }) => [from, to])) degrees.set(name, (degrees.get(name) ?? 0) + 1);
  const pills = nodes.map(({ name, hasCard }): Pill => {
    const degree = degrees.get(name) ?? 0;
    // From six relations on the largest pill, from three the middle one. A name of two Chinese
    // characters with two relations gets 2 * 16 + 16 = 48 by 34.
    const { fontSize, room, height, isBold } = degree >= 6 ? CORE : degree >= 3 ? LINKED : OTHER;
    const width = Math.round(estimateTextWidth(name, fontSize) + room);
    return { name, hasCard, degree, width, height, fontSize, isBold, x: 0, y: 0 };
  });
  const groups = connectedGroups(pills, edges);
  // Each group is placed around the origin by itself. Separating comes last because turning a
  // group swaps the middles but not the sizes: pills that stood clear above each other may overlap
  // side by side.
  for (const group of groups) {
    placeGroup(group, edges);
    if (upright) setUpright(group);
    separate(group);
  }
  // Needs the final size of each group. It moves the groups as wholes, so the distances within
  // them stay. The groups share their pill objects with `pills`, which keeps the order of the
  // nodes.
  setSideBySide(groups);
  return pills;
}

/** In the order in which their first members come. */
function connectedGroups(pills: readonly Pill[], edges: readonly RelationEdge[]): Pill[][] {
  // Everyone starts as the root of his own group; each relation then hangs one root below the
  // other, until connected people share one.
  const parent = new Map(pills.map(({ name }) => [name, name]));
  const rootOf = (name: string): string => {
    let root = name;
    for (let next = parent.get(root); next !== undefined && next !== root; next = parent.get(root)) root = next;
    // Shortens the way for the next search from this name.
    parent.set(name, root);
    return root;
  };
  // A relation with somebody who isn't among the nodes ties nothing together.
  for (const { from, to } of edges) if (parent.has(from) && parent.has(to)) parent.set(rootOf(to), rootOf(from));
  const groups = new Map<string, Pill[]>();
  for (const pill of pills) {
    const root = rootOf(pill.name);
    const group = groups.get(root);
    if (group) group.push(pill);
    else groups.set(root, [pill]);
  }
  return [...groups.values()];
}

/** A great many take fewer rounds: nobody sees the difference in a crowd. */
const CROWD = 48;

function placeGroup(pills: readonly Pill[], edges: readonly RelationEdge[]): void {
  const count = pills.length;
  // The starting circle grows with the cast from eight people on: 22 * 8 = 176, while seven still
  // get 170.
  const radius = Math.max(170, 22 * count);
  // Averages half the width and half the height of each pill.
  const meanSize = pills.reduce((sum, { width, height }) => sum + (width + height) / 4, 0) / count;
  // Lies between 62 and 92, so large pills push each other further away. Pills of 48 by 34 give
  // 20.5 and so about 70.
  const ideal = 62 + Math.min(30, 0.4 * meanSize);
  for (const [at, pill] of pills.entries()) {
    // Starts at the top and goes round in the order of the pills. No chance is involved, which is
    // why the same relations end in the same picture.
    const angle = (2 * Math.PI * at) / count - Math.PI / 2;
    pill.x = radius * Math.cos(angle);
    pill.y = radius * Math.sin(angle);
  }
  const places = new Map(pills.map(({ name }, at) => [name, at]));
  const links = edges.flatMap(({ from, to }) => {
    const [a, b] = [places.get(from), places.get(to)];
    return a === undefined || b === undefined ? [] : [{ a, b }];
  });
  // The furthest a person may move in one round. It shrinks by 2.5% each time, so big moves come
  // first and the picture settles: from 85 to about 0.01 after 360 rounds.
  let temperature = radius / 2;
  for (let round = count > CROWD ? 240 : 360; round > 0; round--) {
    moveOnce(pills, links, ideal, temperature);
    temperature *= 0.975;
  }
}

function setUpright(pills: readonly Pill[]): void {
  const { width, height } = boundsOf(pills);
  if (width <= height) return;
  // Only the middles change places; the pills keep their width and height.
  for (const pill of pills) [pill.x, pill.y] = [pill.y, pill.x];
}

function moveOnce(
  pills: readonly Pill[],
  links: readonly { a: number; b: number }[],
  ideal: number,
  most: number,
): void {
  // Starts with a weak pull to the origin, which keeps a group from drifting apart. All shifts are
  // gathered from the same places and applied at the end, so nobody reacts to a half-finished
  // round.
  const shifts = pills.map(({ x, y }): Point => ({ x: -0.05 * x, y: -0.05 * y }));
  // A positive force drives the two apart, a negative one draws them together, both by the same
  // amount.
  const push = (a: number, b: number, force: number, dx: number, dy: number, distance: number) => {
    const [first, second] = [shifts[a], shifts[b]];
    if (!first || !second) return;
    first.x += (dx / distance) * force;
    first.y += (dy / distance) * force;
    second.x -= (dx / distance) * force;
    second.y -= (dy / distance) * force;
  };
  for (const [i, a] of pills.entries()) {
    for (let j = i + 1; j < pills.length; j++) {
      const b = pills[j];
      if (!b) continue;
      let [dx, dy] = [a.x - b.x, a.y - b.y];
      let distance = Math.hypot(dx, dy);
      // Two people at the same place have no direction between them. A small one made from their
      // indexes parts them, and does so the same way each time.
      if (distance < 0.1) {
        [dx, dy] = [0.1 * (j - i), 0.1];
        distance = Math.hypot(dx, dy);
      }
      // Everybody repels everybody in the group, weaker with distance: with an ideal of 70 the
      // force is 70 at a distance of 70 and 35 at 140.
      push(i, j, ideal ** 2 / distance, dx, dy, distance);
    }
  }
  for (const { a, b } of links) {
    const [first, second] = [pills[a], pills[b]];
    if (!first || !second) continue;
    const [dx, dy] = [first.x - second.x, first.y - second.y];
    const distance = Math.max(0.01, Math.hypot(dx, dy));
    // The length at which a relation is at rest, longer for wide names: two pills of 48 rest at
    // 72.
    const rest = (first.width + second.width) / 4 + 48;
    // Draws together beyond the rest length and pushes apart below it. At distance 100, rest 72
    // and ideal 70 the force is -(28 * 100) / 70 = -40.
    push(a, b, (-(distance - rest) * distance) / ideal, dx, dy, distance);
  }
  for (const [at, pill] of pills.entries()) {
    const { x, y } = shifts[at] ?? { x: 0, y: 0 };
    const length = Math.max(0.01, Math.hypot(x, y));
    // Keeps the direction but caps the length at what this round allows.
    const step = Math.min(length, most);
    pill.x += (x / length) * step;
    pill.y += (y / length) * step;
  }
}

/** Names that lie on each other can't be read. */
function separate(pills: readonly Pill[]): void {
  // Parting one pair may push a pill onto a third, hence several passes. It stops at the first
  // pass without a move, and after 48 in any case.
  for (let pass = 0; pass < 48; pass++) {
    let moved = false;
    for (const [i, a] of pills.entries()) {
      for (const b of pills.slice(i + 1)) {
        const [dx, dy] = [b.x - a.x, b.y - a.y];
        // Asks for a gap of 14 beside and 12 above; a pair is in order as soon as one of the two
        // is kept.
        const overX = (a.width + b.width) / 2 + 14 - Math.abs(dx);
        const overY = (a.height + b.height) / 2 + 12 - Math.abs(dy);
        if (overX <= 0 || overY <= 0) continue;
        moved = true;
        if (Math.abs(dx) >= Math.abs(dy)) {
          // Each gives way by half. Two pills of 48 with middles 20 apart lack 42, move 21 each
          // and end 62 apart. At the same place the sign would be 0 and nothing would move, so 1
          // stands in.
          const shift = (Math.sign(dx) || 1) * (overX / 2);
          a.x -= shift;
          b.x += shift;
        } else {
          // The sign can't be 0 here: this branch needs a dy larger than dx in size.
          const shift = Math.sign(dy) * (overY / 2);
          a.y -= shift;
          b.y += shift;
        }
      }
    }
    if (!moved) return;
  }
}

export interface Box extends Point {
  width: number;
  height: number;
}

/**
 * Needs at least one box, since the minimum of nothing is Infinity. Takes boxes by their middle
 * and gives the result by its upper left corner.
 */
export function boundsOf(boxes: readonly { x: number; y: number; width: number; height: number }[]): Box {
  const left = Math.min(...boxes.map(({ x, width }) => x - width / 2));
  const right = Math.max(...boxes.map(({ x, width }) => x + width / 2));
  const top = Math.min(...boxes.map(({ y, height }) => y - height / 2));
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height / 2));
  return { x: left, y: top, width: right - left, height: bottom - top };
}

/** In rows, the largest first, about as wide as they are high together: nobody is pushed far out. */
function setSideBySide(groups: readonly Pill[][]): void {
  // A single group stays where its placing left it.
  if (groups.length < 2) return;
  const boxes = groups
    .map((pills) => ({ pills, ...boundsOf(pills) }))
    .sort((a, b) => b.width * b.height - a.width * a.height);
  // Each group counts with its gap, so the row width leaves room for the gaps.
  const area = boxes.reduce((sum, { width, height }) => sum + (width + GROUP_GAP) * (height + GROUP_GAP), 0);
  // The side of a square of that area, but no less than the widest group with its gap.
  const rowWidth = Math.max(Math.sqrt(area), ...boxes.map(({ width }) => width + GROUP_GAP));
  let [x, y, rowHeight] = [0, 0, 0];
  for (const { pills, x: left, y: top, width, height } of boxes) {
    // The first group of a row is placed without asking, so no row stays empty.
    if (x > 0 && x + width > rowWidth) {
      x = 0;
      y += rowHeight + GROUP_GAP;
      rowHeight = 0;
    }
    for (const pill of pills) {
      // Moves the group's upper left corner to the present place in the row.
      pill.x += x - left;
      pill.y += y - top;
    }
    x += width + GROUP_GAP;
    // The tallest group of the row decides where the next row begins.
    rowHeight = Math.max(rowHeight, height);
  }
}
