/*
 * Drives a whole studio over a store in memory: `ask` sends what the page would send and gives
 * back the messages that came of it, while `posted` gathers all that the page has received. Many
 * tests hold back a call of the store with a promise, change something meanwhile, and then let it
 * go, so the order of events is fixed and not left to luck. `open` keeps the studio in a shared
 * variable, from which `findings` and the cleanup take it. Chapters are told apart by ids such as
 * `bbbbbbbb`, and the index serves where there is none.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { loadProjectCached } from "../../src/platform/book/project-loader.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import { KV_STORAGE_PREFIX } from "../../src/platform/page-storage-stores.ts";
import { eventually } from "../../testing/eventually.ts";
import { MemoryFileStore } from "../../testing/memory-file-store.ts";
import { openTestStudio, type TestStudio } from "../../testing/studio-desk.ts";
import { bookFiles, ROOT } from "../../testing/written-book.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../ai/task-lock.ts";
import { pendingInspirationHint, setInspirationHint } from "../chapters/pending-inspiration.ts";
import { scanCacheFor } from "../checks/scan/scan-cache-file.ts";
import type { StudioMessage } from "./studio-protocol.ts";
import { noteOthersDrafts, readOthersDrafts, unsavedTexts } from "./writing/drafts.ts";

let studio: TestStudio | undefined;

// `void` keeps the spy from being returned: Vitest would take a function returned by `beforeEach`
// for a cleanup and call it.
beforeEach(() => void vi.spyOn(console, "warn").mockReturnValue());
afterEach(() => {
  studio?.controller.dispose();
  // The lock outlives a studio, and several tests take it without giving it back. Left held, it
  // would turn away the tasks of the tests that follow.
  releaseTaskLock();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * A change of undefined takes a file out of the usual book, as the test of an unwritten chapter
 * does.
 */
async function open(changes: Record<string, string | undefined> = {}, ...answers: string[]): Promise<TestStudio> {
  studio = await openTestStudio({ files: bookFiles(changes), projectRoot: ROOT, answers });
  return studio;
}

/** A busy machine sends what it finds in the chapters after the greeting: this waits for it, and leaves it out of `posted`. */
async function findings(): Promise<void> {
  await eventually(() => expect(studio?.state().chaptersChecked).toBe(true));
  // Cuts the list back to the greeting, its drafts and its state. Tests that call this can count
  // on the next message being `posted[2]`.
  if (studio) studio.posted.length = 2;
}

const types = (messages: readonly StudioMessage[]) => messages.map(({ type }) => type);
const membersOf = (message: StudioMessage | undefined) =>
  message?.type === "state" ? Object.keys(message.data) : undefined;

// The state

test("a page gets its drafts and everything, and later only what has changed", async () => {
  const { ask, controller, posted, state } = await open();
  const greeting = await ask({ type: "ready" });
  expect(types(greeting)).toEqual(["drafts", "state"]);
  expect(state()).toMatchObject({ hasProject: true, title: ROOT, stats: { completed: 3, totalWords: 9 } });
  await findings();

  // Nothing has changed since the greeting, so a refresh posts nothing at all.
  await controller.refreshIfVisible();
  expect(posted).toHaveLength(2);

  const chapter = { kind: "chapter", id: "bbbbbbbb", index: 2 };
  await ask({ type: "save", ...chapter, text: "城门落了锁", baseline: "正文二\n" });
  await controller.refreshIfVisible();
  // `posted[2]` is the answer to the save and `posted[3]` the state that followed. Saving a
  // chapter touches no document, so `docs` isn't sent again.
  expect(membersOf(posted[3])).toEqual(expect.arrayContaining(["contentSig", "volumes", "stats", "writing"]));
  expect(membersOf(posted[3])).not.toContain("docs");

  await ask({ type: "save", kind: "world", text: "海上有灯", baseline: "" });
  await controller.refreshIfVisible();
  expect(posted.at(-1)).toMatchObject({ type: "state", data: { docs: { world: "海上有灯" } } });
  expect(JSON.stringify(posted.at(-1))).not.toContain("城门落锁");

  // A new greeting may come from a fresh page that knows nothing, so it gets as many members as
  // the first one, not just the latest changes.
  expect(membersOf((await ask({ type: "ready" }))[1])).toHaveLength(membersOf(greeting[1])?.length ?? 0);
});

