/** Markdown that stayed in the text. Platforms show it as it is. All of this runs over whole books: each step is linear. */
import { HAN, type ProofFinding } from "./finding.ts";

interface InlinePair {
  mark: string;
  pattern: RegExp;
  label: string;
}

const inlinePair = (mark: string, label: string): InlinePair => {
  const [character = ""] = mark;
  const escaped = mark.replaceAll("*", "\\*");
  return { mark, pattern: new RegExp(`${escaped}([^\\n${character}]+)${escaped}`, "g"), label };
};
const INLINE_PAIRS: readonly InlinePair[] = [
  inlinePair("**", "粗体标记"),
  inlinePair("__", "粗体标记"),
  inlinePair("~~", "删除线标记"),
  inlinePair("`", "行内代码标记"),
];

const HEADING_RE = /^[ \t]*#{1,6}[ \t]+/;
const QUOTE_RE = /^[ \t]*>[ \t]?/;
const FENCE_RE = /^[ \t]*```/;
const BULLET_RE = /^[ \t]*[-*+][ \t]+/;

const FIX = { rule: "markdown", severity: "warning", replacement: "" } as const;

/** Words are masked with the same stars: 你他**的，给老子**！ Emphasis has no half sentence in it, or is the whole line. */
function mayBeMaskedWords(text: string, mark: string, inner: string, start: number): boolean {
  if ((mark !== "**" && mark !== "__") || !/[，。！？]/.test(inner)) return false;
  const isBlank = (character: string | undefined) => character === " " || character === "\t" || character === "　";
  let before = start - 1;
  while (isBlank(text[before])) before--;
  let behind = start + inner.length + 2 * mark.length;
  while (isBlank(text[behind])) behind++;
  return [text[before], text[behind]].some((character) => character !== undefined && character !== "\n");
}

interface Link {
  /** The "!" of an image included. */
  start: number;
  textStart: number;
  textEnd: number;
  end: number;
}

const LINK_TARGET_END_RE = new RegExp(`[)\\n${HAN}]`, "g");

/** By hand: a pattern would look for the end of a link behind every single bracket. */
function findLinks(text: string): Link[] {
  const links: Link[] = [];
  let from = 0;
  for (let textEnd = text.indexOf("]("); textEnd >= 0; textEnd = text.indexOf("](", from)) {
    let textStart = -1;
    for (let at = textEnd - 1; at >= from && text[at] !== "]" && text[at] !== "\n"; at--) {
      if (text[at] === "[") textStart = at + 1;
    }
    from = textEnd + 1;
    if (textStart < 0) continue;
    // An address has no Chinese in it: [长剑](破损) is the author's own.
    LINK_TARGET_END_RE.lastIndex = textEnd + 2;
    const stop = LINK_TARGET_END_RE.exec(text);
    if (!stop) break;
    from = stop.index + 1;
    if (stop[0] !== ")") continue;
    const isImage = text[textStart - 2] === "!";
    links.push({ start: textStart - (isImage ? 2 : 1), textStart, textEnd, end: stop.index + 1 });
  }
  return links;
}

/** Three or more of one mark, with nothing but blanks between them. */
function isRuleLine(line: string): boolean {
  return /^[ \t]*[-*_]/.test(line) && /^(?:-{3,}|\*{3,}|_{3,})$/.test(line.replace(/[ \t]+/g, ""));
}

export function findMarkdown(text: string): ProofFinding[] {
  return [...inlineFindings(text), ...lineFindings(text), ...linkFindings(text)];
}

function inlineFindings(text: string): ProofFinding[] {
  return INLINE_PAIRS.flatMap(({ mark, pattern, label }) => {
    const message = `正文里残留${label}，平台后台会原样显示`;
    return [...text.matchAll(pattern)].flatMap(({ 0: pair, 1: inner = "", index: start }): ProofFinding[] => {
      const end = start + pair.length;
      if (mayBeMaskedWords(text, mark, inner, start)) {
        return [{ rule: "markdown", severity: "warning", message, start, end }];
      }
      return [
        { ...FIX, message, start, end: start + mark.length },
        { ...FIX, message, start: end - mark.length, end },
      ];
    });
  });
}

function lineFindings(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  for (let start = 0; start < text.length; ) {
    const next = text.indexOf("\n", start);
    const end = next < 0 ? text.length : next;
    let first = start;
    while (text[first] === " " || text[first] === "\t") first++;
    // Few lines begin with one of these, and only they are looked at.
    if (first < end && "#>`-*+_".includes(text.charAt(first))) {
      const line = text.slice(first, end);
      const marker =
        HEADING_RE.exec(line) ?? QUOTE_RE.exec(line) ?? (FENCE_RE.test(line) ? [line] : BULLET_RE.exec(line));
      if (marker) {
        const message = "正文里残留 Markdown 行首标记，平台后台会原样显示";
        findings.push({ ...FIX, message, start: first, end: first + marker[0].length });
      }
      if (isRuleLine(line)) {
        findings.push({ ...FIX, message: "正文里有 Markdown 分隔线，平台后台会原样显示", start, end });
      }
    }
    start = end + 1;
  }
  return findings;
}

function linkFindings(text: string): ProofFinding[] {
  const message = "正文里有 Markdown 链接/图片语法，平台后台会原样显示";
  return findLinks(text).flatMap(({ start, textStart, textEnd, end }) => [
    { ...FIX, message, start, end: textStart },
    { ...FIX, message, start: textEnd, end },
  ]);
}

/** The text without its marks. What they enclose stays, and so does every line. */
export function stripMarkdown(text: string): string {
  let stripped = text;
  for (const { mark, pattern } of INLINE_PAIRS) {
    const before = stripped;
    stripped = before.replace(pattern, (pair: string, inner: string, start: number) =>
      mayBeMaskedWords(before, mark, inner, start) ? pair : inner,
    );
  }
  return withoutLinks(stripped.split("\n").map(stripLine).join("\n"));
}

function stripLine(line: string): string {
  if (!/^[ \t]*[#>`*+_-]/.test(line)) return line;
  const quoted = line.replace(HEADING_RE, "").replace(QUOTE_RE, "");
  // First the whole line, or "- - -" would lose its first mark and stay a riddle.
  if (isRuleLine(quoted)) return "";
  const item = quoted.replace(BULLET_RE, "");
  return isRuleLine(item) || FENCE_RE.test(item) ? "" : item;
}

function withoutLinks(text: string): string {
  let kept = "";
  let from = 0;
  for (const { start, textStart, textEnd, end } of findLinks(text)) {
    kept += text.slice(from, start) + text.slice(textStart, textEnd);
    from = end;
  }
  return kept + text.slice(from);
}
