/** The shape that "recap.md" and "volume-summaries.md" share: one numbered heading per entry and a free text below it. */
import { lineSpans, splitLines } from "../../text/lines.ts";
import { type SectionSpan, spansOf } from "../../text/markdown-sections.ts";
import { insertSection, replaceSection } from "../../text/section-edits.ts";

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

/** What a model writes into an entry has no headings: from the first one on, the text below it is the author's. */
export function isOwnHeading(line: string): boolean {
  return /^#{1,6}\s/.test(line);
}

/**
 * The ledger with an entry in the place of the last one that has its number, or behind those with lower ones. `replaces` looks
 * at the rest of that one's heading. All other text stays to the byte.
 */
export function withNumberedEntry(
  text: string,
  heading: RegExp,
  entry: { number: number; block: string },
  replaces: (rest: string) => boolean = () => true,
): string {
  const entries = spansOf(text, (line) => (heading.test(line) ? line : null)).map((section) => {
    const [, number, rest = ""] = heading.exec(section.heading) ?? [];
    return { ...section, number: Number(number), rest };
  });
  const latest = entries.findLast(({ number }) => number === entry.number);
  if (latest && replaces(latest.rest)) return replaceSection(text, withoutOwnText(text, latest), entry.block);
  const before = entries.findLast(({ number }) => number <= entry.number);
  return insertSection(text, before?.end ?? entries[0]?.start ?? text.length, entry.block);
}

/** The entry up to the first section of the author's own behind it. */
export function withoutOwnText(text: string, entry: SectionSpan): SectionSpan {
  const body = text.slice(entry.headingEnd, entry.end);
  const own = lineSpans(body).find(({ start, end }) => isOwnHeading(body.slice(start, end)));
  return own ? { ...entry, end: entry.headingEnd + own.start } : entry;
}