test("a document saved while the state is gathered never goes back to its old text", async () => {
  const { ask, controller, state, store } = await open();
  await ask({ type: "ready" });
  await findings();
  // Tries each moment in turn: round 1 saves at the first call of the store during the refresh,
  // round 2 at the second, and so on. The loop ends with the round in which the refresh makes
  // fewer calls than `moment`, for then nothing was saved.
  for (let moment = 1, isSaved = true; isSaved; moment++) {
    const save = { type: "save", kind: "world", text: `第${moment}稿`, baseline: "", force: true };
    let calls = 0;
    isSaved = false;
    store.beforeCall = async () => {
      // The save calls the store as well and comes through here again. By then `calls` has passed
      // `moment`, so it doesn't save a second time.
      if (++calls !== moment) return;
      isSaved = true;
      await ask(save);
    };
    await controller.refreshIfVisible();
    if (isSaved) expect(state().docs?.world).toBe(save.text);
  }
});

test("a long book is shown before its chapters have been read, with those that are written", async () => {
  // Files 101 to 300, which have no chapter in the outline. They make the book long, yet
  // `completed` stays at 3.
  const others = Array.from({ length: 200 }, (_, at) => [`chapters/${at + 101}-旧章.md`, "旧的正文\n"]);
  const { ask, posted, state, store } = await open(Object.fromEntries(others));
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Holds the files inside the folder. The listing asks for the folder itself, whose path has no
  // slash at its end, so it goes through, and the written chapters can be counted before any is
  // read.
  store.beforeCall = ({ path }) => (path.includes("/chapters/") ? held : undefined);
  await ask({ type: "ready" });
  // Three chapters are known to be written, but their words count 0 until the texts are there;
  // afterwards it is 9.
  expect(state()).toMatchObject({ title: ROOT, chaptersRead: false, stats: { completed: 3, totalWords: 0 } });
  goOn();
  await eventually(() => expect(state()).toMatchObject({ chaptersRead: true, stats: { completed: 3, totalWords: 9 } }));
  expect(membersOf(posted.at(-1))).not.toContain("docs");
});

test("a book whose chapters take long to check is shown before, and its findings follow", async () => {
  const { ask, context, posted, state, store } = await open({ "entities.md": "## 林舟\n" });
  // What another test found in this book is forgotten.
  scanCacheFor(context, "短篇");
  let goOn = () => {};
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Holding this one file keeps the check from finishing, while the chapters themselves can be
  // read. The one entity of `entities.md` is counted only once it is let go.
  store.beforeCall = ({ path }) => (path.endsWith("scan-cache.json") ? held : undefined);
  await ask({ type: "ready" });
  expect(state()).toMatchObject({ chaptersChecked: false, stats: { completed: 3 }, consistency: { entityCount: 0 } });
  goOn();
  await eventually(() => expect(state()).toMatchObject({ chaptersChecked: true, consistency: { entityCount: 1 } }));
  // What follows the check brings its findings and not the volumes, which haven't changed.
  expect(membersOf(posted.at(-1))).not.toContain("volumes");
});

test("ten changes in a moment make one state, and none while the page is hidden", async () => {
  const { ask, page, posted, store } = await open();
  await ask({ type: "ready" });
  await findings();
  vi.useFakeTimers();
  const listings = vi.spyOn(store, "readDir");
  // All ten fall within the same moment of fake time, and the 200 ms after them cover the wait
  // before the refresh. One listing of the chapters folder shows that one state was gathered.
  for (let i = 0; i < 10; i++) notifyProjectChanged();
  await vi.advanceTimersByTimeAsync(200);
  // Back to real time before waiting: under fake timers a timeout fires only when the test moves
  // the clock.
  vi.useRealTimers();
  await eventually(() => expect(listings.mock.calls.filter(([path]) => path === `${ROOT}/chapters`)).toHaveLength(1));
  page.visible = false;
  // Forgets the listing from before, so that the last check speaks only of the time when the page
  // was hidden.
  listings.mockClear();
  vi.useFakeTimers();
  notifyProjectChanged();
  await vi.advanceTimersByTimeAsync(200);
  vi.useRealTimers();
  expect(listings).not.toHaveBeenCalled();
  expect(posted).toHaveLength(2);
});

