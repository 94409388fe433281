import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import { parseFactCheckReply } from "./fact-check.ts";
import { coverageNameForms, rosterBriefCoverage } from "./name-coverage.ts";
import { findChangedRosterSpellings, findRosterNameVariants } from "./name-spellings.ts";
import { reviewDraft } from "./review-stage.ts";

test("of each entry the first verdict counts that can be read, and corrections come without names and citations", () => {
  const reply = [
    "- 矛盾｜名单｜路明非",
    "- **相符｜名单｜路明非**",
    "- 矛盾｜事件｜自由一日｜自由一日：学生会获胜C3",
    "- 查不到｜诺诺",
    "说明｜名单｜恺撒",
  ];
  expect(parseFactCheckReply(reply.join("\n"))).toEqual([
    { entryKind: "roster", name: "路明非", verdict: "相符" },
    { entryKind: "events", name: "自由一日", verdict: "矛盾", correct: "学生会获胜" },
    { entryKind: "roster", name: "诺诺", verdict: "查不到" },
  ]);
});

test("people are found under every name, but not among what research doubts", () => {
  expect(coverageNameForms("路明非（化名李嘉图）")).toEqual(["路明非", "李嘉图"]);
  expect(coverageNameForms("苏茜（疑似）")).toEqual(["苏茜"]);
  const coverage = rosterBriefCoverage({
    roster: "- 路明非（李嘉图）：甲\n- 诺诺：乙\n- 恺撒：丙\n- 苏茜：丁",
    research: "开头写到恺撒\n## 关键设定\n- 李嘉图：假名\n## 检索存疑\n- 诺诺：查不到",
    material: "",
    baseline: "- 苏茜：旧",
  });
  expect(coverage).toEqual({ checked: 3, grounded: 2, misses: ["诺诺"], lowCoverage: false });
});

test("a name of one character counts where it stands alone", () => {
  const roster = "- 唯（平泽唯）：甲\n- 澪：乙\n- 律（存疑）：丙";
  const coverage = (research: string) => rosterBriefCoverage({ roster, research, material: "" });
  expect(coverage("- 唯：主唱\n- 澪、律：贝斯，鼓")).toMatchObject({ checked: 3, misses: [], lowCoverage: false });
  expect(coverage("- 唯一的办法：法律\n- 澪").misses).toEqual(["唯（平泽唯）", "律（存疑）"]);
});

test("names that differ in one character are pairs, where they are long enough to be one person's", () => {
  expect(findRosterNameVariants("- 赫尔佐格：甲\n- 赫尔佐克：乙\n- 林一：丙\n- 林二：丁")).toEqual([
    { a: "赫尔佐格", b: "赫尔佐克" },
  ]);
  expect(findChangedRosterSpellings(["卡尔·甲", "林远山", "林近山"], ["卡儿·甲", "林远山", "林近山"])).toEqual([
    { old: "卡尔·甲", next: "卡儿·甲" },
  ]);
});

test("what is new in the archive is looked up, and corrected where the web contradicts it", async () => {
  const review = "## 总体判断\n可靠\n\n## 遗漏人物\n- 恺撒：会长\n\n## 错误修正\n无\n\n## 误收条目\n无";
  const verdicts = "- 矛盾｜名单｜诺诺｜红发的师姐\n- 矛盾｜名单｜无关的人｜x\n- 查不到｜名单｜恺撒";
  const book = await openBookAtWork({ replies: [review, verdicts], settings: { fandomWebSearch: true } });
  book.provider.search = ({ body }) =>
    body.query === "龙族 诺诺" ? [{ title: "诺诺", url: "https://a.cn", content: "红发的师姐" }] : { status: 429 };
  const { sections, notes } = await reviewDraft(book.context, {
    sourceWork: "龙族",
    draft: { roster: "- 路明非：学生\n- 诺诺：黑发的师妹\n- 说话：冲", settings: "", events: "" },
    current: parseFandomArchive("## 原作人物名单\n- 路明非：学生\n"),
    research: { brief: "", isPartial: false, material: "", characters: [{ name: "楚子航", intro: "" }] },
    webSearch: false,
    nonCanon: undefined,
  });
  expect(sections.roster).toBe("- 路明非：学生\n- 诺诺：红发的师姐\n- 说话：冲\n- 恺撒：会长\n- 楚子航：原作人物");
  expect(book.provider.searches.map(({ body }) => body.query)).toEqual(["龙族 诺诺", "龙族 恺撒"]);
  expect(notes.map(({ text }) => text)).toEqual([
    "事实核实按检索资料修正了 1 条人物简介（「诺诺」），确认前请复核。",
    "事实核实回复里有 1 条没对上档案条目，没有写进档案：「矛盾｜名单｜无关的人｜x」。请自己核对后修改。",
    "事实核实：核了 2 条（检索 1 次），按资料修正 1 条。",
    "按权威源补录 1 位名单里没有的原作人物（「楚子航」）——资料里有条目、可直接核对。",
  ]);
});

