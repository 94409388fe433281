import { afterEach, expect, test, vi } from "vitest";
import type { Project } from "../../../src/platform/book/project.ts";
import { onProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { parseForeshadowLedger } from "./foreshadow-ledger.ts";
import { ledgerTextHash, parseLedgerSnapshot } from "./ledger-tracking.ts";
import {
  ledgerEditedSinceSnapshot,
  ledgerSnapshotStatus,
  readLedgerSnapshot,
  rebuildLedgerSnapshot,
  writeLedgerSnapshot,
} from "./ledger-tracking-file.ts";

const LEDGER = `## 伏笔：玉佩
- 状态：回收
- 埋设章：3
- 最近提及：30（第一次呼应）
- 回收章：30

## 悬念：谁是内鬼
- 状态：埋设
`;
const PATH = "书/.novel/ledger-tracking.json";

function book(ledger = LEDGER) {
  const fs = new MemoryFileStore({ "书/foreshadowing.md": ledger });
  const rawDocs = { foreshadowing: ledger };
  return { fs, root: "书", rawDocs, foreshadow: parseForeshadowLedger(ledger) } as unknown as Project & {
    fs: MemoryFileStore;
  };
}

afterEach(() => vi.useRealTimers());

test.each([
  ["", "811c9dc5"],
  ["玉佩", "c7f6cb7"],
  ["玉佩\n", "69982d87"],
])("the hash of %j", (text, hash) => expect(ledgerTextHash(text)).toBe(hash));

test("the snapshot file", async () => {
  vi.useFakeTimers({ now: Date.UTC(2031, 2, 4) });
  const project = book("## 玉佩\n- 埋设章：3");
  await writeLedgerSnapshot(project, { chapter: 12 });
  expect(project.fs.text(PATH)).toBe(`{
  "version": 1,
  "stateRevision": 1,
  "updatedAt": "2031-03-04T00:00:00.000Z",
  "lastCommittedChapter": 12,
  "ledgerHash": "${ledgerTextHash("## 玉佩\n- 埋设章：3")}",
  "entries": [
    {
      "title": "玉佩",
      "status": "埋设",
      "plantedAt": 3,
      "lastMentionAt": null,
      "resolvedAt": null
    }
  ]
}
`);
  await writeLedgerSnapshot(project, { ledgerText: LEDGER });
  expect(await readLedgerSnapshot(project)).toMatchObject({ stateRevision: 2, lastCommittedChapter: 12 });
  expect(await ledgerEditedSinceSnapshot(project, LEDGER)).toBe(false);
  expect(await ledgerEditedSinceSnapshot(project, `${LEDGER}\n`)).toBe(true);
});

test.each([
  ["not JSON", "{"],
  ["another version", '{"version":2,"ledgerHash":"a","entries":[]}'],
  ["no hash", '{"version":1,"entries":[]}'],
  ["an entry without a title", '{"version":1,"ledgerHash":"a","entries":[{"title":"玉佩"},{}]}'],
])("%s is no snapshot", (_, text) => expect(parseLedgerSnapshot(text)).toBeNull());

test("what the author changed by hand since the last chapter", async () => {
  const project = book();
  await writeLedgerSnapshot(project, { chapter: 30 });
  const edited = LEDGER.replace("回收\n", "铺垫\n").replace("谁是内鬼", "内鬼是谁");
  await project.fs.writeFile("书/foreshadowing.md", edited);
  expect(await ledgerSnapshotStatus(project)).toMatchObject({
    hasSnapshot: true,
    lastCommittedChapter: 30,
    snapshotEntries: 2,
    ledgerEntries: 2,
    drift: {
      changed: [{ title: "玉佩", field: "状态", from: "回收", to: "铺垫" }],
      added: ["内鬼是谁"],
      removed: ["谁是内鬼"],
      total: 3,
    },
    summary: "1 处字段不一致 · 新增 1 条 · 原有 1 条不在台账里（改名或删除）",
    editedSinceSnapshot: true,
  });
});

test("a clue and a question of the same title are no difference", async () => {
  const project = book("## 伏笔：玉佩\n- 埋设章：3\n\n## 悬念：玉佩\n- 状态：铺垫\n- 埋设章：10\n");
  await writeLedgerSnapshot(project);
  expect((await ledgerSnapshotStatus(project)).drift.total).toBe(0);
});

test("without a snapshot there is nothing to compare", async () => {
  expect(await ledgerSnapshotStatus(book())).toMatchObject({ hasSnapshot: false, ledgerEntries: 2, summary: "" });
  expect(await ledgerEditedSinceSnapshot(book(), "别的")).toBe(false);
});

test("a ledger that can't be read for a moment doesn't count as emptied", async () => {
  const project = book();
  await writeLedgerSnapshot(project);
  const before = project.fs.text(PATH);
  project.fs.beforeCall = ({ path }) => {
    if (path.endsWith("foreshadowing.md")) throw new Error("EIO");
  };
  expect((await ledgerSnapshotStatus(project)).drift.total).toBe(0);
  expect(await writeLedgerSnapshot(project)).toBeNull();
  expect(project.fs.text(PATH)).toBe(before);
});

test("a rebuild tells the author how it went", async () => {
  const project = book();
  const notices: string[] = [];
  const notify = { info: (text: string) => notices.push(text), warn: (text: string) => notices.push(text) };
  const ctx = { adapter: { notify } } as unknown as ProjectContext;
  const changed = vi.fn();
  const listener = onProjectChanged(changed);
  expect(await rebuildLedgerSnapshot(ctx, project)).toMatchObject({ hasSnapshot: true, stateRevision: 1 });
  project.fs.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("EIO");
  };
  await rebuildLedgerSnapshot(ctx, project);
  listener.dispose();
  expect(notices).toEqual([
    "台账快照已按当前台账重建：2 条 · 修订 1。台账内容没有被改动，后续自动回写会按这份快照对齐。",
    "台账快照重建失败（写盘出错），台账本身没有被改动。",
  ]);
  expect(changed).toHaveBeenCalledOnce();
});
