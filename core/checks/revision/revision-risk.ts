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
  const missing = missingHeadings(current, draft);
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

interface Heading {
  title: string;
  /** The title of the "## " section that it stands in; absent for the section itself. */
  section?: string;
}

/**
 * Every card has a 性格 and a 目标: what one of them lost still stands in all the others. So a part is looked for in its own
 * section, and named with it where others have one of that name.
 */
function missingHeadings(current: string, draft: string): string[] {
  const left = readHeadings(draft);
  const titles = new Set(left.map(({ title }) => title));
  const sections = new Set(left.flatMap(({ title, section }) => (section === undefined ? title : [])));
  const parts = new Set(left.map(({ title, section }) => `${section}\n${title}`));
  const missing = readHeadings(current).flatMap(({ title, section }) => {
    const isKept = section && sections.has(section) ? parts.has(`${section}\n${title}`) : titles.has(title);
    if (isKept) return [];
    return section && titles.has(title) ? `${section}·${title}` : title;
  });
  return [...new Set(missing)];
}

/** Of every level but the document's own title. */
function readHeadings(text: string): Heading[] {
  let section = "";
  return splitLines(text).flatMap((line): Heading[] => {
    const marks = /^#{2,6}(?=\s)/.exec(line)?.[0] ?? "";
    const title = trimEndOf(line.slice(marks.length), " \t#\u3000").trim();
    if (!marks || !title) return [];
    if (marks.length > 2) return [{ title, section }];
    section = title;
    return [{ title }];
  });
}
