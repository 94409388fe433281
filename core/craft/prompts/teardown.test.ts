import { expect, test } from "vitest";
import { TEARDOWN_NOTE_POINTS_MAX, TEARDOWN_NOTE_WORDS_PER_POINT } from "../../project/review/report-terms.ts";
import { buildTeardownPreviewPrompt, buildTeardownReviewPrompt, TEARDOWN_REVIEW_ROLE } from "./teardown.ts";

test("the preview reads the opening and nothing else", () => {
  const { user } = buildTeardownPreviewPrompt({ bookTitle: "青灯", rangeLabel: "第1~3章", chaptersText: "" });
  expect(user).toBe(`请先只读《青灯》的开篇（第1~3章），给出「值不值得拆完」的快速预览。

## 开篇正文
（暂无正文）

引文必须逐字摘自上面的「开篇正文」；只评这三章，不要拿全书章节目录去推断后面。`);
});

test("the report builds on the preview where there is one", () => {
  const input = {
    bookTitle: "青灯",
    rangeLabel: "共 90 章，已读 6 章",
    chapterList: "第1章 灯",
    chaptersText: "灯灭了。",
  };
  const headings = (previewText?: string) =>
    buildTeardownReviewPrompt({ ...input, previewText }).user.match(/(?<=^## )[^（\n]+/gm);
  expect(headings()).toEqual(["全书章节列表", "选中章正文"]);
  expect(headings("结论：值得拆完")).toEqual(["黄金三章快速预览", "全书章节列表", "选中章正文"]);
});

test("a model is told how many notes a long chapter needs", () => {
  const rule = (...words: number[]) => {
    const chapterWords = new Map(words.map((count, at) => [at + 1, count]));
    const input = { bookTitle: "青灯", rangeLabel: "", chapterList: "", chaptersText: "灯灭了。", chapterWords };
    return buildTeardownReviewPrompt(input).user.split("\n").at(-1);
  };
  expect(rule(3000, 8000, 3600)).toBe("这几章长，情节点至少写够：第2章 6 条、第3章 3 条。");
  expect(rule(3000)).toContain("引文必须逐字摘自");
});

test("a report that keeps to its role has as many plot points as a long chapter needs", () => {
  expect(TEARDOWN_REVIEW_ROLE).toContain(
    `每 ${TEARDOWN_NOTE_WORDS_PER_POINT} 字至少 1 条，最多 ${TEARDOWN_NOTE_POINTS_MAX} 条`,
  );
});
