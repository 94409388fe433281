/*
 * Checks how an edit session's baseline, current text and unsaved flag move when typing, save
 * answers and fresh file reads come in different orders. Each step changes the session in place,
 * and its state is mostly compared as one flattened string. The last cases follow a caret through
 * replaced text.
 */
import { expect, test } from "vitest";
import {
  caretAfter,
  dropEdits,
  type EditSession,
  newSession,
  restoreEdits,
  takeFileText,
  takeSaved,
  typeText,
} from "./edit-session.ts";

const edited = (baseline: string, current: string): EditSession => restoreEdits(newSession(), { baseline, current });
const facts = ({ baseline, current, dirty, mode, serverChanged }: EditSession) =>
  [baseline, current, dirty ? "unsaved" : "saved", mode, ...(serverChanged ? ["changed on disk"] : [])].join(" ");

test("what is typed while a save is under way stays unsaved, in the open editor", () => {
  const session = edited("甲", "甲乙");
  typeText(session, "甲乙丙");
  takeSaved(session, "甲乙");
  expect(facts(session)).toBe("甲乙 甲乙丙 unsaved edit");
  takeSaved(session, "甲乙丙");
  expect(facts(session)).toBe("甲乙丙 甲乙丙 saved view");
});

test("edits that were taken back while a save was under way are in the file, and don't come back as unsaved", () => {
  const session = edited("甲", "甲乙");
  dropEdits(session);
  // The drop left 甲 in view mode without edits, the one case where takeSaved replaces the current
  // text too; otherwise 甲 would count as unsaved against 甲乙.
  takeSaved(session, "甲乙");
  expect(facts(session)).toBe("甲乙 甲乙 saved view");
});

test.each([
  [
    "a file that changed elsewhere is told, not taken",
    edited("甲", "甲乙"),
    "丙",
    [],
    "甲 甲乙 unsaved edit changed on disk",
  ],
  ["the file says what was typed", edited("甲", "甲\n乙"), "甲\r\n乙", [], "甲\r\n乙 甲\n乙 saved view"],
  ["a save that wasn't answered yet", edited("甲", "甲乙丙"), "甲乙", ["甲乙"], "甲乙 甲乙丙 unsaved edit"],
  ["an editor without edits stays open", { ...newSession("甲"), mode: "edit" as const }, "乙", [], "乙 乙 saved edit"],
])("the file is read again: %s", (_, session, text, sent, expected) => {
  takeFileText(session, text, sent);
  expect(facts(session)).toBe(expected);
});

test("typing back to the old text is no way to lose what is in the file by now", () => {
  const session = edited("甲", "甲乙");
  takeFileText(session, "丙");
  // 甲 equals the baseline, but the file now says 丙, so serverChanged alone keeps the session
  // dirty.
  typeText(session, "甲");
  expect(session.dirty).toBe(true);
  const untouched = edited("甲\r\n", "甲\n乙");
  typeText(untouched, "甲\n");
  expect(untouched.dirty).toBe(false);
});

test.each([
  ["a passage behind it changed", "甲乙|丙丁", "甲乙|丙戊己"],
  ["a passage before it changed", "甲乙丙|丁", "戊丙|丁"],
  ["the passage that it ends was written anew", "甲乙丙|丁", "甲戊己庚|丁"],
  ["everything around it is gone", "甲乙|丙", "|"],
])("the caret stays where it was: %s", (_, before, after) => {
  // The bar marks the caret and is cut out before the call. When 甲乙丙|丁 becomes 戊丙|丁, no start is
  // shared, so the caret is counted from the end: 3 - (4 - 3) = 2.
  const texts = [before, after].map((text) => text.replace("|", "")) as [string, string];
  expect(caretAfter(...texts, before.indexOf("|"))).toBe(after.indexOf("|"));
});