test("in the morning the page hears that it is another day", async () => {
  // Just enough of a document: a visibility that can be set, and events when it changes.
  const page = Object.assign(new EventTarget(), { visibilityState: "hidden" });
  vi.stubGlobal("document", page);
  const turnTo = (state: string) => {
    page.visibilityState = state;
    page.dispatchEvent(new Event("visibilitychange"));
  };
  // Only the date is faked, and timers run on, so `eventually` can still wait. Months count from
  // 0: this is ten minutes to midnight on the third of May.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 4, 3, 23, 50) });
  const { ask, posted, state } = await open();
  // From 正文一 to 正文一又一 is two characters more, which is the 2 that `today` shows below.
  await ask({ type: "save", kind: "chapter", id: "aaaaaaaa", index: 1, text: "正文一又一", baseline: "正文一\n" });
  await ask({ type: "ready" });
  await eventually(() => expect(state().chaptersChecked).toBe(true));
  expect(state().writing?.today).toBe(2);
  const before = posted.length;
  // Looking away and back on the same day must bring nothing. The length is compared only after
  // the next hiding, so both steps are covered.
  turnTo("hidden");
  turnTo("visible");
  vi.setSystemTime(new Date(2026, 4, 4, 7, 0));
  turnTo("hidden");
  expect(posted).toHaveLength(before);
  // Coming back on another day brings exactly one message, and in it the day starts again at 0.
  turnTo("visible");
  await eventually(() => expect(state().writing?.today).toBe(0));
  expect(posted).toHaveLength(before + 1);
  vi.unstubAllGlobals();
});

test("a long book's state never reaches the page of the book that was opened meanwhile", async () => {
  const store = new MemoryFileStore({ ...bookFiles(), "短篇/novel.json": '{"title":"短篇"}' });
  studio = await openTestStudio({ files: store, projectRoot: ROOT });
  const { ask, controller, context, page, posted } = studio;
  await ask({ type: "ready" });
  posted.length = 0;
  // The first state is held back while it looks at the chapters.
  let goOn = () => {};
  // Taken before the spy replaces it, so that the held call can still reach the real listing.
  const readDir = store.readDir.bind(store);
  const held = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  vi.spyOn(store, "readDir").mockImplementation(async (path, ...rest) => {
    // Only the old book is held back. The new one has to be free to answer while the old state is
    // still under way.
    if (path.startsWith(ROOT)) await held;
    return readDir(path, ...rest);
  });
  const late = controller.refreshIfVisible();
  // The switch must come while the first state is being gathered. Without this wait the refresh
  // might not have begun, and nothing would be late.
  await eventually(() => expect(store.readDir).toHaveBeenCalled());
  context.projectRoot = "短篇";
  // The old page still stands there for a moment.
  await ask({ type: "save", kind: "world", text: "旧书的世界", baseline: "" });
  page.root = "短篇";
  await ask({ type: "ready" });
  // Let go only after the new book has been shown: the old state then finishes last, which is the
  // order that could put it on the wrong page.
  goOn();
  await late;
  // The late state would carry the title of the old book. The save of the old page mustn't land in
  // the new book either.
  expect(posted.flatMap((message) => (message.type === "state" ? [message.data.title] : []))).toEqual(["短篇"]);
  expect(store.text("短篇/world.md")).toBeUndefined();
});

test("a book that can't be read is no endless wait, and comes as soon as it can", async () => {
  const { ask, controller, notices, state, store } = await open({ "world.md": "海上有灯" });
  const readFile = store.readFile.bind(store);
  const broken = vi
    .spyOn(store, "readFile")
    .mockImplementation((path) => (path.endsWith("world.md") ? Promise.reject(new Error("EIO")) : readFile(path)));
  // Without the reading of many files at once, each text comes through `readFile`, where the
  // failure was put in.
  store.readTextMany = undefined;
  const said = "操作失败：这本书的设定读不出来，请重试。";
  // The drafts come all the same, and a notice stands where the state would have been, so the page
  // isn't left waiting.
  expect(await ask({ type: "ready" })).toEqual([
    { type: "drafts", data: null },
    { type: "notice", level: "error", message: said },
  ]);
  expect(notices).toEqual([{ level: "error", text: said }]);
  broken.mockRestore();
  // No second greeting is needed: the next refresh brings the state that the first one couldn't.
  await controller.refreshIfVisible();
  expect(state().docs?.world).toBe("海上有灯");
});

