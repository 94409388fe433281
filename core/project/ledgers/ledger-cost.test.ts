/**
 * What must stay cheap in a book of 2,000 chapters, because it runs at every refresh or over the whole outline. Costs are
 * compared with that of reading the same text in the same run: a slow machine takes longer for both.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { type EntityEntry, entityFinder, parseEntities } from "../bible/entities.ts";
import { reconcileLedgerWithOutline } from "./foreshadow-edits.ts";
import { parseForeshadowLedger } from "./foreshadow-ledger.ts";
import { parseTimeline } from "./timeline.ts";
import { checkTimeline } from "./timeline-check.ts";

/** How many times as much as the other the first costs. They run in turns, or a busy moment would slow only one of them. */
async function timesAsMuch(run: () => unknown, other: () => unknown): Promise<number> {
  const [costs, others]: [number[], number[]] = [[], []];
  for (let round = 0; round < 7; round++) {
    costs.push(await cpuTime(run));
    others.push(await cpuTime(other));
  }
  return Math.min(...costs) / Math.min(...others);
}

test("an outline that resolves 500 of 1,000 clues is reconciled in a few passes over the ledger", async () => {
  const clues = Array.from({ length: 1000 }, (_, i) => ({ title: `第${i}桩旧案`, chapter: i + 1 }));
  const { text } = reconcileLedgerWithOutline("", { plants: clues, resolves: [] });
  const reconcile = () => reconcileLedgerWithOutline(text, { plants: clues, resolves: clues.slice(0, 500) });
  expect(reconcile().resolved).toHaveLength(500);
  expect(await timesAsMuch(reconcile, () => parseForeshadowLedger(text))).toBeLessThan(20);
});

test("checking 6,000 events and 300 people costs less than reading them, and nothing while both stay the same", async () => {
  const names = Array.from({ length: 300 }, (_, i) => `林${String.fromCharCode(0x5000 + i)}`);
  const entities = names.map((title) => ({ title, type: "人物" }) as EntityEntry);
  const text = Array.from({ length: 6000 }, (_, i) => {
    const [first, second] = [names[i % 300], names[(i * 7) % 300]];
    const age = i % 10 === 0 ? `${first}今年${i % 1000 === 0 ? "九" : "二"}十岁。` : "";
    const content = `${first}在祠堂外等了半夜，${second}才把那封旧信交出来，${age}信上只有一行字，墨迹早已散开。`;
    return `## 事件${i}\n- 章：${Math.floor(i / 3) + 1}\n- 时间：故事日 ${i}\n- 季节：\n- 事件：${content}`;
  }).join("\n\n");
  const events = parseTimeline(text);
  const findings = checkTimeline(events, { entities });
  expect(findings.length).toBeGreaterThan(0);
  expect(checkTimeline(events, { entities })).toBe(findings);
  expect(checkTimeline(events, { entities: [] })).not.toBe(findings);
  const check = () => checkTimeline([...events], { entities });
  expect(await timesAsMuch(check, () => parseTimeline(text))).toBeLessThan(1.5);
});

test("whom 1,500 names mean is found without going through the list of entities for each", async () => {
  const names = Array.from({ length: 1500 }, (_, i) => String.fromCharCode(0x5000 + i));
  const text = names.map((name) => `## 林${name}（掌柜）\n- 类型：人物\n- 别名：阿${name}\n- 状态：存活`).join("\n\n");
  const entities = parseEntities(text);
  const find = () => {
    const called = entityFinder(entities);
    return names.map((name) => called(`阿${name}（旧人）`));
  };
  expect(find().every((found) => found.length === 1)).toBe(true);
  expect(await timesAsMuch(find, () => parseEntities(text))).toBeLessThan(30);
});
