/** Which written chapters fit into one request. */
import { type ChapterFile, currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import { estimateTokens } from "../../text/token-budget.ts";

/** Room for chapters in whatever reads settings, entities or events out of them. */
export const CANON_CHAPTERS_MAX_TOKENS = 24_000;

interface ChapterWindow {
  /** In reading order. */
  kept: ChapterFile[];
  chaptersText: string;
  omitted: number;
}

/**
 * The chapters that have a text. What a replaced outline left behind is none of them: its numbers would pass for those of
 * chapters that nobody has written yet.
 */
export async function listWrittenChapters(project: Project): Promise<ChapterFile[]> {
  const known = new Set(outlineChapters(project.outline).map(({ id }) => id));
  // One that can't be read just now would pass for unwritten, and whoever reads on behind it never comes back for it.
  const chapters = currentChapters(project, await listChapters(project, { strict: true }));
  return chapters.filter(({ id, content }) => content.trim() !== "" && (id === "" || known.has(id)));
}

function chapterBlock({ index, title, content }: ChapterFile): string {
  return `## 第${index}章 ${title}\n\n${content.trim()}`;
}

/** Takes chapter after chapter from one end until the next would be too much. The first one is always taken. */
export function fitChaptersToBudget(
  chapters: readonly ChapterFile[],
  budget: number,
  mode: "oldestFirst" | "newestFirst" = "oldestFirst",
): ChapterWindow {
  const inOrder = mode === "oldestFirst" ? chapters : [...chapters].reverse();
  const kept: { chapter: ChapterFile; block: string }[] = [];
  let tokens = 0;
  for (const chapter of inOrder) {
    const block = chapterBlock(chapter);
    tokens += estimateTokens(block);
    if (kept.length > 0 && tokens > budget) break;
    kept.push({ chapter, block });
  }
  if (mode === "newestFirst") kept.reverse();
  return {
    kept: kept.map(({ chapter }) => chapter),
    chaptersText: kept.map(({ block }) => block).join("\n\n"),
    omitted: chapters.length - kept.length,
  };
}
