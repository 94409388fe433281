import { describe, expect, test } from "vitest";
import { estimateTokens } from "../../text/token-budget.ts";
import { fandomInjectionBudget, trimFandomForBudget } from "./fandom-budget.ts";

const people = ["路明非：废柴", "楚子航：师兄", "诺诺：师姐", "恺撒：学生会主席"];
const lines = (prefix: string) =>
  Array.from({ length: 20 }, (_, i) => `- ${prefix}${i}：${"说".repeat(20)}`).join("\n");

const ARCHIVE = [
  "# 原作档案",
  "## 原著名称\n\n- 名称：龙族",
  `## 原作人物名单\n\n${people.map((person) => `- ${person}${"话".repeat(30)}`).join("\n")}`,
  `## 原作关键设定\n\n${lines("设")}`,
  `## 原作关键事件\n\n${lines("事")}`,
  "## 原作红线\n\n绘梨衣必须活着。",
  "## 改编说明\n\n- 偏离：没有黑王",
].join("\n\n");

test.each([
  [8000, 1000],
  [25_000, 2500],
  [40_000, 4000],
  [100_000, 4000],
])("a context of %i tokens gives the archive %i", (context, tokens) => {
  expect(fandomInjectionBudget(context)).toBe(tokens);
});

describe("an archive over its budget", () => {
  const trim = (budgetTokens: number, highlightedNames = ["子航"]) =>
    trimFandomForBudget({ markdown: ARCHIVE, budgetTokens, highlightedNames });

  test("comes back as it is while it fits", () => {
    expect(trim(estimateTokens(ARCHIVE))).toEqual({ markdown: ARCHIVE, trimmed: false });
  });

  test("loses people first, then settings, then events, each from the end, and only as many as it must", () => {
    const { markdown, trimmed } = trim(900);
    expect(trimmed).toBe(true);
    expect(estimateTokens(markdown)).toBeLessThanOrEqual(900);
    expect(estimateTokens(markdown)).toBeGreaterThan(850);
    const counts = ["- 路|- 诺|- 恺", "- 楚", "- 设", "- 事"].map(
      (mark) => markdown.match(new RegExp(mark, "g"))?.length,
    );
    expect(counts).toEqual([undefined, 1, 11, 20]);
    expect(markdown).toContain("- 设0：");
  });

  test("never loses its source, its red lines, its deviations and the people at hand", () => {
    const { markdown } = trim(100);
    expect(markdown).toMatch(
      /^# 原作档案\n\n## 原著名称\n\n- 名称：龙族\n\n## 原作人物名单\n\n- 楚子航：.*\n\n## 原作红线\n\n.*\n\n## 改编说明\n\n- 偏离：没有黑王\n\n> 注：/,
    );
  });

  test("says nothing of cuts where nothing could go", () => {
    const markdown = "# 原作档案\n\n## 原作红线\n\n不许死。";
    expect(trimFandomForBudget({ markdown, budgetTokens: 5, highlightedNames: [] })).toEqual({
      markdown,
      trimmed: false,
    });
  });
});
