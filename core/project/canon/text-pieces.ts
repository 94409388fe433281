/**
 * A text as its pieces: sub-headings and volumes with what stands below them, the points of a list, the rows of a table,
 * paragraphs. Two versions of a text are compared piece by piece; written back, its pieces are the text again.
 */
import { fieldLine } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { lettersOf } from "../../text/letters.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";
import { isRow } from "./table-rows.ts";

export interface Piece {
  /** "part" for a sub-heading or a volume, "point" also for a labelled line or a row, "rest" for a remark behind a `REST_MARK`. */
  kind: "part" | "point" | "prose" | "rest";
  /** Its first line, and what is indented below it. */
  line: string;
  /** Its title or label, if it has one. */
  name: string;
  /** The titles of a table's columns, which say nothing by themselves. */
  isTableHead: boolean;
  /** Blank lines above it. */
  gap: number;
  below: Piece[];
}

export type Pieces = readonly Piece[];

/** Before what a reply says of the old text. Nobody can have written it. */
export const REST_MARK = "\0";

/** Below a part stands all up to the next of its level, below a point only what is indented. */
const POINT_LEVEL = 7;
const TABLE_RULE_RE = /^\s*\|[\s:|-]+$/;

export function piecesOf(lines: readonly string[]): Piece[] {
  const all: Piece[] = [];
  let open: { level: number; piece?: Piece; below: Piece[] }[] = [{ level: 0, below: all }];
  let gap = 0;
  for (const line of lines) {
    const above = open.at(-1)?.piece;
    if (!line.trim()) gap++;
    else if (above && goesOn(above, line)) {
      above.line += "\n".repeat(gap + 1) + line;
      above.isTableHead ||= TABLE_RULE_RE.test(line);
      gap = 0;
    } else {
      const piece = { ...readPiece(line), gap, below: [] };
      const level = piece.kind === "part" ? partLevel(line) : POINT_LEVEL + Number(/^\s/.test(line));
      open = open.filter((outer) => outer.level < level);
      const outer = open.at(-1);
      outer?.below.push(piece);
      // What stands below a point is about it.
      if (outer?.piece) outer.piece.name ||= lettersOf(withoutMark(outer.piece.line));
      open.push({ level, piece, below: piece.below });
      gap = 0;
    }
  }
  return all;
}

export function textOf(pieces: Pieces): string {
  return pieces.map(({ gap, line, below }) => `${"\n".repeat(gap)}${line}\n${textOf(below)}`).join("");
}

/** What it says, without marks and blanks. */
export function wordsOf({ line, below }: Piece): string {
  return lettersOf(withoutMark(line) + textOf(below));
}

/** "1. 身份：剑客" and "**身份**：剑客" have a label, too. 卷末，老周认了： has none. */
export function labelled(line: string): { label: string; value: string } | undefined {
  const field = fieldLine(`- ${withoutMark(withoutBold(line))}`);
  return field && !/[，,。！？!?；;]/.test(field.label) ? field : undefined;
}

const NUMBER_RE = /^[（(]?([0-9]{1,3})[.、．)）](?![0-9])/;

/** That of a point in a counted list. */
export function numberOf(line: string): number | undefined {
  const [, digits] = NUMBER_RE.exec(line) ?? [];
  return digits === undefined ? undefined : Number(digits);
}

/** 0 for a line that has no parts below it, such as the title of the whole document. */
function partLevel(line: string): number {
  if (findBoldLabelBlocks(line).length > 0) return 3;
  const level = headingLevel(line);
  // **照夜司** alone stands above what is told of it.
  const isBoldTitle = line.startsWith("**") && titleOf(line) !== "";
  return level > 1 ? level : isBoldTitle ? POINT_LEVEL - 1 : 0;
}

function isPoint(line: string): boolean {
  return isRow(line) || listItem(line) !== undefined || labelled(line) !== undefined;
}

/** The rule below the titles of a table belongs to them, an indented line to the point above it. */
function goesOn({ kind, line: above }: Piece, line: string): boolean {
  if (TABLE_RULE_RE.test(line)) return isRow(above);
  return kind !== "part" && kind !== "rest" && /^\s/.test(line) && !line.trim().startsWith(REST_MARK) && !isPoint(line);
}

function readPiece(line: string): Omit<Piece, "gap" | "below"> {
  const volume = findBoldLabelBlocks(line)[0]?.label;
  const firstCell = /^\s*\|([^|]+)\|/.exec(line)?.[1];
  const title = volume || titleOf(line) || firstCell || labelled(line)?.label || "";
  const kind = partLevel(line) > 0 ? "part" : isPoint(line) ? "point" : "prose";
  return { kind: line.trim().startsWith(REST_MARK) ? "rest" : kind, line, name: lettersOf(title), isTableHead: false };
}
