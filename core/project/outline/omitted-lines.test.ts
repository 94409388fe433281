import { expect, test } from "vitest";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { chapterRevisions, withOmittedLines, withOmittedNotes } from "./omitted-lines.ts";

const OLD = [
  "林舟混进城，守卫没认出他。",
  "这里要写得压抑",
  "- 节拍1：验身 ｜ 约800字",
  "- 伏笔：埋 铜钥、玉佩",
  "> 马是借的。",
  "【待定】要不要下雨",
].join("\n");

const other = { index: 2, title: "渡口", summary: "船没来。\n> 渡口的灯要写" };

/** The reply has the other chapter as it was, or without the note. */
function revise(summary: string, old: string, wish: string, copiesNotes = false): string {
  const chapter = { index: 1, title: "入城", summary: old };
  const now = [{ summary }, copiesNotes ? other : { summary: "船没来。" }];
  return withOmittedLines(summary, old, chapterRevisions([chapter, other], now, wish)(chapter));
}

test.each([
  ["copied with its plot alone", "林舟混进城，守卫没认出他。", "最后加一章", OLD],
  ["its clues in another notation", "林舟混进城，守卫没认出他。\n- 伏笔：埋玉佩\n- 伏笔：埋铜钥", "标题改短", OLD],
  ["its beat without a number", "林舟混进城，守卫没认出他。\n- 节拍：验身｜约800字", "最后加一章", OLD],
  ["another mark in its plot", "林舟混进城！守卫没认出他。", "最后加一章", OLD.replace("城，", "城！")],
  [
    "a clue more",
    "林舟混进城，守卫没认出他。\n- 伏笔：埋铜钥、玉佩、断刀",
    "埋下断刀",
    OLD.replace("埋 铜钥、玉佩", "埋铜钥、玉佩、断刀"),
  ],
  ["its plot in two lines", "林舟混进城，\n守卫没认出他。", "最后加一章", OLD.replace("城，", "城，\n")],
  [
    "polished",
    "夜里，林舟混进城，守卫竟没认出他。",
    "文字好一点",
    OLD.replace(/^.*/, "夜里，林舟混进城，守卫竟没认出他。"),
  ],
  [
    "another plot, with its clues",
    "船翻了，他游过护城河。\n- 伏笔：埋铜钥、玉佩",
    "改成水路",
    "船翻了，他游过护城河。\n- 伏笔：埋 铜钥、玉佩\n> 马是借的。\n【待定】要不要下雨",
  ],
  [
    "told anew, where he wanted something of another one",
    "他换了身份，夜里才过城门。",
    "第2章改成水路",
    OLD.replace(/^.*/, "他换了身份，夜里才过城门。"),
  ],
  ["another plot", "船翻了，他游过护城河。", "改成水路", "船翻了，他游过护城河。\n> 马是借的。\n【待定】要不要下雨"],
  ["copied, where he wants another one gone", "林舟混进城，守卫没认出他。", "第1章写到夜里，第2章删掉", OLD],
  ["copied, where he forbids to take anything out", "林舟混进城，守卫没认出他。", "节奏快些，伏笔不删", OLD],
  ["a line less, as he wanted", "林舟混进城，守卫没认出他。", "梗概只留一句", OLD.replace("这里要写得压抑\n", "")],
])("a chapter that comes back %s", (_, summary, wish, expected) => {
  expect(revise(summary, OLD, wish)).toBe(expected);
});

test.each([
  ["told of in the wish, by one who copies notes", "第1章就说马是哪来的", true, OLD.replace("> 马是借的。\n", "")],
  ["told of in the wish, by one who copies none", "第1章就说马是哪来的", false, OLD],
  ["called by its own word", "待定的都删掉", false, OLD.replace("\n【待定】要不要下雨", "")],
])("a note is left out where it is %s", (_, wish, copiesNotes, expected) => {
  const summary = OLD.split("\n").filter((line) => expected.includes(line));
  const given = copiesNotes ? summary : summary.filter((line) => !/^[>【]/.test(line));
  expect(revise(given.join("\n"), OLD, wish, copiesNotes)).toBe(expected);
});

test.each([
  ["> 马是借的，后面要还", "马是借的那句删掉"],
  ["> 史料：一匹三十两", "史料那行不要了"],
  ["（这里要压抑）", "括号里的都删了"],
  ["1. 验身", "第1章下面的要点去掉"],
])("a line goes by whatever the author calls it: %s", (line, wish) => {
  expect(revise("他进城。", `他进城。\n${line}`, wish)).toBe("他进城。");
  expect(revise("他进城。", `他进城。\n${line}`, `第1章写到夜里，第2章的${line.slice(2)}删掉`)).toBe(
    `他进城。\n${line}`,
  );
});

const POINTS = "- 林舟混进城里\n- 守卫验他的身\n- 沈青替他作保\n> 马是借的";

