import { expect, test } from "vitest";
import { serializeProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import { BOOK } from "../../../testing/written-book.ts";
import { renderDriftReport } from "../../checks/reports/drift-report.ts";
import { outlineSyncSnapshotRestore, outlineSyncSnapshotView } from "./outline-snapshots.ts";
import { outlineSyncFromReports } from "./write-back.ts";

const idle = () => false;
const START = "开始回写";
const DRIFT = renderDriftReport({
  ...{ recapFrom: 1, checkedThrough: 1, upcomingCount: 2, totalPending: 2 },
  items: [{ chapterIndex: 2, kind: "冲突", detail: "城门早就开了", suggestion: "改成夜里偷开城门" }],
});
const REVISED =
  "## 第一卷 起\n\n### 第1章 开端\n林舟进城。\n\n### 第2章 追兵\n夜里偷开城门。\n\n### 第3章 翻墙\n翻墙而出。";
const tickAll = ({ choices = [] }: { choices?: readonly string[] }) => [...choices];

const snapshotOf = (day: number) => `.novel/outline-sync/outline-2026010${day}-120000-000.md`;
const FIVE = Object.fromEntries([1, 2, 3, 4, 5].map((day) => [snapshotOf(day), `# 雨夜 ${day}`]));
const entryOf = (snapshot: string, at = "2026-01-05T12:00:00.000Z") => ({
  ...{ at, sources: ["drift"], from: 2, to: 2, applied: 1, items: ["第2章·冲突：甲"] },
  snapshot,
});

async function desk({ files, ...options }: WorkOptions = {}, meta: object = {}) {
  const record = { ...JSON.parse(BOOK["novel.json"]), ...meta };
  const book = await openBookAtWork({
    files: { "outline-drift.md": DRIFT, "novel.json": serializeProjectMeta(record), ...files },
    ...options,
  });
  const snapshots = () =>
    Object.keys(book.store.snapshot())
      .filter((path) => path.includes("/outline-sync/"))
      .map((path) => path.slice("雨夜/".length));
  return { ...book, snapshots, meta: () => JSON.parse(book.read("novel.json") ?? "") };
}

test("a finding is worked into the outline, logged, and offered no more", async () => {
  const book = await desk({ files: FIVE, replies: [REVISED], answers: [tickAll, START, "accept"] });
  await outlineSyncFromReports(book.context, idle);
  expect(book.author.questions[0]?.choices).toEqual(["1. [高·漂移·冲突] 第2章（第2章）：城门早就开了"]);
  expect(book.read("outline.md")).toContain("夜里偷开城门。");
  const { outlineSyncLog, outlineSyncPending } = book.meta();
  expect(outlineSyncLog).toMatchObject([
    { sources: ["drift"], from: 2, to: 2, applied: 1, items: ["第2章·冲突：城门早就开了"] },
  ]);
  expect(book.read(outlineSyncLog[0].snapshot)).toBe(BOOK["outline.md"]);
  expect(outlineSyncPending).toBeUndefined();
  // The oldest made room.
  expect(book.snapshots()).toHaveLength(5);
  expect(book.snapshots()).not.toContain(snapshotOf(1));

  await outlineSyncFromReports(book.context, idle);
  expect(book.told().at(-1)).toBe("检测报告里没有待回写的提案（其余条目已忽略或判定正常）。");
});

test("a write-back that puts a chapter in front leaves the other findings with their chapters", async () => {
  const drift = `${DRIFT}- 第3章｜微调｜墙已经塌了｜建议：改成走缺口\n`;
  const revised = REVISED.replace("### 第1章", "### 第1章 楔子\n下雨。\n\n### 第2章").replace("2章 追", "3章 追");
  const book = await desk({
    files: { "outline-drift.md": drift },
    replies: [revised.replace("3章 翻", "4章 翻")],
    answers: [({ choices = [] }) => choices.slice(0, 1), START, "accept", "继续", undefined],
  });
  await outlineSyncFromReports(book.context, idle);
  await outlineSyncFromReports(book.context, idle);
  expect(book.author.questions.at(-1)?.choices).toEqual(["1. [微调·漂移·微调] 第4章（第4章）：墙已经塌了"]);
});

test("findings that can't be read are not said to be none, and no new check is offered for them", async () => {
  const book = await desk();
  book.store.beforeCall = ({ path }) => {
    if (path.endsWith("outline-drift.md")) throw new Error("设备忙");
  };
  await outlineSyncFromReports(book.context, idle);
  expect(book.told()).toEqual(["检测报告读不出来，请重试。"]);
});

test("a rejected write-back costs no snapshot and stays on offer, whatever he typed meanwhile", async () => {
  const book = await desk({ files: FIVE, answers: [tickAll, START, "reject", undefined] });
  const edited = BOOK["outline.md"].replace("林舟进城。", "林舟进城，丢了马。");
  book.provider.answer(() => {
    void book.store.writeFile("雨夜/outline.md", edited);
    return REVISED;
  });
  await outlineSyncFromReports(book.context, idle);
  expect(book.snapshots()).toEqual(Object.keys(FIVE));
  expect(book.meta()).not.toHaveProperty("outlineSyncPending");
  expect(book.meta()).not.toHaveProperty("outlineSyncLog");
  await outlineSyncFromReports(book.context, idle);
  expect(book.author.questions.at(-1)?.choices).toHaveLength(1);
});

const pendingAt = (snapshot: string) => ({
  outlineSyncPending: { at: "2026-01-05T12:00:00.000Z", snapshot, ids: ["sync:drift:x"], log: entryOf(snapshot) },
});

test.each([
  ["the outline had changed", "旧大纲", snapshotOf(5), "上次回写已落盘但记录未写完", ["sync:drift:x"], true],
  ["it had not", BOOK["outline.md"], snapshotOf(5), "上次回写未落盘", [], false],
  ["the snapshot is gone", undefined, snapshotOf(5), "上次回写的中断记录无法核验", [], false],
  ["the record names another file", undefined, "outline.md", "上次回写的中断记录无法核验", [], false],
  ["it climbs out of its folder", undefined, ".novel/outline-sync/../x.md", "上次回写的中断记录无法核验", [], false],
])("an interrupted write-back is settled first: %s", async (_, text, snapshot, notice, ignored, kept) => {
  const files = { [snapshotOf(5)]: text };
  const book = await desk({ files, answers: [undefined] }, pendingAt(snapshot));
  await outlineSyncFromReports(book.context, idle);
  expect(book.told()[0]).toContain(notice);
  expect(book.read("outline.md")).toBe(BOOK["outline.md"]);
  expect(book.meta().ignoredIssues).toEqual(ignored);
  expect(book.meta()).not.toHaveProperty("outlineSyncPending");
  expect(book.snapshots()).toHaveLength(kept ? 1 : 0);
});

test("dismissals of findings that are gone go with them, but not when a report can't be read", async () => {
  const book = await desk({ answers: [undefined, undefined] }, { ignoredIssues: ["sync:deviation:old", "lint:x"] });
  book.store.beforeCall = ({ path }) => {
    if (path.endsWith("canon-deviation.md")) throw new Error("busy");
  };
  await outlineSyncFromReports(book.context, idle);
  expect(book.meta().ignoredIssues).toHaveLength(2);
  book.store.beforeCall = undefined;
  await outlineSyncFromReports(book.context, idle);
  expect(book.meta().ignoredIssues).toEqual(["lint:x"]);
});

test("nothing to write back yet: the check that would find something is one tap away", async () => {
  const book = await desk({ files: { "outline-drift.md": undefined }, answers: [undefined] });
  await outlineSyncFromReports(book.context, idle);
  expect(book.author.questions[0]?.choices).toEqual(["立即体检"]);
  await outlineSyncFromReports(book.context, () => true);
  expect(book.told()).toEqual(["批量生成进行中，请等批量结束或先停止批量，再回写大纲。"]);
});

const OLD = BOOK["outline.md"].replace("林舟进城。", "林舟出城。");
const restorable = (text: string) => ({ files: { [snapshotOf(5)]: text } });
const log = { outlineSyncLog: [entryOf(snapshotOf(5))] };
const at = { snapshotAt: "2026-01-05T12:00:00.000Z" };

test("an earlier outline comes back, and the present one is kept in its place", async () => {
  const book = await desk({ ...restorable(OLD), answers: [undefined, "accept"] }, log);
  await outlineSyncSnapshotView(book.context, at);
  await outlineSyncSnapshotRestore(book.context, idle, at);
  expect(book.read("outline.md")).toBe(OLD);
  expect(book.project.outline.volumes[0]?.chapters[0]?.summary).toBe("林舟出城。");
  const kept = book.snapshots().find((path) => path !== snapshotOf(5)) ?? "";
  expect(book.read(kept)).toBe(BOOK["outline.md"]);
  expect(book.author.questions[1]?.diff).toMatchObject({ canRegenerate: false });
  expect(book.leftovers()).toEqual([]);
});

test.each([
  [
    "other chapters, and he thinks again",
    OLD.replace("第3章 翻墙 <!-- cid:cccccccc -->", "第3章 翻墙"),
    ["取消"],
    "已取消恢复，大纲保持原样。",
  ],
  ["no chapter headings", "## 第一章\n\n甲", [], "该快照缺少三级章节结构"],
  ["nothing to restore", BOOK["outline.md"], [], "快照与当前大纲一致，无需恢复。"],
])("a snapshot with %s changes nothing", async (_, text, answers, notice) => {
  const book = await desk({ ...restorable(text), answers }, log);
  await outlineSyncSnapshotRestore(book.context, idle, at);
  expect(book.read("outline.md")).toBe(BOOK["outline.md"]);
  expect(book.told()).toEqual([expect.stringContaining(notice)]);
});

test("what he saves while he compares is not written over", async () => {
  const book = await desk({ ...restorable(OLD) }, log);
  const edited = BOOK["outline.md"].replace("城门落锁。", "城门开着。");
  book.author.expect(async () => {
    await book.store.writeFile("雨夜/outline.md", edited);
    return "accept";
  });
  await outlineSyncSnapshotRestore(book.context, idle, at);
  expect(book.read("outline.md")).toBe(edited);
  expect(book.told()).toEqual(["大纲在确认期间被外部修改，请重新执行。"]);
});

test.each([
  ["an entry that points elsewhere", entryOf("chapters/001-开端.md"), "快照记录不存在或已损坏"],
  ["a file that was cleared away", entryOf(snapshotOf(1)), "快照文件已丢失"],
])("a snapshot that can't be shown: %s", async (_, entry, notice) => {
  const book = await desk({}, { outlineSyncLog: [entry] });
  await outlineSyncSnapshotView(book.context, at);
  expect(book.told()).toEqual([expect.stringContaining(notice)]);
});
