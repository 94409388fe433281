/** The window's router over a device in memory, with pages and panels that only say what was done with them. */
import type { PanelViewManager } from "../../src/panels/panel-view-manager.ts";
import { installBackGuard } from "../../src/shell/back/back-guard.ts";
import { showActionSheet } from "../../src/shell/dialogs/sheets.ts";
import { ToastStack } from "../../src/shell/feedback/toast-stack.ts";
import { AppShell } from "../../src/shell/router/app-shell.ts";
import { createAppLayout } from "../../src/shell/router/layout.ts";
import { createTestContext, memoryPageStorage } from "../../testing/test-context.ts";

async function start() {
  const files = { "甲/novel.json": '{"title":"甲"}', "乙/novel.json": '{"title":"乙"}' };
  const { context: ctx, store } = await createTestContext({ files });

  document.body.replaceChildren(document.createElement("div"));
  const layout = createAppLayout(document.body.firstElementChild as HTMLElement);
  const toasts = new ToastStack(document.body);

  /** What happened, in order. */
  const log: string[] = [];
  const open = new Set(["studio"]);
  let shown: string | undefined;
  const views = {
    hasChannel: (id: string) => open.has(id),
    isShown: (id: string) => shown === id,
    async mountMain(id: string, _slot: Element, subject = "") {
      if (!router.online) throw new Error("offline");
      log.push(`mount ${id} ${subject}`.trim());
      shown = id;
    },
    unmountMain() {
      shown = undefined;
    },
    dropMain(id: string) {
      log.push(`drop ${id} of ${shell.book.studioRoot}, open: ${ctx.projectRoot}`);
    },
  } as unknown as PanelViewManager;

  const router = {
    log,
    ctx,
    store,
    /** Whether pages and panels can be fetched. */
    online: true,
    /** Pages arrive when this settles. */
    fetched: Promise.resolve(),
    /** What the author answers when the topic desk asks for web search. */
    allowSearch: false,
    /** Asks something; answers nothing when it is closed. */
    ask: () => showActionSheet(document.body, { message: "继续？", items: ["继续"] }),
    closeTopic() {
      open.delete("rankscan");
      shell.onRankscanClosed();
    },
  };

  const shell: AppShell = new AppShell({
    ctx,
    interaction: ctx.adapter.interaction,
    toasts,
    layout,
    views,
    storage: memoryPageStorage(),
    postStudioMessage: (message) => log.push(`studio ${JSON.stringify(message)}`),
    async startTopicSelection() {
      if (!router.allowSearch) return;
      open.add("rankscan");
      shell.onRankscanOpened();
    },
    pages: {
      async search() {
        await router.fetched;
        if (!router.online) throw new Error("offline");
        return (slot, root, { initialQuery }) => {
          slot.textContent = `在《${root}》里找「${initialQuery ?? ""}」`;
        };
      },
    },
  });

  installBackGuard();
  await shell.start();
  return Object.assign(router, { shell });
}

declare global {
  interface Window {
    router: Awaited<ReturnType<typeof start>>;
  }
}

start().then((router) => {
  window.router = router;
});
