/** The headings and labels of a development pack, by which it is written and later read in parts. */

import { splitLines } from "../../text/lines.ts";
import { withoutBlanks } from "./reply-reading.ts";

export const PACK_HEADINGS = {
  market: "## 1. 市场定位",
  engine: "## 2. 故事引擎",
  bible: "### 2.1 人物圣经",
  theme: "## 3. 主题与情绪",
  world: "## 4. 世界规则",
  structure: "## 5. 结构处方",
  beats: "### 5.1 前 12 章节拍",
  greenlight: "## 6. 绿灯自检",
  opening: "### 6.1 开篇验证",
  review: "### 6.2 开发包红队",
  revision: "### 6.3 开发包修订（按红队）",
  borrowings: "## 7. 借鉴取舍",
} as const;

export type PackSection = keyof typeof PACK_HEADINGS;

/** Labels of the people in the pack; none of them is ever a person's name. */
export const PACK_PERSON_LABELS = {
  protagonist: "主角",
  antagonist: "对手",
  supporting: "配角",
  name: "姓名",
  identity: "身份",
  want: "欲望",
  need: "需求",
  wound: "创伤",
  lie: "谎言",
  arc: "弧光",
  voice: "声音",
  relationships: "关系",
  opposition: "主题对立",
  escalation: "升级",
  function: "功能",
  relationshipMap: "关系网",
  voiceNotes: "声音笔记",
} as const;

export const TOPIC_REASON_LABEL = "能爆的原因";

/** From the heading to the next one of its rank or above. The author may have typed the heading's blanks otherwise. */
export function packSectionLines(lines: readonly string[], heading: string): string[] {
  const wanted = withoutBlanks(heading);
  const start = lines.findIndex((line) => line.startsWith("#") && withoutBlanks(line).startsWith(wanted));
  if (start < 0) return [];
  const rank = headingRank(heading);
  const end = lines.findIndex((line, at) => at > start && headingRank(line) > 0 && headingRank(line) <= rank);
  return lines.slice(start, end < 0 ? undefined : end);
}

/** What stands right below the heading, before any other. */
export function packSectionBody(pack: string, section: PackSection): string[] {
  const [, ...lines] = packSectionLines(splitLines(pack), PACK_HEADINGS[section]);
  const end = lines.findIndex((line) => headingRank(line) > 0);
  return lines.slice(0, end < 0 ? undefined : end);
}

/** The number of its marks; 0 for a line that is no heading. */
function headingRank(line: string): number {
  return /^(#+)\s/.exec(line)?.[1]?.length ?? 0;
}
