import { expect, test } from "vitest";
import {
  appendInspirationHint,
  clearInspirationHint,
  pendingInspirationHint,
  setInspirationHint,
} from "./pending-inspiration.ts";

test("ideas gather, each on its line, until the chapter is begun", () => {
  appendInspirationHint("书", " 甲 ");
  appendInspirationHint("书", "  ");
  appendInspirationHint("书", "乙");
  expect([pendingInspirationHint("书"), pendingInspirationHint("别的书")]).toEqual(["甲\n乙", ""]);
  setInspirationHint("书", "字".repeat(1990));
  appendInspirationHint("书", "多出来的一段文字，放不下了");
  expect(pendingInspirationHint("书")).toHaveLength(2000);
  clearInspirationHint("书");
  expect(pendingInspirationHint("书")).toBe("");
});
