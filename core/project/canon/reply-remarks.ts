/**
 * What a reply says of the old text, instead of writing it: that it stays, or goes. （其余不变） is no text, and "### 外貌" above
 * （已删除） no new one.
 */
import { isLeftAsIs, isToldGone, speaksOfOld, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { labelled, type Piece, type Pieces, piecesOf, REST_LINE } from "./text-pieces.ts";

/** The pieces of a reply with headings and labels as the author has them, and a "rest" for each line about the old text. */
export function replyPieces(old: string, reply: string): Piece[] {
  const ownLines = splitLines(old);
  const replyLines = splitLines(reply);
  const own = new Set(ownLines);
  const withOwnTitle = ownTitles(ownLines);
  // （其余小节不变） speaks of the document where the section has no parts.
  const hasParts = [...ownLines, ...replyLines].some((line) => headingLevel(line) > 0);
  const otherSections = hasParts ? /人物|角色/ : /小节|人物|角色/;
  const read = (line: string): string[] => {
    if (own.has(line)) return [line];
    if (/^\s*[-*_]{3,}\s*$/.test(line)) return [];
    const added = addedBehindRemark(line);
    if (added) return [REST_LINE, added];
    if (!speaksOfOld(line) && !isValueLeft(line)) return [withOwnTitle(withoutChangeMark(line))];
    return otherSections.test(line) ? [] : [line.replace(/\S.*/s, REST_LINE)];
  };
  return piecesOf(replyLines.flatMap(read));
}

/** "## 外貌" as "### 外貌", and "- **身份**：剑客" as "- 身份：剑客", where the author writes them so. */
function ownTitles(ownLines: readonly string[]): (line: string) => string {
  const headings = new Map(ownLines.flatMap((line) => (headingLevel(line) > 0 ? [[titleOf(line), line]] : [])));
  const plainLabels = new Set(ownLines.flatMap((line) => (line.includes("**") ? [] : (labelled(line)?.label ?? []))));
  return (line) => {
    const isBold = withoutMark(line).startsWith("**");
    if (isBold && plainLabels.has(labelled(line)?.label ?? "")) return line.replace("**", "").replace("**", "");
    return headings.get(titleOf(line)) ?? line;
  };
}

function withoutChangeMark(line: string): string {
  const mark = /(?<=^#+ )(?:更新|修改|新增)[：:]\s*|\*\*【(?:新增|修改)】\*\*\s*|[（(【](?:新增|修改|更新)[）)】]/;
  return line.replace(mark, "").trimEnd();
}

/** 原有内容保留，补充：会下雪。 */
function addedBehindRemark(line: string): string | undefined {
  const [, remark = "", added] = /^([^：:]{4,30}[：:])\s*([^\s）)].*)$/s.exec(line) ?? [];
  return /[补新追增添]/.test(remark) && speaksOfOld(remark) ? added : undefined;
}

/** "- 性格：不变", "- 性格：冷（不变）" */
function isValueLeft(line: string): boolean {
  const { value = "" } = labelled(line) ?? {};
  return isLeftAsIs(value) || withoutLeftNote(value) !== value;
}

export const isRest = (piece?: Piece) => piece?.kind === "rest";

export function withoutRest(pieces: Pieces): Piece[] {
  return pieces.filter((piece) => !isRest(piece));
}

/** "- 弱点：（已删除）", or that alone below its heading. */
export function isToGo({ line, below }: Piece): boolean {
  return isToldGone(line) || isToldGone(labelled(line)?.value ?? "") || (below.length > 0 && below.every(isToGo));
}

export function speaksOfOldText(pieces: Pieces): boolean {
  return pieces.some((piece) => isRest(piece) || isToGo(piece) || speaksOfOldText(piece.below));
}

/** Without a last line on the rest, which may be that of the document. Alone below a heading it stands for what is there. */
export function withoutClosing(pieces: Pieces): Piece[] {
  const last = pieces.at(-1);
  if (!last) return [];
  const others = pieces.slice(0, -1);
  if (isRest(last)) return others.length > 0 ? others : [last];
  return [...others, { ...last, below: withoutClosing(last.below) }];
}
