import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { buildMarketReference, type TeardownNote } from "./market-reference.ts";
import { loadPlotReference } from "./plot-reference.ts";

const TODAY = new Date(2026, 4, 15);

interface Facts {
  date?: string;
  payoff?: string;
  /** Lines of the section on the plot's structure. */
  plot?: string[];
}

function note(title: string, { date = "", payoff = "", plot = [] }: Facts): TeardownNote {
  const lines = [
    `# 拆书灵感：《${title}》`,
    date && `> ${date} · 扫榜拆书`,
    "## 金手指与爽点结构",
    `- 爽点类型：${payoff}`,
    "## 情节结构拆解",
    ...plot.map((line) => `- ${line}`),
  ];
  return { title, date, text: lines.join("\n") };
}

const THREE_NOTES = [
  note("夜航", { payoff: "打脸", plot: ["开篇钩子类型：退婚、重生", "爽点间距：每 3 章一次。"] }),
  note("灯火", {
    payoff: "打脸",
    plot: ["开篇钩子类型：退婚", "卷级转折模板：每卷 2 次不可逆转折；卷末高潮类型：身份揭露"],
  }),
  note("焚天录", {
    payoff: "焚天录式捡漏",
    plot: ["开篇钩子类型：退婚（当众）", "可复用结构公式：学《焚天录》先抑后扬；反杀；收网"],
  }),
];

test("what the notes share is told with a warning against copying it, and without the books' titles", () => {
  const { reportCount, text } = buildMarketReference(THREE_NOTES, "玄幻", TODAY);
  expect(reportCount).toBe(3);
  expect(text.split("\n")).toEqual([
    "## 市场情节参考（来自最近 3 份拆书报告；只借结构，不借桥段与名词）",
    "- 高频开局：退婚 / 重生（3/3）——若采用，必须换变体：换掉身份关系或第一次反击方式，不能照搬",
    "- 高频爽点：打脸（2/3）——若本书有爽点配额，同类爽点尽量不超过 1/3",
    "- 结构共性：每 3 章一次；每卷 2 次不可逆转折",
    "- 卷末高潮：身份揭露（1/3）最常见——若本书有多卷，尽量让一半以上的卷末高潮换类型",
    "- 饱和度提醒：退婚——若写，必须换规则或换代价，不能只是「换个场地再比一次」",
    "- 可迁移公式：学先抑后扬；反杀（只借节奏，不借事件）",
  ]);
});

test("a mark between terms is none, nor is a fact that the reports don't know", () => {
  const plot = ["开篇钩子类型：悬念 + 处境", "兑现间距：资料未提及。"];
  const { text } = buildMarketReference([note("夜航", { plot }), note("灯火", { plot })], "玄幻", TODAY);
  expect(text.split("\n").slice(1)).toEqual([expect.stringMatching(/^- 高频开局：悬念 \/ 处境（2\/2）/)]);
});

test("a book that a note names within a term stays out of the request", () => {
  const { text } = buildMarketReference([note("夜航", { payoff: "《赘婿》式打脸、捡漏" })], "玄幻", TODAY);
  expect(text).toContain("- 高频爽点：打脸 / 捡漏（1/1）");
});

test("a romance has payoffs of its own kind", () => {
  const { text } = buildMarketReference(THREE_NOTES, "甜宠", TODAY);
  expect(text).toContain("- 高频情绪兑现：打脸（2/3）——同类情绪兑现尽量不超过 1/3");
});

test("old notes are left out; trends compare the older half of the dated ones with the newer", () => {
  const dated = (title: string, date: string, payoff: string) => note(title, { date, payoff });
  const notes = [
    dated("甲书", "2025-05-14", "升级"),
    dated("乙书", "2025-05-15", "打脸"),
    dated("丙书", "2026-01-01", "打脸"),
    dated("丁书", "2026-03-01", "打脸、捡漏"),
    dated("戊书", "2026-05-01", "捡漏"),
    dated("己书", "", "捡漏"),
  ];
  const { reportCount, text } = buildMarketReference(notes, "玄幻", TODAY);
  expect(reportCount).toBe(5);
  expect(text).not.toContain("升级");
  expect(text.split("\n").filter((line) => line.startsWith("- 趋势"))).toEqual([
    "- 趋势：捡漏（爽点）：前段 0% → 后段 100%，上升",
    "- 趋势：打脸（爽点）：前段 100% → 后段 50%，降温",
  ]);
});

test("what doesn't fit goes by whole lines", () => {
  const long = note("夜航", { payoff: "打脸", plot: [`爽点间距：${"每三章一次小高潮，".repeat(140)}`] });
  const { text } = buildMarketReference([long], "玄幻", TODAY);
  expect(text.split("\n").slice(1)).toEqual([expect.stringMatching(/^- 高频爽点：打脸/), "（参考包已按预算截断）"]);
});

const REPORT = THREE_NOTES[0]?.text ?? "";
const LIBRARY = [
  "# 范式库",
  "- 〔单书〕种田｜先修屋再修心｜来源：《田园》",
  "- 〔跨书×2〕通用｜当众揭穿后再给退路｜来源：《甲》《乙》",
  "- 〔单书〕玄幻｜升级要付代价｜来源：《丙》",
  "我的笔记",
].join("\n");

async function referenceOf(files: Record<string, string>) {
  const book = await openTestBook({ ...bookFiles({ "premise.md": "## 题材\n玄幻\n" }), ...files });
  const text = await loadPlotReference(book.context, book.project, "大纲");
  return { text, notices: book.notices.map((notice) => notice.text) };
}

test("a note saved for the book and for all books counts once", async () => {
  const name = "拆书·《夜航》.md";
  const { text, notices } = await referenceOf({
    [`雨夜/materials/${name}`]: REPORT,
    [`global-materials/${name}`]: REPORT.replace("打脸", "捡漏"),
  });
  expect(text).toContain("打脸（1/1）");
  expect(text).not.toContain("捡漏");
  expect(notices).toEqual(["已参考最近 1 份拆书报告的市场结构信号（删除素材箱里的拆书报告即可关闭）。"]);
});

test("without notes the pattern library speaks, nearest genre first, and its warnings as warnings", async () => {
  const { text, notices } = await referenceOf({
    "global-materials/范式库/剧情结构.md": LIBRARY,
    "global-materials/范式库/雷区.md": "- 〔单书〕玄幻｜反派降智｜来源：《丁》",
  });
  expect(text.split("\n").slice(2)).toEqual([
    "- 〔单书〕玄幻｜升级要付代价｜来源：《丙》",
    "- 〔单书〕玄幻｜雷区：反派降智｜来源：《丁》",
    "- 〔跨书×2〕通用｜当众揭穿后再给退路｜来源：《甲》《乙》",
  ]);
  expect(notices).toEqual(["已参考范式库（3 条跨书沉淀）。"]);
});

test("nothing collected, nothing said", async () => expect(await referenceOf({})).toEqual({ text: "", notices: [] }));
