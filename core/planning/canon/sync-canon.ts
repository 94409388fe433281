/**
 * What the written chapters establish flows back into the story bible: every later request stands on it, and an old bible
 * contradicts the early chapters. The model writes changes only; each document that they touch is shown before it is
 * written. The command takes no task lock: whoever starts it holds one.
 */

import { dropPendingArchive, writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import { snapshotKey } from "../../../src/platform/book/chapter-history.ts";
import type { ChapterFile } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs, docPath } from "../../../src/platform/book/project-docs.ts";
import { type ProjectMeta, saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { continueUntilComplete } from "../../ai/generation/ask-to-continue.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { generateWithoutConfirm } from "../../ai/generation/one-shot.ts";
import { reviewChanges } from "../../ai/generation/review-changes.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { keepUnusedReply, rejectToRawFile, reportGenerateOnlyFailure, reportUnmatched } from "../../ai/task-reports.ts";
import { buildCanonSyncPrompt } from "../../craft/prompts/canon-sync.ts";
import {
  CAST_OVERVIEW_HEADING,
  type CastEntry,
  castOverviewSection,
  headingMatchesCastEntry,
  parseCastOverview,
  replaceCastOverview,
} from "../../project/bible/cast-overview.ts";
import { addMissingCastEntries, characterCardTitles, withoutRemovedCast } from "../../project/bible/character-cards.ts";
import { withoutEmptyForm } from "../../project/bible/new-book-documents.ts";
import { withoutNameNote } from "../../project/bible/person-names.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import {
  hasForeshadowChanges,
  hasTimelineChanges,
  mergeForeshadowPatch,
  mergeTimelinePatch,
  unmatchedClues,
  unmatchedEvents,
} from "../../project/canon/ledger-patches.ts";
import type { Keeps } from "../../project/canon/rest-question.ts";
import {
  type CanonSectionOp,
  isNoChangeSection,
  mergeCanonSections,
  namesChanges,
  parseCanonSectionPatches,
  sectionFinder,
  updatesWithoutSection,
} from "../../project/canon/section-patches.ts";
import { type SyncedDocument, splitCanonSyncReply } from "../../project/canon/sync-reply.ts";
import { parseForeshadowLedger, validateForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { titleFinder } from "../../project/ledgers/name-keys.ts";
import { parseTimeline, validateTimeline } from "../../project/ledgers/timeline.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import { withListedRows } from "../../text/reply-tables.ts";
import { cardHeadingOf } from "../bible/card-writing.ts";
import { buildCanonBaselines, CANON_SYNC_MAX_TOKENS, type CanonBaselines } from "./canon-baselines.ts";
import { listWrittenChapters } from "./chapter-window.ts";
import { newProblem } from "./new-problems.ts";
import { chapterRange, progressAfter, type SyncChoice, syncChoices } from "./sync-choices.ts";

const LABEL = "设定回流";

/** A document that the reply may change. */
interface SyncTarget {
  kind: SyncedDocument;
  label: string;
  /** In the final notice. */
  name: string;
  /** Prefix of the file that keeps a refused reply. */
  rawName: string;
  /** Whether any change could be read of the patch. */
  hasChanges(patch: string): boolean;
  apply(text: string, patch: string, keepsRest?: Keeps<ShorterText>): string;
  /** Names of the changes for which the text has no place. */
  unmatched(text: string, patch: string): string[];
  gate?(next: string, before: string): string | undefined;
}

export async function syncCanon(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    if (!(await followOutlineText(ctx, project))) return;
    const written = await listWrittenChapters(project);
    if (written.length === 0) {
      notify.info("还没有任何章节正文，暂无可回流的设定。");
      return;
    }
    const choices = syncChoices(project.meta, written);
    if (choices.length === 0) {
      notify.info(`没有新章节需要回流（人物/世界观已吸收到第 ${project.meta.canonSyncedThrough} 章）。`);
      return;
    }
    const answer = await interaction.pick(
      choices.map(({ label }) => label),
      "选择设定回流的章节范围",
    );
    const chosen = choices.find(({ label }) => label === answer);
    if (!chosen) return;

    const targets = await runCanonSync(ctx, project, chosen);
    if (!targets) return;
    const { chapters, isMakeUp } = chosen;
    const progress = progressAfter(project.meta, written, chosen);
    await saveProjectMeta(project, {
      ...project.meta,
      ...progress,
      reviewFingerprints: undefined,
      ...(targets.some(({ kind }) => kind === "timeline") && timelineReadOn(project, written, chapters)),
    });
    notifyProjectChanged();
    const names = targets.map(({ name }) => name).join("、");
    notify.info(
      isMakeUp
        ? `设定回流完成：${names}已补读${chapterRange(chapters)}。`
        : `设定回流完成：${names}已吸收到第 ${progress.canonSyncedThrough} 章（回流游标已写入 novel.json）。`,
    );
  });
}

