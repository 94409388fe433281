/**
 * "materials/hotspots.md": moods of the day that the story can pick up, with the scenes that can carry them and a date
 * by which they are stale. An entry is a "## " heading and a line of labelled fields.
 */
import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";

export interface HotspotEntry {
  name: string;
  emotion: string;
  scenes: string;
  shelfLife: string;
  /** Buzzwords that date a text. */
  timewords: string[];
}

/** Tells the author the form that prompts understand. */
export const HOTSPOTS_FILE_HEADER = [
  "# 社会情绪素材",
  "",
  "> 每条一个「## 现象名」，下一行写：情绪：…｜可化用场景：…｜保质期：…｜时效词：梗词1、梗词2（时效词可省）。",
  "> 只记现象级社会情绪（内卷、反内耗、代际关系……），不记具体事件、真实人物、平台在审话题。",
  "> 情绪/可化用场景/保质期齐全的条目才会注入大纲与头脑风暴提示词；时效词进编辑器体检，正文命中即提示抽象化。",
  "",
].join("\n");

/** Characters kept of each answer when an entry is recorded. */
export const HOTSPOT_FIELD_MAX = 200;
/** Entries that a prompt takes at most. */
const HOTSPOT_PROMPT_MAX = 12;

/** What the author is asked for a new entry, in this order. */
export const HOTSPOT_CAPTURE_STEPS = [
  {
    field: "name",
    prompt: "记录热点素材（1/5）现象名：只记现象级社会情绪，不记具体事件、真实人物、平台在审话题",
    placeholder: "比如：全职儿女、反内耗、技术焦虑",
    optional: false,
  },
  {
    field: "emotion",
    prompt: "记录热点素材（2/5）情绪：这股情绪的内核是什么（借的是情绪结构，不是名词）",
    placeholder: "比如：年轻人回家给父母「打工」的自嘲与无奈",
    optional: false,
  },
  {
    field: "scenes",
    prompt: "记录热点素材（3/5）可化用场景：这本书里哪些戏能承载这股情绪",
    placeholder: "比如：主角返乡蛰伏、家庭议事戏",
    optional: false,
  },
  {
    field: "shelfLife",
    prompt: "记录热点素材（4/5）保质期：自由文本，提醒自己别在过气后还当新鲜素材用",
    placeholder: "比如：2 周 / 6 个月 / 长期",
    optional: false,
  },
  {
    field: "timewords",
    prompt: "记录热点素材（5/5）时效词（可空，直接跳过）：梗词本体，顿号分隔；登记后正文出现即提示抽象化",
    placeholder: "比如：全职儿女、啃老新解",
    optional: true,
  },
] as const satisfies readonly {
  field: keyof HotspotEntry;
  prompt: string;
  placeholder: string;
  optional: boolean;
}[];

const FIELD_RE = /^(情绪|可化用场景|保质期|时效词)\s*[:：]\s*(.*)$/s;

export function parseHotspots(text: string): HotspotEntry[] {
  const entries: HotspotEntry[] = [];
  let entry: HotspotEntry | undefined;
  for (const line of splitLines(text)) {
    if (line.startsWith("#")) {
      const name = sectionTitle(line);
      entry = name ? { name, emotion: "", scenes: "", shelfLife: "", timewords: [] } : undefined;
      if (entry) entries.push(entry);
    } else if (entry) {
      for (const part of line.split(/[｜|]/)) setField(entry, part.trim());
    }
  }
  return entries;
}

function setField(entry: HotspotEntry, part: string): void {
  const [, label, value = ""] = FIELD_RE.exec(part) ?? [];
  if (label === "情绪") entry.emotion = value;
  if (label === "可化用场景") entry.scenes = value;
  if (label === "保质期") entry.shelfLife = value;
  if (label === "时效词") entry.timewords = splitTimewords(value);
}

export function splitTimewords(text: string): string[] {
  return [...new Set(text.split(/[、，,；;\s]+/).filter((word) => word !== ""))];
}

/** An entry without a name changes nothing. */
export function appendHotspot(text: string, hotspot: HotspotEntry): string {
  const name = joinLines(hotspot.name);
  if (!name) return text;
  const timewords = [...new Set(hotspot.timewords.map(fieldValue))].filter((word) => word !== "");
  const fields = [
    `情绪：${fieldValue(hotspot.emotion)}`,
    `可化用场景：${fieldValue(hotspot.scenes)}`,
    `保质期：${fieldValue(hotspot.shelfLife)}`,
    ...(timewords.length > 0 ? [`时效词：${timewords.join("、")}`] : []),
  ];
  const current = normalizeNewlines(text);
  const before = current.trim() === "" ? HOTSPOTS_FILE_HEADER : current;
  return `${before}${before.endsWith("\n") ? "" : "\n"}\n## ${name}\n${fields.join("｜")}\n`;
}

/** A bar in the value would end its field. */
function fieldValue(text: string): string {
  return joinLines(text).replace(/[｜|]/g, "／");
}

/** Prompts take complete entries only, and of those the last ones of the file. */
export function hotspotPromptLines(entries: readonly HotspotEntry[], limit = HOTSPOT_PROMPT_MAX): string {
  const complete = entries.filter((entry) =>
    [entry.emotion, entry.scenes, entry.shelfLife].every((text) => text.trim()),
  );
  return complete
    .slice(Math.max(0, complete.length - limit))
    .map((entry) => `- ${entry.name}｜情绪：${entry.emotion}｜可化用场景：${entry.scenes}｜保质期：${entry.shelfLife}`)
    .join("\n");
}
