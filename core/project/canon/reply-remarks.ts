/**
 * What a reply says of the old text, instead of writing it: that it stays, or goes. （其余不变） is no text, and "### 外貌" above
 * （已删除） no new one.
 */
import {
  areOthersLeftAsIs,
  isLeftAsIs,
  isRestLeftAsIs,
  isTextLeftAsIs,
  isToldGone,
  speaksOfOld,
  tellsChange,
  withoutLeftNote,
} from "../../text/left-as-is.ts";
import { lettersOf } from "../../text/letters.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { tellTheSame } from "../../text/old-versions.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { labelled, type Piece, type Pieces, piecesOf, REST_MARK } from "./text-pieces.ts";

/** The pieces of a reply with headings and labels as the author has them, and a "rest" for each line about the old text. */
export function replyPieces(old: string, reply: string): Piece[] {
  const lines = splitLines(reply).flatMap(lineReader(old));
  const end = lines.findLastIndex((line) => line.trim() && !line.trim().startsWith(REST_MARK)) + 1;
  const closing = lines.slice(end).filter((line) => line.trim());
  // Alone below a title they stand for what is there. Else they speak of all that is above them, not of the last part.
  const isOnPart = isTitle(lines[end - 1] ?? "") || closing.some((line) => /[段句]/.test(line));
  return isOnPart ? piecesOf(lines) : [...piecesOf(lines.slice(0, end)), ...piecesOf(closing)];
}

const RULE_RE = /^\s*[-*_]{3,}\s*$/;