/** What has been read here for the timeline needs no extraction of its own any more. */
function timelineReadOn(
  { meta }: Project,
  written: readonly ChapterFile[],
  read: readonly ChapterFile[],
): Pick<ProjectMeta, "ledgersReadThrough"> | undefined {
  const keyOf = ({ id, index }: ChapterFile) => snapshotKey(id, index);
  const known = written.findIndex((chapter) => keyOf(chapter) === meta.ledgersReadThrough?.timeline);
  if (known < 0) return undefined;
  // Between chapters that were passed over there are others.
  const isRead = new Set(read);
  const next = written.slice(known + 1);
  const end = next.findIndex((chapter) => !isRead.has(chapter));
  const last = next.slice(0, end < 0 ? undefined : end).at(-1);
  return last && { ledgersReadThrough: { ...meta.ledgersReadThrough, timeline: keyOf(last) } };
}

/** The documents that are up to date now; nothing when the author declined one, or when the reply was of no use. */
async function runCanonSync(
  ctx: ProjectContext,
  project: Project,
  input: SyncChoice,
): Promise<readonly SyncTarget[] | undefined> {
  const targets = await settleTargets(ctx, project, input);
  // After a failed write the copy stays: the reply is paid for.
  await dropPendingArchive(ctx, LABEL);
  return targets;
}

interface PreparedSync {
  request: GenerationRequest;
  /** As they are when the model reads them. */
  documents: Record<SyncedDocument, string>;
  targets: readonly SyncTarget[];
}

/** For the documents as they are now. */
async function prepareSync(
  ctx: ProjectContext,
  project: Project,
  { chapters, chaptersText, chaptersNote }: SyncChoice,
): Promise<PreparedSync> {
  const settings = getSettings(ctx);
  const [first, last] = [chapters[0]?.index ?? 0, chapters.at(-1)?.index ?? 0];
  const read = (kind: SyncedDocument) => readTextForUpdate(project.fs, docPath(project, kind));
  const documents = {
    characters: await read("characters"),
    world: await read("world"),
    foreshadowing: await read("foreshadowing"),
    timeline: await read("timeline"),
  };
  const { characters, world, foreshadowing, timeline } = documents;
  const texts = {
    characters: withoutEmptyForm(characters),
    world,
    ...(parseForeshadowLedger(foreshadowing).length > 0 && { foreshadowing }),
    ...(parseTimeline(timeline).length > 0 && { timeline }),
  };
  const persona = collectPersonaDocs(project, { includeStyle: false });
  const storyText = `${project.rawDocs.premise}\n${project.synopsis}`;
  const baselines = buildCanonBaselines(texts, { chaptersText, storyText, through: last }, project.entities, settings);
  const request: GenerationRequest = {
    ...buildCanonSyncPrompt({
      ...baselines,
      persona: { premise: persona.premise, synopsis: persona.synopsis ?? "" },
      chaptersText,
      chaptersNote,
    }),
    label: LABEL,
    tier: "planning",
    temperature: settings.temperaturePlanning,
    maxTokens: CANON_SYNC_MAX_TOKENS,
    baseline: "",
    merge: (_baseline, text) => text,
  };
  return { request, documents, targets: syncTargets(baselines, last, first) };
}

