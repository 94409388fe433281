/** From what a model sent to the text that a feature wants. */
import { stripCodeFence } from "../../text/code-fence.ts";
import { isOwnOpening } from "../../text/own-remarks.ts";
import { SENTENCE_CLOSERS, SENTENCE_END_MARKS } from "../../text/sentences.ts";
import type { GenerationRequest, OutputInfo } from "./generation-types.ts";
import type { StreamOutcome } from "./stream-generation.ts";

/** What a model wrote, and whether that ends at the output limit. */
export interface ReplyText {
  text: string;
  truncated: boolean;
}

/** What ends a sentence, also within quotation marks. A straight one alone may as well open what follows. */
const SENTENCE_END_RE = new RegExp(`(?:[${SENTENCE_END_MARKS}${SENTENCE_CLOSERS}]|[${SENTENCE_END_MARKS}.]["'])$`);
const HEADING_RE = /^(?:#{1,6}\s|\*\*)/;

const breakIn = (blanks: string) => (blanks.includes("\n\n") ? "\n\n" : blanks.includes("\n") ? "\n" : "");

/**
 * A part that begins a text, or goes on from `textSoFar`. It keeps the break before it where it begins a paragraph of its
 * own, and the one behind it where it was cut off there: paragraphs would run into one another, or into a heading.
 */
export function readPart(received: string, cutOff: boolean, textSoFar = ""): string {
  const reply = textSoFar ? withoutOpening(received) : received;
  // The first part may have opened a fence; one of its own around a later part would stand in the middle of the text.
  const text = textSoFar ? stripCodeFence(reply) : reply.trim();
  return text && startOfPart(reply, textSoFar) + text + endOfPart(reply, cutOff);
}

function endOfPart(reply: string, cutOff: boolean): string {
  return cutOff ? breakIn(reply.slice(reply.trimEnd().length)) : "";
}

/** Without 好的，接着上文继续：, which would stand in the middle of a sentence. */
function withoutOpening(reply: string): string {
  const text = reply.trimStart();
  const end = text.indexOf("\n");
  return end > 0 && isOwnOpening(text.slice(0, end)) ? text.slice(end).replace(/^\s*-{3,}(?=\s)/, "") : reply;
}

/** The last line may go on: it ends no sentence, and is no heading. */
export function breaksOffWithin(text: string): boolean {
  const lastLine = text.trimEnd().split("\n").at(-1) ?? "";
  return !SENTENCE_END_RE.test(lastLine) && !HEADING_RE.test(lastLine);
}

function startOfPart(reply: string, textSoFar: string): string {
  if (breaksOffWithin(textSoFar)) return "";
  const blanks = reply.slice(0, reply.length - reply.trimStart().length);
  const indent = blanks.endsWith("　　") ? "　　" : "";
  if (textSoFar.endsWith("\n")) return indent;
  return (breakIn(blanks) || (indent && "\n")) + indent;
}

/** The trimmed reply after the request's transformation, which may have seen that it is complete after all. */
export function readReply(request: GenerationRequest, received: string, cutOff: boolean): ReplyText {
  const { transformOutput, continuationRound = false, baseline } = request;
  const textSoFar = continuationRound ? baseline : "";
  const reply = textSoFar ? withoutOpening(received) : received;
  if (!reply.trim() || !transformOutput) return { text: readPart(received, cutOff, textSoFar), truncated: cutOff };
  const info: OutputInfo = { continuation: continuationRound, truncated: cutOff };
  const transformed = transformOutput(reply.trim(), info).trim();
  const truncated = cutOff && !info.shellSeen;
  return { text: transformed && startOfPart(reply, textSoFar) + transformed + endOfPart(reply, truncated), truncated };
}

/** What came of a continuation, also of one that failed in the middle; nothing of one that the author cancelled. */
export function arrivedPart(request: GenerationRequest, outcome: StreamOutcome): ReplyText {
  if (outcome.result) return readReply(request, outcome.result.text, isCutOff(outcome.result));
  return readReply(request, outcome.error.kind === "aborted" ? "" : outcome.partialText, true);
}

/** The provider's word for a reply that reached the output limit. */
export function isCutOff(result: { finishReason?: string }): boolean {
  return result.finishReason === "length";
}
