import { beforeEach, expect, test } from "vitest";
import type { CandidatesMessage } from "../../../core/ai/candidates/candidates-protocol.ts";
import type { CandidatePanelFactory } from "../../../core/ai/host-registry.ts";
import { PanelBus, type PanelChannel } from "../../panels/panel-bus.ts";
import { createCandidatesPanelFactory } from "./candidates-panel.ts";

let posted: CandidatesMessage[];
let notices: string[];
let page: PanelChannel["api"];
let visible: boolean;
let open: CandidatePanelFactory;
/** Lets the streamed text through. */
let tick: () => void;

beforeEach(() => {
  posted = [];
  notices = [];
  visible = true;
  const notice = (text: string) => void notices.push(text);
  open = createCandidatesPanelFactory(
    new PanelBus({
      deliver: (_, message) => void posted.push(message as CandidatesMessage),
      onOpenView: (_, channel) => {
        page = channel.api;
      },
      isVisible: () => visible,
      notify: { info: notice, warn: notice, error: notice },
      deltaSchedule: (callback) => {
        tick = callback;
        return () => {};
      },
    }),
  );
});

const request = { label: "改写", original: "旧的一句。", count: 2 };
const types = () => posted.splice(0).map(({ type }) => type);

test("streamed text arrives before the status that ends it", () => {
  const panel = open(request);
  panel.startCandidate(0);
  panel.appendDelta(0, "新的");
  panel.appendDelta(0, "一句");
  panel.appendDelta(1, "没有开始");
  panel.finishCandidate(0, "新的一句。", true);
  tick();
  expect(posted).toEqual([
    { type: "status", index: 0, status: "streaming", truncated: false, snapshot: "" },
    { type: "delta", index: 0, text: "新的一句" },
    { type: "status", index: 0, status: "done", truncated: true },
    expect.objectContaining({ type: "diff", index: 0, stats: expect.objectContaining({ changedLines: 1 }) }),
  ]);
});

test("a page that starts late gets everything so far, once", () => {
  visible = false;
  const panel = open({ ...request, guard: {} });
  panel.startCandidate(0);
  panel.finishCandidate(0, request.original, false);
  panel.startCandidate(1);
  panel.appendDelta(1, "半句");
  void panel.waitForChoice(() => {});
  posted.length = 0;
  visible = true;
  page.postMessage({ type: "ready" });
  tick();
  expect(posted).toEqual([
    { type: "delta", index: 1, text: "半句" },
    { type: "init", ...request },
    { type: "status", index: 0, status: "done", truncated: false, notes: ["未改动"] },
    expect.objectContaining({ type: "diff", index: 0 }),
    { type: "status", index: 1, status: "streaming", truncated: false, snapshot: "半句" },
  ]);
});

test("what had arrived of a candidate that broke off can still be read", () => {
  const panel = open(request);
  panel.startCandidate(0);
  panel.appendDelta(0, "半句");
  panel.failCandidate(0, "断网");
  expect(posted.at(-1)).toMatchObject({ type: "status", status: "error", message: "断网", snapshot: "半句" });
  // A further try that brings nothing takes nothing away.
  panel.startCandidate(0);
  panel.failCandidate(0, "余额不足");
  expect(posted.at(-1)).toMatchObject({ status: "error", message: "余额不足", snapshot: "半句" });
});

test("a finished candidate that can't be written again is back as it was, and can be adopted", async () => {
  const panel = open({ ...request, guard: {} });
  const choice = panel.waitForChoice(() => {});
  panel.finishCandidate(1, request.original, true);
  const [status, diff] = posted.slice(-2);
  // A run that is given up for another one leaves it behind, too.
  for (const _ of ["given up", "failed"]) {
    panel.startCandidate(1);
    panel.appendDelta(1, "新的半句");
    page.postMessage({ type: "adopt", index: 1 });
  }
  panel.failCandidate(1, "账户余额不足（402），请充值后重试");
  const message = "候选 2 没能重写：账户余额不足（402），请充值后重试。上一版还在。";
  expect(posted.slice(-2)).toEqual([{ ...status, message }, diff]);
  page.postMessage({ type: "adopt", index: 1 });
  expect(await choice).toEqual({ action: "adopt", index: 1, text: request.original, truncated: true });
});

test("only a finished candidate can be adopted, only one that ended is written again", async () => {
  const panel = open(request);
  const reruns: unknown[] = [];
  const choice = panel.waitForChoice((which) => reruns.push(which));
  panel.startCandidate(0);
  panel.startCandidate(1);
  panel.failCandidate(1, "断网");
  for (const type of ["adopt", "reroll", "native"]) {
    for (const index of [0, 1, 2, "0", undefined]) page.postMessage({ type, index });
  }
  page.postMessage({ type: "rerollAll" });
  expect(reruns).toEqual([1, "all"]);
  panel.finishCandidate(0, "新的一句。", false);
  page.postMessage({ type: "adopt", index: 0 });
  expect(await choice).toEqual({ action: "adopt", index: 0, text: "新的一句。", truncated: false });
  types();
  panel.finishCandidate(1, "太晚了", false);
  expect(types()).toEqual([]);
});

test("a second panel takes the place of a waiting one, which can't close it any more", async () => {
  const first = open(request);
  const given = first.waitForChoice(() => {});
  const second = open(request);
  expect(await given).toEqual({ action: "cancel" });
  expect(notices).toEqual(["上一个候选面板已按「取消」处理。"]);
  const wanted = second.waitForChoice(() => {});
  first.dispose();
  second.finishCandidate(0, "新", false);
  page.postMessage({ type: "adopt", index: 0 });
  expect(await wanted).toMatchObject({ action: "adopt", text: "新" });
  expect(await second.waitForChoice(() => {})).toEqual({ action: "cancel" });
  open(request);
  expect(notices).toHaveLength(1);
});
