/**
 * Models write **打磨后再提交**, 「对白」, 高（会弃书） or 6/10 分 where one word of a list was asked for, forget the dash before a label, and
 * set a heading on another level. Whoever reads a review looks for the word alone, below its "## " and "### ": without this a
 * paid report would be refused for a star.
 */
import { LIST_MARKER_RE } from "../../text/field-lines.ts";
import { foldedLines } from "../../text/folded-lines.ts";
import {
  plainChoice,
  saysNothing,
  tidyReply,
  withEntryHeadings,
  withFieldLines,
  withListedEntries,
  withoutBold,
  withoutCount,
} from "../../text/generated-document.ts";
import { generatedText } from "../../text/generated-prose.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutPictures, withPlainOuterMarks } from "../../text/list-marks.ts";
import { titleOf, withKnownTitles, withPlainHeadings } from "../../text/reply-headings.ts";
import { withoutTables } from "../../text/reply-tables.ts";
import { isOnAll } from "../../text/words-on-all.ts";
import {
  CONTRACT_DIMENSION_FIELDS,
  CONTRACT_SECTIONS,
  CONTRACT_VERDICTS,
  DEVIATION_CONCLUSION_FIELDS,
  DEVIATION_ISSUE_FIELDS,
  DEVIATION_SECTIONS,
  DEVIATION_VERDICTS,
  OUTLINE_REVIEW_SECTIONS,
  OUTLINE_REVIEW_VERDICTS,
  PREVIEW_DIMENSION_FIELDS,
  SYNOPSIS_REVIEW_VERDICTS,
  TEARDOWN_DIMENSION_FIELDS,
  TEARDOWN_NOTE_FIELDS,
  TEARDOWN_PREVIEW_SECTIONS,
  TEARDOWN_REVIEW_SECTIONS,
  TEARDOWN_REVIEW_VERDICTS,
  VERDICT_FIELDS,
  VETO_FIELDS,
  VETO_HIT_LEVELS,
} from "./report-terms.ts";
import { parseIssueBlocks, REVIEW_FIELD_LABELS } from "./review-document.ts";
import {
  CONSISTENCY_DIMENSIONS,
  FANDOM_DIMENSIONS,
  PACING_DIMENSIONS,
  type ReviewIssue,
  saysNoIssue,
} from "./review-issues.ts";
import { withPlainTeardownLists } from "./teardown-reply.ts";

/** What models call a field instead: where a book does well, they find no 问题. Of several the first that an entry has. */
const OTHER_LABELS: readonly (readonly [other: string, asked: string])[] = [
  ["问题描述", "问题"],
  ["不足", "问题"],
  ["亮点", "问题"],
  ["优点", "问题"],
  ["得分", "评分"],
  ["严重程度", "严重度"],
  ["原文", "引文"],
  ["修改建议", "建议"],
  ["理由", "为什么"],
];

/** The fields of the entries of each section. Elsewhere they are those of a chapter's review. */
const SECTION_FIELDS: ReadonlyMap<string, object> = new Map<string, object>([
  [CONTRACT_SECTIONS.veto, VETO_FIELDS],
  [CONTRACT_SECTIONS.dimension, CONTRACT_DIMENSION_FIELDS],
  [TEARDOWN_REVIEW_SECTIONS.dimension, TEARDOWN_DIMENSION_FIELDS],
  [TEARDOWN_REVIEW_SECTIONS.notes, TEARDOWN_NOTE_FIELDS],
  [TEARDOWN_PREVIEW_SECTIONS.dimension, PREVIEW_DIMENSION_FIELDS],
  [DEVIATION_SECTIONS.pending, DEVIATION_ISSUE_FIELDS],
]);

