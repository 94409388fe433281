/**
 * "materials/hotspots.md": moods of the day that the story can pick up, with the scenes that can carry them and a date
 * by which they are stale. An entry is a "## " heading and a line of labelled fields.
 */
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";

export interface HotspotEntry {
  name: string;
  emotion: string;
  scenes: string;
  shelfLife: string;
}

/** Tells the author the form that prompts understand. */
export const HOTSPOTS_FILE_HEADER = [
  "# 社会情绪素材",
  "",
  "> 每条一个「## 现象名」，下一行写：情绪：…｜可化用场景：…｜保质期：…。",
  "> 只记现象级社会情绪（内卷、反内耗、代际关系……），不记具体事件、真实人物、平台在审话题。",
  "> 情绪/可化用场景/保质期齐全的条目才会注入大纲与头脑风暴提示词。",
  "",
].join("\n");

/** Entries that a prompt takes at most. */
const HOTSPOT_PROMPT_MAX = 12;

const FIELD_RE = /^(情绪|可化用场景|保质期)\s*[:：]\s*(.*)$/s;

export function parseHotspots(text: string): HotspotEntry[] {
  const entries: HotspotEntry[] = [];
  let entry: HotspotEntry | undefined;
  for (const line of splitLines(text)) {
    if (line.startsWith("#")) {
      const name = sectionTitle(line);
      entry = name ? { name, emotion: "", scenes: "", shelfLife: "" } : undefined;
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
