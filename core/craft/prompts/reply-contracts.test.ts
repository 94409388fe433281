import { isDeepStrictEqual } from "node:util";
import { describe, expect, test } from "vitest";
import { REPLY_SAMPLES } from "../../../testing/reply-samples.ts";

const eachLine = (change: (line: string) => string) => (reply: string) => reply.split("\n").map(change).join("\n");

const ANOTHER_LEVEL = "headings a level lower";

/** What models make of the form that they were asked for. None of it may cost the author a word of what he paid for. */
const HABITS: readonly (readonly [string, (reply: string) => string])[] = [
  ["a polite first line", (reply) => `好的，以下是根据你的要求整理的内容：\n\n${reply}`],
  ["an offer at the end", (reply) => `${reply}\n\n---\n\n如需调整，请随时告诉我。`],
  [
    "a fence with words around it",
    (reply) => `好的，结果如下：\n\n\`\`\`markdown\n${reply}\n\`\`\`\n\n希望对你有帮助！`,
  ],
  ["CR LF", (reply) => reply.replaceAll("\n", "\r\n")],
  ["rules between the sections", (reply) => reply.replace(/\n(?=## )/g, "\n---\n\n")],
  ["headings in bold", eachLine((line) => line.replace(/^(#+) (.*)$/, "$1 **$2**"))],
  ["headings tight to their marks", eachLine((line) => line.replace(/^(##+) /, "$1"))],
  ["headings with a colon and a picture", eachLine((line) => line.replace(/^(#+) (.*)$/, "$1 📌 $2："))],
  [ANOTHER_LEVEL, eachLine((line) => line.replace(/^#/, "##"))],
  ["other bullets", eachLine((line) => line.replace(/^(\s*)- /, "$1• "))],
  ["blanks before the colon", eachLine((line) => line.replace(/^(\s*- [^：｜]{1,8})：/, "$1 ："))],
];

/** A prompt and the reader of its reply are two halves of one contract: where they differ, a paid reply is thrown away. */
describe.each(REPLY_SAMPLES)("$name", ({ prompt, fixedWords, reply, read, record, needsHeadingLevel }) => {
  test("asks for the words that its reader looks for", () => {
    expect(fixedWords.filter((word) => !prompt.includes(word))).toEqual([]);
  });

  test("gets a reply that reads without loss", () => {
    expect(read(reply)).toEqual(record);
  });

  test("reads it as models write it", () => {
    const lost = HABITS.filter(([, dress]) => !isDeepStrictEqual(read(dress(reply)), read(reply)));
    expect(lost.map(([habit]) => habit)).toEqual(needsHeadingLevel ? [ANOTHER_LEVEL] : []);
  });

  // Models like to. What the reader keeps as text may have its stars.
  test("forbids bold labels where the reader would lose them", () => {
    const bold = reply.replace(/^- ([^：\n]+)：/gm, "- **$1**：");
    const withoutStars = (text: string) => JSON.stringify(read(text)).replaceAll("**", "");
    expect(prompt.includes("别加粗") || withoutStars(bold) === withoutStars(reply)).toBe(true);
  });
});
