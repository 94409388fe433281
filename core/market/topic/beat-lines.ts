/** The plan of a new book's first chapters, a line each: "第 3 章：目标：…；冲突：…；转折：…；章末钩子：…". */

import type { ChapterBeat } from "../../craft/prompts/outline-prompt-sections.ts";
import { parseChapterList } from "../../project/review/chapter-mentions.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { type InlineLabels, inlineLabelPairs, joinedFields } from "./reply-reading.ts";

/** As many chapters are planned beat by beat. */
export const FIRST_BEATS = 12;

/** Two chapters may have one beat in common: 第 7~8 章 */
const CHAPTERS = "(第\\s*[0-9]+(?:\\s?章?\\s?[~～—–至到、-]\\s?第?\\s?[0-9]+)?\\s*章)";
/** A title or a remark may stand behind the number: "第 3 章《收信》（爽点）：". */
const BEAT_LINE_RE = new RegExp(`^${CHAPTERS}(?:(?!目标)[^：:；—])*(?:[：:]|—{1,2}|(?=目标))(.*)$`, "s");
const BEAT_HEADING_RE = new RegExp(`^#{2,4}\\s*${CHAPTERS}$`);
const LABELS: InlineLabels<Exclude<keyof ChapterBeat, "chapter">> = [
  ["goal", /目标/],
  ["conflict", /冲突/],
  ["turn", /转折/],
  ["hook", /钩子/],
];
const ASKED_LABELS = ["目标", "冲突", "转折", "章末钩子"];
/** "第 1 章：收信；目标：…", and the line with the title below a heading. */
const TITLE_RE = /^(?!目标)[^；;。]*[；;。]\s?(?=目标\s?[：:])/;

export function parseBeatLines(text: string): ChapterBeat[] {
  const lines = splitLines(text.replaceAll("**", "")).map((line) => line.trim());
  const beats = new Map<number, ChapterBeat>();
  const keep = (chapters: string, written: string) => {
    const fields = joinedFields(inlineLabelPairs(withColons(written).replace(TITLE_RE, ""), LABELS));
    for (const chapter of parseChapterList(chapters)) {
      if (chapter > FIRST_BEATS) continue;
      beats.set(chapter, { chapter, goal: "", conflict: "", turn: "", hook: "", ...Object.fromEntries(fields) });
    }
  };

  for (const line of lines) {
    const [, chapters = "", content = ""] = BEAT_LINE_RE.exec(listItem(line) ?? line) ?? [];
    if (content.trim()) keep(chapters, content);
  }
  if (beats.size === 0) {
    for (const [at, line] of lines.entries()) {
      const [, chapters] = BEAT_HEADING_RE.exec(line) ?? [];
      if (!chapters) continue;
      const next = lines.findIndex((other, i) => i > at && other.startsWith("#"));
      const below = lines.slice(at + 1, next < 0 ? undefined : next);
      keep(chapters, below.flatMap((other) => listItem(other) || []).join("；"));
    }
  }
  return [...beats.values()].sort((a, b) => a.chapter - b.chapter);
}

/** A model may leave out the colon behind a label: then a piece begins with it, and none has it with a colon. */
function withColons(written: string): string {
  const isColoned = (label: string) => new RegExp(`${label}\\s{0,4}[：:—（(]`).test(written);
  const bare = ASKED_LABELS.filter((label) => !isColoned(label));
  return bare.length > 0 ? written.replace(new RegExp(`(^|[；;])\\s*(${bare.join("|")})`, "g"), "$1$2：") : written;
}
