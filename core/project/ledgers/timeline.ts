/**
 * The book's in-story timeline: on which day of the story each event happens, and in which chapter. Times are read from
 * what authors and models write ("故事日 12", "三日后"); what can't be read stays as text and counts as unknown.
 */
import { NUMERAL_PATTERN, parseChineseAmount, parseChineseNumber } from "../../text/chinese-number.ts";
import { type ExtraField, fieldLine, joinEntryContent, parseEntryBlocks } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import { nameKey } from "./name-keys.ts";

export interface TimelineEvent {
  title: string;
  chapter: number | null;
  timeText: string;
  /** The day of the story that `timeText` names. */
  day: number | null;
  gapText: string;
  /** Days since the event before it, as `gapText` says. */
  gapDays: number | null;
  season: string;
  place: string;
  people: string;
  content: string;
  extra: ExtraField[];
}

/** In the order in which an event is written. */
export const TIMELINE_FIELD_LABELS = {
  chapter: "章",
  timeText: "时间",
  gapText: "间隔",
  season: "季节",
  place: "地点",
  people: "人物",
  content: "事件",
} as const;

const TIMELINE_EXCERPT_CHARS = 40;
const CONTEXT_EVENTS = 3;

/** "第12章", "第十二章"; the group is the number. What goes on as another word names no chapter. */
export const CHAPTER_REF_PATTERN = `(?:第\\s*)?(${NUMERAL_PATTERN})\\s*章(?=$|[\\s：:])`;
const CHAPTER_REF_RE = new RegExp(`^${CHAPTER_REF_PATTERN}`);
const STORY_DAY_RES = [
  /故事日\s*(?:[+＋]\s*)?([0-9]+)/,
  /(?:^|[^A-Za-z])D\s*(?:[+＋]\s*)?([0-9]+)/,
  /^[+＋]\s*([0-9]+)$/,
];
const GAP_RE = new RegExp(`(${NUMERAL_PATTERN})\\s*个?([日天月年])`);
const UNIT_DAYS: Readonly<Record<string, number>> = { 日: 1, 天: 1, 月: 30, 年: 365 };

export function parseTimeline(text: string): TimelineEvent[] {
  return parseEntryBlocks<TimelineEvent>(text, {
    create: (title) => ({
      title,
      chapter: null,
      timeText: "",
      day: null,
      gapText: "",
      gapDays: null,
      season: "",
      place: "",
      people: "",
      content: "",
      extra: [],
    }),
    contentLabel: TIMELINE_FIELD_LABELS.content,
    field: (event, label, value) => {
      switch (label) {
        case TIMELINE_FIELD_LABELS.chapter:
          event.chapter = parseChapterRef(value);
          return true;
        case TIMELINE_FIELD_LABELS.timeText:
          event.timeText = value;
          event.day = parseStoryDay(value);
          return true;
        case TIMELINE_FIELD_LABELS.gapText:
          event.gapText = value;
          event.gapDays = parseGapDays(value);
          return true;
        case TIMELINE_FIELD_LABELS.season:
          event.season = value;
          return true;
        case TIMELINE_FIELD_LABELS.place:
          event.place = value;
          return true;
        case TIMELINE_FIELD_LABELS.people:
          event.people = value;
          return true;
        default:
          return false;
      }
    },
    pushExtra: (event, label, value) => {
      event.extra.push({ label, value });
    },
    finalize: (event, contentValue, freeLines) => {
      event.content = joinEntryContent(contentValue, freeLines);
    },
  });
}

/**
 * A long book has more than one 决战: how each new event is headed beside those that are there and those that came before
 * it. The same title in the same chapter is the same event.
 */
export function eventTitles(timeline: string): (title: string, section: string) => string {
  const chapters = new Map<string, Set<number | null>>();
  const chaptersOf = (title: string) => {
    const known = chapters.get(nameKey(title)) ?? new Set();
    chapters.set(nameKey(title), known);
    return known;
  };
  for (const { title, chapter } of parseTimeline(timeline)) chaptersOf(title).add(chapter);
  return (title, section) => {
    const known = chaptersOf(title);
    const chapter = parseTimeline(section)[0]?.chapter ?? null;
    if (known.size === 0) known.add(chapter);
    return chapter === null || known.has(chapter) ? title : `${title}（第${chapter}章）`;
  };
}

