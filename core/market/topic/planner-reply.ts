/**
 * A reply of topic development in the form in which it was asked for. Its readers know "## 候选 1" and "## 第 1 章" as headings, and
 * none with a title behind the number: what the model adds there must not cost the author the whole round.
 */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import type { Folding } from "../../text/folded-lines.ts";
import { replyLines, tidyReply, withEntryHeadings } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withPlainMarks } from "../../text/list-marks.ts";
import { headingLevel } from "../../text/reply-headings.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { withoutPlannerTables } from "./planner-tables.ts";
import { CHAPTER_RE, withEntryTitles } from "./planner-titles.ts";

const CANDIDATE_RE = new RegExp(`^#{1,4} 候选\\s*(${NUMERAL_PATTERN})[\\s：:·—-]*(.*)$`, "s");
const CHAPTER_IN_LABEL_RE = new RegExp(`^([^#：:]*?)第\\s*(${NUMERAL_PATTERN})\\s*章`);
/** "## 前 12 章节拍" has its chapters below it, not beside it. */
const BEATS_RE = /^#{1,3} .*节拍/;
const CONCLUSION_RE = /^(#{1,4} 结论)\s*[：:]\s*(?=\S)/;
const PERSON_RE = /^(#{1,4} (?:主角|对手))\s*[：:·—-]+\s*(\S.*)$/s;
/** All that a chapter has to do, in one line below its heading. */
const BEAT_PARTS_RE = /；\s?(?=(?:冲突|转折|章末钩子)[：:])/g;

/** Below them stand values that have labels of their own. */
const VALUED =
  "结构处方|机制[形代边][态价界]|(?:三种)?冲突用法|主角内核|对手与升级|可持续性|最大风险|关系|升级|声音|弧光|为什么|怎么改|证据|怎么补";
const FIELD_RE = new RegExp(`^(?:第\\s*${NUMERAL_PATTERN}\\s*章[^，。]*|${VALUED})$`);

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
  // Before entries get headings of their own: where a reply has none, its lines in bold are the titles.
  const labelled = splitLines(tidyReply(withPlainMarks(reply))).map((line) =>
    line.replace(CANDIDATE_WORD_RE, "$1候选 ").replace(BRACKETED_FIELD_RE, "- $1："),
  );
  const listed = withoutPlannerTables(labelled.join("\n"));
  const written = replyLines(withEntryTitles(listed), FOLDING);
  // With the sections on the level of their parts, none of them would end where the next begins.
  const extra = Math.max(0, Math.min(...written.flatMap((line) => headingLevel(line) || [])) - 2);
  const lines = written.map((line) => (headingLevel(line) > 0 && extra < 9 ? line.slice(extra) : line));
  let beatsLevel = 0;
  let candidates = 0;
  const planned = lines.flatMap((line, at) => {
    const [, candidate, name] = CANDIDATE_RE.exec(line) ?? [];
    const next = lines.slice(at + 1, at + 3).find((other) => other.trim());
    const titled = (heading: string, label: string, title = "") =>
      title && !next?.startsWith(`- ${label}：`) ? [heading, `- ${label}：${title}`] : [heading];
    const isCandidate = headingLevel(line) > 0 && next?.startsWith("- 暂定名：");
    if (candidate || isCandidate) candidates++;
    if (candidate) return titled(`## 候选 ${parseChineseNumber(candidate)}`, "暂定名", name);
    if (isCandidate) return `## 候选 ${candidates}`;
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
    return line.replace(
      CHAPTER_IN_LABEL_RE,
      (_, before = "", number = "") => `${before}第 ${parseChineseNumber(number)} 章`,
    );
  });
  // The promises of a payoff check, which may be a numbered list.
  const isPromise = (line = "") => line.startsWith("- 承诺：");
  const entries = planned.map((line, at) =>
    /^[0-9]/.test(line) && isPromise(planned.slice(at + 1).find((other) => other.trim())) ? `### ${line}` : line,
  );
  return withEntryHeadings(entries, 3, isPromise).join("\n");
}
