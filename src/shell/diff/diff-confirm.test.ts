/*
 * Drives the confirmer through a real `PanelBus` with mocks at its edges: what the page would
 * receive lands in `posted`, and `say` plays the page's replies. The tests ask for one or two
 * reviews, then look at how the promises settle, whether the panel opened or closed, and whether
 * the author was warned. `confirm` has to come before `say`, because the page's side exists only
 * once a view was opened.
 */
import { expect, test, vi } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { PanelBus } from "../../panels/panel-bus.ts";
import { createDiffConfirmer } from "./diff-confirm.ts";

function openConfirmer() {
  const posted: { type?: string; data?: { label: string; risk?: unknown } }[] = [];
  const notify = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const onOpenView = vi.fn();
  const destroyView = vi.fn();
  const bus = new PanelBus({
    deliver: (_, message) => posted.push(message as object),
    onOpenView,
    destroyView,
    notify,
  });
  // Speaks for the view opened last, so it follows along when a closed panel is replaced by a new
  // one. Before the first view the optional chaining makes it do nothing.
  const say = (message: object) => onOpenView.mock.lastCall?.[1].api.postMessage(message);
  return { confirm: createDiffConfirmer(bus), say, posted, notify, onOpenView, destroyView };
}

const REQUEST = { label: "第 1 章", baseline: "他走进了房间。", modified: "他走进了书房。" };

test("a page that starts late gets the review, and its answer closes the panel", async () => {
  const { confirm, say, posted, destroyView } = openConfirmer();
  const choice = confirm(REQUEST);
  say({ type: "ready" });
  // Sent once by `confirm` and once more on "ready", as the first may have come before the page
  // was listening.
  expect(posted.map((message) => message.data?.label)).toEqual(["第 1 章", "第 1 章"]);
  // Not one of the known choices, so the review goes on waiting for the next message.
  say({ type: "choice", choice: "顺便" });
  say({ type: "choice", choice: "accept" });
  expect(await choice).toBe("accept");
  expect(destroyView).toHaveBeenCalledOnce();
});

test("a regenerated text comes into the same panel, without a warning", async () => {
  const { confirm, say, posted, notify, onOpenView, destroyView } = openConfirmer();
  const first = confirm(REQUEST);
  say({ type: "choice", choice: "regenerate" });
  expect(await first).toBe("regenerate");
  const second = confirm({ ...REQUEST, modified: "他走进了茶房。" });
  // One post for each review, but a single opened view: "regenerate" settles the first review and
  // leaves the panel standing. Nothing is pending when the second arrives, hence no warning.
  expect(posted).toHaveLength(2);
  expect(onOpenView).toHaveBeenCalledOnce();
  expect(notify.warn).not.toHaveBeenCalled();
  say({ type: "close" });
  expect(await second).toBe("reject");
  expect(destroyView).toHaveBeenCalledOnce();
});

test("a panel that waits for another version closes with the task that was to write it", () => {
  // Must come before the choice, or the interval that watches the task would run on real time.
  vi.useFakeTimers();
  // The confirmer starts watching only if the lock is held at the moment of "regenerate".
  tryAcquireTaskLock();
  const { confirm, say, destroyView } = openConfirmer();
  void confirm(REQUEST);
  say({ type: "choice", choice: "regenerate" });
  // At one look every 500 ms these are 120 looks, and each finds the lock still held.
  vi.advanceTimersByTime(60_000);
  expect(destroyView).not.toHaveBeenCalled();
  releaseTaskLock();
  // Time for two looks; the first one after the release closes the panel and ends the watching.
  vi.advanceTimersByTime(1000);
  expect(destroyView).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test("a comparison whose page can't be fetched turns nothing down that the author hasn't seen", async () => {
  const { confirm, say } = openConfirmer();
  const unseen = confirm(REQUEST);
  say({ type: "close", isMissing: true });
  await expect(unseen).rejects.toThrow("仍保留在存档中");
  // A read-only comparison has no decision to lose, so the same message settles it with "reject"
  // instead of an error.
  const looked = confirm({ ...REQUEST, readonly: true });
  say({ type: "close", isMissing: true });
  expect(await looked).toBe("reject");
});

test("a newer review rejects the one that waits", async () => {
  const { confirm, say, notify } = openConfirmer();
  const older = confirm(REQUEST);
  const newer = confirm({ ...REQUEST, label: "第 2 章" });
  expect(await older).toBe("reject");
  expect(notify.warn).toHaveBeenCalledWith("上一个待确认的 AI 对比已按「放弃」处理。");
  // The panel now belongs to the newer review, so this answer can't reach the older one.
  say({ type: "choice", choice: "accept" });
  expect(await newer).toBe("accept");
});

test("a comparison that was only looked at makes way without a word", async () => {
  const { confirm, notify } = openConfirmer();
  const view = confirm({ ...REQUEST, readonly: true });
  void confirm({ ...REQUEST, label: "第 2 章" });
  expect(await view).toBe("reject");
  expect(notify.warn).not.toHaveBeenCalled();
});

test("a chapter's id is nothing to look at, behind its heading or below it", () => {
  const { confirm, posted } = openConfirmer();
  // The id behind the heading goes together with the space before it, which leaves the heading
  // unchanged. The id on a line of its own leaves an empty line, the third row below.
  const [old, now] = ["### 第1章 夜\n甲", "### 第1章 夜 <!-- cid:aaaaaaaa -->\n甲\n<!-- cid:aaaaaaaa -->\n乙"];
  void confirm({ ...REQUEST, baseline: old, modified: now });
  expect(posted[0]?.data).toMatchObject({
    rows: [{ kind: "context", text: "### 第1章 夜" }, {}, { text: "" }, { text: "乙" }],
  });
});

test("risk marks travel only when there are any", () => {
  const { confirm, posted } = openConfirmer();
  void confirm({ ...REQUEST, risk: { names: ["林青"] } });
  // The first request has a name to look for but no mark, as 林青 stands in neither text. Here the
  // rewrite brings the name in.
  void confirm({ ...REQUEST, modified: "林青走进了书房。", risk: { names: ["林青"] } });
  expect(posted.map((message) => message.data?.risk !== undefined)).toEqual([false, true]);
});
