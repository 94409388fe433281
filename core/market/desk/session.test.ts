/*
 * Checks what a desk's session keeps across closing and opening. Most tests turn plain objects
 * into JSON and read them back through the real parser, so they see only what a file could hold.
 * Others take the state of a ranking desk in the middle of streaming, or run the writer against a
 * store that refuses calls.
 */
import { expect, test, vi } from "vitest";
import { createRankingDesk } from "../../../testing/ranking-desk.ts";
import { HOT_LIST_REPLY } from "../../../testing/reply-samples/market-samples.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { buildRankscanSession, capReportPool, parseRankscanSession } from "./session.ts";
import { SessionWriter } from "./session-file.ts";

/**
 * The version comes first, so a session passed in can still override it; members that are
 * undefined vanish in the JSON, as they do on the device.
 */
const parse = (session: object) => parseRankscanSession(JSON.stringify({ version: 1, ...session }));
const report = (title: string, saved = false) => ({ id: `r-${title}`, title, text: "稿", saved });
/**
 * One report per character, oldest first.
 */
const titles = (names: string, saved = false) => [...names].map((title) => report(title, saved));

// In the first case ten unsaved reports leave 12 - 10 = 2 places, which go to the last two stored
// ones. In the third, the later A inherits the position of the first, hence "AB" and not "BA".
test.each([
  ["unsaved reports go before stored ones", [...titles("ABCDEFGHIJ"), ...titles("一二三四五", true)], "ABCDEFGHIJ四五"],
  ["of sixteen the newest stay", titles("ABCDEFGHIJKLMNOP"), "EFGHIJKLMNOP"],
  ["a later report takes the earlier one's place", [...titles("AB"), report("A", true)], "AB"],
])("the pool has room for twelve: %s", (_, reports, kept) => {
  expect(
    capReportPool(reports)
      .kept.map(({ title }) => title)
      .join(""),
  ).toBe(kept);
});

test("whatever is missing in a stored workspace is empty, and what is no text is left out", () => {
  // Arrays must match in length here, so the blank report, the null and the engine without an
  // index are proven dropped. The count 99.5 is floored to 99, then capped at 8.
  const loaded = parse({
    reports: [
      report("甲"),
      { id: "r9", title: "空", text: " " },
      { ...report("乙"), entry: { title: "乙", genre: 5 } },
      null,
    ],
    engines: [{ index: 2, title: "夜行方", escalation: ["封铺", 3], structure: { shape: "谜题" } }, { title: "无号" }],
    premiseVersions: [{ id: "pv4", text: "稿" }],
    lastRequest: { reports: [], primary: "r1" },
    devPackInspiration: { count: 99.5, text: "借" },
  });
  expect(loaded?.session).toMatchObject({
    reports: [
      { title: "甲", entry: { title: "甲" } },
      { title: "乙", entry: { title: "乙" } },
    ],
    engines: [
      {
        ...EMPTY_STORY_ENGINE,
        index: 2,
        title: "夜行方",
        escalation: ["封铺"],
        structure: { ...EMPTY_STORY_ENGINE.structure, shape: "谜题" },
      },
    ],
    selectedEngineIndex: -1,
    premiseVersionSeq: 4,
    lastRequest: undefined,
    devPackInspiration: { count: 8, text: "借" },
  });
});

test("a pack that an earlier version kept by itself is found", () => {
  expect(parse({ bible: "## 主角", world: 5 })?.session.developed.texts).toEqual({ bible: "## 主角" });
});

test("a page that dies leaves what had arrived of a report and of a list", async () => {
  const { work } = await createRankingDesk();
  work.panel.setScanStreaming();
  work.panel.appendScanDelta(`${HOT_LIST_REPLY}\n- 《丙`);
  expect(parse(buildRankscanSession(work))?.session.hotList?.entries).toMatchObject([
    { title: "甲书" },
    { title: "乙书" },
  ]);
  // A report in progress is kept only while its state is streaming, so the failure below removes
  // it.
  work.arriving = { title: "甲书", genre: "古言" };
  work.panel.setTeardownStreaming("甲书");
  work.panel.appendTeardownDelta("## 题材定位");
  const { session } = parse(buildRankscanSession(work)) ?? {};
  expect(session?.arriving).toEqual({ entry: { title: "甲书", genre: "古言" }, text: "## 题材定位" });
  work.panel.teardownFailed("已取消。", true);
  expect(parse(buildRankscanSession(work))?.session.arriving).toBeUndefined();
});

test("what a full device didn't take is written as soon as there is room, and the author hears of it once", async () => {
  const { work, store } = await createRankingDesk();
  const failures: unknown[] = [];
  const writer = new SessionWriter(store, undefined, "", (error) => failures.push(error));
  store.beforeCall = () => {
    throw new Error("存储空间不足。");
  };
  // Faked before the first save, so that the retry timer is caught; promises still run for real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  for (const _ of ["a step", "the next one"]) {
    writer.save(() => buildRankscanSession(work));
    expect(await writer.settled()).toBe(false);
  }
  store.beforeCall = undefined;
  vi.runAllTimers();
  vi.useRealTimers();
  expect([await writer.settled(), failures.length]).toEqual([true, 1]);
  expect(parseRankscanSession(store.text(".novel/topic-session.json") ?? "")).not.toBeNull();
});

// The highest of 2, 7 and 9 wins; "evil-99" has no known prefix and counts as 0.
test("a new report never gets the number of an old one", () => {
  const reports = ["r7", "seed-9", "evil-99"].map((id) => ({ ...report(id), id }));
  expect(parse({ reportSeq: 2, reports })?.session.reportSeq).toBe(9);
});

test.each(["", "[]", '{"version":2}', '{"version":1'])("no workspace: %j", (text) => {
  expect(parseRankscanSession(text)).toBeNull();
});
