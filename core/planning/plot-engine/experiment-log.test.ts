import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import {
  formatPlotEvent,
  type PlotEvent,
  parsePlotEvents,
  renderPlotExperimentReport,
  summarizePlotEvents,
} from "./experiment-log.ts";
import { loadPlotExperiment, plotEngineReport, recordVolumeReroll } from "./experiment-log-file.ts";

const DAY = { date: "2026-05-01", engine: true };

test.each<[PlotEvent, string]>([
  [
    { ...DAY, kind: "outline", accepted: true, volumes: 2, chapters: 9, fidelity: { purpose: 6, detail: 3, ready: 0 } },
    "大纲接受｜卷：2｜章：9｜细度：目的6/细纲3/成稿0",
  ],
  [{ ...DAY, kind: "outline", accepted: false, volumes: 2, chapters: 9 }, "大纲放弃｜卷：2｜章：9"],
  [{ ...DAY, kind: "range-expand", volumeTitle: "第一卷 起", chapters: 8 }, "区间续排｜卷名：第一卷 起｜章：8"],
  [{ ...DAY, kind: "synopsis-rewrite", chapter: 7 }, "改章梗概｜章：7"],
  [{ ...DAY, kind: "retention", retention: "中" }, "读者反馈｜追读：中"],
])("an event is read as it was written: %#", (event, text) => {
  const line = formatPlotEvent(event);
  expect(line).toBe(`- 2026-05-01｜引擎：开｜事件：${text}`);
  expect(parsePlotEvents(line)).toEqual([event]);
});

test("lines by hand count, the author's notes don't", () => {
  const text =
    "# 记录\n-引擎:关 | 事件 : 重排本卷 | 卷名: 起\n- 引擎：开｜事件：读者反馈｜追读：未填\n- 想想再说\n大纲接受";
  expect(parsePlotEvents(text)).toEqual([{ kind: "volume-reroll", volumeTitle: "起", date: "", engine: false }]);
});

const outline = (engine: boolean, accepted: boolean): PlotEvent => ({
  ...{ date: "", engine, kind: "outline", accepted, volumes: 2, chapters: 9 },
  kind: "outline",
});
const retention = (engine: boolean, value: "高" | "低"): PlotEvent => ({
  date: "",
  engine,
  kind: "retention",
  retention: value,
});
const EVEN = [true, false].flatMap((engine) => [outline(engine, true), outline(engine, true), outline(engine, false)]);

test.each([
  ["nothing yet", [], "还没有实验记录"],
  ["too little on one side", EVEN.slice(0, 5), "样本不足：每边至少 3 次大纲生成才能比较；当前开 3 次 / 关 2 次。"],
  [
    "more accepted with the engine",
    [...EVEN, outline(true, true), retention(true, "低"), retention(false, "高")],
    "目前开引擎的接受率或追读均值更高",
  ],
  ["readers prefer the other side", [...EVEN, retention(true, "低"), retention(false, "高")], "目前关引擎的表现更好"],
  ["readers were asked on one side only", [...EVEN, retention(true, "高")], "两边目前持平"],
])("what the report concludes: %s", (_, events, words) =>
  expect(renderPlotExperimentReport(summarizePlotEvents(events))).toContain(words),
);

test("the report's figures", () => {
  const reroll: PlotEvent = { date: "", engine: true, kind: "volume-reroll", volumeTitle: "起" };
  const report = renderPlotExperimentReport(summarizePlotEvents([...EVEN.slice(0, 3), reroll, retention(true, "低")]));
  expect(report.split("\n").slice(2, 4)).toEqual([
    "- 引擎开：大纲 3 次，接受 2 次（67%）；重排本卷 1 次（每卷 0.17）；追读均值 1.0（1 条）；区间续排 0 次；改章梗概 0 次。",
    "- 引擎关：还没有记录。",
  ]);
});

test("recording disturbs nobody, even where the log can't be written", async () => {
  const { context, project, store, author } = await openTestBook(bookFiles(), "知道了");
  await recordVolumeReroll(context, project, "第一卷｜起");
  store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("disk full");
  };
  await recordVolumeReroll(context, project, "第二卷");
  const { events } = await loadPlotExperiment(project);
  expect(events).toEqual([{ ...DAY, date: expect.any(String), kind: "volume-reroll", volumeTitle: "第一卷／起" }]);
  await plotEngineReport(context);
  expect(author.questions[0]?.text).toContain("当前开 0 次 / 关 0 次");
});
