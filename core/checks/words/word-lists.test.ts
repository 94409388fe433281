import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { addWhitelistTerm, parseTermList } from "./term-list.ts";
import { clichePhrases, loadProfanityTerms } from "./term-list-file.ts";
import { buildTermScanner, TERM_FAMILIES, termHitsToIssues } from "./term-scanner.ts";

const scan = (list: string, ...chapters: string[]) => {
  const scanner = buildTermScanner(parseTermList(list));
  const hits = chapters.flatMap((content, i) => scanner({ index: i + 1, content }));
  return termHitsToIssues(hits, TERM_FAMILIES.profanity, []);
};

test("sections decide what becomes of a term, and the milder word gives way", () => {
  const text = [
    "甲",
    "## 违禁词",
    "> 说明",
    "- 甲",
    "1. 乙",
    "-丙",
    "## 说明",
    "丁",
    "##　重点关注",
    "甲",
    "* 戊",
    "## 白名单",
    "乙",
  ];
  expect(parseTermList(text.join("\r\n"))).toEqual({ mustFix: ["甲", "-丙"], warn: ["戊"], whitelist: ["乙"] });
});

test("a longer allowed word spares the term in it, and the longest term is the one that is told", () => {
  const [issue, ...others] = scan("## 必改\n杀\n## 白名单\n杀菌", "杀菌灯。杀人。");
  expect(others).toEqual([]);
  expect(issue).toEqual({
    id: "profanity:杀",
    level: "error",
    title: "杀",
    message: "「杀」属于平台必改词，全书出现 1 处，发布前请处理（扫描仅提示，不会自动替换）",
    occurrences: [{ chapter: 1, line: 0, character: 4, length: 1 }],
  });
  const issues = scan("## 提示\n嘴角\n## 必改\n嘴角勾起", "嘴角勾起一抹笑，嘴角。\n嘴角", "嘴角");
  expect(issues.map(({ message }) => message)).toEqual([
    "「嘴角勾起」属于平台必改词，全书出现 1 处，发布前请处理（扫描仅提示，不会自动替换）",
    "「嘴角」属于敏感提示词，全书出现 3 处，请人工确认语境是否合适",
  ]);
  expect(issues[1]?.occurrences.map(({ chapter, line }) => [chapter, line])).toEqual([
    [1, 0],
    [1, 1],
    [2, 0],
  ]);
});

test("an endless term of a stranger's making doesn't stop the scan", async () => {
  const endless = "*".repeat(30_000);
  expect(await cpuTime(() => scan(`## 必改\n${endless}甲`, endless))).toBeLessThan(1000);
});

test.each([
  ["a list without a whitelist", "## 必改\r\n杀\r\n\r\n", "杀菌", "## 必改\r\n杀\r\n\r\n## 白名单\r\n\r\n杀菌\r\n"],
  ["an empty document", "", "杀菌", "## 白名单\n\n杀菌\n"],
  ["an indented section behind it", "## 白名单\n甲\n\n  ## 必改\n杀", "乙", "## 白名单\n甲\n乙\n\n  ## 必改\n杀"],
  ["an empty whitelist at the end", "## 白名单", "甲", "## 白名单\n甲"],
  ["a word that looks like a list entry", "## 白名单\n", "1. 甲", "## 白名单\n- 1. 甲\n"],
  ["a word that is there", "##　白名单\n- 甲", " 甲 ", "##　白名单\n- 甲"],
  ["two lines", "## 白名单\n", "甲\n乙", "## 白名单\n"],
])("allowing a word: %s", (_, text, word, after) => {
  expect(addWhitelistTerm(text, word)).toBe(after);
  if (after !== text) expect(parseTermList(after).whitelist).toContain(word);
});

async function openBook(settings: { profanityGlobalFile: string }) {
  return createTestContext({
    files: {
      "book/profanity.md": "## 必改\n杀",
      "book/cliche.md": "## 提示\n嘴角\n## 必改\n命运的齿轮",
      "book/materials/hotspots.md": "## 全职儿女\n时效词：啃老新解、嘴角、梗\n## 内卷\n时效词：没有\n",
      "lists/words.md": "## 提示\n杀\n血\n",
      "words.md": "## 提示\n火",
    },
    settings,
  });
}

test("the list for all books adds to the book's own, from any folder", async () => {
  for (const [path, warn] of [
    ["lists/words.md", "血"],
    ["words.md", "火"],
  ] as const) {
    const { context, store, notices } = await openBook({ profanityGlobalFile: path });
    const { list, projectTerms, globalTerms } = await loadProfanityTerms(context, { fs: store, root: "book" });
    expect(list).toEqual({ mustFix: ["杀"], warn: [warn], whitelist: [] });
    expect([projectTerms, globalTerms]).toEqual([1, path === "words.md" ? 1 : 2]);
    expect(await clichePhrases(context, { fs: store, root: "book" })).toEqual(["命运的齿轮", "嘴角", "啃老新解"]);
    expect(notices).toEqual([]);
  }
});

test("a list for all books that can't be read is told once, and the book's own goes on", async () => {
  const { context, store, notices } = await openBook({ profanityGlobalFile: "lists/words.md" });
  const book = { fs: store, root: "book" };
  store.beforeCall = ({ path }) => {
    if (path === "lists/words.md") throw new Error("设备忙");
  };
  for (let i = 0; i < 2; i++)
    expect((await loadProfanityTerms(context, book, "## 必改\n刀")).list.mustFix).toEqual(["刀"]);
  expect(notices).toEqual([
    { level: "warn", text: "全局敏感词表读取失败：lists/words.md。请检查 profanityGlobalFile 路径是否可访问。" },
  ]);
  store.beforeCall = undefined;
  expect((await loadProfanityTerms(context, book)).globalTerms).toBe(2);
});
