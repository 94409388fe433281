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
import { MIN_NAME_FORM_LENGTH, withoutNameNote } from "./person-names.ts";

export interface EntityEntry {
  title: string;
  /** As written; usually 人物, 地点, 势力, 功法 or 物品. */
  type: string;
  aliases: string[];
  /** As written; for people 存活 or 死亡. */
  status: string;
  firstChapter?: number;
  deathChapter?: number;
  /**
   * Where he had died before an earlier chapter was written anew, and he with it. Their lines stand above the one in force, and
   * hold again once that is gone.
   */
  laterDeaths?: number[];
  /** Where he died, or seemed to, before he came back: "4，已归来", which stays above the line of a further death. */
  pastDeath?: number;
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

/** Behind the number. It is not in brackets, because a list that a model has written anew loses these. */
export const RETURNED_NOTE = "，已归来";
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
        entry.deathChapter = parsePositiveInt(value) ?? undefined;
        if (value.endsWith(RETURNED_NOTE)) entry.pastDeath = Number.parseInt(value, 10) || undefined;
      } else return false;
      return true;
    },
    pushExtra: (entry, label, value) => entry.extra.push({ label, value }),
    finalize: (entry, _, freeLines) => {
      entry.notes = freeLines;
    },
  });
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
  return (name) => {
    const titled = findTitle(name);
    if (titled) return [titled];
    const bare = withoutNameNote(name);
    return entries.filter(({ title, aliases }) => {
      // 长老（刑堂） is not 长老（药堂）, though texts call both of them 长老.
      const isNamesake = bare !== undefined && withoutNameNote(title) === bare;
      return aliases.some((alias) => alias === name.trim() || (alias === bare && !isNamesake));
    });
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
  return reported.reduce((list, { title, status, deathChapter = 0 }) => {
    const entry = known.get(title);
    const isNews = entry && entry.deathChapter === undefined && deathChapter > (entry.pastDeath ?? 0);
    return isNews && status.includes("死亡") ? withDeath(list, entry, deathChapter) : list;
  }, text);
}

/**
 * The list after the notes of a chapter, which name all who die in it. Whoever died in its old text alone is alive again.
 * Who was dead before stays so: the chapter finds the body, or tells of it once more. Who has come back since lives.
 */
export function withDeathsOfChapter(text: string, names: readonly string[], chapter: number): string {
  const entries = parseEntities(text);
  const find = notedPersonFinder(entries);
  const dying = new Set<EntityEntry | undefined>();
  const added: string[] = [];
  for (const name of names) {
    const called = find(name);
    // Of a name that two people share nobody knows who is meant.
    if (called.length === 1) dying.add(called[0]);
    // Without a first chapter: extraction would take the list for one that has been filled up to there.
    if (called.length === 0) added.push(`## ${name.trim()}\n- 类型：人物\n- 状态：死亡\n- 死亡章：${chapter}`);
  }
  let list = text;
  for (const entry of entries) {
    const { laterDeaths = [], pastDeath = 0 } = entry;
    const died = deathOf(entry);
    if (dying.has(entry)) {
      if (chapter > pastDeath && (died === undefined || died > chapter)) list = withDeath(list, entry, chapter);
    } else if (died && [died, ...laterDeaths].includes(chapter)) {
      list = withoutDeath(list, entry, chapter);
    }
  }
  if (added.length === 0) return list;
  const started = list.trim() ? list : "# 实体词表\n";
  return insertSection(started, started.length, added.join("\n\n"));
}

/** The list after the notes of the latest chapter, which name who turned out to live. A death in the author's own words stays. */
export function withReturnsOfChapter(text: string, names: readonly string[], chapter: number): string {
  if (names.length === 0) return text;
  const find = notedPersonFinder(parseEntities(text));
  return names.reduce((list, name) => {
    const [entry, another] = find(name);
    const { title = "", status = "", deathChapter = chapter } = entry ?? {};
    return another || status !== "死亡" || deathChapter >= chapter ? list : withReturn(list, title, deathChapter);
  }, text);
}

