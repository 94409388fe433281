/** What makes a revised document look incomplete. */
import { splitLines } from "../../text/lines.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import type { RevisableDoc } from "./revision-prompt.ts";

const NAMED_SECTIONS = 6;
const LOST_CHARACTERS = 2000;
const LEFT_SHARE = 0.7;

export function assessRevisionRisk(kind: RevisableDoc, current: string, draft: string, truncated: boolean): string[] {
  const warnings = truncated ? ["生成达到输出上限，自动续写补全后仍可能不完整"] : [];
  // Its sections are checked by themselves, and a story line may well get shorter.
  if (kind === "synopsis") return warnings;
  const left = new Set(headingTitles(draft));
  const missing = [...new Set(headingTitles(current))].filter((title) => !left.has(title));
  if (missing.length > 0) {
    const names = missing.slice(0, NAMED_SECTIONS).join("、");
    warnings.push(`缺少原文的 ${missing.length} 个小节：${names}${missing.length > NAMED_SECTIONS ? " 等" : ""}`);
  }
  const lost = current.length - draft.length;
  if (lost > LOST_CHARACTERS && draft.length < current.length * LEFT_SHARE) {
    warnings.push(`修改稿比原文少了约 ${lost} 字`);
  }
  return warnings;
}

/** Of every level but the document's own title. */
function headingTitles(text: string): string[] {
  return splitLines(text).flatMap((line) => {
    const marks = /^#{2,6}(?=\s)/.exec(line)?.[0];
    return (marks && trimEndOf(line.slice(marks.length), " \t#\u3000").trim()) || [];
  });
}
