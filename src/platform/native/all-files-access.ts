/** The system's permission to reach every file of the documents folder, and the way to the setting that gives it. */
import type { InteractionService } from "../interaction.ts";
import type { Notices } from "../platform-adapter.ts";
import { connectedDevice } from "./connected-device.ts";

/** A device that can't tell counts as not granted. */
export async function isAllFilesGranted(): Promise<boolean> {
  try {
    return (await connectedDevice().storageAccess.isGranted()).granted;
  } catch {
    return false;
  }
}

/** Opens the system's setting; the author is still there when this resolves. */
function requestAllFilesAccess(): Promise<void> {
  return connectedDevice().storageAccess.request();
}

/** Resolves the next time the app comes to the foreground, however long that takes. */
function waitForAppResume(): Promise<void> {
  return new Promise((resolve, reject) => {
    const listener = connectedDevice().app.onStateChange(({ active }) => {
      if (!active) return;
      resolve();
      listener.then((opened) => opened.remove()).catch(() => {});
    });
    listener.catch(reject);
  });
}

/** What it takes to ask the author for the permission. */
export interface GrantDialog {
  confirm<Label extends string>(message: string, choices: readonly Label[]): Promise<Label | undefined>;
  openSettings(): Promise<void>;
  waitForResume(): Promise<void>;
  warn(text: string): void;
}

export function grantDialog(interaction: InteractionService, toasts: Pick<Notices, "warn">): GrantDialog {
  return {
    confirm: (message, choices) => interaction.confirm(message, choices, { modal: true, level: "warn" }),
    openSettings: requestAllFilesAccess,
    waitForResume: waitForAppResume,
    warn: (text) => toasts.warn(text),
  };
}

/** Returns when the author is back. Listening begins first: he may be back before the call that sent him is. */
export async function visitSettings({ waitForResume, openSettings }: GrantDialog): Promise<void> {
  await Promise.all([waitForResume(), openSettings()]);
}

export const STILL_NOT_GRANTED = "仍未获得存储权限——请确认已打开「允许访问所有文件」开关。";