/** Asks for changes, and for other ones as often as the author wants, until he has accepted those of every document. */
async function settleTargets(
  ctx: ProjectContext,
  project: Project,
  input: SyncChoice,
): Promise<readonly SyncTarget[] | undefined> {
  const settled = new Set<SyncedDocument>();
  const ledgerProgress = input.isMakeUp ? {} : { chapter: input.chapters.at(-1)?.index };
  /** The document of which the author wants another version: he sees the answer even when it changes nothing. */
  let askedAgain: SyncedDocument | undefined;
  for (;;) {
    const { request, documents, targets } = await prepareSync(ctx, project, input);
    const reply = await writeReply(ctx, project, request);
    if (reply === undefined) return undefined;
    // It is paid for, and holds more than the one document that a comparison keeps a copy of.
    await writePendingArchive(ctx, LABEL, reply);
    const parts = splitCanonSyncReply(reply);
    if (!parts) {
      await rejectToRawFile(
        ctx,
        project,
        "canon",
        reply,
        (path) => `回流的输出未能识别出任何文件标记，未写入；原样保存到 ${path}，可拆改后手动粘贴。`,
      );
      return undefined;
    }
    let refused: SyncedDocument | undefined;
    const unmatched: string[] = [];
    /** Names of documents of which the author has kept all that the reply leaves out, and which it tells nothing new. */
    const unused: string[] = [];
    const reportRest = async () => {
      await reportUnmatched(ctx, project, "canon", reply, unmatched, LABEL);
      if (unused.length > 0) await keepUnusedReply(ctx, project, "canon", reply, unused.join("、"));
    };
    for (const { kind, label, rawName, apply, gate, ...target } of targets) {
      if (settled.has(kind)) continue;
      const part = parts.get(kind);
      const patch = isNoChangeSection(part) ? undefined : part;
      const paid = { text: reply, copy: LABEL };
      const original = documents[kind];
      const review = { kind, label, original, reply: paid, gate, showUnchanged: kind === askedAgain };
      let before = "";
      const isUnread = patch !== undefined && !target.hasChanges(patch) && namesChanges(patch);
      const answer = isUnread
        ? { problem: "没有读出任何改动" }
        : await reviewChanges(ctx, project, review, (text, keepsRest) => {
            before = text;
            return patch === undefined ? text : apply(text, patch, keepsRest);
          });
      const isRefused = answer === "regenerate";
      const lost = patch === undefined || isUnread || isRefused ? [] : target.unmatched(before, patch);
      unmatched.push(...lost);
      if (answer === "unused" && lost.length === 0) unused.push(target.name);
      if (answer === "reject" || typeof answer === "object") await reportRest();
      if (answer === "reject") {
        ctx.adapter.notify.info("已放弃本次回流；已接受的设定保留，回流游标不推进。");
        return undefined;
      }
      if (answer === "regenerate") {
        refused = kind;
        break;
      }
      if (typeof answer === "object") {
        await rejectToRawFile(
          ctx,
          project,
          rawName,
          reply,
          (path) =>
            `${label}的合并结果不合规（${answer.problem}），原始输出已存为 ${path}，该文件未更新，回流游标不推进。`,
          label,
        );
        return undefined;
      }
      settled.add(kind);
      const after = project.rawDocs[kind];
      if (after === before) continue;
      if (kind === "foreshadowing") await writeLedgerSnapshot(project, { ledgerText: after, ...ledgerProgress });
      notifyProjectChanged();
    }
    await reportRest();
    if (!refused) return targets;
    askedAgain = refused;
  }
}

/** The whole reply, or nothing after the author has been told why there is none. */
async function writeReply(
  ctx: ProjectContext,
  project: Project,
  request: GenerationRequest,
): Promise<string | undefined> {
  const result = await generateWithoutConfirm(ctx, request);
  if (!result.ok) {
    reportGenerateOnlyFailure(ctx, result);
    return undefined;
  }
  return continueUntilComplete(ctx, project, request, result, {
    askMessage:
      "回流输出达到单次上限被截断（补丁体量异常，多半是模型输出了完整文件）。已生成的部分可以保留，要接着写补全吗？",
    declineLabel: "放弃本次回流",
    rawName: "canon",
    abortMessage: (path) => `回流的输出被输出上限截断，未写入；已生成部分原样保存到 ${path}。`,
    failureMessage: (path, reason) => `接着写未完成（${reason}），未写入；已生成部分原样保存到 ${path}。`,
  });
}

/** A new section may be a table; in the others there may be one of the author's. */
function sectionChanges(patch: string): CanonSectionOp[] {
  return parseCanonSectionPatches(patch).map((change) =>
    change.op === "add" ? { ...change, body: withListedRows(change.body) } : change,
  );
}

