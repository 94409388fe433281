/** Warns of a creative brief that says too little, or that copies a reference book. */

import { parsePremise } from "../../project/bible/premise.ts";
import { shapeWarning } from "./engine-comparison.ts";
import { countFilledFields, FILLED_FIELDS_MIN } from "./premise-review.ts";
import { passageSearch } from "./text-likeness.ts";

/** `sources` are the reports on the reference books, which may be long. */
export function checkPremiseText(
  text: string,
  sources: { titles?: readonly string[]; texts?: readonly string[] } = {},
): string[] {
  const warnings: string[] = [];
  const filled = countFilledFields(text);
  // The author's directives are no part of a generated brief, so ten is what there is to fill.
  if (filled < FILLED_FIELDS_MIN) warnings.push(`创作要求只填了 ${filled}/10 个文字字段，参考信息可能不足。`);
  warnings.push(...shapeWarning("", parsePremise(text).storyShape));
  for (const title of (sources.titles ?? []).map((name) => name.trim())) {
    if (title.length >= 2 && text.includes(`《${title}》`)) {
      warnings.push(`创作要求里出现了参考书名「《${title}》」，请删掉或改成自己的设定。`);
    } else if (title.length >= 3 && text.includes(title)) {
      warnings.push(`创作要求里出现了参考书名「${title}」，请确认不是照搬。`);
    }
  }
  if (sources.texts?.some(passageSearch(text))) {
    warnings.push("创作要求与参考报告有较长的相同表达，可能照搬了桥段。");
  }
  return [...new Set(warnings)];
}
