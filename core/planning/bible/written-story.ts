/**
 * What a written book says of itself, for the requests that draw up its settings. An author who arrives with three hundred
 * chapters has no premise, no world and no cast on record: from the title alone a model would invent others.
 */
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { formatRecapLines, recapEntryTokens, toldChapters } from "../../project/ledgers/recap.ts";
import { CANON_CHAPTERS_MAX_TOKENS, fitChaptersToBudget, listWrittenChapters } from "../canon/chapter-window.ts";

const TOLD_MAX_TOKENS = 6000;
/** There is a request for each card. */
const PERSON_MAX_TOKENS = 8000;
const PERSON_TOLD_MAX_TOKENS = 1500;

/** Of the whole book, or of the chapters in which a person occurs under one of his names; "" when there are none. */
type WrittenStory = (names?: readonly string[]) => string;

export async function readWrittenStory(project: Project): Promise<WrittenStory> {
  const written = await listWrittenChapters(project);
  return (names) => {
    const chapters = names ? written.filter(({ content }) => names.some((name) => content.includes(name))) : written;
    if (chapters.length === 0) return "";
    const room = names ? PERSON_MAX_TOKENS : CANON_CHAPTERS_MAX_TOKENS - TOLD_MAX_TOKENS;
    const { kept, chaptersText } = fitChaptersToBudget(
      spreadOut(chapters, room, ({ content }) => content.length),
      room,
      "newestFirst",
    );
    const isWhole = kept.length === written.length;
    const told = isWhole ? "" : tellStory(project, written, names);
    return [
      "## 已经写成的正文",
      isWhole
        ? `这本书已经写了 ${written.length} 章，全文在下面。`
        : `这本书已经写了 ${written.length} 章，下面是其中 ${kept.length} 章的原文：第 ${kept.map(({ index }) => index).join("、")} 章。`,
      "正文写明的人、事、地方和规矩照着整理，名字一字不改，别另编一套。没附的章别猜；正文没交代的，才由你来补。",
      ...(told && ["", "### 前后各章的提要", told]),
      "",
      chaptersText,
    ].join("\n");
  };
}

/** How a person ends may stand in none of the chapters that come along. */
function tellStory(project: Project, written: readonly ChapterFile[], names?: readonly string[]): string {
  const told = toldChapters(project, new Set(written.map(({ index }) => index)));
  if (!names) return formatRecapLines(spreadOut(told, TOLD_MAX_TOKENS, recapEntryTokens));
  const his = told.filter(({ summary }) => names.some((name) => summary.includes(name)));
  return formatRecapLines(spreadOut(his, PERSON_TOLD_MAX_TOKENS, recapEntryTokens));
}

/** From the first to the last, as many as there is about room for: what a book begins with changes on the way. */
function spreadOut<Item>(items: readonly Item[], room: number, tokensOf: (item: Item) => number): Item[] {
  const average = items.reduce((sum, item) => sum + tokensOf(item), 0) / Math.max(1, items.length);
  const count = Math.min(items.length, Math.max(2, Math.floor(room / Math.max(1, average))));
  const step = (items.length - 1) / Math.max(1, count - 1);
  const places = new Set(Array.from({ length: count }, (_, at) => Math.round(at * step)));
  return items.filter((_, at) => places.has(at));
}
