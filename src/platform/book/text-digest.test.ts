/*
 * Checks sha256Hex against Node's own SHA-256.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { sha256Hex } from "./text-digest.ts";

test("the digest is that of every other SHA-256, at every length around the block size", () => {
  for (let length = 0; length <= 130; length++) {
    // Three characters take 3 + 1 + 3 bytes, so 130 characters reach 304 bytes.
    const text = "夜a雨".repeat(50).slice(0, length);
    expect(sha256Hex(text), `length ${length}`).toBe(createHash("sha256").update(text, "utf8").digest("hex"));
  }
});
