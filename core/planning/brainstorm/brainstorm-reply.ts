/** Reads a model's list of ideas. Models number it, bullet it, or just write line after line. */
import { withoutBold } from "../../text/generated-document.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { CONS, PROS } from "../../text/pros-and-cons.ts";
import { withoutRemarks } from "../../text/reply-frame.ts";
import { withoutTables } from "../../text/reply-tables.ts";
import { cutToLength } from "../../text/word-count.ts";
import { sumsUp } from "../../text/words-on-all.ts";
import type { BrainstormItem } from "./brainstorm-protocol.ts";

const BRAINSTORM_MAX_ITEMS = 10;
const BRAINSTORM_ITEM_MAX_CHARS = 500;
/** So many plain lines may be a list; more or fewer are a text. */
const LIST_LINES_MIN = 3;
const LIST_LINES_MAX = 15;

const NUMBER_MARKER_RE =
  /^\s*(?:#{2,4}\s)?(?:\d+\s*[.、．)]|[一二三四五六七八九十]{1,3}、|(?:方案|方向|走向|灵感|候选|提示词)\s?[0-9一二三四五六七八九十]{1,3}\s?[：:、.])\s*/;
/** At the line's beginning alone: further in, an idea counts its own points so. */
const BRACKETED_COUNT_RE = /^(?:[（(]?\d{1,2}[）)]|[①-⑳])\s*/;
const SIDES = [
  ["pros", new RegExp(`^[^\\p{L}\\p{N}]*(?:${PROS})\\s?[：:]\\s*`, "u")],
  ["cons", new RegExp(`^[^\\p{L}\\p{N}]*(?:${CONS})\\s?[：:]\\s*`, "u")],
] as const;
/** What stands apart below the last idea, and is said of all of them. 这几个人回来了 and 以上古大帝之名 are the idea's own. */
const OF_ALL_RE =
  /^(?:以上(?![古帝门])|这几(?:条[里中都可均各风]|[条个种](?:候选|方向|走向|点子|灵感|方案|简介|思路))|(?:提示|说明|备?注)[：:])/;
/** An idea's pro and con may have bullets of their own. */
const SIDE = `[^\\p{L}\\p{N}]{0,4}(?:${PROS}|${CONS})\\s?[：:]`;
const BULLET_MARKER_RE = new RegExp(`^\\s*[-*•]\\s+(?!${SIDE})`, "u");
/** 三叔反咬他。利：快；弊：吵 */
const INLINE_SIDE_RE = new RegExp(`([。！？；;，,（(]|[\\p{L}\\p{N}](?=\\s))\\s?(?=${SIDE})`, "gu");

export function parseBrainstormItems(reply: string, { withProsCons = false } = {}): BrainstormItem[] {
  const items: BrainstormItem[] = [];
  for (const raw of splitIdeas(withoutBold(withNumberedRows(withoutRemarks(reply))))) {
    const item: BrainstormItem = { text: "" };
    const lines = (withProsCons ? withSidesApart(raw) : raw).split("\n").filter((line) => {
      const [side, label = ""] = (withProsCons && SIDES.find(([, label]) => label.test(line))) || [];
      const text = line.replace(label, "").trim();
      // 弊：吵, and below it 风险：船家认得他
      if (side && text) item[side] = [item[side], text].filter(Boolean).join("；");
      return !side;
    });
    const text = lines.join("\n").trim();
    if (!text) continue;
    const isLong = text.length > BRAINSTORM_ITEM_MAX_CHARS;
    item.text = isLong ? `${cutToLength(text, BRAINSTORM_ITEM_MAX_CHARS).trimEnd()}……` : text;
    items.push(item);
    if (items.length === BRAINSTORM_MAX_ITEMS) break;
  }
  return items;
}

/** Each row of a table as an idea. */
function withNumberedRows(text: string): string {
  return withoutTables(text, (row) => {
    const isSide = ({ label }: { label: string }) => SIDES.some(([, side]) => side.test(`${label}：`));
    const idea = row.flatMap((cell) => (isSide(cell) ? [] : cell.value)).join("：");
    return [`1. ${idea}`, ...row.filter(isSide).map(({ label, value }) => `${label}：${value}`)];
  });
}

/** The pro and the con in lines of their own, without the marks that stood between them. */
function withSidesApart(idea: string): string {
  const lines = idea.split("\n").flatMap((line) => {
    const [text = "", ...sides] = line.replace(INLINE_SIDE_RE, "$1\n").split("\n");
    if (sides.length === 0) return line;
    const isBracketed = /[（(]$/.test(text);
    return [text, ...sides].map((part) => part.trimEnd().replace(isBracketed ? /[；;，,（()）]$/ : /[；;，,]$/, ""));
  });
  return lines.join("\n");
}

function splitIdeas(text: string): string[] {
  if (!text) return [];
  for (const marker of [NUMBER_MARKER_RE, BRACKETED_COUNT_RE, BULLET_MARKER_RE]) {
    const items = splitByItemMarker(text, marker);
    if (items.length > 1) return items;
  }
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  return lines.length >= LIST_LINES_MIN && lines.length <= LIST_LINES_MAX ? lines : [text];
}

/** What stands before the first marker belongs to no item. */
function splitByItemMarker(text: string, marker: RegExp): string[] {
  const items: string[][] = [];
  for (const line of text.split("\n")) {
    if (marker.test(line)) items.push([line.replace(marker, "")]);
    else items.at(-1)?.push(line);
  }
  const last = items.at(-1) ?? [];
  const end = last.findIndex((line, at) => (OF_ALL_RE.test(line) || sumsUp(withoutMark(line))) && last[at - 1] === "");
  if (end > 0) last.splice(end);
  return items.map((lines) => lines.join("\n").trim()).filter(Boolean);
}
