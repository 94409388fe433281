/** Carries out a planned change of structure: shown first, saved first, and undone when any step fails. */
import { clearChapterCache, invalidateProjectChapter } from "../../../src/platform/book/chapter-cache.ts";
import {
  numberedSnapshotMoves,
  saveChapterSnapshotsSafe,
  snapshotKey,
} from "../../../src/platform/book/chapter-history.ts";
import { inStructureTurn } from "../../../src/platform/book/chapter-turns.ts";
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { takeOver, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { bookPath, readTextsOrEmpty, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { FileMove } from "../../../src/platform/file-store.ts";
import { FILES_PER_PORTION, writeNewFiles } from "../../../src/platform/new-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import {
  CANON_PATCH_FILE,
  CHAPTERS_DIR,
  ENTITIES_FILE,
  EXPECTATIONS_FILE,
  FORESHADOWING_FILE,
  OUTLINE_FILE,
  PROJECT_META_FILE,
  RECAP_FILE,
  REVIEW_FILE,
  TIMELINE_FILE,
  TRASH_DIR,
  VOLUME_SUMMARIES_FILE,
} from "../../../src/platform/project-layout.ts";
import { inGroups, settleAll } from "../../../src/platform/side-by-side.ts";
import { chapterIndexFromFileName, joinPath } from "../../../src/platform/store-paths.ts";
import { failureClause } from "../../text/failure-text.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import { renumberStagedBlocks } from "../canon/staged-patches.ts";
import { parseKnowledgeLedger, renumberKnowledge } from "../knowledge/ledger.ts";
import { knowledgeLedgerPath, updateKnowledgeLedger } from "../knowledge/ledger-file.ts";
import { renumberExpectations } from "../ledgers/expectations.ts";
import { renumberLastStateChange } from "../ledgers/last-state-change-file.ts";
import { ledgerEditedSinceSnapshot, writeLedgerSnapshot } from "../ledgers/ledger-tracking-file.ts";
import { parseRecap } from "../ledgers/recap.ts";
import { parseVolumeSummaries, renumberVolumeSummaries } from "../ledgers/volume-summaries.ts";
import { readChapterIdMarker } from "../outline/chapter-id.ts";
import { parseOutline } from "../outline/outline-document.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { renumberMentions } from "../review/chapter-mentions.ts";
import { deviationProposalIds, renumberIssueIds } from "../review/issue-numbers.ts";
import { renumberReviews } from "../review/review-issues.ts";
import {
  forgetRestructure,
  moveChapterFiles,
  moveFiles,
  type ReplacedText,
  recordRestructure,
  sameCursors,
  type UnfinishedRestructure,
  undoRestructure,
} from "./interrupted-restructure.ts";
import type { CursorMove, PlannedWrite, RestructurePlan } from "./restructure-plan.ts";
import { confirmRestructure, describeOrphanFiles } from "./restructure-question.ts";
import { backupName, createStructureBackup, deleteBackup, pruneStructureBackups } from "./structure-backup.ts";
import { isSameStructure, readSettledStructure, type StructureSnapshot } from "./structure-snapshot.ts";

/** Copied before every change, whether it touches them or not. */
const ALWAYS_SAVED = [
  OUTLINE_FILE,
  RECAP_FILE,
  VOLUME_SUMMARIES_FILE,
  FORESHADOWING_FILE,
  ENTITIES_FILE,
  PROJECT_META_FILE,
];
/**
 * The path inside the book, in the same form as the other file names here. `writeDocument`
 * recognises the ledger by it.
 */
const KNOWLEDGE_FILE = knowledgeLedgerPath("");

/** Fewer files are moved before anybody could read that it goes on. */
const FILES_WORTH_A_WORD = 100;

/** A document of the book that gets a new text; the path is book-relative. */
interface DocumentChange {
  /**
   * `path` also serves as the key under which the backup knows the document. `old` is the text
   * that the plan was made from, and `writeDocument` compares the file with it before writing.
   */
  path: string;
  old: string;
  text: string;
}

/** False when the author declined; then nothing was touched. */
export async function commitRestructure(
  ctx: ProjectContext,
  project: Project,
  snapshot: StructureSnapshot,
  plan: RestructurePlan,
): Promise<boolean> {
  // The question comes first and outside the structure turn, so that an open dialog doesn't hold
  // up other work. The files then change within the turn, and what only follows from the new
  // numbers is brought up to date afterwards.
  const { interaction, notify } = ctx.adapter;
  const documents = changedDocuments(snapshot, plan);
  const moved = plan.renames.length + plan.trash.length > 0;
  const { old, now } = planCursors(plan);
  // A changed outline text alone asks nothing, so a new chapter summary is saved without a dialog.
  // Moved or rewritten chapters, other cursors or a changed ledger do ask.
  const isAsked = moved || plan.writes.length > 0 || !sameCursors(old, now) || documents.some(isLedger);
  if (isAsked && !(await confirmRestructure(ctx, plan))) return false;

  const ledger = documents.find(({ path }) => path === FORESHADOWING_FILE);
  // Has to be found out before the change: afterwards the ledger differs from its snapshot in
  // either case, and an edit by the author could not be told from the new numbers.
  const isHandEdited = ledger && (await ledgerEditedSinceSnapshot(project, snapshot.foreshadowRaw));
  const change = async () => {
    // The question may stay open for long, and everything written now was made of the texts before it.
    const current = await readSettledStructure(project);
    // The chapter texts matter only where some are rewritten or chapters are dropped. Otherwise
    // the comparison is told to do without them.
    const bodies = plan.writes.length + plan.droppedIds.length > 0;
    if (!isSameStructure(snapshot, current, { bodies })) {
      throw new Error("书里的内容在确认期间有改动，本次调整没有执行，请重新操作。");
    }
    // A backup of nothing would push out one that the author may need.
    if (isAsked || documents.length > 0) await carryOut(project, snapshot, plan, documents);
    // The record in memory follows only when the disk is done. If `carryOut` throws, this is not
    // reached and the project keeps its old documents.
    refreshProject(project, snapshot, plan, documents);
    await settleVersions(project, plan);
    if (moved) clearChapterCache(project);
  };
  const files = plan.renames.length + plan.trash.length + plan.writes.length;
  // 99 files are moved without a word, 100 with a progress message. The work itself is the same.
  if (files < FILES_WORTH_A_WORD) await inStructureTurn(project, change);
  else {
    await interaction.withProgress({ title: "正在调整章节…" }, (progress) => {
      progress.report(`共 ${files} 个章节文件，请先别退出墨灯。`);
      return inStructureTurn(project, change);
    });
  }

  // The ledger's new numbers are the program's doing; an edit by the author has to stay visible.
  if (ledger && !isHandEdited) await writeLedgerSnapshot(project, { ledgerText: ledger.text });
  // From here on the new structure stands, and nothing below takes it back.
  await renumberLastStateChange(project, plan.renumbering);
  await renumberFindings(project, plan);
  await pruneStructureBackups(project);
  notifyProjectChanged();
  // Without a question `confirmRestructure` has not run, so the plan's warnings and orphan files
  // are told here instead.
  if (!isAsked) {
    for (const warning of plan.warnings) notify.warn(warning);
    if (plan.orphanFiles.length) notify.info(describeOrphanFiles(plan.orphanFiles));
  }
  return true;
}

/** A chapter that had no id yet has versions under its number, which is another's from now on. */
async function settleVersions(book: BookFolder, { positionMap, trash }: RestructurePlan): Promise<void> {
  // Maps old chapter numbers to ids. Where a number occurs in both lists, the entry of
  // `positionMap` wins, because it is added later.
  const ids = new Map([
    ...trash.map(({ from, id }) => [chapterIndexFromFileName(from) ?? 0, id] as const),
    ...positionMap.map(({ oldIndex, id }) => [oldIndex, id] as const),
  ]);
  // Finding the moves and making them are wrapped together, so that a failure in either ends in
  // the `catch` below. Versions that could not be moved don't spoil a finished change.
  const move = async () => moveFiles(book, await numberedSnapshotMoves(book.fs, book.root, ids));
  await move().catch(() => {});
}

/** What they say of a chapter is looked up in the book, and sent along when it is revised. */
const REPORTS = ["outlineDrift", "canonDeviation", "contractReview", "outlineReview", "synopsisReview"] as const;

/** The chapters have moved: what can't be noted now is no reason to say otherwise. */
async function renumberFindings(project: Project, { renumbering }: RestructurePlan): Promise<void> {
  // Maps the old ids of deviation proposals to the new ones. It is filled while the reports are
  // rewritten, so the loop must be through before the issue ids below are renumbered.
  const proposals = new Map<string, string>();
  for (const kind of REPORTS) {
    // Runs on the report as it stands when it is updated, not on a text read earlier.
    const renumber = (text: string) => {
      const report = renumberMentions(text, renumbering);
      if (kind === "canonDeviation") {
        const now = deviationProposalIds(report);
        // Old and new ids are paired by their place in the report. This relies on renumbering
        // changing neither the number nor the order of the proposals.
        for (const [at, id] of deviationProposalIds(text).entries()) proposals.set(id, now[at] ?? id);
      }
      return report;
    };
    await updateProjectDoc(project, kind, renumber).catch(() => {});
  }
  const { ignoredIssues: old, outlineSyncPending: pending } = project.meta;
  const ignoredIssues = renumberIssueIds(old, renumbering, proposals);
  // The outline may be changing by just these findings.
  const ids = pending && renumberIssueIds(pending.ids, renumbering, proposals);
  // Compares the lists by identity, not by content: the meta file is written only when at least
  // one of them is a new list.
  if (ignoredIssues === old && ids === pending?.ids) return;
  const outlineSyncPending = pending && ids && { ...pending, ids };
  await saveProjectMeta(project, { ...project.meta, ignoredIssues, outlineSyncPending }).catch(() => {});
}

/** Reviews, knowledge boundaries, expectations and volume summaries follow their chapters without a question. */
function isLedger({ path }: DocumentChange): boolean {
  // A change to one of these makes `commitRestructure` ask first.
  return [RECAP_FILE, FORESHADOWING_FILE, ENTITIES_FILE, TIMELINE_FILE].includes(path);
}

function planCursors(plan: RestructurePlan): UnfinishedRestructure["cursors"] {
  // Takes one end of all three cursor moves. `from` gives the values that an undo puts back, `to`
  // those that are saved at the end.
  const at = (end: keyof CursorMove) => ({
    canonSyncedThrough: plan.cursor[end],
    driftCheckedThrough: plan.driftCursor[end],
    canonPatchThrough: plan.patchCursor[end],
  });
  return { old: at("from"), now: at("to") };
}

/**
 * Collects the new text of each document and leaves out those that stay the same. What is listed
 * here is backed up, recorded for the undo and written, so a document missing from the list takes
 * no part in any of the three.
 */
function changedDocuments(snapshot: StructureSnapshot, plan: RestructurePlan): DocumentChange[] {
  const { renumbering } = plan;
  const { volumeSummariesRaw } = snapshot;
  // A dropped chapter counts as well: its new number is null, which differs from the old one.
  const isRenumbered = [...renumbering].some(([old, now]) => old !== now);
  const outline = parseOutline(plan.outlineRaw);
  const documents: [path: string, old: string, text: string | undefined][] = [
    [OUTLINE_FILE, snapshot.outlineRaw, plan.outlineRaw],
    [RECAP_FILE, snapshot.recapRaw, plan.recapRaw],
    [FORESHADOWING_FILE, snapshot.foreshadowRaw, plan.foreshadowRaw],
    [ENTITIES_FILE, snapshot.entitiesRaw, plan.entitiesRaw],
    [TIMELINE_FILE, snapshot.timelineRaw, plan.timelineRaw],
    // A volume without chapters comes and goes, too, and the later ones have other numbers.
    [VOLUME_SUMMARIES_FILE, volumeSummariesRaw, renumberVolumeSummaries(volumeSummariesRaw, renumbering, outline)],
  ];
  if (isRenumbered) {
    const { reviewRaw, expectationsRaw } = snapshot;
    documents.push(
      [REVIEW_FILE, reviewRaw, renumberReviews(reviewRaw, renumbering, outlineChapters(outline))],
      [EXPECTATIONS_FILE, expectationsRaw, renumberExpectations(expectationsRaw, renumbering)],
    );
  }
  // A ledger that can't be parsed gives null and is left as it is.
  const knowledge = isRenumbered ? parseKnowledgeLedger(snapshot.knowledgeRaw) : null;
  if (knowledge) {
    // Serves for the comparison and the record. The file itself is renumbered by `writeDocument`
    // from the ledger as it then stands.
    const text = JSON.stringify(renumberKnowledge(knowledge, renumbering));
    documents.push([KNOWLEDGE_FILE, snapshot.knowledgeRaw, text]);
  }
  if (isRenumbered) {
    documents.push([CANON_PATCH_FILE, snapshot.stagedPatchesRaw, renumberPatches(snapshot.stagedPatchesRaw, plan)]);
  }
  // An undefined text means that the plan doesn't touch the document. An equal one would cost a
  // write and a backup entry for nothing.
  return documents.flatMap(([path, old, text]) => (text === undefined || text === old ? [] : [{ path, old, text }]));
}

function renumberPatches(stage: string, { renumbering }: RestructurePlan): string {
  return renumberStagedBlocks(stage, (chapter) => {
    // The map tells two cases apart: with 3 → 4 and 5 → null, chapter 3 becomes 4 and chapter 5
    // has no number any more, while chapter 9, which isn't in the map, stays 9.
    const now = renumbering.get(chapter);
    return now === undefined ? chapter : (now ?? undefined);
  });
}

/**
 * Backup and record come first, then the moves, the chapter texts, the documents and the cursors.
 * Each step relies on the one before, and a failure in any of them runs `undo` and ends in an
 * error that says what became of the book.
 */
async function carryOut(
  project: Project,
  snapshot: StructureSnapshot,
  plan: RestructurePlan,
  documents: readonly DocumentChange[],
): Promise<void> {
  const { backup, record } = await prepareUndo(project, snapshot, plan, documents);
  const backupPath = joinPath(project.root, backup);
  const { cursors } = record;
  // Gives 0 when everything is back in place, otherwise a clause for the error message. The
  // cursors in memory are reset as well, since saving may have got as far as changing them.
  const undo = async () => {
    const left = await undoRestructure(project, record);
    project.meta = { ...project.meta, ...cursors.old };
    clearChapterCache(project);
    return left && `但有 ${left} 个文件未能还原，之后会自动再试。备份保留在 ${backupPath}`;
  };

  try {
    // Has to exist before the first move, since dropped chapters are the first to go. It is made
    // inside the `try`, so that a failure here also clears the record.
    if (plan.trash.length) await project.fs.mkdir(bookPath(project, chapterPath(TRASH_DIR)));
    await moveChapterFiles(project, record);
  } catch (error) {
    const left = await undo();
    if (left) throw new Error(`文件改名失败（${failureClause(error)}），本次调整已取消，${left}`, { cause: error });
    // Everything is back under its old name and no text has been written yet, so the backup has
    // nothing to add. With files left over it stays, because the record points to the texts in it.
    await deleteBackup(project, backup);
    throw new Error(`文件改名失败（可能有文件被占用），本次调整已取消并还原：${failureClause(error)}`, {
      cause: error,
    });
  }
  try {
    // Comes after the moves, since the planned writes name the files by their new names.
    await writeChapters(project, plan.writes);
    await settleAll(documents.map((document) => writeDocument(project, plan, document)));
    if (!sameCursors(cursors.old, cursors.now)) await saveProjectMeta(project, { ...project.meta, ...cursors.now });
    // Last of all: as long as the record exists, a change that was cut off can be undone at the
    // next start. If deleting it fails, the change is undone, too.
    await forgetRestructure(project);
  } catch (error) {
    const left = await undo();
    // Unlike after a failed move, the backup is kept even when all is restored, and the message
    // says where it is.
    const reason = left
      ? `写入联动文件失败（${failureClause(error)}），${left}`
      : `写入联动文件失败，已回滚到调整前状态：${failureClause(error)}。备份保留在 ${backupPath}`;
    throw new Error(reason, { cause: error });
  }
}

/** Saves the old texts and writes down what is about to happen. */
async function prepareUndo(
  project: Project,
  snapshot: StructureSnapshot,
  plan: RestructurePlan,
  documents: readonly DocumentChange[],
): Promise<{ backup: string; record: UnfinishedRestructure }> {
  // The old names, because the backup is made before anything moves.
  const moved = [...plan.renames, ...plan.trash].map(({ from }) => from);
  const oldNames = new Map(plan.renames.map(({ from, to }) => [to, from]));
  // Finds the name under which the old text lies now. If `002-夜.md` becomes `003-夜.md` and is also
  // rewritten, the write names `003-夜.md` and its source is `002-夜.md`.
  const writes = plan.writes.map((write) => ({ ...write, source: oldNames.get(write.fileName) ?? write.fileName }));
  // A file that is only now created has no old text to copy.
  const rewritten = writes.map(({ source }) => source).filter((name) => snapshot.chapterPaths.has(name));
  // A set, as a chapter may be both moved and rewritten and should be copied once.
  const saved = new Set([
    ...ALWAYS_SAVED,
    ...documents.map(({ path }) => path),
    ...[...moved, ...rewritten].map(chapterPath),
  ]);
  const backup = await createStructureBackup(project, saved, plan);

  // The hash is that of the new text. `saved` is given only where the backup holds an old text to
  // go back to; a new chapter has none.
  const replaced = (path: string, text: string, source: string): ReplacedText => ({
    path,
    hash: fnv1a32(text),
    ...(saved.has(source) && { saved: joinPath(backup, backupName(source)) }),
  });
  // Must be on the disk before the first file moves. It names the backup's files, so the backup
  // has to be made before it.
  const record: UnfinishedRestructure = {
    ...planMoves(plan),
    isPlacing: false,
    chapters: writes.map((write) => replaced(chapterPath(write.fileName), write.content, chapterPath(write.source))),
    documents: documents.map(({ path, old, text }) => replaced(path, text, old && path)),
    cursors: planCursors(plan),
  };
  // Nothing has moved yet, so without a record the change simply doesn't begin and its backup is
  // of no use.
  try {
    await recordRestructure(project, record);
  } catch (error) {
    await deleteBackup(project, backup);
    throw error;
  }
  return { backup, record };
}

function chapterPath(fileName: string): string {
  return joinPath(CHAPTERS_DIR, fileName);
}

/**
 * Splits the moves into two rounds, so that no file lands on a name still in use. If `001-夜.md`
 * and `002-夜.md` swap numbers, both first go to temporary names while clearing, and to their final
 * ones while placing. Dropped chapters leave first, which frees their names for the direct
 * renames.
 */
function planMoves({ trash, renames }: RestructurePlan): Pick<UnfinishedRestructure, "clearing" | "placing"> {
  const move = (from: string, to: string): FileMove => ({ from: chapterPath(from), to: chapterPath(to) });
  const detours = renames.flatMap(({ from, to, tmp }) => (tmp ? [{ from, to, tmp }] : []));
  return {
    clearing: [
      ...trash.map(({ from, to }) => move(from, joinPath(TRASH_DIR, to))),
      ...detours.map(({ from, tmp }) => move(from, tmp)),
      ...renames.filter(({ tmp }) => !tmp).map(({ from, to }) => move(from, to)),
    ],
    placing: detours.map(({ tmp, to }) => move(tmp, to)),
  };
}

/** The old texts stay as versions of their chapters. A book from elsewhere may get the marks of all its chapters at once. */
async function writeChapters(book: BookFolder, writes: readonly PlannedWrite[]): Promise<void> {
  const { fs, root } = book;
  // Reads, keeps and writes one portion after the other, so that the texts of a long book needn't
  // all be held at once.
  for (const portion of inGroups(writes, FILES_PER_PORTION)) {
    const paths = portion.map(({ fileName }) => bookPath(book, chapterPath(fileName)));
    const old = await readTextsOrEmpty(fs, paths);
    const versions = portion.map(({ fileName, content }, at) => {
      // The id comes from the new text, so a chapter that gets its marker by this very write has
      // its old text filed under that id.
      const id = readChapterIdMarker(content)?.id ?? "";
      const key = snapshotKey(id, chapterIndexFromFileName(fileName) ?? 0);
      return { key, raw: old[at] ?? "", reason: "structure" } as const;
    });
    // Has to come before the write, which replaces the old texts.
    await saveChapterSnapshotsSafe(fs, root, versions);
    try {
      await writeNewFiles(
        fs,
        portion.map(({ content }, at) => ({ path: paths[at] ?? "", text: content })),
      );
    } finally {
      // Done after a failure, too, since part of the portion may have been written already.
      for (const path of paths) invalidateProjectChapter(book, path);
    }
  }
}

async function writeDocument(
  book: BookFolder,
  plan: RestructurePlan,
  { path, old, text }: DocumentChange,
): Promise<void> {
  // Others add to these two: they are changed in their turn.
  if (path === KNOWLEDGE_FILE) {
    return updateKnowledgeLedger(book.fs, book.root, (ledger) => renumberKnowledge(ledger, plan.renumbering));
  }
  if (path === CANON_PATCH_FILE) {
    await updateTextFile(book.fs, bookPath(book, path), (stage) => renumberPatches(stage, plan));
    return;
  }
  // The comparison is made within the update itself, on the text just read. An error thrown here
  // reaches `carryOut`, which undoes the whole change, so the author's edit isn't overwritten by a
  // text made from the older one.
  await updateTextFile(book.fs, bookPath(book, path), (now) => {
    // The author may save a document while the chapters move, which takes a while in a long book.
    if (now !== old) throw new Error(`「${path}」在调整期间有改动`);
    return text;
  });
}

/** Everybody holds the same record of the open book, so it is brought up to date and stays the one. */
function refreshProject(
  project: Project,
  snapshot: StructureSnapshot,
  plan: RestructurePlan,
  documents: readonly DocumentChange[],
): void {
  // Gives the new text of a document that changed, and otherwise the one read before the change.
  const textOf = (file: string, old: string) => documents.find(({ path }) => path === file)?.text ?? old;
  takeOver(project, "outline", plan.outlineRaw);
  takeOver(project, "foreshadowing", plan.foreshadowRaw ?? snapshot.foreshadowRaw);
  takeOver(project, "entities", plan.entitiesRaw ?? snapshot.entitiesRaw);
  takeOver(project, "timeline", plan.timelineRaw ?? snapshot.timelineRaw);
  takeOver(project, "review", textOf(REVIEW_FILE, snapshot.reviewRaw));
  takeOver(project, "expectations", textOf(EXPECTATIONS_FILE, snapshot.expectationsRaw));
  // Parsed anew from the text, since the plan holds the recap as text and not as entries.
  project.recap = parseRecap(plan.recapRaw ?? snapshot.recapRaw);
  project.volumeSummaries = parseVolumeSummaries(textOf(VOLUME_SUMMARIES_FILE, snapshot.volumeSummariesRaw));
}
