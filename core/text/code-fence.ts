/** Models like to wrap a whole document in a code fence, which is no part of it. */
import { splitLines } from "./lines.ts";

const FENCE = "```";

/** The trimmed content when the reply is one fenced block, else the trimmed reply. */
export function stripCodeFence(reply: string): string {
  const trimmed = reply.trim();
  const opening = /^```[A-Za-z]*[ \t]*\n/.exec(trimmed)?.[0];
  if (!opening || !trimmed.endsWith(FENCE) || trimmed.length < opening.length + FENCE.length) return trimmed;
  const content = trimmed.slice(opening.length, -FENCE.length);
  // A bare fence line closes the block that is open: what follows it would be a second block.
  const nextFence = /^```(.*)$/m.exec(content);
  return nextFence?.[1]?.trim() === "" ? trimmed : content.trim();
}

/** The same, without any fence line that is left: for documents that never hold code. */
export function withoutFenceLines(reply: string): string {
  const lines = splitLines(stripCodeFence(reply)).filter((line) => !line.trimStart().startsWith(FENCE));
  return lines.join("\n").trim();
}
