/*
 * Checks that unsaved text and the author's place survive the end of a page. Two sources feed a
 * new page: its own saved state, put back first by restorePanelState, and the host's copies, which
 * applyDrafts lays over it. Many cases turn on whether the page is just starting, with no state in
 * its record yet, or already at work, and on whether a text was only brought back or typed since.
 * In the other direction, panelState and unsavedDrafts tell what would be stored.
 */
import { expect, test } from "vitest";
import { newChapterSession, newSession, restoreEdits, typeText } from "./editing/edit-session.ts";
import { applyDrafts, panelState, restorePanelState, rivalTexts, unsavedDrafts } from "./panel-memory.ts";
import { newPanelRecord } from "./panel-record.ts";

/**
 * The record has no state yet, so what follows treats the page as one that is just starting.
 */
function restored(saved: unknown) {
  const panel = newPanelRecord();
  restorePanelState(panel, saved);
  return panel;
}

test("a page that starts again stands where the author was, with what he typed", () => {
  const panel = newPanelRecord();
  panel.chapter = restoreEdits(newChapterSession("a", 12), { current: "甲乙", baseline: "甲" });
  panel.chapters.set("id:a", panel.chapter);
  panel.docs.set("world", restoreEdits(newSession(), { current: "世界", baseline: "" }));
  // Has no unsaved edits, so it must be absent from the restored documents below.
  panel.docs.set("synopsis", newSession("已保存"));
  panel.shelf.collapsed.add("1");
  panel.idea = "灯是他";
  panel.view = "chapter";

  // Going through JSON shows that the saved form is plain data. A Set would come out as an empty
  // object, which is why the collapsed volumes are saved as an array.
  const again = restored(JSON.parse(JSON.stringify(panelState(panel))));
  expect([again.view, again.chapter?.index, again.chapter?.current, again.chapter?.mode]).toEqual([
    "chapter",
    12,
    "甲乙",
    "edit",
  ]);
  expect([...again.docs.keys()]).toEqual(["world"]);
  expect([[...again.shelf.collapsed], again.idea]).toEqual([["1"], "灯是他"]);
});

// Saved state is read as unknown data, so malformed parts fall back one by one. A material opens
// by its name even without a draft, whereas a chapter needs a positive number to wait for.
test.each([
  ["nothing", undefined, "overview"],
  ["a screen that became part of another", { view: "review" }, "checks"],
  ["no screen at all", { view: "__proto__", docs: [], shelf: 3 }, "overview"],
  [
    "a form with unsaved text",
    { view: "overview", docs: { premise: { current: "甲", baseline: "", dirty: true } } },
    "premise-edit",
  ],
  ["a material to read again", { view: "material", materialName: "甲.md" }, "material"],
  ["a chapter that nobody remembers", { view: "chapter", chapterIndex: -1 }, "shelf"],
])("saved was %s", (_, saved, view) => expect(restored(saved).view).toBe(view));

test("the host's copies fill in what the page has lost, and never replace newer edits", () => {
  const panel = restored({ view: "chapter", chapterDraft: { id: "a", index: 3, current: "新", baseline: "" } });
  const draft = (text: string) => ({ current: text, baseline: "" });
  // Three are counted: the world, chapter 5 and the material. The others fall out because
  // "constructor" is no kind of document, one has no text, one chapter has no number, and chapter
  // 3 has edits of its own here.
  const count = applyDrafts(panel, {
    docs: { world: draft("世界"), constructor: draft("?"), state: { baseline: "no text" } },
    chapters: [
      { id: "a", index: 3, ...draft("旧") },
      { id: "", index: 5, ...draft("五") },
      { id: "b", ...draft("no number") },
    ],
    materials: [{ name: "甲.md", ...draft("材料") }],
  });
  // The material takes the screen because none was open yet and the page is only starting. Chapter
  // 5 didn't, as chapter 3 was already there.
  expect([count, panel.chapter?.current, panel.view, panel.material?.name]).toEqual([3, "新", "material", "甲.md"]);
  expect(unsavedDrafts(panel)).toEqual({
    docs: { world: draft("世界") },
    chapters: [
      { id: "a", index: 3, ...draft("新") },
      { id: "", index: 5, ...draft("五") },
    ],
    materials: [{ name: "甲.md", ...draft("材料") }],
  });
});

