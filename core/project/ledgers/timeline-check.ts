/**
 * Finds where the timeline contradicts itself: days that run backwards, gaps and seasons that don't fit, ages that don't
 * add up. Authors dismiss findings for good by id, so ids must come out the same in every run and every version.
 */

import { NUMERAL_PATTERN, parseChineseAmount } from "../../text/chinese-number.ts";
import { djb2 } from "../../text/text-hash.ts";
import type { EntityEntry } from "../bible/entities.ts";
import { type DatedEvent, eventsWithChapter, seasonOf, type TimelineEvent } from "./timeline.ts";

export interface TimelineFinding {
  id: string;
  severity: "warning" | "info";
  rule: "backward" | "gapMismatch" | "season" | "age";
  /** Title and chapter of the later event. */
  title: string;
  chapter: number;
  message: string;
}

interface AgeSample {
  age: number;
  event: DatedEvent;
}

interface Person {
  /** Finds this person's age in an event. */
  pattern: RegExp;
  samples: AgeSample[];
}

const SEASON_WINDOW_DAYS = 30;
const AGE_TOLERANCE_YEARS = 2;
const DAYS_PER_YEAR = 365;

const PERSON_NAME_RE = /^[\u4e00-\u9fa5]{2,4}$/;
const BIRTH_RE = /出生|降生|诞下|呱呱坠地/;
const AGE_SCAN_RE = new RegExp(`([\\u4e00-\\u9fa5]{2,4})[^。\\n]{0,6}?(${NUMERAL_PATTERN})岁`, "g");
/** Words between a name and an age that the scan takes for the end of the name. */
const NAME_TAIL_RE = /(?:今年|那年他?|这年他?|此时|此刻|年方|年仅|已经|已年)+$/;

interface CheckOptions {
  entities?: readonly EntityEntry[];
}

const checked = new WeakMap<
  readonly TimelineEvent[],
  { entities: readonly EntityEntry[] | undefined; findings: readonly TimelineFinding[] }
>();

/**
 * The studio asks at every refresh, so the answer is remembered while both lists are the same objects: a loaded book
 * replaces its lists and never changes them in place.
 */
export function checkTimeline(
  events: readonly TimelineEvent[],
  { entities }: CheckOptions = {},
): readonly TimelineFinding[] {
  const last = checked.get(events);
  if (last && last.entities === entities) return last.findings;
  const findings = findContradictions(events, entities);
  checked.set(events, { entities, findings });
  return findings;
}

function findContradictions(
  events: readonly TimelineEvent[],
  entities: readonly EntityEntry[] | undefined,
): TimelineFinding[] {
  const ordered = eventsWithChapter(events).sort((a, b) => a.chapter - b.chapter || (a.day ?? 0) - (b.day ?? 0));
  const names = personNames(entities ?? []);
  return [
    ...ordered.flatMap((later, position) => comparePair(ordered[position - 1], later)),
    ...(names.length > 0 ? checkAgesByName(ordered, names) : checkAgesByScan(ordered)),
  ].sort((a, b) => Number(b.severity === "warning") - Number(a.severity === "warning") || a.chapter - b.chapter);
}

function comparePair(earlier: DatedEvent | undefined, later: DatedEvent): TimelineFinding[] {
  if (!earlier || earlier.day === null || later.day === null) return [];
  const findings: TimelineFinding[] = [];
  const { title, chapter } = later;
  const days = later.day - earlier.day;
  if (chapter > earlier.chapter && days < 0) {
    findings.push({
      id: `timeline:backward:${earlier.chapter}-${chapter}`,
      severity: "warning",
      rule: "backward",
      title,
      chapter,
      message: `第${chapter}章「${title}」故事日 ${later.day} 早于第${earlier.chapter}章「${earlier.title}」故事日 ${earlier.day}，时间倒流`,
    });
  }
  if (later.gapDays !== null && days >= 0 && Math.abs(later.gapDays - days) > gapTolerance(later.gapText)) {
    findings.push({
      id: `timeline:gap:${chapter}-${(djb2(title) >>> 0).toString(36)}`,
      severity: "info",
      rule: "gapMismatch",
      title,
      chapter,
      message: `第${chapter}章「${title}」标注间隔约 ${later.gapDays} 天，但与第${earlier.chapter}章故事日相差 ${days} 天，请核对`,
    });
  }
  const before = seasonOf(earlier.season);
  const now = seasonOf(later.season);
  if (before && now && before !== now && days >= 0 && days <= SEASON_WINDOW_DAYS) {
    findings.push({
      id: `timeline:season:${earlier.chapter}-${chapter}`,
      severity: "warning",
      rule: "season",
      title,
      chapter,
      message: `第${earlier.chapter}章为${before}季、第${chapter}章「${title}」为${now}季，两事件故事日仅相隔 ${days} 天，季节对不上`,
    });
  }
  return findings;
}

