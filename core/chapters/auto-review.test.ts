/*
 * Runs the automatic review after chapter 2 under three settings and checks how many requests went
 * out and where the stored cursor ends. The review by count moves the cursor to 2; the review
 * after each chapter leaves it at 0.
 */
import { expect, test } from "vitest";
import { openWritingDesk } from "../../testing/writing-desk.ts";
import { autoReviewAfterChapter } from "./auto-review.ts";

const NO_ISSUE = "未发现明显问题。";

test.each([
  ["after every chapter", { reviewAutoAfterChapter: true }, 1, 0],
  ["when enough chapters are new", { reviewAutoEveryChapters: 2 }, 1, 2],
  ["not yet", { reviewAutoEveryChapters: 5 }, 0, 0],
])("a new chapter is reviewed: %s", async (_, settings, reviews, cursor) => {
  const desk = await openWritingDesk({ settings, answers: Array(reviews).fill("accept"), replies: () => NO_ISSUE });
  await autoReviewAfterChapter(desk.context, desk.batch, 2);
  expect(desk.requests).toHaveLength(reviews);
  expect(desk.project.meta.autoReviewDoneThrough).toBe(cursor);
});
