/**
 * What the latest chapter did to the ledger of people. When the author has that chapter written anew, or has deleted it, its
 * old text never happened: the people stand where they stood before it.
 */
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { readProjectFile, updateTextFile, writeProjectFile } from "../../../src/platform/book/text-files.ts";
import { META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { parseJsonRecord } from "../../text/json-record.ts";
import { type OutlineChapter, outlineChapters } from "../outline/outline-model.ts";

const FILE = joinPath(META_DIR, "last-state-change.json");

export interface LastStateChange {
  /** "" for a chapter without one. */
  id: string;
  /** 0 once the chapter is deleted. */
  index: number;
  /** The ledger's texts. */
  before: string;
  after: string;
  /** The last chapter that the ledger was kept up to, when later ones have got recaps without it. */
  notedThrough?: number | undefined;
}

export async function readLastStateChange(book: BookFolder): Promise<LastStateChange | undefined> {
  return parse(await readProjectFile(book, FILE));
}

function parse(text: string): LastStateChange | undefined {
  const { id, index, before, after, notedThrough } = parseJsonRecord(text) ?? {};
  const isSound = typeof id === "string" && typeof index === "number";
  if (!isSound || typeof before !== "string" || typeof after !== "string") return undefined;
  return { id, index, before, after, notedThrough: typeof notedThrough === "number" ? notedThrough : undefined };
}

/** The ledger at the beginning of a chapter. `text` is what it holds now: an edit by the author since then has to stay. */
export function stateTextBefore(
  last: LastStateChange | undefined,
  { outline, recap }: Pick<Project, "outline" | "recap">,
  { index }: Pick<OutlineChapter, "index">,
  text: string,
): string {
  if (!last || last.after !== text) return text;
  const changedIn = outlineChapters(outline).find(({ id }) => id && id === last.id)?.index ?? last.index;
  // The newest chapter has happened, too, when this one fills a gap far behind it; a finale drafted early has not.
  const isGap = recap.some((told) => told.index > index && told.index < changedIn);
  return isGap || (changedIn > 0 && changedIn < index) ? text : last.before;
}

/** A record that can't be written is told by its text: it fits no longer. */
export async function writeLastStateChange(book: BookFolder, change: LastStateChange): Promise<void> {
  await writeProjectFile(book, FILE, JSON.stringify(change)).catch(() => {});
}

/** After the outline moved its chapters: the number is that of the chapter which took this one in, or none. */
export async function renumberLastStateChange(
  { fs, root }: BookFolder,
  numbers: ReadonlyMap<number, number | null>,
): Promise<void> {
  await updateTextFile(fs, joinPath(root, FILE), (text) => {
    const last = parse(text);
    if (!last) return text;
    const { index, notedThrough } = last;
    const numberOf = (old: number) => (numbers.has(old) ? numbers.get(old) : old);
    const moved = {
      index: numberOf(index) ?? 0,
      notedThrough: notedThrough && (numberOf(notedThrough) ?? notedThrough),
    };
    const isMoved = moved.index !== index || moved.notedThrough !== notedThrough;
    return isMoved ? JSON.stringify({ ...last, ...moved }) : text;
  }).catch(() => {});
}
