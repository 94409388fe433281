/*
 * Drives the panel factory over a real PanelBus and checks what reaches the page. createDesk
 * records delivered messages in posted and keeps the channel of the latest opened view, through
 * which say plays the page. The delta schedule never fires, so streamed text leaves only when
 * another message flushes it.
 */
import { expect, test } from "vitest";
import type {
  RankscanMessage,
  RankscanPanelHandlers,
  RankscanPanelOptions,
} from "../../../core/market/desk/rankscan-protocol.ts";
import { PanelBus, type PanelChannel } from "../../panels/panel-bus.ts";
import { createRankscanPanelFactory } from "./rankscan-panel.ts";

const OPTIONS: RankscanPanelOptions = { label: "选题台", providerName: "DeepSeek", mode: "topic", workspace: "" };

function createDesk(handlers: Partial<RankscanPanelHandlers> = {}) {
  const posted: RankscanMessage[] = [];
  let channel: PanelChannel | undefined;
  const bus = new PanelBus({
    deliver: (_, message) => void posted.push(message as RankscanMessage),
    onOpenView: (_, opened) => {
      channel = opened;
    },
    // The streamed text waits for whatever comes after it.
    deltaSchedule: () => () => {},
  });
  const openPanel = createRankscanPanelFactory({ bus, openParadigm: () => {} });
  const open = () =>
    openPanel(OPTIONS, { onTask: async () => {}, onRequestClose: async () => {}, onClose() {}, ...handlers });
  return { posted, open, say: (message: object) => channel?.api.postMessage(message) };
}

test("streamed text arrives before the message that ends its stream", () => {
  const { posted, open } = createDesk();
  const panel = open();
  panel.setScanStreaming();
  panel.appendScanDelta("《甲");
  panel.appendScanDelta("书》");
  panel.scanFailed("断网了");
  // The slice drops what setScanStreaming posted. Both pieces come as one delta, because
  // scanFailed flushes the buffer before its own status.
  expect(posted.slice(1)).toMatchObject([
    { type: "delta", text: "《甲书》" },
    { type: "status", state: "error" },
  ]);
});

test("a late failure of a closed panel isn't told to the next one", () => {
  let closed = 0;
  const { posted, open } = createDesk({ onClose: () => closed++ });
  const first = open();
  open();
  first.setStitchError("断网了");
  // Opening the second panel disposes the first, so onClose runs once and the late error is
  // dropped.
  expect([closed, posted]).toEqual([1, []]);
});

test("a button is free again once its work has ended, also when nothing came of it", async () => {
  let finish = () => {};
  const { posted, open, say } = createDesk({ onTask: () => new Promise((resolve) => (finish = resolve)) });
  open();
  say({ type: "scan" });
  await Promise.resolve();
  // handle still awaits onTask, and the budget message that frees the buttons comes after it.
  expect(posted).toEqual([]);
  finish();
  await expect.poll(() => posted).toEqual([{ type: "stitch-budget", used: 0, cap: 0 }]);
  // A task begun here would wait on a new promise that nobody resolves.
  say({ type: "teardown", index: 7 });
  await expect.poll(() => posted.length).toBe(2);
});
