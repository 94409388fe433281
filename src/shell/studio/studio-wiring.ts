/**
 * Ties the studio's page, the author's commands and the batch to the shell. Of all that stands behind them nothing is
 * fetched before it is asked for: the first screen is the bookshelf.
 */
import {
  type CandidatePanelFactory,
  registerChapterDraftSender,
  registerDocDraftSender,
  registerDocOpener,
  registerHostCommands,
  registerPrerequisiteGenerators,
} from "../../../core/ai/host-registry.ts";
import type { RankscanPanelOpener } from "../../../core/market/desk/rankscan-protocol.ts";
import { setBatchRunningProbe } from "../../../core/project/restructure/batch-probe.ts";
import type { CommandArgs, CommandKey } from "../../../core/studio/commands/command-table.ts";
import type { StudioController } from "../../../core/studio/studio-controller.ts";
import type { StudioMessage } from "../../../core/studio/studio-protocol.ts";
import type { PanelBus } from "../../panels/panel-bus.ts";
import type { PanelViewManager } from "../../panels/panel-view-manager.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { returnToHash } from "../back/back-guard.ts";
import { VIEW_CHANGE_EVENT } from "../dialogs/sheet-frame.ts";
import { onFirstUse } from "../first-use.ts";
import type { AppShell } from "../router/app-shell.ts";

interface StudioWiring {
  ctx: ProjectContext;
  bus: PanelBus;
  views: PanelViewManager;
  shell: AppShell;
  loadCandidates(): Promise<CandidatePanelFactory>;
  loadRankscan(): Promise<RankscanPanelOpener>;
}

export function wireStudio({ ctx, bus, views, shell, loadCandidates, loadRankscan }: StudioWiring): void {
  let isBatchRunning = () => false;
  setBatchRunningProbe(() => isBatchRunning());

  const studio = onFirstUse(async () => {
    const [{ StudioController }, { createCommandService }, { BatchController }, ideas, openCandidates] =
      await Promise.all([
        import("../../../core/studio/studio-controller.ts"),
        import("../../../core/studio/commands/command-service.ts"),
        import("../../../core/ai/batch/batch-controller.ts"),
        import("../brainstorm/brainstorm-panel.ts"),
        loadCandidates(),
      ]);
    const batch = new BatchController(ctx, async (...run) => {
      const { runBatch } = await import("../../../core/chapters/batch/run-batch.ts");
      return runBatch(...run);
    });
    isBatchRunning = () => batch.isRunning();
    const openBrainstorm = ideas.createBrainstormPanelFactory(bus);
    const host = { ctx, batch, isBatchRunning, openCandidates, openBrainstorm, loadRankscan };
    const commands = createCommandService(host);
    const controller = new StudioController({
      ...host,
      commands,
      pageRoot: () => shell.book.studioRoot,
      isVisible: () => views.isShown("studio", shell.book.studioRoot),
      post: (message: StudioMessage) => channel.post(message),
      shell: {
        openSettings: () => shell.openSettings("studio"),
        openExport: () => shell.openExportCurrent(),
        openProofread: () => shell.openProofreadCurrent(),
        openSearch: (query) => shell.openSearchCurrent(query),
        openAssistant: (seed) => shell.openAssistantCurrent(seed),
        openHistory: (chapter) => shell.openHistoryCurrent(chapter),
        navigateHome: () => returnToHash("#/"),
        openDoc: (kind) => shell.focusDoc(kind),
      },
    });
    return { controller, commands };
  });

  /** For what nobody waits for here: without the host's side the page would stay empty, and the author should know why. */
  const withController = (task: (controller: StudioController) => unknown) => {
    studio().then(
      ({ controller }) => task(controller),
      (error) => {
        console.error("[shell] studio not loaded", error);
        ctx.adapter.notify.error("工作台加载失败，请检查网络后重试。");
      },
    );
  };
  const channel = bus.openPanel("studio", (message) => {
    // A page that makes way says its last word on the way out: it is about the book of that moment.
    const root = shell.book.studioRoot;
    withController((controller) => controller.handleMessage(message, root));
  });
  views.onShowMain = (id) => {
    if (id === "studio") withController((controller) => controller.refreshIfVisible());
  };
  // Page and host side are fetched at the same time, and so is the book.
  window.addEventListener(VIEW_CHANGE_EVENT, () => {
    if (location.hash === "#/studio")
      studio().then(
        ({ controller }) => controller.prepareBook(),
        () => {},
      );
  });

  registerDocOpener((kind) => shell.focusDoc(kind));
  registerDocDraftSender((kind, text) => {
    const root = ctx.projectRoot;
    withController((controller) => controller.sendDocDraft(kind, text, root));
  });
  registerChapterDraftSender(async (draft) => (await studio()).controller.sendChapterDraft(draft));
  const command = (key: CommandKey) => async (args?: CommandArgs) => (await studio()).commands(key, args);
  registerHostCommands({
    contractReview: command("contractReview"),
    syncCanon: command("syncCanon"),
    applyCanonPatch: command("applyCanonPatch"),
    outlineReview: command("outlineReview"),
    synopsisReview: command("synopsisReview"),
    auditFandomEvents: command("auditFandomEvents"),
  });
  registerPrerequisiteGenerators({
    world: async (context) => (await import("../../../core/planning/bible/generate-world.ts")).generateWorld(context),
    characters: async (context) =>
      (await import("../../../core/planning/bible/generate-characters.ts")).generateCharacters(context),
    synopsis: async (context) =>
      (await import("../../../core/planning/bible/generate-storyline.ts")).generateSynopsis(context),
    outline: async (context, open) =>
      (await import("../../../core/planning/outline/generate-outline.ts")).generateOutline(context, open),
  });
}