const LABELS = [
  ...OTHER_LABELS.map(([other]) => other),
  ...new Set(
    [
      VERDICT_FIELDS,
      VETO_FIELDS,
      CONTRACT_DIMENSION_FIELDS,
      TEARDOWN_DIMENSION_FIELDS,
      TEARDOWN_NOTE_FIELDS,
      PREVIEW_DIMENSION_FIELDS,
      DEVIATION_CONCLUSION_FIELDS,
      DEVIATION_ISSUE_FIELDS,
      REVIEW_FIELD_LABELS,
    ].flatMap((fields) => Object.keys(fields)),
  ),
];

/** Or a chapter's first plot point. */
const FIELD_RE = new RegExp(`^- (?:${LABELS.join("|")})：|^(?:- )?1[.、．] ?〔`);

const SECTION_TITLES: readonly string[] = [
  CONTRACT_SECTIONS,
  OUTLINE_REVIEW_SECTIONS,
  TEARDOWN_REVIEW_SECTIONS,
  TEARDOWN_PREVIEW_SECTIONS,
  DEVIATION_SECTIONS,
].flatMap((sections) => Object.values(sections));

const DIMENSIONS: readonly string[] = [...PACING_DIMENSIONS, ...CONSISTENCY_DIMENSIONS, ...FANDOM_DIMENSIONS];

const CHOICES: ReadonlyMap<string, readonly string[]> = new Map([
  [
    "判定",
    [
      ...[...CONTRACT_VERDICTS, ...OUTLINE_REVIEW_VERDICTS, ...SYNOPSIS_REVIEW_VERDICTS],
      ...[...DEVIATION_VERDICTS, ...TEARDOWN_REVIEW_VERDICTS],
    ],
  ],
  ["命中", VETO_HIT_LEVELS],
  ["维度", DIMENSIONS],
  ["严重度", ["高", "中", "低"]],
]);

const SETTLED_VERDICTS: readonly string[] = DEVIATION_VERDICTS.slice(0, 2);

/** The reply with its headings and field lines as they were asked for. A value that is none of its list stays as it is. */
export function withPlainFields(reply: string): string {
  const listed = withoutTables(withPlainOuterMarks(reply), (row) => {
    const [name, ...fields] = row;
    // An event that needs nothing is a line of a list.
    const isSettled = (verdict: string) => SETTLED_VERDICTS.some((known) => withoutBold(verdict).startsWith(known));
    const settled = fields.find(({ label, value }) => label === "判定" && isSettled(value));
    if (settled) {
      const notes = fields.flatMap((field) => (field === settled ? [] : field.value));
      return [`- ${name?.value}：${settled.value}${notes.length > 0 ? `（${notes.join("；")}）` : ""}`];
    }
    if (fields.some(({ label }) => LABELS.includes(label))) {
      return [`### ${name?.value}`, ...fields.map(({ label, value }) => `- ${label}：${value}`)];
    }
    const parts = fields.map(({ value }) => value).join("｜");
    return [`- ${name?.value}${parts && `：${parts}`}`];
  });
  const titled = splitLines(withKnownTitles(withPlainHeadings(splitLines(listed)).join("\n"), SECTION_TITLES));
  const whole = withWholeLines(titled).map((line) => line.replace(/^(\s*-\s+)\*\*([^*]+)\*\*$/, "$1$2"));
  const isPreview = titled.includes(`## ${TEARDOWN_PREVIEW_SECTIONS.dimension}`);
  const plain = withAskedLabels(withEntryTitles(withFieldLines(whole, LABELS))).map((line) => {
    const [, label = "", value = ""] = /^- ([^：]+)：(.*)$/s.exec(line) ?? [];
    if (label === "评分") return `- 评分：${plainScore(value, isPreview ? 5 : 10)}`;
    if (label === "维度") return `- 维度：${plainDimension(value)}`;
    if (label === "引文" && (saysNothing(value) || NO_QUOTE_RE.test(value))) return "- 引文：";
    return CHOICES.has(label) ? `- ${label}：${plainChoice(value, CHOICES.get(label))}` : line;
  });
  return withPlainTeardownLists(plain.map(withoutEmphasis));
}

