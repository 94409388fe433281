/** The ledgers name chapters by number. When chapters move, their numbers in these texts move along. */
import { detectLineEnding, lineSpans, splitLines } from "../../text/lines.ts";
import { escapeRegExp, sectionTitle } from "../../text/markdown-sections.ts";
import { ENTITY_FIELD_LABELS } from "../bible/entities.ts";
import { FORESHADOW_FIELD_LABELS, parseForeshadowHeading } from "../ledgers/foreshadow-ledger.ts";
import { parseRecapTitle, RECAP_HEADING_RE } from "../ledgers/recap.ts";
import { TIMELINE_FIELD_LABELS } from "../ledgers/timeline.ts";
import { trimBlankLines } from "../outline/outline-headings.ts";

/** What became of the old chapter numbers. A number in none of the three keeps its meaning. */
export interface ChapterMoves<Chapter> {
  kept: ReadonlyMap<number, Chapter>;
  /** Merged chapters, by the one that took them in. */
  redirected: ReadonlyMap<number, Chapter>;
  removed: ReadonlySet<number>;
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

type NewChapter = { index: number; title: string };
type Section = { heading: string; number: number; title: string; body: string[] };
type LiveSection = { chapter: NewChapter; marker: string; body: string[] };

export function remapRecap(raw: string, moves: ChapterMoves<NewChapter>): RecapRemap {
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
    const kept = moves.kept.get(number);
    const survivor = moves.redirected.get(number);
    if (section !== latest.get(number)) {
      superseded.push(section);
    } else if (kept) {
      const { title, marker } = parseRecapTitle(rest);
      if (kept.index !== number || kept.title !== title) counts.renumbered += 1;
      live.push({ chapter: kept, marker, body });
    } else if (survivor) {
      counts.merged += 1;
      if (body.length) joined.set(survivor, [...(joined.get(survivor) ?? []), "", ...body]);
    } else if (moves.removed.has(number)) {
      counts.removed += 1;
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
  return { text: text && text + eol, ...counts, straySections };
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

const BLANKS = "[ \\t\\u3000]*";

/** The groups are what stands before the number, the number, and the rest of the line. */
function numberFieldPattern(labels: readonly string[], number = "[0-9]+"): RegExp {
  const label = labels.map(escapeRegExp).join("|");
  return new RegExp(`^([-*]${BLANKS}(?:${label})${BLANKS}[:：]${BLANKS})(${number})(.*)$`, "s");
}

const FORESHADOW_FIELD_RE = numberFieldPattern([
  FORESHADOW_FIELD_LABELS.plantedAt,
  FORESHADOW_FIELD_LABELS.lastMentionAt,
  FORESHADOW_FIELD_LABELS.resolvedAt,
]);
const ENTITY_FIELD_RE = numberFieldPattern([ENTITY_FIELD_LABELS.firstChapter, ENTITY_FIELD_LABELS.deathChapter]);
/** The timeline also reads "第12章". */
const TIMELINE_FIELD_RE = numberFieldPattern([TIMELINE_FIELD_LABELS.chapter], "第\\s*[0-9]+\\s*章|[0-9]+");

/** Changes the numbers in one kind of field line and nothing else of the text. */
export function remapChapterNumbers(
  raw: string,
  field: RegExp,
  entryTitle: (heading: string) => string,
  moves: ChapterMoves<number>,
): FieldRemap {
  const result: FieldRemap = { redirected: 0, blanked: 0, blankedTitles: [] };
  if (!raw) return result;
  const blankedTitles = new Set<string>();
  let title = "";
  let text = "";
  for (const { start, end, next } of lineSpans(raw)) {
    const line = raw.slice(start, end);
    const heading = sectionTitle(line);
    if (heading !== null) title = entryTitle(heading);
    const [, label = "", number = "", rest = ""] = field.exec(line) ?? [];
    const old = Number(/[0-9]+/.exec(number)?.[0]);
    const now = moves.redirected.get(old) ?? (moves.removed.has(old) ? null : (moves.kept.get(old) ?? old));
    if (!number || now === old) {
      text += raw.slice(start, next);
      continue;
    }
    if (now === null) {
      result.blanked += 1;
      if (title) blankedTitles.add(title);
    } else {
      result.redirected += 1;
    }
    const written = now === null ? "" : number.replace(/[0-9]+/, String(now));
    text += label + written + rest + raw.slice(end, next);
  }
  return { ...result, text, blankedTitles: [...blankedTitles] };
}

export function remapForeshadowChapters(raw: string, moves: ChapterMoves<number>): FieldRemap {
  return remapChapterNumbers(raw, FORESHADOW_FIELD_RE, (heading) => parseForeshadowHeading(heading).title, moves);
}

export function remapEntityChapters(raw: string, moves: ChapterMoves<number>): FieldRemap {
  return remapChapterNumbers(raw, ENTITY_FIELD_RE, (heading) => heading, moves);
}

export function remapTimelineChapters(raw: string, moves: ChapterMoves<number>): FieldRemap {
  return remapChapterNumbers(raw, TIMELINE_FIELD_RE, (heading) => heading, moves);
}
