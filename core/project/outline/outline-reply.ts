/** Replies that hold volumes or chapters: models set labels in bold, number beats, leave bullets out and put titles in 《》. */
import { tidyReply, withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";

const BULLET = "(?:[-*•]|\\d+\\s*[.、)])\\s*";
const BEAT = "节拍(?:\\s*[0-9一二三四五六七八九十]+)?\\s*[:：]";
/** Without a bullet it takes the bar between two parts of a beat: the line may be prose. */
const BEAT_START_RE = new RegExp(`^\\s*(?:${BULLET}${BEAT}|${BEAT}(?=.*[｜|]))`);
const CLUE_START_RE = new RegExp(`^\\s*(?:${BULLET})?伏笔\\s*[:：]\\s*(?=[埋收])`);

export const VOLUME_NUMBER_RE = /第\s?[0-9０-９一二三四五六七八九十百千]+\s?卷/;

export function withPlainBeats(lines: readonly string[]): string[] {
  return lines.map((line) => {
    const bare = withoutBold(line);
    if (BEAT_START_RE.test(bare)) return bare.replace(BEAT_START_RE, "- 节拍：");
    return CLUE_START_RE.test(bare) ? bare.replace(CLUE_START_RE, "- 伏笔：") : line;
  });
}

/** Chapters stand under "### " here, on whatever level the model set them below their volume. */
export function outlineReplyLines(reply: string): string[] {
  const lines = withPlainBeats(splitLines(tidyReply(reply))).map((line) =>
    line.replace(/^(#{2,4} (?:第[^《》]{1,12}章\s*)?)《([^《》]+)》$/, "$1$2"),
  );
  const isChapter = (line: string) => line.startsWith("### ") && !VOLUME_NUMBER_RE.test(line);
  const isLowered = !lines.some(isChapter) && lines.some((line) => line.startsWith("#### "));
  return isLowered ? lines.map((line) => line.replace(/^#(?=###? )/, "")) : lines;
}
