import { describe, expect, test } from "vitest";
import { REPLY_SAMPLES } from "../../../testing/reply-samples.ts";

/** A prompt and the reader of its reply are two halves of one contract: where they differ, a paid reply is thrown away. */
describe.each(REPLY_SAMPLES)("$name", ({ prompt, fixedWords, reply, read, record }) => {
  test("asks for the words that its reader looks for", () => {
    expect(fixedWords.filter((word) => !prompt.includes(word))).toEqual([]);
  });

  test("gets a reply that reads without loss", () => {
    expect(read(reply)).toEqual(record);
  });

  // Models like to. What the reader keeps as text may have its stars.
  test("forbids bold labels where the reader would lose them", () => {
    const bold = reply.replace(/^- ([^：\n]+)：/gm, "- **$1**：");
    const withoutStars = (text: string) => JSON.stringify(read(text)).replaceAll("**", "");
    expect(prompt.includes("别加粗") || withoutStars(bold) === withoutStars(reply)).toBe(true);
  });
});
