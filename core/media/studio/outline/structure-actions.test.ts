import { expect, test } from "vitest";
import type { StructureOp } from "../../../project/outline/structure-ops.ts";
import type { VolumeState } from "../../../studio/studio-protocol.ts";
import { chapterList } from "../chapter-list.ts";
import { involvedChapters, lacksId, moveByOne, moveTo } from "./structure-actions.ts";

/** Volumes as strings, a chapter a character; its id is the character. */
function outline(...volumes: string[]) {
  let index = 0;
  return chapterList(
    volumes.map((titles) => {
      const chapters = [...titles].map((title) => ({ id: title, index: ++index, title }));
      return { title: "", chapters } as unknown as VolumeState;
    }),
  );
}

/** The volumes after the operation. */
function moved(volumes: string[], op: StructureOp | undefined): string[] {
  if (op?.kind !== "move") return volumes;
  const without = volumes.map((titles) => titles.replace(op.id, ""));
  return without.map((titles, at) => {
    if (at !== op.volumeIndex) return titles;
    return op.beforeId === null ? titles + op.id : titles.replace(op.beforeId, op.id + op.beforeId);
  });
}

test.each([
  ["下 within a volume", "甲", "down", ["甲乙丙", "丁"], ["乙甲丙", "丁"]],
  ["下 past the last of its volume, it stays in it", "甲", "down", ["甲乙", "丙丁"], ["乙甲", "丙丁"]],
  ["下 from a volume's end into the next", "乙", "down", ["甲乙", "丙丁"], ["甲", "丙乙丁"]],
  ["下 past the last of the book", "甲", "down", ["甲", "乙"], ["乙甲", ""]],
  ["下 at the end of the book", "丁", "down", ["甲乙", "丙丁"], ["甲乙", "丙丁"]],
  ["上 from a volume's top into the one above", "丙", "up", ["甲乙", "丙丁"], ["甲丙乙", "丁"]],
  ["上 at the top of the book", "甲", "up", ["甲乙"], ["甲乙"]],
] as const)("%s", (_, id, way, before, after) => {
  const list = outline(...before);
  expect(moved([...before], moveByOne(list, list.position({ id }), way))).toEqual([...after]);
});

test.each([
  ["before another chapter", "甲", "丁", 1, ["乙", "丙甲丁"]],
  ["to a volume's end", "甲", undefined, 1, ["乙", "丙丁甲"]],
  ["where it stands already: before its follower", "丙", "丁", 1, undefined],
  ["where it stands already: at its volume's end", "乙", undefined, 0, undefined],
] as const)("a card is dropped %s", (_, id, before, volumeIndex, after) => {
  const list = outline("甲乙", "丙丁");
  const [chapter, place] = [list.find({ id }), before && list.find({ id: before })];
  if (!chapter) throw new Error("no chapter");
  const op = moveTo(list, chapter, { volumeIndex, before: place || undefined });
  expect(op && moved(["甲乙", "丙丁"], op)).toEqual(after);
});

test("a merge takes the next chapter's text along, and a chapter without an id can't be named", () => {
  const list = outline("甲乙", "丙");
  const names = (op: StructureOp) => involvedChapters(op, list).map(({ id }) => id);
  expect(names({ kind: "merge", id: "乙" })).toEqual(["乙", "丙"]);
  expect(names({ kind: "split", id: "乙", title: "" })).toEqual([]);
  expect(lacksId({ kind: "move", id: "甲", volumeIndex: 0, beforeId: "" })).toBe(true);
  expect(lacksId({ kind: "insert", volumeIndex: 0, beforeId: null, title: "" })).toBe(false);
});
