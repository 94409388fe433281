import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { generateVolumeSummaryCommand } from "./volume-summary-command.ts";

test("the author picks the volume to sum up, and sees which of them are finished", async () => {
  const { context, author, read, told } = await openBookAtWork({
    replies: ["林舟出了城。"],
    answers: [({ choices }) => choices?.[0]],
  });
  await generateVolumeSummaryCommand(context);
  expect(author.questions[0]?.choices).toEqual(["第一卷 起（第1~3章 · 已写完 · 无摘要）"]);
  expect(read("volume-summaries.md")).toContain("林舟出了城。");
  expect(told()).toEqual(["「第一卷 起」的卷摘要已生成，写后面各卷时会带上它。"]);
});

test.each([0, 2, 1.5])("there is no volume %s", async (volumeIndex) => {
  const { context, told, requests } = await openBookAtWork();
  await generateVolumeSummaryCommand(context, { volumeIndex });
  expect(told()).toEqual(["找不到该卷（可能已被删除或合并），请刷新工作台后重试。"]);
  expect(requests).toEqual([]);
});
