/*
 * Checks when a chapter falls due for an automatic review and which changes of text give it a new
 * fingerprint.
 */
import { expect, test } from "vitest";
import { isAutoReviewDue, reviewFingerprintHash, reviewFingerprintKey } from "./review-cadence.ts";

test.each([
  [4, 9, 5, true],
  [5, 9, 5, false],
  [4, 9, 0, false],
  [undefined, 5, 5, true],
  [-3, 4, 5, false],
])("reviewed through %s, chapter %i, every %i: due %s", (done, chapter, every, due) => {
  expect(isAutoReviewDue(done, chapter, every)).toBe(due);
});

test("a full review looks at how the chapter before ended, a pacing review does not", () => {
  // This is 2001 characters, and a full review hashes only the last 2000: swapping 甲 for 乙 falls
  // outside that tail, while an added 尾 shifts it.
  const previous = `甲${"字".repeat(2000)}`;
  const changed = (mode: "pacing" | "full", text: string) =>
    reviewFingerprintHash(mode, "正文", previous) !== reviewFingerprintHash(mode, "正文", text);
  expect([changed("full", `乙${previous.slice(1)}`), changed("full", `${previous}尾`)]).toEqual([false, true]);
  expect(changed("pacing", "")).toBe(false);
  // Stored in the author's books.
  expect([reviewFingerprintKey("full", 3), reviewFingerprintHash("pacing", "", "")]).toEqual(["v2:full:3", 338963159]);
});
