/** What the author's wishes for the outline's structure mean as operations. */
import type { StructureOp } from "../../../project/outline/structure-ops.ts";
import type { ChapterList, ListedChapter } from "../chapter-list.ts";

/**
 * The chapter goes past its neighbour and stays in its volume as long as the neighbour is in it. An operation says before
 * which chapter one lands; to pass a volume's last chapter, that one goes before this one instead.
 */
export function moveByOne({ all }: ChapterList, at: number, way: "up" | "down"): StructureOp | undefined {
  const chapter = all[at];
  if (!chapter) return undefined;
  const move = (moved: ListedChapter, before: ListedChapter): StructureOp => {
    return { kind: "move", id: moved.id, volumeIndex: before.volumeIndex, beforeId: before.id };
  };
  if (way === "up") {
    const previous = all[at - 1];
    return previous && move(chapter, previous);
  }
  const [next, afterNext] = [all[at + 1], all[at + 2]];
  if (!next) return undefined;
  const endsVolume = next.volumeIndex === chapter.volumeIndex && afterNext?.volumeIndex !== chapter.volumeIndex;
  return !afterNext || endsVolume ? move(next, chapter) : move(chapter, afterNext);
}

/** To the place before a chapter, or to a volume's end. Nothing when it stands there already. */
export function moveTo(
  { all, position }: ChapterList,
  moved: ListedChapter,
  place: { volumeIndex: number; before: ListedChapter | undefined },
): StructureOp | undefined {
  const { volumeIndex, before } = place;
  const next = all[position(moved) + 1];
  const follows = next?.volumeIndex === moved.volumeIndex ? next : undefined;
  if (before === moved || (volumeIndex === moved.volumeIndex && before === follows)) return undefined;
  return { kind: "move", id: moved.id, volumeIndex, beforeId: before ? before.id : null };
}

/** Chapters whose files the operation moves, renames or takes apart. */
export function involvedChapters(op: StructureOp, { all, position }: ChapterList): ListedChapter[] {
  if (op.kind !== "merge" && op.kind !== "move" && op.kind !== "remove" && op.kind !== "rename") return [];
  const at = position({ id: op.id });
  return at < 0 ? [] : all.slice(at, op.kind === "merge" ? at + 2 : at + 1);
}

/** Chapters typed into the outline have no id until the host gives them one, and no operation can name them. */
export function lacksId(op: StructureOp): boolean {
  return ("id" in op && !op.id) || ("beforeId" in op && op.beforeId === "");
}