test("the shelf keeps its figures when the chapters can't be listed", async () => {
  const { ask, store } = await open();
  await ask({ type: "ready" });
  // Reads the file anew at each call, since the figures are written some time after the greeting.
  const shelf = () => JSON.parse(store.text(`${ROOT}/novel.json`) ?? "").shelf;
  await eventually(() => expect(shelf()).toMatchObject({ words: 9, written: 3 }));
  const readDir = store.readDir.bind(store);
  let refused = 0;
  // Only the listing of chapters fails. An empty list in its place would look like a book with no
  // words, and the figures on the shelf would drop to 0.
  vi.spyOn(store, "readDir").mockImplementation((path, ...rest) => {
    if (!path.endsWith("chapters")) return readDir(path, ...rest);
    refused++;
    return Promise.reject(new Error("EIO"));
  });
  await ask({ type: "ready" });
  // Once for the state, and once more before the figures are replaced.
  await eventually(() => expect(refused).toBe(2));
  expect(shelf()).toMatchObject({ words: 9, written: 3 });
});

// Drafts

test("what was typed and never saved stays with its book", async () => {
  const { ask, context, page } = await open();
  const drafts = { docs: { world: { current: "新", baseline: "旧" } }, chapters: [], materials: [] };
  // Another book is open already, and the old page says its last word.
  context.projectRoot = "另一本";
  // The context already names the other book, but the page still names its own, and it is the page
  // that decides where the drafts go.
  await ask({ type: "syncDrafts", drafts });
  page.root = "另一本";
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data: null });
  page.root = ROOT;
  context.projectRoot = ROOT;
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data: drafts });
  // Empty drafts from the page that was given them clear what was kept.
  await ask({ type: "syncDrafts", drafts: { docs: {}, chapters: [], materials: [] } });
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data: null });
});

test("two windows with the same book leave each other's unsaved texts alone", async () => {
  const { ask, context } = await open();
  const draft = (current: string) => ({ current, baseline: "" });
  const send = (docs: object) => ask({ type: "syncDrafts", drafts: { docs, chapters: [], materials: [] } });
  // Greets as a page would, so it doesn't only look: from then on this window counts as having
  // seen what is stored.
  const kept = async () => {
    const [answer] = await ask({ type: "ready" });
    return answer?.type === "drafts" && answer.data?.docs;
  };
  // Writes to the storage directly, as another window would, without this studio taking part.
  const another = (docs: object) =>
    context.adapter.kv.set(`novel.studioDrafts:${ROOT}`, { docs, chapters: [], materials: [] });
  await send({ world: draft("海"), state: draft("甲") });
  // The other one has gone on with the world, saved the state and begun the story line.
  await another({ world: draft("海上"), synopsis: draft("灯") });
  // The same texts as last time, so this window has typed nothing new: the other's 海上 stays, and
  // the state that the other saved doesn't come back. In the next message only the style is new,
  // and only that is added.
  await send({ world: draft("海"), state: draft("甲") });
  await send({ world: draft("海"), state: draft("甲"), style: draft("文") });
  expect(await kept()).toEqual({ world: draft("海上"), synopsis: draft("灯"), style: draft("文") });
  // By now this page has been given the synopsis and the style, so leaving them out means that it
  // is done with them.
  await send({ world: draft("海上有灯") });
  expect(await kept()).toEqual({ world: draft("海上有灯") });
  // This one has seen what the other saved, and is done with it: the other is already typing again.
  await another({ world: draft("海上有灯，有船") });
  await send({});
  expect(await kept()).toEqual({ world: draft("海上有灯，有船") });
});

