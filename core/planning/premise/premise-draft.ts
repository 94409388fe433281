/** Makes a model's creative brief the document that our reader knows. */
import { parsePremise, setPremiseSection } from "../../project/bible/premise.ts";
import { withoutFenceLines } from "../../text/code-fence.ts";
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";

const TITLE = "# 创作要求";

export function sanitizePremiseDraft(reply: string): string {
  const lines = splitLines(withoutFenceLines(reply)).map((line) => (/^##?\s/.test(line) ? unbold(line) : line));
  // A polite first line is no part of the brief.
  const first = lines.findIndex((line) => /^##?\s/.test(line));
  let text = lines.slice(Math.max(0, first)).join("\n").trim();
  const hasTitle = lines.some((line) => /^#\s/.test(line));
  if (!hasTitle && headingSpans(text).some(({ heading }) => heading === "一句话简介")) text = `${TITLE}\n\n${text}`;
  const { chapterCount } = parsePremise(text);
  return chapterCount > 0 ? setPremiseSection(text, "chapterCount", String(chapterCount)).trim() : text;
}

function unbold(heading: string): string {
  return heading.replaceAll("**", "");
}
