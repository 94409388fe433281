/** Rescues what the author typed and never saved: the page hands it over as it goes, and gets it back when it starts. */
import type { Project } from "../../../src/platform/book/project.ts";
import { studioDraftsKey } from "../../../src/platform/book/project-loader.ts";
import type { KeyValueStore, ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { DocKind } from "../../../src/platform/project-layout.ts";
import { findOutlineChapter } from "../../chapters/chapter-reference.ts";
import type { UnsavedChapters } from "../../chapters/pick-chapter.ts";
import { isChapterId } from "../../project/outline/chapter-id.ts";
import { isRecord } from "../../text/json-record.ts";
import { countWords } from "../../text/word-count.ts";
import { validateDraftPayload } from "../message-checks.ts";
import type { BookDesk } from "../studio-desk.ts";
import type { DraftText, StudioDrafts } from "../studio-protocol.ts";

/** By what they are drafts of. */
type DraftMap = Map<string, DraftText>;

/**
 * The book may be open in another window, too, which has its own drafts in the same place. By store and key: the drafts as
 * this window's page knows them.
 */
const known = new WeakMap<KeyValueStore, Map<string, DraftMap>>();

/** By key: what this window's page has written over without knowing it. The other window still has it, until it is closed. */
const writtenOver = new Map<string, DraftMap>();

function knownIn(kv: KeyValueStore): Map<string, DraftMap> {
  const maps = known.get(kv) ?? new Map<string, DraftMap>();
  known.set(kv, maps);
  return maps;
}

function readMap(kv: KeyValueStore, key: string): DraftMap {
  const stored = validateDraftPayload(kv.get(key));
  return stored ? toMap(stored) : new Map();
}

/** Undefined when there are none. What is stored is looked at like any message. */
export function readDrafts({ adapter: { kv } }: ProjectContext, key: string): StudioDrafts | undefined {
  const drafts = readMap(kv, key);
  knownIn(kv).set(key, drafts);
  return drafts.size > 0 ? fromMap(drafts) : undefined;
}

export interface OthersDrafts {
  typed: StudioDrafts;
  /** The other window may have saved these, or given them up: they are not stored any more. */
  writtenOver: StudioDrafts;
}

/**
 * What other windows have typed since this one's page last heard of the drafts. From now on it counts as known to the page.
 */
export function readOthersDrafts(ctx: ProjectContext, key: string): OthersDrafts | undefined {
  const { kv } = ctx.adapter;
  noteOthersDrafts(ctx, key);
  const known = knownIn(kv).get(key) ?? new Map();
  const typed = unknownOf(readMap(kv, key), known);
  const lost: DraftMap = writtenOver.get(key) ?? new Map();
  writtenOver.delete(key);
  knownIn(kv).set(key, new Map([...known, ...typed]));
  return typed.size + lost.size > 0 ? { typed: fromMap(typed), writtenOver: fromMap(lost) } : undefined;
}

/** Another window has written drafts: a text that it has gone on with there is not lost. */
export function noteOthersDrafts({ adapter: { kv } }: ProjectContext, key: string): void {
  const typed = unknownOf(readMap(kv, key), knownIn(kv).get(key) ?? new Map());
  for (const name of typed.keys()) writtenOver.get(key)?.delete(name);
}

function unknownOf(stored: DraftMap, known: DraftMap): DraftMap {
  return new Map([...stored].filter(([name, { current }]) => known.get(name)?.current !== current));
}

export interface UnsavedTexts {
  /** Numbers in today's outline, in order. */
  chapters: number[];
  docs: DocKind[];
  /** Names of the book's own materials. */
  materials: string[];
}

/**
 * Where the author has text that is in no file yet, whichever window he typed it in. This only looks: after `readDrafts`,
 * another window's drafts would count as known to this one's page, and go with its next word.
 */
export function unsavedTexts(
  { adapter: { kv } }: ProjectContext,
  book: Pick<Project, "root" | "outline">,
): UnsavedTexts {
  const drafts = fromMap(readMap(kv, studioDraftsKey(book.root)));
  const chapters = drafts.chapters.flatMap(({ id, index }) => {
    // As for saving: the number may have gone to another chapter.
    return findOutlineChapter(book, isChapterId(id) ? { id } : { index })?.index ?? [];
  });
  return {
    chapters: chapters.sort((a, b) => a - b),
    docs: Object.keys(drafts.docs) as DocKind[],
    materials: drafts.materials.flatMap(({ name, scope }) => (scope === "global" ? [] : name)),
  };
}

/** For tasks that read chapters which the author chooses only then. */
export function unsavedChaptersOf(ctx: ProjectContext): UnsavedChapters {
  return (book) => unsavedTexts(ctx, book).chapters;
}

/** What can't be read as drafts changes nothing; empty drafts clear the entry. */
export async function storeDrafts(ctx: ProjectContext, key: string, payload: unknown): Promise<void> {
  const { kv } = ctx.adapter;
  const sent = validateDraftPayload(payload);
  if (!sent) return;
  const own = toMap(sent);
  const before = knownIn(kv).get(key) ?? new Map();
  // Pages say so on every step. Who has nothing new doesn't write: another window may be doing so at this very moment.
  if (hasSameTexts(own, before)) return;
  const stored = readMap(kv, key);
  const drafts = withOthers(own, before, stored);
  for (const [name, draft] of unknownOf(stored, before)) {
    if (drafts.get(name)?.current === draft.current) continue;
    writtenOver.set(key, (writtenOver.get(key) ?? new Map()).set(name, draft));
  }
  const wanted = [...drafts.keys()];
  const modelWords = withReturned(readModelWords(kv, key), stored, drafts);
  // In one step: a window that looks between two would find no drafts, and leave those of all others out.
  if (drafts.size > 0) await write(kv, key, drafts, modelWords);
  if (drafts.size === 0 || !hasSameTexts(readMap(kv, key), drafts)) {
    // Older drafts would pass for unsaved text that the author has long since saved.
    await kv.delete(key);
    while (drafts.size > 0) {
      await write(kv, key, drafts, modelWords);
      if (kv.get(key) !== undefined) break;
      // All books share a few megabytes: better to lose the copy of one long document than those of all.
      shortenLongest(drafts);
    }
  }
  // What found no room is new the next time.
  for (const name of wanted) if (!drafts.has(name)) own.delete(name);
  knownIn(kv).set(key, own);
}

function hasSameTexts(one: DraftMap, other: DraftMap): boolean {
  return one.size === other.size && [...one].every(([name, { current }]) => other.get(name)?.current === current);
}

/** A text that a task hands over. False when the author has unsaved text of that chapter, or there is no room. */
export async function addChapterDraft(
  { adapter: { kv } }: ProjectContext,
  key: string,
  draft: StudioDrafts["chapters"][number],
): Promise<boolean> {
  const drafts = readMap(kv, key);
  const name = nameOfChapter(draft);
  if (drafts.has(name)) return false;
  const added = countWords(draft.current) - countWords(draft.baseline);
  await write(kv, key, drafts.set(name, draft), readModelWords(kv, key).set(name, added));
  return readMap(kv, key).get(name)?.current === draft.current;
}

/**
 * How many words a model has added to chapters that wait in their editors, by the drafts' names. They stand beside the
 * drafts: the page knows nothing of them, and what is saved after a restart must not pass for the author's own.
 */
type ModelWords = Map<string, number>;

function readModelWords(kv: KeyValueStore, key: string): ModelWords {
  const stored = kv.get(key);
  const words = isRecord(stored) && isRecord(stored.modelWords) ? stored.modelWords : {};
  return new Map(Object.entries(words).flatMap(([name, count]) => (typeof count === "number" ? [[name, count]] : [])));
}

/** Words go with their draft. */
function write(kv: KeyValueStore, key: string, drafts: DraftMap, words: ModelWords): Promise<void> {
  const kept = [...words].filter(([name, count]) => count > 0 && drafts.has(name));
  return kv.set(key, { ...fromMap(drafts), ...(kept.length > 0 && { modelWords: Object.fromEntries(kept) }) });
}

/** By the texts of drafts that the author gave up: for some seconds he may take that back. */
const givenUp: ModelWords = new Map();

function withReturned(words: ModelWords, before: DraftMap, now: DraftMap): ModelWords {
  for (const [name, count] of words) {
    const text = now.has(name) ? "" : before.get(name)?.current;
    if (text) givenUp.set(text, count);
  }
  for (const [name, { current }] of now) {
    const count = before.has(name) ? undefined : givenUp.get(current);
    if (count) words.set(name, count);
  }
  return words;
}

/** Of the chapter's unsaved text. */
export function modelWordsIn({ ctx, project }: BookDesk, chapter: ChapterPlace): number {
  return readModelWords(ctx.adapter.kv, studioDraftsKey(project.root)).get(nameOfChapter(chapter)) ?? 0;
}

/** The text is in its file: whatever is typed from now on is the author's, though the draft may stay for it. */
export async function settleModelWords({ ctx, project }: BookDesk, chapter: ChapterPlace): Promise<void> {
  const { kv } = ctx.adapter;
  const key = studioDraftsKey(project.root);
  const words = readModelWords(kv, key);
  if (words.delete(nameOfChapter(chapter))) await write(kv, key, readMap(kv, key), words);
}

/**
 * A draft that this page hasn't touched since it last spoke stays as it is stored: another window may have gone on. So does
 * one that it is done with, if the other has typed more by now.
 */
function withOthers(own: DraftMap, before: DraftMap, stored: DraftMap): DraftMap {
  const names = new Set([...own.keys(), ...stored.keys()]);
  return new Map(
    [...names].flatMap((name) => {
      const [now, known, kept] = [own, before, stored].map((drafts) => drafts.get(name)?.current);
      const isOthers = now === known || (now === undefined && kept !== known);
      const draft = (isOthers ? stored : own).get(name);
      return draft ? [[name, draft]] : [];
    }),
  );
}

/**
 * What the author typed comes before what he began with: without that, saving only asks him once more. A draft that has
 * given it up already goes.
 */
function shortenLongest(drafts: DraftMap): void {
  const length = ({ current, baseline }: DraftText) => current.length + baseline.length;
  const [name = "", longest] = [...drafts].reduce((a, b) => (length(b[1]) > length(a[1]) ? b : a));
  if (longest?.baseline) drafts.set(name, { ...longest, baseline: "" });
  else drafts.delete(name);
}

const [DOC, CHAPTER, MATERIAL] = ["doc ", "chapter ", "material "];

type ChapterPlace = { id?: string; index: number };

const nameOfChapter = ({ id, index }: ChapterPlace) => CHAPTER + (id || index);

function toMap({ docs, chapters, materials }: StudioDrafts): DraftMap {
  return new Map([
    ...Object.entries(docs).map(([kind, draft]): [string, DraftText] => [DOC + kind, draft]),
    ...chapters.map((draft): [string, DraftText] => [nameOfChapter(draft), draft]),
    ...materials.map((draft): [string, DraftText] => [`${MATERIAL}${draft.scope ?? ""}/${draft.name}`, draft]),
  ]);
}

function fromMap(drafts: DraftMap): StudioDrafts {
  const of = (group: string) => [...drafts].filter(([name]) => name.startsWith(group));
  return {
    docs: Object.fromEntries(of(DOC).map(([name, draft]) => [name.slice(DOC.length), draft])),
    // They went in with their addresses.
    chapters: of(CHAPTER).map(([, draft]) => draft as StudioDrafts["chapters"][number]),
    materials: of(MATERIAL).map(([, draft]) => draft as StudioDrafts["materials"][number]),
  };
}
