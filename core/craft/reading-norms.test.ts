/*
 * Checks the lines that bookReadingNorms adds to a review request, depending on genre, review mode
 * and directives. Where the usual yardsticks fit, it adds none; otherwise an empty line and a
 * heading come before the norms. The last tests compare the names and thresholds quoted in the
 * norms with the review's own lists and role, so a change of wording on one side alone fails here.
 */
import { expect, test } from "vitest";
import { OUTLINE_REVIEW_DIMENSIONS } from "../project/review/report-terms.ts";
import { PACING_DIMENSIONS } from "../project/review/review-issues.ts";
import { OUTLINE_REVIEW_ROLE } from "./prompts/outline-review.ts";
import { bookReadingNorms } from "./reading-norms.ts";

test("the usual yardsticks fit a power book", () => {
  expect(bookReadingNorms("玄幻")).toEqual([]);
  expect(bookReadingNorms("玄幻", "outline")).toEqual([]);
});

test("the outline of another book is not measured by payoffs", () => {
  expect(bookReadingNorms("悬疑", "outline")).toEqual([
    "",
    "## 本书口径（与上文阈值冲突时以本节为准）",
    expect.stringMatching(/^- 「爽点与期待感」/),
    "- 上文「每 3 章一个兑现点」「单卷某类不超过 40%」的阈值不适用于本书；按本节口径与本书形状评。",
  ]);
});

test("platform and tone have their say, the directive before the genre text", () => {
  const platform = "- 开篇按番茄标准看：前 300 字有没有具体动作或异常；章末钩子下一章有没有接住。";
  const dark = "- 暗黑 tone 不按明亮爽文扣分：看代价是否真实、胜利是否廉价。";
  const heading = "## 本书口径（评分时按此读，不要按爽文标准扣分）";
  expect(bookReadingNorms("黑暗玄幻", "chapter", { pacing: "fanqie" })).toEqual(["", heading, platform, dark]);
  // The genre text alone makes this book dark, as the line above shows. The directive is asked
  // first, so "bright" removes the dark norm, and with no norm left the heading goes too.
  expect(bookReadingNorms("黑暗玄幻", "chapter", { tone: "bright" })).toEqual([]);
});

test("a romance without a couple is not asked for heartbeats", () => {
  // The first two entries are the empty line and the heading, so the norm stands at index 2.
  const [, , norm] = bookReadingNorms("甜宠", "chapter", { relationship: "no-cp" });
  expect(norm).not.toBe(bookReadingNorms("甜宠")[2]);
  expect(norm).toContain("不扣分");
});

test.each(["甜宠", "悬疑", "规则怪谈", "民俗", "群像", "历史", "严肃文学", "科幻", "职场"])(
  "the norms of 「%s」 name dimensions under which a review may file its remarks",
  (genre) => {
    const named = [...(bookReadingNorms(genre)[2] ?? "").matchAll(/「(.+?)」/g)].map(([, name = ""]) => name);
    // A literary book speaks of two dimensions at once, and then says where to file.
    const filed = named.filter((name) => name !== "爽点和章末钩子");
    // Guards the next check, which an empty list would pass.
    expect(filed.length).toBeGreaterThan(0);
    expect(PACING_DIMENSIONS).toEqual(expect.arrayContaining(filed));
    // The outline review has dimensions of its own.
    const [, outlineDimension] = /记在「(.+?)」下。$/.exec(bookReadingNorms(genre, "outline")[2] ?? "") ?? [];
    // Without a filing hint at the end of the norm the name is undefined, and this fails.
    expect(OUTLINE_REVIEW_DIMENSIONS).toContain(outlineDimension);
  },
);

test("the thresholds that the norms lift stand in the outline review's role, word for word", () => {
  // The threshold line comes last in outline mode. The quotes keep their brackets, so the role
  // must contain the brackets as well.
  const lifted = [...(bookReadingNorms("悬疑", "outline").at(-1) ?? "").matchAll(/「.+?」/g)].map(([quote]) => quote);
  expect(lifted).toHaveLength(2);
  for (const quote of lifted) expect(OUTLINE_REVIEW_ROLE).toContain(quote);
});
