/** The shelf's word about a book that has gone too long without a backup. */
import { button, element } from "../elements.ts";
import { type BackupReminder, snoozeBackupReminder } from "./backup-record.ts";
import type { HomeDeps } from "./home-deps.ts";

export function renderBackupCard(
  reminder: BackupReminder,
  { ctx, toasts, onExport }: HomeDeps,
  redraw: () => void,
): HTMLElement {
  const { root, title, days, never } = reminder;
  const card = element("section", "backup-card");
  card.setAttribute("role", "status");
  const later = button("稍后", "home-button home-button--quiet", async () => {
    await snoozeBackupReminder(ctx.adapter.kv, root);
    toasts.info("3 天内不再提醒这本书；备份入口在「⋯ → 导出」里随时可用。");
    redraw();
  });
  later.setAttribute("aria-label", "稍后再说，3 天内不再提醒");
  const buttons = element("div", "home-buttons");
  buttons.append(
    button("立即备份", "home-button", () => onExport?.(root)),
    later,
  );
  card.append(
    element("h2", "", never ? `《${title}》还没有导出过备份` : `《${title}》已经 ${days} 天没有导出备份`),
    element("p", "", "稿子只在这台设备上：换机、清缓存都可能丢。导出一次 zip，放网盘就稳了。"),
    buttons,
  );
  return card;
}
