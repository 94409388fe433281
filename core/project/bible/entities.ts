/**
 * "entities.md", the named things of the book with the other ways in which the text calls them. The author edits the
 * list too, so the program never writes it whole: it changes single lines and appends entries.
 */

import { compareChinese } from "../../text/collation.ts";
import {
  type ExtraField,
  fieldLine,
  parseEntryBlocks,
  parsePositiveInt,
  splitNameList,
} from "../../text/field-lines.ts";
import { detectLineEnding, lineSpans } from "../../text/lines.ts";
import { headingSpans, type SectionSpan } from "../../text/markdown-sections.ts";
import { insertSection } from "../../text/section-edits.ts";
import { itemsWithNote, notedTitleFinder } from "../ledgers/name-keys.ts";
import { isDeathRecorded } from "./life-status.ts";
import { MIN_NAME_FORM_LENGTH, withoutNameNote } from "./person-names.ts";

/** One that he came back from, or that only seemed to be one. */
interface PastDeath {
  died: number;
  /** Where he came back; older lists don't tell. */
  back?: number | undefined;
}

export interface EntityEntry {
  title: string;
  /** As written; usually 人物, 地点, 势力, 功法 or 物品. */
  type: string;
  aliases: string[];
  /** As written; for people 存活 or 死亡. */
  status: string;
  firstChapter?: number;
  /** 0 for who was dead before the book began. */
  deathChapter?: number;
  /**
   * Where he had died before an earlier chapter was written anew, and he with it. Their lines stand above the one in force, and
   * hold again once that is gone.
   */
  laterDeaths?: number[];
  /** "- 死亡章：4，第7章已归来", which stays above the line of a further death. */
  pastDeaths?: PastDeath[];
  extra: ExtraField[];
  notes: string[];
}

/** All that is needed to look for an entity in a text. */
export type NamedEntity = Pick<EntityEntry, "title" | "aliases">;

export interface EntityNameRef {
  name: string;
  title: string;
}

export interface DeadCharacter {
  name: string;
  aliases: string[];
  deathChapter: number;
}

export const ENTITY_FIELD_LABELS = {
  type: "类型",
  aliases: "别名",
  status: "状态",
  firstChapter: "首现章",
  deathChapter: "死亡章",
} as const;

/** Not in brackets, because a list that a model has written anew loses these. */
const PAST_DEATH_RE = /^([0-9]+)，(?:第([0-9]+)章)?已归来$/;
const DEAD_CHARACTERS_MAX = 8;
/** Types that are no people. An entry without a type counts as one. */
const NON_PERSON_TYPE_RE = /地点|场所|地域|势力|组织|宗门|门派|家族|帮派|物品|道具|功法|技能|兵器|法宝|事件|场景/;

export function parseEntities(text: string): EntityEntry[] {
  return parseEntryBlocks<EntityEntry>(text, {
    create: (title) => ({ title, type: "", aliases: [], status: "", extra: [], notes: [] }),
    field: (entry, label, value) => {
      if (label === ENTITY_FIELD_LABELS.type) entry.type = value;
      else if (label === ENTITY_FIELD_LABELS.aliases) entry.aliases = splitNameList(value);
      else if (label === ENTITY_FIELD_LABELS.status) entry.status = value;
      else if (label === ENTITY_FIELD_LABELS.firstChapter) entry.firstChapter = parsePositiveInt(value) ?? undefined;
      else if (label === ENTITY_FIELD_LABELS.deathChapter) {
        if (entry.deathChapter) entry.laterDeaths = [...(entry.laterDeaths ?? []), entry.deathChapter];
        entry.deathChapter = value === "0" ? 0 : (parsePositiveInt(value) ?? undefined);
        const past = parsePastDeath(value);
        if (past) entry.pastDeaths = [...(entry.pastDeaths ?? []), past];
      } else return false;
      return true;
    },
    pushExtra: (entry, label, value) => entry.extra.push({ label, value }),
    finalize: (entry, _, freeLines) => {
      entry.notes = freeLines;
    },
  });
}

