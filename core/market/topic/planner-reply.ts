/**
 * A reply of topic development in the form in which it was asked for. Its readers know "## 候选 1" and "## 第 1 章" as headings, and
 * none with a title behind the number: what the model adds there must not cost the author the whole round.
 */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import type { Folding } from "../../text/folded-lines.ts";
import { replyLines, withEntryHeadings, withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withPlainMarks } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { ISSUE_WEIGHTS, withoutPlannerTables } from "./planner-tables.ts";

const CANDIDATE_RE = new RegExp(`^#{1,4} 候选\\s*(${NUMERAL_PATTERN})[\\s：:·—-]*(.*)$`, "s");
const CHAPTER_RE = new RegExp(`^#{1,4} 第\\s*(${NUMERAL_PATTERN})\\s*章[\\s：:·—-]*(.*)$`, "s");
const CHAPTER_IN_LABEL_RE = new RegExp(`^([^#：:]*?)第\\s*(${NUMERAL_PATTERN})\\s*章`);
/** "## 前 12 章节拍" has its chapters below it, not beside it. */
const BEATS_RE = /^#{1,3} .*节拍/;
const CONCLUSION_RE = /^(#{1,4} 结论)\s*[：:]\s*(?=\S)/;
/** "## 问题" has them below it. A model may set them in bold, their weight in front, and what is wrong behind. */
const ISSUE_RE = /^(?:#{1,4} )?(?:【[a-z]+】\s*)?问题\s*[0-9]+(?=\s*(?:[（(【：:]|$))[\s：:]*(.*)$/is;
const WEIGHT_RE = new RegExp(`[（(【](${ISSUE_WEIGHTS})[）)】][\\s：:]*`, "i");
const PERSON_RE = /^(#{1,4} (?:主角|对手))\s*[：:·—-]+\s*(\S.*)$/s;
/** All that a chapter has to do, in one line below its heading. */
const BEAT_PARTS_RE = /；\s?(?=(?:冲突|转折|章末钩子)[：:])/g;

/** Below them stand values that have labels of their own. */
const FIELD_RE = new RegExp(
  `^(?:第\\s*${NUMERAL_PATTERN}\\s*章[^，。]*|结构处方|关系|机制[形代边][态价界]|(?:三种)?冲突用法|主角内核|对手与升级|可持续性|最大风险)$`,
);

/** Its readers part values at semicolons, lists among them. */
const FOLDING: Folding = {
  between: (line, part) => (/[：:]$/.test(line) ? line + part : `${trimEndOf(line, "；;。 ")}；${part}`),
  isField: (name) => FIELD_RE.test(name),
  // It has a line for each of its chapters.
  isGroup: (name) => name !== "黄金三章",
};

/** What else a candidate is called. */
const CANDIDATE_WORD_RE = /^(#{1,4} ?\**|\*\*)(?:方案|(?:故事)?引擎)\s?(?=[0-9一二三])/;
/** 【暂定名】借寿账 */
const BRACKETED_FIELD_RE = /^【([^【】：:\s]{1,14})】\s?[：:]?\s?(?=\S)/;

export function plannerReply(reply: string): string {
  const labelled = splitLines(withPlainMarks(reply)).map((line) =>
    line.replace(CANDIDATE_WORD_RE, "$1候选 ").replace(BRACKETED_FIELD_RE, "- $1："),
  );
  const listed = withoutPlannerTables(labelled.join("\n"));
  const written = replyLines(withListedTitles(withNamedEntries(listed)), FOLDING);
  // With the sections on the level of their parts, none of them would end where the next begins.
  const extra = Math.max(0, Math.min(...written.flatMap((line) => headingLevel(line) || [])) - 2);
  const lines = written.map((line) => (headingLevel(line) > 0 && extra < 9 ? line.slice(extra) : line));
  let beatsLevel = 0;
  let issues = 0;
  const planned = lines.flatMap((line, at) => {
    const [, candidate, name] = CANDIDATE_RE.exec(line) ?? [];
    const next = lines.slice(at + 1, at + 3).find((other) => other.trim());
    const titled = (heading: string, label: string, title = "") =>
      title && !next?.startsWith(`- ${label}：`) ? [heading, `- ${label}：${title}`] : [heading];
    if (candidate) return titled(`## 候选 ${parseChineseNumber(candidate)}`, "暂定名", name);
    const [, chapter, title] = (next?.startsWith("- 目标") && CHAPTER_RE.exec(line)) || [];
    if (chapter) {
      const marks = beatsLevel > 0 ? "#".repeat(beatsLevel + 1) : "##";
      return titled(`${marks} 第 ${parseChineseNumber(chapter)} 章`, "标题", title);
    }
    if (BEATS_RE.test(line)) beatsLevel = headingLevel(line);
    else if (headingLevel(line) > 0 && headingLevel(line) <= beatsLevel) beatsLevel = 0;
    const [, person, named] = PERSON_RE.exec(line) ?? [];
    if (person) return titled(person, "姓名", named);
    const [conclusion = "", heading] = CONCLUSION_RE.exec(line) ?? [];
    if (heading) return [heading, line.slice(conclusion.length)];
    if (line.startsWith("- 目标：")) return line.replace(BEAT_PARTS_RE, "\n- ");
    const issue = ISSUE_RE.exec(line) ?? (next?.startsWith("- 为什么：") && /^### (.*)$/s.exec(line));
    if (issue) {
      const [, weight] = WEIGHT_RE.exec(line) ?? [];
      const heading = `### 问题 ${++issues}${weight ? `（${weight}）` : ""}`;
      return titled(heading, "问题", issue[1]?.replace(WEIGHT_RE, ""));
    }
    return line.replace(
      CHAPTER_IN_LABEL_RE,
      (_, before = "", number = "") => `${before}第 ${parseChineseNumber(number)} 章`,
    );
  });
  // The promises of a payoff check, which may be a numbered list.
  const isPromise = (line = "") => line.startsWith("- 承诺：");
  const titled = planned.map((line, at) =>
    /^[0-9]/.test(line) && isPromise(planned.slice(at + 1).find((other) => other.trim())) ? `### ${line}` : line,
  );
  return withEntryHeadings(titled, 3, isPromise).join("\n");
}

/** Sections of entries that are a line each, and the label with which such a line begins. */
const ENTRY_LABELS = [
  ["世界规则", "规则"],
  ["配角", "姓名"],
] as const;
const ENTRY_COUNT_RE = new RegExp(`^(?:世界规则|规则|配角)\\s?${NUMERAL_PATTERN}?\\s?[：:、.]`);

/** "### 沈掌柜" or "1. **沈掌柜**" above his fields is "- 姓名：沈掌柜" with them below it. */
function withNamedEntries(text: string): string {
  const lines = splitLines(text);
  let section = { level: 0, label: "" };
  let indent = "";
  return lines
    .map((line, at) => {
      const level = headingLevel(line);
      if (level > 0 && (level <= section.level || !section.label)) {
        const label = ENTRY_LABELS.find(([title]) => line.includes(title))?.[1] ?? "";
        section = { level, label };
        indent = "";
        return line;
      }
      if (!section.label || !line.trim()) return line;
      const below = lines.slice(at + 1).find((other) => other.trim()) ?? "";
      const listed = /^\s/.test(below) ? withoutBold(LIST_TITLE_RE.exec(line)?.[1] ?? "") : "";
      // A rule is a sentence, in bold as well.
      const bold = BOLD_LINE_RE.exec(line)?.[1]?.trim();
      const title = titleOf(line) || bold || (/[：:]./.test(listed) ? "" : listed);
      const [, label] = /^\s*(?:-\s?|(?=\*\*))([^：:]*)/.exec(below) ?? [];
      // "- 姓名：沈掌柜" below it: it is the name of a group.
      if (!title || label === undefined || withoutBold(label).trim() === section.label) return indent + line;
      indent = /^\s/.test(below) ? "" : "  ";
      return `- ${section.label}：${trimEndOf(title.replace(ENTRY_COUNT_RE, "").trim(), "：: ")}`;
    })
    .join("\n");
}

const BOLD_LINE_RE = /^\s*\*\*([^*]+)\*\*[：:]?\s*$/;
const LIST_TITLE_RE = /^(?:-|\d{1,2}\.)\s*(\S.*)$/s;
const NUMBERED_TITLE_RE = new RegExp(`^(?:候选|问题)\\s*${NUMERAL_PATTERN}`);

/** "- **候选 1**" above its indented fields is a heading, and so is every such title in a reply that has no others. */
function withListedTitles(text: string): string {
  const lines = splitLines(text);
  const headings = lines.filter((line) => line.startsWith("#"));
  // In a list of beats a chapter is a line of its own.
  const hasBeats = headings.some((line) => line.includes("节拍"));
  const isTitle = (title: string, label: string) =>
    NUMBERED_TITLE_RE.test(title) ||
    ((headings.length === 0 || label === "为什么") && !/[：:]\s*\S/.test(title)) ||
    (label === "目标" && !hasBeats && CHAPTER_RE.test(`# ${title}`));
  return lines
    .map((line, at) => {
      const title = withoutBold(LIST_TITLE_RE.exec(line)?.[1] ?? "").trim();
      const next = lines[at + 1] ?? "";
      if (!title || !/^\s+\S/.test(next)) return line;
      const label = withoutBold(next.split(/[：:]/, 1)[0] ?? "").replace(/^[\s-]+/, "");
      const isPromise = label === "承诺" && !lines[at - 1]?.startsWith("###");
      return isPromise || isTitle(title, label) ? `### ${title}` : line;
    })
    .join("\n");
}
