/**
 * Builds every long-lived object once, in order, and shows the first view. Nothing built here is ever disposed of: all
 * of it lives as long as the page.
 */
import { registerCandidatePanelFactory } from "../../../core/ai/host-registry.ts";
import { appVersion } from "../../../core/ai/settings/app-version.ts";
import type { SettingKey } from "../../../core/ai/settings/settings-model.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import type { PanelBus } from "../../panels/panel-bus.ts";
import { createPanels } from "../../panels/panels.ts";
import { settlePendingArchiveForDiff, writePendingArchiveForDiff } from "../../platform/book/ai-output-files.ts";
import type { InteractionService } from "../../platform/interaction.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import { type PageStorage, type PlatformAdapter, ProjectContext } from "../../platform/platform-adapter.ts";
import { ASSET_ROOT } from "../../platform/project-layout.ts";
import { openPageStorage } from "../../platform/web/kept-page-storage.ts";
import { createWebAdapter } from "../../platform/web/web-adapter.ts";
import { installBackGuard } from "../back/back-guard.ts";
import { seedAssets, seedGlobalMaterials } from "../bookshelf/asset-seeding.ts";
import { installDoubleTapGuard } from "../dialogs/double-tap.ts";
import { createInteractionService } from "../dialogs/interaction-service.ts";
import { element } from "../elements.ts";
import { ToastStack } from "../feedback/toast-stack.ts";
import { onFirstUse } from "../first-use.ts";
import { AppShell } from "../router/app-shell.ts";
import { createAppLayout } from "../router/layout.ts";
import { publishStacking } from "../stacking.ts";
import { wireStudio } from "../studio/studio-wiring.ts";
import { fadeBootScreen } from "./boot-screen.ts";
import { installNativeExtras, keepOfflineCopy } from "./platform-extras.ts";

export async function startApp(): Promise<void> {
  const root = document.getElementById("app");
  if (!root) return;
  // The database opens while the page is laid out.
  const opening = openPageStorage(localStorage);
  publishStacking(document.documentElement);
  installDoubleTapGuard();
  const layout = createAppLayout(root);
  /** Beside the root, so that sheets and toasts rise above whatever is in it. */
  const mount = element("div", "app-interaction");
  document.body.append(mount);
  const toasts = new ToastStack(mount);
  const storage = await opening;

  /** What comes further down. The hooks look here when they are called: before there is a context, no book is open. */
  const running: { ctx?: ProjectContext; shell?: AppShell } = {};
  const { views, bus } = createPanels({
    overlayMount: layout.overlayHost,
    notify: toasts,
    storage,
    projectRoot: () => running.shell?.book.studioRoot ?? running.ctx?.projectRoot,
  });
  const interaction = createInteractionService({
    mount,
    bridge: bus,
    onOverflow: () => toasts.warn("操作太频繁，请稍候。"),
    onInteract: () => fadeBootScreen(),
    onDiffOpen: async (request) => {
      if (running.ctx) await writePendingArchiveForDiff(running.ctx, request);
    },
    onDiffSettled: async (request, choice) => {
      if (running.ctx) await settlePendingArchiveForDiff(running.ctx, request, choice);
    },
  });

  const isPhone = isNativeBuild();
  const adapter = isPhone
    ? await openPhone(interaction, toasts, storage)
    : createWebAdapter({ onNotice: toasts.listener, interaction, storage });
  const ctx = new ProjectContext(adapter);
  ctx.assetRoot = ASSET_ROOT;
  running.ctx = ctx;
  // The phone may ask for its permission once more here, and no book can be read without it.
  if (isPhone) await seedBuiltInPacks(adapter, toasts);
  // A refusal changes nothing: the books are kept either way, only less surely.
  else void navigator.storage?.persist?.().catch(() => false);

  const { loadCandidates, loadRankscan } = panelOpeners(bus, adapter, toasts);
  openSettingsPanel(bus, ctx, toasts, () => running.shell?.takeShownSetting());
  const shell: AppShell = new AppShell({
    ctx,
    interaction,
    toasts,
    layout,
    views,
    storage,
    postStudioMessage: (message) => bus.post("studio", message),
    async startTopicSelection() {
      const [desk, openPanel] = await Promise.all([import("../../../core/market/desk/open-desk.ts"), loadRankscan()]);
      await desk.commandRankScanBook(ctx, openPanel, {
        mode: "topic",
        onOpenSettings: (setting) => shell.openSettings("home", setting),
        onBookStarted: (book) => shell.openProject(book, { autoEditDoc: "premise" }),
      });
    },
  });
  running.shell = shell;
  views.onOpenMain = (id) => {
    if (id === "rankscan") shell.onRankscanOpened();
  };
  views.onPanelClosed = (id) => {
    if (id === "rankscan") shell.onRankscanClosed();
  };
  wireStudio({ ctx, bus, views, shell, loadCandidates, loadRankscan });

  // Going back works from the first question on.
  if (isPhone) await installNativeExtras(shell, toasts);
  else installBackGuard();
  const drawn = shell.start();
  const started = drawn.then(() => fadeBootScreen());
  if (!isPhone) keepOfflineCopy(toasts, started);

  // The first screen needs none of what follows, and would have to share the processor with it.
  await drawn;
  if (!isPhone) await seedBuiltInPacks(adapter, toasts);
  await started;
  shell.prefetchPages();
  if (!isPhone) {
    import("../../platform/book/other-windows.ts").then(
      ({ followOtherWindows }) => followOtherWindows(ctx),
      () => {},
    );
  }
  // No screen shows such a folder, so nobody waits for this.
  import("../../platform/book/new-book-folder.ts").then(
    ({ clearUnfinishedBooks }) => clearUnfinishedBooks(adapter),
    () => {},
  );
  loadCandidates().then(registerCandidatePanelFactory, (error) => console.error("[bootstrap] 候选面板没有加载", error));
}

