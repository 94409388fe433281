import { expect, test } from "vitest";
import {
  inferFidelity,
  mostFrequent,
  parseHook,
  replaceChapterSummary,
  splitChapterFidelity,
} from "./chapter-header.ts";

test.each([
  ["emphasis and a full stop", "**细度**：细纲。", { fidelity: "detail" }],
  ["number and lead-in word", "1. 本章细度：成稿", { fidelity: "ready" }],
  ["another word for it", "- 细度: 梗概", { fidelity: "detail" }],
  ["a purpose on the same line", "细度：目的｜把他推出城", { fidelity: "purpose", purpose: "把他推出城" }],
  [
    "a hook on the same line",
    "细度：目的｜- 钩子：决定将做｜他走了",
    { fidelity: "purpose", hook: "决定将做｜他走了" },
  ],
  ["a foreshadow on the same line", "细度：细纲 伏笔：埋玉佩", { fidelity: "detail", body: ["伏笔：埋玉佩"] }],
  ["no known word", "细度：高", { body: ["细度：高"] }],
])("planning depth: %s", (_, line, expected) =>
  expect(splitChapterFidelity([line])).toEqual({ body: [], ...expected }),
);

test("a 目的 line goes before a purpose on the 细度 line", () => {
  const header = splitChapterFidelity(["- 目的：", "细度：目的｜甲", "- 目的：乙", "- 目的：丙", "正文"]);
  expect(header).toEqual({ fidelity: "purpose", purpose: "乙", body: ["正文"] });
});

const PLANNED = ["", "细度：细纲", "- 目的：进城", "", "旧梗概", ""];

test.each([
  ["the header stays", PLANNED, "新梗概", {}, ["", "细度：细纲", "- 目的：进城", "", "新梗概", ""]],
  ["raised", PLANNED, "新", { upgradeTo: "ready" }, ["", "细度：成稿", "- 目的：进城", "", "新", ""]],
  ["never lowered", PLANNED, "新", { upgradeTo: "purpose" }, ["", "细度：细纲", "- 目的：进城", "", "新", ""]],
  ["no header, none made up", ["", "- 钩子：旧"], "新", { upgradeTo: "ready" }, ["", "新", ""]],
  ["a header that came along", PLANNED, PLANNED.join("\n"), {}, PLANNED],
  ["headings in the new text", PLANNED, "### 第5章 雨夜\n新", {}, [...PLANNED.slice(0, 4), "第5章 雨夜", "新", ""]],
] as const)("replacing a summary: %s", (_, body, summary, options, expected) =>
  expect(replaceChapterSummary(body, summary, options)).toEqual(expected),
);

test("what a summary says of its own depth", () => {
  expect(["节拍：甲", "- **节拍**：甲", "一段话", " \n"].map(inferFidelity)).toEqual([
    "ready",
    "ready",
    "detail",
    "purpose",
  ]);
});

test("among equally frequent values the first to get there counts", () => {
  expect(mostFrequent(["detail", "purpose", undefined, "purpose", "detail"])).toBe("purpose");
  expect(mostFrequent(["", undefined])).toBeUndefined();
});

test.each([
  ["悬念未解｜门开了", { type: "悬念未解", text: "门开了" }],
  [" 信息反转 : 他没死 ", { type: "信息反转", text: "他没死" }],
  ["悬念：门开了", { text: "悬念：门开了" }],
  ["悬念未解｜", { text: "悬念未解｜" }],
  ["", { text: "" }],
])("hook %s", (text, expected) => expect(parseHook(text)).toEqual(expected));
