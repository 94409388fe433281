/** Asks the author what becomes of the chapters that a model has left out without a word. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { type ChapterList, type ListRevision, openChapters } from "./revised-chapters.ts";

const DROP = "去掉";
const SHOWN_TITLES = 3;

/** True when they stay. One question for all volumes; in one that is planned anew they make way without. */
export async function keepsOpenChapters(
  { adapter }: ProjectContext,
  lists: readonly ChapterList[],
  revision: ListRevision,
): Promise<boolean> {
  if (revision.instruction === undefined) return false;
  const open = openChapters(lists, revision);
  if (open.length === 0) return true;
  const titles = open.slice(0, SHOWN_TITLES).map(({ title, index }) => title.trim() || `第${index}章`);
  const count = open.length > SHOWN_TITLES ? `等 ${open.length} 章` : "";
  const question = `AI 没有列出「${titles.join("」「")}」${count}。要留着，还是去掉？`;
  const answer = await adapter.interaction.confirm(question, ["留着", DROP], { level: "warn", modal: true });
  return answer !== DROP;
}