test("what another window typed is handed over once, with what was written over it here", async () => {
  const { ask, context } = await open();
  const key = `novel.studioDrafts:${ROOT}`;
  const draft = (current: string) => ({ current, baseline: "" });
  const send = (docs: object) => ask({ type: "syncDrafts", drafts: { docs, chapters: [], materials: [] } });
  // A pair, first what only the other window typed and then what was written over here, or
  // undefined when there is nothing to hand over.
  const others = () => {
    const { typed, writtenOver } = readOthersDrafts(context, key) ?? {};
    return typed && [typed.docs, writtenOver?.docs];
  };
  const another = (docs: object) => context.adapter.kv.set(key, { docs, chapters: [], materials: [] });
  await send({ state: draft("甲") });
  expect(others()).toBeUndefined();
  await another({ state: draft("甲"), world: draft("海"), synopsis: draft("灯") });
  // Both have typed in the world: 山 takes the place of 海, which is kept aside. The synopsis was
  // typed only over there.
  await send({ state: draft("甲"), world: draft("山") });
  // Asked twice in a row on purpose: the first call hands the texts over, and the second finds
  // nothing left.
  expect([others(), others()]).toEqual([[{ synopsis: draft("灯") }, { world: draft("海") }], undefined]);
  // The other one goes on with a text that was written over here, and saves it.
  await another({ world: draft("海上") });
  await send({ world: draft("山上") });
  await another({ world: draft("海上有灯") });
  // Takes note of how far the other has come before it empties its drafts. As it saved them
  // itself, none is left to hand over.
  noteOthersDrafts(context, key);
  await another({});
  expect(others()).toBeUndefined();
  // The page has them all, and saves them.
  await send({});
  // With nothing unsaved in any window the key is removed, not kept with empty lists.
  expect(context.adapter.kv.get(key)).toBeUndefined();
});

test("where nothing tells whether another window is open, none takes over what is typed there", async () => {
  // A navigator with nothing in it offers no means to ask about other windows.
  const page = Object.assign(new EventTarget(), { navigator: {} });
  vi.stubGlobal("window", page);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { ask, context, posted } = await open();
  await ask({ type: "ready" });
  const key = `novel.studioDrafts:${ROOT}`;
  const world = { current: "海", baseline: "" };
  await context.adapter.kv.set(key, { docs: { world }, chapters: [], materials: [] });
  // The event that a browser sends to the other windows of a site when one of them changes its
  // storage, with the key as it stands there.
  page.dispatchEvent(Object.assign(new Event("storage"), { key: KV_STORAGE_PREFIX + key }));
  // Something that must not happen can't be waited for, so a short real pause gives it the chance.
  // The one message of drafts is that of the greeting.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(types(posted).filter((type) => type === "drafts")).toHaveLength(1);
});

test("a window that looks while another one keeps its drafts finds those of all", async () => {
  const { ask, context } = await open();
  const { kv } = context.adapter;
  const found: unknown[] = [];
  // After each change to the storage this notes which documents another window would find there.
  // If the drafts were cleared before being written again, an empty list would show up among them.
  for (const name of ["set", "delete"] as const) {
    const change = kv[name].bind(kv) as (key: string, value?: unknown) => Promise<void>;
    vi.spyOn(kv, name).mockImplementation(async (key: string, value?: unknown) => {
      await change(key, value);
      found.push(Object.keys(kv.get<{ docs: object }>(`novel.studioDrafts:${ROOT}`)?.docs ?? {}));
    });
  }
  const world = { current: "海", baseline: "" };
  const send = (docs: object) => ask({ type: "syncDrafts", drafts: { docs, chapters: [], materials: [] } });
  await send({ world });
  await send({ world, state: world });
  // Nothing new: its view of the others' drafts may be a moment old.
  await send({ world, state: world });
  // Two changes for three messages: the last one brought nothing new and wrote nothing.
  expect(found).toEqual([["world"], ["world", "state"]]);
});

