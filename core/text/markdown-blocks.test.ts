import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { markdownBlocks } from "./markdown-blocks.ts";

const blocks = (text: string, bullets?: string) =>
  markdownBlocks(text, bullets).map(({ kind, firstLine, lastLine }) => `${kind} ${firstLine}-${lastLine}`);

test.each([
  ["a line under a list belongs to no item", "- 甲\n* 乙\n正文\n还是正文", ["list 0-1", "text 2-3"]],
  ["three dashes are a rule, a dash and a word an item", "---\n- 甲\n-乙", ["rule 0-0", "list 1-1", "text 2-2"]],
  ["a blank line parts, and counts", "甲\n\n　\n乙\r\n丙", ["text 0-0", "text 3-4"]],
  [
    "headings stay apart, and need a text",
    "# 甲\n###### 乙\n####### 丙\n## ",
    ["heading 0-0", "heading 1-1", "text 2-3"],
  ],
  ["a quote ends a paragraph", "甲\n > 乙\n>\n丙", ["text 0-0", "quote 1-2", "text 3-3"]],
])("%s", (_, text, expected) => expect(blocks(text)).toEqual(expected));

test("only those who ask for it take a middle dot for a bullet", () => {
  expect(blocks("· 甲\n- 乙")).toEqual(["text 0-0", "list 1-1"]);
  expect(blocks("· 甲\n- 乙", "-*·")).toEqual(["list 0-1"]);
});

test("a line of blanks or marks costs no time", async () => {
  const runs = [" ", "-", "*", "#", "- "];
  expect(await cpuTime(() => runs.map((run) => blocks(`${run.repeat(200_000)}x`)))).toBeLessThan(1000);
});
