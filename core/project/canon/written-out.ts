/** What a reply says of the old text instead of writing it, written out: behind 一天换五千块。（其余照旧） stands the rest again. */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { closestFinder } from "../../text/old-versions.ts";
import { withCounterparts } from "./counterparts.ts";
import { withKeptSentences } from "./kept-sentences.ts";
import { inStyleOf } from "./merged-pieces.ts";
import { isOnSentence, isRest, leavesOutText, withoutWordsOnOld } from "./reply-remarks.ts";
import { type Piece, type Pieces, piecesOf, REST_MARK, wordsOf } from "./text-pieces.ts";

export function writtenOut(old: Pieces, written: Pieces): Piece[] {
  const named = withNamedPieces(old, written).map((piece) => leftAsItIs(old, piece));
  if (!named.some(leavesOutText)) return named;
  const reply = withRemarksBelow(named);
  const findLine = lineFinder(old);
  return withCounterparts(old, reply).flatMap(({ same, ...piece }, at) => {
    if (isOnSentence(piece)) return at > 0 ? [] : [piece];
    const before = same ?? findLine(piece);
    const next = { ...piece, below: writtenOut(before?.below ?? [], piece.below) };
    const text = withoutWordsOnOld(piece.line, before?.line ?? "");
    const isWhole = text === piece.line && !isOnSentence(reply[at + 1]);
    if (piece.kind === "part" || isWhole) return [next];
    // Nobody knows then what it leaves out, and so all that is there stays.
    if (!before) return [...piecesOf([REST_MARK]), { ...next, line: text }];
    return [{ ...next, line: inStyleOf(before.line, text, withKeptSentences) }];
  });
}

/** （第一段不变） above a new second paragraph, 2-8. 不变 below a new first point: with the old ones in their places the text is whole. */
function withNamedPieces(old: Pieces, reply: Pieces): Pieces {
  if (!reply.some(isRest)) return reply;
  const all = reply.map((piece) => (isRest(piece) ? piecesCalled(old, piece.line) : [piece]));
  const named = all.flat();
  const isWhole = all.every((pieces) => pieces.length > 0) && named.length === old.length;
  return isWhole ? named : reply;
}

/** 前两段, 末段 */
const AT_EDGE_RE = new RegExp(`([前后末])面?(${NUMERAL_PATTERN})?([段条点项])`);
/** 第三段, 2-8. */
const BY_NUMBER_RE = new RegExp(`(${NUMERAL_PATTERN})(?:[~～—–至到、和-]{1,2}第?(${NUMERAL_PATTERN}))?([段条点项.、])`);

function piecesCalled(old: Pieces, remark: string): Pieces {
  const alike = (unit: string) =>
    old.filter(({ kind, isTableHead }) => kind === (unit === "段" ? "prose" : "point") && !isTableHead);
  const [, edge, count = "一", edgeUnit = ""] = AT_EDGE_RE.exec(remark) ?? [];
  const many = parseChineseNumber(count) ?? 1;
  if (edge) return edge === "前" ? alike(edgeUnit).slice(0, many) : alike(edgeUnit).slice(-many);
  const [, first = "", last = first, unit = ""] = BY_NUMBER_RE.exec(remark) ?? [];
  const [from, to] = [first, last].map((number) => parseChineseNumber(number) ?? 0);
  return from && to ? alike(unit).slice(from - 1, to) : [];
}

/** "- 性格：不变" and "### 外貌" above （不变） stand for the old pieces. */
function leftAsItIs(old: Pieces, piece: Piece): Piece {
  const isOnAll = piece.name !== "" && (isRest(piece) || (piece.below.length > 0 && piece.below.every(isRest)));
  return (isOnAll && old.find(({ name }) => name === piece.name)) || piece;
}

/** （后一句不变） may stand above its paragraph, too. Above a sub-heading it speaks of what stands there in the old text. */
function withRemarksBelow(reply: Pieces): Pieces {
  const first = reply.findIndex((piece) => !isOnSentence(piece));
  const text = reply[first];
  return text && text.kind !== "part" ? [text, ...reply.slice(0, first), ...reply.slice(first + 1)] : reply;
}

/** A few words are no version of a paragraph, but there may be one that has them. */
function lineFinder(old: Pieces): (piece: Piece) => Piece | undefined {
  const lines = old.filter(({ kind }) => kind !== "part");
  const closest = closestFinder(lines.map(wordsOf));
  return ({ kind, name, line }) => {
    const found = lines.length === 1 ? lines[0] : lines[closest(line) ?? -1];
    return name || kind !== found?.kind ? undefined : found;
  };
}
