/** The shape that "recap.md" and "volume-summaries.md" share: one numbered heading per entry and a free text below it. */
import { splitLines } from "../../text/lines.ts";

export interface NumberedEntry {
  number: number;
  /** What follows the number on the heading line. */
  rest: string;
  body: string;
}

/**
 * Reads the entries in ascending order. `heading` captures the number and the rest of the line. Of two entries with one
 * number the later counts; an entry without text does not.
 */
export function readNumberedEntries(text: string, heading: RegExp): NumberedEntry[] {
  const entries = new Map<number, NumberedEntry>();
  let open: { number: number; rest: string; lines: string[] } | undefined;
  const close = () => {
    const body = open?.lines.join("\n").trim();
    if (open && body) entries.set(open.number, { number: open.number, rest: open.rest, body });
  };
  for (const line of splitLines(text)) {
    const match = heading.exec(line);
    if (match) {
      close();
      open = { number: Number(match[1]), rest: match[2] ?? "", lines: [] };
    } else if (open && !/^#\s/.test(line)) {
      open.lines.push(line);
    }
  }
  close();
  return [...entries.values()].sort((a, b) => a.number - b.number);
}