/** Answers a line as the author would write it, and behind a `REST_MARK` one that speaks of his text. */
function lineReader(old: string): (line: string) => string[] {
  const ownLines = splitLines(old);
  const own = new Set(ownLines);
  const ownLabels = new Set(ownLines.flatMap((line) => lettersOf(labelled(line)?.label ?? titleOf(line)) || []));
  // "- 目标：维持现状" is no remark on a field that the old text hasn't. "- 性格、目标：不变" is one on two that it has.
  const isNewField = (line: string) => {
    const { label = "", value = "" } = labelled(line) ?? {};
    const isOwn = [label, ...label.split(/[、/和与及]/)].some((name) => ownLabels.has(lettersOf(name)));
    return value !== "" && !isOwn && !areOthersLeftAsIs(line);
  };
  const withOwnTitle = ownTitles(ownLines);
  return (line) => {
    if (own.has(line)) return [line];
    const [text] = withoutOwnMarks(line);
    if (text === undefined) return [];
    const written = withOwnTitle(text);
    if (isNewField(written)) return [written];
    const addition = additionBehindRemark(line);
    if (addition) return addition;
    return [isOnOld(line, old) ? line.replace(/\S/, `${REST_MARK}$&`) : written];
  };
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

const CHANGE_MARK_RE =
  /(?<=^#+ )(?:更新|修改|新增)[：:]\s*|\*\*【(?:新增|修改)】\*\*\s*|[（(【](?:新增|修改|更新)[）)】]/;

/** A line without the model's （新增）; none for a line of dashes between what has changed. */
export function withoutOwnMarks(line: string): string[] {
  return RULE_RE.test(line) ? [] : [line.replace(CHANGE_MARK_RE, "").trimEnd()];
}

/** 原有内容保留，补充：会下雪。 */
function additionBehindRemark(line: string): [remark: string, text: string] | undefined {
  const [, remark = "", text = ""] = /^([^：:]{4,30}[：:])\s*([^\s）)].*)$/s.exec(line) ?? [];
  return /[补新追增添]/.test(remark) && speaksOfOld(remark) ? [REST_MARK + remark, text] : undefined;
}

/** （其余不变）, "- ……", "2-8. 不变", "- 性格：不变", "- 性格：冷（不变）" */
function isOnOld(line: string, old: string): boolean {
  const text = withoutAsides(line);
  const { value = "" } = labelled(text) ?? {};
  const isLeft =
    speaksOfOld(text) || isLeftAsIs(withoutMark(text)) || isLeftAsIs(value) || withoutLeftNote(value) !== value;
  return isLeft || (text !== line && !hasWords(text)) || isInstruction(line, old);
}

/** 删去“平台的罚款逼着骑手卖时间。”，前一句保留。 */
function isInstruction(line: string, old: string): boolean {
  const quotes = line.match(/“[^”]+”|「[^」]+」/g) ?? [];
  const isOnOld = quotes.length === 0 || quotes.some((quote) => old.includes(quote.replace(/^[“「]|[”」]$/g, "")));
  return isOnOld && tellsChange(quotes.reduce((text, quote) => text.replace(quote, ""), line));
}

const isTitle = (line: string) => piecesOf([line])[0]?.kind === "part";
const hasWords = (line: string) => /[\p{L}\p{N}]/u.test(withoutMark(line));

const ASIDE_RE = /[*_]?(?:[（(【[]([^（()）【】[\]]{2,60})[）)】\]]|<!--([^<>]{2,60})-->)[*_]?/g;
const EDGE_RE = /^[^。！？!?，,；;…—]{4,40}[。，,；;]|[^。！？!?，,；;…—]{4,30}[。…]*$/g;

/**
 * 一天换五千块。（抽成的说法照旧） without the remark, or with a line break for one between two sentences. Without brackets 其余照旧
 * may well be the story's: it counts in a part of the `old` line alone, if that is known, and nowhere if there is none.
 */
export function withoutWordsOnOld(line: string, old?: string): string {
  if (isTitle(line)) return line;
  const text = withoutAsides(line, old);
  const open = text.replace(EDGE_RE, (said) => {
    const others = text.replace(said, "");
    const isPart = hasWords(others) && (old === undefined || (old !== "" && tellTheSame(others, old)));
    return isPart && (isTextLeftAsIs(said) || isRestLeftAsIs(said)) ? "\n" : said;
  });
  return open === line ? line : open.trimEnd();
}

function withoutAsides(line: string, old = ""): string {
  return line.replace(ASIDE_RE, (aside, inBrackets = "", inComment = "") => {
    // “听得越多，忘得越多”保留 speaks of a sentence.
    const said: string = (inBrackets || inComment).replace(/“[^”]+”|「[^」]+」/g, "句");
    const isRemark = said.split(/[，,；;。]/).some((part) => isRestLeftAsIs(part) || isTextLeftAsIs(part));
    return isRemark && !old.includes(aside) ? "\n" : aside;
  });
}

/** Whether it says, or something below it, that some of its own old version stays. */
export function leavesOutText(piece: Piece): boolean {
  const isOpen = isRest(piece) ? isOnSentence(piece) : withoutWordsOnOld(piece.line) !== piece.line;
  return isOpen || piece.below.some(leavesOutText);
}

export const isRest = (piece?: Piece) => piece?.kind === "rest";

/** （后一句不变） speaks of one paragraph. */
export const isOnSentence = (piece?: Piece) => isRest(piece) && /句/.test(piece?.line ?? "");

export function withoutRest(pieces: Pieces): Piece[] {
  return pieces.filter((piece) => !isRest(piece)).map((piece) => ({ ...piece, below: withoutRest(piece.below) }));
}

/** Without the last lines on the rest, which may be no more than polite. */
export function withoutClosing(pieces: Pieces): Pieces {
  return pieces.slice(0, pieces.findLastIndex((piece) => !isRest(piece)) + 1);
}

/** "- 弱点：（已删除）", or that alone below its heading. */
export function isToGo({ line, below }: Piece): boolean {
  return isToldGone(line) || isToldGone(labelled(line)?.value ?? "") || (below.length > 0 && below.every(isToGo));
}

/** （其他小节不变） speaks of the document. */
const isOnOthers = ({ line }: Piece) => /小节|人物|角色/.test(line);

export function speaksOfOldText(pieces: Pieces): boolean {
  return pieces.some((piece) => (isRest(piece) && !isOnOthers(piece)) || isToGo(piece) || speaksOfOldText(piece.below));
}

/** Without the pieces that only say that something is to go. */
export function withoutGone(pieces: Pieces): Piece[] {
  return pieces.filter((piece) => !isToGo(piece)).map((piece) => ({ ...piece, below: withoutGone(piece.below) }));
}
