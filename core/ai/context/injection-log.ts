/** Which setting cards went into each chapter's prompt, so that the author can see who was left out. */
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { type FileStore, readTextOrEmpty } from "../../../src/platform/file-store.ts";
import { META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import type { NamedEntity } from "../../project/bible/entities.ts";
import { splitNameParts } from "../../project/bible/person-names.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";

/** What on-demand injection did with one chapter's character cards; each list holds card titles in card order. */
export interface CanonInjectionRecord {
  /** Always in the prompt. */
  always: string[];
  /** Named by the chapter and injected. */
  hit: string[];
  /** Named by the chapter but left out by the token cap. */
  dropped: string[];
}

interface LoggedInjection extends CanonInjectionRecord {
  /** ISO time. */
  at: string;
  /** The chapter's: its number may be another by now. */
  id?: string;
}

export interface CanonInjectionLog {
  v: 1;
  /** By chapter number. */
  chapters: Record<string, LoggedInjection>;
}

/** The log keeps the chapters with the highest numbers. */
const INJECTION_LOG_MAX_CHAPTERS = 500;
const LISTED_CHAPTERS = 5;
const DEFAULT_REPORT_LIMIT = 8;

function canonInjectionLogPath(root: string): string {
  return joinPath(root, META_DIR, "canon-injection.json");
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
}

/** A log that can't be read is empty. */
export async function readCanonInjectionLog(fs: Pick<FileStore, "readFile">, root: string): Promise<CanonInjectionLog> {
  return parseInjectionLog(await readTextOrEmpty(fs, canonInjectionLogPath(root)));
}

/** A damaged log is empty, too: the next chapter starts a new one. */
function parseInjectionLog(text: string): CanonInjectionLog {
  const chapters = parseJsonRecord(text)?.chapters;
  const entries = Object.entries(isRecord(chapters) ? chapters : {}).flatMap(([chapter, entry]) => {
    if (!isRecord(entry)) return [];
    const { at, id, always, hit, dropped } = entry;
    const time = typeof at === "string" ? at : "";
    const names = { always: texts(always), hit: texts(hit), dropped: texts(dropped) };
    return [[chapter, { at: time, ...(typeof id === "string" && { id }), ...names }]];
  });
  return { v: 1, chapters: Object.fromEntries(entries) };
}

/** True when the chapter's record was written. It follows the writing of a chapter and never disturbs it. */
export async function recordCanonInjection(
  fs: FileStore,
  root: string,
  { index, id }: { index: number; id?: string | undefined },
  record: CanonInjectionRecord | undefined,
  time = new Date(),
): Promise<boolean> {
  if (!record || !Number.isInteger(index) || index <= 0) return false;
  const { always, hit, dropped } = record;
  try {
    await updateTextFile(fs, canonInjectionLogPath(root), (text) => {
      const { v, chapters } = parseInjectionLog(text);
      const others = Object.entries(chapters).filter(([, other]) => !id || other.id !== id);
      const entry = { at: time.toISOString(), ...(id && { id }), always, hit, dropped };
      const kept = Object.entries({ ...Object.fromEntries(others), [index]: entry })
        .sort(([a], [b]) => Number(a) - Number(b))
        .slice(-INJECTION_LOG_MAX_CHAPTERS);
      return JSON.stringify({ v, chapters: Object.fromEntries(kept) });
    });
    return true;
  } catch {
    return false;
  }
}

/** After a person was given another name in all chapters. */
export async function renameInInjectionLog(
  fs: FileStore,
  root: string,
  rename: (name: string) => string,
): Promise<void> {
  await updateTextFile(fs, canonInjectionLogPath(root), (text) => {
    if (!text) return text;
    const { v, chapters } = parseInjectionLog(text);
    for (const record of Object.values(chapters)) {
      for (const list of ["always", "hit", "dropped"] as const) record[list] = record[list].map(rename);
    }
    return JSON.stringify({ v, chapters });
  });
}

// Coverage

/** A name to compare by: without white space and bracketed parts. */
export function bareName(name: string): string {
  return splitNameParts(name).base.replace(/\s+/g, "");
}

/** How often a person is mentioned, by chapter number. */
export interface AppearanceEntry {
  name: string;
  perChapter: Readonly<Record<number, number>>;
}

export interface CanonCoverageInput {
  enabled: boolean;
  file: CanonInjectionLog;
  /** The outline's, as they stand now. */
  chapters?: readonly { index: number; id?: string | undefined }[];
  appearances: readonly AppearanceEntry[];
  entities: readonly NamedEntity[];
  alwaysInclude: readonly string[];
  limit?: number;
}

export interface CanonCoverageReport {
  enabled: boolean;
  hasRecord: boolean;
  /** Logged chapters. */
  checked: number;
  /** People whom a chapter mentions though no card of theirs was in its prompt. */
  items: { name: string; chapters: number[]; lastChapter: number }[];
  total: number;
  /** Cards that the token cap pushed out. */
  overflow: { name: string; chapters: number[] }[];
  alwaysIncludeCount: number;
}

const mostChaptersFirst = (a: { chapters: number[] }, b: { chapters: number[] }) =>
  b.chapters.length - a.chapters.length;

function bareNames(names: readonly string[]): string[] {
  return names.map(bareName).filter(Boolean);
}

export function canonInjectionCoverage(input: CanonCoverageInput): CanonCoverageReport {
  const { enabled, file, chapters, appearances, entities, alwaysInclude, limit = DEFAULT_REPORT_LIMIT } = input;
  const numbers = chapters && new Map(chapters.map(({ id, index }) => [id, index]));
  const logged = Object.entries(file.chapters)
    .flatMap(([number, record]) => {
      const chapter = record.id && numbers ? numbers.get(record.id) : Number(number);
      return chapter === undefined ? [] : [{ chapter, ...record }];
    })
    .sort((a, b) => a.chapter - b.chapter);

  /** Every name → the names of each entity that bears it, looked up once for all chapters. */
  const groupsByName = new Map<string, string[][]>();
  const namesByTitle = new Map<string, string[]>();
  for (const { title, aliases } of entities) {
    const names = bareNames([title, ...aliases]);
    const [key] = bareNames([title]);
    if (key && !namesByTitle.has(key)) namesByTitle.set(key, names);
    for (const name of new Set(names)) {
      const groups = groupsByName.get(name);
      if (groups) groups.push(names);
      else groupsByName.set(name, [names]);
    }
  }
  const covered = logged.map(({ chapter, always, hit }) => {
    const names = bareNames([...always, ...hit]);
    return { chapter, names: new Set(names.flatMap((name) => [name, ...(groupsByName.get(name) ?? []).flat()])) };
  });

  const alwaysCovered = new Set(bareNames(alwaysInclude));
  const missed = new Map<string, CanonCoverageReport["items"][number]>();
  for (const { name, perChapter } of appearances) {
    const key = bareName(name);
    if (!key || alwaysCovered.has(key)) continue;
    const forms = [key, ...(namesByTitle.get(key) ?? [])];
    const chapters = covered
      .filter(({ chapter, names }) => (perChapter[chapter] ?? 0) > 0 && !forms.some((form) => names.has(form)))
      .map(({ chapter }) => chapter);
    const lastChapter = chapters.at(-1);
    if (lastChapter === undefined) continue;
    missed.set(key, { name: name.trim(), chapters: chapters.slice(0, LISTED_CHAPTERS), lastChapter });
  }

  const overflow = new Map<string, { name: string; chapters: number[] }>();
  for (const { chapter, dropped } of logged) {
    for (const name of dropped) {
      const key = bareName(name);
      if (!key) continue;
      const group = overflow.get(key) ?? { name, chapters: [] };
      if (group.chapters.length < LISTED_CHAPTERS && group.chapters.at(-1) !== chapter) group.chapters.push(chapter);
      overflow.set(key, group);
    }
  }

  return {
    enabled,
    hasRecord: logged.length > 0,
    checked: logged.length,
    total: missed.size,
    items: [...missed.values()].sort(mostChaptersFirst).slice(0, limit),
    overflow: [...overflow.values()].sort(mostChaptersFirst).slice(0, limit),
    alwaysIncludeCount: alwaysInclude.filter((name) => name.trim()).length,
  };
}