function parsePastDeath(value: string): PastDeath | undefined {
  const [, died, back] = PAST_DEATH_RE.exec(value) ?? [];
  return died ? { died: Number(died), back: Number(back) || undefined } : undefined;
}

/** An entry without a type counts as a person. */
export function isPerson({ type }: Pick<EntityEntry, "type">): boolean {
  return type === "" || type === "人物";
}

/** What is wrong with a generated list; nothing when it may be written. */
export function validateEntities(text: string): string[] {
  const seen = new Set<string>();
  const problems: string[] = [];
  for (const { title } of parseEntities(text)) {
    if (seen.has(title)) problems.push(`实体「${title || "（未命名）"}」重复出现`);
    seen.add(title);
  }
  return problems;
}

/** Longest name first, so that a scanner finds 张无忌 before 张无. A name that two entries share belongs to the first. */
export function buildEntityNameIndex(entries: readonly EntityEntry[]): EntityNameRef[] {
  const index = new Map<string, EntityNameRef>();
  for (const { title, aliases } of entries) {
    for (const written of [title, ...aliases]) {
      const name = written.trim();
      if (name.length >= MIN_NAME_FORM_LENGTH && !index.has(name)) index.set(name, { name, title });
    }
  }
  return [...index.values()].sort((a, b) => b.name.length - a.name.length);
}

/** Every name of an entity → all its names, the canonical one first. A shared name belongs to the later entity. */
export function entityAliasMap(entries: readonly NamedEntity[]): Map<string, string[]> {
  const map = new Map<string, string[]>();
  for (const { title, aliases } of entries) {
    const group = [title, ...aliases].filter((name) => name !== "");
    for (const name of group) map.set(name, group);
  }
  return map;
}

/** Every name under which a text may call one of the people. */
export function personNames(entries: readonly EntityEntry[]): Set<string> {
  return new Set(entries.filter(isPerson).flatMap(({ title, aliases }) => [title, ...aliases]));
}

/** Who or what is called so, by any of the names: several where they share it. */
export function entityFinder<Entity extends NamedEntity>(entries: readonly Entity[]): (name: string) => Entity[] {
  const findTitle = notedTitleFinder(entries, ({ title }) => title);
  const called = new Map<string, Entity[]>();
  for (const entry of entries) {
    for (const alias of new Set(entry.aliases)) called.set(alias, [...(called.get(alias) ?? []), entry]);
  }
  return (name) => {
    const titled = findTitle(name);
    if (titled) return [titled];
    const bare = withoutNameNote(name);
    // 长老（刑堂） is not 长老（药堂）, though texts call both of them 长老.
    const others = called.get(bare ?? "")?.filter(({ title }) => withoutNameNote(title) !== bare);
    return [...new Set([...(called.get(name.trim()) ?? []), ...(others ?? [])])];
  };
}

/** Adds an alias to the entry's line, or a line below its heading. The same text when there is nothing to add. */
export function addEntityAlias(text: string, title: string, alias: string): string {
  const names = splitNameList(alias);
  // What comes in several lines is no name.
  if (names.length === 0 || /[\r\n]/.test(alias.trim())) return text;
  return changeField(text, title, "aliases", (value) => {
    const aliases = splitNameList(value);
    const added = names.filter((name) => !aliases.includes(name));
    return added.length === 0 ? value : [...aliases, ...added].join("、");
  });
}

/** Those who have died since the list was made. Of their entries only the lines that say so change. */
export function withReportedDeaths(text: string, reported: readonly EntityEntry[]): string {
  const known = new Map(parseEntities(text).map((entry) => [entry.title, entry]));
  return reported.reduce((list, { title, ...told }) => {
    const entry = known.get(title);
    const died = deathOf(told);
    const isNews = entry && died && entry.deathChapter === undefined && isFurtherDeath(entry, died);
    return isNews ? withDeath(list, entry, died) : list;
  }, text);
}

