import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { findBoldLabelBlocks, mergeBoldLabelBlocks } from "./volume-blocks.ts";

test("a header stands alone on its line", () => {
  const text = "引子\n**【第1卷：入城】** \t\r\n一\n**【第2卷】** 二\n**【】**\n**【第3卷】**";
  expect(findBoldLabelBlocks(text)).toMatchObject([
    { label: "第1卷：入城", body: "一\n**【第2卷】** 二\n**【】**" },
    { label: "第3卷", body: "" },
  ]);
});

const current = "**【开局】**\n\n甲\n\n**【中点】**\n\n乙\n";

test.each([
  [
    "a changed block, found by its loose label",
    current,
    "**【中 点】**\n新",
    "**【开局】**\n\n甲\n\n**【中点】**\n\n新\n",
  ],
  ["a new block", current, "**【结尾】**\n丙", `${current.trimEnd()}\n\n**【结尾】**\n\n丙`],
  ["a block as it was", current, "**【开局】**\n甲", current],
  ["a header without a text says nothing", current, "**【开局】**\n**【中点】**\n新", current.replace("乙", "新")],
  [
    "of two blocks with one label the first counts",
    current,
    "**【中点】**\n新\n**【中点】**\n旧",
    current.replace("乙", "新"),
  ],
  [
    "an empty last block without a line break",
    "**【一】**\n甲\n**【二】**",
    "**【二】**\n乙",
    "**【一】**\n甲\n**【二】**\n\n乙",
  ],
  ["headers on adjacent lines", "**【一】**\n**【二】**\n乙", "**【一】**\n甲", "**【一】**\n\n甲\n\n**【二】**\n乙"],
  ["a text in one block", "**【开局】**\n甲", "**【开局】**\n乙", null],
  ["a revision without blocks", current, "乙", null],
])("merging: %s", (_, text, revised, merged) => expect(mergeBoldLabelBlocks(text, revised)).toBe(merged));

test("untidy story lines: every revised block reads back, and the others stay", () => {
  const lines = ["**【第1卷】**", "**【第2卷：入城】**", "**【第3卷】**", "正文。"];
  for (const text of untidyDocuments({ titles: ["主线梗概"], lines })) {
    const before = findBoldLabelBlocks(text);
    if (before.length < 2) continue;
    expect(mergeBoldLabelBlocks(text, text)).toBe(text);
    const revised = before.findIndex(({ label }) => label === "第3卷");
    const after = findBoldLabelBlocks(mergeBoldLabelBlocks(text, "**【第3卷】**\n一\n二") ?? "");
    const bodies = before.map(({ body }, i) => (i === revised ? "一\n二" : body));
    if (revised < 0) bodies.push("一\n二");
    expect(after.map(({ body }) => body.replace(/\r\n?/g, "\n"))).toEqual(
      bodies.map((body) => body.replace(/\r\n?/g, "\n")),
    );
  }
});
