/*
 * Checks the finished role prompts as plain text. The roles for writing and continuing a chapter
 * are composed from genre and options, then searched for repeated lines, excess length and the
 * platform's rules. The editing roles are constants, so they are only searched for the rhythm
 * rules they should or should not hold.
 */
import { expect, test } from "vitest";
import type { WritingOptions } from "../rules/compose-rules.ts";
import { PACING_OPENING_RULES, PACING_WRITING_RULES } from "../rules/platform-rules.ts";
import {
  CHAPTER_CONDENSE_ROLE,
  CONDENSE_ROLE,
  chapterRole,
  continueRole,
  EXPAND_ROLE,
  POLISH_ROLE,
  REWRITE_ROLE,
  RHYTHM_REQUIREMENT,
  RHYTHM_STRUCTURE,
} from "./writing-roles.ts";

const BOOKS: [genre: string, options: WritingOptions][] = [
  ["玄幻", { directives: { pacing: "fanqie" }, pov: "第三人称限知视角" }],
  ["甜宠", { directives: { relationship: "no-cp" } }],
  ["严肃文学", {}],
  ["群像", { directives: { pacing: "qidian" }, pov: "全知视角" }],
];

test.each(BOOKS)("a %s book is told everything once, within the price of a page", (genre, options) => {
  for (const role of [chapterRole(genre, options), continueRole(genre, options)]) {
    const lines = role.split("\n");
    // indexOf gives the first place of a line, so whatever passes the filter is a repetition, for
    // instance one rule contributed by two composers.
    expect(lines.filter((line, i) => lines.indexOf(line) !== i)).toEqual([]);
    expect(role.length).toBeLessThan(4500);
  }
});

test("the ban on headings is for the prose: the same request may want ledger notes, which have headings", () => {
  for (const role of [chapterRole("玄幻"), continueRole("玄幻")]) {
    // Without the m flag, `$` matches only at the end of the role and `.` stops at a newline, so
    // this also demands that the ban be the last line.
    expect(role).toMatch(/正文只写正文，不用 Markdown 标题或列表；请求末尾另外要求的小节.*$/);
  }
});

test("whoever continues a chapter keeps to the platform, but is not told how to open one", () => {
  const options: WritingOptions = { directives: { pacing: "fanqie" } };
  const [writing, opening] = [PACING_WRITING_RULES.fanqie.join("\n"), PACING_OPENING_RULES.fanqie.join("\n")];
  for (const rules of [writing, opening]) expect(chapterRole("玄幻", options)).toContain(rules);
  expect(continueRole("玄幻", options)).toContain(writing);
  expect(continueRole("玄幻", options)).not.toContain(opening);
});

test("edits that may add text get the rhythm of the prose, without the one for climaxes", () => {
  // Taking the structure rules away from the full list must leave exactly one line, the rule for
  // climaxes.
  const climax = RHYTHM_REQUIREMENT.split("\n").filter((line) => !RHYTHM_STRUCTURE.includes(line));
  expect(climax).toEqual([expect.stringMatching(/^- 高潮、爽点、反转用短句砸/)]);
  for (const role of [POLISH_ROLE, EXPAND_ROLE, REWRITE_ROLE]) expect(role).toContain(RHYTHM_STRUCTURE);
  // These words open the first rhythm rule, so their absence stands for that of the whole block.
  for (const role of [CONDENSE_ROLE, CHAPTER_CONDENSE_ROLE]) expect(role).not.toContain("短句为主");
});