/** Nothing may read the store before the phone lets the program use its folder. */
async function openPhone(
  interaction: InteractionService,
  toasts: ToastStack,
  storage: PageStorage,
): Promise<PlatformAdapter> {
  const [{ createNativeAdapter }, access, recovery] = await Promise.all([
    import("../../platform/native/native-adapter.ts"),
    import("../../platform/native/storage-access.ts"),
    import("../../platform/native/grant-recovery.ts"),
  ]);
  const adapter = createNativeAdapter({ onNotice: toasts.listener, interaction, storage });
  await access.ensureNativeStorageAccess(interaction, toasts, adapter.fs, adapter.kv);
  const deps = recovery.makeGrantRecoveryDeps(adapter.kv, interaction, toasts);
  adapter.fs = recovery.wrapFsWithGrantRecovery(adapter.fs, deps);
  await recovery.startNativeGrantWatch(adapter.kv, interaction, toasts);
  return adapter;
}

/** What stands behind these panels is fetched when one is first wanted. */
function panelOpeners(bus: PanelBus, adapter: PlatformAdapter, toasts: ToastStack) {
  return {
    loadCandidates: onFirstUse(async () => {
      const { createCandidatesPanelFactory } = await import("../candidates/candidates-panel.ts");
      return createCandidatesPanelFactory(bus);
    }),
    loadRankscan: onFirstUse(async () => {
      const [{ createRankscanPanelFactory }, { createParadigmPanelFactory }] = await Promise.all([
        import("../rankscan/rankscan-panel.ts"),
        import("../paradigm/paradigm-panel.ts"),
      ]);
      return createRankscanPanelFactory({ bus, openParadigm: createParadigmPanelFactory(bus, adapter, toasts) });
    }),
  };
}

/** The same for the settings, whose page would stay empty without it: then the author should know why. */
function openSettingsPanel(
  bus: PanelBus,
  ctx: ProjectContext,
  toasts: ToastStack,
  takeShown: () => SettingKey | undefined,
): void {
  const loadController = onFirstUse(async () => {
    const { SettingsController } = await import("../../../core/ai/settings/settings-controller.ts");
    return new SettingsController(ctx, (answer) => channel.post(answer), takeShown);
  });
  const channel = bus.openPanel("settings", (message) =>
    loadController().then(
      (controller) => controller.handleMessage(message),
      (error) => {
        console.error("[shell] settings not loaded", error);
        toasts.error("设置加载失败，请检查网络后重试。");
      },
    ),
  );
}

/** The books don't need what is seeded here: a failure is said, and the next start tries again. */
async function seedBuiltInPacks({ fs, kv, interaction }: PlatformAdapter, toasts: ToastStack): Promise<void> {
  const seed = async () => {
    await Promise.all([
      seedAssets(fs, kv, loadTemplatePack, appVersion()),
      seedGlobalMaterials(fs, kv, loadMaterialsPack, appVersion()),
    ]);
  };
  try {
    if (isNativeBuild()) {
      const { markTreeOwnership, runNativeSeedWithGrant } = await import("../../platform/native/storage-access.ts");
      await runNativeSeedWithGrant(seed, interaction, toasts);
      await markTreeOwnership(fs, kv);
    } else await seed();
  } catch (error) {
    console.error("[bootstrap] 内置资源播种失败", error);
    toasts.warn(`内置资源播种失败，本次仍可继续使用（模板/全局素材可能不全）：${failureText(error, "未知错误")}`);
  }
}

const loadTemplatePack = async () => (await import("../../../core/craft/packs/genre-templates.ts")).GENRE_TEMPLATES;
const loadMaterialsPack = async () => (await import("../../../core/craft/packs/word-lists.ts")).WORD_LISTS;