function syncTargets(baselines: CanonBaselines, chapter: number, firstChapter: number): SyncTarget[] {
  const { foreshadowing, timeline, isShown, keepsOverview } = baselines;
  /** Leaves alone what the model has not read: it would write the section anew from its title. */
  const mergeSections = (
    kind: "characters" | "world",
    text: string,
    changes: readonly CanonSectionOp[],
    keepsRest?: Keeps<ShorterText>,
  ) => {
    const find = sectionFinder(text);
    const ops = changes.filter((change) => change.op !== "remove" || isShown(kind, find(change)?.heading ?? ""));
    const mergeBody = (old: string, _next: string, heading: string) =>
      isShown(kind, heading) && !(keepsOverview && heading === CAST_OVERVIEW_HEADING) ? undefined : old;
    return mergeCanonSections(text, ops, { mergeBody, keepsRest });
  };
  const targets: SyncTarget[] = [
    {
      kind: "characters",
      label: "回流人物设定",
      name: "人物",
      rawName: "canon",
      hasChanges: (patch) => sectionChanges(patch).length > 0,
      apply: (text, patch, keepsRest) => {
        const before = withoutEmptyForm(text);
        const changes = sectionChanges(patch);
        const merged = mergeSections("characters", before, withCardHeadings(before, changes), keepsRest);
        const after = withoutRemovedCast(before, addMissingCastEntries(withFirstOverview(merged, changes), before).doc);
        return after === before ? text : after;
      },
      unmatched: (text, patch) => {
        const before = withoutEmptyForm(text);
        const changes = withCardHeadings(before, sectionChanges(patch));
        // An overview that isn't there yet is the first.
        return updatesWithoutSection(before, changes).filter((name) => name !== CAST_OVERVIEW_HEADING);
      },
    },
    {
      kind: "world",
      label: "回流世界观设定",
      name: "世界观",
      rawName: "canon",
      hasChanges: (patch) => sectionChanges(patch).length > 0,
      apply: (text, patch, keepsRest) => mergeSections("world", text, sectionChanges(patch), keepsRest),
      unmatched: (text, patch) => updatesWithoutSection(text, sectionChanges(patch)),
    },
  ];
  if (foreshadowing !== undefined) {
    targets.push({
      kind: "foreshadowing",
      label: "回流伏笔台账",
      name: "伏笔台账",
      rawName: "foreshadowing",
      hasChanges: hasForeshadowChanges,
      apply: (text, patch) => mergeForeshadowPatch(text, patch, chapter, firstChapter),
      unmatched: unmatchedClues,
      gate: (next, before) =>
        newProblem(validateForeshadowLedger, next, before) ??
        (isEmptied(parseForeshadowLedger, next, before) ? "原有条目全部丢失" : undefined),
    });
  }
  if (timeline !== undefined) {
    targets.push({
      kind: "timeline",
      label: "回流故事时间线",
      name: "时间线",
      rawName: "timeline",
      hasChanges: hasTimelineChanges,
      apply: mergeTimelinePatch,
      unmatched: unmatchedEvents,
      gate: (next, before) =>
        newProblem(validateTimeline, next, before) ??
        (isEmptied(parseTimeline, next, before) ? "原有事件全部丢失" : undefined),
    });
  }
  return targets;
}

function isEmptied(parse: (text: string) => readonly unknown[], next: string, before: string): boolean {
  return parse(next).length === 0 && parse(before).length > 0;
}

/**
 * Changes under the headings of the cards that they are for. The overview knows people by more names than one, and also
 * those who have no card yet: what a chapter tells of them is their first.
 */
function withCardHeadings(text: string, ops: readonly CanonSectionOp[]): CanonSectionOp[] {
  const findCard = titleFinder(characterCardTitles(text), (heading) => heading);
  const roster = parseCastOverview(text);
  return ops.map((change) => {
    const { op, name } = change;
    const isOfKnown = op === "update" || op === "remove";
    const names = [name, (isOfKnown && withoutNameNote(name)) || name];
    const isHis = (person: CastEntry) => names.some((written) => headingMatchesCastEntry(written, person));
    const entry = names.some((written) => findCard(written)) ? undefined : roster.find(isHis);
    if (!entry) return change;
    return { ...change, name: cardHeadingOf(text, entry, roster), op: op === "update" ? "upsert" : op };
  });
}

/** An imported book has no overview to update: the first that comes is put in front of the cards. */
function withFirstOverview(text: string, changes: readonly CanonSectionOp[]): string {
  const overview = changes.find(({ op, name }) => op !== "remove" && name === CAST_OVERVIEW_HEADING);
  const isFirst = overview !== undefined && !castOverviewSection(text);
  return isFirst ? replaceCastOverview(text, overview.body) : text;
}