test.each([
  ["第2章改成水路", "林舟混进城里，守卫验他的身，沈青替他作保。", POINTS],
  [
    "第1章作保的换成老周",
    "林舟混进城里，守卫验他的身，老周替他作保。",
    "林舟混进城里，守卫验他的身，老周替他作保。\n> 马是借的",
  ],
  ["最后加一章", "- 林舟混进城里\n- 守卫验他的身\n- 沈青替他作保", POINTS],
])("a plan in points is told in a sentence where he wants another one: %s", (wish, summary, expected) => {
  expect(revise(summary, POINTS, wish)).toBe(expected);
});

test.each([
  ["许三更话少那条备注不要了", "他进城。\n> 马是借的"],
  ["备注都删掉，我记住了", "他进城。"],
])("one note goes, or all of them: %s", (wish, expected) => {
  expect(revise("他进城。", "他进城。\n> 许三更话少\n> 马是借的", wish)).toBe(expected);
});

test("an answered question goes where the reply copies all other notes", () => {
  const old = "他们是师徒。\n> 雨要下三天\n【待定】是不是兄弟";
  expect(revise("他们是兄弟。\n> 雨要下三天", old, "第1章待定的那个定了，是兄弟")).toBe("他们是兄弟。\n> 雨要下三天");
});

test.each([
  ["scenes that changed places", "他进城。\n- 节拍：验身\n- 节拍：投店", "他进城。\n- 节拍：投店\n- 节拍：验身"],
  [
    "a scene less, and a new one behind",
    "他进城。\n- 节拍：验身\n- 节拍：投店",
    "他进城。\n- 节拍：投店\n- 节拍：夺刀",
  ],
  ["numbered points that changed places", "1. 他进城\n2. 他投店", "1. 他投店\n2. 他进城"],
  ["a point more among numbered ones", "1. 他进城\n2. 他投店", "1. 他进城\n2. 他验身\n3. 他投店"],
  ["another name for a line", "他进城。\n- 爽点：夺刀", "他进城。\n- 低谷：夺刀"],
  [
    "another opponent than in his scenes",
    "他对阵阴九，险胜，长老起疑。\n- 节拍：阴九放毒",
    "他对阵秦岳，险胜，长老起疑。",
  ],
  ["a plot with a colon", "船夫承认那个人没有死，还在渡口。", "船夫终于松口：那个人没有死，还在渡口。"],
  ["two paragraphs as one", "他进城。\n\n他在客栈遇见沈青。", "他进城，在客栈遇见了沈青。"],
])("what he wanted changed is as the reply has it: %s", (_, old, summary) => {
  expect(revise(summary, old, "第1章改一改")).toBe(summary);
});

test.each([
  ["copied", "他想通了：师父早就死了。", "他想通了：师父早就死了。"],
  ["polished", "他明白了：师父早就死了。", "他明白了：师父早就死了。"],
])("a plot with a colon stands there once, beside a line that has a name: %s", (_, summary, plot) => {
  expect(revise(summary, "他想通了：师父早就死了。\n视角：林舟", "最后加一章")).toBe(`${plot}\n视角：林舟`);
  expect(revise(`${summary}\n视角：林舟`, "他想通了：师父早就死了。", "每章标明视角")).toBe(`${plot}\n视角：林舟`);
});

test.each([
  [
    "a plot that has a name",
    "- 剧情：他进城，守卫没认出他。\nTODO：查史料",
    "他进了城，守卫没有认出他。",
    "他进了城，守卫没有认出他。\nTODO：查史料",
  ],
  [
    "scenes and a note alone",
    "- 节拍：验身\n备注：别停雨",
    "他在城门验身。",
    "他在城门验身。\n- 节拍：验身\n备注：别停雨",
  ],
])("a note is no plot, beside %s", (_, old, summary, expected) => {
  expect(revise(summary, old, "最后加一章")).toBe(expected);
});

test.each([
  ["第1章的节拍留着，其他章的都删掉节拍", [true, false]],
  ["除了第1章，节拍都删掉", [true, false]],
  ["节拍都删掉。第1章改成夜里", [false, false]],
  ["第1章改成夜里。节拍删掉", [false, true]],
])("scenes go from the chapters that he means: %s", (wish, stays) => {
  const chapters = ["入城", "渡口"].map((title, at) => ({
    index: at + 1,
    title,
    summary: `${title}有人。\n- 节拍：验身`,
  }));
  const now = chapters.map(({ title }) => ({ summary: `${title}有人。` }));
  const revisionOf = chapterRevisions(chapters, now, wish);
  const left = chapters.map((old, at) => withOmittedLines(now[at]?.summary ?? "", old.summary, revisionOf(old)));
  expect(left.map((summary) => summary.includes("节拍"))).toEqual(stays);
});

test.each([
  ["- 伏笔：埋铜钥", "林舟混进城。"],
  ["- 伏笔：埋铜钥、玉佩", "林舟混进城。\n- 伏笔：埋铜钥、玉佩"],
])("a clue that he wants no more takes no other one with it: %s", (line, left) => {
  expect(revise("林舟混进城。", `林舟混进城。\n${line}`, "第1章不要铜钥了")).toBe(left);
});

