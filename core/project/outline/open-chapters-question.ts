/** What the author is asked, and told, of a list that leaves something open: what becomes of the others, or which one it means. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { titleOf } from "./chapter-identity.ts";
import type { ChapterList, ListRevision } from "./listed-chapters.ts";
import { numberedTitle } from "./outline-headings.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { openChapters } from "./revised-chapters.ts";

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
  const all = lists.flatMap(({ old }) => old.map(titleOf));
  const isOnlyOne = (title: string) => title !== "" && all.indexOf(title) === all.lastIndexOf(title);
  const titles = open
    .slice(0, SHOWN_TITLES)
    .map((chapter) => (isOnlyOne(titleOf(chapter)) ? chapter.title : numberedTitle(chapter.index, chapter.title)));
  const count = open.length > SHOWN_TITLES ? `等 ${open.length} 章` : "";
  const question = `AI 没有列出「${titles.join("」「")}」${count}。要留着，还是去掉？${toldOfTexts(open, revision)}`;
  const answer = await adapter.interaction.confirm(question, ["留着", DROP], { level: "warn", modal: true });
  return answer !== DROP;
}

/** What 去掉 does to those that have a text; "" where none has. */
function toldOfTexts(open: readonly OutlineChapter[], { written }: ListRevision): string {
  const count = open.filter(({ index }) => written.has(index)).length;
  if (count === 0) return "";
  const which = count < open.length ? `其中 ${count} 章` : count > 1 ? "这几章" : "这一章";
  return `${which}已有正文：去掉后章节离开大纲，正文文件仍留在 chapters/。`;
}

/** For volumes that stay as they are. The reply is in the file at `path`. */
export function unclearListNotice(volumes: readonly string[], path: string): string {
  return `「${volumes.join("」「")}」里有几章同名或没有标题，看不出 AI 改的是哪一章，所以没有改动；请先给这几章起不同的标题再改，AI 的回复原样保存到 ${path}。`;
}
