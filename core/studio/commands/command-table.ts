/**
 * What each of the author's commands runs. Modules of features are loaded when their command is first used, so that the
 * workbench opens without them.
 */
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import type { RewriteSelection } from "../../checks/rewrite/rewrite-selection.ts";
import type { RankscanPanelOpener } from "../../market/desk/rankscan-protocol.ts";
import type { BrainstormPanelOpener } from "../../planning/brainstorm/brainstorm-protocol.ts";
import type { CommandFields, CommandId } from "../studio-protocol.ts";
import { unsavedChaptersOf } from "../writing/drafts.ts";

/** Those that only lead elsewhere: `receiveCommand` answers them itself. */
export type ShellCommandId = Extract<CommandId, "novel.initProject" | "novel.navigateHome" | `novel.open${string}`>;

/** No page can send these as a command; `continueChapter` has a message of its own. */
type InnerCommandKey = "continueChapter" | "polishSelection" | "captureIdea" | "captureHotspot";

/** The command's id without "novel.". */
export type CommandKey =
  (Exclude<CommandId, ShellCommandId> extends `novel.${infer Key}` ? Key : never) | InnerCommandKey;

/** What commands need besides the open book. */
export interface CommandHost {
  ctx: ProjectContext;
  batch: BatchController;
  isBatchRunning(): boolean;
  openCandidates: CandidatePanelFactory;
  openBrainstorm: BrainstormPanelOpener;
  loadRankscan(): Promise<RankscanPanelOpener>;
}

/** What came with the command, checked and cut to its limits. A command reads only what concerns it. */
export interface CommandArgs extends Omit<CommandFields, "searchQuery" | "quote" | "chapterTitle"> {
  /** The author has chosen among his ideas already. */
  skipInboxPrompt?: true;
  /** Called when another task's lock turns the command away. */
  refused?: () => void;
  /** Judge the first chapters without asking for the range. */
  contractScope?: "opening";
  selection?: RewriteSelection;
}

interface CommandEntry {
  /** Taken before the module loads. What runs under it must take none: the lock would refuse it. */
  lock?: true;
  run(host: CommandHost, args: CommandArgs): Promise<unknown>;
}

