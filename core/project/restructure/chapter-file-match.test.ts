import { expect, test } from "vitest";
import { parseOutlineBlocks } from "../outline/outline-blocks.ts";
import { outlineChapters } from "../outline/outline-model.ts";
import { settleIdsByFiles } from "./chapter-file-match.ts";

const FILES = [
  { fileName: "001-开端.md", markerId: "aaaaaaaa" },
  { fileName: "002-追兵？.md", markerId: "bbbbbbbb" },
  { fileName: "003-翻墙-cccccccc.md", markerId: "cccccccc" },
  { fileName: "004-第4章.md", markerId: "eeeeeeee" },
];
const CID = "<!-- cid:dddddddd -->";

test.each([
  ["the chapters changed places", ["翻墙", "开端", "追兵？"], ["cccccccc", "aaaaaaaa", "bbbbbbbb"]],
  ["one has a new title", ["开端", "夜", "翻墙"], ["aaaaaaaa", "bbbbbbbb", "cccccccc"]],
  ["two share one title", ["开端", "开端", "翻墙"], ["aaaaaaaa", "bbbbbbbb", "cccccccc"]],
  ["a new chapter beside others that have ids", ["开端", "夜", `灯 ${CID}`], ["aaaaaaaa", "new", "dddddddd"]],
  ["its title is another chapter's, too", ["开端", `开端 ${CID}`, "翻墙"], ["new", "dddddddd", "cccccccc"]],
  ["a number is no title", [`开端 ${CID}`, "追兵？", "灯", "第4章"], ["dddddddd", "bbbbbbbb", "new", "new"]],
])("an outline without ids gets those of its files: %s", (_, titles, ids) => {
  const blocks = parseOutlineBlocks(`## 卷\n\n${titles.map((title) => `### ${title}\n`).join("\n")}`);
  settleIdsByFiles(blocks, FILES);
  const known = ["dddddddd", ...FILES.map(({ markerId }) => markerId)];
  expect(outlineChapters(blocks).map(({ id }) => (known.includes(id) ? id : "new"))).toEqual(ids);
});

test("chapters of one title keep their order when others were put before and between them", () => {
  const blocks = parseOutlineBlocks("## 卷\n\n### 楔子\n\n### 夜\n\n### 夜\n\n### 灯\n\n### 夜\n");
  const titles = ["夜", "夜", "夜"];
  const files = titles.map((title, at) => ({ fileName: `00${at + 1}-${title}.md`, markerId: `${at + 1}`.repeat(8) }));
  settleIdsByFiles(blocks, files);
  const ids = outlineChapters(blocks).flatMap(({ id, title }) => (title === "夜" ? id : []));
  expect(ids).toEqual(files.map(({ markerId }) => markerId));
});
