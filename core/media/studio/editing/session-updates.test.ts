/*
 * Checks which open chapters and materials survive when the book's lists change, under which key,
 * and which are handed back as gone. Small builders make outlines, unsaved drafts and material
 * lists that hold just the fields the matching reads. The matching writes new ids, numbers and
 * scopes into the sessions themselves, and the last case covers the limit on cached chapters.
 */
import { expect, test } from "vitest";
import type { ChapterState, VolumeState } from "../../../studio/studio-protocol.ts";
import { chapterList } from "../chapter-list.ts";
import { newChapterSession, newMaterialSession, restoreEdits } from "./edit-session.ts";
import { type ListedMaterials, matchChapters, matchMaterials, pruneChapters } from "./session-updates.ts";

/** An outline of one volume whose chapters have these ids. */
function outline(...ids: string[]) {
  const chapters = ids.map((id, at) => ({ id, index: at + 1, title: "", written: true }) as ChapterState);
  return chapterList([{ title: "一", chapters } as VolumeState]);
}

const draft = (id: string, index: number, current = "字") =>
  restoreEdits(newChapterSession(id, index), { current, baseline: "" });

test.each([
  ["a chapter moves, its draft with it", draft("a", 1), outline("b", "a"), "id:a 2"],
  ["an old book gets its ids", draft("", 2), outline("b", "a"), "id:a 2"],
  ["the marker of the id was deleted", draft("a", 2), outline("b", ""), "idx:2 2"],
  ["another chapter stands at the number", draft("a", 2), outline("b", "c"), "gone"],
  ["the outline is shorter", draft("a", 2), outline("b"), "gone"],
])("%s", (_, session, chapters, expected) => {
  const { sessions, gone } = matchChapters([session], chapters);
  // An empty map gives no first key, which is how a lost session shows. The index is read after
  // matching because matchChapters has updated it by then.
  const [key] = sessions.keys();
  expect(key ? `${key} ${session.index}` : "gone").toBe(expected);
  expect(gone).toEqual(key ? [] : [session]);
});

test("of two sessions that turn out to be one chapter, no unsaved text is dropped unseen", () => {
  const [read, written, later] = [newChapterSession("a", 1), draft("", 1, "写过"), draft("", 1, "又写")];
  // The order counts: written displaces read, which has no edits, then later finds written already
  // dirty under id:a and lands in gone with its text intact.
  const { sessions, gone } = matchChapters([read, written, later], outline("a"));
  expect([[...sessions.values()], gone]).toEqual([[written], [read, later]]);
});

const listed = (...names: string[]) =>
  names.map((name) => ({
    name: name.replace("全局/", ""),
    ...(name.startsWith("全局/") && { scope: "global" }),
  })) as ListedMaterials;

test.each([
  ["a material that was deleted is gone", true, listed("甲.md"), listed(), "gone"],
  ["one that is being created isn't there yet", false, listed(), listed(), "甲.md"],
  ["one that was moved takes its edits along", true, listed("甲.md"), listed("全局/甲.md"), "global:甲.md"],
  ["another of that name was there before", true, listed("甲.md", "全局/甲.md"), listed("全局/甲.md"), "gone"],
])("%s", (_, wasListed, before, now, expected) => {
  // The listed flag decides what absence means: a listed material has vanished or moved, an
  // unlisted one is kept under its own key.
  const session = Object.assign(newMaterialSession({ name: "甲.md" }), { listed: wasListed });
  const [key = "gone"] = matchMaterials([session], now, before).sessions.keys();
  expect(key).toBe(expected);
});

test("chapters that were read long ago are let go, unsaved ones never", () => {
  const sessions = new Map([["id:0", draft("0", 1)]]);
  for (let n = 1; n <= 30; n++) sessions.set(`id:${n}`, newChapterSession(`${n}`, n));
  // Of 31 sessions, id:0 is unsaved and id:1 is open, which leaves 29 idle. The last 20 stay, so
  // the first nine, id:2 to id:10, are deleted.
  pruneChapters(sessions, sessions.get("id:1"));
  expect([...sessions.keys()].slice(0, 3)).toEqual(["id:0", "id:1", "id:11"]);
});
