/** Tells the model which part of the book the ideas are for, cut so that the largest book still fits. */
import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import type { Premise } from "../../project/bible/premise.ts";
import { writtenStoryline } from "../../project/bible/storyline.ts";
import { chapterName, type Outline } from "../../project/outline/outline-model.ts";
import { headByTokens, leastDropped, tailByTokens } from "../../text/token-budget.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import { BRAINSTORM_CONTEXT_LIMITS as LIMITS } from "./brainstorm-modes.ts";

interface VolumeTitles {
  volumeTitle: string;
  chapterTitles: readonly string[];
}

interface VolumeMaterial {
  title: string;
  brief?: string;
  inspiration?: string;
  chapters: readonly { title: string; summary: string }[];
}

interface ChapterMaterial {
  index: number;
  title: string;
  summary?: string;
  prevRecap?: string;
  /** What is written of the chapter so far. */
  text?: string;
}

interface SelectionMaterial {
  chapterLabel?: string;
  before?: string;
  text: string;
  after?: string;
}

export type BrainstormScope =
  | { scope: "book"; bookOutline?: readonly VolumeTitles[] }
  | { scope: "volume"; volume: VolumeMaterial }
  | { scope: "chapter"; chapter: ChapterMaterial; volume?: VolumeMaterial }
  | { scope: "selection"; selection: SelectionMaterial };

type BrainstormContextInput = BrainstormScope & {
  bookTitle: string;
  premise: Pick<Premise, "genre" | "conflict" | "hook" | "summary">;
  synopsis: string;
};

export function bookOutlineTitles({ volumes }: Outline): VolumeTitles[] {
  return volumes.map(({ title, chapters }) => ({
    volumeTitle: title || "（无卷名）",
    chapterTitles: chapters.map(chapterName),
  }));
}

export function buildBrainstormContext(input: BrainstormContextInput): string {
  return joinBlocks(renderBook(input), ...renderScope(input));
}

function renderBook({ bookTitle, premise }: BrainstormContextInput): string {
  const { genre, conflict, hook, summary } = premise;
  return joinLines(
    `《${bookTitle.trim()}》`,
    labeled("题材", genre),
    labeled("核心冲突", conflict),
    labeled(sellingPointHeading(genre), hook),
    labeled("一句话简介", summary),
  );
}

function renderScope(input: BrainstormContextInput): string[] {
  switch (input.scope) {
    case "book":
      return [
        section("故事主线", headByTokens(writtenStoryline(input.synopsis), LIMITS.synopsis)),
        section("全书卷章", latestChapters(input.bookOutline ?? [], LIMITS.bookOutline)),
      ];
    case "volume":
      return renderVolume(input.volume);
    case "chapter":
      return [
        input.volume?.brief?.trim() ? `所属卷（${input.volume.title}）卷走向：${input.volume.brief.trim()}` : "",
        renderChapter(input.chapter),
      ];
    case "selection":
      return renderSelection(input.selection);
  }
}

function renderVolume({ brief = "", inspiration = "", chapters }: VolumeMaterial): string[] {
  const chapterTitles = chapters.map(({ title, summary }) => {
    const short = truncateWithEllipsis(summary.trim(), LIMITS.chapterSummaryChars);
    return `${title}${short && `：${short}`}`;
  });
  return [
    section("本卷卷走向", brief.trim()),
    section("本卷卷灵感（作者手记）", inspiration.trim()),
    section("本卷章节", latestChapters([{ volumeTitle: "", chapterTitles }], LIMITS.volumeChapters)),
  ];
}

function renderChapter({ index, title, summary, prevRecap = "", text = "" }: ChapterMaterial): string {
  return joinLines(
    `本章：${chapterName({ index, title })}`,
    labeled("本章梗概", summary),
    labeled("上一章提要", tailByTokens(prevRecap.trim(), LIMITS.prevRecap)),
    text.trim() && section("本章已写正文（末尾部分）", tailByTokens(text, LIMITS.chapterText)),
  );
}

function renderSelection({ chapterLabel, before = "", text, after = "" }: SelectionMaterial): string[] {
  const aside = "（仅供衔接参考，不是发散对象）";
  return [
    labeled("所在章", chapterLabel),
    before.trim() && section(`前文${aside}`, tailByTokens(before, LIMITS.selectionSurrounding)),
    section("选区原文", text.trim()),
    after.trim() && section(`后文${aside}`, headByTokens(after, LIMITS.selectionSurrounding)),
  ];
}

/** All volumes, and of their chapters the last that find room: ideas go on from there. */
function latestChapters(volumes: readonly VolumeTitles[], budget: number): string {
  const render = (dropped: number) => {
    let left = dropped;
    const lines = volumes.flatMap(({ volumeTitle, chapterTitles }) => {
      const omitted = Math.min(left, chapterTitles.length);
      left -= omitted;
      const heading = volumeTitle + (omitted > 0 ? `（前 ${omitted} 章略）` : "");
      return [heading, ...chapterTitles.slice(omitted).map((title) => `- ${title}`)];
    });
    return lines.join("\n").trim();
  };
  const total = volumes.reduce((sum, { chapterTitles }) => sum + chapterTitles.length, 0);
  return headByTokens(render(leastDropped(total, budget, render)), budget);
}

function labeled(label: string, value = ""): string {
  return value.trim() && `${label}：${value.trim()}`;
}

function section(title: string, text: string): string {
  return text && `### ${title}\n${text}`;
}

function joinLines(...lines: string[]): string {
  return lines.filter(Boolean).join("\n");
}

function joinBlocks(...blocks: string[]): string {
  return blocks.filter((block) => block.trim()).join("\n\n");
}