/** False for one that he has come back from, told of once more. */
function isFurtherDeath({ pastDeaths = [] }: EntityEntry, chapter: number): boolean {
  return pastDeaths.every(({ died, back = died + 1 }) => chapter >= back);
}

/**
 * The list after the notes of a chapter, which name all who die in it. Whoever died in its old text alone is alive again.
 * Who was dead before stays so: the chapter finds the body, or tells of it once more. Who has come back since lives. Of the
 * `others` each is only who is called exactly so: 苏瑶（替身） is not 苏瑶.
 */
export function withDeathsOfChapter(
  text: string,
  names: readonly string[],
  chapter: number,
  others: readonly string[] = [],
): string {
  const entries = parseEntities(text);
  const find = notedPersonFinder(entries);
  const called = new Map(names.map((name) => [name, find(name)]));
  for (const name of others) {
    const exact = entries.filter(({ title }) => title === name.trim());
    called.set(name, exact);
  }
  const dying = new Set<EntityEntry | undefined>();
  const added: string[] = [];
  for (const [name, people] of called) {
    // Of a name that two people share nobody knows who is meant.
    if (people.length === 1) dying.add(people[0]);
    // Without a first chapter: extraction would take the list for one that has been filled up to there.
    if (people.length === 0) added.push(`## ${name.trim()}\n- 类型：人物\n- 状态：死亡\n- 死亡章：${chapter}`);
  }
  let list = text;
  for (const entry of entries) {
    const { status, laterDeaths = [] } = entry;
    const died = deathOf(entry);
    if (dying.has(entry)) {
      const isNews = died === undefined || died > chapter;
      if (isNews && isFurtherDeath(entry, chapter)) list = withDeath(list, entry, chapter);
    } else if (status === "死亡" && died && [died, ...laterDeaths].includes(chapter)) {
      list = withoutDeath(list, entry, chapter);
    }
  }
  if (added.length === 0) return list;
  const started = list.trim() ? list : "# 实体词表\n";
  return insertSection(started, started.length, added.join("\n\n"));
}

/**
 * The list after the notes of the latest chapter, which name who turned out to live. Whoever had come back in its old text alone is
 * dead again, unless `prose`, the new one, still speaks of him. A death in the author's own words stays.
 */
export function withReturnsOfChapter(text: string, names: readonly string[], chapter: number, prose: string): string {
  const entries = parseEntities(text);
  const find = notedPersonFinder(entries);
  const returned = new Set(names.flatMap(find));
  const before = entries.reduce((list, entry) => {
    const { title, aliases, status, deathChapter, pastDeaths } = entry;
    const past = pastDeaths?.at(-1);
    if (status !== "存活" || deathChapter || past?.back !== chapter || returned.has(entry)) return list;
    if ([withoutNameNote(title) ?? title, ...aliases].some((name) => prose.includes(name))) return list;
    const dead = changeField(list, title, "status", () => "死亡");
    return changeField(dead, title, "deathChapter", () => String(past.died));
  }, text);
  return names.reduce((list, name) => {
    const [entry, another] = find(name);
    const { title = "", status = "", deathChapter = chapter } = entry ?? {};
    const isBack = !another && status === "死亡" && deathChapter < chapter;
    return isBack ? withReturn(list, title, { died: deathChapter, back: chapter }) : list;
  }, before);
}

/** A list that was written anew. The chapters that were read for it may tell of a death alone, and not of the return. */
export function withKnownReturns(text: string, known: readonly EntityEntry[]): string {
  const written = new Map(parseEntities(text).map((entry) => [entry.title, entry]));
  return known.reduce((list, entry) => {
    const last = entry.pastDeaths?.at(-1);
    if (!last || deathOf(entry)) return list;
    const { deathChapter, pastDeaths } = written.get(entry.title) ?? {};
    const isTold = pastDeaths || (deathChapter && isFurtherDeath(entry, deathChapter));
    return isTold ? list : withReturn(list, entry.title, last);
  }, text);
}

