/** Beats that a model writes ahead of a chapter's prose, in the same reply. */
import { formatBeatLine, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { separatorLine } from "../../text/separator-line.ts";

export const INLINE_BEATS_SEPARATOR = separatorLine("节拍", "正文");

/** The names of clues stay out: they are planned with the volume, and here they would be booked twice. */
export function twoPartOutputInstructions(): string {
  return [
    "## 输出格式（两段式，务必遵守）",
    "第一段先排本章的场景节拍，1~6 行，一拍一行，不写伏笔项，写成这样：",
    "- 节拍：小标题｜目标：…｜冲突：…｜结果：…｜约N字｜爽点/低谷",
    "「爽点」「低谷」各至多一拍，别的拍不写这一项；标签别加粗。",
    `第二段另起一行，单独写一行「${INLINE_BEATS_SEPARATOR.text}」，下面照这些节拍写正文，写到正文结束；正文里不再出现节拍、标记和说明。`,
  ].join("\n");
}

/** Without the line between them, beat lines are taken out of the prose wherever they stand. */
export function splitInlineBeatsOutput(reply: string): { beats: string[]; prose: string } {
  const separator = INLINE_BEATS_SEPARATOR.find(reply);
  const { beats, prose } = splitChapterSummary(separator ? reply.slice(0, separator.start) : reply);
  return { beats: beats.map(formatBeatLine), prose: (separator ? reply.slice(separator.end) : prose).trim() };
}