/** A list that was written anew. The chapters that were read for it may tell of a death alone, and not of the return. */
export function withKnownReturns(text: string, known: readonly EntityEntry[]): string {
  const written = new Map(parseEntities(text).map((entry) => [entry.title, entry]));
  const returned = known.filter((entry) => entry.pastDeath && !deathOf(entry));
  return returned.reduce((list, { title, pastDeath = 0 }) => {
    const { deathChapter = 0, pastDeath: isTold } = written.get(title) ?? {};
    return isTold || deathChapter > pastDeath ? list : withReturn(list, title, pastDeath);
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

function deathOf({ status, deathChapter }: EntityEntry): number | undefined {
  return status.includes("死亡") ? deathChapter : undefined;
}

/** False while it holds nothing but the deaths that the notes of chapters have put there: nobody has made a list yet. */
export function isEntityListMade(entries: readonly EntityEntry[]): boolean {
  return !entries.every(({ status, firstChapter, deathChapter, pastDeath, aliases, extra, notes }) => {
    const isNoted = (status === "死亡" && deathChapter !== undefined) || pastDeath !== undefined;
    return isNoted && firstChapter === undefined && aliases.length + extra.length + notes.length === 0;
  });
}

type FieldName = keyof typeof ENTITY_FIELD_LABELS;

/** Of several lines with one label the last is in force. */
function fieldLinesOf(text: string, { headingEnd, end }: SectionSpan, field: FieldName) {
  return lineSpans(text.slice(0, end)).flatMap((span) => {
    const found = span.start > headingEnd ? fieldLine(text.slice(span.start, span.end)) : null;
    return found?.label === ENTITY_FIELD_LABELS[field] ? [{ ...span, value: found.value }] : [];
  });
}

function withReturn(text: string, title: string, chapter: number): string {
  const living = changeField(text, title, "status", () => "存活");
  return changeField(living, title, "deathChapter", () => `${chapter}${RETURNED_NOTE}`);
}

/** A later death stays above the new line, and so does one that he came back from. */
function withDeath(text: string, entry: EntityEntry, chapter: number): string {
  const { title, pastDeath } = entry;
  const died = deathOf(entry);
  const line = `${detectLineEnding(text)}- ${ENTITY_FIELD_LABELS.deathChapter}：${chapter}`;
  const dead = died ? text : changeField(text, title, "status", () => "死亡");
  return changeField(dead, title, "deathChapter", (value) => (died || pastDeath ? value + line : String(chapter)));
}

/** Without his death in that chapter. He lives, unless there is a later one. */
function withoutDeath(text: string, { title, laterDeaths = [], pastDeath }: EntityEntry, chapter: number): string {
  const living = laterDeaths.length > 0 ? text : changeField(text, title, "status", () => "存活");
  if (laterDeaths.length === 0 && !pastDeath) return changeField(living, title, "deathChapter", () => "");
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

/** People who died before the chapter and must not act in it, the first dead first. */
export function listDeadCharacters(
  entries: readonly EntityEntry[],
  chapter: number,
  limit = DEAD_CHARACTERS_MAX,
): DeadCharacter[] {
  if (!Number.isFinite(chapter) || chapter <= 0 || limit <= 0) return [];
  const dead = entries.flatMap(({ title, type, aliases, status, deathChapter }) => {
    const died = deathChapter !== undefined && deathChapter < chapter && status.includes("死亡");
    return died && !NON_PERSON_TYPE_RE.test(type) ? [{ name: title, aliases, deathChapter }] : [];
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
  const all = listDeadCharacters(entries, chapter, Number.POSITIVE_INFINITY);
  const titles = new Set(all.map(({ name }) => name));
  // The new 掌门 speaks and acts, though the old one was called so, too.
  const living = new Set(entries.flatMap(({ title, aliases }) => (titles.has(title) ? [] : [title, ...aliases])));
  const dead = all.map((one) => ({ ...one, aliases: one.aliases.filter((alias) => !living.has(alias)) }));
  if (dead.length <= DEAD_CHARACTERS_MAX) return dead;
  const isNamed = ({ name, aliases }: DeadCharacter) =>
    [name, ...aliases].some((written) => written !== "" && texts.some((text) => text.includes(written)));
  const named = new Set(dead.filter(isNamed));
  const chosen = new Set([...dead.filter((one) => !named.has(one)), ...named].slice(-DEAD_CHARACTERS_MAX));
  return dead.filter((one) => chosen.has(one));
}