/** Whom the notes of a chapter name: who died as 沈青（药铺当家） comes back as 沈青. */
function notedPersonFinder(entries: readonly EntityEntry[]): (name: string) => EntityEntry[] {
  const find = entityFinder(entries);
  return (name) => {
    const called = find(name);
    return called.length > 0 ? called : itemsWithNote(entries, ({ title }) => title, name);
  };
}

/** The chapter in which he died, for who is dead at the end of what is written. */
export function deathOf({ status, deathChapter }: Pick<EntityEntry, "status" | "deathChapter">): number | undefined {
  return deathChapter !== undefined && isDeathRecorded(status) ? deathChapter : undefined;
}

/** The chapter of his death, for who is dead when this one begins. */
function deathBefore(entry: EntityEntry, chapter: number): number | undefined {
  const { pastDeaths = [] } = entry;
  const deaths = [...pastDeaths, { died: deathOf(entry) ?? chapter, back: Number.POSITIVE_INFINITY }];
  return deaths.find(({ died, back = 0 }) => died < chapter && chapter < back)?.died;
}

/** False while it holds nothing but the deaths that the notes of chapters have put there: nobody has made a list yet. */
export function isEntityListMade(entries: readonly EntityEntry[]): boolean {
  return !entries.every(({ status, firstChapter, deathChapter, pastDeaths, aliases, extra, notes }) => {
    const isNoted = (status === "死亡" && deathChapter !== undefined) || pastDeaths !== undefined;
    return isNoted && firstChapter === undefined && aliases.length + extra.length + notes.length === 0;
  });
}

/** For a book that goes on where another one ended: its dead don't come back with the first chapter. */
export function withDeathsBeforeBook(text: string): string {
  const spans = headingSpans(text);
  const entries = spans.map(({ heading, start, end }) => {
    const entry = text.slice(start, end);
    const isDead = parseEntities(entry).some(({ status }) => isDeathRecorded(status));
    return isDead ? changeField(entry, heading, "deathChapter", () => "0") : entry;
  });
  return text.slice(0, spans[0]?.start) + entries.join("");
}

/** When somebody died, for whoever is told so. */
export function deathTime(deathChapter: number): string {
  return deathChapter > 0 ? `第${deathChapter}章` : "本书开始前";
}

type FieldName = keyof typeof ENTITY_FIELD_LABELS;

/** Of several lines with one label the last is in force. */
function fieldLinesOf(text: string, { headingEnd, end }: SectionSpan, field: FieldName) {
  return lineSpans(text.slice(0, end)).flatMap((span) => {
    const found = span.start > headingEnd ? fieldLine(text.slice(span.start, span.end)) : null;
    return found?.label === ENTITY_FIELD_LABELS[field] ? [{ ...span, value: found.value }] : [];
  });
}

function withReturn(text: string, title: string, { died, back }: PastDeath): string {
  const living = changeField(text, title, "status", () => "存活");
  return changeField(living, title, "deathChapter", () => `${died}，${back ? `第${back}章` : ""}已归来`);
}

/** A later death stays above the new line, and so does one that he came back from. */
function withDeath(text: string, entry: EntityEntry, chapter: number): string {
  const { title, pastDeaths } = entry;
  const died = deathOf(entry);
  const line = `${detectLineEnding(text)}- ${ENTITY_FIELD_LABELS.deathChapter}：${chapter}`;
  const dead = died ? text : changeField(text, title, "status", () => "死亡");
  return changeField(dead, title, "deathChapter", (value) => (died || pastDeaths ? value + line : String(chapter)));
}

