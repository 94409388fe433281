/*
 * Checks the geometry of the relations graph on made-up casts, without a page: first a layout is
 * computed, then its pills are measured. A tree, a chain and many separate pairs stand for the
 * different shapes of a cast, and they are tested for overlaps, proportions and wasted room. The
 * last test hands finished pills on to the drawing of the curves and measures how far these bend
 * from the straight line.
 */
import { expect, test } from "vitest";
import { drawRelations } from "./relation-labels.ts";
import { boundsOf, layoutRelations, type Pill } from "./relation-layout.ts";

const nodes = (...names: string[]) => names.map((name) => ({ name, hasCard: true }));
const edge = (from: string, to: string, label = "旧友") => ({ from, to, label, mutual: false });

/**
 * Compares the bare sizes, without the extra gap that the layout tries to keep, so pills may come
 * closer than that gap and still pass.
 */
const overlaps = (pills: readonly Pill[]) =>
  pills.some((a, at) =>
    pills
      .slice(at + 1)
      .some((b) => Math.abs(a.x - b.x) < (a.width + b.width) / 2 && Math.abs(a.y - b.y) < (a.height + b.height) / 2),
  );

test("nobody lies on anybody, and the same relations give the same picture", () => {
  const people = Array.from({ length: 30 }, (_, at) => `人物${at}`);
  // Person n + 1 is tied to person n >> 1, which makes a tree: 1 and 2 hang on 0, 3 and 4 on 1.
  // All 30 are therefore one group.
  const relations = { nodes: nodes(...people), edges: people.slice(1).map((name, at) => edge(name, `人物${at >> 1}`)) };
  const pills = layoutRelations(relations);
  expect(overlaps(pills)).toBe(false);
  expect(layoutRelations(relations)).toEqual(pills);
  // Person 0 has two relations, one less than the larger font asks for.
  expect(pills[0]).toMatchObject({ degree: 2, fontSize: 16 });
});

test("on a phone the picture stands upright, and its names stay apart", () => {
  const people = Array.from({ length: 5 }, (_, at) => `人物${at}`);
  // A chain, each person tied to the one before: a shape that stretches out far in one direction.
  const relations = { nodes: nodes(...people), edges: people.slice(1).map((name, at) => edge(people[at] ?? "", name)) };
  const [wide, upright] = [layoutRelations(relations), layoutRelations(relations, true)].map(boundsOf);
  expect(wide?.width).toBeGreaterThan(wide?.height ?? 0);
  expect(upright?.width).toBeLessThan(upright?.height ?? 0);
  expect(overlaps(layoutRelations(relations, true))).toBe(false);
});

test("people without a link to the others stay near them", () => {
  // 25 groups that have nothing to do with each other, to test how groups are set beside one
  // another.
  const pairs = Array.from({ length: 25 }, (_, at) => [`甲${at}`, `乙${at}`] as const);
  const relations = { nodes: nodes(...pairs.flat()), edges: pairs.map(([a, b]) => edge(a, b)) };
  const pills = layoutRelations(relations);
  const { width, height } = boundsOf(pills);
  const covered = pills.reduce((sum, pill) => sum + pill.width * pill.height, 0);
  expect(overlaps(pills)).toBe(false);
  // The share of the picture covered by pills; groups pushed far apart would make it sink.
  expect(covered / (width * height)).toBeGreaterThan(0.08);
});

test("several relations of one pair bend apart, whichever way they lead", () => {
  // One layout serves all cases below, since here only the places of the two people matter.
  const pills = layoutRelations({ nodes: nodes("甲", "乙"), edges: [edge("甲", "乙")] });
  const bends = (...edges: ReturnType<typeof edge>[]) => {
    const [a, b] = pills as [Pill, Pill];
    const length = Math.hypot(b.x - a.x, b.y - a.y);
    // The cross product divided by the length is the signed distance of the bend from the line
    // between the two. It is measured from `a` to `b` whichever way the edge leads, so the signs
    // can be compared.
    return drawRelations(pills, edges).map(({ bend }) =>
      Math.round(((bend.x - a.x) * -(b.y - a.y) + (bend.y - a.y) * (b.x - a.x)) / length),
    );
  };
  expect(bends(edge("甲", "乙"))).toEqual([0]);
  // Two relations stand at half a step each: 0.5 * 32 = 16.
  expect(bends(edge("甲", "乙", "师父"), edge("乙", "甲", "仇人")).map(Math.abs)).toEqual([16, 16]);
  const [one = 0, other = 0] = bends(edge("甲", "乙", "师父"), edge("乙", "甲", "仇人"));
  expect(one + other).toBe(0);
  expect(bends(edge("甲", "乙"), edge("甲", "乙"), edge("甲", "乙")).sort((a, b) => a - b)).toEqual([-32, 0, 32]);
});
