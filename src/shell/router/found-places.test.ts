/*
 * Checks how a search hit or a quoted selection becomes what the studio or the assistant receives.
 * Hits pass through searchHitPlace and then revealMessage, whose message depends on the target's
 * kind.
 */
import { expect, test } from "vitest";
import type { PlaceTarget } from "../../../core/studio/studio-protocol.ts";
import { attachmentOf, revealMessage, searchHitPlace } from "./found-places.ts";

/**
 * The ellipsis takes index 0 of the snippet, so the mark from 1 to 3 cuts out 院门 as the needle.
 */
const HIT = {
  line: 3,
  character: 5,
  length: 2,
  lineText: "院门响了三下。",
  snippet: "…院门响了…",
  marks: [{ start: 1, end: 3 }],
};

test("a hit in a chapter is shown by its place, any other by its words", () => {
  const place = (meta: PlaceTarget) => {
    const found = searchHitPlace({ label: "世界观", meta }, HIT);
    return found && revealMessage(found);
  };
  expect(place({ kind: "chapter", id: "abcd1234", index: 7 })).toEqual({
    type: "revealLocation",
    id: "abcd1234",
    index: 7,
    line: 3,
    character: 5,
    length: 2,
  });
  expect(place({ kind: "doc", docKind: "world" })).toMatchObject({
    type: "revealHit",
    needle: "院门",
    anchor: "世界观",
  });
  // Without meta there is nowhere to go, so no place is made.
  expect(searchHitPlace({ label: "原始回复" }, HIT)).toBeUndefined();
});

test("a selection becomes the assistant's first attachment", () => {
  const seed = { quote: "雨".repeat(2000), chapterIndex: 12, chapterTitle: " 雨夜来客 " };
  const attachment = attachmentOf(seed);
  expect(attachment).toMatchObject({ label: "第 12 章 · 雨夜来客 · 圈选片段", chapter: { index: 12, id: "" } });
  expect(attachment?.text.length).toBeLessThanOrEqual(1600);
  expect(attachment?.excerpt?.length).toBeLessThanOrEqual(160);
  // A quote of white space alone gives no attachment.
  expect(attachmentOf({ ...seed, quote: " \n" })).toBeUndefined();
});