/** Without his death in that chapter. He lives, unless there is a later one. */
function withoutDeath(text: string, { title, laterDeaths = [], pastDeaths }: EntityEntry, chapter: number): string {
  const living = laterDeaths.length > 0 ? text : changeField(text, title, "status", () => "存活");
  if (laterDeaths.length === 0 && !pastDeaths) return changeField(living, title, "deathChapter", () => "");
  const person = headingSpans(living).find(({ heading }) => heading === title);
  const lines = person ? fieldLinesOf(living, person, "deathChapter") : [];
  const line = lines.find(({ value }) => parsePositiveInt(value) === chapter);
  return line ? living.slice(0, line.start) + living.slice(line.next) : living;
}

/** A line that is missing is added below the entry's heading. */
function changeField(text: string, title: string, field: FieldName, change: (value: string) => string): string {
  const entry = headingSpans(text).find(({ heading }) => heading === title.trim());
  if (!entry) return text;
  const line = fieldLinesOf(text, entry, field).at(-1);
  if (!line) {
    const added = `${detectLineEnding(text)}- ${ENTITY_FIELD_LABELS[field]}：${change("")}`;
    return text.slice(0, entry.headingEnd) + added + text.slice(entry.headingEnd);
  }
  const valueStart = line.start + text.slice(line.start, line.end).search(/[：:]/) + 1;
  const value = text.slice(valueStart, line.end);
  const changed = change(value);
  return changed === value ? text : text.slice(0, valueStart) + changed + text.slice(line.end);
}

/**
 * What is on record when a chapter is noted of whoever has that name, with or without a note: that he is dead, or that he came
 * back in this chapter, which has been noted before. Nothing for who lives.
 */
export function deathRecords(
  entries: readonly EntityEntry[],
  chapter: number,
): (name: string) => "dead" | "back" | undefined {
  const records = new Map<string, "dead" | "back">();
  for (const entry of entries) {
    if (deathOf(entry) !== undefined) records.set(entry.title, "dead");
    else if (entry.pastDeaths?.at(-1)?.back === chapter) records.set(entry.title, "back");
  }
  return (name) => records.get(name.trim()) ?? records.get(withoutNameNote(name) ?? "");
}

/** People who died before the chapter and must not act in it, the first dead first. */
export function listDeadCharacters(
  entries: readonly EntityEntry[],
  chapter: number,
  limit = DEAD_CHARACTERS_MAX,
): DeadCharacter[] {
  if (!Number.isFinite(chapter) || chapter <= 0 || limit <= 0) return [];
  const dead = entries.flatMap((entry) => {
    const deathChapter = NON_PERSON_TYPE_RE.test(entry.type) ? undefined : deathBefore(entry, chapter);
    return deathChapter === undefined ? [] : [{ name: entry.title, aliases: entry.aliases, deathChapter }];
  });
  return dead.sort((a, b) => a.deathChapter - b.deathChapter || compareChinese(a.name, b.name)).slice(0, limit);
}

/**
 * The dead of whom a request has to warn. A long book has more than there is room for: those whom the book's own texts name
 * are the likeliest to be brought back, then those who died last.
 */
export function deadToWarnOf(
  entries: readonly EntityEntry[],
  chapter: number,
  texts: readonly string[],
): DeadCharacter[] {
  // The new 掌门 speaks and acts, though the old one was called so, too.
  const living = entries.filter((entry) => deathBefore(entry, chapter) === undefined);
  const taken = new Set(living.flatMap(({ title, aliases }) => [title, ...aliases]));
  const dead = listDeadCharacters(entries, chapter, Number.POSITIVE_INFINITY).flatMap((one) => {
    const [name, ...aliases] = [one.name, ...one.aliases].filter((written) => !taken.has(written));
    return name === undefined ? [] : [{ ...one, name, aliases }];
  });
  if (dead.length <= DEAD_CHARACTERS_MAX) return dead;
  const isNamed = ({ name, aliases }: DeadCharacter) =>
    [name, ...aliases].some((written) => written !== "" && texts.some((text) => text.includes(written)));
  const named = new Set(dead.filter(isNamed));
  const chosen = new Set([...dead.filter((one) => !named.has(one)), ...named].slice(-DEAD_CHARACTERS_MAX));
  return dead.filter((one) => chosen.has(one));
}
