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
import { notedTitleFinder } from "../ledgers/name-keys.ts";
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
    const written = [name.trim(), withoutNameNote(name)];
    return entries.filter(({ aliases }) => aliases.some((alias) => written.includes(alias)));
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

/** Those who have died since the list was made. Of their entries only the two lines that say so change. */
export function withReportedDeaths(text: string, reported: readonly EntityEntry[]): string {
  const alive = new Set(parseEntities(text).flatMap((entry) => (entry.deathChapter === undefined ? entry.title : [])));
  return reported.reduce((list, { title, status, deathChapter }) => {
    if (deathChapter === undefined || !status.includes("死亡") || !alive.has(title)) return list;
    const dead = changeField(list, title, "status", () => "死亡");
    return changeField(dead, title, "deathChapter", () => String(deathChapter));
  }, text);
}

/**
 * The list after the notes of a chapter, which name all who die in it. Whoever died in its old text alone is alive again.
 * Who was dead before stays so: the chapter finds the body, or tells of it once more.
 */
export function withDeathsOfChapter(text: string, names: readonly string[], chapter: number): string {
  const entries = parseEntities(text);
  const find = entityFinder(entries);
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
  const setLife = (title: string, status: string, deathChapter: string) => {
    list = changeField(list, title, "status", () => status);
    list = changeField(list, title, "deathChapter", () => deathChapter);
  };
  for (const entry of entries) {
    const { title, deathChapter, laterDeaths = [] } = entry;
    const died = entry.status.includes("死亡") ? deathChapter : undefined;
    if (!dying.has(entry)) {
      const deaths = died ? [...laterDeaths, died] : [];
      if (!deaths.includes(chapter)) continue;
      if (deaths.length === 1) setLife(title, "存活", "");
      else list = withoutDeath(list, title, chapter);
    } else if (died === undefined) {
      setLife(title, "死亡", String(chapter));
    } else if (died > chapter) {
      const added = `${detectLineEnding(text)}- ${ENTITY_FIELD_LABELS.deathChapter}：${chapter}`;
      list = changeField(list, title, "deathChapter", (value) => value + added);
    }
  }
  if (added.length === 0) return list;
  const started = list.trim() ? list : "# 实体词表\n";
  return insertSection(started, started.length, added.join("\n\n"));
}

/** False while it holds nothing but the deaths that the notes of chapters have put there: nobody has made a list yet. */
export function isEntityListMade(entries: readonly EntityEntry[]): boolean {
  return !entries.every(({ status, firstChapter, deathChapter, aliases, extra, notes }) => {
    const known = aliases.length + extra.length + notes.length;
    return status === "死亡" && deathChapter !== undefined && firstChapter === undefined && known === 0;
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

function withoutDeath(text: string, title: string, chapter: number): string {
  const entry = headingSpans(text).find(({ heading }) => heading === title);
  const line =
    entry && fieldLinesOf(text, entry, "deathChapter").find(({ value }) => parsePositiveInt(value) === chapter);
  return line ? text.slice(0, line.start) + text.slice(line.next) : text;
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
  const dead = listDeadCharacters(entries, chapter, Number.POSITIVE_INFINITY);
  if (dead.length <= DEAD_CHARACTERS_MAX) return dead;
  const isNamed = ({ name, aliases }: DeadCharacter) =>
    [name, ...aliases].some((written) => written !== "" && texts.some((text) => text.includes(written)));
  const named = new Set(dead.filter(isNamed));
  const chosen = new Set([...dead.filter((one) => !named.has(one)), ...named].slice(-DEAD_CHARACTERS_MAX));
  return dead.filter((one) => chosen.has(one));
}
