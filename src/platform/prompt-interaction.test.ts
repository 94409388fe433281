import { afterEach, expect, test, vi } from "vitest";
import { PromptInteraction } from "./prompt-interaction.ts";

const asked: string[] = [];

function answerWith(answer: string | null): PromptInteraction {
  asked.length = 0;
  vi.stubGlobal("prompt", (text: string) => {
    asked.push(text);
    return answer;
  });
  vi.stubGlobal("confirm", () => answer !== null);
  return new PromptInteraction();
}

afterEach(() => void vi.unstubAllGlobals());

test.each([
  ["2", "b"],
  [" c ", "c"],
  ["4", undefined],
  ["d", undefined],
  ["", undefined],
  [null, undefined],
])("picking with the answer %j gives %s", async (answer, item) => {
  expect(await answerWith(answer).pick(["a", "b", "c"])).toBe(item);
  expect(asked).toEqual(["请选择\n\n1. a\n2. b\n3. c"]);
});

test.each([
  ["3，1 1,x", ["c", "a"]],
  [" ", []],
  [null, undefined],
])("picking several with the answer %j gives %j", async (answer, items) => {
  expect(await answerWith(answer).pickMany(["a", "b", "c"])).toEqual(items);
});

test("a comparison is accepted only by choice, and never when it is only to look at", async () => {
  const diff = { label: "第3章", baseline: "", modified: "新" };
  const choices = await Promise.all(["1", "2", "3", null, "?"].map((answer) => answerWith(answer).diffConfirm(diff)));
  expect(choices).toEqual(["accept", "reject", "regenerate", "reject", "reject"]);
  expect(await answerWith("1").diffConfirm({ ...diff, readonly: true })).toBe("reject");
});

test("a secret is never typed in the open", async () => {
  expect(await answerWith("sk-1").input("API Key", "", "", { secret: true })).toBeUndefined();
  expect(asked).toEqual([]);
  expect(await answerWith("书").input("书名", "旧", "请输入")).toBe("书");
  expect(asked).toEqual(["书名\n（请输入）"]);
});

test("one choice is confirmed, none is no question", async () => {
  expect(await answerWith("").confirm("删除？", ["删除"])).toBe("删除");
  expect(await answerWith(null).confirm("删除？", ["删除"])).toBeUndefined();
  expect(await answerWith("").confirm("删除？", [])).toBeUndefined();
});
