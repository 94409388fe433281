/** How a report is to be filled in. Its reader takes a verdict, a score or a quote in exactly this form only. */

import { FORM_RULE } from "./outline-formats.ts";

/** The lines of a report part. Every label that its reader looks for needs a text, and no other label may have one. */
export function fieldLines<Label extends string>(
  fields: Readonly<Record<Label, unknown>>,
  texts: Readonly<Record<NoInfer<Label>, string>>,
): string {
  const labels = Object.keys(fields) as Label[];
  return labels.map((label) => `- ${label}：${texts[label]}`).join("\n");
}

export function oneOf(values: readonly string[]): string {
  return `<${values.join(" / ")}>`;
}

export const TEN_POINT_SCORE = "<1~10 的整数>/10";

/** Opens the notes below a form. A report whose 判定 goes on with a reason in brackets is refused as a whole. */
export function fillingRules(exactLabels: readonly string[]): string {
  const named = exactLabels.map((label) => `「${label}」`).join("");
  return ["填写要求：", `- ${FORM_RULE}。${named}后面只写选定的值，别再加字。`].join("\n");
}

export function dimensionsRule(names: readonly string[]): string {
  return `- ${names.length} 个维度都要写，一个一节，小标题逐字照用：${names.join("、")}。`;
}

/** The quote is looked up in the text that it comes from. */
export const QUOTE_RULE =
  "- 引文从正文里逐字抄连着的一句，别改写，别拼接；两头不加引号，中间不用省略号，后面不注章号。";

/** `precision` says how exactly the author is to be told what to change. */
export function adviceRule(precision: string): string {
  return `- 建议要能照着改，${precision}。「节奏可以更好」「加强」「优化」这类空话不写。`;
}

/** What the scores mean. Left alone, a model gives everything a 7 or an 8. */
export function scoreRule(best: string, good: string, weak: string, bad = "硬伤"): string {
  return `- 分数拉开，别都打 7、8 分。9~10：${best}；7~8：${good}；5~6：${weak}；4 及以下：${bad}。`;
}
