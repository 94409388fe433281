/** "synopsis.md", the story line between the premise and the outline. Outline planning takes its material only here. */

import { splitLines } from "../../text/lines.ts";
import { dropPlaceholderLines, headingSpans, sectionTitles } from "../../text/markdown-sections.ts";

export interface Synopsis {
  logline: string;
  mainline: string;
  arc: string;
  antagonist: string;
  ending: string;
  turningPoints: string;
}

/** Section heading → field, in the order of the document. */
export const SYNOPSIS_SECTION_KEYS: ReadonlyMap<string, keyof Synopsis> = new Map<string, keyof Synopsis>([
  ["一句话故事", "logline"],
  ["主线梗概", "mainline"],
  ["主角目标与人物弧光", "arc"],
  ["反派与阻力线", "antagonist"],
  ["结局", "ending"],
  ["关键转折与伏笔", "turningPoints"],
]);

export const SYNOPSIS_SECTIONS: readonly string[] = [...SYNOPSIS_SECTION_KEYS.keys()];

export const SYNOPSIS_PLACEHOLDERS: Readonly<Synopsis> = {
  logline: "（用一句话讲清主角是谁、想要什么、成败的代价是什么）",
  mainline: "（按起承转合写 800~1500 字：开局处境、核心冲突升级、中点转折、高潮与收束）",
  arc: "（主角开场时的信念或缺陷，经历什么之后发生怎样的转变）",
  antagonist: "（反派是谁、想要什么、如何持续阻拦主角；没有具体反派时写阻力来源）",
  ending: "（结局落点：主角的最终选择与代价，主要伏笔如何兑现）",
  turningPoints: "（列出 5~10 个关键转折与伏笔，供大纲排布章节时取用）",
};

const STORYLINE_GUIDE =
  "> 本文件是创作要求与大纲之间的故事脊柱：世界观与人物就绪后再生成（小说：生成故事主线），大纲的卷规划与章节排布只从这里取材。";

export function storylineTemplate(): string {
  const lines = ["# 故事主线", "", STORYLINE_GUIDE, ""];
  for (const [heading, field] of SYNOPSIS_SECTION_KEYS) {
    lines.push(`## ${heading}`, "", SYNOPSIS_PLACEHOLDERS[field], "");
  }
  return lines.join("\n");
}

/** What a new book's story line asks the author to write. Sent along, it would read as an order to the model. */
const FORM_LINES: ReadonlySet<string> = new Set(
  splitLines(storylineTemplate()).filter((line) => line !== "" && !line.startsWith("#")),
);

/** What a model is told: the story line without that form. "" while only its headings would be left. */
export function writtenStoryline(text: string): string {
  const isForm = (line = "") => FORM_LINES.has(line.trim());
  const lines = splitLines(text).filter((line, i, all) => !isForm(line) && (line !== "" || !isForm(all[i - 1])));
  return lines.every((line) => /^\s*(?:#|$)/.test(line)) ? "" : lines.join("\n").trim();
}

/** Nobody has written a line into it, not even above its sections. */
export function isStorylineForm(text: string): boolean {
  const form = new Set(splitLines(storylineTemplate()));
  return splitLines(text).every((line) => form.has(line.trimEnd()));
}

/** A section that is missing or still holds only its placeholder reads as ""; of two with one heading the later counts. */
export function parseSynopsis(text: string): Synopsis {
  const synopsis: Synopsis = { logline: "", mainline: "", arc: "", antagonist: "", ending: "", turningPoints: "" };
  for (const { heading, headingEnd, end } of headingSpans(text)) {
    const field = SYNOPSIS_SECTION_KEYS.get(heading);
    if (!field) continue;
    synopsis[field] = dropPlaceholderLines(splitLines(text.slice(headingEnd, end)), SYNOPSIS_PLACEHOLDERS[field]);
  }
  return synopsis;
}

/** The test that the book has a story line at all. */
export function hasSynopsisMainline(synopsis: Synopsis): boolean {
  const mainline = synopsis.mainline.trim();
  return mainline !== "" && mainline !== SYNOPSIS_PLACEHOLDERS.mainline;
}

/** The outline is made of the story line: a new text must keep its parts. What an imported one never had isn't lost. */
export function losesSynopsisSection(current: string, next: string): boolean {
  const kept = new Set(sectionTitles(next));
  const isLost = (title: string) => SYNOPSIS_SECTIONS.includes(title) && !kept.has(title);
  return (sectionTitles(current) ?? []).some(isLost) || !hasSynopsisMainline(parseSynopsis(next));
}
