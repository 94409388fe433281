/**
 * The lines by which a model parts the sections of one reply. It is told the exact line and mostly writes it; now and
 * then it changes a dash or a bracket, and the sections must be told apart all the same.
 */

export interface SeparatorLine {
  /** As the model is asked to write it. */
  text: string;
  /** The exact line wherever it stands first, else its nearest likeness; with whatever marks stand around it. */
  find(reply: string): Place | undefined;
}

interface Place {
  start: number;
  end: number;
}

const DASHES = "-—–―─－";
const EMPHASIS = "*_#` \t";
/** The line is told in quotation marks, and some models copy these, too. */
const FRAME_RE = new RegExp(`^[${DASHES}${EMPHASIS}\\s【】\\[\\]「」“”=：:。]*$`);
/** A line, trimmed, that a model draws between two parts of its reply. */
export const RULE_LINE_RE = /^[-—*_=]{3,}$/;

/** `separatorLine("正文", "章后记账")` is 【——正文结束，以下为章后记账——】. */
export function separatorLine(ended: string, next: string): SeparatorLine {
  const text = `【——${ended}结束，以下为${next}——】`;
  // The comma and the blanks behind it are one group: two runs of blanks side by side would be tried in every division.
  const words = `${ended}结束\\s*(?:[，,、]\\s*)?以下为${next}`;
  const likeness = new RegExp(`(【[${DASHES}\\s]*)?${words}([${DASHES}\\s]*】)?`, "g");
  return {
    text,
    find(reply) {
      const exact = reply.indexOf(text);
      if (exact >= 0) {
        const place = { start: exact, end: exact + text.length };
        return withWholeLine(reply, place) ?? withEmphasis(reply, place);
      }
      for (const { 0: found, 1: opening, 2: closing, index: start } of reply.matchAll(likeness)) {
        const place = { start, end: start + found.length };
        const line = withWholeLine(reply, place);
        if (line) return line;
        // Within a line the brackets tell it from what somebody says.
        if (opening && closing) return withEmphasis(reply, place);
      }
      return undefined;
    },
  };
}

/** The line, when nothing else stands in it, and a rule drawn right above or below. */
function withWholeLine(reply: string, { start, end }: Place): Place | undefined {
  const lineStart = start === 0 ? 0 : reply.lastIndexOf("\n", start - 1) + 1;
  const lineBreak = reply.indexOf("\n", end);
  const lineEnd = lineBreak < 0 ? reply.length : lineBreak;
  if (!FRAME_RE.test(reply.slice(lineStart, start)) || !FRAME_RE.test(reply.slice(end, lineEnd))) return undefined;
  const before = reply.slice(0, lineStart).trimEnd();
  const above = before.lastIndexOf("\n") + 1;
  const after = reply.slice(lineEnd);
  const [below = ""] = after.trimStart().split("\n", 1);
  return {
    start: RULE_LINE_RE.test(before.slice(above).trim()) ? above : lineStart,
    end: RULE_LINE_RE.test(below.trim()) ? lineEnd + after.indexOf(below) + below.length : lineEnd,
  };
}

/** A line in bold would leave its stars in the sections beside it. */
function withEmphasis(reply: string, { start: from, end: to }: Place): Place {
  let [start, end] = [from, to];
  while (start > 0 && EMPHASIS.includes(reply.charAt(start - 1))) start--;
  while (end < reply.length && EMPHASIS.includes(reply.charAt(end))) end++;
  return { start, end };
}
