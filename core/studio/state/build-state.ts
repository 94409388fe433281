/** Everything that the studio's page shows of the open book, gathered anew after every change. */

import { listBenchmarkBooks } from "../../../src/platform/book/benchmark-books.ts";
import { currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import { isDocFilled } from "../../../src/platform/book/filled-documents.ts";
import { getDisabledMaterials, listAllMaterials, listMaterialTemplates } from "../../../src/platform/book/materials.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INBOX_FILE, PRESETS_FILE } from "../../../src/platform/project-layout.ts";
import type { ApiKeyStatus } from "../../ai/api-keys.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { canonInjectionCoverage, readCanonInjectionLog } from "../../ai/context/injection-log.ts";
import { reportableTriggerSaving } from "../../ai/context/trigger-saving.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { getSettings, type Settings } from "../../ai/settings/settings-model.ts";
import { emptyUsageLedger } from "../../ai/usage/ledger.ts";
import { readUsageLedger } from "../../ai/usage/ledger-file.ts";
import { summarizeUsage } from "../../ai/usage/summary.ts";
import { evaluateFirstChapterGate } from "../../chapters/first-chapter-gate.ts";
import { pendingInspirationHint } from "../../chapters/pending-inspiration.ts";
import { listGenerationTraces } from "../../chapters/trace/generation-traces.ts";
import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import { parseCustomPresets } from "../../craft/rewrite/custom-presets.ts";
import { BUILTIN_REWRITE_FLAVORS, mergeRewriteFlavors } from "../../craft/rewrite/rewrite-flavors.ts";
import { fandomResearchBriefStatus, type ResearchBriefStatus } from "../../fandom/research-brief-file.ts";
import { chaptersWithoutEntities } from "../../planning/canon/ledger-progress.ts";
import { passedOverChapters } from "../../planning/canon/sync-choices.ts";
import { buildExpectationCard } from "../../planning/expectation-generation.ts";
import { parseCastOverview } from "../../project/bible/cast-overview.ts";
import { buildEntityNameIndex } from "../../project/bible/entities.ts";
import { pendingCanonPatches } from "../../project/canon/staged-patches-file.ts";
import { ledgerSnapshotStatus } from "../../project/ledgers/ledger-tracking-file.ts";
import { buildStateCard } from "../../project/ledgers/state-card.ts";
import { parseInbox } from "../../project/notes/inbox.ts";
import { outlineChapters } from "../../project/outline/outline-model.ts";
import { readWritingStats } from "../../project/stats/writing-stats-file.ts";
import { splitNameList } from "../../text/field-lines.ts";
import { inSlice } from "../../text/long-work.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { blockingCheckLabels, CHECK_POLICY_RULE } from "../check-policy.ts";
import type { ReadyKey, StudioState } from "../state-protocol.ts";
import { CANON_TRIGGER_HINT_ID } from "../studio-protocol.ts";
import { type BookChapters, glanceAtChapters, matchChapterFiles } from "./chapter-files.ts";
import { chapterFindings, noChapterFindings } from "./chapter-findings.ts";
import { craftTipsState, progressState } from "./device-sections.ts";
import { foreshadowState, noTimeline, timelineState } from "./ledger-sections.ts";
import { frontierState, volumeStates } from "./outline-sections.ts";
import { buildRelationsGraph } from "./relations.ts";
import { deviationState, outlineSyncState } from "./report-sections.ts";
import {
  contractReviewState,
  locateQuotes,
  noReview,
  outlineReviewState,
  reviewState,
  synopsisReviewState,
} from "./review-sections.ts";
import { writingState } from "./writing-section.ts";

/**
 * With `onMore` the state of a long book comes in steps: before its chapters have been read, before they have been checked,
 * and whole. Each time it is called there is another one to be had.
 */
export async function buildStudioState(
  ctx: ProjectContext,
  project: Project,
  batch: BatchController,
  apiKey: ApiKeyStatus,
  onMore?: () => void,
): Promise<StudioState> {
  // Read once, so that every part below which is handed `settings` goes by the same values: the
  // canon, the first chapter gate, the frontier, the card and the figures.
  const settings = getSettings(ctx);
  const { fs, root, meta } = project;
  // Stays undefined for a caller without `onMore`: nobody could tell him that more is to be had,
  // so he gets the texts read at once. With it, the glance is still undefined on the second look
  // at the same project, where the platform can't list names, or for a folder of fewer than 200
  // names. 199 names are read straight away, 200 are glanced at first.
  const glance = onMore && (await glanceAtChapters(project));
  // At a glance no text is loaded at all, and what needs `files` further down has to be skipped or
  // given a placeholder.
  const files = glance ? [] : currentChapters(project, await listChapters(project));
  const chapters = glance ?? matchChapterFiles(project, files);
  // A glance gives `written` and `current` from file names, but `totalWords` as 0, since words
  // can't be counted without the texts.
  const { written, current, totalWords } = chapters;
  const dismissed = new Set(meta.ignoredIssues);

  // The names on the left must keep the order of the entries on the right. One entry that rejects
  // fails the whole state, as nothing here catches it. The first entry may be a plain object,
  // which `Promise.all` passes through; its two flags come after the spread because the
  // placeholder itself says true. Otherwise `chapterFindings` may also answer with placeholders
  // when its patience runs out, and calls `onMore` once the real findings are there.
  const [checks, usage, stats, inbox, materials, templates, benchmarks, presets, brief, injections, ledgerSync] =
    await Promise.all([
      glance
        ? { ...noChapterFindings(), chaptersRead: false, chaptersChecked: false }
        : chapterFindings(ctx, project, files, current, onMore),
      readUsageLedger(ctx),
      readWritingStats(ctx),
      readProjectFile(project, INBOX_FILE),
      listAllMaterials(project),
      listMaterialTemplates(project),
      listBenchmarkBooks(project),
      readProjectFile(project, PRESETS_FILE),
      fandomResearchBriefStatus(project),
      readCanonInjectionLog(fs, root),
      ledgerSnapshotStatus(project),
    ]);
  // Awaited for its effect, as it hands nothing back here, and done before the review sections are
  // built. At a glance `chapters.files` is empty, so there would be no text to look in.
  if (!glance) await locateQuotes(project, chapters);
  // The timeline and the review are worked out one after the other, and at a glance both are
  // placeholders. The timeline's total also goes into the counts of the continuity card, so it
  // must be there before the state is put together.
  const timeline = glance ? noTimeline() : await inSlice(() => timelineState(project, dismissed, current));
  const review = glance ? noReview() : await inSlice(() => reviewState(project, chapters, dismissed));
  // These three take no chapters, so they are filled in at a glance like at any other time.
  const contractReview = contractReviewState(project);
  const outlineReview = outlineReviewState(project);
  const synopsisReview = synopsisReviewState(project);
  const expectationsCard = await buildExpectationCard(project, current);
  // A failure to get the patches counts as none pending, so that this one figure can't cost the
  // author the whole state. The second handler covers only the rejection of `pendingCanonPatches`.
  const canonPatchPending = await pendingCanonPatches(project).then(
    ({ blocks }) => blocks.length,
    () => 0,
  );
  // `onMore` is called before this state has been returned, so the caller must bear being told of
  // the next one while he still waits for this one. The next build won't glance again, as the
  // project is already marked. The shelf is left alone at a glance: a total of 0 words would
  // seldom match it and would set off the very reading that was put off. Otherwise the saving runs
  // on unawaited, and swallows its own failures.
  if (glance) onMore?.();
  else void saveShelfSummary(project, chapters);

  // A set of names, as each material below is looked up by its name.
  const disabledMaterials = new Set(getDisabledMaterials(ctx));
  // The written files are picked by walking the outline, so they keep its order, and a chapter
  // that isn't written drops out. With three chapters outlined and the first and third written,
  // `totalChapters` is 3 and `writtenFiles` has two entries.
  const outlined = outlineChapters(project.outline);
  const totalChapters = outlined.length;
  // At a glance there are no files yet, but mostly their ids are those of the outline.
  const writtenFiles = outlined.flatMap(({ id = "", index }) =>
    written.has(index) ? (chapters.files.get(index) ?? { id, index }) : [],
  );
  // These are the three keys that `readyDocuments` leaves out of its return type. Spread together
  // below, the two make up the whole of `ready`, so a new key has to come from one of them.
  const reports = {
    contractReview: contractReview.hasReport,
    outlineReview: outlineReview.hasReport,
    synopsisReview: synopsisReview.hasReport,
  };
  // From here on nothing is waited for: a document saved meanwhile would go back to its old text, under the author's hands.
  return {
    hasProject: true,
    title: meta.title,
    apiKey,
    // A copy: the book's own record changes in place, and what was sent is compared with what comes next.
    docs: { ...project.rawDocs },
    premiseHookTitle: sellingPointHeading(project.premise.genre),
    charactersRoster: parseCastOverview(project.characters),
    canon: canonState(project, settings, dismissed),
    inbox: parseInbox(inbox),
    materials: materials.map((item) => ({ ...item, injectionDisabled: disabledMaterials.has(item.name) })),
    templates,
    benchmarks,
    revisePresets: mergeRewriteFlavors(BUILTIN_REWRITE_FLAVORS, parseCustomPresets(presets)).map(
      ({ label, instruction }) => ({ label, instruction }),
    ),
    ready: { ...readyDocuments(project, glance !== undefined), ...reports },
    foreshadow: foreshadowState(project, current),
    timeline,
    entityIndex: buildEntityNameIndex(project.entities),
    contextSnapshots: listGenerationTraces(root),
    craftTips: craftTipsState(ctx),
    pendingChapterInspiration: pendingInspirationHint(root),
    ...checks,
    review,
    deviation: deviationState(project, written, dismissed),
    outlineSync: outlineSyncState(project, written, dismissed),
    canonInjection: canonInjectionCoverage({
      enabled: settings.canonTriggerInjection,
      file: injections,
      chapters: outlineChapters(project.outline),
      appearances: checks.appearances.characters,
      entities: project.entities,
      alwaysInclude: splitNameList(settings.canonTriggerAlwaysInclude),
    }),
    ledgerSync,
    continuityCard: buildStateCard({
      project,
      config: settings,
      premise: project.rawDocs.premise,
      writtenIndexes: written,
      counts: {
        consistency: checks.consistency.total,
        timeline: timeline.total,
        knowledge: checks.knowledge.total,
        degenerationBlocking: checks.degeneration.totals.blocking,
        ledgerDrift: ledgerSync.drift.total,
      },
    }),
    checkPolicy: {
      rule: CHECK_POLICY_RULE,
      blocking: [...blockingCheckLabels(), ...firstChapterBlock(project, settings)],
    },
    expectationsCard,
    frontier: frontierState(project, current, settings.outlineFrontierWindow),
    contractReview,
    outlineReview,
    synopsisReview,
    webSearchReady: webSearchKind(settings) !== undefined,
    fandomResearch: researchState(brief),
    volumes: volumeStates(project, chapters),
    stats: {
      totalChapters,
      completed: written.size,
      totalWords,
      canonSyncedThrough: meta.canonSyncedThrough,
      canonPassedOver: passedOverChapters(meta, writtenFiles).length,
      entitiesUnread: chaptersWithoutEntities(project, writtenFiles),
      canonPatchPending,
      targetWords: settings.targetWordsPerChapter,
      usage: { ...summarizeUsage(usage ?? emptyUsageLedger()), budget: settings.usageMonthlyBudget },
    },
    writing: writingState(stats, totalWords, settings),
    relations: buildRelationsGraph(project.characters, project.entities),
    progress: progressState(batch, totalChapters, written.size),
  };
}

/** Only while it is in the way: most books never meet it. */
function firstChapterBlock({ review, meta }: Project, { firstChapterGate: mode }: Settings): string[] {
  // The gate is always asked about an unwritten second chapter, wherever the book stands. So the
  // answer tells whether the first chapter's review holds back what follows, and doesn't depend on
  // which chapter comes next.
  const next = { targetIndex: 2, targetWritten: false };
  const { blocked } = evaluateFirstChapterGate({ review, ignoredIssues: meta.ignoredIssues, mode, ...next });
  // One label or an empty list, so that the caller can spread it after the other blocking labels
  // without a test of its own.
  return blocked ? ["第 1 章设定硬伤（拦第 2 章起的新章）"] : [];
}

function canonState(
  { characters, world, fandom }: Project,
  settings: Settings,
  dismissed: ReadonlySet<string>,
): StudioState["canon"] {
  // The saving is worked out only while the injection by triggers is off, as it tells what turning
  // it on would spare.
  const triggerEnabled = settings.canonTriggerInjection;
  const savings = triggerEnabled
    ? undefined
    : reportableTriggerSaving({
        characters,
        world,
        fandom,
        alwaysInclude: splitNameList(settings.canonTriggerAlwaysInclude),
        worldAlwaysInclude: splitNameList(settings.canonTriggerWorldAlwaysInclude),
      });
  // The token figures are estimated from the full texts, whether the triggers are on or not.
  // `savings` is left out altogether when there is none to report: spreading undefined adds no
  // key.
  return {
    charactersTokens: estimateTokens(characters),
    worldTokens: estimateTokens(world),
    triggerEnabled,
    hintDismissed: dismissed.has(CANON_TRIGGER_HINT_ID),
    ...(savings && { savings }),
  };
}

/** At a glance, long documents count by their text alone: to read them would take as long as everything else. */
function readyDocuments(
  project: Project,
  atGlance: boolean,
): Record<Exclude<ReadyKey, "contractReview" | "outlineReview" | "synopsisReview">, boolean> {
  // The answer for the timeline and the review can change between the first state and the next. A
  // timeline with some text in it, but no entry that can be parsed, is ready at a glance and no
  // longer ready once `project.timeline` turns out empty.
  const { rawDocs } = project;
  // Three measures are in use: `isDocFilled` for the documents of prose, at least one parsed entry
  // for the lists, and text that isn't blank for the two word lists.
  return {
    premise: isDocFilled(project, "premise"),
    world: isDocFilled(project, "world"),
    characters: isDocFilled(project, "characters"),
    synopsis: isDocFilled(project, "synopsis"),
    outline: isDocFilled(project, "outline"),
    style: isDocFilled(project, "style"),
    foreshadowing: project.foreshadow.length > 0,
    entities: project.entities.length > 0,
    timeline: atGlance ? rawDocs.timeline.trim() !== "" : project.timeline.length > 0,
    state: project.state.length > 0,
    review: atGlance ? rawDocs.review.trim() !== "" : project.review.length > 0,
    profanity: rawDocs.profanity.trim() !== "",
    cliche: rawDocs.cliche.trim() !== "",
  };
}

function researchState({ exists, usable }: ResearchBriefStatus): StudioState["fandomResearch"] {
  // Without a usable brief the three texts fall back to blank. `exists` is passed on apart from
  // `usable`, so a brief that is there but can't be used can be told from none at all.
  const { origin = "", source = "", savedAt = "" } = usable ?? {};
  return { exists, usable: usable !== undefined, origin, source, savedAt };
}

/**
 * What the bookshelf shows of the book. A folder that can't be read just now lists as empty, so what is written comes from
 * a listing that fails instead. Tells nobody: the state that found it out is on its way.
 */
async function saveShelfSummary(project: Project, { written, totalWords }: BookChapters): Promise<void> {
  const { shelf } = project.meta;
  // Most builds change neither figure and end here, without a second listing or a write. A book
  // that has no summary yet goes on.
  if (shelf?.words === totalWords && shelf.written === written.size) return;
  try {
    // Say the shelf has 40 written chapters and the folder can't be read: the first listing gave
    // 0, which differs, so we get here. The strict listing then throws, and the shelf keeps its
    // 40.
    const files = currentChapters(project, await listChapters(project, { strict: true }));
    // Matched anew, since the figures that were passed in may come from the listing that hid a
    // failure. They only served to notice a difference.
    const now = matchChapterFiles(project, files);
    const summary = { words: now.totalWords, written: now.written.size, updatedAt: new Date().toISOString() };
    // `project.meta` is spread here, after the waiting, so that what was changed in it meanwhile
    // is not written back to its old value.
    await saveProjectMeta(project, { ...project.meta, shelf: summary });
  } catch {
    // The next state tries again.
  }
}
