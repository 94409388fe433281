/** The plan of a new book's first chapters, a line each: "第 3 章：目标：…；冲突：…；转折：…；章末钩子：…". */

import type { ChapterBeat } from "../../craft/prompts/outline-prompt-sections.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import {
  findLabelValue,
  inlineLabelPairs,
  type LabelledValue,
  labelledListLines,
  splitSemicolons,
} from "./reply-reading.ts";

/** As many chapters are planned beat by beat. */
export const FIRST_BEATS = 12;

/** A title or a remark may stand behind the number: "第 3 章《收信》（爽点）：". */
const BEAT_LINE_RE = /^第\s*([0-9]+)\s*章(?:(?!目标)[^：:；—])*(?:[：:]|—{1,2}|(?=目标))(.*)$/s;
const BEAT_HEADING_RE = /^#{2,4}\s*第\s*([0-9]+)\s*章$/;
/** The longer label first: it begins with none of the others, but holds one. */
const FIELD_LABELS = ["章末钩子", "目标", "冲突", "转折", "钩子"];

export function parseBeatLines(text: string): ChapterBeat[] {
  const lines = splitLines(text.replaceAll("**", "")).map((line) => line.trim());
  const beats = new Map<number, ChapterBeat>();
  const keep = (chapter: number, pairs: readonly LabelledValue[]) => {
    if (chapter < 1 || chapter > FIRST_BEATS) return;
    const field = (label: RegExp) => findLabelValue(pairs, label);
    beats.set(chapter, {
      chapter,
      goal: field(/目标/),
      conflict: field(/冲突/),
      turn: field(/转折/),
      hook: field(/钩子/),
    });
  };

  for (const line of lines) {
    const [, chapter, content = ""] = BEAT_LINE_RE.exec(listItem(line) ?? line) ?? [];
    if (content.trim()) keep(Number(chapter), beatPairs(content));
  }
  if (beats.size === 0) {
    for (const [at, line] of lines.entries()) {
      const [, chapter] = BEAT_HEADING_RE.exec(line) ?? [];
      if (!chapter) continue;
      const next = lines.findIndex((other, i) => i > at && other.startsWith("#"));
      keep(Number(chapter), labelledListLines(lines.slice(at + 1, next < 0 ? undefined : next)));
    }
  }
  return [...beats.values()].sort((a, b) => a.chapter - b.chapter);
}

/** A model may leave out the colon behind a label: then the label is what the piece begins with. */
function beatPairs(content: string): LabelledValue[] {
  const pieces = splitSemicolons(content).map((piece) => {
    const label = FIELD_LABELS.find((name) => piece.startsWith(name)) ?? "";
    const value = piece.slice(label.length).trim();
    return label && value && !/^[：:—（(]/.test(value) ? `${label}：${value}` : piece;
  });
  return inlineLabelPairs(pieces.join("；"));
}
