/**
 * The lines by which a model parts the sections of one reply. It is told the exact line and mostly writes it; now and
 * then it changes a dash or the comma, and the sections must be told apart all the same.
 */

export interface SeparatorLine {
  /** As the model is asked to write it. */
  text: string;
  /** The exact line wherever it stands first, else its nearest likeness. */
  find(reply: string): { start: number; end: number } | undefined;
}

/** `separatorLine("正文", "章后记账")` is 【——正文结束，以下为章后记账——】. */
export function separatorLine(ended: string, next: string): SeparatorLine {
  const text = `【——${ended}结束，以下为${next}——】`;
  // The comma and the blanks behind it are one group: two runs of blanks side by side would be tried in every division.
  const likeness = new RegExp(`【[—–-]*\\s*${ended}结束\\s*(?:[，,、]\\s*)?以下为${next}\\s*[—–-]*】`);
  return {
    text,
    find(reply) {
      const start = reply.indexOf(text);
      if (start >= 0) return withEmphasis(reply, start, start + text.length);
      const match = likeness.exec(reply);
      return match ? withEmphasis(reply, match.index, match.index + match[0].length) : undefined;
    },
  };
}

const EMPHASIS = "*_#` \t";

/** A line in bold would leave its stars in the sections beside it. */
function withEmphasis(reply: string, from: number, to: number): { start: number; end: number } {
  let [start, end] = [from, to];
  while (start > 0 && EMPHASIS.includes(reply.charAt(start - 1))) start--;
  while (end < reply.length && EMPHASIS.includes(reply.charAt(end))) end++;
  return { start, end };
}
