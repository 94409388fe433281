import { expect, test } from "vitest";
import { CHAPTERS, openWritingDesk } from "../../../testing/writing-desk.ts";
import { INLINE_LEDGER_SEPARATOR } from "../../chapters/ledger/ledger-reply.ts";
import type { CommandHost } from "./command-table.ts";
import { writeChapter } from "./write-chapter.ts";

test("the author can go on while the new chapter is compared with the outline", async () => {
  const notes = "【前情提要】\n林舟出城。\n【人物状态】\n无\n【知情边界】\n无\n【伏笔台账】\n无";
  const desk = await openWritingDesk({
    chapters: [...CHAPTERS, { title: "渡口", id: "dddddddd", summary: "船夫不肯开船。" }],
    answers: ["accept", "accept"],
    replies: [
      "- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去",
      `他翻过了墙。\n${INLINE_LEDGER_SEPARATOR.text}\n${notes}`,
      { text: "", finishReason: null, ending: "silence" },
    ],
    settings: { driftDetectEvery: 1 },
  });
  const host = { ctx: desk.context, batch: desk.batch } as Partial<CommandHost> as CommandHost;
  await writeChapter(host, { chapterIndex: 3, skipInboxPrompt: true });
  expect(desk.told()).toEqual(["第3章已生成（6 字）。"]);
  await expect.poll(() => desk.sent().at(-1)?.user).toContain("第4章《渡口》：船夫不肯开船。");
});
