/** The first texts of a new book's documents, and the test whether an author has written anything into one of them. */

import { fieldLine } from "../../text/field-lines.ts";
import { detectLineEnding, eachLine, lineSpans, splitLines } from "../../text/lines.ts";
import { sectionSpans, sectionTitle } from "../../text/markdown-sections.ts";

export const DEFAULT_WORLD_SECTIONS: readonly string[] = ["时代背景", "力量体系", "主要势力", "地理"];

export function charactersTemplate(): string {
  const fields = ["姓名", "身份", "性格", "目标", "弱点", "弧光"].map((label) => `- ${label}：`);
  return ["# 人物设定", "", "## 主角", "", ...fields, ""].join("\n");
}

/** `sections` are those of a genre template. They replace the default ones unless they only fill some of them. */
export function worldTemplate(sections: ReadonlyMap<string, string> = new Map()): string {
  const ownTitles = [...sections.keys()].some((title) => !DEFAULT_WORLD_SECTIONS.includes(title));
  const lines = ["# 世界观设定", ""];
  for (const title of ownTitles ? sections.keys() : DEFAULT_WORLD_SECTIONS) {
    const text = sections.get(title)?.trim();
    lines.push(`## ${title}`, "");
    if (text) lines.push(text, "");
  }
  return lines.join("\n");
}

export function fandomTemplate(): string {
  const sections: [title: string, ...labels: string[]][] = [
    ["原著名称", "名称"],
    ["原作人物名单", "姓名"],
    ["原作关键设定", "设定"],
    ["原作关键事件", "事件"],
    ["原作红线", "红线"],
    ["改编说明", "偏离", "穿越时点"],
  ];
  const lines = sections.flatMap(([title, ...labels]) => [
    `## ${title}`,
    "",
    ...labels.map((label) => `- ${label}：`),
    "",
  ]);
  return ["# 原作档案", "", ...lines].join("\n");
}

/** False while a document holds only headings, quotes and fields without a value. */
export function hasRealContent(text: string): boolean {
  // Of a ledger with thousands of entries the first ones will do.
  for (const line of eachLine(text)) if (isWritten(line)) return true;
  return false;
}

/** A new book's characters begin with the form of a card, which is nobody's: it goes once there are people. */
export function withoutEmptyForm(characters: string): string {
  return hasRealContent(characters) ? characters : characters.slice(0, sectionSpans(characters)[0]?.start);
}

/** What a template says about a section stands in parentheses. */
const PLACEHOLDER_RE = /^[（(].*[）)]$/;

/** In how many of its sections the author has written something. What stands before the first heading counts as one. */
export function countFilledSections(text: string): number {
  let count = 0;
  let isFilled = false;
  for (const line of splitLines(text)) {
    if (sectionTitle(line) !== null) isFilled = false;
    else if (!isFilled && isWritten(line) && !PLACEHOLDER_RE.test(line.trim())) {
      isFilled = true;
      count++;
    }
  }
  return count;
}

/** Those parts of the document: the others hold only what a template says about them. */
export function writtenSections(text: string): string {
  const starts = [0, ...sectionSpans(text).map(({ start }) => start)];
  const parts = starts.map((start, at) => text.slice(start, starts[at + 1]));
  return parts.filter((part) => countFilledSections(part) > 0).join("");
}

function isWritten(line: string): boolean {
  const written = line.trim();
  return written !== "" && !/^[#>]/.test(written) && fieldLine(written)?.value !== "";
}

/** Guide lines that earlier versions wrote into every "fandom.md". */
const OBSOLETE_FANDOM_HINTS: readonly string[] = [
  "> 同人创作专用：本文件登记原作的人物与设定，是全书所有生成内容的锚——世界观、人物、故事主线、大纲与正文都不得替换、改名或遗忘这里登记的原作人物与设定。非同人项目可忽略本文件。填好「原著名称」后用「生成原作档案」让 AI 起草名单与设定，确认前可自由增删改。「改编说明」可加一行「穿越时点：<主角穿越/重生的时点>」字段行：穿越/重生同人的「先知」截止以它为准，随红线与改编说明贴底注入；也可在时间线里把该时点登为锚点事件。",
  "> 「原作关键事件」登记名场面与关键剧情节点（初遇、第 N 次再见、学院祭对决、身份揭露等原作实际发生的节点），逐行「事件名：一句话剧情」，写正文与大纲时按本章/本次规划命中注入，未命中的以记忆为准。",
];

/** Removes the old guide lines from an archive that nobody has filled in yet. */
export function stripObsoleteFandomHints(text: string): { text: string; changed: boolean } {
  if (hasRealContent(text)) return { text, changed: false };
  const kept = lineSpans(text)
    .filter(({ start, end }) => !OBSOLETE_FANDOM_HINTS.includes(text.slice(start, end).trim()))
    .map(({ start, next }) => text.slice(start, next))
    .join("");
  if (kept === text) return { text, changed: false };
  const ending = detectLineEnding(text);
  return { text: kept.replace(/(?:\r\n|\n){3,}/g, ending + ending), changed: true };
}
