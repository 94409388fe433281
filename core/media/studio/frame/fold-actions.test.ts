import { expect, test } from "vitest";
import { type BarPiece, foldActions } from "./fold-actions.ts";

const action = (label: string, more: object = {}): BarPiece => ({ kind: "action", label, action: "x", ...more });
const group = (label: string, more: object = {}): BarPiece => ({
  kind: "group",
  label,
  entries: [{ kind: "action", label: "签约评估…", action: "x" }],
  ...more,
});

test.each([
  [
    "the only one that could fold stays",
    [action("批量生成全部", { primary: true }), action("停止")],
    ["批量生成全部", "停止"],
    [],
  ],
  ["two go, and lose the signs of their buttons", [action("编辑"), action("AI 体检 ▾")], [], ["编辑", "AI 体检"]],
  [
    "what leads back stays in reach",
    [action("返回", { pinned: true }), action("甲"), group("文档 ▾")],
    ["返回"],
    ["甲", "文档"],
  ],
])("%s", (_, pieces, shown, folded) => {
  const bar = foldActions(pieces);
  expect([bar.shown.map(({ label }) => label), bar.folded.map(({ label }) => label)]).toEqual([shown, folded]);
});

test("the entries of a menu that rests do so wherever they stand", () => {
  const { folded } = foldActions([action("甲"), group("评估 ▾", { disabled: true })]);
  expect(folded[1]).toMatchObject({ entries: [{ disabled: true }] });
});
