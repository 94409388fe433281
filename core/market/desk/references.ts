/** What topic development knows of the books it learns from, and of the book it works for. Read anew whenever a step needs it. */

import type { Project } from "../../../src/platform/book/project.ts";
import { loadProjectAt } from "../../../src/platform/book/project-loader.ts";
import { cutToLength } from "../../text/word-count.ts";
import { paradigmReferenceSection } from "../paradigm/paradigm-files.ts";
import type { StoryEngine } from "../story-engine.ts";
import { oneLine } from "../topic/reply-reading.ts";
import type { StitchRequest } from "./rankscan-protocol.ts";
import type { RankscanWork, ReportPoolItem } from "./rankscan-work.ts";

const TOPIC_PROVISIONAL_TITLE = "（未定名：先定方向，开书时再起名）";
const BRIEF_MAX = 180;
const BRIEF_IDEAS = 3;

/** The reports of a request, its main reference first. */
export function chosenReports({ pool }: RankscanWork, { reports, primary }: StitchRequest): ReportPoolItem[] {
  const chosen = pool.filter(({ id }) => reports.includes(id));
  const main = pool.find(({ id }) => id === primary) ?? chosen[0];
  return main ? [main, ...chosen.filter((report) => report !== main)] : [];
}

/** Titles of the books that the engines were made from; of all in the pool where that isn't known. */
export function referenceTitles({ pool, lastRequest }: RankscanWork): string[] {
  return pool.flatMap(({ id, title }) => (!lastRequest || lastRequest.reports.includes(id) ? title : []));
}

/** A line on each of these books. */
export function sourceBriefs(work: RankscanWork): string[] {
  const reports = work.lastRequest ? chosenReports(work, work.lastRequest) : [];
  return reports.map(({ title, insight }) => {
    const ideas = insight.inspirations.slice(0, BRIEF_IDEAS).join("；");
    const parts = [insight.mechanism || oneLine(insight.positioning), ideas].filter(Boolean);
    return cutToLength(`《${title}》：${parts.join("；")}`, BRIEF_MAX);
  });
}

/** The record of the desk's book; none at the topic desk. */
export async function deskBook({ ctx, root }: RankscanWork): Promise<Project | undefined> {
  return root === undefined ? undefined : loadProjectAt(ctx, root);
}

export function workingTitle(book: Project | undefined): string {
  return book?.meta.title ?? TOPIC_PROVISIONAL_TITLE;
}

/** What the book is, or what the books are from which it is developed. */
export function roundGenre(reports: readonly ReportPoolItem[], book: Project | undefined): string {
  return book ? book.premise.genre : reports.flatMap(({ entry }) => entry.genre?.trim() || []).join(" ");
}

export function selectedEngine({ panel }: RankscanWork): StoryEngine | undefined {
  const { candidates, selected } = panel.stitch;
  return candidates.find(({ index }) => index === selected);
}

/** Where none is chosen, the author is told. */
export function requireEngine(work: RankscanWork): StoryEngine | undefined {
  const engine = selectedEngine(work);
  if (!engine) work.panel.setStitchError("请先选择一个故事引擎。");
  return engine;
}

/** What people, world and pack may borrow: ideas of the reference books, and patterns that several books share. */
export async function devStepInspiration(work: RankscanWork): Promise<string> {
  const reports = work.lastRequest ? chosenReports(work, work.lastRequest) : [];
  const genre = roundGenre(reports, await deskBook(work));
  const patterns = await paradigmReferenceSection(work.ctx.adapter.fs, { genre, limit: 4, maxChars: 300 });
  return [work.panel.stitch.inspirationText, patterns].filter((text) => text.trim()).join("\n\n");
}

/** The replies of the development pack, as later steps and comparisons read it; "" where there is none. */
export function devPackText({ panel }: RankscanWork): string {
  const { bible, worldStructure } = panel.stitch;
  return [bible?.raw ?? "", worldStructure?.raw ?? ""].filter((text) => text.trim()).join("\n\n---\n\n");
}
