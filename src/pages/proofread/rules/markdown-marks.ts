/** Markdown that stayed in the text. Platforms show it as it is. All of this runs over whole books: each step is linear. */
import { HAN, hasHan, type ProofFinding } from "./finding.ts";

interface InlinePair {
  mark: string;
  pattern: RegExp;
  label: string;
}

/** Longer runs are no emphasis: 姓名：____ is a form to fill in, my__file a name, 好呀~~~ a drawl. */
const INLINE_PAIRS: readonly InlinePair[] = [
  { mark: "**", pattern: /(?<!\*\*)\*\*([^\n*]+)\*\*(?!\*\*)/g, label: "粗体标记" },
  { mark: "__", pattern: /(?<![_0-9A-Za-z])__([^\n_]+)__(?![_0-9A-Za-z])/g, label: "粗体标记" },
  { mark: "~~", pattern: /(?<!~)~~([^\n~]+)~~(?!~)/g, label: "删除线标记" },
  { mark: "`", pattern: /`([^\n`]+)`/g, label: "行内代码标记" },
];

const HEADING_RE = /^[ \t]*#{1,6}[ \t]+/;
/** >_< is a face, >>12 an answer to the twelfth post, and >>> a machine's prompt. */
const QUOTE_RE = /^[ \t]*>(?![_.<^>]|[0-9])[ \t]?/;
/** With the name of a language. Words of the story behind it stay. */
const FENCE_RE = /^[ \t]*```(?:[ \t]*[0-9A-Za-z+#.-]*[ \t]*$)?/;
/** + 50 经验 is a gain. */
const BULLET_RE = /^[ \t]*(?:\*|[-+](?![ \t]+[0-9]))[ \t]+/;

const FIX = { rule: "markdown", severity: "warning", replacement: "" } as const;

const DRAWN_OUT_RE = new RegExp(`[${HAN}0-9A-Za-z！？!?…]`);

/**
 * Words are masked with the same stars: 你他**的，给老子**！ Emphasis has no half sentence in it, or is the whole line, and
 * never begins with 的. The same waves draw out a word: 不要嘛~~讨厌~~.
 */
function mayBeMeant(text: string, mark: string, inner: string, start: number): boolean {
  const end = start + inner.length + 2 * mark.length;
  const neighbours = text.charAt(start - 1) + text.charAt(end);
  if (mark === "~~") return DRAWN_OUT_RE.test(text.charAt(start - 1));
  // An apostrophe, or the face (`・ω・´).
  if (mark === "`") return /[A-Za-z]/.test(neighbours) || /[()（）]/.test(inner);
  // A form to fill in: __年__月__日.
  if (mark === "__" && (inner.length === 1 || hasHan(text.charAt(end)))) return true;
  // The hidden digits of 尾号**88和**66.
  if (mark === "**" && /[0-9]/.test(neighbours)) return true;
  if (/^的(?!确)/.test(inner)) return true;
  if (!/[，。！？]/.test(inner)) return false;
  const isBlank = (character: string | undefined) => character === " " || character === "\t" || character === "　";
  let before = start - 1;
  while (isBlank(text[before])) before--;
  let behind = end;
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

/** What a game has behind its things is none: [屠龙刀](+15), [火球术](Lv.3). */
function isAddress(target: string): boolean {
  return /[a-z]/.test(target) && !/^lv/i.test(target);
}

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
    if (stop[0] !== ")" || !isAddress(text.slice(textEnd + 2, stop.index))) continue;
    const isImage = text[textStart - 2] === "!";
    links.push({ start: textStart - (isImage ? 2 : 1), textStart, textEnd, end: stop.index + 1 });
  }
  return links;
}

/** Three or more of one mark, with nothing but blanks between them. */
function isRuleLine(line: string): boolean {
  return /^[ \t]*[-*_]/.test(line) && /^(?:-{3,}|\*{3,}|_{3,})$/.test(line.replace(/[ \t]+/g, ""));
}

/** The lines that tell something: neither blank nor only marks, nor the chapter's heading. */
function isProse(line: string): boolean {
  return !HEADING_RE.test(line) && !isRuleLine(line) && stripLine(line).trim() !== "";
}

/** *** between two lines of the story parts its scenes. Without it they would run into each other. */
function partsScenes(lines: readonly string[]): (line: number) => boolean {
  const first = lines.findIndex(isProse);
  const last = lines.findLastIndex(isProse);
  return (line) => first >= 0 && first < line && line < last;
}

export function findMarkdown(text: string): ProofFinding[] {
  return [...inlineFindings(text), ...lineFindings(text), ...linkFindings(text)];
}

function inlineFindings(text: string): ProofFinding[] {
  return INLINE_PAIRS.flatMap(({ mark, pattern, label }) => {
    const message = `正文里残留${label}，平台后台会原样显示`;
    return [...text.matchAll(pattern)].flatMap(({ 0: pair, 1: inner = "", index: start }): ProofFinding[] => {
      const end = start + pair.length;
      if (mayBeMeant(text, mark, inner, start)) {
        return [{ rule: "markdown", severity: "warning", message: `${message}；有意写的可以留着`, start, end }];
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
  const lines = text.split("\n");
  const isBetweenScenes = partsScenes(lines);
  let start = 0;
  for (const [at, line] of lines.entries()) {
    const marks = line.replace(/^[ \t]+/, "");
    // Few lines begin with one of these, and only they are looked at.
    if (marks !== "" && "#>`-*+_".includes(marks.charAt(0))) {
      const end = start + line.length;
      const finding = isRuleLine(line)
        ? ruleFinding(marks, start, end, isBetweenScenes(at))
        : markerFinding(marks, end - marks.length);
      if (finding) findings.push(finding);
    }
    start += line.length + 1;
  }
  return findings;
}

/** Readers know the stars between two scenes: they are no fault. */
function ruleFinding(marks: string, start: number, end: number, isBetweenScenes: boolean): ProofFinding | undefined {
  if (!isBetweenScenes) return { ...FIX, message: "正文里有 Markdown 分隔线，平台后台会原样显示", start, end };
  if (marks.startsWith("*")) return undefined;
  const message = "正文里有分隔线，平台后台会原样显示；换场用的可以留着";
  return { rule: "markdown", severity: "info", message, start, end };
}

function markerFinding(marks: string, start: number): ProofFinding | undefined {
  const marker = HEADING_RE.exec(marks) ?? QUOTE_RE.exec(marks) ?? FENCE_RE.exec(marks) ?? BULLET_RE.exec(marks);
  if (!marker) return undefined;
  const message = "正文里残留 Markdown 行首标记，平台后台会原样显示";
  return { ...FIX, message, start, end: start + marker[0].length };
}

function linkFindings(text: string): ProofFinding[] {
  const message = "正文里有 Markdown 链接/图片语法，平台后台会原样显示";
  return findLinks(text).flatMap(({ start, textStart, textEnd, end }) => [
    { ...FIX, message, start, end: textStart },
    { ...FIX, message, start: textEnd, end },
  ]);
}

/** The text without its marks. What they enclose stays, and so does every line, and what parts two scenes. */
export function stripMarkdown(text: string): string {
  let stripped = text;
  for (const { mark, pattern } of INLINE_PAIRS) {
    const before = stripped;
    stripped = before.replace(pattern, (pair: string, inner: string, start: number) =>
      mayBeMeant(before, mark, inner, start) ? pair : inner,
    );
  }
  const lines = stripped.split("\n");
  const isBetweenScenes = partsScenes(lines);
  const kept = lines.map((line, at) => (isRuleLine(line) ? (isBetweenScenes(at) ? line : "") : stripLine(line)));
  return withoutLinks(kept.join("\n"));
}

function stripLine(line: string): string {
  if (!/^[ \t]*[#>`*+_-]/.test(line)) return line;
  const item = line.replace(HEADING_RE, "").replace(QUOTE_RE, "").replace(BULLET_RE, "");
  return isRuleLine(item) ? "" : item.replace(FENCE_RE, "");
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
