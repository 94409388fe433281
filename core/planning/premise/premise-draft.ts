/** Makes a model's creative brief the document that our reader knows. */
import { PREMISE_TITLES, parsePremise, setPremiseSection } from "../../project/bible/premise.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { headingSpans } from "../../text/markdown-sections.ts";

const TITLE = "# 创作要求";

export function sanitizePremiseDraft(reply: string): string {
  let text = generatedDocument(reply, PREMISE_TITLES);
  const hasTitle = /^#\s/m.test(text);
  if (!hasTitle && headingSpans(text).some(({ heading }) => heading === "一句话简介")) text = `${TITLE}\n\n${text}`;
  const { chapterCount } = parsePremise(text);
  return chapterCount > 0 ? setPremiseSection(text, "chapterCount", String(chapterCount)).trim() : text;
}
