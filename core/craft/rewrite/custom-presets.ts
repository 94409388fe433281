/**
 * "presets.md": the instructions that the author saved. Rewriting offers them as flavours, brainstorming as types; to him
 * it is one list.
 */

import { freeTextLines } from "../../project/outline/outline-headings.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";
import { appendBlock } from "../../text/section-edits.ts";

export interface CustomPreset {
  name: string;
  /** May have several lines. */
  instruction: string;
}

const PRESETS_FILE_HEADER = [
  "# 自定义预设",
  "",
  "头脑风暴类型与改写风味共用本文件：`## 预设名` 起节，正文（可多行，到下一个 ## 为止）为指令内容；与内置同名的预设覆盖内置指令，删除整节即移除该预设。",
].join("\n");

/** Of two presets with one name the later counts, in the place of the earlier. */
export function parseCustomPresets(text: string): CustomPreset[] {
  const sections: { name: string; lines: string[] }[] = [];
  for (const line of splitLines(text)) {
    // Some editors cut the blank behind a bare "##".
    const name = sectionTitle(`${line} `);
    if (name !== null) sections.push({ name, lines: [] });
    else sections.at(-1)?.lines.push(line);
  }
  const presets = new Map<string, CustomPreset>();
  for (const { name, lines } of sections) {
    const instruction = lines.join("\n").trim();
    if (name && instruction) presets.set(name, { name, instruction });
  }
  return [...presets.values()];
}

/** The file with one more preset. No line of the instruction may open a preset of its own. */
export function appendCustomPreset(text: string, name: string, instruction: string): string {
  const body = freeTextLines(instruction).join("\n").trim();
  const current = text.replace(/\r\n?/g, "\n").trimEnd() || PRESETS_FILE_HEADER;
  return appendBlock(current, `## ${joinLines(name)}\n\n${body}\n`, "\n");
}