/** The longer the unit in which a gap is told, the rougher it is meant. */
function gapTolerance(gapText: string): number {
  if (gapText.includes("年")) return 90;
  return gapText.includes("月") ? 15 : 2;
}

function personNames(entities: readonly EntityEntry[]): string[] {
  const people = entities.filter(({ type, title }) => type.includes("人物") && PERSON_NAME_RE.test(title));
  return [...new Set(people.map(({ title }) => title))];
}

function checkAgesByName(events: readonly DatedEvent[], names: readonly string[]): TimelineFinding[] {
  const people = new Map(names.map((name): [string, Person] => [name, { pattern: agePattern(name), samples: [] }]));
  const namesIn = nameFinder(names);
  for (const event of events) {
    const text = eventText(event);
    const isBirth = BIRTH_RE.test(text);
    if (!isBirth && !text.includes("岁")) continue;
    const named = namesIn(text);
    for (const name of named) {
      const person = people.get(name);
      const match = person?.pattern.exec(text);
      const age = match ? parseChineseAmount(match[1] ?? match[2] ?? "") : null;
      if (age !== null) person?.samples.push({ age, event });
      // Of several people in a birth scene, nobody can tell which one is born.
      else if (isBirth && named.size === 1) person?.samples.push({ age: 0, event });
    }
  }
  return [...people].flatMap(([name, { samples }]) => compareAges(name, samples, "warning"));
}

/** Finds names by their first two characters, so that a long cast costs no more than a short one. */
function nameFinder(names: readonly string[]): (text: string) => Set<string> {
  const byStart = new Map<string, string[]>();
  for (const name of names) {
    const start = name.slice(0, 2);
    byStart.set(start, [...(byStart.get(start) ?? []), name]);
  }
  return (text) => {
    const found = new Set<string>();
    for (let at = 0; at < text.length - 1; at++) {
      for (const name of byStart.get(text.slice(at, at + 2)) ?? []) {
        if (text.startsWith(name, at)) found.add(name);
      }
    }
    return found;
  };
}

/** An age shortly after the name or shortly before it, within one sentence. */
function agePattern(name: string): RegExp {
  return new RegExp(`${name}[^。\\n]{0,8}?(${NUMERAL_PATTERN})岁|(${NUMERAL_PATTERN})岁[^。\\n]{0,8}?${name}`);
}

/** Without known people: whatever stands before an age may be a name, so what comes of it is only a hint. */
function checkAgesByScan(events: readonly DatedEvent[]): TimelineFinding[] {
  const samples = new Map<string, AgeSample[]>();
  for (const event of events) {
    const text = eventText(event);
    if (!text.includes("岁")) continue;
    for (const [, before = "", numeral = ""] of text.matchAll(AGE_SCAN_RE)) {
      const name = before.replace(NAME_TAIL_RE, "");
      const age = parseChineseAmount(numeral);
      if (name.length < 2 || age === null) continue;
      const list = samples.get(name);
      if (list) list.push({ age, event });
      else samples.set(name, [{ age, event }]);
    }
  }
  return [...samples].flatMap(([name, list]) => compareAges(name, list, "info"));
}

function eventText({ title, content }: DatedEvent): string {
  return `${title}\n${content}`;
}

function compareAges(
  name: string,
  samples: readonly AgeSample[],
  severity: TimelineFinding["severity"],
): TimelineFinding[] {
  return samples.flatMap((later, position) => {
    const earlier = samples[position - 1];
    const detail = earlier && ageConflict(earlier, later);
    if (!detail) return [];
    const { title, chapter } = later.event;
    const before = earlier.event.chapter;
    return {
      id: `timeline:age:${name}:${before}-${chapter}`,
      severity,
      rule: "age" as const,
      title,
      chapter,
      message: `「${name}」在第${before}章 ${earlier.age} 岁，第${chapter}章标注 ${later.age} 岁${detail}，请核对`,
    };
  });
}

/** Why the later age can't be right, or "" when it can. */
function ageConflict(earlier: AgeSample, later: AgeSample): string {
  if (earlier.event.day === null || later.event.day === null) {
    return later.age < earlier.age ? "（时间锚点不全，且后章标注年龄更小）" : "";
  }
  const expected = earlier.age + (later.event.day - earlier.event.day) / DAYS_PER_YEAR;
  if (Math.abs(later.age - expected) <= AGE_TOLERANCE_YEARS) return "";
  return `，按故事日推算应约 ${expected.toFixed(1)} 岁`;
}
