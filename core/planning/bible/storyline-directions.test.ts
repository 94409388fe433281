import { expect, test } from "vitest";
import { buildSynopsisDirectionVariants } from "./storyline-directions.ts";

test.each([
  ["玄幻", ["对抗", "揭秘", "关系"]],
  [" ", ["规则", "对抗", "揭秘"]],
])("the directions of the genre %j", (genre, drivers) => {
  const variants = buildSynopsisDirectionVariants({ system: "编辑", user: "写主线" }, genre);
  expect(variants.map(({ user }) => /以「(..)」为主驱动/.exec(user)?.[1])).toEqual(drivers);
  expect(variants.every(({ system, user }) => system === "编辑" && user.startsWith("写主线\n\n## 本次候选方向"))).toBe(
    true,
  );
});
