import { expect, test } from "vitest";
import type { Fidelity } from "./outline-model.ts";
import { describeOutlineFrontier, outlineFrontier } from "./writing-frontier.ts";

const planned = (fidelity: Fidelity | undefined, ...indexes: number[]) =>
  indexes.map((index) => ({ index, ...(fidelity && { fidelity }) }));
const upTo = (last: number) => Array.from({ length: last }, (_, at) => at + 1);

test.each([
  [
    "two runs too far ahead",
    planned("detail", 30, ...upTo(20)),
    { written: 5, window: 10 },
    "细纲覆盖到第 30 章 · 已写第 5 章 · 进度落点第 15 章（往后看 10 章）——第16~20章、第30章 超出了可写范围（共 6 章细纲排得太远）。",
  ],
  [
    "chapters planned by their aim don't count",
    [...planned("detail", 1), ...planned("purpose", 2, 3)],
    { written: 0, window: 0 },
    "细纲覆盖到第 1 章 · 已写第 0 章 · 进度落点第 1 章（往后看 1 章）——在可写范围内，不用动。",
  ],
  ["no planning depth", planned(undefined, 1, 2), { written: 2 }, "大纲没有细纲标记，暂不判断进度落点。"],
])("writing frontier: %s", (_, chapters, options, line) =>
  expect(describeOutlineFrontier(outlineFrontier(chapters, options))).toBe(line),
);
