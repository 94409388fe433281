/** How screens start commands: one way for all, which knows whether the host can run them at all. */
import type { CommandFields, CommandId } from "../../studio/studio-protocol.ts";
import type { Feature } from "./feature.ts";
import { beginBusy } from "./frame/busy.ts";
import { withdrawToast } from "./frame/toasts.ts";
import { panel, post, redraw, toast } from "./panel.ts";

/** Commands that can't do anything without a model. Each also stands for those whose ids begin with it. */
const AI_COMMANDS = [
  "generate",
  "writeChapter",
  "batchGenerate",
  "syncCanon",
  "regenerateOutlineVolume",
  "reviseOutlineVolume",
  "reviseVolumeDiversity",
  "rewriteChapterSynopsis",
  "regenChapterBeats",
  "extractLedger",
  "reviewChapter",
  "contractReview",
  "outlineReview",
  "synopsisReview",
  "checkDeviation",
  "auditFandomEvents",
  "reviseOutlineByReview",
  "reviseSynopsisByReview",
  "teardownBook",
  "rankScanBook",
  "fixOpeningByContract",
  "backfillKnowledge",
];
const AI_COMMAND_RE = new RegExp(`^novel\\.(?:${AI_COMMANDS.join("|")})`);

const KEY_MISSING = "尚未配置 API Key，请先完成设置。";

/** What the author wanted when he had no key yet. */
let waiting: (() => void) | undefined;

/** Whoever touches the page again has let the key be, and does something else. */
function forgetWaiting(): void {
  waiting = undefined;
}
for (const touch of ["pointerdown", "keydown"]) document.addEventListener(touch, forgetWaiting, { capture: true });

/** False without a key; the author is then led to where he enters one, and with it `goOn` follows by itself. */
export function requireKey(goOn: () => void): boolean {
  if (panel.state?.apiKey.configured !== false) return true;
  toast(KEY_MISSING, { level: "error" });
  waiting = goOn;
  post({ type: "command", command: "novel.setApiKey" });
  return false;
}

export const commandsWithKey: Feature = {
  messages: { suspend: forgetWaiting },
  stateCame({ apiKey }) {
    if (!apiKey?.configured) return;
    withdrawToast(KEY_MISSING);
    const goOn = waiting;
    waiting = undefined;
    goOn?.();
  },
};

/** False when the command was not sent, because it needs a key that is missing. */
export function postCommand(command: CommandId, fields: CommandFields = {}): boolean {
  if (!canStart(command, () => postCommand(command, fields))) return false;
  post({ type: "command", command, ...fields, reqId: beginBusy(`cmd:${command}`) });
  redraw();
  return true;
}

/** For what opens a dialog first: nobody writes an instruction for a command that can't run. */
export function canStart(command: CommandId, goOn: () => void): boolean {
  return !AI_COMMAND_RE.test(command) || requireKey(goOn);
}