test("corrections in tables arrive like those in lists, and what finds no place is named", async () => {
  const review = [
    "## 总体判断\n可靠\n\n## 遗漏人物\n| 姓名 | 身份 | 说话 |\n|---|---|---|\n| 恺撒 | 会长 | 傲 |",
    "## 错误修正\n| 类型 | 名称 | 原内容 | 修正后的完整内容 | 依据 |\n|---|---|---|---|---|",
    "| 名单 | 路明非 | 教授 | 学生 | 第一卷 |\n| 【事件】 | 自由一日 | 考试 | 乱斗 | |\n| | 言灵 | 魔法 | 血统带来的咒 | |",
    "\n补充修正：\n- 龙骨十字｜待定",
    "\n## 误收条目\n| 类型 | 名称 | 原因 |\n|---|---|---|\n| 人物 | 林舟 | 别的作品 |\n| 事件 | 渡口夜战 | 没有这件事 |",
  ];
  const verdicts = [
    "| 条目 | 判定 | 说明 | 修正后的简介 |\n|---|---|---|---|",
    "| 【名单】诺诺 | **矛盾** | 资料写她是师姐 | 红发的师姐 |\n| 【事件】自由一日 | 相符 | | |",
  ];
  const book = await openBookAtWork({
    replies: [review.join("\n"), verdicts.join("\n")],
    settings: { fandomWebSearch: true },
  });
  book.provider.search = () => [{ title: "诺诺", url: "https://a.cn", content: "红发的师姐" }];
  const { sections, notes } = await reviewDraft(book.context, {
    sourceWork: "龙族",
    draft: {
      roster: "- 路明非：教授\n- 诺诺（陈墨瞳）：黑发的师妹\n- 林舟：守祠人",
      settings: "- 言灵：魔法",
      events: "- 自由一日：考试",
    },
    current: parseFandomArchive(""),
    research: { brief: "", isPartial: false, material: "", characters: [] },
    webSearch: false,
    nonCanon: undefined,
  });
  expect(sections).toEqual({
    roster: "- 路明非：学生\n- 诺诺（陈墨瞳）：红发的师姐\n- 恺撒：会长\n- 说话：傲",
    settings: "- 言灵：血统带来的咒",
    events: "- 自由一日：乱斗",
  });
  expect(notes[0]?.text).toBe(
    "校对回复里有 2 条没对上档案条目，没有写进档案：「龙骨十字｜待定」、「渡口夜战」。请自己核对后修改。",
  );
});

test("a reply that holds no report is no review that found nothing", async () => {
  const book = await openBookAtWork({ replies: ["好的，我来看看。"], settings: { provider: "kimi" } });
  book.secrets.set("novel.apiKey.kimi", "sk-1234567890");
  const { audit, notes } = await reviewDraft(book.context, {
    sourceWork: "龙族",
    draft: { roster: "- 路明非：学生", settings: "", events: "" },
    current: parseFandomArchive(""),
    research: { brief: "", isPartial: false, material: "", characters: [] },
    webSearch: false,
    nonCanon: undefined,
  });
  expect(audit).toBeUndefined();
  expect(notes.map(({ text }) => text)).toEqual(["校对轮未完成（回复里没有校对结论），将以未校对的草稿进确认。"]);
});
