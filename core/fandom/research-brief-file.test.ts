import { expect, test } from "vitest";
import { createTestContext } from "../../testing/test-context.ts";
import { fandomResearchBriefStatus } from "./research-brief-file.ts";

async function statusOf(text?: string) {
  const files: Record<string, string> = text === undefined ? {} : { "book/materials/原作检索底稿.md": text };
  const { store } = await createTestContext({ files });
  return fandomResearchBriefStatus({ fs: store, root: "book" });
}

const MARKER = '<!-- novel-research: {"source":" 龙族 ","origin":"search","savedAt":"2026-05-01T00:00:00Z"} -->';
const FACTS = "## 原著信息\n\n- 原作者：江南\n- 体裁：都市\n\n## 关键设定\n\n- 言灵：血统带来的力量";

test("a saved brief is usable, without its title and notes", async () => {
  const status = await statusOf(`# 原作检索底稿\n\n${MARKER}\n\n> 说明\n\n${FACTS}\n`);
  expect(status).toEqual({
    exists: true,
    templateOnly: false,
    usable: {
      source: "龙族",
      origin: "search",
      savedAt: "2026-05-01T00:00:00Z",
      brief: FACTS,
      path: "book/materials/原作检索底稿.md",
    },
  });
});

test.each([
  ["no file", undefined, { exists: false, templateOnly: false }],
  ["examples in comments", "## 原著信息\n\n<!-- 例：- 原作者：… -->", { exists: true, templateOnly: true }],
  ["doubts alone", "## 检索存疑\n- 甲：无\n- 乙：无\n- 丙：无\n- 丁：无", { exists: true, templateOnly: true }],
  ["an unfilled form", "- 条目：甲\n- 条目：乙\n- 条目：丙", { exists: true, templateOnly: true }],
])("nothing to write by: %s", async (_, text, status) => {
  expect(await statusOf(text)).toEqual(status);
});

test("the author's own notes need no marker, and a broken one harms nothing", async () => {
  for (const head of ["", "<!-- novel-research: {broken} -->\n"]) {
    expect((await statusOf(head + FACTS)).usable).toMatchObject({
      source: "",
      origin: "manual",
      savedAt: "",
      brief: FACTS,
    });
  }
});