test("a clue that the reply has in another chapter now has moved there", () => {
  const [first, second] = [
    { index: 1, title: "入城", summary: "林舟混进城。\n- 伏笔：收铜钥" },
    { index: 2, title: "渡口", summary: "船没来。" },
  ];
  const now = [{ summary: "林舟混进城。" }, { summary: "船没来。\n- 伏笔：收铜钥" }];
  const revisionOf = chapterRevisions([first, second], now, "铜钥晚一点再收");
  expect(withOmittedLines("林舟混进城。", first.summary, revisionOf(first))).toBe("林舟混进城。");
});

test.each([
  ["words of the note", "第2章后面加一章", "- 伏笔：埋铜钥", "- 伏笔：埋铜钥\n> 铜钥后面要回收"],
  ["a word for taking away", "节奏不要太慢，铜钥不要太早用掉", "- 伏笔：埋铜钥", "- 伏笔：埋铜钥\n> 铜钥后面要回收"],
  ["no such word, where the other chapter has its clue", "第1章不用埋伏笔", "> 铜钥后面要回收", "> 铜钥后面要回收"],
])(
  "what a reply leaves out was meant to go if it copies such lines elsewhere, and the wish has %s",
  (_, wish, given, text) => {
    const first = { index: 1, title: "入城", summary: "林舟混进城。\n- 伏笔：埋铜钥\n> 铜钥后面要回收" };
    const second = { index: 2, title: "渡口", summary: "船没来。\n- 伏笔：埋船票" };
    const summary = `林舟混进城。\n${given}`;
    const revisionOf = chapterRevisions([first, second], [{ summary }, second], wish);
    expect(withOmittedLines(summary, first.summary, revisionOf(first))).toBe(`林舟混进城。\n${text}`);
  },
);

test("his note in one chapter stays where a model copies that of another, and he speaks of neither", () => {
  const kept = revise("林舟混进城，守卫没认出他。", OLD, "节奏快一点", true);
  expect(kept).toBe(OLD);
});

test.each([
  ["a note that many have comes back with another mark", "最后加一章", "> 待定", "- 待定"],
  ["a note is forgotten in the one that he wants changed", "第1章改成夜里", "> 待定", ""],
  ["its scene is forgotten", "节奏快一点", "- 节拍：投店", ""],
])("a chapter is as it was where a model copies those of others, and %s", (_, wish, line, given) => {
  const first = { index: 1, title: "入城", summary: `林舟混进城。\n${line}` };
  const second = { index: 2, title: "渡口", summary: `船没来。\n${line}` };
  const summary = `林舟混进城。\n${given}`;
  const revisionOf = chapterRevisions([first, second], [{ summary }, second], wish);
  expect(withOmittedLines(summary, first.summary, revisionOf(first))).toBe(first.summary);
});

test("a clue that may go bears the title of another chapter", () => {
  const [first, second, third] = [
    { index: 1, title: "铜钥", summary: "林舟混进城。\n- 伏笔：埋铜钥" },
    { index: 2, title: "渡口", summary: "船没来。\n- 伏笔：埋船票" },
    { index: 3, title: "夜", summary: "灯灭了。\n- 伏笔：埋灯" },
  ];
  const revisionOf = chapterRevisions(
    [first, second, third],
    [{ summary: "船没来。" }, third],
    "铜钥和船票这两个伏笔多余",
  );
  expect(withOmittedLines("船没来。", second.summary, revisionOf(second))).toBe("船没来。");
});

test("a chapter that comes back a second time is as it was", () => {
  const once = revise("林舟混进城，守卫没认出他。\n- 伏笔：埋断刀", OLD, "埋下断刀");
  expect(revise("林舟混进城，守卫没认出他。\n- 伏笔：埋 断刀", once, "最后加一章")).toBe(once);
});

test.each([
  ["【起】他进城。\n【合】他出城。", "【起】他翻墙进城。\n【合】他出城。", "【起】他翻墙进城。\n【合】他出城。"],
  ["【起】他进城。\n【合】他出城。", "他翻墙进城，又出城。", "他翻墙进城，又出城。"],
  ["他进城。\n备注：别停雨", "他翻墙进城。", "他翻墙进城。\n备注：别停雨"],
  ["他进城。\n【待定】要不要下雨", "他翻墙进城。\n\n他出城。", "他翻墙进城。\n\n他出城。\n【待定】要不要下雨"],
])("where a volume goes is told once, and the notes on it stay: %j as %j", (old, text, expected) => {
  expect(withOmittedNotes(text, old, "翻墙进城，第2章的备注去掉")).toBe(expected);
});

test("thousands of chapters are looked through once for the note that he means", async () => {
  const chapters = Array.from({ length: 2000 }, (_, at) => ({
    ...{ index: at + 1, title: `夜${at}` },
    summary: `他走到第${at}盏灯下。\n> 第${at}盏灯要灭`,
  }));
  const now = chapters.map(({ summary }) => ({ summary: summary.replace(/\n.*/, "") }));
  const work = () => {
    const revisionOf = chapterRevisions(chapters, now, `林舟话少那条备注删掉${" ".repeat(40_000)}`);
    for (const [at, old] of chapters.entries()) {
      withOmittedLines(now[at]?.summary ?? "", old.summary, revisionOf(old));
    }
  };
  expect(await leastCpuTime(work)).toBeLessThan(2000);
});
