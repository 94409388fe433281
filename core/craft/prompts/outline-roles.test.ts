/*
 * Checks the composed role texts across genres and settings, not single constants: where the
 * payoff definition lands, when hooks are asked for, and that no instruction is repeated.
 */
import { expect, test } from "vitest";
import { payoffDefinition } from "../genre/genre-terms.ts";
import { CHAPTER_BEATS_ROLE } from "./chapter-plan-roles.ts";
import { BEAT_FORMAT_REQUIREMENT } from "./outline-formats.ts";
import {
  outlineVolumePurposeRole,
  outlineVolumeReviseRole,
  outlineVolumeReviseRollingRole,
  outlineVolumeRole,
  outlineVolumeRollingRole,
} from "./outline-roles.ts";

test("a mystery is told what its payoffs are right after the form of the beats; a power fantasy knows", () => {
  for (const role of [outlineVolumeRole, outlineVolumeReviseRole]) {
    for (const ready of [false, true]) {
      // The definition is appended to the whole format, so this holds only while the beat
      // requirement is the last line of both formats.
      expect(role("悬疑", {}, ready)).toContain(`${BEAT_FORMAT_REQUIREMENT}\n- ${payoffDefinition("悬疑")}\n`);
      expect(role("玄幻", {}, ready)).not.toMatch(/本书的「爽点」|undefined/);
    }
  }
});

test("a revision asks for the hooks that the volume has already, or they would be lost", () => {
  for (const role of [
    outlineVolumeRole,
    outlineVolumeRollingRole,
    outlineVolumeReviseRole,
    outlineVolumeReviseRollingRole,
  ]) {
    expect(role("玄幻", {}, true)).toContain("- 钩子：悬念未解｜");
    // Without the third argument the plainer format is used, which must not mention hooks.
    expect(role("玄幻")).not.toContain("- 钩子：");
  }
});

test.each(["玄幻", "甜宠", "严肃文学", "群像"])("no line is said twice when a %s book is planned", (genre) => {
  const roles = [
    outlineVolumeRole(genre, {}, true),
    outlineVolumeRollingRole(genre, {}, true),
    outlineVolumePurposeRole(),
    CHAPTER_BEATS_ROLE,
  ];
  for (const lines of roles.map((role) => role.split("\n"))) {
    // indexOf finds the first occurrence, so any later copy of a line is kept and reported. Empty
    // lines count too.
    expect(lines.filter((line, i) => lines.indexOf(line) !== i)).toEqual([]);
  }
});