export function serializeTimeline(events: readonly TimelineEvent[]): string {
  const lines = ["# 故事内时间线", ""];
  for (const event of events) {
    lines.push(`## ${event.title}`);
    for (const [field, label] of Object.entries(TIMELINE_FIELD_LABELS)) {
      lines.push(`- ${label}：${event[field as keyof typeof TIMELINE_FIELD_LABELS] ?? ""}`);
    }
    for (const { label, value } of event.extra) lines.push(`- ${label}：${value}`);
    lines.push("");
  }
  return lines.join("\n");
}

/** The canonical form. An unreadable 章 is written empty, so check the text with `validateTimeline` first. */
export function normalizeTimeline(text: string): string {
  return serializeTimeline(parseTimeline(text));
}

export function validateTimeline(text: string): string[] {
  const problems: string[] = [];
  let name = "";
  for (const line of splitLines(text)) {
    const title = sectionTitle(line);
    if (title !== null) {
      name = title;
      continue;
    }
    const field = fieldLine(line);
    if (field?.label === TIMELINE_FIELD_LABELS.chapter && field.value && parseChapterRef(field.value) === null) {
      problems.push(`事件「${name || "（未命名）"}」的章「${field.value}」不是正整数`);
    }
  }
  return problems;
}

/** "12", "第12章", "第十二章：夜宴". */
export function parseChapterRef(text: string): number | null {
  const trimmed = text.trim();
  const numeral = /^[0-9]+$/.test(trimmed) ? trimmed : CHAPTER_REF_RE.exec(trimmed)?.[1];
  return (numeral && parseChineseNumber(numeral)) || null;
}

/** "故事日 12", "D12" or "+12"; day 0 is a day. */
export function parseStoryDay(text: string): number | null {
  const trimmed = text.trim();
  for (const pattern of STORY_DAY_RES) {
    const day = pattern.exec(trimmed)?.[1];
    if (day) return Number(day);
  }
  return null;
}

export function parseGapDays(text: string): number | null {
  if (/同日|当天|当日/.test(text)) return 0;
  if (/次日|翌日|明日|第二日/.test(text)) return 1;
  if (text.includes("半年")) return 180;
  if (text.includes("半月")) return 15;
  if (/数个?[日天月年]/.test(text)) return null;
  const [, numeral = "", unit = ""] = GAP_RE.exec(text) ?? [];
  return (parseChineseAmount(numeral) ?? 0) * (UNIT_DAYS[unit] ?? 0) || null;
}

export function seasonOf(text: string): string {
  return /[春夏秋冬]/.exec(text)?.[0] ?? "";
}

/**
 * What a chapter prompt must know of story time: the day it is, and the latest events before the chapter. The timeline may
 * be some chapters behind, and the days since then have passed.
 */
export function storyDayContext(events: readonly TimelineEvent[], chapter: number): string {
  const recent = eventsWithChapter(events)
    .filter((event) => event.chapter < chapter)
    // Of equal ones the later line tells the later event.
    .reverse()
    .sort((a, b) => b.chapter - a.chapter || (b.day ?? 0) - (a.day ?? 0))
    .slice(0, CONTEXT_EVENTS)
    .reverse();
  const latest = recent.at(-1);
  if (!latest) return "";
  const days = recent.flatMap(({ day }) => day ?? []);
  const season = seasonOf(latest.season);
  const now =
    days.length > 0
      ? `D${Math.max(...days)}${season && `（${season}季）`}${latest.chapter < chapter - 1 ? `，截至第${latest.chapter}章` : ""}`
      : `未定（最近事件：第${latest.chapter}章「${latest.title}」）`;
  const lines = recent.map(({ chapter, title, day, content }) => {
    const when = day === null ? "" : `故事日 ${day}`;
    const excerpt = cutToLength(collapseBlanks(content || title), TIMELINE_EXCERPT_CHARS);
    return `- 第${chapter}章「${title}」${when}：${excerpt}`;
  });
  return [`- 当前故事日：${now}`, ...lines].join("\n");
}

export type DatedEvent = TimelineEvent & { chapter: number };

export function eventsWithChapter(events: readonly TimelineEvent[]): DatedEvent[] {
  return events.filter((event): event is DatedEvent => event.chapter !== null);
}