test("whoever asks where text is unsaved leaves another window's drafts alone", async () => {
  const { ask, context } = await open();
  const draft = { current: "新", baseline: "" };
  // The id goes before the index: `cccccccc` is chapter 3 although it says 9. Without an id the
  // index 2 holds, and `dddddddd`, which the book doesn't have, is left out although there is a
  // chapter 1.
  const chapters = [
    { id: "cccccccc", index: 9, ...draft },
    { id: "", index: 2, ...draft },
    { id: "dddddddd", index: 1, ...draft },
  ];
  const materials = [
    { name: "甲.md", ...draft },
    { name: "乙.md", scope: "global", ...draft },
  ] as const;
  const drafts = { docs: { world: draft }, chapters, materials };
  await context.adapter.kv.set(`novel.studioDrafts:${ROOT}`, drafts);
  const project = await loadProjectCached(context);
  if (!project) throw new Error("There is no book.");
  // The global material is left out, since it doesn't belong to this book.
  expect(unsavedTexts(context, project)).toEqual({ chapters: [2, 3], docs: ["world"], materials: ["甲.md"] });
  // This page was never given the drafts, so its empty list says nothing about them, and the
  // greeting below still finds them all.
  await ask({ type: "syncDrafts", drafts: { docs: {}, chapters: [], materials: [] } });
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data: drafts });
});

test("a full store costs the longest draft, not all of them", async () => {
  const { ask, context } = await open();
  const { kv } = context.adapter;
  const set = kv.set.bind(kv);
  // A full store that doesn't complain: from 1000 characters of JSON on, the value isn't kept, and
  // the call resolves all the same.
  vi.spyOn(kv, "set").mockImplementation(async (key, value) => {
    if (JSON.stringify(value).length < 1000) await set(key, value);
  });
  const chapter = { id: "", index: 2, current: "城门", baseline: "" };
  const world = { current: "海".repeat(500), baseline: "山".repeat(500) };
  const outline = { current: "字".repeat(2000), baseline: "" };
  // The outline alone is over the limit and goes first. The world with 500 characters of text and
  // 500 of baseline is still too much, and without its baseline all that is left fits.
  await ask({ type: "syncDrafts", drafts: { docs: { outline, world }, chapters: [chapter], materials: [] } });
  // Of the world only what he began with was given up.
  const data = { docs: { world: { ...world, baseline: "" } }, chapters: [chapter], materials: [] };
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data });
});

test("a draft that a model wrote waits until the author has taken or dropped it, whatever becomes of the page", async () => {
  const { ask, controller, posted, store } = await open();
  const draft = (text: string) => ({ type: "docDraft", kind: "premise", text });
  await controller.sendDocDraft("premise", "草稿一");
  await controller.sendDocDraft("premise", "草稿二");
  await controller.sendDocDraft("premise", "别的书", "另一本");
  // No page has greeted yet, so nothing is posted; the drafts wait.
  expect(posted).toEqual([]);
  // The first two messages are the drafts and the state. Of two drafts for the same document only
  // the later is left, and the one for another book stays out.
  expect((await ask({ type: "ready" })).slice(2)).toEqual([draft("草稿二")]);
  // The draft can't be written to the disk this once. It must still reach the page, and the next
  // one too.
  vi.spyOn(store, "writeFile").mockRejectedValueOnce(new Error("ENOSPC"));
  await controller.sendDocDraft("premise", "草稿三");
  expect(posted.at(-1)).toEqual(draft("草稿三"));

  // The phone has ended the page; another one greets the host.
  expect((await ask({ type: "ready" })).slice(2)).toEqual([draft("草稿三")]);
  // Only this word from the page ends the waiting; having been shown isn't enough.
  await ask({ type: "docDraftSettled", kind: "premise" });
  expect((await ask({ type: "ready" })).slice(2)).toEqual([]);
});

test("the last word of a page that makes way is kept for its own book", async () => {
  const { controller, ask, page } = await open();
  const drafts = { docs: { world: { current: "新", baseline: "旧" } }, chapters: [], materials: [] };
  // The page no longer names a book, so the one given along with the message has to do.
  page.root = undefined;
  await controller.handleMessage({ type: "syncDrafts", drafts }, ROOT);
  page.root = ROOT;
  expect((await ask({ type: "ready" }))[0]).toEqual({ type: "drafts", data: drafts });
});

// Commands

