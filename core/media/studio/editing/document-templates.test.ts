import { expect, test } from "vitest";
import { addWhitelistTerm, parseTermList } from "../../../checks/words/term-list.ts";
import { withClichePhrases } from "./document-templates.ts";

test.each([
  ["no list yet", "", []],
  ["a word that was allowed in the checks", addWhitelistTerm("", "啃老"), ["啃老"]],
  [
    "a template without its phrases",
    "# 词表\n\n> 我的词表。\n\n## 必改\n\n## 提示\n\n## 白名单\n\n啃老\n凡尔赛\n",
    ["啃老", "凡尔赛"],
  ],
])("the template goes round what the author has: %s", (_, list, allowed) => {
  const filled = withClichePhrases(list);
  expect(parseTermList(filled)).toMatchObject({ mustFix: [], whitelist: allowed });
  expect(parseTermList(filled).warn).toContain("倒吸一口凉气");
  for (const line of list.split("\n")) expect(filled).toContain(line);
  expect(withClichePhrases(filled)).toBe(filled);
});
