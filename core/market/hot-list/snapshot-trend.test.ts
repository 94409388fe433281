/*
 * Checks the path from rendered snapshot texts through scope and book parsing to digests, trend
 * sentences and the feasibility verdict. Lists are built with the real renderer, so a change to
 * the stored format that the parsers don't follow shows up here. The expected sentences are
 * compared whole, which ties them to the thresholds and wording in the trend code.
 */
import { expect, test } from "vitest";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { engineFeasibility } from "./engine-feasibility.ts";
import { parseSnapshotScope, snapshotFileScopeLabel, snapshotScopeLine } from "./scan-scope.ts";
import { renderSnapshotMaterial, type SnapshotDoc } from "./snapshot-text.ts";
import { buildSnapshotDigests, buildSnapshotTrend } from "./snapshot-trend.ts";

const FANQIE = { platform: "番茄", channel: "female" } as const;

/** Each book as "甲:古言", or its title alone. */
function snapshot(date: string, books: string, scope: object = FANQIE, seq = 1): SnapshotDoc {
  const entries = books.split(" ").map((book) => {
    const [title = "", genre] = book.split(":");
    return { title, ...(genre && { genre }) };
  });
  // The overview has the shape of a book line. If lines above the book heading were counted, 甲
  // would be taken from it first and lose its genre.
  return { date, seq, text: renderSnapshotMaterial(date, "- 《甲》领跑", entries, scope) };
}

/**
 * Not in date order, so the results rest on the sorting in `readSnapshots`.
 */
const HISTORY = [
  snapshot("2026-05-15", "甲:古言 丁:古言 己:种田 庚:种田 辛:种田"),
  snapshot("2026-05-01", "甲:古言 乙:古言 丙:悬疑"),
  snapshot("2026-05-10", "某书:玄幻", { platform: "起点", channel: "male" }),
  snapshot("2026-05-08", "甲:古言 乙:古言 丁:古言"),
];

test("lists of one scope show what stays, what is crowded and what came once", () => {
  // Three lists share the newest scope. 古言 counts 2, 3, 2 and so is steady; 种田 counts 0, 0, 3,
  // which is 3 of 5 books.
  const trend = buildSnapshotTrend(HISTORY);
  expect(trend.headline).toBe(
    "「番茄 · 女频」口径 3 份快照（2026-05-15）：古言连续 3 期有货；种田本期占 60%（偏热）；《丙》只露一次脸。",
  );
  expect(trend.validatedBooks).toEqual([{ title: "甲", periods: 3, streak: 3, genre: "古言" }]);
  // A digest looks only at its direct neighbour: 05-15 follows a list of another scope and is
  // compared with nothing, though the trend does set it beside 05-08.
  expect(buildSnapshotDigests(HISTORY).map(({ date, comparedWith }) => [date, comparedWith])).toEqual([
    ["2026-05-15", undefined],
    ["2026-05-10", undefined],
    ["2026-05-08", "2026-05-01"],
    ["2026-05-01", undefined],
  ]);
});

const series = (...lists: string[]) => lists.map((books, day) => snapshot(`2026-05-0${day + 1}`, books));

// A genre has cooled only after a run of three lists: counts 1, 1, 1, 0 qualify, 1, 1, 0 don't.
// Books are named as lasting only when no genre finding exists.
test.each([
  ["nothing stored", [], "还没有榜单快照：扫完榜存一份，趋势就从这个点开始记。"],
  [
    "one of its scope",
    [
      snapshot("2026-05-02", "甲"),
      snapshot("2026-05-01", "乙", {}),
      snapshot("2026-05-01", "乙", { track: "悬疑" }, 2),
    ],
    "「番茄 · 女频」这个口径只有 1 份快照：同口径再存一份，才能看出谁在榜上留住了。另有 2 份别的口径（不限、悬疑），不参与比较。",
  ],
  ["a genre that has gone", series("甲:古言", "甲:古言", "甲:古言", "乙"), "4 份快照（2026-05-04）：古言已清零。"],
  [
    "a genre that was never steady",
    series("甲:古言", "甲:古言", "乙"),
    "3 份快照（2026-05-03）：榜单还没形成稳定连续，先按题材储备。",
  ],
  ["books alone", series("甲 乙", "甲 乙", "甲 乙"), "3 份快照（2026-05-03）：《甲》《乙》连续 3 期在榜。"],
])("the sentence for %s", (_, docs, headline) => {
  expect(buildSnapshotTrend(docs).headline).toBe(headline);
});

// Only the first "=" separates key from value, so `a=b` survives. Blank values and 不限 both come
// back as no limit.
test.each([
  ["口径：平台=不限｜频道=不限｜赛道=不限", {}, "不限"],
  ["> 口径: 平台=a=b|频道=female|赛道=", { platform: "a=b", channel: "female" }, "a=b · 女频"],
  ["没有这一行", {}, "未标注"],
  [snapshotScopeLine({ track: "古言｜宅斗" }), { track: "古言／宅斗" }, "古言／宅斗"],
])("the scope in %s", (line, scope, label) => {
  expect(parseSnapshotScope(`# 榜单\n${line}\n`)).toEqual(scope);
  expect(snapshotFileScopeLabel(line)).toBe(label);
});

test("an idea is judged by the genre that names it most exactly", () => {
  // 都市 goes from 1 book to 2, while 都市异能 is counted apart with 1.
  const trend = buildSnapshotTrend(series("甲:都市", "甲:都市 乙:都市 丙:都市异能/系统流"));
  const verdict = (genre: string) => engineFeasibility({ ...EMPTY_STORY_ENGINE, genre }, trend)?.reasons;
  expect(verdict("都市异能")?.[0]).toContain("同方向 1 本");
  expect(verdict("都市")).toContain("同口径上一期在涨");
  expect(verdict("种田")?.[0]).toContain("没有同方向的书");
  expect(engineFeasibility(EMPTY_STORY_ENGINE, buildSnapshotTrend([]))).toBeUndefined();
});
