import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { addMissingCastEntries } from "./bible/character-cards.ts";
import { entityAliasMap } from "./bible/entities.ts";
import { subFieldLabel } from "./bible/fandom-roster.ts";
import { personNameForms } from "./bible/person-names.ts";
import { createPersonLookup } from "./knowledge/matching.ts";
import { renderKnowledgeBoundary } from "./knowledge/prompt-block.ts";
import { parseStateChanges } from "./ledgers/character-state.ts";
import { parseForeshadowUpdates } from "./ledgers/foreshadow-edits.ts";
import { parseGapDays } from "./ledgers/timeline.ts";
import { splitChapterFidelity } from "./outline/chapter-header.ts";
import { checkOutlineContract } from "./outline/outline-contract.ts";
import { parseVolumePlan } from "./outline/volume-plan.ts";

const beats = (text: string) =>
  checkOutlineContract({ index: 1, title: "雨", summary: `- 节拍1：${text}` }, { targetWords: 3000 });

/** Imported books and models may bring anything. Time that grows with the square of a line would be minutes here. */
test.each<[string, (text: string) => unknown, string, string]>([
  ["a name of brackets", personNameForms, "（", ""],
  ["a name as long as a book", personNameForms, "林", ""],
  ["a roster line of blanks", subFieldLabel, "- ", " "],
  ["a gap of digits", parseGapDays, "", "0"],
  ["a person in quotation marks", parseStateChanges, "## 更新：", "”"],
  ["a clue in quotation marks", parseForeshadowUpdates, "- 回收：", "」"],
  ["a planning depth in code marks", (text) => splitChapterFidelity([text]), "细度：", "`"],
  ["a planning depth before blanks", (text) => splitChapterFidelity([text]), "细度：目的", " "],
  ["a chapter count before blanks", (text) => parseVolumePlan(`## 卷\n${text}`), "建议章数：9", " "],
  ["a beat of digits", beats, "", "0"],
  ["a beat of numerals", beats, "", "十"],
  ["a beat of blanks", beats, "字数", " "],
])("%s is read at once", async (_, read, start, run) => {
  const text = start + (run || start).repeat(200_000);
  expect(await cpuTime(() => read(`${text}末`))).toBeLessThan(1000);
});

const crowd = Array.from({ length: 10_000 }, (_, number) => `路人${number}`);

test.each<[string, () => unknown]>([
  [
    "one person with all the names",
    () => createPersonLookup(entityAliasMap([{ title: "林青", aliases: crowd }]))("林青"),
  ],
  [
    "a plan that calls everybody",
    () => {
      const known = crowd.map((person) => ({ person, fact: "密信", keywords: ["密信"] }));
      const records = [{ chapter: 1, known, unknown: [] }];
      return renderKnowledgeBoundary({
        records,
        chapter: 2,
        scanText: crowd.join("、"),
        aliases: new Map(),
        people: new Set(),
        protagonist: "",
      });
    },
  ],
  [
    "a card and a line for everybody",
    () => {
      const [lines, cards] = [crowd.map((name) => `- ${name}：`), crowd.map((name) => `## ${name}甲\n`)];
      return addMissingCastEntries(`## 人物总览\n${lines.join("\n")}\n${cards.join("\n")}`);
    },
  ],
])("ten thousand names: %s", async (_, work) => {
  expect(await cpuTime(work)).toBeLessThan(3000);
});
