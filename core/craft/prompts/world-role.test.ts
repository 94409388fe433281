/*
 * Checks which optional rules buildWorldRole picks for given sections and genre, and in what
 * order; lines outside SECTION_RULES, such as the header, are filtered out before comparing.
 */
import { expect, test } from "vitest";
import { buildWorldRole, WORLD_ROLE_LINES } from "./world-role.ts";

const { coreConflict, corePressure, power, faction, custom, realistic, realisticSections } = WORLD_ROLE_LINES;
/**
 * The map's keys are section titles, so this list asks for every section that has a realistic rule
 * of its own.
 */
const EVERYDAY = [...realisticSections.keys()];
const SECTION_RULES = [coreConflict, corePressure, power, faction, custom, ...realistic, ...realisticSections.values()];

test.each([
  ["the default sections, whatever the genre", undefined, "都市职场", [coreConflict, power, faction]],
  ["a real place", EVERYDAY, "都市职场", [corePressure, ...realistic, ...realisticSections.values()]],
  ["the same sections in a fantasy", EVERYDAY, "玄幻", [corePressure, custom]],
  ["factions belong to no real place", ["时代背景", "主要势力"], "都市职场", [corePressure, faction]],
  ["a heading that every object has", ["constructor"], "都市职场", [corePressure, ...realistic]],
])("the rules follow the sections: %s", (_, sections, genre, rules) => {
  const lines = buildWorldRole(sections, genre).split("\n");
  // The cast only satisfies includes(), whose parameter is limited to the literal rule texts.
  expect(lines.filter((line) => SECTION_RULES.includes(line as (typeof SECTION_RULES)[number]))).toEqual(rules);
  expect(lines.at(-1)).toBe("- 只输出设定本身，不要解释");
});
