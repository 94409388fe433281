/** Makes a model's creative brief the document that our reader knows. */
import {
  isPremiseFieldFilled,
  PREMISE_SECTION_KEYS,
  PREMISE_TITLES,
  parsePlannedChapterCount,
  parsePremise,
  setPremiseSection,
} from "../../project/bible/premise.ts";
import { readChapterCount } from "../../project/outline/volume-plan.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { isLeftAsIs } from "../../text/left-as-is.ts";
import { headingSpans } from "../../text/markdown-sections.ts";

const TITLE = "# 创作要求";

/** What the reply calls unchanged comes from the `current` brief. */
export function sanitizePremiseDraft(reply: string, current = parsePremise("")): string {
  // A genre in bold is none that anybody knows. A single star may belong to a formula.
  let text = generatedDocument(reply, PREMISE_TITLES).replace(/\*\*(.+?)\*\*/g, "$1");
  const hasTitle = /^#\s/m.test(text);
  if (!hasTitle && headingSpans(text).some(({ heading }) => heading === "一句话简介")) text = `${TITLE}\n\n${text}`;
  const { chapterCount: plain, chapterCountRaw = "", ...written } = parsePremise(text);
  for (const field of PREMISE_SECTION_KEYS.values()) {
    if (isLeftAsIs(written[field])) text = setPremiseSection(text, field, current[field]);
  }
  // 约 120 章（三卷，每卷 40 章）
  const count = chapterCountRaw.replace(/[（(][^（()）]*[）)]/g, "");
  // 40章左右 is refused where the author types it, and told to him; what a model writes is put into figures.
  const chapterCount = plain || parsePlannedChapterCount(count) || readChapterCount(count);
  return chapterCount > 0 ? setPremiseSection(text, "chapterCount", String(chapterCount)).trim() : text;
}

/** Whether a draft has anything for the form: what stands below no heading of ours isn't shown there. */
export function holdsPremiseSections(draft: string): boolean {
  const { chapterCount, chapterCountRaw = "", ...written } = parsePremise(draft);
  return chapterCount > 0 || chapterCountRaw !== "" || Object.values(written).some(isPremiseFieldFilled);
}
