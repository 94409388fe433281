import { expect, test } from "vitest";
import { clearBrainstormSeed, getBrainstormSeed, setBrainstormSeed } from "./brainstorm-seed.ts";

test("each book has one seed, and using it up spares a newer one", () => {
  setBrainstormSeed("雨夜", `  ${"雨".repeat(600)}`);
  const used = getBrainstormSeed("雨夜");
  expect(used).toBe("雨".repeat(500));
  expect(getBrainstormSeed("constructor")).toBe("");
  setBrainstormSeed("雨夜", "新的");
  clearBrainstormSeed("雨夜", used);
  expect(getBrainstormSeed("雨夜")).toBe("新的");
  setBrainstormSeed("雨夜", " ");
  expect(getBrainstormSeed("雨夜")).toBe("");
});
