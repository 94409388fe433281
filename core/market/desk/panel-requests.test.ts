import { expect, test } from "vitest";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { parseCharacterBible } from "../topic/character-bible.ts";
import { greenlightPrecheck } from "../topic/greenlight.ts";
import { readRankscanRequest } from "./panel-requests.ts";
import { EMPTY_RESEARCH, type ResearchState } from "./research-protocol.ts";
import { EMPTY_STITCH, type StitchState } from "./stitch-protocol.ts";

interface Moment {
  research?: Partial<ResearchState>;
  stitch?: Partial<StitchState>;
  mode?: "book";
}

const read = (message: object, { research, stitch, mode }: Moment = {}) =>
  readRankscanRequest(message, {
    research: { ...EMPTY_RESEARCH, ...research },
    stitch: { ...EMPTY_STITCH, ...stitch },
    mode: mode ?? "topic",
  });

const engines = [1, 2].map((index) => ({ ...EMPTY_STORY_ENGINE, index }));
const chosen = { candidates: engines, selected: 1 };
const busy = { busy: true };
const [list, draft] = [{ entries: [{ title: "甲" }] }, { index: -2, title: "乙", saved: false }];
const reading = { ...EMPTY_RESEARCH.teardown, state: "streaming" as const };

test.each([
  [
    "a stage that runs refuses",
    { type: "scan" },
    { stitch: { stageRun: 2 } },
    "阶段 2 还在跑：等它结束再操作（这次点击没有提交）。",
  ],
  ["no engine", { type: "stitch-bible" }, {}, "引擎选择已失效：先回阶段 1 点「选这个引擎」，再生成人物圣经。"],
  [
    "no engine comes before a running step",
    { type: "stitch-premise" },
    { stitch: busy },
    "引擎选择已失效：先回阶段 1 点「选这个引擎」，再生成创作要求。",
  ],
  [
    "a running step",
    { type: "stitch-greenlight" },
    { stitch: { ...chosen, ...busy } },
    "上一件事还在跑：等它结束再做绿灯评审（这次点击没有提交）。",
  ],
  ["no premise", { type: "stitch-start-book" }, {}, "还没有创作要求：先在阶段 3 生成，再开书（这次点击没有提交）。"],
  [
    "leaving the engine while a step runs",
    { type: "stitch-back" },
    { stitch: { ...chosen, ...busy } },
    "上一件事还在跑：等它结束再返回候选（这次点击没有提交）。",
  ],
])("the author hears why: %s", (_, message, moment: Moment, refusal) => {
  expect(read(message, moment)).toEqual({ refusal });
});

test.each([
  ["a new book is begun at the topic desk only", { type: "stitch-start-book" }, { mode: "book" }],
  ["a book that the list doesn't have", { type: "teardown", index: 1 }, { research: list }],
  ["half an entry", { type: "teardown", index: 0.5 }, { research: list }],
  ["one book at a time", { type: "teardown", index: 0 }, { research: { ...list, teardown: reading } }],
  ["an engine that there isn't", { type: "stitch-select", index: 3 }, { stitch: chosen }],
  ["no main reference", { type: "stitch-generate", reports: ["r1"], primary: " " }, {}],
  ["a fifth stage", { type: "stitch-run-stage", stage: 5 }, {}],
  [
    "a check that the engine doesn't have",
    { type: "stitch-greenlight-judge", key: "__proto__", verdict: "pass" },
    {
      stitch: { ...chosen, greenlightPrecheck: greenlightPrecheck(EMPTY_STORY_ENGINE) },
    },
  ],
  [
    "a red team without a world",
    { type: "stitch-dev-review" },
    { stitch: { ...chosen, bible: parseCharacterBible("") } },
  ],
  [
    "a stored report is not stored again",
    { type: "save", index: -2 },
    { research: { draft: { ...draft, saved: true } } },
  ],
  ["no request", { type: "eval" }, {}],
  ["no message", [], {}],
])("dropped: %s", (_, message, moment) => expect(read(message, moment as Moment)).toBeUndefined());

test.each([
  [
    "texts are cut, and a channel is one of two",
    { type: "scan", channel: "all", platform: " 番茄 ", track: "字".repeat(30) },
    {},
    {
      type: "scan",
      platform: "番茄",
      track: "字".repeat(20),
    },
  ],
  [
    "three reports, each once",
    { type: "stitch-generate", reports: ["r1", "r1", 5, "r2", "r3", "r4"], primary: "r1" },
    {},
    {
      type: "stitch-generate",
      reports: ["r1", "r2", "r3"],
      primary: "r1",
      constraints: undefined,
    },
  ],
  [
    "a blank edit stores the report as it is",
    { type: "save", index: -2, text: "  " },
    { research: { draft } },
    {
      type: "save",
      index: -2,
      text: undefined,
    },
  ],
  [
    "a stored report can be copied",
    { type: "copy" },
    { research: { draft: { ...draft, saved: true } } },
    { type: "copy" },
  ],
  [
    "the library opens while a stage runs",
    { type: "paradigm-open", more: 1 },
    { stitch: { stageRun: 1 } },
    { type: "paradigm-open" },
  ],
  [
    "any mode but the standard is the thorough one",
    { type: "stitch-run-stage", stage: 2, mode: 1 },
    {},
    {
      type: "stitch-run-stage",
      stage: 2,
      mode: "quality",
      reports: [],
      primary: "",
      constraints: undefined,
    },
  ],
])("goes on: %s", (_, message, moment, request) => expect(read(message, moment as Moment)).toEqual({ request }));
