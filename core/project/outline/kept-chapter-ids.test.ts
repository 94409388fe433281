import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { withKeptChapterIds } from "./kept-chapter-ids.ts";

const OLD = [
  "\uFEFF### 第1章 夜 <!-- cid:aaaaaaaa -->",
  "进城。",
  "",
  "### 第2章 夜 <!-- cid:bbbbbbbb -->",
  "落锁。",
  "",
  "### 第3章 翻墙 <!-- cid:cccccccc -->",
  "",
].join("\r\n");

const withoutIds = (text: string) => text.replace(/ <!--.*?-->/g, "");

test.each<[string, (old: string) => string, string[]]>([
  [
    "all ids lost, the last first",
    (old) => withoutIds(old).replace(/^\uFEFF(.*)(### 第3.*)$/s, "$2$1"),
    ["c", "a", "b"],
  ],
  ["a heading typed over", (old) => old.replace("夜 <!-- cid:bbbbbbbb -->", "城门"), ["a", "b", "c"]],
  ["a plan typed over", (old) => old.replace("翻墙 <!-- cid:cccccccc -->\r\n", "翻墙\r\n出城。"), ["a", "b", "c"]],
  [
    "a chapter in the place of another",
    (old) => old.replace(/夜 <!-- cid:b.*\s+落锁。/, "渡口\r\n船没来。"),
    ["a", "", "c"],
  ],
  ["two chapters that could be either", (old) => withoutIds(old).replace(/进城。|落锁。/g, "待定"), ["", "", "c"]],
  [
    "a copied block typed over",
    (old) => old.replace("### 第2章", "### 渡口 <!-- cid:bbbbbbbb -->\r\n船没来。\r\n\r\n### 第2章"),
    ["a", "", "b", "c"],
  ],
  [
    "a copied block that he hasn't typed over yet",
    (old) => old.replace(/### 第2章.*\s+落锁。\s+/, "$&$&"),
    ["a", "b", "b", "c"],
  ],
  ["a chapter typed in", (old) => `### 楔子\r\n进城。\r\n${old.slice(1)}`, ["", "a", "b", "c"]],
])("%s: each chapter keeps its own id", (_, edit, ids) => {
  const typed = edit(OLD);
  const kept = withKeptChapterIds(OLD, typed);
  const headings = kept.match(/^\uFEFF?### .*$/gm) ?? [];
  expect(headings.map((line) => /cid:(.)\1{7} -->$/.exec(line)?.[1] ?? "")).toEqual(ids);
  expect(withoutIds(kept)).toBe(withoutIds(typed));
});

test.each([
  ["a note behind the id", "### 第2章 夜 <!-- cid:bbbbbbbb -->（已发）", "### 第2章 夜（已发） <!-- cid:bbbbbbbb -->"],
  ["no blank behind the marks", "###第2章 夜 <!-- cid:bbbbbbbb -->", "### 第2章 夜 <!-- cid:bbbbbbbb -->"],
  ["a mark too few", "## 第2章 夜 <!-- cid:bbbbbbbb -->", "### 第2章 夜 <!-- cid:bbbbbbbb -->"],
  ["blanks in front", "　### 第2章 夜 <!-- cid:bbbbbbbb -->", "### 第2章 夜 <!-- cid:bbbbbbbb -->"],
  ["unless it is to be a volume's", "## 第二卷 夜 <!-- cid:bbbbbbbb -->", "## 第二卷 夜"],
])("a heading with its id stays one: %s", (_, typed, kept) => {
  const heading = "### 第2章 夜 <!-- cid:bbbbbbbb -->";
  expect(withKeptChapterIds(OLD, OLD.replace(heading, typed))).toBe(OLD.replace(heading, kept));
});

test("many blanks around an id don't hold the author up", async () => {
  const typed = OLD.replace("### 第2章 夜 <!-- cid:bbbbbbbb -->", `$&${" ".repeat(100_000)}（已发）`);
  expect(await cpuTime(() => withKeptChapterIds(OLD, typed))).toBeLessThan(500);
});