/** 节奏 is 节奏与信息密度, and 悬念 is 章末悬念: the beginning of a name, or else a part, that only one of them has. */
function plainDimension(value: string): string {
  const choice = plainChoice(value, DIMENSIONS);
  const [word] = /[\p{L}\p{N}]{2,}/u.exec(value) ?? [];
  if (DIMENSIONS.includes(choice) || !word) return choice;
  const begun = DIMENSIONS.filter((name) => name.startsWith(word));
  const [name, ...others] = begun.length > 0 ? begun : DIMENSIONS.filter((name) => name.includes(word));
  return name && others.length === 0 ? name : value;
}

/** 见全章, 无具体引文 */
const NO_QUOTE_RE = /^[（(]?(?:见?(?:全[章文篇]|整章|通篇)|无.{0,4}(?:引文|原文))[）)]?。?$/;

/** "★★★☆☆ 6", "6-7" */
const STARS = '(?:[★☆⭐*`「“"\\s]\uFE0F?)*';
const POINTS = "(\\d{1,2})(?:\\.\\d+)?(?:(?:\\s?[/／]\\s?\\d{1,2})?\\s?[~～—–至到-]\\s?\\d{1,2}(?:\\.\\d+)?)?";

/** "### 爽点密度（7/10）" */
const SCORED_TITLE_RE = new RegExp(
  `^(### .*?[^\\s：:（(—–-])\\s?[：:（(—–-]+${STARS}(${POINTS}\\s?(?:分|[/／]\\s?\\d{1,2}))[）)]?$`,
  "s",
);

/** Each section for itself: a model may set the entries of one in bold, and those of the next below headings. */
function withEntryTitles(lines: readonly string[]): string[] {
  const starts = lines.flatMap((line, at) => (SECTION_TITLES.includes(line.replace("## ", "")) ? at : []));
  return [-1, ...starts].flatMap((start, i) => {
    const entries = withEntryHeadings(lines.slice(start + 1, starts[i]), 3, (line) => FIELD_RE.test(line));
    const scored = entries.flatMap((line) => line.replace(SCORED_TITLE_RE, "$1\n- 评分：$2").split("\n"));
    return [...lines.slice(Math.max(0, start), start + 1), ...scored];
  });
}

/** Unless the entry has the field by its own name, too. */
function withAskedLabels(lines: readonly string[]): string[] {
  let fields: object = REVIEW_FIELD_LABELS;
  const starts = lines.flatMap((line, at) => (line.startsWith("#") ? at : []));
  return [0, ...starts].flatMap((start, i) => {
    const entry = lines.slice(start, starts[i]);
    const [heading = ""] = entry;
    if (heading.startsWith("## ")) fields = SECTION_FIELDS.get(heading.slice(3)) ?? REVIEW_FIELD_LABELS;
    const own = new Set(entry.map(fieldLabel));
    const asked = new Map<string, string>();
    for (const [other, label] of OTHER_LABELS) {
      if (!Object.hasOwn(fields, label) || !own.has(other) || own.has(label)) continue;
      asked.set(other, label);
      own.add(label);
    }
    return entry.map((line) => {
      const label = asked.get(fieldLabel(line));
      return label ? `- ${label}${line.slice(line.indexOf("："))}` : line;
    });
  });
}

function fieldLabel(line: string): string {
  return /^- ([^：]+)：/.exec(line)?.[1] ?? "";
}

/** 1. **第2章**砍掉回忆 is shown as it stands, and stars would be shown, too. A quote has those of the chapter. */
function withoutEmphasis(line: string): string {
  return line.startsWith("- 引文：") ? line : line.replace(/\*\*([^*\s](?:[^*]*[^*\s])?)\*\*/g, "$1");
}

