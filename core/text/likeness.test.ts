import { expect, test } from "vitest";
import { areTakenForEachOther } from "./likeness.ts";

test.each([
  ["the same sound", "晚婉", true],
  ["an accent", "章脏", true],
  ["a final that many leave out", "林玲", true],
  ["the first syllable of all", "啊阿", true],
  ["the last", "坐昨", true],
  ["the same shape", "己已", true],
  ["neighbours in the order of sound", "安昂", true],
  ["nothing in common", "晚小", false],
  ["a vowel apart", "女努", false],
])("%s: %s", (_, [a = "", b = ""], alike) => expect(areTakenForEachOther(a, b)).toBe(alike));
