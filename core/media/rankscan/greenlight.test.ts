import { beforeAll, expect, test, vi } from "vitest";
import { EMPTY_STORY_ENGINE } from "../../market/story-engine.ts";
import { greenlightPrecheck, judgeGreenlight } from "../../market/topic/greenlight.ts";
import { setMarkup } from "../../text/markup.ts";

const WHOLE = "替父亲翻案，怕再写下一张假脉案";
const ENGINE = {
  ...EMPTY_STORY_ENGINE,
  protagonist: WHOLE,
  antagonist: WHOLE,
  differentiation: WHOLE,
  promise: WHOLE,
  logline: WHOLE.repeat(2),
  escalation: ["一", "二", "三"],
  sustainability: ["一", "二", "三"],
  mechanism: "验方",
  mechanismForm: "手稿",
  mechanismCost: "折寿",
  mechanismLimit: "一日一次",
  mechanismUses: ["一", "二", "三"],
};

let draw: (changes?: object, verdicts?: Record<string, string>) => string;
beforeAll(async () => {
  vi.stubGlobal("window", { acquireVsCodeApi: () => ({}) });
  const [{ drawGreenlight }, { desk }] = await Promise.all([import("./greenlight.ts"), import("./desk.ts")]);
  vi.unstubAllGlobals();
  draw = (changes, verdicts = {}) => {
    const precheck = greenlightPrecheck({ ...ENGINE, ...changes });
    desk.stitch = { ...desk.stitch, greenlightRubric: judgeGreenlight(precheck, verdicts) };
    const element = { innerHTML: "" };
    setMarkup(element as Element, drawGreenlight());
    return element.innerHTML;
  };
});

const PRAISE = "机制形态与代价/边界已交代";
const BLAME = "机制缺形态/代价/边界，或冲突用法不足 3 种。";

test("a mechanism that lacks a part isn't praised for it", () => {
  expect(draw()).toContain(PRAISE);
  const incomplete = draw({ mechanismForm: "" });
  expect(incomplete).toContain(BLAME);
  expect(incomplete).not.toContain(PRAISE);
});

test("the hint names the items that are in doubt", () => {
  const all = Object.fromEntries(greenlightPrecheck(ENGINE).items.map(({ key }) => [key, "pass"]));
  expect(draw({}, { ...all, antagonist: "doubt" })).toContain("硬门槛有存疑项：确认这些疑点");
  expect(draw({}, { ...all, logline: "doubt", promise: "doubt" })).toContain("软门槛存疑偏多：确认这些疑点");
});