test("a page at work takes over what another window left, and neither moves nor loses its own edits", () => {
  const panel = restored({ view: "outline" });
  const draft = (text: string) => ({ current: text, baseline: "" });
  const chapter = (index: number, text: string) => ({ id: "", index, ...draft(text) });
  // Brings three texts back while the page is starting, which also puts chapter 3 on the screen.
  applyDrafts(panel, { docs: { world: draft("海"), state: draft("甲") }, chapters: [chapter(3, "雨")], materials: [] });
  // Having a state makes this a page at work; view and chapter are set back so that any later move
  // would show.
  Object.assign(panel, { state: {}, view: "outline", chapter: undefined });
  const world = panel.docs.get("world");
  // Typing makes the world's text the author's own again. The other two still count as only
  // brought back, and may give way.
  if (world) typeText(world, "山");

  const left = {
    docs: { world: draft("海上"), state: draft("甲") },
    chapters: [chapter(3, "雨夜"), chapter(4, "风")],
    materials: [{ name: "船.md", ...draft("桅") }],
  };
  // Only the world is a rival. Chapter 3 gives way to the longer text, the text of "state" is
  // equal, and chapter 4 and the material meet nothing here.
  expect(rivalTexts(panel, left)).toEqual([{ name: "世界观设定", text: "海上" }]);
  const lost = { docs: { world: draft("山") }, chapters: [chapter(5, "灯")], materials: [] };
  // With the last argument set, a text is reported even where this page has no session for it. The
  // world is left out because both texts are the same.
  expect(rivalTexts(panel, lost, true)).toEqual([{ name: "第5章", text: "灯" }]);
  // Counts chapter 3, chapter 4 and the material. The world keeps the typed text, and an equal
  // text isn't put back again.
  expect(applyDrafts(panel, left)).toBe(3);
  expect([panel.view, panel.chapter, panel.material]).toEqual(["outline", undefined, undefined]);
  expect(unsavedDrafts(panel)).toEqual({ ...left, docs: { world: draft("山"), state: draft("甲") } });
});

test("of several chapters with unsaved text the one that was shown comes back to the screen", () => {
  // Without a draft in the page's own state, chapter 5 is only remembered as the one to wait for,
  // so chapter 3 can't take the screen by coming first.
  const panel = restored({ view: "chapter", chapterIndex: 5 });
  const chapters = [3, 5, 7].map((index) => ({ id: "", index, current: "字", baseline: "" }));
  applyDrafts(panel, { docs: {}, chapters, materials: [] });
  expect(panel.chapter?.index).toBe(5);
});

test("a forgotten comma in another chapter doesn't take the place of the one that he reads", () => {
  const panel = restored({ view: "chapter", chapterIndex: 5, place: 300 });
  const chapters = [{ id: "b", index: 2, current: "字，", baseline: "字" }];
  // The draft is taken in and counted, though it isn't shown.
  expect(applyDrafts(panel, { docs: {}, chapters, materials: [] })).toBe(1);
  expect([panel.view, panel.chapter, panel.restoreChapter]).toEqual(["chapter", undefined, 5]);
  // The phone ends the page before the book has come.
  expect(panelState(panel)).toMatchObject({ chapterIndex: 5, place: 300 });
});

test("his place in the chapter outlives the page, with unsaved text or without", () => {
  const draft = { id: "a", index: 3, current: "甲乙", baseline: "" };
  const own = restored({ view: "chapter", chapterIndex: 3, place: 2, chapterDraft: draft });
  // Here the text comes from the host alone, so the place has to wait in the record until
  // applyDrafts shows the chapter.
  const long = restored({ view: "chapter", chapterIndex: 3, place: 2 });
  applyDrafts(long, { docs: {}, chapters: [draft], materials: [] });
  expect([own.chapter?.caret, long.chapter?.caret]).toEqual([2, 2]);
  expect(panelState(long)).toMatchObject({ place: 2 });
  // A place that isn't an integer is dropped, not converted: "2" leaves the caret unset.
  expect(
    restored({ view: "chapter", chapterIndex: 3, place: "2", chapterDraft: draft }).chapter?.caret,
  ).toBeUndefined();
});

test("a text that another window goes on with isn't put back to what this one found", () => {
  const saved = (text: string) => ({
    view: "chapter",
    docs: { world: { current: `世界${text}`, baseline: "", dirty: true } },
    chapterDraft: { id: "a", index: 3, current: `雨${text}`, baseline: "" },
  });
  const panel = restored(saved(""));
  // Both texts were only brought back, so what is stored by now wins over what this page found at
  // its start.
  expect(panelState(panel, saved("夜"))).toMatchObject(saved("夜"));
  const elsewhere = { ...saved("夜"), docs: {}, chapterDraft: { id: "b", index: 4, current: "风", baseline: "" } };
  // When the stored state no longer holds the same document or chapter, this page doesn't write
  // its older text there again.
  expect(panelState(panel, elsewhere)).toMatchObject({ docs: {}, chapterDraft: null });
  // After typing, the page's own text wins over the stored one.
  for (const session of [panel.chapter, panel.docs.get("world")]) if (session) typeText(session, "新");
  expect(panelState(panel, saved("夜"))).toMatchObject({
    docs: { world: { current: "新" } },
    chapterDraft: { current: "新" },
  });
});

test("a whole outline is left to the host's copy: the page's storage serves all books", () => {
  const panel = newPanelRecord();
  // Twice the 100,000 characters that the page's state takes for one text; the host's copy has no
  // such limit.
  panel.docs.set("outline", restoreEdits(newSession(), { current: "纲".repeat(200_000), baseline: "" }));
  expect(JSON.stringify(panelState(panel)).length).toBeLessThan(1000);
  expect(unsavedDrafts(panel).docs.outline?.current).toHaveLength(200_000);
});
