/** A reply that was cut off goes on in a further request, which sees the end of what is there and must not repeat it. */
import { withoutClosingMarks } from "../../text/markdown-sections.ts";
import { withoutRepeatedStart } from "../../text/repeated-start.ts";
import { cutToTail } from "../../text/word-count.ts";
import type { GenerationRequest } from "./generation-types.ts";
import { breaksOffWithin, type ReplyText } from "./reply-text.ts";

/** How much of the text so far a continuation sees; enough to keep the thread, little enough to pay for each round. */
const CONTINUATION_PROMPT_TAIL_CHARS = 3000;
const MAX_LISTED_HEADINGS = 30;

/** A heading, list item, quote or rule: what must begin on a line of its own. */
const BLOCK_START_PATTERN = /^(?:#{1,6}\s|[-*+]\s|\d{1,3}[.、)]\s|>\s|-{3,}|={3,})/;

/** In a list or a table the same few words stand again and again. */
const LISTED_RE = /^\s*(?:[-*+|#>【]|\d{1,3}[.、)])/;
const LISTED_MIN_CHARS = 10;

function withoutRepetition(textSoFar: string, reply: string): string {
  const shown = textSoFar.slice(-CONTINUATION_PROMPT_TAIL_CHARS).trimEnd();
  const rest = withoutRepeatedStart(shown, reply);
  const isListed = LISTED_RE.test(shown.slice(shown.lastIndexOf("\n") + 1));
  if (rest === reply || (isListed && reply.length - rest.length < LISTED_MIN_CHARS)) return reply;
  const breaks = textSoFar.slice(textSoFar.trimEnd().length);
  return rest.startsWith(breaks) ? rest.slice(breaks.length) : rest;
}

const HEADING = "(#{2,6}|#(?=[ \\t]))[ \\t]*([^#\\s].*)";
const HEADING_LINES_RE = new RegExp(`^${HEADING}`, "gm");
/** "好的，接着写：", and a line of dashes. */
const PREFACE = "(?:(?=[^\\n]{0,30}[续接补剩])[^\\n#*|]{2,40}[：:。！!]\\n\\s*)?(?:-{3,}[ \\t]*\\n\\s*)?";
const BOLD_TITLE = "\\*\\*([^*\\n]+)\\*\\*[ \\t]*(?=\\n|$)";
const FIRST_HEADING_RE = new RegExp(`^\\s*${PREFACE}(?:${HEADING}|${BOLD_TITLE})`);
/** 候选 2（续）, 候选 2【继续】 or 候选 2 续. */
const GOES_ON_RE = /(?:[（(【[](?:续|接上|接前|接着|继续)[^（）()【】[\]]*[）)】\]]|[\s—–-]续)$/;
/** "- 核" was to become a label. */
const BEGUN_LABEL_RE = /^\s*(?:[-*+]|\d{1,3}[.、)])(?:\s+[^\s：:，。；]{0,6})?$/;
/** 姓名：, 【知情边界】 or a row of a table go on with no sentence; 生说：“ does. */
const OWN_LINE_RE = /^(?:[|｜【]|[^，。；！？“”\n]{1,12}[：:](?![“「"]))/;

const LIST_ENTRY_RE = /^(?:[-*+]|\d{1,3}[.、)])\s/;
/** Cut off behind the mark of a line, which has lost its blank. */
const BARE_MARK_RE = /(?:^|\n)(?:#{2,6}|[-*+]|\d{1,3}\.)$/;

/** Models put blanks and stars into a title, or leave them out. */
function titleKey(title: string): string {
  return title.replace(/[\s*#：:]+/g, "");
}

/** The titles above the end of a text, the one that it stands under last. */
function openTitles(text: string): string[] {
  const open: { rank: number; title: string }[] = [];
  for (const [, { length: rank } = "", title = ""] of text.matchAll(HEADING_LINES_RE)) {
    while ((open.at(-1)?.rank ?? 0) >= rank) open.pop();
    open.push({ rank, title: titleKey(title) });
  }
  return open.map(({ title }) => title);
}

/** Asked to complete the last section, a model begins with its heading: a second one would tear the section in two. */
function withoutOpenHeadings(textSoFar: string, reply: string): string {
  const open = openTitles(textSoFar);
  const isOpen = (written: string) => {
    const title = titleKey(written);
    const begun = titleKey(written.replace(/[*#]/g, "").trim().replace(GOES_ON_RE, ""));
    return open.some((known) => known === title || (begun !== title && begun !== "" && known.startsWith(begun)));
  };
  let rest = reply;
  for (let heading = FIRST_HEADING_RE.exec(rest); heading; heading = FIRST_HEADING_RE.exec(rest)) {
    if (!isOpen(heading[2] ?? heading[3] ?? "")) break;
    rest = rest.slice(heading[0].length);
  }
  const next = rest.replace(/^\s*\n/, "");
  const lastLine = textSoFar.slice(textSoFar.lastIndexOf("\n") + 1);
  // Who begins the section again does so with the line that was cut off, and that may be the heading itself.
  const isBegunAgain =
    rest !== reply || lastLine.startsWith("#") || (lastLine.length > 2 && LIST_ENTRY_RE.test(lastLine));
  if (isBegunAgain && lastLine && next.startsWith(lastLine)) return next.slice(lastLine.length);
  if (rest === reply) return reply;
  const goesOn = BEGUN_LABEL_RE.test(lastLine) || (breaksOffWithin(textSoFar) && !OWN_LINE_RE.test(next));
  return textSoFar.endsWith("\n") || goesOn ? next : rest;
}

/** Joins where the model broke off, even in the middle of a sentence. */
export function joinContinuation(textSoFar: string, reply: string): string {
  const next = withoutRepetition(textSoFar, withoutOpenHeadings(textSoFar, reply));
  if (!textSoFar || !next || textSoFar.endsWith("\n") || next.startsWith("\n")) return textSoFar + next;
  if (BARE_MARK_RE.test(textSoFar) && /^[^\s#*+-]/.test(next)) return `${textSoFar} ${next}`;
  return BLOCK_START_PATTERN.test(next) ? `${textSoFar}\n${next}` : textSoFar + next;
}

function writtenHeadings(text: string): string[] {
  const titles = Array.from(text.matchAll(/^#{2,6}[ \t]+(.+)$/gm), ([, title = ""]) => withoutClosingMarks(title));
  return [...new Set(titles)].filter(Boolean);
}

/** The distinct section titles of a text, in order. */
export function listWrittenHeadings(text: string, limit = MAX_LISTED_HEADINGS): string[] {
  return writtenHeadings(text).slice(0, limit);
}

export function countWrittenHeadings(text: string): number {
  return writtenHeadings(text).length;
}

function repetitionRule(textSoFar: string): string {
  const listed = listWrittenHeadings(textSoFar);
  if (listed.length === 0) return "";
  const more = countWrittenHeadings(textSoFar) > listed.length ? "（清单只列到这里，其后的小节同样已经写过）" : "";
  return [
    "## 防重复约束",
    `以下小节已经写过：${listed.join("、")}${more}。`,
    "已写完的小节严禁再次输出；若最后一个小节只写了一半，请接着补完它剩余的内容，再从下一个小节继续。",
  ].join("\n");
}

/** The first request's text, the end of what came of it, and how to go on. */
export function continuationPrompt(
  user: string,
  textSoFar: string,
  tailChars = CONTINUATION_PROMPT_TAIL_CHARS,
  hint?: string,
): string {
  const parts = [
    user,
    `## 已经写出的内容（请紧接着继续，不要重复）\n${cutToTail(textSoFar, tailChars)}`,
    "请紧接着上面的内容继续写，直接输出后续正文，不要重复已有内容。",
    hint ? `## 续写要求\n${hint}` : repetitionRule(textSoFar),
  ];
  return parts.filter(Boolean).join("\n\n");
}

/** The request that writes on from `textSoFar`, with that text as its baseline. */
export function buildContinuationRequest(
  request: GenerationRequest,
  textSoFar: string,
  tailChars = CONTINUATION_PROMPT_TAIL_CHARS,
): GenerationRequest {
  const { mergePart = joinContinuation, mirrorText = (text: string) => text } = request;
  return {
    ...request,
    label: `${request.label}（接着写）`,
    user: continuationPrompt(request.user, textSoFar, tailChars, request.continuationHint),
    baseline: textSoFar,
    merge: mergePart,
    mirrorText: (text) => mirrorText(joinContinuation(textSoFar, text)),
    continuationRound: true,
    lengthControl: undefined,
    // It would ask for the whole text again, and the merge would append that to the part that is there.
    buildRetryPrompt: undefined,
  };
}

/** Asks for part after part while the text is cut off. A round that brings nothing ends it. */
export async function runContinuationRounds(
  start: ReplyText,
  nextPart: (textSoFar: string, round: number) => Promise<ReplyText | undefined>,
  maxRounds: number,
): Promise<ReplyText & { rounds: number }> {
  let { text, truncated } = start;
  let rounds = 0;
  while (truncated && rounds < maxRounds) {
    const part = await nextPart(text, rounds + 1);
    if (!part?.text) break;
    text = joinContinuation(text, part.text);
    truncated = part.truncated;
    rounds += 1;
  }
  return { text, truncated, rounds };
}