test("an unknown command is refused, and its request answered once", async () => {
  const { ask } = await open();
  expect(await ask({ type: "command", command: "novel.captureIdea", reqId: "r1" })).toEqual([
    {
      type: "notice",
      level: "error",
      message: "宿主不认识命令 novel.captureIdea。若刚更新过代码，请刷新页面再试。",
    },
    { type: "operationDone", reqId: "r1" },
  ]);
  // `constructor` is a name that every plain object inherits. It must be refused like any unknown
  // command, with a notice and one `operationDone`.
  expect(await ask({ type: "command", command: "novel.constructor", reqId: "r2" })).toHaveLength(2);
});

test("a refused chapter keeps the idea that was meant for it", async () => {
  const { ask, notices, state } = await open();
  setInspirationHint(ROOT, "反派倒戈");
  await ask({ type: "ready" });
  // Stands for another task that is running. It is taken after the greeting and given back by the
  // cleanup.
  tryAcquireTaskLock();
  const answers = await ask({ type: "command", command: "novel.writeChapter", inspiration: "反派倒戈", reqId: "r1" });
  expect(notices.at(-1)?.text).toBe("另一个任务正在进行中，请等它结束后再试。");
  // The idea must survive in both places, in the state that the page shows and in the host's own
  // keeping, so that the author can try again.
  expect([state().pendingChapterInspiration, pendingInspirationHint(ROOT)]).toEqual(["反派倒戈", "反派倒戈"]);
  expect(answers).toContainEqual({ type: "operationDone", reqId: "r1", isRefused: true });
});

test.each([
  { type: "revise", kind: "chapter", id: "bbbbbbbb", index: 2, instruction: "收紧" },
  { type: "revise", kind: "world", instruction: "添一座城" },
  { type: "revise", kind: "outline", instruction: "加一章" },
  { type: "command", command: "novel.generateWorld", inspiration: "两座城" },
])("%o learns that another task has turned it away, and nothing else comes of it", async (message) => {
  const { ask, notices } = await open();
  tryAcquireTaskLock();
  // Compared as a whole: no other message may come along, and `isRefused` tells the page that
  // nothing was begun.
  expect(await ask({ ...message, reqId: "r" })).toEqual([{ type: "operationDone", reqId: "r", isRefused: true }]);
  expect(notices.map(({ text }) => text)).toEqual(["另一个任务正在进行中，请等它结束后再试。"]);
});

test.each([
  [{ command: "novel.openSearch", searchQuery: " 玉佩 " }, ["search", "玉佩"]],
  [{ command: "novel.openAssistant", quote: "  ", chapterIndex: 2 }, ["assistant"]],
  [
    { command: "novel.openAssistant", quote: "城门", chapterIndex: 2, chapterId: "x" },
    ["assistant", { quote: "城门", chapterIndex: 2 }],
  ],
  [{ command: "novel.openHistory", chapterId: "bbbbbbbb", chapterIndex: 0 }, ["history", { id: "bbbbbbbb" }]],
  [{ command: "novel.openExport" }, ["export"]],
])("%o leads out of the studio", async (message, place) => {
  const { ask, visited } = await open();
  // A search is trimmed, and a blank quote opens the assistant without one. Beside a quote only
  // the chapter's index goes along, and the history takes the id and leaves out an index of 0.
  expect(await ask({ type: "command", reqId: "r", ...message })).toEqual([{ type: "operationDone", reqId: "r" }]);
  expect(visited).toEqual([place]);
});

test.each([
  [{ type: "command", command: "novel.reviseOutlineVolume", volumeIndex: 0, instruction: " " }, "请先填写修改要求。"],
  [{ type: "command", command: "novel.recordReaderFeedback", volumeIndex: 0 }, "请先填写读者反馈。"],
  [{ type: "revise", kind: "world", instruction: "　" }, "请先填写修改要求。"],
  [{ type: "command", command: "novel.regenerateOutlineVolume" }, undefined],
])("%o runs nothing", async (message, said) => {
  const { ask, notices } = await open();
  // Nothing was refused by another task, so `isRefused` is missing here. The wide space of the
  // third case counts as blank too, and a volume that isn't named at all ends without a word.
  expect(await ask({ ...message, reqId: "r" })).toEqual([{ type: "operationDone", reqId: "r" }]);
  expect(notices.map(({ text }) => text)).toEqual(said ? [said] : []);
});

