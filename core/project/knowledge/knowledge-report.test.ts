import { expect, test } from "vitest";
import type { Project } from "../../../src/platform/book/project.ts";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { parseEntities } from "../bible/entities.ts";
import { knowledgeCheckReport, knowledgeIssueLabel } from "./knowledge-report.ts";
import { type KnowledgeLedger, parseKnowledgeNote } from "./ledger.ts";

type Book = Pick<Project, "entities" | "meta">;

const ledgerOf = (notes: Record<number, string>): KnowledgeLedger => ({
  v: 1,
  chapters: Object.fromEntries(Object.entries(notes).map(([chapter, note]) => [chapter, parseKnowledgeNote(note)])),
});

const book = (ignoredIssues: string[] = []) => ({ entities: [], meta: { ignoredIssues } }) as unknown as Book;
const chapters = [1, 2, 3, 4].map((index) => ({ index, content: "林青把密信藏进袖中。" }));
const ledger = ledgerOf({ 2: "- 未知：林青｜密信", 4: "- 已知：林青｜密信", 9: "- 未知：苏瑶｜剑谱" });

test("the report counts written chapters and sets dismissed issues apart", async () => {
  expect(await knowledgeCheckReport(book(["knowledge:2:林青:密信", "lint:1"]), chapters, ledger)).toMatchObject({
    issues: [{ chapter: 3 }],
    ignored: [{ id: "knowledge:2:林青:密信", label: "第2章 · 林青 仍不知道「密信」" }],
    registeredChapters: 2,
    knownCount: 1,
    unknownCount: 1,
  });
  expect(await knowledgeCheckReport(book(), chapters, null)).toMatchObject({ issues: [], registeredChapters: 0 });
  expect([knowledgeIssueLabel("knowledge:2:林青:8:30"), knowledgeIssueLabel("knowledge:2")]).toEqual([
    "第2章 · 林青 仍不知道「8:30」",
    "knowledge:2",
  ]);
});

test("a second report sees every change of text, notes and names", async () => {
  const project = book();
  const found = async (texts = chapters, notes: KnowledgeLedger = ledger) =>
    (await knowledgeCheckReport(project, texts, notes)).issues.map(({ chapter }) => chapter);
  expect(await found()).toEqual([2, 3]);
  expect(await found(chapters.with(1, { index: 2, content: "雨停了。" }))).toEqual([3]);
  expect(await found(chapters, ledgerOf({ 2: "- 未知：林青｜密信", 3: "- 已知：林青｜密信" }))).toEqual([2]);
  expect(await found(chapters, ledgerOf({ 1: "- 未知：林青｜密信" }))).toEqual([1, 2, 3, 4]);
  expect(await found(chapters, ledgerOf({ 1: "- 未知：阿青｜密信" }))).toEqual([]);
  Object.assign(project, { entities: parseEntities("## 林青\n- 别名：阿青") });
  expect(await found(chapters, ledgerOf({ 1: "- 未知：阿青｜密信" }))).toEqual([1, 2, 3, 4]);
});

test("a long book is checked in slices, and again only where it changed", async () => {
  const word = (seed: number) => String.fromCharCode(0x4e00 + ((seed * 7919) % 5000), 0x4e00 + ((seed * 31) % 5000));
  const notes: Record<number, string> = {};
  for (let chapter = 1; chapter <= 2000; chapter++) {
    notes[chapter] = [1, 2, 3].map((i) => `- 未知：林青｜${word(chapter * i)}、${word(chapter + i)}`).join("\n");
  }
  const longLedger = ledgerOf(notes);
  const texts = Array.from({ length: 2000 }, (_, i) => ({
    index: i + 1,
    content: `林青推开门，雨还没有停。她站在檐下，一句话也没有说。${i}\n`.repeat(100),
  }));
  const project = book();
  const check = (changed: typeof texts) => knowledgeCheckReport(project, changed, longLedger);
  let turns = 0;
  const timer = setInterval(() => turns++, 1);
  await check(texts);
  clearInterval(timer);
  expect(turns).toBeGreaterThan(2);
  expect(await leastCpuTime(() => check(texts))).toBeLessThan(100);
  const change = (run: number) => texts.with(999, { index: 1000, content: `林青走了${run}步。` });
  expect(await leastCpuTime((run) => check(change(run)))).toBeLessThan(100);
});
