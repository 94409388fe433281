/**
 * The ledger follows the plan: clues that the outline plants are entered, payoffs are noted, and what a discarded plan left
 * behind goes, or it would go on giving orders to every later chapter.
 */
import { listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import {
  collectOutlineForeshadow,
  movePlannedEntries,
  reconcileLedgerWithOutline,
  removePlannedEntries,
} from "../../project/ledgers/foreshadow-edits.ts";
import { writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { titleKey } from "../../project/ledgers/name-keys.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { type Outline, outlineChapters } from "../../project/outline/outline-model.ts";
import { failureClause } from "../../text/failure-text.ts";

/** "outline.md" before and after a commit. */
export interface OutlineChange {
  baselineRaw: string;
  finalRaw: string;
}

/**
 * Enters the clues of the given chapters. With the change that they come from, clues that only the old plan knew are taken
 * out again. Never fails: the outline is saved by now.
 */
export async function syncOutlineForeshadowFromBeats(
  ctx: ProjectContext,
  project: Project,
  chapters: readonly { index: number; summary: string }[],
  change?: OutlineChange,
): Promise<void> {
  const { notify } = ctx.adapter;
  try {
    const clues = collectOutlineForeshadow(chapters);
    const before = change && parseOutline(change.baselineRaw);
    const hadPlants = before && collectOutlineForeshadow(outlineChapters(before)).plants.length > 0;
    if (!clues.plants.length && !clues.resolves.length && !hadPlants) return;

    const written = await readWrittenChapters(project);
    const isWritten = (chapter: number) => written.indexes.has(chapter);
    const { plants } = collectOutlineForeshadow(change ? outlineChapters(parseOutline(change.finalRaw)) : chapters);
    const isDiscarded = before ? discardedPlants(before, change.finalRaw, written.ids) : () => false;
    let old = "";
    let removed: string[] = [];
    let result: ReturnType<typeof reconcileLedgerWithOutline> | undefined;
    await updateProjectDoc(project, "foreshadowing", (text) => {
      old = text;
      const kept = removePlannedEntries(text, isDiscarded);
      removed = kept.removed;
      result = reconcileLedgerWithOutline(movePlannedEntries(kept.text, plants, isWritten), clues, isWritten);
      return result.text;
    });
    if (!result) return;
    // From here on only what the author changes by hand counts as an edit of the ledger.
    if (result.text !== old) await writeLedgerSnapshot(project, { ledgerText: result.text });
    const { planted, resolved, missedResolves, invalidResolves } = result;
    const news = [
      planted.length || resolved.length ? `新增埋设 ${planted.length} 条，回收 ${resolved.length} 条。` : "",
      removed.length ? `撤下新大纲不再安排的伏笔 ${removed.length} 条。` : "",
    ].join("");
    if (news) notify.info(`伏笔台账已更新：${news}`);
    const unbooked = [...missedResolves, ...invalidResolves];
    if (unbooked.length) {
      notify.warn(`大纲里的这些回收标记未能落账：${unbooked.join("、")}（台账无此条目，或回收章早于埋设章）。`);
    }
  } catch (error) {
    notify.warn(`伏笔台账回写失败：${failureClause(error)}（大纲已正常保存）`);
  }
}

/**
 * The ledger that a new plan for these chapters builds on. Clues that only they would have planted are in no text: told of
 * them as planted, the model would have them paid off, and nobody would have planted them.
 */
export function ledgerToPlanOn(
  { outline, rawDocs }: Project,
  written: ReadonlySet<number>,
  isReplanned: (chapter: number) => boolean,
): string {
  const chapters = outlineChapters(outline);
  const isOpen = ({ index }: { index: number }) => isReplanned(index) && !written.has(index);
  const discarded = plantedKeys(chapters.filter(isOpen));
  const kept = plantedKeys(chapters.filter((chapter) => !isOpen(chapter)));
  const isDiscarded = (title: string) => discarded.has(titleKey(title)) && !kept.has(titleKey(title));
  return removePlannedEntries(rawDocs.foreshadowing, isDiscarded).text;
}

function plantedKeys(chapters: readonly { index: number; summary: string }[]): Set<string> {
  return new Set(collectOutlineForeshadow(chapters).plants.map(({ title }) => titleKey(title)));
}

/** The chapters with a text, by their present numbers and by their ids: those the outline has dropped have only an id. */
async function readWrittenChapters(project: Project): Promise<{ indexes: Set<number>; ids: Set<string> }> {
  const idAt = new Map(outlineChapters(project.outline).map(({ index, id }) => [index, id]));
  const written = (await listChapters(project, { strict: true })).filter(({ content }) => content.trim() !== "");
  const ids = written.map(({ id, index }) => id || idAt.get(index)).filter((id) => id !== undefined);
  const current = written.filter(({ id, index }) => !id || id === idAt.get(index));
  return { indexes: new Set(current.map(({ index }) => index)), ids: new Set(ids) };
}

/** Clues that the old plan plants in a chapter without a text, and the new outline names nowhere. */
function discardedPlants(
  before: Outline,
  finalRaw: string,
  writtenIds: ReadonlySet<string>,
): (title: string) => boolean {
  const chapters = outlineChapters(before);
  // Of a chapter without an id nobody can tell any more whether it had a text.
  const unwritten = new Set(
    chapters.filter(({ id }) => (id ? !writtenIds.has(id) : !writtenIds.size)).map(({ index }) => index),
  );
  const plants = collectOutlineForeshadow(chapters).plants.filter(({ chapter }) => unwritten.has(chapter));
  const planned = new Set(plants.map(({ title }) => titleKey(title)));
  const now = titleKey(finalRaw);
  return (title) => planned.has(titleKey(title)) && !now.includes(titleKey(title));
}
