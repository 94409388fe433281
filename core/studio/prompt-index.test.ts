import { expect, test } from "vitest";
import { REPLY_SAMPLES } from "../../testing/reply-samples.ts";
import * as prompts from "./prompt-index.ts";

/** What a model writes after these goes to the author as it is: running text that no code takes apart. */
const PROSE = [
  "CHAPTER_CONDENSE_ROLE",
  "CHAPTER_SYNOPSIS_REWRITE_ROLE",
  "CONDENSE_ROLE",
  "EXPAND_ROLE",
  "OUTLINE_VOLUME_BRIEF_REVISE_ROLE",
  "POLISH_ROLE",
  "REWRITE_ROLE",
  "VOLUME_SUMMARY_ROLE",
];

test("every role whose reply is read by code has a sample reply", () => {
  const roles = Object.entries(prompts).filter(([name, text]) => name.endsWith("_ROLE") && typeof text === "string");
  const untried = roles.filter(([, text]) => !REPLY_SAMPLES.some(({ prompt }) => prompt.includes(String(text))));
  expect(untried.map(([name]) => name).sort()).toEqual(PROSE);
});
