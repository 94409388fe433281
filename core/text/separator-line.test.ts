import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { separatorLine } from "./separator-line.ts";

const ledger = separatorLine("正文", "章后记账");

test.each([
  ["as asked for", "他走了。\n【——正文结束，以下为章后记账——】\n账", "【——正文结束，以下为章后记账——】"],
  ["hyphens and an ASCII comma", "【--正文结束,以下为章后记账--】", "【--正文结束,以下为章后记账--】"],
  ["blanks, and no dash", "【 正文结束 、 以下为章后记账 】", "【 正文结束 、 以下为章后记账 】"],
  [
    "the exact line goes before an earlier likeness",
    "【正文结束以下为章后记账】甲【——正文结束，以下为章后记账——】",
    "【——正文结束，以下为章后记账——】",
  ],
  [
    "in bold: the stars belong to it",
    "他走了。\n**【——正文结束，以下为章后记账——】** \n账",
    "**【——正文结束，以下为章后记账——】** ",
  ],
  [
    "in the quotation marks in which it was told",
    "他走了。\n「【——正文结束，以下为章后记账——】」\n账",
    "「【——正文结束，以下为章后记账——】」",
  ],
  ["other dashes, and no brackets", "他走了。\n──正文结束，以下为章后记账──\n账", "──正文结束，以下为章后记账──"],
  [
    "between rules",
    "他走了。\n\n---\n【 —— 正文结束，以下为章后记账 —— 】\n---\n账",
    "---\n【 —— 正文结束，以下为章后记账 —— 】\n---",
  ],
  ["its words in somebody's mouth", "他念道：正文结束，以下为章后记账。", undefined],
  ["that of another section", "【——正文结束，以下为设定补丁——】", undefined],
])("separator line: %s", (_, reply, found) => {
  const place = ledger.find(reply);
  expect(place && reply.slice(place.start, place.end)).toBe(found);
});

test("a run of blanks inside a broken line is no reason to wait", async () => {
  expect(await cpuTime(() => ledger.find(`【——正文结束${" ".repeat(100_000)}`))).toBeLessThan(500);
});
