import { expect, test } from "vitest";
import { commandArgs } from "./command-args.ts";

test("the form that the author has filled arrives whole, however long it is", () => {
  const instruction = `## 主角\n${"沈".repeat(5000)}\n## 写作口径\n平台：番茄`;
  expect(commandArgs("novel.generatePremise", { instruction })).toEqual({ args: { instruction } });
});