/** What a report comes to, in fields of its own. */
const CONCLUSIONS: readonly string[] = [
  CONTRACT_SECTIONS.verdict,
  TEARDOWN_REVIEW_SECTIONS.verdict,
  TEARDOWN_PREVIEW_SECTIONS.verdict,
  DEVIATION_SECTIONS.conclusion,
];

/** Sections without entries: each line is one of a list, and what stands below it belongs to it. */
const LISTS: readonly string[] = [
  ...CONCLUSIONS,
  CONTRACT_SECTIONS.priority,
  TEARDOWN_REVIEW_SECTIONS.dontImitate,
  TEARDOWN_REVIEW_SECTIONS.uncertain,
  TEARDOWN_PREVIEW_SECTIONS.borrowables,
  DEVIATION_SECTIONS.normal,
];

/** With each value in the line of its label, however the model spread them. */
function withWholeLines(lines: readonly string[]): string[] {
  const labelled = lines.map((line) => {
    const [, mark = "", label = ""] = /^(\s*-\s+)\*\*([^*：:]+)\*\*$/.exec(line) ?? [];
    return LABELS.includes(label) ? `${mark}${label}：` : line;
  });
  const starts = lines.flatMap((line, at) => (line.startsWith("## ") ? at : []));
  return [0, ...starts].flatMap((start, i) => wholeSection(withoutCounts(labelled.slice(start, starts[i]))));
}

/** "1. 问题：…" is a field of an entry. In a list of what to do first, it is the first thing to do. */
function withoutCounts(lines: readonly string[]): string[] {
  const title = lines[0]?.slice(3).trim() ?? "";
  if (title === DEVIATION_SECTIONS.normal) {
    return lines.map((line) => withoutCount(line).replace(/(?<=^- )\S.*$/s, withoutPictures));
  }
  let isEntry = CONCLUSIONS.includes(title);
  return lines.map((line) => {
    isEntry ||= line.startsWith("### ");
    return isEntry && labelOf(withoutCount(line)) !== undefined ? withoutCount(line) : line;
  });
}

function wholeSection(lines: readonly string[]): readonly string[] {
  const isField = (name: string) => LABELS.includes(name);
  const title = lines[0]?.slice(3).trim() ?? "";
  if (title === TEARDOWN_REVIEW_SECTIONS.structures) return lines;
  if (LISTS.includes(title)) {
    // "1. 砍掉回忆" with "建议：直接进祠堂" below it is one thing to do.
    const itemRe =
      title === DEVIATION_SECTIONS.normal ? /^判定\s?[：:]/ : /^(?:问题|建议|依据|分析|为什么|理由)\s?[：:]/;
    const isItem = (name: string, below: string) => isField(name) || itemRe.test(below);
    return foldedLines(withChoicesAlone(lines), { between: "；", isField: isItem });
  }
  // "1. 学院祭" above its fields is "### 学院祭".
  const titled = withListedEntries(lines, 3, (line) => labelOf(line) !== undefined);
  return foldedLines(withChoicesAlone(titled), { isField });
}

/** One of ours, whatever marks stand around it. */
function labelOf(line: string): string | undefined {
  const [field = ""] = withFieldLines([line], LABELS);
  const label = field.slice(2, Math.max(2, field.indexOf("：")));
  return LABELS.includes(label) ? label : undefined;
}

/** What stands below a word or a number says more about it, and goes behind the field that follows. */
function withChoicesAlone(lines: readonly string[]): string[] {
  const written: string[] = [];
  let said: string[] = [];
  let choiceAt = 0;
  /** Without a field behind the word, what is said goes behind the one before it. */
  const close = () => {
    const isBehindField = labelOf(written[choiceAt - 1] ?? "") !== undefined;
    written.splice(isBehindField ? choiceAt : written.length, 0, ...said);
    said = [];
  };
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? "";
    const label = labelOf(line);
    if (line.startsWith("#")) close();
    if (!label) {
      written.push(line);
      continue;
    }
    const below = linesBelow(lines, at);
    at += below.length;
    // A quote is looked for in the text.
    if (label === "引文") {
      written.push(line, ...below);
      continue;
    }
    if (!["评分", "类型"].includes(label) && !CHOICES.has(label)) {
      written.push(line, ...below, ...said);
      said = [];
      continue;
    }
    const isEmpty = /[：:】]\**$/.test(line.trimEnd());
    const [word = "", ...more] = isEmpty ? below : ["", ...below];
    choiceAt = written.length;
    const whole = line.trimEnd() + word.trim().replace(LIST_MARKER_RE, "");
    written.push(whole);
    said.push(...(label === "判定" ? reasonBehind(whole) : []), ...more);
  }
  close();
  return written;
}

