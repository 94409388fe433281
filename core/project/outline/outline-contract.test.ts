import { expect, test } from "vitest";
import {
  type ContractChapter,
  checkOutlineContract,
  contractGapMessage,
  contractWarnMessage,
} from "./outline-contract.ts";
import type { Fidelity } from "./outline-model.ts";

const beat = (extra = "约700字") => `- 节拍：雨夜闯关 ｜ 目标：出城 ｜ 冲突：城门落锁 ｜ 结果：翻墙而出 ｜ ${extra}`;
const chapter = (fidelity: Fidelity | undefined, ...lines: string[]): ContractChapter => ({
  index: 3,
  title: "翻墙",
  summary: lines.join("\n"),
  hook: "悬念未解｜门开了",
  ...(fidelity && { fidelity }),
});
const fields = (findings: readonly { field: string }[]) => findings.map(({ field }) => field);

test.each([
  ["only an aim", chapter("purpose", "梗概"), true, ["章纲精度"]],
  ["a summary is enough for 细纲", chapter("detail", "梗概"), true, []],
  ["成稿 needs beats", chapter("ready", "梗概"), false, ["场景节拍"]],
  ["without a stated depth the setting decides", chapter(undefined, "梗概"), true, ["场景节拍"]],
  ["and may not ask for beats", chapter(undefined, "梗概"), false, []],
  ["nothing at all", chapter("ready"), true, ["场景节拍", "本章总梗概"]],
  ["beats without a summary", chapter("ready", beat()), true, ["本章总梗概"]],
  ["a beat with holes", chapter("ready", "梗概", beat(), "- 节拍：目标：出城"), true, ["第2拍"]],
])("gaps: %s", (_, planned, expectBeats, expected) => {
  const check = checkOutlineContract(planned, { targetWords: 3000, expectBeats });
  expect(fields(check.gaps)).toEqual(expected);
  expect(check.ok).toBe(expected.length === 0);
});

test.each([
  ["30 % off is within 30 %", [beat("约600字"), beat("约700字"), beat("约800字")], 30, []],
  ["30 % off is beyond 20 %", [beat("约600字"), beat("约700字"), beat("约800字")], 20, ["逐拍字数"]],
  ["a range is no word target", [beat("600-800字")], 20, ["字数目标"]],
  ["two marks of a kind", [beat("爽点 ｜ 低谷"), beat("爽点 ｜ 低谷")], 30, ["爽点", "低谷"]],
  ["seven beats", Array.from({ length: 7 }, () => beat("")), 30, ["节拍数"]],
])("warnings: %s", (_, beats, tolerancePercent, expected) => {
  const check = checkOutlineContract(chapter("ready", "梗概", ...beats), { targetWords: 3000, tolerancePercent });
  expect(fields(check.warns)).toEqual(expected);
});

test("the words that miss the target are named", () => {
  const planned = chapter("ready", "梗概", beat("约600字"), beat("约700字"), beat("约800字"));
  const check = checkOutlineContract(planned, { targetWords: 3000, tolerancePercent: 20 });
  expect(contractWarnMessage(check)).toBe(
    "第3章细纲提示：逐拍字数合计 2100 字，与每章目标 3000 字差 30%（容差 20%）：成章会按拍推进，可能整体偏短。",
  );
});

test.each([
  [1, "detail", "第1章没有章末钩子"],
  [2, "detail", ""],
  [2, "ready", "本章没写章末钩子"],
  [2, undefined, ""],
] as const)("the hook of chapter %i at %s", (index, fidelity, expected) => {
  const check = checkOutlineContract({ ...chapter(fidelity, "梗概", beat()), index, hook: "" }, { targetWords: 3000 });
  expect(check.warns.map(({ message }) => message.startsWith(expected))).toEqual(expected ? [true] : []);
});

test("six gaps are listed, the rest is counted", () => {
  const check = checkOutlineContract(chapter("ready", ...Array(8).fill("- 节拍：甲")), { targetWords: 3000 });
  const lines = contractGapMessage(check).split("\n");
  expect(lines[0]).toBe("第3章《翻墙》的细纲还缺 9 项：");
  expect(lines[2]).toBe("· 第1拍缺 目标、冲突、结果");
  expect(lines.slice(7, 9)).toEqual(["· …另有 3 项", ""]);
});
