import { expect, test } from "vitest";
import { parseExpectations } from "../../project/ledgers/expectations.ts";
import { buildExpectationSeedPrompt, buildForeshadowSeedPrompt, EXPECTATION_SEED_ROLE } from "./ledger-seeds.ts";

test("the table that the role shows reads back with every cell in its column", () => {
  expect(parseExpectations(EXPECTATION_SEED_ROLE).entries).toEqual([
    {
      no: 1,
      title: "父亲当年为什么认罪",
      kind: "悬念",
      openedAt: 3,
      promise: "真相",
      strength: 3,
      dueAt: 15,
      status: "开",
      resolvedAt: null,
    },
  ]);
});

test("the request carries the turning points, each volume's end and the book's length", () => {
  const volumes = [
    { no: 1, title: "第一卷 风起", brief: "入局\n 结仇", lastHook: "他没死" },
    { no: 2, title: "第二卷 云涌", brief: "", lastHook: "" },
  ];
  const { user } = buildExpectationSeedPrompt("## 关键转折与伏笔\n\n族谱被换", volumes, 120);
  expect(user).toBe(`请把下面故事主线里的关键转折与各卷卷末钩子，整理成一份期待线台账。

## 故事主线 · 关键转折与伏笔
族谱被换

## 各卷走向与卷末钩子（读者被留在哪）
- 第1卷「第一卷 风起」：入局 结仇
  卷末钩子：他没死
- 第2卷「第二卷 云涌」：（未写）

## 全书规模
全书计划约 120 章，「最迟还」按这个上限估。

请按约定格式输出完整台账。`);
});

test("without turning points the story line itself goes along, and an unknown length is left out", () => {
  const { user } = buildExpectationSeedPrompt("## 主线梗概\n\n林远查族谱。");
  expect(user).toContain(
    "（主线未列出具体转折，请只依据主线梗概中明确的悬念提炼）\n\n## 故事主线 · 主线梗概\n林远查族谱。",
  );
  expect(user).not.toContain("全书规模");
});

test("the first clues come from the turning points, else from the story line", () => {
  expect(buildForeshadowSeedPrompt("## 主线梗概\n\n林远查族谱。\n\n## 关键转折与伏笔\n\n族谱被换").user).toBe(
    `请把下面故事主线里的关键转折与伏笔，展开成伏笔与悬念台账。

## 故事主线 · 关键转折与伏笔
族谱被换

请按约定格式输出完整台账。`,
  );
  expect(buildForeshadowSeedPrompt("## 主线梗概\n\n林远查族谱。").user).toContain(
    "（主线未列出具体伏笔，请只依据主线梗概中明确的转折提炼）\n\n## 故事主线 · 主线梗概\n林远查族谱。",
  );
});