/** 判定：可借鉴（局部可取），开篇值得学 */
function reasonBehind(line: string): string[] {
  const written = withoutBold(line.slice(line.search(/[：:】]/) + 1)).replace(/^[\s：:]+/, "");
  const value = written.replaceAll("(", "（").replaceAll(")", "）");
  const verdict = plainChoice(value, CHOICES.get("判定"));
  const word = verdict.replace(/（.*$/, "");
  const rest = value.slice(value.indexOf(word) + word.length).replace(verdict.slice(word.length), "");
  const reason = /^\s*[，,。；：:（—–](.*?)）?$/s.exec(rest)?.[1]?.trim() ?? "";
  return verdict !== value && reason ? [`  ${reason}`] : [];
}

/** The indented lines behind a field, up to the next. */
function linesBelow(lines: readonly string[], at: number): readonly string[] {
  const depth = (lines[at] ?? "").search(/\S/);
  const end = lines.findIndex((line, i) => i > at && (line.search(/\S/) <= depth || labelOf(line) !== undefined));
  return lines.slice(at + 1, end < 0 ? undefined : end);
}

/** What a review of a chapter finds fault with. */
export function reviewFindings(reply: string): ReviewIssue[] {
  return parseIssueBlocks(withoutWordsOnAll(withPlainFields(tidyReply(reply))));
}

const FINDING_RE = /^- (?:维度|严重度)：/;

/** Praise and a summary are no findings, and belong to none: they go on up to the next heading. */
function withoutWordsOnAll(text: string): string {
  const lines = splitLines(text);
  const isHeading = (line: string) => line.startsWith("#");
  let isOut = false;
  return lines
    .filter((line, at) => {
      const isApart = isHeading(line) || !lines[at - 1]?.trim();
      if (isHeading(line)) isOut = false;
      if (isApart && !isOut && isOnAll(titleOf(line) || line.replace(/^- /, ""))) {
        const next = lines.findIndex((other, i) => i > at && isHeading(other));
        const below = lines.slice(at + 1, next < 0 ? undefined : next);
        const isField = isHeading(line) ? FINDING_RE : FIELD_RE;
        isOut = !below.some((other) => isField.test(other));
      }
      return !isOut;
    })
    .join("\n");
}

/** A review of a chapter that found no fault, whatever stands around these words. */
export function findsNoFault(reply: string): boolean {
  const tidy = tidyReply(withoutBold(reply));
  // 总评：没有发现问题。
  return [tidy, withoutWordsOnAll(tidy).trim()].some((said) => {
    const text = /^#/m.test(said) ? said : generatedText(said);
    // Below the word that was asked for there may be some praise.
    return (/^无问题[。！]?\n/.test(text) && !text.includes("\n#")) || saysNoIssue(text);
  });
}

const SCORE_RE = new RegExp(`^${STARS}${POINTS}\\s?(?:分|[/／]\\s?(5|10)(?!\\d)|[*\`\\s]*$)`);

/** Neither a half point nor a missing "/10" is a reason to refuse the whole report. Of 6-7/10 the lower counts. */
function plainScore(value: string, best: number): string {
  const [, score, outOf] = SCORE_RE.exec(value) ?? [];
  return score ? `${score}/${outOf ?? best}` : value;
}
