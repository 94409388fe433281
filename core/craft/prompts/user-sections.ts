/**
 * Sections that many requests share. Each gives the lines to append to a request, its empty line first, and none for a
 * blank text: a section without content leaves no trace.
 */

import { DEFAULT_PLANNED_TOTAL, isPremiseFieldFilled, type Premise } from "../../project/bible/premise.ts";

/** What the author asks for in this one request. */
export function inspirationSection(text = ""): string[] {
  return section(
    "作者本次灵感 / 特别要求（仅本次生成参考，不要在输出中复述本小节）",
    text,
    "优先落实这段灵感；上面的格式、设定、结构照样守住。跟既有设定冲突的地方以设定为准，把灵感顺着设定化进去。",
  );
}

/** The author's note on one volume. */
export function volumeInspirationSection(text = ""): string[] {
  return section(
    "本卷灵感（作者为这一卷写的手记，不要在输出中复述本小节）",
    text,
    "本卷的章节安排先落实这份手记：它比全书要求更具体，冲突时以它为准。故事主线和全书卷规划照样守住，因果和人物逻辑不能断。",
  );
}

/** Part of the plan that topic development made; `instruction` says what this request takes from it. */
export function developmentPackSection(title: string, text: string | undefined, instruction: string): string[] {
  const heading = `${title}（质量模式开发包，仅本次生成参考，不要在输出中复述本小节标题）`;
  // The pack's own heading says the same.
  return section(heading, text?.trim().replace(/^#{2,3}\s[^\n]*(?:\n|$)/, ""), instruction);
}

/** Notes from the market or other books. They bring their own headings. */
export function plotIntelSection(text = ""): string[] {
  const instruction =
    "参考资料只借结构和节奏；桥段、人名、专有名词一概不用。跟本书既有设定、人物冲突的地方，以本书为准。";
  return text.trim() ? ["", text.trim(), "", instruction] : [];
}

/** A text under its heading, and what the request wants done with it. */
export function section(heading: string, text = "", instruction = ""): string[] {
  if (!text.trim()) return [];
  return ["", `## ${heading}`, text.trim(), ...(instruction ? ["", instruction] : [])];
}

/** Says in one line each what the book is; `withChapterCount` for requests that plan its length. */
export function premiseFieldLines(premise: Premise, withChapterCount = false): string[] {
  const { summary, audience } = premise;
  const lines = [`一句话简介：${isPremiseFieldFilled(summary) ? summary.trim() : "（未提供，请自行发挥）"}`];
  if (isPremiseFieldFilled(audience)) lines.push(`目标读者：${audience.trim()}`);
  if (withChapterCount) lines.push(plannedChaptersLine(premise));
  return lines;
}

function plannedChaptersLine({ chapterCount, chapterCountRaw }: Premise): string {
  const count = `${chapterCount || DEFAULT_PLANNED_TOTAL} 章`;
  if (chapterCount > 0) return `计划章数：全书约 ${count}`;
  const reason = chapterCountRaw ? `已填写但无法识别为正整数，按默认 ${count}执行` : `未填写，按默认 ${count}`;
  return `计划章数：全书约 ${count}（${reason}）`;
}