// Reading

test("the page reads chapters, and is told when there is nothing to read", async () => {
  const { ask, store } = await open();
  // Id and index disagree, and the id wins: the text is that of chapter 2. The answer repeats the
  // index as it was asked, so the page can match it to its question.
  expect(await ask({ type: "getChapter", id: "bbbbbbbb", index: 1 })).toEqual([
    { type: "chapter", id: "bbbbbbbb", index: 1, found: true, text: "正文二\n" },
  ]);
  expect(await ask({ type: "getChapter", id: "", index: 9 })).toMatchObject([{ found: false, text: "" }]);
  store.readTextMany = undefined;
  vi.spyOn(store, "readFile").mockRejectedValue(new Error("EIO (I/O error)"));
  // A chapter that can't be read is marked `isUnread`, which is something else than not found: the
  // page mustn't take it for an empty one.
  expect(await ask({ type: "getChapter", id: "cccccccc", index: 3 })).toMatchObject([
    { type: "notice", message: expect.stringContaining("「003-翻墙.md」这份文件读不出来") },
    { type: "chapter", id: "cccccccc", index: 3, isUnread: true },
  ]);
  expect(await ask({ type: "getMaterial", name: "兵器.md" })).toMatchObject([
    { type: "notice", message: "操作失败：「兵器.md」这份文件读不出来，请稍后重试。" },
  ]);
});

test("a chapter that was put between two others doesn't show its neighbour's text", async () => {
  // The new 序章 has no id and now stands first, while the file numbered 1 belongs to `aaaaaaaa`.
  // Going by the number alone would show that text under the wrong title.
  const outline = "# 雨夜\n\n## 卷\n\n### 序章\n\n### 开端 <!-- cid:aaaaaaaa -->\n";
  const { ask, state } = await open({ "outline.md": outline });
  expect(await ask({ type: "getChapter", id: "", index: 1 })).toMatchObject([{ found: false }]);
  await ask({ type: "ready" });
  expect(state().volumes?.[0]?.chapters.map(({ written }) => written)).toEqual([false, true]);
});

test("a place in a chapter that isn't written yet leads to the chapter's page", async () => {
  const { ask, notices } = await open({ "chapters/002-追兵.md": undefined });
  const place = { line: 0, character: 0, length: 0 };
  // The outline knows chapter 2 and its id even without a file, so there is a page to go to.
  // Chapter 12 is in neither, and only a notice comes.
  expect(await ask({ type: "openAt", index: 2, ...place })).toEqual([
    { type: "revealLocation", id: "bbbbbbbb", index: 2, ...place },
  ]);
  expect(await ask({ type: "openAt", index: 12, ...place })).toEqual([]);
  expect(notices.map(({ text }) => text)).toEqual(["找不到第 12 章的文件。"]);
});

test("materials are read by plain names only", async () => {
  const { ask } = await open({ "materials/人物.md": "甲", "materials/benchmarks/长夜/teardown-report.md": "乙" });
  expect(await ask({ type: "getMaterial", name: "人物.md" })).toMatchObject([{ found: true, text: "甲" }]);
  // An empty array here matches only an empty answer: a name that leads out of the folder gets no
  // reply at all, not even `found: false`.
  expect(await ask({ type: "getMaterial", name: "../novel.json.md" })).toMatchObject([]);
  expect(await ask({ type: "getMaterial", name: "人物.md", scope: "else" })).toEqual([]);
  const report = { type: "getMaterial", name: "拆书报告 · 长夜", benchmarkName: "长夜" };
  // Without a `benchmarkDoc` the teardown report is meant, and it comes as read-only. Another
  // document is given only if it is one of those known, so the last request below gets nothing.
  expect(await ask(report)).toMatchObject([{ benchmarkDoc: "teardown-report.md", text: "乙", readOnly: true }]);
  expect(await ask({ ...report, benchmarkName: "../.." })).toEqual([]);
  expect(await ask({ ...report, benchmarkDoc: "选章.json" })).toEqual([]);
});
