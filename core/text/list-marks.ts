/**
 * The marks before the lines of a list. Models have a dozen; the readers of replies know "- " and "1. " alone, so each other one
 * becomes one of these before anything is looked for.
 */
import { splitLines } from "./lines.ts";

const BULLET_RE = /^(\s*)(?:[•●▪◦·]\s*|\*\s+|[+–]\s+(?![0-9])|-(?![\s\->0-9]))(?=\S)/;
/** Behind 1） there may be a number. 1.5, 7、8 个人 and ①号楼 are something else, and **1.** in bold stays whole. */
const COUNT_RE =
  /^(\s*(?:- )?(?:\*\*)?)(?:[（(]?([0-9]{1,3})(?:\s?[)）]|\s?[.、．](?!\s*[0-9]))|([①-⑳])(?!号)[.、．]?)(?!\*\*[\s：:])\s*(?=\S)/;
const CIRCLED_ZERO = 0x245f;

export function withPlainMark(line: string): string {
  return line.replace(BULLET_RE, "$1- ").replace(COUNT_RE, (_, before: string, digits = "", circled = "") => {
    return `${before}${digits || circled.charCodeAt(0) - CIRCLED_ZERO}. `;
  });
}

/** For a reply that is read line by line. */
export function withPlainMarks(reply: string): string {
  return splitLines(reply).map(withPlainMark).join("\n");
}

/** From the outermost to the innermost. */
const COUNTS = [/^[0-9]{1,3}\s?[.、．](?!\s*[0-9])/, /^[（(]?[0-9]{1,3}\s?[)）]/, /^[①-⑳]/];

/** For a text that is kept. Below 1. a （1） or ① counts what belongs to it: as one more 1. it would stand beside it. */
export function withPlainOuterMarks(text: string): string {
  let outer = COUNTS.length;
  const lines = splitLines(text).map((line) => {
    const level = COUNTS.findIndex((mark) => mark.test(line));
    if (line.startsWith("#")) outer = COUNTS.length;
    if (level > outer) return line;
    if (level >= 0) outer = level;
    return withPlainMark(line);
  });
  return lines.join("\n");
}

/** What stands behind the mark of a list line; nothing for another line. In a list, 1、3 章之内 is one. */
export function listItem(line: string): string | undefined {
  return /^\s*(?:-(?!-)|[0-9]{1,3}(?:\.(?![0-9])|、))(.*)$/s.exec(withPlainMark(line))?.[1]?.trim();
}

/** Models set pictures before headings, labels and verdicts: "✅ 通过", "1️⃣ 开篇". */
const PICTURES_RE = /^(?:\s*(?:[0-9]\uFE0F?\u20E3|\p{Extended_Pictographic}\uFE0F?))+\s*/u;

export function withoutPictures(text: string): string {
  return text.replace(PICTURES_RE, "");
}

export function withoutMark(line: string): string {
  return withPlainMark(line)
    .replace(/^\s*(?:-|[0-9]{1,3}\.(?![0-9]))/, "")
    .trim();
}
