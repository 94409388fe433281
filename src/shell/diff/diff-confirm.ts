/**
 * Nothing that a model wrote reaches a file before the author has seen what it changes and said yes. One panel shows
 * one review at a time; asking again while a review waits rejects the older one.
 */
import { isTaskLockHeld } from "../../../core/ai/task-lock.ts";
import { withoutHeadingIds } from "../../../core/project/outline/chapter-id.ts";
import { diffText } from "../../../core/text/diff/text-diff.ts";
import type { PanelChannel, PanelOpener } from "../../panels/panel-bus.ts";
import type { DiffChoice, DiffConfirmRequest } from "../../platform/interaction.ts";
import { forThisBuild } from "../../platform/native-build.ts";
import type { DiffReview } from "./review-types.ts";
import { computeRiskMarks } from "./risk-marks.ts";

type DiffConfirmer = (request: DiffConfirmRequest) => Promise<DiffChoice>;

/** The one open panel. */
interface OpenDiffPanel {
  channel: PanelChannel;
  lastData: DiffReview;
  /** Settles the review that waits for an answer, if one does. */
  pending?: ((choice: DiffChoice | Promise<never>) => void) | undefined;
}

const NOT_SHOWN = "对比没能打开，这一版仍保留在存档中，下次打开项目可取回或删除。";

/** How often a panel that waits for another version looks whether the task that writes it still runs. */
const LOOK_MS = 500;

const CHOICES: readonly DiffChoice[] = ["accept", "reject", "regenerate"];

export function createDiffConfirmer(bus: Pick<PanelOpener, "openPanel" | "notify">): DiffConfirmer {
  let open: OpenDiffPanel | undefined;

  const settle = (choice: DiffChoice | Promise<never>) => {
    const pending = open?.pending;
    if (open) open.pending = undefined;
    pending?.(choice);
  };
  const close = () => {
    const channel = open?.channel;
    open = undefined;
    channel?.close();
  };
  const closeWithTask = () => {
    if (!isTaskLockHeld()) return;
    const looking = setInterval(() => {
      const isWaiting = open && !open.pending;
      if (isWaiting && isTaskLockHeld()) return;
      clearInterval(looking);
      if (isWaiting) close();
    }, LOOK_MS);
  };
  const postReview = () => open?.channel.post({ type: "review", data: open.lastData });

  const onMessage = (message: unknown) => {
    const { type, choice, isMissing } = (message ?? {}) as { type?: unknown; choice?: unknown; isMissing?: unknown };
    if (type === "ready") {
      if (open?.pending) postReview();
    } else if (type === "choice") {
      const chosen = CHOICES.find((known) => known === choice);
      if (!open?.pending || !chosen || open.lastData.readonly) return;
      if (chosen === "regenerate" && open.lastData.canRegenerate === false) return;
      settle(chosen);
      if (chosen === "regenerate") closeWithTask();
      else close();
    } else if (type === "native") {
      bus.notify?.info(forThisBuild("手机版对比面板已内嵌字词级高亮。"));
    } else if (type === "close") {
      // What he hasn't seen he hasn't turned down.
      const isUnseen = isMissing === true && open?.pending && !open.lastData.readonly;
      settle(isUnseen ? Promise.reject(new Error(NOT_SHOWN)) : "reject");
      close();
    }
  };

  return (request) => {
    if (open?.pending) {
      const wasDecision = !open.lastData.readonly;
      settle("reject");
      if (wasDecision) bus.notify?.warn("上一个待确认的 AI 对比已按「放弃」处理。");
    }
    const lastData = reviewOf(request);
    return new Promise((pending) => {
      if (open) Object.assign(open, { lastData, pending });
      else {
        const channel = bus.openPanel("diff", onMessage);
        open = { channel, lastData, pending };
      }
      postReview();
    });
  };
}

function reviewOf({ label, baseline, modified, readonly, canRegenerate, risk }: DiffConfirmRequest): DiffReview {
  // The ids of chapters are no text of his, and an old outline gets one for each of its chapters.
  const { rows, stats } = diffText(withoutHeadingIds(baseline), withoutHeadingIds(modified));
  const review: DiffReview = { label, rows, stats };
  if (readonly) review.readonly = true;
  if (canRegenerate === false) review.canRegenerate = false;
  if (risk) {
    try {
      const report = computeRiskMarks(rows, baseline, modified, risk);
      if (report.marks.length) review.risk = report;
    } catch (error) {
      // The marks are a help; the decision doesn't wait for them.
      console.error("[diff] risk marks failed", error);
    }
  }
  return review;
}