/** A line each, beside its neighbours of the same folder. */
export const COMMAND_TABLE: Readonly<Record<CommandKey, CommandEntry>> = {
  // core/ai, core/craft and what needs no feature
  setApiKey: {
    run: async ({ ctx }) => (await import("../../ai/api-key-dialog.ts")).promptForApiKey(ctx),
  },
  styleSample: {
    run: async ({ ctx }) => (await import("../../craft/style/fill-style-sample.ts")).fillStyleSample(ctx),
  },
  importBook: {
    run: async ({ ctx }) => ctx.adapter.notify.info("请点左上角「‹」返回书架（项目列表），用「导入」把书稿带进来。"),
  },
  enableCanonTrigger: { run: ({ ctx }) => enableCanonTrigger(ctx) },
  captureIdea: { run: async ({ ctx }) => (await import("./capture-notes.ts")).captureIdea(ctx) },
  captureHotspot: { run: async ({ ctx }) => (await import("./capture-notes.ts")).captureHotspot(ctx) },

  // core/chapters
  writeChapter: { run: async (host, args) => (await import("./write-chapter.ts")).writeChapter(host, args) },
  continueChapter: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../chapters/continue-chapter.ts")).continueChapter(ctx, args),
  },
  regenChapterBeats: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../chapters/beats/chapter-beats.ts")).regenChapterBeats(ctx, args),
  },
  batchGenerate: {
    run: async ({ ctx, batch }) => (await import("../../chapters/batch/batch-commands.ts")).batchGenerate(ctx, batch),
  },
  stopBatch: {
    run: async ({ ctx, batch }) => (await import("../../chapters/batch/batch-commands.ts")).stopBatch(ctx, batch),
  },
  backfillKnowledge: {
    lock: true,
    run: async ({ ctx }) => (await import("../../chapters/ledger/knowledge-backfill.ts")).backfillKnowledgeCommand(ctx),
  },

  // core/planning: the outline
  generateOutline: {
    lock: true,
    run: async ({ ctx, openCandidates }, args) =>
      (await import("../../planning/outline/generate-outline.ts")).generateOutline(ctx, openCandidates, args),
  },
  regenerateOutlineVolume: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/volume-operations.ts")).regenerateOutlineVolume(ctx, args),
  },
  extendOutlineRange: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/volume-operations.ts")).extendOutlineRange(ctx, args),
  },
  reviseOutlineVolume: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/revise-volume.ts")).reviseOutlineVolume(ctx, args),
  },
  reviseVolumeDiversity: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/revise-volume.ts")).reviseVolumeDiversity(ctx, args),
  },
  generateVolumeSummary: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/volume-summary-command.ts")).generateVolumeSummaryCommand(ctx, args),
  },
  rewriteChapterSynopsis: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/rewrite-summary.ts")).rewriteChapterSynopsis(ctx, args),
  },
  outlineSync: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../planning/outline/write-back.ts")).outlineSyncFromReports(ctx, isBatchRunning),
  },
  outlineSyncSnapshotView: {
    run: async ({ ctx }, args) =>
      (await import("../../planning/outline/outline-snapshots.ts")).outlineSyncSnapshotView(ctx, args),
  },
  outlineSyncSnapshotRestore: {
    run: async ({ ctx, isBatchRunning }, args) =>
      (await import("../../planning/outline/outline-snapshots.ts")).outlineSyncSnapshotRestore(
        ctx,
        isBatchRunning,
        args,
      ),
  },
  plotEngineReport: {
    lock: true,
    run: async ({ ctx }) => (await import("../../planning/plot-engine/experiment-log-file.ts")).plotEngineReport(ctx),
  },
  recordReaderFeedback: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/plot-engine/reader-feedback-file.ts")).recordReaderFeedback(ctx, args),
  },

  // core/planning: the settings, ideas and expectations
  generateExpectations: {
    lock: true,
    run: async ({ ctx }) => (await import("../../planning/expectation-generation.ts")).generateExpectations(ctx),
  },
  generatePremise: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/premise/generate-premise.ts")).generatePremise(ctx, args, async (...draft) =>
        (await import("../../fandom/generate-fandom.ts")).runFandomGeneration(...draft),
      ),
  },
  generateWorld: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../planning/bible/generate-world.ts")).generateWorld(ctx, args),
  },
  generateCharacters: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/bible/generate-characters.ts")).generateCharacters(ctx, args),
  },
  generateMissingCharacterCards: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../planning/bible/generate-characters.ts")).generateMissingCharacterCards(ctx, args),
  },
  regenerateCharacterCard: {
    lock: true,
    run: async ({ ctx, openCandidates }, args) =>
      (await import("../../planning/bible/regenerate-card.ts")).regenerateCharacterCard(ctx, openCandidates, args),
  },
  generateSynopsis: {
    lock: true,
    run: async ({ ctx, openCandidates }, args) =>
      (await import("../../planning/bible/generate-storyline.ts")).generateSynopsis(ctx, args, openCandidates),
  },
  extractLedger: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../planning/bible/extract-ledgers.ts")).extractLedger(ctx, args),
  },
  brainstorm: {
    run: async ({ ctx, openBrainstorm }, args) =>
      (await import("../../planning/brainstorm/brainstorm-command.ts")).commandBrainstorm(ctx, openBrainstorm, args),
  },
  generateCoverPrompt: {
    run: async ({ ctx }) => (await import("../../planning/cover-prompts.ts")).commandGenerateCoverPrompt(ctx),
  },
  syncCanon: {
    lock: true,
    run: async ({ ctx }) => (await import("../../planning/canon/sync-canon.ts")).syncCanon(ctx),
  },
  applyCanonPatch: {
    lock: true,
    run: async ({ ctx }) => (await import("../../planning/canon/apply-patches.ts")).applyCanonPatches(ctx),
  },

  // core/checks: local checks
  checkDeviation: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../checks/reports/check-deviation.ts")).checkDeviation(ctx, isBatchRunning),
  },

  // core/checks: reviews and rewrites
  reviewChapter: {
    run: async ({ ctx, isBatchRunning }, args) =>
      (await import("../../checks/chapter-review/review-run.ts")).reviewChapter(
        ctx,
        isBatchRunning,
        args,
        unsavedChaptersOf(ctx),
      ),
  },
  clearReviewChapter: {
    lock: true,
    run: async ({ ctx }, args) =>
      (await import("../../checks/chapter-review/clear-review.ts")).clearReviewChapter(ctx, args),
  },
  contractReview: {
    run: async ({ ctx, isBatchRunning }, args) =>
      (await import("../../checks/reports/contract-review.ts")).contractReview(
        ctx,
        isBatchRunning,
        args,
        unsavedChaptersOf(ctx),
      ),
  },
  fixOpeningByContract: {
    run: async ({ ctx, openCandidates, isBatchRunning }) =>
      (await import("../../checks/reports/opening-fix.ts")).fixOpeningByContract(
        ctx,
        openCandidates,
        isBatchRunning,
        unsavedChaptersOf(ctx),
      ),
  },
  outlineReview: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../checks/reports/outline-review.ts")).outlineReview(ctx, isBatchRunning),
  },
  reviseOutlineByReview: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../checks/reports/outline-review.ts")).reviseOutlineByReview(ctx, isBatchRunning),
  },
  synopsisReview: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../checks/reports/storyline-review.ts")).synopsisReview(ctx, isBatchRunning),
  },
  reviseSynopsisByReview: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../checks/reports/storyline-review.ts")).reviseSynopsisByReview(ctx, isBatchRunning),
  },
  copyReport: {
    run: async ({ ctx }, args) => (await import("../../checks/reports/copy-report.ts")).copyBookReport(ctx, args),
  },
  slimCanon: {
    run: async ({ ctx, openCandidates }) =>
      (await import("../../checks/revision/slim-canon.ts")).slimCanon(ctx, openCandidates),
  },
  fixNameDriftAll: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../checks/names/replace-name.ts")).fixNameDriftAll(ctx, args),
  },
  rewriteSelection: {
    run: async (host, args) => (await import("./rewrite-commands.ts")).rewriteSelection(host, args),
  },
  polishSelection: {
    run: async (host, args) => (await import("./rewrite-commands.ts")).polishSelection(host, args),
  },
  rewriteIssueAt: {
    run: async (host, args) => (await import("./rewrite-commands.ts")).rewriteIssueAt(host, args),
  },

  // core/fandom
  generateFandom: {
    lock: true,
    run: async ({ ctx }, args) => (await import("../../fandom/generate-fandom.ts")).generateFandom(ctx, args),
  },
  auditFandomEvents: {
    lock: true,
    run: async ({ ctx }) => (await import("../../fandom/audit-events.ts")).auditFandomEvents(ctx),
  },

  // core/market
  teardownBook: {
    run: async ({ ctx, isBatchRunning }) =>
      (await import("../../market/teardown/teardown-command.ts")).commandTeardownBook(ctx, isBatchRunning),
  },
  rankScanBook: {
    run: async ({ ctx, batch, loadRankscan }, { materialNames }) => {
      const [desk, openPanel] = await Promise.all([import("../../market/desk/open-desk.ts"), loadRankscan()]);
      await desk.commandRankScanBook(ctx, openPanel, { batch, seedMaterialNames: materialNames });
    },
  },
};

async function enableCanonTrigger({ adapter }: ProjectContext): Promise<void> {
  await adapter.config.update({ canonTriggerInjection: true });
  adapter.notify.info(
    "已开启设定按需注入：人物卡与世界观改为常驻骨架 + 本章触发注入，可到设置页「设定按需注入」组调整常驻名单与 token 上限。",
  );
  notifyProjectChanged();
}
