/*
 * Checks that commands stop before sending while the outline and the ledgers number the chapters
 * differently, and that the prompt uses the new numbers once the author agrees. Each command runs
 * twice on one book and draws on one list of answers: the first run is cancelled, the second goes
 * on to a request that is refused with 401. The order matters, because the second run relies on
 * the first having used up the single cancelling answer.
 */
import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { BOOK } from "../../../testing/written-book.ts";
import { renderDriftReport } from "../../checks/reports/drift-report.ts";
import { COMMAND_TABLE, type CommandArgs, type CommandHost, type CommandKey } from "./command-table.ts";

const FINDING = { chapterIndex: 2, kind: "冲突", detail: "城门开着", suggestion: "改成夜里" } as const;
const FILES = {
  "novel.json": '{"title":"雨夜"}',
  "premise.md": "# 创作要求\n\n## 一句话简介\n\n逃出城的人。\n\n## 故事形状\n\n谜题\n",
  // He typed a chapter in front of the second: files and ledgers have the old numbers still.
  "outline.md": BOOK["outline.md"].replace("### 第2章", "### 渡口\n\n船没来。\n\n### 第2章"),
  "recap.md": BOOK["recap.md"].replace("## 第3章", "## 第2章 追兵 ★★\n\n被追。\n\n## 第3章"),
  "outline-drift.md": renderDriftReport({
    ...{ recapFrom: 1, checkedThrough: 1, upcomingCount: 2, totalPending: 2 },
    items: [FINDING],
  }),
};

const COMMANDS: [CommandKey, CommandArgs?][] = [
  ["generateOutline"],
  ["regenerateOutlineVolume", { volumeIndex: 0 }],
  ["extendOutlineRange", { volumeIndex: 0 }],
  ["reviseOutlineVolume", { volumeIndex: 0, instruction: "收紧" }],
  ["rewriteChapterSynopsis", { chapterId: "cccccccc" }],
  ["regenChapterBeats", { chapterId: "cccccccc" }],
  ["generateVolumeSummary", { volumeIndex: 1 }],
  ["outlineSync"],
  ["generateExpectations"],
  ["extractLedger", { ledgerTargets: ["timeline"] }],
  ["syncCanon"],
];

test.each(COMMANDS)(
  "no model is told of a chapter by the number that another one has now: %s",
  async (key, args = {}) => {
    // A question that takes several answers gets all its choices, any other the first one.
    const agree = ({ kind, choices = [] }: Question) => (kind === "pickMany" ? choices : choices[0]);
    const book = await openBookAtWork({
      files: FILES,
      // The leading undefined cancels the first run; the eight that follow agree to whatever the
      // second one asks.
      replies: () => ({ status: 401, body: "the request is all that counts" }),
      answers: [undefined, ...Array<typeof agree>(8).fill(agree)],
    });
    const { context: ctx, openCandidates } = book;
    const host = { ctx, openCandidates, isBatchRunning: () => false } as Partial<CommandHost> as CommandHost;
    await COMMAND_TABLE[key].run(host, args);
    expect(book.told().at(-1)).toBe("已取消，没有发出请求，也不产生费用。");
    expect(book.requests).toEqual([]);

    await COMMAND_TABLE[key].run(host, args);
    const request: string = book.requests[0]?.body.messages[1].content;
    expect(request).toContain("第3章");
    // The pattern allows a space, "《" or "：" between number and title, so "第2章 追兵" and "第2章《追兵》"
    // both count as the old number.
    expect(request).not.toMatch(/第2章[ 《：]*追兵/);
  },
);
