/**
 * A chapter's text is saved first, and what happened in it is noted afterwards. The program may end in between, and then every
 * later chapter would be written without these notes. So they are written down as due before the text is saved, with what its
 * reply brought along for them, and made up for when a model is to write in this book again.
 */
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { bookPath, readProjectFile, updateTextFile } from "../../../src/platform/book/text-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { META_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { parseCanonPatch } from "../../project/canon/staged-patches.ts";
import { stageCanonPatch } from "../../project/canon/staged-patches-file.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import { findOutlineChapter, findOwnFile } from "../chapter-reference.ts";
import { commitInlineLedger, runChapterLedger } from "./chapter-ledger.ts";

const FILE = joinPath(META_DIR, "notes-due.json");

/** As cut out of the reply. */
export interface ReceivedNotes {
  ledger?: string | undefined;
  patch?: string | undefined;
}

type Chapter = { id?: string | undefined; index: number };

interface DueNotes extends ReceivedNotes {
  /** "" for a chapter without one. */
  id: string;
  index: number;
  /** Hash of the text that the chapter had before: while it has that, there is nothing to note. */
  before: number;
}

export async function keepNotesDue(
  book: BookFolder,
  { id = "", index }: Chapter,
  textBefore: string,
  { ledger, patch }: ReceivedNotes = {},
): Promise<void> {
  const due: DueNotes = { id, index, before: hashOf(textBefore), ledger, patch };
  await changeDueNotes(book, (all) => [...without(all, due), due]);
}

export async function forgetNotesDue(book: BookFolder, { id = "", index }: Chapter): Promise<void> {
  await changeDueNotes(book, (all) => without(all, { id, index }));
}

/** Never stops the chapter that is to be written now. That one is left out: it gets new notes. */
export async function settleDueNotes(ctx: ProjectContext, project: Project, next: Chapter): Promise<void> {
  const all = parseDueNotes(await readProjectFile(project, FILE));
  for (const due of without(all, { id: next.id ?? "", index: next.index })) {
    try {
      if (await settle(ctx, project, due)) {
        await forgetNotesDue(project, due);
        continue;
      }
    } catch (error) {
      console.warn("[墨灯] 上次没记完的账还没能补上", error);
    }
    // A batch would ask for all of them before each of its chapters. The next time another comes first.
    await changeDueNotes(project, (notes) => [...without(notes, due), due]);
    return;
  }
}

/** False when it has to be tried again. */
async function settle(ctx: ProjectContext, project: Project, { id, index, before, ledger, patch }: DueNotes) {
  const chapter = findOutlineChapter(project, id ? { id } : { index });
  const text = (chapter && (await findOwnFile(project, chapter, { fresh: true }))?.content) ?? "";
  if (!chapter || text.trim() === "" || hashOf(text) === before) return true;
  const title = `正在补记第${chapter.index}章的账（上次没记完）…`;
  const isBooked = await ctx.adapter.interaction.withProgress({ title }, () =>
    ledger === undefined
      ? runChapterLedger(ctx, project, chapter, text)
      : commitInlineLedger(ctx, project, chapter, ledger, text),
  );
  if (isBooked && patch !== undefined) {
    const { sections, raw, count } = parseCanonPatch(patch);
    await stageCanonPatch(ctx, project, { ...chapter, sections, manualText: count > 0 ? "" : raw });
  }
  return isBooked;
}

/** The file ends a paragraph as it likes. */
function hashOf(text: string): number {
  return fnv1a32(text.trim());
}

function without(all: readonly DueNotes[], { id, index }: Pick<DueNotes, "id" | "index">): DueNotes[] {
  return all.filter((due) => (id || due.id ? due.id !== id : due.index !== index));
}

/** Best effort: a chapter that can be saved is, whether its notes can be remembered or not. */
async function changeDueNotes(book: BookFolder, change: (all: DueNotes[]) => DueNotes[]): Promise<void> {
  try {
    await updateTextFile(book.fs, bookPath(book, FILE), (text) => {
      const all = parseDueNotes(text);
      const chapters = change(all);
      return chapters.length === 0 && all.length === 0 ? text : JSON.stringify({ v: 1, chapters });
    });
  } catch (error) {
    console.warn("[墨灯] 待补记的章节没能记下", error);
  }
}

function parseDueNotes(text: string): DueNotes[] {
  const { chapters } = parseJsonRecord(text) ?? {};
  if (!Array.isArray(chapters)) return [];
  return chapters.filter(isRecord).flatMap(({ id, index, before, ledger, patch }) => {
    if (typeof id !== "string" || typeof index !== "number" || typeof before !== "number") return [];
    const textOf = (value: unknown) => (typeof value === "string" ? value : undefined);
    return [{ id, index, before, ledger: textOf(ledger), patch: textOf(patch) }];
  });
}
