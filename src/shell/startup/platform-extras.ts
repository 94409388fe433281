/** What start-up adds for the platform it runs on: the way back, the phone's status bar, the browser's offline copy. */
import { closeTopOverlay } from "../back/close-overlay.ts";
import type { ToastStack } from "../feedback/toast-stack.ts";
import type { AppShell } from "../router/app-shell.ts";

const BAR_COLOUR = "#1a1915";

/** As long as the warning can be read. */
const LEAVE_AGAIN_MS = 5000;

/** Never fails: the app works without either. */
export async function installNativeExtras(shell: AppShell, toasts: Pick<ToastStack, "warn">): Promise<void> {
  const connect = async () => (await import("../../platform/native/connected-device.ts")).connectedDevice();
  const listenForBack = async () => {
    const { app } = await connect();
    let warnedAt = Number.NEGATIVE_INFINITY;
    /** With the app ends what it is at, as an import, or a chapter that is being paid for. */
    const leave = () => {
      const isAtWork = document.body.classList.contains("has-progress");
      if (!isAtWork || Date.now() - warnedAt < LEAVE_AGAIN_MS) return void app.exit();
      warnedAt = Date.now();
      toasts.warn("还有任务正在进行，现在退出会中断它。确定要退出，请再按一次返回键。");
    };
    await app.onBackButton(() => {
      if (closeTopOverlay()) return;
      if (location.hash === "" || location.hash === "#/") leave();
      else if (history.length > 1) history.back();
      else shell.navigate("home");
    });
  };
  const dressStatusBar = async () => {
    const { statusBar } = await connect();
    await statusBar.setStyle({ style: "dark" });
    await statusBar.setBackgroundColor({ color: BAR_COLOUR });
  };
  await Promise.allSettled([listenForBack(), dressStatusBar()]);
}

/** After a release the page itself comes from the network, and its worker changes seconds later. */
async function isNewest(): Promise<boolean> {
  const program = document.querySelector('script[type="module"][src]')?.getAttribute("src");
  try {
    const page = await fetch("/");
    return page.ok && program != null && (await page.text()).includes(`src="${program}"`);
  } catch {
    return false;
  }
}

/**
 * A new copy is announced once the program has `started`: on the boot screen nobody would read it. The first copy of all
 * replaces none.
 */
export function keepOfflineCopy(toasts: Pick<ToastStack, "info">, started: Promise<void>): void {
  if (!("serviceWorker" in navigator)) return;
  const { serviceWorker } = navigator;
  let isServed = serviceWorker.controller !== null;
  let isTold = false;
  const tellIfOlder = async () => {
    await started;
    if ((await isNewest()) || isTold) return;
    isTold = true;
    serviceWorker.removeEventListener("controllerchange", onChange);
    toasts.info("墨灯已更新：刷新页面后生效。当前页面可继续写作，不丢内容。");
  };
  const onChange = () => {
    const isFirst = !isServed;
    isServed = serviceWorker.controller !== null;
    if (!isFirst && isServed) tellIfOlder().catch(() => {});
  };
  serviceWorker.addEventListener("controllerchange", onChange);
  // Refused in private windows, for example; the app then needs the network to start.
  serviceWorker.register("/offline-worker.js").catch(() => {});
}
