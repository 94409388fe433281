/** The ledgers name chapters by number. When chapters move, their numbers in these texts move along. */
import { parseChineseNumber } from "../../text/chinese-number.ts";
import { fieldLine } from "../../text/field-lines.ts";
import { detectLineEnding, lineSpans, splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { ENTITY_FIELD_LABELS } from "../bible/entities.ts";
import { FORESHADOW_FIELD_LABELS, parseForeshadowHeading } from "../ledgers/foreshadow-ledger.ts";
import { isOwnHeading } from "../ledgers/numbered-entries.ts";
import { parseRecapTitle, RECAP_HEADING_RE } from "../ledgers/recap.ts";
import { CHAPTER_REF_PATTERN, TIMELINE_FIELD_LABELS } from "../ledgers/timeline.ts";
import { trimBlankLines } from "../outline/outline-headings.ts";

type NewChapter = { index: number; title: string };

/** "merged": `chapter` took its text in. "left": it is gone from the outline, but its file stays where it is. */
export type ChapterMove = { kind: "kept" | "merged"; chapter: NewChapter } | { kind: "removed" | "left" };

/** What became of each old chapter number. One that is not there keeps its meaning. */
export type ChapterMoves = ReadonlyMap<number, ChapterMove>;

/** For ledgers that come from another book: every number in them means one of its chapters. */
export const ALL_REMOVED = "all removed";
type LedgerMoves = ChapterMoves | typeof ALL_REMOVED;

/** The number that the chapter has now, or that of the one that took it in; null when there is none. */
export function newNumber(move: ChapterMove): number | null {
  return "chapter" in move ? move.chapter.index : null;
}

export interface RecapSection {
  /** Without the marks of the heading. */
  heading: string;
  body: string;
}

export interface RecapRemap {
  /** Absent for an empty ledger. */
  text?: string;
  renumbered: number;
  removed: number;
  merged: number;
  /** Sections that fit no chapter; they stay as they are. */
  straySections: RecapSection[];
}

export interface FieldRemap {
  text?: string;
  redirected: number;
  blanked: number;
  /** The entries that lost a number, each once. */
  blankedTitles: string[];
}

type Section = { heading: string; number: number; title: string; body: string[] };
type LiveSection = { chapter: NewChapter; marker: string; body: string[] };

export function remapRecap(raw: string, moves: ChapterMoves): RecapRemap {
  const counts = { renumbered: 0, removed: 0, merged: 0 };
  if (!raw) return { ...counts, straySections: [] };
  const { preamble, sections } = readSections(raw);
  const latest = latestByNumber(sections);
  const live: LiveSection[] = [];
  const stray: Section[] = [];
  const superseded: Section[] = [];
  const joined = new Map<NewChapter, string[]>();
  for (const section of sections) {
    const { number, title: rest, body } = section;
    const move = moves.get(number);
    if (section !== latest.get(number)) {
      superseded.push(section);
    } else if (move?.kind === "kept") {
      const { chapter } = move;
      const { title, marker } = parseRecapTitle(rest);
      if (chapter.index !== number || chapter.title !== title) counts.renumbered += 1;
      live.push({ chapter, marker, body });
    } else if (move?.kind === "merged") {
      const { chapter } = move;
      counts.merged += 1;
      if (body.length) joined.set(chapter, [...(joined.get(chapter) ?? []), "", ...body]);
    } else if (move?.kind === "removed") {
      counts.removed += 1;
      // The author's own sections stand behind the recap of any chapter.
      const own = body.findIndex(isOwnHeading);
      if (own >= 0) (live.at(-1)?.body ?? preamble).push("", ...body.slice(own));
    } else {
      stray.push(section);
    }
  }
  const straySections = stray.map(({ heading, body }) => ({
    heading: heading.replace(/^#+\s*/, ""),
    body: body.join("\n"),
  }));
  const changed = counts.renumbered + counts.removed + counts.merged + stray.length > 0;
  if (!changed) return { text: raw, ...counts, straySections };

  for (const [chapter, lines] of joined) {
    const section = live.findLast((candidate) => candidate.chapter.index === chapter.index);
    if (section) section.body = trimBlankLines([...section.body, ...lines]);
    else live.push({ chapter, marker: "", body: trimBlankLines(lines) });
  }
  live.sort((a, b) => a.chapter.index - b.chapter.index);

  const lines = [...preamble];
  if (lines.length) lines.push("");
  const write = (heading: string, body: readonly string[]) => {
    lines.push(heading, "");
    if (body.length) lines.push(...body, "");
  };
  // Of two sections with one number the later one counts, and that has to be the one of the living chapter.
  const taken = new Set(live.map(({ chapter }) => chapter.index));
  const others = [...superseded, ...stray];
  for (const { heading, number, body } of others) if (taken.has(number)) write(heading, body);
  for (const { chapter, marker, body } of live) {
    write(`## 第${chapter.index}章 ${chapter.title}${marker && ` ${marker}`}`, body);
  }
  for (const { heading, number, body } of others) if (!taken.has(number)) write(heading, body);
  const eol = detectLineEnding(raw);
  const text = lines.slice(0, lines.findLastIndex((line) => line) + 1).join(eol);
  const mark = raw.startsWith("\uFEFF") ? "\uFEFF" : "";
  return { text: text && mark + text + eol, ...counts, straySections };
}

function readSections(raw: string): { preamble: string[]; sections: Section[] } {
  const preamble: string[] = [];
  const sections: Section[] = [];
  for (const line of splitLines(raw)) {
    const [, number, title = ""] = RECAP_HEADING_RE.exec(line) ?? [];
    if (number) sections.push({ heading: line, number: Number(number), title, body: [] });
    else (sections.at(-1)?.body ?? preamble).push(line);
  }
  for (const section of sections) section.body = trimBlankLines(section.body);
  return { preamble: preamble.slice(0, preamble.findLastIndex((line) => line.trim()) + 1), sections };
}

/** What an earlier change left in front of a chapter's own recap must not pass for that recap: the last text counts. */
function latestByNumber(sections: readonly Section[]): Map<number, Section> {
  const latest = new Map<number, Section>();
  for (const section of sections) {
    if (section.body.length || !latest.has(section.number)) latest.set(section.number, section);
  }
  return latest;
}

/** The fields that name a chapter, and the number as it may begin their value. */
interface NumberFields {
  labels: readonly string[];
  number: RegExp;
}

const FORESHADOW_FIELDS: NumberFields = {
  labels: [
    FORESHADOW_FIELD_LABELS.plantedAt,
    FORESHADOW_FIELD_LABELS.lastMentionAt,
    FORESHADOW_FIELD_LABELS.resolvedAt,
  ],
  number: /^[0-9]+/,
};
const ENTITY_FIELDS: NumberFields = {
  labels: [ENTITY_FIELD_LABELS.firstChapter, ENTITY_FIELD_LABELS.deathChapter],
  number: /^[0-9]+/,
};
const DEATH_LINE = `- ${ENTITY_FIELD_LABELS.deathChapter}：`;
const PAST_DEATH_RE = new RegExp(`^(${DEATH_LINE})([0-9]*)，(?:第([0-9]+)章)?已归来(?=\\r?$)`, "gm");
const EMPTIED_DEATH_RE = new RegExp(`^(${DEATH_LINE}[0-9]*)(?:\\r?\\n${DEATH_LINE}(?=\\r?$))+`, "gm");
/** The timeline also reads "第十二章". */
const TIMELINE_FIELDS: NumberFields = {
  labels: [TIMELINE_FIELD_LABELS.chapter],
  number: new RegExp(`^(?:${CHAPTER_REF_PATTERN}|[0-9]+)`),
};
/** As `eventTitles` heads them. */
const NUMBERED_EVENT_RE = /^(## .*)（第([0-9]+)章）(?=\r?$)/gm;
const NUMERAL_RE = /[^第\s章]+/;

/** Changes the numbers in one kind of field line and nothing else of the text. */
function remapChapterNumbers(
  raw: string,
  { labels, number }: NumberFields,
  entryTitle: (heading: string) => string,
  moves: LedgerMoves,
): FieldRemap {
  const result: FieldRemap = { redirected: 0, blanked: 0, blankedTitles: [] };
  if (!raw) return result;
  // Most changes of an outline move no chapter, and a ledger of thousands of entries takes its time.
  if (moves !== ALL_REMOVED && [...moves].every(([old, move]) => move.kind === "left" || newNumber(move) === old)) {
    return { ...result, text: raw };
  }
  const blankedTitles = new Set<string>();
  let title = "";
  let text = "";
  for (const { start, end, next } of lineSpans(raw)) {
    const line = raw.slice(start, end);
    const heading = sectionTitle(line);
    if (heading !== null) title = entryTitle(heading);
    const field = fieldLine(line);
    const [written = ""] = (field && labels.includes(field.label) && number.exec(field.value)) || [];
    const old = parseChineseNumber(NUMERAL_RE.exec(written)?.[0] ?? "");
    const move: ChapterMove | undefined = moves === ALL_REMOVED ? { kind: "removed" } : moves.get(old ?? 0);
    const now = move && move.kind !== "left" ? newNumber(move) : old;
    if (now === old) {
      text += raw.slice(start, next);
      continue;
    }
    if (now === null) {
      result.blanked += 1;
      if (title) blankedTitles.add(title);
    } else {
      result.redirected += 1;
    }
    const at = line.indexOf(written, line.search(/[：:]/));
    const changed = now === null ? "" : written.replace(NUMERAL_RE, String(now));
    text += line.slice(0, at) + changed + line.slice(at + written.length) + raw.slice(end, next);
  }
  return { ...result, text, blankedTitles: [...blankedTitles] };
}

export function remapForeshadowChapters(raw: string, moves: LedgerMoves): FieldRemap {
  return remapChapterNumbers(raw, FORESHADOW_FIELDS, (heading) => parseForeshadowHeading(heading).title, moves);
}

export function remapEntityChapters(raw: string, moves: LedgerMoves): FieldRemap {
  const result = remapChapterNumbers(raw, ENTITY_FIELDS, (heading) => heading, moves);
  const text = result.text
    ?.replace(PAST_DEATH_RE, (_, line: string, died: string, back: string | undefined) => {
      // Who came back from a death that is gone never died.
      if (!died) return line;
      const move = moves === ALL_REMOVED ? undefined : moves.get(Number(back));
      const now = move && move.kind !== "left" ? newNumber(move) : back;
      return `${line}${died}，${now ? `第${now}章` : ""}已归来`;
    })
    // Whoever died in the chapter that is gone, and in a later one before that, dies there again.
    .replace(EMPTIED_DEATH_RE, "$1");
  return text === undefined ? result : { ...result, text };
}

export function remapTimelineChapters(raw: string, moves: LedgerMoves): FieldRemap {
  const result = remapChapterNumbers(raw, TIMELINE_FIELDS, (heading) => heading, moves);
  // In a title the number tells events of one name apart: an old one would pass for another chapter's.
  const text = result.text?.replace(NUMBERED_EVENT_RE, (title, name: string, number: string) => {
    const move = moves === ALL_REMOVED ? undefined : moves.get(Number(number));
    if (moves !== ALL_REMOVED && (!move || move.kind === "left")) return title;
    const now = move && newNumber(move);
    return now ? `${name}（第${now}章）` : `${name}（原第${number}章）`;
  });
  return text === undefined ? result : { ...result, text };
}
