/**
 * Plain text from the markup of an encyclopedia. Pages are long and anybody may write them: whatever looks for a closing
 * mark walks on from the last one, and nothing is gone through twice.
 */
import { splitNameParts } from "../../project/bible/person-names.ts";
import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";

/** What the longest work page is read to. */
const SOURCE_MAX = 100_000;
const MIN_PARAGRAPH = 6;
const INTRO_MAX = 120;
/** Links stand in the captions of pictures, which are links themselves. */
const LINK_DEPTH_MAX = 20;

const ENTITIES: ReadonlyMap<string, string> = new Map([
  ["&nbsp;", " "],
  ["&amp;", "&"],
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&quot;", '"'],
  ["&#39;", "'"],
  ["&mdash;", "—"],
  ["&middot;", "·"],
]);

export function wikitextToPlain(source: string): string {
  let text = withoutSpans(normalizeNewlines(source.slice(0, SOURCE_MAX)), "<!--", "-->");
  text = withoutNested(text, /(\{\{|\}\})/, "{{", "}}");
  text = withoutReferences(text).replace(/<\/?[a-z][^<>]*>/gi, "");
  text = withoutNested(text, /(\{\||\|\})/, "{|", "|}");
  text = withLinkTexts(text)
    .replace(/\[https?:\/\/[^\s[\]]+\s([^[\]]*)\]/gi, (_, label: string) => label.trim())
    .replace(/'{2,5}/g, "");
  const lines = text.split("\n").map((line) => headingOf(line) ?? line.replace(/^[*#:;]+[ \t]*/, "- ").trimEnd());
  const decoded = lines.join("\n").replace(/&(?:[a-z]{2,6}|#39);/g, (entity) => ENTITIES.get(entity) ?? entity);
  return decoded.replace(/\n{3,}/g, "\n\n").trim();
}

/**
 * The paragraph in which a page says who somebody is. Undefined unless it says that he belongs to the work: this keeps
 * people of other works out.
 */
export function introFromPage(source: string, sourceWork: string): string | undefined {
  const firstHeading = source.startsWith("==") ? 0 : source.indexOf("\n==");
  const plain = wikitextToPlain(firstHeading < 0 ? source : source.slice(0, firstHeading));
  const heading = splitLines(plain).findIndex((line) => sectionTitle(line) !== null);
  const lead = splitLines(plain).slice(0, heading < 0 ? undefined : heading);
  const paragraphs = lead.join("\n").split(/\n\n/).map(collapseBlanks);
  const intro = paragraphs.find((paragraph) => paragraph.length >= MIN_PARAGRAPH);
  if (!intro?.includes(splitNameParts(sourceWork).base) || !/角色|人物/.test(intro)) return undefined;
  return truncateWithEllipsis(intro, INTRO_MAX);
}

/** Takes out what stands between the marks, with them. */
function withoutSpans(text: string, opening: string, closing: string): string {
  let kept = "";
  let position = 0;
  for (let start = text.indexOf(opening); start >= 0; start = text.indexOf(opening, position)) {
    const end = text.indexOf(closing, start + opening.length);
    if (end < 0) break;
    kept += text.slice(position, start);
    position = end + closing.length;
  }
  return kept + text.slice(position);
}

/** The same for marks that may stand within each other. `marks` finds both; one that is never closed stays. */
function withoutNested(text: string, marks: RegExp, opening: string, closing: string): string {
  const parts: string[] = [];
  /** For each open mark, how many parts came before it. */
  const open: number[] = [];
  for (const part of text.split(marks)) {
    const start = part === closing ? open.pop() : undefined;
    if (part === opening) open.push(parts.length);
    if (start === undefined) parts.push(part);
    else parts.length = start;
  }
  return parts.join("");
}

function withoutReferences(text: string): string {
  const source = text.replace(/<ref\s[^<>]*\/>/gi, "");
  const opening = /<ref(?:\s[^<>]*)?>/gi;
  let kept = "";
  let position = 0;
  for (let match = opening.exec(source); match; match = opening.exec(source)) {
    const end = source.indexOf("</ref>", opening.lastIndex);
    if (end < 0) break;
    kept += source.slice(position, match.index);
    position = end + "</ref>".length;
    opening.lastIndex = position;
  }
  return kept + source.slice(position);
}

/** Links become what they show; pictures and categories show nothing. */
function withLinkTexts(text: string): string {
  const open: string[] = [];
  let written = "";
  for (const part of text.split(/(\[\[|\]\])/)) {
    if (part === "[[" && open.length < LINK_DEPTH_MAX) {
      open.push(written);
      written = "";
    } else if (part === "]]" && open.length > 0) {
      const isHidden = /^\s?(?:File|Image|文件|檔案|图像|圖像|Category|分类|分類)\s?:/i.test(written);
      written = (open.pop() ?? "") + (isHidden ? "" : written.slice(written.indexOf("|") + 1));
    } else {
      written += part;
    }
  }
  return [...open, written].join("[[");
}

/** "== 经历 ==" as a heading of its own, with room around it. */
function headingOf(line: string): string | undefined {
  const written = line.trim();
  if (!written.startsWith("==") || !written.endsWith("==")) return undefined;
  const title = trimEndOf(written.replace(/^=+/, ""), "= \t").trim();
  return title ? `\n## ${title}\n` : undefined;
}
