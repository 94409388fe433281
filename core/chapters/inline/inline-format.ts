/** Beats that a model writes ahead of a chapter's prose, in the same reply. */
import { separatorLine } from "../../text/separator-line.ts";
import { splitBeatsReply } from "../beats/beats-reply.ts";

export const INLINE_BEATS_SEPARATOR = separatorLine("节拍", "正文");

/** The names of clues stay out: they are planned with the volume, and here they would be booked twice. */
export function twoPartOutputInstructions(): string {
  return [
    "## 输出格式（两段式，务必遵守）",
    "第一段：先输出本章 1~6 个场景节拍行（按本章内容需要），格式为 `- 节拍：小标题｜目标：…｜冲突：…｜结果：…｜约N字｜爽点/低谷`，不要输出 `｜伏笔：` 槽。「爽点」「低谷」各至多标在一拍上，别的拍不写这一项；标签别加粗。",
    `第二段：单独一行输出分隔标记「${INLINE_BEATS_SEPARATOR.text}」，之后直接写本章正文直到写完；除了下面另外要求的小节，不要再输出任何节拍、标记或说明文字。`,
  ].join("\n");
}

/** Without the line between them, beat lines are taken out of the prose wherever they stand. */
export function splitInlineBeatsOutput(reply: string): { beats: string[]; prose: string } {
  const separator = INLINE_BEATS_SEPARATOR.find(reply);
  const { lines, prose } = splitBeatsReply(separator ? reply.slice(0, separator.start) : reply);
  return { beats: lines, prose: (separator ? reply.slice(separator.end) : prose).trim() };
}
