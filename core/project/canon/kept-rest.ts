/**
 * A model is to write a section's whole new text. Often it writes only what changes, and says of the rest that it stays, or says
 * nothing. What becomes of the rest is told by the two texts, not by such words:
 *
 * 1. A whole text takes the old one's place as the model wrote it: prose that is new, mostly copies, or most of the section. Where
 *    the author wants less, any text is whole that doesn't speak of the rest.
 * 2. Any other text is a part. Its sub-headings, volumes, labels, points and paragraphs take the places of their counterparts, new
 *    ones come behind, and the rest stays.
 * 3. A line that only says what stays or goes is no text.
 */
import { fieldLine } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { isLeftAsIs, isToldGone, speaksOfOld, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { isVersionOf } from "../../text/text-overlap.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";

interface Piece {
  /** A sub-heading or volume, a point or label, or a paragraph. */
  kind: "part" | "point" | "prose";
  line: string;
  /** Its title or label, if it has one. */
  name: string;
  /** Blank lines above it. */
  gap: number;
  below: Piece[];
  /** Its counterpart in the other text. */
  same?: Piece;
}

type Pieces = readonly Piece[];

/** Stands for each line that speaks of the old text. */
const REST = "- ……";
const CHANGE_MARK_RE =
  /(?<=^#+ )(?:更新|修改|新增)[：:]\s*|\*\*【(?:新增|修改)】\*\*\s*|[（(【](?:新增|修改|更新)[）)】]/;

/** The section's new text. `isCut` when the author wants less of it. */
export function withKeptRest(old: string, next: string, isCut = false): string {
  // A volume is no part of a text that has none.
  if (findBoldLabelBlocks(next).length > 0 && findBoldLabelBlocks(old).length === 0) return next;
  const kept = splitLines(old);
  const written = splitLines(next);
  const lines = written.flatMap(readerOf(kept, written));
  return textOf(merged(piecesOf(kept), piecesOf(lines), isCut)).trim();
}

/** Reads a line as the old text would have it. The author's own lines speak of nothing. */
function readerOf(kept: readonly string[], next: readonly string[]): (line: string) => string[] {
  const own = new Set(kept);
  const headings = new Map(kept.flatMap((line) => (headingLevel(line) > 0 ? [[titleOf(line), line]] : [])));
  // （其余小节不变） speaks of the document where the section has no parts.
  const isElsewhere = [...kept, ...next].some((line) => headingLevel(line) > 0) ? /人物|角色/ : /小节|人物|角色/;
  return (line) => {
    if (own.has(line)) return [line];
    if (/^\s*[-*_]{3,}\s*$/.test(line)) return [];
    // 原有内容保留，补充：会下雪。
    const [, remark = "", added = ""] = /^([^：:]{4,30}[：:])\s*([^\s）)].*)$/s.exec(line) ?? [];
    if (/[补新追增添]/.test(remark) && speaksOfOld(remark)) return [REST, added];
    // "- 性格：不变", "- 性格：冷（不变）"
    const { value = "" } = labelled(line) ?? {};
    if (speaksOfOld(line) || isLeftAsIs(value) || withoutLeftNote(value) !== value) {
      return isElsewhere.test(line) ? [] : [line.replace(/\S.*/s, REST)];
    }
    const plain = line.replace(CHANGE_MARK_RE, "").trimEnd();
    return [headings.get(titleOf(plain)) ?? plain];
  };
}

/** "1. 身份：剑客" and "**身份**：剑客" have a label, too. */
function labelled(line: string): { label: string; value: string } | undefined {
  return fieldLine(`- ${withoutMark(withoutBold(line))}`) ?? undefined;
}

function piecesOf(lines: readonly string[]): Piece[] {
  const all: Piece[] = [];
  let open: { level: number; piece?: Piece; below: Piece[] }[] = [{ level: 0, below: all }];
  let gap = 0;
  for (const line of lines) {
    const last = open.at(-1)?.piece;
    const isIndented = /^\s/.test(line);
    const isListed = /^\s*\|/.test(line) || listItem(line) !== undefined || labelled(line) !== undefined;
    if (!line.trim()) gap++;
    else if (isIndented && !isListed && last && last.kind !== "part") last.line += `\n${line}`;
    else {
      const volume = findBoldLabelBlocks(line)[0]?.label;
      const heading = volume ? 3 : headingLevel(line);
      const title = volume || titleOf(line) || /^\|([^|]+)\|/.exec(line)?.[1] || labelled(line)?.label || "";
      const name = title.replace(/[^\p{L}\p{N}]/gu, "") || (line.startsWith("|") ? "|" : "");
      // The document's own title has no parts.
      const kind = heading > 1 ? "part" : isListed ? "point" : "prose";
      const level = heading > 1 ? heading : 7 + Number(isIndented);
      const piece: Piece = { kind, line, name, gap, below: [] };
      open = open.filter((above) => above.level < level);
      open.at(-1)?.below.push(piece);
      open.push({ level, piece, below: piece.below });
      gap = 0;
    }
  }
  return all;
}

function textOf(pieces: Pieces): string {
  return pieces.map(({ gap, line, below }) => `${"\n".repeat(gap)}${line}\n${textOf(below)}`).join("");
}

/** The new pieces alone where they are a whole text, else the old ones with the new in their places. */
function merged(old: Pieces, next: Pieces, isCut: boolean): Piece[] {
  if (isWhole(old, next, isCut)) {
    const text = withoutRest(withoutClosing(next));
    return text.map((piece, at) => (at === 0 && old[0] ? { ...piece, gap: old[0].gap } : piece));
  }
  const given = withCounterparts(old, withoutRest(next));
  const all = old.flatMap((piece) => {
    const changed = given.find(({ same }) => same === piece);
    return changed ? written(changed, isCut) : [piece];
  });
  for (const piece of given.filter(({ same }) => !same)) {
    const lines = all.filter(({ kind }) => kind !== "part").length;
    const behind = all.findLastIndex(({ kind }) => kind === piece.kind) + 1;
    all.splice(behind || lines, 0, ...written(piece, isCut));
  }
  return all;
}

const isRest = (piece?: Piece) => piece?.line.trim() === REST;
const withoutRest = (pieces: Pieces) => pieces.filter((piece) => !isRest(piece));
/** Without a last line on the rest. Alone below a heading it stands for what is there. */
function withoutClosing(pieces: Pieces): Piece[] {
  const last = pieces.at(-1);
  if (!last || isRest(last)) return pieces.slice(0, Math.max(1, pieces.length - 1));
  return [...pieces.slice(0, -1), { ...last, below: withoutClosing(last.below) }];
}

const isMost = (some: Pieces, all: Pieces) => some.length * 2 > all.length;
const isCopy = (piece: Piece) => piece.same !== undefined && wordsOf(piece) === wordsOf(piece.same);
const isProse = ({ kind }: Piece) => kind === "prose";
const isEmptyLabel = ({ line, below }: Piece) => labelled(line)?.value === "" && below.length === 0;
/** "- 弱点：（已删除）", or that alone below its heading. */
const isGone = ({ line, below }: Piece): boolean =>
  isToldGone(line) || isToldGone(labelled(line)?.value ?? "") || (below.length > 0 && below.every(isGone));
const speaksOfRest = (pieces: Pieces): boolean =>
  pieces.some((piece) => isRest(piece) || isGone(piece) || speaksOfRest(piece.below));

/** The new piece as it stands in the old text. */
function written(piece: Piece, isCut: boolean): Piece[] {
  const { same, kind, line } = piece;
  if (isGone(piece)) return [];
  const gap = same?.gap ?? Math.max(piece.gap, Number(kind === "part"));
  const below = merged(same?.below ?? [], piece.below, isCut);
  return [{ ...piece, line: same && kind !== "part" ? inStyleOf(same.line, line) : line, gap, below }];
}

/** Whether the new pieces are all that there should be. Changes in parts alone are none, however many parts have one. */
function isWhole(old: Pieces, next: Pieces, isCut = false): boolean {
  const text = withoutClosing(next);
  const given = withCounterparts(old, withoutRest(text));
  // No entry of a ledger goes unsaid.
  if (given.length === 0 || given.some(isGone) || old.some(({ line }) => line.startsWith("## "))) return false;
  // An empty label stands for a text that was to go.
  if (given.every((piece) => !piece.same && (isProse(piece) || isEmptyLabel(piece)))) return !isRest(next[0]);
  if (speaksOfRest(text)) return false;
  const isCopied = isMost(given.filter(isCopy), given);
  // Behind a whole section the reply may speak of the rest of the document.
  if (speaksOfRest(next)) return isCopied && (isCut || isMost(given, old));
  const inPart = given.filter(({ same, below }) => same && below.length > 0 && !isWhole(same.below, below));
  return isCut || isCopied || (isMost(given, old) && !isMost(inPart, given));
}

function wordsOf({ line, below }: Piece): string {
  return (withoutMark(line) + textOf(below)).replace(/[^\p{L}\p{N}]/gu, "");
}

/** Of several with one name, such as relations, none is surely the one that has changed. */
function withCounterparts(old: Pieces, next: Pieces): Piece[] {
  const given = next.map((piece) => inFormOf(old, piece));
  const free = new Set(old);
  return given.map((piece) => {
    const { kind, name } = piece;
    const alike = [...free].filter((other) => other.kind === kind && other.name === name);
    const isOnly = name && alike.length === 1 && given.filter((other) => other.name === name).length === 1;
    const same = isOnly ? alike[0] : alike.find((other) => isVersionOf(wordsOf(other), wordsOf(piece)));
    if (same) free.delete(same);
    return { ...piece, same };
  });
}

/** "- 外貌：右眼失明" where there is a heading for it, and the other way round. */
function inFormOf(old: Pieces, piece: Piece): Piece {
  const same = old.find(({ name }) => name && name === piece.name);
  if (!same || (same.kind === "part") === (piece.kind === "part")) return piece;
  if (same.kind === "part") {
    return { ...same, below: [...piecesOf([labelled(piece.line)?.value ?? ""]), ...piece.below] };
  }
  const text = textOf(withoutRest(piece.below)).trim();
  return { ...same, ...(text && { line: `- ${piece.name}：${text}`, below: [] }) };
}

/** The author's mark and label, whatever the model has made of them. */
function inStyleOf(old: string, next: string): string {
  // It may have another number now.
  if ([old, next].every((line) => /^[（(]?\d/.test(line))) return next;
  const label = labelled(old) && labelled(next);
  const [opening = ""] = (label ? /^[^：:]*[：:](?:\*\*)?\s*/ : /^\s*(?:[-*•]\s+)?/).exec(old) ?? [];
  return opening + (label ? label.value : withoutMark(next));
}
